// The documents that the service hands down to the core through the client.
#pragma once

#include "base/json.h"

namespace vossik {

// Profiles for the core out of the service's configuration, as JSON text; none when it has none.
std::optional<QString> tlsClientHelloSpecs(const Json& serviceConfiguration);
std::optional<QString> h2Profiles(const Json& serviceConfiguration);
// What the core selects the fastest entry by.
std::optional<QString> kestrilConfigOf(const Json& serviceConfiguration);

} // namespace vossik
