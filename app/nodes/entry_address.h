// A node at one of the other addresses that the service lists for it, and at its own again.
#pragma once

#include "nodes/entry_pool_manifest.h"
#include "proxy_config/server_node.h"

namespace vossik {

ServerNode rewriteNode(const ServerNode& node, const EntryPoolMember& entry);
ServerNode atOrigin(const ServerNode& node);
bool isAtEntry(const ServerNode& node);

// The node's own address, also of one that is dialled at another.
QString originHost(const ServerNode& node);
std::int64_t originPort(const ServerNode& node);
// "<host>:<port>" of it, as the service lists the node.
QString listedEndpointOf(const ServerNode& node);

// The name that the node's present address was found by, since a tunnel dials addresses.
QString nameOfServer(const ServerNode& node);
std::int64_t portOf(const EntryPoolMember& entry, const ServerNode& node);

} // namespace vossik
