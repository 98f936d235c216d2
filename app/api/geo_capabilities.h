// Tells the service which geo data the client has, so that it sends rules that this data can answer.
#pragma once

#include "base/json.h"

namespace vossik {

// From the core's capabilities, or none of them; where the core has not read its data yet, from the SHA-256
// of the data's file. An empty object when neither tells.
Json currentGeoCaps(const std::optional<Json>& coreCapabilities, const std::optional<QString>& siteDataHash);

} // namespace vossik
