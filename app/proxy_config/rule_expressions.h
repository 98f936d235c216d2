// The regular expressions among the rules of a core's configuration. Cores read a dialect of their own, and
// one expression that they cannot read keeps them from starting at all.
#pragma once

#include "proxy_config/routing_section.h"

namespace vossik {

// As the routing section has them, with "regexp:", each once.
QStringList expressionsIn(const Json& routing);
void removeExpressions(Json& routing, const QStringList& expressions);

// The first by which the user blocks something.
std::optional<QString> blockingAmong(const QStringList& expressions, const QList<UserRuleGroup>& groups);

} // namespace vossik
