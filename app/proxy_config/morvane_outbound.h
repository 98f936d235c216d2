// The outbound of the morvane protocol, with the persona behind which a node hides its traffic.
#pragma once

#include "proxy_config/server_node.h"

namespace vossik {

Json buildMorvaneOutbound(const ServerNode& node);

// The map of disguise settings, or null.
const Json* findMorvaneSection(const Json& settings);
std::optional<QString> readTemplateId(const Json& settings);
// The persona fields under their primary names; empty when there are none.
Json readPersonaFields(const Json& settings);
// The section as the core reads it; none when it would be empty.
std::optional<Json> buildMorvaneSection(const Json& settings);

} // namespace vossik
