#include "connection/auto_connect.h"

#include "foundation/redaction.h"

namespace vossik {

AutoConnect::AutoConnect(Services services)
    : m_services(std::move(services)) {}

Task<> AutoConnect::runStartupAutoConnect() {
    if (!std::exchange(m_isAllowed, false))
        co_return;
    const std::uint64_t ticket = ++m_ticket;
    const Settings settings = m_services.settings.current();
    if (!settings.autoConnect || settings.lastUsedNode.isEmpty() || co_await m_services.isPausedByService() ||
        ticket != m_ticket)
        co_return;
    const ConnectionSessionPtr session = m_services.sessions.start(
        settings.tunnelMode, settings.routeMode, std::nullopt, QStringLiteral("startup_auto_connect"));
    QString outcome;
    try {
        outcome = co_await connectLastNode(session, ticket);
    } catch (const std::exception&) {
        outcome = QStringLiteral("startup_auto_connect_exception");
        m_services.print(QStringLiteral("[AuthGate] Auto-connect on launch failed (non-fatal): ") +
                         redactSensitiveText(std::current_exception()));
    }
    m_services.sessions.failSession(session, {.reason = outcome});
}

// Gives how it has ended when there is no connection.
Task<QString> AutoConnect::connectLastNode(ConnectionSessionPtr session, std::uint64_t ticket) {
    const QString superseded = QStringLiteral("startup_auto_connect_superseded");
    const QList<ServerNode> nodes = co_await m_services.fetchNodes();
    if (ticket != m_ticket)
        co_return superseded;
    if (!co_await m_services.tunnel.recoverEgressForConnect(nodes)) {
        m_services.print(QStringLiteral(
            "[AuthGate] Auto-connect blocked: transactional egress startup recovery is unresolved"));
        co_return QStringLiteral("startup_egress_recovery_blocked");
    }
    if (ticket != m_ticket)
        co_return superseded;
    const Settings settings = m_services.settings.current();
    const auto node = std::ranges::find(nodes, settings.lastUsedNode, &ServerNode::name);
    if (node == nodes.end())
        co_return QStringLiteral("startup_last_node_missing");
    m_services.sessions.attachNode(session, *node);
    if (m_services.tunnel.isConnected())
        co_return QStringLiteral("startup_already_connected");

    m_services.print(
        QStringLiteral("[AuthGate] Auto-connecting to last-used node \"%1\" on launch").arg(node->name()));
    std::optional<Tunnel::Prepared> prepared = co_await m_services.tunnel.prepare(
        {.node = *node, .sessionId = session->id, .routeMode = settings.routeMode});
    if (ticket != m_ticket)
        co_return superseded;
    const bool isConnected = prepared &&
                             (co_await m_services.tunnel.connect(std::move(*prepared))).succeeded &&
                             m_services.tunnel.isConnected();
    if (isConnected)
        m_services.sessions.promote(session, {.reason = QStringLiteral("startup_auto_connect")},
                                    QStringLiteral("replaced_by_startup_auto_connect"));
    co_return isConnected ? QString() : QStringLiteral("startup_auto_connect_failed");
}

} // namespace vossik
