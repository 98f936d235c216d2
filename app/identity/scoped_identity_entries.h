// Identity records as secure storage has them: today by scope, in earlier releases one alone.
#pragma once

#include "base/json.h"

namespace vossik {

// Identity records by their scope key, the JSON text of [airport, device], out of what secure storage keeps
// under `storageKey`. A record that cannot be read is a StateError.
Json readScopedIdentityEntries(const Json* record, QStringView storageKey);

} // namespace vossik
