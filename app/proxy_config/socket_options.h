// Reads the dialling options of a node, which lie under many names and levels of its settings.
#pragma once

#include "proxy_config/server_node.h"

namespace vossik {

// The map that holds the socket options, or null.
const Json* findSockoptMap(const Json& settings);

// The blocks that the core reads; none when they would be empty.
std::optional<Json> readFragmentOptions(const Json* map);
std::optional<Json> readSocketOptions(const Json& settings);
// Only what the morvane protocol lets a node set.
std::optional<Json> readMorvaneSocketOptions(const Json& settings);

std::optional<std::int64_t> readHandshakeRace(const Json& settings);

// Lower-cased; none when it says nothing ("dual").
std::optional<QString> readIpVersion(const ServerNode& node);

} // namespace vossik
