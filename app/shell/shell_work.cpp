#include "shell/shell_work.h"

#include "base/error.h"
#include "engine/plugins/window_manager.h"

namespace vossik {

ShellWork::ShellWork(ConnectionServices& services, AuthGate& gate)
    : nodeLoader({.session = services.client.sessionGeneration,
                  .airport = services.client.airport,
                  .settings = services.client.settings,
                  .nodes = services.nodes,
                  .errors = services.client.errorDisplay,
                  .notices = notices,
                  .clock = services.client.clock,
                  .log = services.client.log,
                  .loadCached = [this] { return m_client.subscriptions.fastLoad(); },
                  .fetch = [this] { return m_client.subscriptions.fetchNodes(true); },
                  .refreshAirport = [this] { return refreshAirport(); },
                  .reloadAccount = [this] { return account.load(); },
                  .repeatAccountRefresh = [this] { account.repeatRefresh(); },
                  .revokeAccess = [this] { return revokeAccess(); },
                  .sessionEnded = [this] { leaveSession(); }})
    , account(
          {.session = services.client.sessionGeneration,
           .airport = services.client.airport,
           .clock = services.client.clock,
           .log = services.client.log,
           .fetchSubscription = [this] { return fetchSubscription(); },
           .fetchPlans = [this] { return m_client.api.request(QStringLiteral("plan.list"), Json::object()); },
           .reloadNodes = [this]() -> Task<> { co_await nodeLoader.reload(); }})
    , actions({.session = services.client.sessionGeneration,
               .airport = services.client.airport,
               .epoch = services.client.connectionEpoch,
               .settings = services.client.settings,
               .nodes = services.nodes,
               .routeMode = services.routeMode,
               .latencyTest = services.client.latencyTest,
               .connection = m_connecting,
               .errors = services.client.errorDisplay,
               .notices = notices,
               .clock = services.client.clock,
               .log = services.client.log,
               .isPlanExpired = [this] { return account.isPlanExpired(); }})
    , m_services(services)
    , m_client(services.client)
    , m_gate(gate)
    , m_connecting(services)
    , m_entitlement({.calls = services.client.api,
                     .api = services.client.accountApi,
                     .session = services.client.sessionGeneration,
                     .airport = services.client.airport,
                     .clock = services.client.clock,
                     .random = services.client.random,
                     .revokeAccess = [this](const QString&) { return revokeAccess(); },
                     .authenticationLost = [this] { leaveSession(); },
                     .log = services.client.log})
    , m_accountReady(gate.accountReady.listen([this](bool mayConnect) {
        m_entitlement.start();
        if (mayConnect)
            m_services.autoConnect.run().detach();
    })) {
    services.refusedAccess = [this] { return nodeLoader.refusedAccess().value(); };
}

void ShellWork::open() {
    m_client.connectionEpoch.bump();
    m_airportId = m_client.airport.effectiveAirportId();
    m_changes.push_back(m_client.airport.listen([this](const AirportProfile&) { enterAirport(); }));
    m_changes.push_back(m_client.subscriptions.observeVersion([this](const QString&) {
        m_client.log(QStringLiteral(
            "[RootShell] subscription_version changed → proactive refresh (nodes + user data)"));
        account.refresh().detach();
    }));
    m_changes.push_back(
        m_entitlement.listen([this](const EntitlementChange&) { account.refresh().detach(); }));
    m_changes.push_back(
        m_client.plugins.windowManager.lifecycleState.observe([this](const LifecycleState& state) {
            if (state == LifecycleState::Resumed)
                account.refreshOnReturn();
        }));
    loadFirst({m_client.sessionGeneration, m_client.airport}).detach();
}

void ShellWork::close() {
    m_changes.clear();
    m_client.connectionEpoch.bump();
    m_services.autoConnect.cancel();
    m_entitlement.stop();
    m_services.nodes.clear();
    account.clear();
}

// Another airport has other nodes and plans.
void ShellWork::enterAirport() {
    const QString id = m_client.airport.effectiveAirportId();
    if (id == std::exchange(m_airportId, id))
        return;
    m_client.connectionEpoch.bump();
    m_entitlement.start();
    m_services.nodes.clear();
    account.clear();
    loadFirst({m_client.sessionGeneration, m_client.airport}).detach();
}

Task<> ShellWork::loadFirst(RequestScope scope) {
    co_await m_services.routeMode.probe();
    m_services.routeMode.refresh();
    const Task<> data = account.load();
    co_await nodeLoader.loadFirst();
    co_await data;
    if (!scope.isCurrent())
        co_return;
    const QList<ServerNode> nodes = m_services.nodes.shown().nodes.value_or(QList<ServerNode>());
    if (co_await m_services.tunnel.recoverEgress(nodes))
        co_await actions.restorePendingReconnect();
    else
        m_client.log(QStringLiteral("[RootShell] Pending reconnect skipped: transactional egress startup "
                                    "recovery is unresolved"));
}

Task<SubscriptionSummary> ShellWork::fetchSubscription() {
    co_await m_client.session.fetchUserInfo(m_client.sessionGeneration.current());
    co_await m_client.accountApi.userSubscription(true);
    co_return co_await m_client.accountApi.loadSubscriptionSummary();
}

Task<> ShellWork::refreshAirport() {
    if (const AirportService::Outcome failure = co_await m_client.airportService.reload())
        throw StateError(name(*failure));
}

Task<TeardownResult> ShellWork::revokeAccess() {
    m_client.connectionEpoch.beginTeardown();
    TeardownResult result;
    try {
        result = co_await m_gate.boundary().disconnect();
    } catch (const std::exception&) {
        result = {errorText(std::current_exception()), true};
    }
    m_client.connectionEpoch.endTeardown();
    co_return result;
}

void ShellWork::leaveSession() {
    m_client.connectionEpoch.bump();
    notices.emit({SnackBarKind::error, &AppLocalizations::loginSessionExpired});
    m_gate.logout().detach();
}

// --- The connection, as the actions see it ---

Task<> ShellWork::Connecting::connectTo(ServerNode node) {
    return m_services.connection.connectTo(std::move(node));
}

std::optional<ServerNode> ShellWork::Connecting::connectedNode() const {
    const ConnectionState& state = m_services.client.tunnel.state();
    return state.isRunning ? state.node : std::nullopt;
}

bool ShellWork::Connecting::isBusy() const {
    return m_services.connection.shown().isBusy;
}

Task<std::optional<Json>> ShellWork::Connecting::takePendingReconnect(std::function<bool()> isWelcome) {
    return m_services.client.tunnel.takePendingTunReconnect(std::move(isWelcome));
}

} // namespace vossik
