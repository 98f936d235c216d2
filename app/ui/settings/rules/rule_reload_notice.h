// Says whether the running connection has taken a change of the rules.
#pragma once

#include "ui/settings/rules/rule_texts.h"

namespace vossik {

Task<> applyLocalRules(QPointer<const QWidget> page, std::function<Task<RoutingRulesApplyOutcome>()> reload);
// For a page that has told already that the rules are in force: says only when they are not yet.
Task<> tellDeferredRuleReload(QPointer<const QWidget> page,
                              std::function<Task<RoutingRulesApplyOutcome>()> reload);

} // namespace vossik
