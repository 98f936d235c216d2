#include "tunnel/tunnel.h"

#include "base/error_as.h"
#include "foundation/failures.h"
#include "foundation/identifiers.h"

namespace vossik {

Tunnel::Tunnel(Services services)
    : m_services(std::move(services)) {}

Task<bool> Tunnel::prepare(ConnectWish wish, bool canStandIn) {
    std::exception_ptr failure;
    if (m_services.settings.current().tunnelMode == TunnelMode::tun) {
        // While such a connection is changed or got back, or when that has failed, the core's state does not
        // tell.
        const ConnectionState& state = m_services.core.state();
        canStandIn |=
            state.standsInForTun ||
            (m_lacksRights && (state.isConnecting || state.autoReconnectPending || state.lastErrorMessage));
        failure = co_await m_services.preflight.run().failure();
        if (failure && !(canStandIn && errorAs<WindowsTunRequiresAdminException>(failure)))
            std::rethrow_exception(failure);
        if (!wish.isWanted())
            log(QStringLiteral("Connection lifecycle changed during Windows TUN preflight"));
    }
    m_lacksRights = bool(failure);
    co_return wish.isWanted();
}

bool Tunnel::isUnlimited(const ServerNode& node, RouteMode routeMode) const {
    return (m_services.settings.current().tunnelMode == TunnelMode::tun && isConnected()) ||
           m_patience.use_count() > 1 || m_services.core.canEnqueueTransactionalSwitch(node, routeMode);
}

Task<ConnectOutcome> Tunnel::connect(Request request) {
    co_await m_services.ensureRulesReady();
    request.node = m_services.newestOf(request.node); // the list may have been refreshed meanwhile
    const std::shared_ptr<const void> patience =
        isUnlimited(request.node, request.routeMode) ? m_patience : nullptr;
    const ConnectResult result = co_await m_services.core.connect(
        {.node = request.node,
         .connectionSessionId = request.sessionId,
         .wish = request.wish,
         .routeMode = request.routeMode,
         .traceId = QStringLiteral("quivel-") + randomUuid(m_services.random)});
    if (!result.targetActivated)
        co_return ConnectOutcome{.isFinal = result.switchFailed,
                                 .switched = result.switchOutcome,
                                 .isSuperseded = result.isOvertaken};

    noteNode(request.node, !result.switchOutcome).detach(); // the user need not wait for the disk
    m_lastConnectedNode = request.node;
    m_notice = result.message;
    if (request.wish.isOvertaken())
        co_return ConnectOutcome{.isFinal = true, .isSuperseded = true};
    co_return ConnectOutcome{.succeeded = true, .switched = result.switchOutcome};
}

Task<> Tunnel::noteNode(ServerNode node, bool isNewConnection) {
    if (isNewConnection)
        co_await m_services.core.writeDurableSelection(m_services.newestOf(node));
    if (!co_await m_services.settings.setLastUsedNode(m_services.newestOf(node).name()))
        log(isNewConnection
                ? QStringLiteral("The connected node could not be noted")
                : QStringLiteral("Transactional selection preference write failed; continuing best-effort"));
}

Task<bool> Tunnel::recoverEgressForConnect(QList<ServerNode> nodes) {
    const std::shared_ptr<const void> patience = m_patience;
    co_return co_await m_services.core.recoverTransactionalEgress(std::move(nodes));
}

} // namespace vossik
