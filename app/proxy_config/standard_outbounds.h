// The outbounds of the public protocols. Each fails with a FormatError when a required secret is missing and
// with a TypeError when a setting has the wrong kind.
#pragma once

#include "proxy_config/server_node.h"

namespace vossik {

Json buildVmessOutbound(const ServerNode& node);
Json buildVlessOutbound(const ServerNode& node);
Json buildTrojanOutbound(const ServerNode& node);
Json buildShadowsocksOutbound(const ServerNode& node);
Json buildHysteria2Outbound(const ServerNode& node);
Json buildWireguardOutbound(const ServerNode& node);
Json buildTuicOutbound(const ServerNode& node);
Json buildAnytlsOutbound(const ServerNode& node);

} // namespace vossik
