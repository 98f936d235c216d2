// The ways out of the core: through a node, a chain of two, direct, or none.
#pragma once

#include "proxy_config/server_node.h"

#include <QHash>

namespace vossik {

// For each address and port that a node is dialled at ("<address>|<port>"), the addresses to route around
// the tunnel.
using ResolvedBypassRegistry = QHash<QString, QStringList>;

// The outbounds "p0" (the way out), "d0" (direct) and "x0" (block). With a chain exit, that node is "p0"
// and is dialled through the selected one, "chain-entry". A StateError when they cannot carry it.
Json buildOutboundList(const ServerNode& selected, const std::optional<ServerNode>& chainExit);
// Whether the node can be a hop of a chain.
bool isChainSafe(const ServerNode& node);

// The TLS name that a node without one in its settings has when it is dialled by its own address, `host`.
QString impliedServerName(const ServerNode& node, const QString& host);

// The node dialled at an address resolved beforehand, so that the tunnel never resolves its own server.
// Registers the bypass list; an ArgumentError when the address is not one of it in canonical form.
ServerNode withDialAddress(ResolvedBypassRegistry& registry, const ServerNode& node,
                           const QString& resolvedAddress, const QStringList& bypassList);
// Text of the node's "p0" outbound, by which two of them are compared.
QString outboundJsonForNode(ResolvedBypassRegistry& registry, const ServerNode& node,
                            const std::optional<QString>& resolvedAddress);
// Whether the core can go over from one node to the other without a new connection.
bool canSwitchEgressInPlace(const ServerNode& current, const ServerNode& target);

// Writes the IP version that the node prefers into its outbound.
void applyIpStrategy(const ServerNode& node, Json& outbound);
// Writes what the core needs and many airports leave blank: the TLS name of vmess nodes that give it as
// "host" alone, the encryption of vless nodes. It is no part of `ServerNode::toOutbound`, by which a chosen
// chain exit is found again.
void fillBlanks(const ServerNode& node, Json& outbound);
// Both, and the socket options that every outbound has unless the node sets its own.
void finishOutbound(const ServerNode& node, Json& outbound);

// "none", "reality" or "tls".
QString normalizedSecurity(const ServerNode& node);

} // namespace vossik
