// The user's own node behind the airport's: which one it is, and whether the core can go through both.
#pragma once

#include "base/error.h"
#include "core_bridge/core_capabilities.h"
#include "nodes/user_subscription.h"
#include "proxy_config/server_node.h"

namespace vossik {

// Why there can be no chain. Screens know the reason by the code, which stands in the text too.
class ChainProxyException : public Error {
public:
    ChainProxyException(QString code, QString message)
        : Error(std::move(message))
        , code(std::move(code)) {}
    QString typeName() const override { return QStringLiteral("ChainProxyException"); }
    QString text() const override {
        return QStringLiteral("ChainProxyException(%1): %2").arg(code, message());
    }

    const QString code; // "chain_exit_unavailable" and the like
};

// By which a chosen node is found again in a refreshed list. Throws what `ServerNode::toOutbound` throws.
QString chainExitKeyOf(const ServerNode& node);
// The subscription's chosen node, if it is among these.
std::optional<ServerNode> findChainExitNode(const UserSubscription& subscription,
                                            const QList<ServerNode>& nodes);

// Whether the core goes through two nodes, and connects to nothing when one of them fails.
bool supportsFailClosedChain(const OutboundChainCapabilities& capabilities);

} // namespace vossik
