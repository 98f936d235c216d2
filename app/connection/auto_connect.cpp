#include "connection/auto_connect.h"

#include "base/error_as.h"
#include "connection/node_list.h"
#include "foundation/redaction.h"
#include "nodes/subscription_failures.h"

namespace vossik {

using std::chrono::seconds;

Task<QList<ServerNode>> fetchForConnect(std::function<Task<QList<ServerNode>>()> fetch, ConnectWish wish) {
    const Task<QList<ServerNode>> first = fetch();
    const std::exception_ptr failure = co_await first.failure();
    const bool isOutdated = errorAs<SubscriptionFetchSuperseded>(failure) && wish.isWanted();
    co_return co_await (isOutdated ? fetch() : first);
}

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
    // At log-on the network may still be on its way. Only a TUN cannot do without. But the system may be
    // wrong about it, so there is an attempt before it comes.
    const bool isOnline = m_services.isOnline() || (settings.tunnelMode == TunnelMode::tun &&
                                                    co_await awaitNetwork(wish, seconds(60)));
    QString outcome = co_await tryLastNode(session, wish);
    if (!isOnline && !outcome.isEmpty() && co_await awaitNetwork(wish, seconds::max()))
        outcome = co_await tryLastNode(session, wish);
    m_services.sessions.failSession(session, {.reason = outcome});
}

// Whether there is one, and the connection is still wanted.
Task<bool> AutoConnect::awaitNetwork(ConnectWish wish, seconds limit) {
    for (; !m_services.isOnline() && limit > seconds(0) && wish.isWanted(); --limit)
        co_await m_services.clock.sleep(seconds(1));
    if (!m_services.isOnline() || !wish.isWanted())
        co_return false;
    co_await m_services.clock.sleep(seconds(5)); // at first not all of it works
    co_return true;
}

// Gives how it has ended when there is no connection.
Task<QString> AutoConnect::tryLastNode(ConnectionSessionPtr session, ConnectWish wish) {
    try {
        co_return co_await connectLastNode(session, wish);
    } catch (const std::exception&) {
        m_services.print(QStringLiteral("[AuthGate] Auto-connect on launch failed (non-fatal): ") +
                         redactSensitiveText(std::current_exception()));
    }
    co_return QStringLiteral("startup_auto_connect_exception");
}

Task<QString> AutoConnect::connectLastNode(ConnectionSessionPtr session, ConnectWish wish) {
    const QString superseded = QStringLiteral("startup_auto_connect_superseded");
    QList<ServerNode> nodes = co_await fetchForConnect(m_services.fetchNodes, wish);
    const QString usedLast = m_services.settings.current().lastUsedNode;
    if (!wish.isWanted())
        co_return superseded;
    if (!co_await m_services.tunnel.recoverEgressForConnect(nodes)) {
        m_services.print(QStringLiteral(
            "[AuthGate] Auto-connect blocked: transactional egress startup recovery is unresolved"));
        co_return QStringLiteral("startup_egress_recovery_blocked");
    }
    // The list may have been refreshed meanwhile, and the node's new name is being stored. In the former list
    // that may be a neighbour's.
    co_await m_services.settings.finishWriting();
    if (m_services.settings.current().lastUsedNode != usedLast)
        nodes = co_await fetchForConnect(m_services.fetchNodes, wish);
    const Settings settings = m_services.settings.current();
    if (!wish.isWanted() || !settings.autoConnect) // switched off while the network was awaited
        co_return superseded;
    const std::optional<ServerNode> node = findByName(nodes, settings.lastUsedNode);
    if (!node)
        co_return QStringLiteral("startup_last_node_missing");
    m_services.sessions.attachNode(session, *node);
    if (m_services.tunnel.isConnected())
        co_return QStringLiteral("startup_already_connected");

    m_services.print(
        QStringLiteral("[AuthGate] Auto-connecting to last-used node \"%1\" on launch").arg(node->name()));
    // Without the rights for a TUN the system's proxy stands in for it, of which the user is told.
    if (!co_await m_services.tunnel.prepare(wish, true))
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
