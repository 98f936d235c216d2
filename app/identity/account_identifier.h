// How an account is told from others.
#pragma once

#include "base/json.h"

namespace vossik {

// The stable identifier in what the service tells about a user; empty when there is none.
QString accountIdOf(const Json& user);

// Names an account in files and reports without telling who it is; empty for an empty identifier.
QString accountScopeOf(QStringView accountId);

} // namespace vossik
