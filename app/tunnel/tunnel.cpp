#include "tunnel/tunnel.h"

#include "foundation/identifiers.h"
#include "foundation/redaction.h"

namespace vossik {

static Task<> endOf(Task<bool> teardown) {
    co_await std::move(teardown);
}

Tunnel::Tunnel(Services services)
    : m_services(std::move(services)) {}

Task<std::optional<Tunnel::Prepared>> Tunnel::prepare(Request request) {
    if (request.isExplicit)
        m_services.core.refuseWaitingConnects();
    const Prepared prepared{.request = std::move(request),
                            .number = ++m_requests,
                            .epoch = m_services.epoch.current(),
                            .ticket = m_services.core.connectTicket()};
    if (m_services.settings.current().tunnelMode == TunnelMode::tun) {
        co_await m_services.preflight.run();
        if (!co_await confirm(prepared.epoch,
                              QStringLiteral("Connection lifecycle changed during Windows TUN preflight"),
                              QStringLiteral("Windows preflight revocation teardown failed: ")))
            co_return std::nullopt;
    }
    co_return prepared;
}

bool Tunnel::isUnlimited(const ServerNode& node, RouteMode routeMode) const {
    return (m_services.settings.current().tunnelMode == TunnelMode::tun && isConnected()) ||
           m_queue.transactionalCount() > 0 || m_services.core.canEnqueueTransactionalSwitch(node, routeMode);
}

Task<ConnectOutcome> Tunnel::connect(Prepared prepared) {
    co_await m_services.ensureRulesReady();
    const Request& request = prepared.request;
    const bool isSwitchAccepted =
        m_services.core.canEnqueueTransactionalSwitch(request.node, request.routeMode);
    co_return co_await m_queue.queueReconnect(isSwitchAccepted,
                                              [this, prepared](bool) { return run(prepared); });
}

Task<ConnectOutcome> Tunnel::run(Prepared prepared) {
    if (!m_services.epoch.isCurrent(prepared.epoch))
        co_return ConnectOutcome{.isSuperseded = true};
    const Request& request = prepared.request;
    const ConnectResult result = co_await m_services.core.connect(
        {.node = request.node,
         .connectionSessionId = request.sessionId,
         .epoch = prepared.epoch,
         .ticket = prepared.ticket,
         .routeMode = request.routeMode,
         .traceId = QStringLiteral("quivel-") + randomUuid(m_services.random)});
    if (!result.targetActivated)
        co_return ConnectOutcome{.isFinal = result.keepsConnection,
                                 .switched = result.switched,
                                 .message = result.message,
                                 .isSuperseded = result.isOvertaken};
    if (!co_await confirm(prepared.epoch,
                          QStringLiteral("Desktop connect completed after lifecycle change; tearing it down"),
                          QStringLiteral("Desktop stale-connect teardown failed: ")))
        co_return ConnectOutcome{.isSuperseded = true};

    noteNode(request.node, !result.switched).detach(); // the user need not wait for the disk
    m_lastConnectedNode = request.node;
    if (prepared.number != m_requests)
        co_return ConnectOutcome{.isFinal = true, .isSuperseded = true};
    co_return ConnectOutcome{.succeeded = true, .switched = result.switched, .message = result.message};
}

Task<> Tunnel::noteNode(ServerNode node, bool isNewConnection) {
    if (isNewConnection)
        co_await m_services.core.writeDurableSelection(node);
    if (!co_await m_services.settings.setLastUsedNode(node.name()))
        log(isNewConnection
                ? QStringLiteral("The connected node could not be noted")
                : QStringLiteral("Transactional selection preference write failed; continuing best-effort"));
}

Task<bool> Tunnel::confirm(std::uint64_t epoch, QString changed, QString failed) {
    return fenceConnectionEpoch(
        m_services.epoch, epoch, [this, changed] { log(changed); },
        [this, failed](const std::exception_ptr& error) { log(failed + redactSensitiveText(error)); },
        [this] { return endOf(teardown()); });
}

Task<bool> Tunnel::recoverEgressForConnect(QList<ServerNode> nodes) {
    return runSerialized([this, nodes] { return m_services.core.recoverTransactionalEgress(nodes); });
}

} // namespace vossik
