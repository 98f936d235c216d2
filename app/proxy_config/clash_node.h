// Reads nodes from the maps of subscription documents.
#pragma once

#include "proxy_config/server_node.h"

namespace vossik {

// Reads a proxy entry of a subscription document, a vmess object or a map of `toMap`. Never fails: an
// unknown type is told to `print` and gives a node that `shouldDrop` rejects.
ServerNode fromClashConfig(const Json& map, const LogLine& print);

} // namespace vossik
