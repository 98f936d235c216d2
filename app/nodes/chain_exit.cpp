#include "nodes/chain_exit.h"

#include "base/text.h"

#include <QCryptographicHash>

namespace vossik {

QString chainExitKeyOf(const ServerNode& node) {
    return QString::fromLatin1(
        QCryptographicHash::hash(canonicalJsonBytes(node.toOutbound()), QCryptographicHash::Sha256).toHex());
}

std::optional<ServerNode> findChainExitNode(const UserSubscription& subscription,
                                            const QList<ServerNode>& nodes) {
    if (!subscription.hasChainExit())
        return std::nullopt;
    for (const ServerNode& node : nodes) {
        try {
            if (chainExitKeyOf(node) == subscription.chainExitNodeKey)
                return node;
        } catch (const std::exception&) {
            // One that the core cannot use was never chosen.
        }
    }
    return std::nullopt;
}

bool supportsFailClosedChain(const OutboundChainCapabilities& capabilities) {
    return capabilities.schemaVersion == u"1.0" && capabilities.supported &&
           capabilities.configField == u"proxySettings.tag" && capabilities.maxHops >= 2 &&
           capabilities.tcp && !capabilities.udp && capabilities.failClosed;
}

} // namespace vossik
