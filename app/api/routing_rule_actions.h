// Tells which actions change the user's routing rules: the service then wants to know what the core can do
// with them.
#pragma once

#include <QStringView>

namespace vossik {

inline bool isUserRoutingRuleAction(QStringView action) {
    return action.startsWith(u"user.") && (action.contains(u"rule_") || action == u"user.routing_rules");
}

} // namespace vossik
