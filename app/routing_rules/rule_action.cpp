/*
 * Translates between actions and their words. Reading accepts more than writing produces: "reject"
 * becomes block and is written back as "block".
 */
#include "routing_rules/rule_action.h"

#include "base/error.h"
#include "base/text.h"

namespace vossik {

std::optional<RuleAction> ruleActionOf(QStringView word) {
    const QStringView name = trimmedView(word);
    const auto is = [name](QStringView other) { return name.compare(other, Qt::CaseInsensitive) == 0; };
    if (is(u"direct"))
        return RuleAction::direct;
    if (is(u"proxy"))
        return RuleAction::proxy;
    if (is(u"block") || is(u"reject"))
        return RuleAction::block;
    return std::nullopt;
}

RuleAction parseRuleAction(const Json* value) {
    // An absent member becomes the text "null", which names no action, so it fails below in the
    // same way as an unknown word.
    const QString text = value ? textForm(*value) : QStringLiteral("null");
    if (const auto action = ruleActionOf(text))
        return *action;
    throw FormatError(QStringLiteral("Unknown rule entry action: ") + text);
}

QString wireText(RuleAction action) {
    switch (action) {
    case RuleAction::direct:
        return QStringLiteral("direct");
    case RuleAction::proxy:
        return QStringLiteral("proxy");
    case RuleAction::block:
        return QStringLiteral("block");
    }
    // Reached only by a value outside the enumerators.
    return {};
}

} // namespace vossik
