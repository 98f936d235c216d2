// What happens to the traffic that a rule matches.
#pragma once

#include "base/json.h"

#include <QString>
#include <optional>

namespace vossik {

enum class RuleAction { direct, proxy, block };

// "direct", "proxy", "block" or "reject" in any letter case, blanks around it allowed; none for anything
// else.
std::optional<RuleAction> ruleActionOf(QStringView word);

// The same for a JSON member; anything else, absence included, is a FormatError.
RuleAction parseRuleAction(const Json* value);

// The lower-case word that the service receives; it enters digests.
QString wireText(RuleAction action);

} // namespace vossik
