#include "shell/connection_actions.h"

#include "base/error.h"
#include "connection/connect_failure_message.h"

namespace vossik {

using namespace std::chrono_literals;

ConnectionActions::ConnectionActions(Services services)
    : m_services(std::move(services)) {}

void ConnectionActions::tellNoNode() {
    tell(SnackBarKind::warning, m_services.isPlanExpired() ? &AppLocalizations::subscriptionExpiredRenew
                                                           : &AppLocalizations::noServersAvailable);
}

Task<> ConnectionActions::runTest(QList<ServerNode> nodes) {
    const auto onResult = [this](const ServerNode&) {
        const auto now = m_services.clock.steady();
        if (m_toldAt && now - *m_toldAt < 200ms)
            return;
        m_toldAt = now;
        latenciesChanged.emit({});
    };
    const std::exception_ptr failure =
        co_await m_services.latencyTest.runBatch(std::move(nodes), onResult).failure();
    latenciesChanged.emit({});
    if (failure)
        std::rethrow_exception(failure);
}

Task<> ConnectionActions::smartConnect() {
    const auto nodes = m_services.nodes.shown().nodes;
    if (m_services.latencyTest.isRunning().value() || !nodes || nodes->isEmpty())
        co_return;
    const RequestScope scope(m_services.session, m_services.airport);
    const ConnectWish wish = m_services.wishes.add(ConnectOrigin::client); // it overtakes none while it tests
    std::optional<ServerNode> best;
    if (m_services.latencyTest.hasRecentResults())
        best = m_services.latencyTest.pickBestNode(*nodes);
    if (!best) {
        tell(SnackBarKind::info, UiText(u"正在测试节点延迟…", u"Testing the nodes' latency…"));
        try {
            co_await runTest(*nodes);
        } catch (const std::exception&) {
            log(QStringLiteral("[RootShellNew] Smart connect latency test failed: ") +
                errorText(std::current_exception()));
        }
        if (!scope.isCurrent() || !wish.isWanted())
            co_return; // he has connected or disconnected meanwhile
        best = m_services.latencyTest.pickBestNode(*nodes);
    }
    if (!best) {
        tellNoNode();
        co_return;
    }
    if (!co_await connectToNode(*best))
        co_return;
    const auto latency = displayLatencyMs(best->probeResults().latencyMs, m_services.airport);
    tell(SnackBarKind::success, [name = best->name(), latency](const AppLocalizations& strings) {
        return strings.smartConnectLabel() + QStringLiteral(": ") + name +
               (latency && *latency > 0 ? QStringLiteral(" (%1ms)").arg(*latency) : QString());
    });
}

Task<> ConnectionActions::runLatencyTest() {
    if (m_services.latencyTest.isRunning().value())
        co_return;
    const QList<ServerNode> nodes = m_services.nodes.shown().nodes.value_or(QList<ServerNode>());
    if (nodes.isEmpty()) {
        tellNoNode();
        co_return;
    }
    log(QStringLiteral("[RootShellNew] Starting latency test for %1 nodes").arg(nodes.size()));
    const RequestScope scope(m_services.session, m_services.airport);
    try {
        co_await runTest(nodes);
        if (!scope.isCurrent())
            co_return; // he has signed out meanwhile
        const auto answered = std::ranges::count_if(
            nodes, [](const ServerNode& node) { return node.probeResults().latencyMs.value_or(0) > 0; });
        log(QStringLiteral("[RootShellNew] Latency test completed — %1/%2 ok")
                .arg(answered)
                .arg(nodes.size()));
        tell(answered == 0              ? SnackBarKind::warning
             : answered == nodes.size() ? SnackBarKind::success
                                        : SnackBarKind::info,
             [answered, total = nodes.size()](const AppLocalizations& strings) {
                 return strings.latencyTestCompleted() + QStringLiteral(" (%1/%2)").arg(answered).arg(total);
             });
    } catch (const std::exception&) {
        const auto failure = std::current_exception();
        log(QStringLiteral("[RootShellNew] Latency test failed: ") + errorText(failure));
        const UserVisibleError visible =
            m_services.errors.describeUserVisibleError(failure, QStringLiteral("latency-test"));
        tell(SnackBarKind::error,
             withTraceIdLine(
                 [message = failureMessage(failure, visible.message)](const AppLocalizations& strings) {
                     return UiText(u"延迟测试失败", u"Latency test failed").in(strings) +
                            QStringLiteral(": ") + message.in(strings);
                 },
                 visible.traceId));
    }
}

Task<bool> ConnectionActions::connectToNode(ServerNode node) {
    const auto isConnected = [this, node] { return m_services.connection.connectedNode() == node; };
    if (isConnected() && !m_services.connection.isBusy()) // else he may be on the way to another one
        co_return true;
    // A connection that stands keeps its node until there is another one.
    const bool isFirst = !m_services.connection.connectedNode();
    if (isFirst)
        m_services.nodes.select(node);
    co_await m_services.connection.connectNode(node);
    if (isFirst || isConnected())
        m_services.settings.setLastUsedNode(m_services.nodes.newestOf(node).name()).ignoreFailure();
    co_return isConnected();
}

Task<> ConnectionActions::switchRouteMode(RouteMode mode) {
    EffectiveRouteMode& current = m_services.routeMode;
    if (mode == RouteMode::rule && current.isRuleModeBlocked()) {
        current.refresh();
        tell(SnackBarKind::info, UiText(u"当前内核不支持 TUN 规则模式，请更新客户端后重试",
                                        u"This core has no rule mode for TUN. Update the client and retry."));
        co_return;
    }
    if (mode == current.current())
        co_return;
    current.choose(mode).ignoreFailure();
    // Who is on the way to another node gets there by the new mode.
    if (const auto node = m_services.connection.connectedNode(); node && !m_services.connection.isBusy())
        co_await m_services.connection.connectNode(m_services.nodes.shown().selected.value_or(*node));
}

Task<bool> ConnectionActions::restorePendingTunReconnect() {
    const RequestScope scope(m_services.session, m_services.airport);
    const ConnectWish wish = m_services.wishes.add(ConnectOrigin::client);
    const auto isWelcome = [scope, wish] { return scope.isCurrent() && wish.isWanted(); };
    if (m_services.connection.isBusy() || m_services.connection.connectedNode()) {
        log(QStringLiteral(
            "[RootShell] Skipping pending TUN reconnect because shell is already connecting/connected"));
        co_return false;
    }
    std::optional<Json> request;
    try {
        request = co_await m_services.connection.takePendingReconnect(isWelcome);
    } catch (const std::exception&) {
        log(QStringLiteral("[RootShell] Pending TUN reconnect could not be read: ") +
            errorText(std::current_exception()));
    }
    if (!request || !isWelcome())
        co_return false;
    log(QStringLiteral("[RootShell] Restoring pending TUN reconnect request: ") + jsonText(*request));

    const QString tunnelMode = textOf(member(*request, "tunnelMode")).value_or(QString()).trimmed();
    if (const TunnelMode mode = tunnelModeOf(tunnelMode.toLower());
        !tunnelMode.isEmpty() && mode != m_services.settings.current().tunnelMode) {
        co_await m_services.settings.setTunnelMode(mode);
        log(QStringLiteral("[RootShell] Restored tunnelMode=%1 before reconnect").arg(storedText(mode)));
    }
    const QString routeMode = textOf(member(*request, "routeMode")).value_or(QString());
    if (const auto mode = valueNamed<RouteMode>(routeMode))
        m_services.routeMode.choose(*mode).ignoreFailure();
    else
        m_services.routeMode.refresh();

    const std::optional<ServerNode> node = findPending(*request);
    if (!node) {
        log(QStringLiteral("[RootShell] Pending TUN reconnect node not found in current node list"));
        co_return false;
    }
    log(QStringLiteral("[RootShell] Reconnecting pending TUN node: ") + node->name());
    m_services.nodes.select(*node);
    co_await m_services.connection.connectNode(*node);
    co_return true;
}

std::optional<ServerNode> ConnectionActions::findPending(const Json& request) const {
    const QList<ServerNode> nodes = m_services.nodes.shown().nodes.value_or(QList<ServerNode>());
    const auto text = [&](const char* name) { return textOf(member(request, name)).value_or(QString()); };
    const std::optional<std::int64_t> port = asInt(member(request, "port"));
    // Neighbours may share its address.
    const auto likeness = [&](const ServerNode& node) {
        const bool isThere = node.server() == text("address") &&
                             node.type().toLower() == text("protocol").toLower() &&
                             (!port || node.port() == *port);
        return 2 * isThere + (node.name() == text("name"));
    };
    const auto found = std::ranges::max_element(nodes, {}, likeness);
    return found == nodes.end() || likeness(*found) == 0 ? std::nullopt : std::optional(*found);
}

} // namespace vossik
