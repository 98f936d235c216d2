// Reads nodes from share links of the schemes that the service alone uses.
#pragma once

#include "proxy_config/server_node.h"

namespace vossik {

// None when the link is not one of the scheme or cannot be read.
std::optional<ServerNode> fromLinkMorvane(const QString& link);
// This one prints why.
std::optional<ServerNode> fromLinkTarrick(const QString& link, const LogLine& print);

} // namespace vossik
