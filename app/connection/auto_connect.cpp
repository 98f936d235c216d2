#include "connection/auto_connect.h"

#include "base/error_as.h"
#include "base/text.h"
#include "foundation/failures.h"
#include "foundation/redaction.h"

namespace vossik {

using std::chrono::seconds;

AutoConnect::AutoConnect(Services services)
    : m_services(std::move(services)) {}

Task<> AutoConnect::runStartupAutoConnect() {
    if (!std::exchange(m_isAllowed, false))
        co_return;
    const ConnectWish wish = m_services.wishes.add(ConnectOrigin::client);
    const Settings settings = m_services.settings.current();
    if (!settings.autoConnect || settings.lastUsedNode.isEmpty() || co_await m_services.isPausedByService() ||
        !wish.isWanted())
        co_return;
    const ConnectionSessionPtr session = m_services.sessions.start(
        settings.tunnelMode, settings.routeMode, std::nullopt, QStringLiteral("startup_auto_connect"));
    const auto canConnect = [this] {
        return m_services.settings.current().tunnelMode != TunnelMode::tun || m_services.isOnline();
    };
    QString outcome;
    try {
        // A TUN needs the node's address, and at log-on the network may still be on its way. The system may
        // be wrong about it, so there is an attempt after a minute.
        bool isReady = true;
        seconds patience(60);
        do {
            for (; !canConnect() && patience > seconds(0) && wish.isWanted(); --patience)
                co_await m_services.clock.sleep(seconds(1));
            isReady = canConnect();
            patience = seconds::max();
            outcome = co_await connectLastNode(session, wish);
        } while (!isReady && outcome == QStringLiteral("startup_auto_connect_failed"));
    } catch (const std::exception&) {
        outcome = QStringLiteral("startup_auto_connect_exception");
        m_services.print(QStringLiteral("[AuthGate] Auto-connect on launch failed (non-fatal): ") +
                         redactSensitiveText(std::current_exception()));
    }
    m_services.sessions.failSession(session, {.reason = outcome});
}

// Gives how it has ended when there is no connection.
Task<QString> AutoConnect::connectLastNode(ConnectionSessionPtr session, ConnectWish wish) {
    const QString superseded = QStringLiteral("startup_auto_connect_superseded");
    const QList<ServerNode> nodes = co_await m_services.fetchNodes();
    if (!wish.isWanted())
        co_return superseded;
    if (!co_await m_services.tunnel.recoverEgressForConnect(nodes)) {
        m_services.print(QStringLiteral(
            "[AuthGate] Auto-connect blocked: transactional egress startup recovery is unresolved"));
        co_return QStringLiteral("startup_egress_recovery_blocked");
    }
    if (!wish.isWanted())
        co_return superseded;
    const Settings settings = m_services.settings.current();
    const auto node = std::ranges::find(nodes, settings.lastUsedNode,
                                        [](const ServerNode& each) { return trimmed(each.name()); });
    if (node == nodes.end())
        co_return QStringLiteral("startup_last_node_missing");
    m_services.sessions.attachNode(session, *node);
    if (m_services.tunnel.isConnected())
        co_return QStringLiteral("startup_already_connected");

    m_services.print(
        QStringLiteral("[AuthGate] Auto-connecting to last-used node \"%1\" on launch").arg(node->name()));
    // Without the rights for a TUN the system's proxy stands in for it, and he is told.
    const std::exception_ptr failure = co_await m_services.tunnel.prepare(wish).failure();
    if (failure && !errorAs<WindowsTunRequiresAdminException>(failure))
        std::rethrow_exception(failure);
    if (!wish.isWanted())
        co_return superseded;
    const ConnectOutcome outcome = co_await m_services.tunnel.connect(
        {.node = *node, .sessionId = session->id, .routeMode = settings.routeMode, .wish = wish});
    const bool isConnected = outcome.succeeded && m_services.tunnel.isConnected();
    if (isConnected)
        m_services.sessions.promote(session, {.reason = QStringLiteral("startup_auto_connect")},
                                    QStringLiteral("replaced_by_startup_auto_connect"));
    co_return isConnected ? QString() : QStringLiteral("startup_auto_connect_failed");
}

} // namespace vossik
