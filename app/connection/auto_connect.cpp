#include "connection/auto_connect.h"

#include "base/text.h"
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
    QString outcome;
    // At log-on the network may still be on its way. All but a TUN can mostly do without, and the system may
    // be wrong about it, so there is an attempt before it comes.
    bool wasOnline = true;
    seconds patience(settings.tunnelMode == TunnelMode::tun ? 60 : 0);
    do {
        const bool mustWait = !wasOnline || (!m_services.isOnline() && patience > seconds(0));
        for (; !m_services.isOnline() && patience > seconds(0) && wish.isWanted(); --patience)
            co_await m_services.clock.sleep(seconds(1));
        if (mustWait && wish.isWanted())
            co_await m_services.clock.sleep(seconds(5)); // at first not all of it works
        wasOnline = m_services.isOnline();
        patience = seconds::max();
        try {
            outcome = co_await connectLastNode(session, wish);
        } catch (const std::exception&) {
            outcome = QStringLiteral("startup_auto_connect_exception");
            m_services.print(QStringLiteral("[AuthGate] Auto-connect on launch failed (non-fatal): ") +
                             redactSensitiveText(std::current_exception()));
        }
    } while (!wasOnline && wish.isWanted() &&
             (outcome == QStringLiteral("startup_auto_connect_failed") ||
              outcome == QStringLiteral("startup_auto_connect_exception")));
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
    if (!co_await m_services.tunnel.prepare(wish, true)) // and he is told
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
