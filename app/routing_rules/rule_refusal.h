// Rules of the user that are not taken, in words for him.
#pragma once

#include "base/error.h"
#include "routing_rules/rule_entry_validator.h"

#include <QList>

namespace vossik {

// `english` is the message for those who read no Chinese.
class RuleRefusal : public FormatError {
public:
    RuleRefusal(const char16_t* message, const char16_t* english, QList<LocalOnlyRule> rules = {})
        : FormatError(QString::fromUtf16(message))
        , english(QString::fromUtf16(english))
        , rules(std::move(rules)) {}

    const QString english;
    const QList<LocalOnlyRule> rules; // with which both texts end
};

} // namespace vossik
