#include "proxy_config/rule_expressions.h"

#include "routing_rules/rule_text.h"

#include <QSet>

namespace vossik {

static bool isExpression(const Json& domain) {
    return domain.is_string() && RoutingRulesParse::isRegexp(domain.get_ref<const std::string&>());
}

QStringList expressionsIn(const Json& routing) {
    QStringList expressions;
    if (const Json* rules = member(routing, "rl"))
        for (const Json& rule : *rules)
            if (const Json* domains = member(rule, "do"))
                for (const Json& domain : *domains)
                    if (isExpression(domain))
                        expressions += textForm(domain);
    expressions.removeDuplicates();
    return expressions;
}

void removeExpressions(Json& routing, const QStringList& expressions) {
    if (expressions.isEmpty())
        return;
    const QSet<QString> removed(expressions.begin(), expressions.end());
    Json rules = Json::array();
    for (Json& rule : routing["rl"]) {
        if (const auto domains = rule.find("do"); domains != rule.end()) {
            Json kept = Json::array();
            for (Json& domain : *domains)
                if (!isExpression(domain) || !removed.contains(textForm(domain)))
                    kept.push_back(std::move(domain));
            if (kept.empty())
                continue; // it would hold for everything
            *domains = std::move(kept);
        }
        rules.push_back(std::move(rule));
    }
    routing["rl"] = std::move(rules);
}

std::optional<QString> blockingAmong(const QStringList& expressions, const QList<UserRuleGroup>& groups) {
    if (expressions.isEmpty())
        return std::nullopt;
    for (const UserRuleGroup& group : groups) {
        const ParsedRuleSet parsed =
            RoutingRulesParse::parseRules(group.pack.blockDomains, {}, [](const QString&) {});
        for (const auto& domain : parsed.domains)
            if (const QString text = QString::fromUtf8(domain); expressions.contains(text))
                return text;
    }
    return std::nullopt;
}

} // namespace vossik
