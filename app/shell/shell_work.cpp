/*
 * Does the work behind the pages of a signed-in account: it loads nodes, account data and rules
 * and reacts when any of their sources change. open() subscribes and starts the first load,
 * close() undoes that, and enterAirport() clears and loads again for another airport. nodeLoader,
 * account and actions reach each other through callbacks that lead back here. The subscriptions in
 * m_watches last as long as this object, those in m_changes only from open to close, and an empty
 * m_changes is how the other methods tell that the pages are closed.
 */
#include "shell/shell_work.h"

#include "base/error.h"
#include "engine/plugins/window_manager.h"
#include "foundation/redaction.h"
#include "l10n/text_parts.h"

namespace vossik {

using namespace std::chrono_literals;

// Only these two states are refusals that lie in the plan. All others give nothing, which the
// listener in open() uses to decide whether to warn.
static std::optional<SubscriptionAccessReason> refusalOf(EntitlementAccessState access) {
    if (access == EntitlementAccessState::expired)
        return SubscriptionAccessReason::expired;
    if (access == EntitlementAccessState::over_quota)
        return SubscriptionAccessReason::quotaExceeded;
    return std::nullopt;
}

// The parts get callbacks that use other members of this object, so they must not call them before
// it is fully built.
ShellWork::ShellWork(ClientServices& services, AuthGate& gate)
    : nodeLoader({.session = services.road.session,
                  .airport = services.road.airport,
                  .settings = services.storage.settings,
                  .nodes = services.nodes.list,
                  .errors = services.reports.errorDisplay,
                  .notices = notices,
                  .clock = services.clock,
                  .log = services.log,
                  .forgetBackoff = [this] { m_services.nodes.subscriptions.forgetBackoff(); },
                  .loadCached = [this] { return m_services.nodes.subscriptions.fastLoad(); },
                  .fetch = [this] { return m_services.nodes.subscriptions.fetchNodes(true); },
                  .fetchFailure = [this] { return m_services.nodes.subscriptions.fetchFailure(); },
                  .refreshAirport = [this] { return refreshAirport(); },
                  .reloadAccount = [this] { return account.preloadUserData(); },
                  .repeatAccountRefresh = [this] { account.repeatRefresh(); },
                  .revokeAccess = [this] { return revokeAccess(); },
                  .usedNodeRenamed =
                      [this] { m_services.tunnel.coreService.forgetDurableSelection().ignoreFailure(); },
                  .sessionEnded = [this](SessionEnd end) { leaveSession(std::move(end)); }})
    , account(
          {.session = services.road.session,
           .airport = services.road.airport,
           .clock = services.clock,
           .log = services.log,
           .fetchSubscription = [this] { return fetchSubscription(); },
           .fetchPlans =
               [this] { return m_services.road.api.request(QStringLiteral("plan.list"), Json::object()); },
           .reloadNodes = [this] { return reloadNodes(); }})
    , actions({.session = services.road.session,
               .airport = services.road.airport,
               .wishes = services.tunnel.wishes,
               .settings = services.storage.settings,
               .nodes = services.nodes.list,
               .routeMode = services.connection.routeMode,
               .latencyTest = services.tunnel.latencyTest,
               .connection = m_connecting,
               .errors = services.reports.errorDisplay,
               .notices = notices,
               .clock = services.clock,
               .log = services.log,
               .isPlanExpired = [this] { return account.isPlanExpired(); }})
    , connection(services.tunnel.coreService.state())
    , m_services(services)
    , m_gate(gate)
    , m_connecting(services)
    , m_entitlement({.calls = services.road.api,
                     .api = services.account.api,
                     .session = services.road.session,
                     .airport = services.road.airport,
                     .clock = services.clock,
                     .random = services.random,
                     .revokeAccess = [this](const QString&) { return revokeAccess(); },
                     .capabilitiesRead =
                         [this](const Json& flags) { m_services.account.session.addCapabilities(flags); },
                     .authenticationLost = [this](SessionEnd end) { leaveSession(std::move(end)); },
                     .log = services.log}) {
    // Copies the reason to the shared services, where code that does not know nodeLoader can read
    // it.
    m_watches.push_back(nodeLoader.refusedAccess().observe(
        [this](const auto& reason) { m_services.nodes.refusedAccess = reason; }));
    // With the kill switch changed, an earlier refusal to connect may no longer hold, so the
    // controller looks at it again.
    m_watches.push_back(services.policies.runtime.killSwitch().listen(
        [this](const auto&) { m_services.connection.controller.reviewRefusal(); }));
    // Mirrors the core's state for those who observe this object, and probes the route mode again
    // at each change.
    m_watches.push_back(services.tunnel.coreService.observe([this](const ConnectionState& state) {
        connection.set(state);
        m_services.connection.routeMode.probe().detach();
    }));
    m_watches.push_back(
        services.core.outboundRates.rates().observe([this](const CoredTrafficRate::Rates& rates) {
            // Built from nothing each time, so a tag that is no longer reported disappears instead
            // of keeping its last speed.
            LiveSpeeds shown;
            for (const auto& [tag, rate] : rates)
                shown[tag] = {rate.upload, rate.download};
            speeds.set(std::move(shown));
        }));
}

void ShellWork::open() {
    account.clear(); // a last answer to the former one may have come since it was closed
    // Bumped before anything is loaded, so that the new account starts in an epoch of its own.
    m_services.tunnel.epoch.bump();
    // Returning here leaves m_changes empty, so catchUp and the refresh after a purchase treat
    // such an account as closed.
    if (m_gate.isRejected())
        return; // he can only sign out
    // Set before listening, so that enterAirport can tell another airport from a mere change in
    // the settings of this one.
    m_airportId = m_services.road.airport.effectiveAirportId();
    m_changes.push_back(m_services.road.airport.listen([this](const AirportProfile&) { enterAirport(); }));
    m_changes.push_back(m_services.nodes.subscriptions.observeVersion([this](const QString&) {
        m_services.log(QStringLiteral(
            "[RootShell] subscription_version changed → proactive refresh (nodes + user data)"));
        account.refresh().detach();
    }));
    m_changes.push_back(m_entitlement.listen([this](const EntitlementChange& change) {
        // For expired or over_quota this holds a reason and no notice follows. Active and unknown
        // give neither. Any other state gives the warning below. The account is refreshed in every
        // case.
        const auto refusal = refusalOf(change.access);
        nodeLoader.noteRefusal(refusal); // a connect that it ends can tell why
        // Of a plan without access the nodes tell.
        if (change.access != EntitlementAccessState::active &&
            change.access != EntitlementAccessState::unknown && !refusal)
            notices.emit({SnackBarKind::warning,
                          {u"您的账户目前无法使用，请联系客服",
                           u"Your account may not be used at present. Contact support."}});
        account.refresh().detach();
    }));
    m_changes.push_back(m_services.rules.subscriptions.observeLostGroups([this](const QString& name) {
        notices.emit({SnackBarKind::warning,
                      filled({u"规则组“%1”在云端已被删除，尚未同步的更改无法再保存",
                              u"The rule group \"%1\" was deleted in the cloud. Changes to it that were not "
                              u"synced yet cannot be saved any more."},
                             name)});
    }));
    m_changes.push_back(m_services.commerce.purchases.observePaid([this](const QString&) {
        m_purchaseRefresh.run([this] { return refreshAfterPurchase(); }).detach();
    }));
    m_changes.push_back(
        m_services.plugins.windowManager.lifecycleState.observe([this](const LifecycleState& state) {
            // Every state but Hidden counts as visible, also when the window is not in front.
            m_services.tunnel.entryPool.setVisible(state != LifecycleState::Hidden);
            if (state == LifecycleState::Resumed)
                account.refreshOnReturn();
        }));
    // Started after the listener is in place, so that its first change is not missed.
    m_entitlement.startEntitlementWatch();
    // The scope is made now, from the session and airport of this moment, so that loadFirst can
    // tell after its waits whether they still hold.
    loadFirst({m_services.road.session, m_services.road.airport}, u"bootstrap").detach();
}

void ShellWork::close() {
    // First, so that nothing below sets off a listener and starts new loads for an account that is
    // being left.
    m_changes.clear();
    m_services.tunnel.epoch.bump();
    m_services.connection.autoConnect.cancelTicket();
    m_services.tunnel.latencyTest.cancel();
    m_entitlement.stopEntitlementWatch();
    // The next account must not see these nodes before its own are loaded.
    m_services.nodes.list.clear();
    nodeLoader.noteRefusal({}); // the next account may have access
    account.clear();
}

// Asks again for what may have changed in the meantime, but clears nothing, so the pages keep what
// they show until the answers come.
void ShellWork::catchUp() {
    if (m_changes.empty())
        return; // the pages load all of it when they open
    m_entitlement.startEntitlementWatch();
    m_services.rules.routing.refresh(true).detach();
    refreshRules(u"bootstrap").detach();
    account.refresh().detach();
}

// Another airport has other nodes and plans.
void ShellWork::enterAirport() {
    const QString id = m_services.road.airport.effectiveAirportId();
    // std::exchange stores the new id and returns the former one. From A to A this returns and
    // changes nothing; from A to B it goes on, with B remembered already.
    if (id == std::exchange(m_airportId, id))
        return;
    // Work for the former airport is ended first, then its data is cleared, and only then is the
    // new data asked for. In another order a late answer could fill the lists that were just
    // emptied.
    m_services.tunnel.epoch.bump();
    m_services.tunnel.latencyTest.cancel();
    m_entitlement.startEntitlementWatch();
    m_services.nodes.list.clear();
    account.clear();
    m_services.rules.routing.resetForAirportChange();
    m_services.policies.follow().detach();
    loadFirst({m_services.road.session, m_services.road.airport}, u"airport-switch").detach();
}

Task<> ShellWork::loadFirst(RequestScope scope, QStringView occasion) {
    // Awaited before the refresh, which is to build on what the probe found.
    co_await m_services.connection.routeMode.probe();
    m_services.connection.routeMode.refresh();
    m_services.rules.routing.refresh(true).detach(); // the first connection needs them
    refreshRules(occasion).detach();
    // Held as a task and awaited after the nodes, so that the two can load side by side.
    const Task<> data = account.preloadUserData();
    co_await nodeLoader.loadFirst();
    co_await data;
    // The user may have signed out or changed the airport during the waits. What follows would
    // then serve the former scope, reconnecting included.
    if (!scope.isCurrent())
        co_return;
    preloadPages().detach();
    // An empty list stands in when no nodes could be loaded, so the recovery below runs in either
    // case.
    const QList<ServerNode> nodes = m_services.nodes.list.shown().nodes.value_or(QList<ServerNode>());
    // Recovery comes before the reconnect, which is only tried when this returns true. Otherwise
    // it is left out and the log says why.
    if (co_await m_services.connection.tunnel.recoverEgressForConnect(nodes))
        co_await actions.restorePendingTunReconnect();
    else
        m_services.log(QStringLiteral("[RootShell] Pending reconnect skipped: transactional egress startup "
                                      "recovery is unresolved"));
}

// The occasion is a view that is read after a wait, so callers must pass text that lives on, such
// as a literal; loadFirst hands its own on to here. A failure ends in the log, with its text
// redacted, and does not reach the caller.
Task<> ShellWork::refreshRules(QStringView occasion) {
    try {
        co_await m_services.rules.subscriptions.refresh();
    } catch (const std::exception&) {
        m_services.log(
            QStringLiteral("[RootShell] rule subscription %1 refresh silently failed: ").arg(occasion) +
            redactSensitiveText(std::current_exception()));
    }
}

// The service may take a moment until a plan that was paid is in force.
Task<> ShellWork::refreshAfterPurchase() {
    // Each pause follows the refresh before it, so the looks come at about 0, 4 and 12 seconds,
    // plus the time that the refreshes take.
    for (const auto pause : {0s, 4s, 8s}) {
        co_await m_services.clock.sleep(pause);
        // Asked after the sleep, as the pages may have closed meanwhile. The expectation is then
        // taken back before leaving, so that it does not stay for the next account.
        const bool isOpen = !m_changes.empty();
        nodeLoader.expectPlan(isOpen && pause < 8s); // the last look tells how it is
        if (!isOpen)
            co_return; // the pages have closed
        co_await account.refresh();
    }
}

// What the pages need that the user may open next.
Task<> ShellWork::preloadPages() {
    // Held and awaited at the end. As a failure of the notices is caught below, the devices are
    // awaited all the same.
    const Task<> devices = m_services.account.overview.loadDevices();
    try {
        co_await m_services.support.announcements.fetchNotices();
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[RootShellNew] Preload notices failed: ") +
                       redactSensitiveText(std::current_exception()));
    }
    co_await devices;
    m_services.log(QStringLiteral("[RootShellNew] Other page data preloaded"));
}

Task<SubscriptionSummary> ShellWork::fetchSubscription() {
    // Not caught, unlike the subscription below: without the user's own data the whole fetch
    // fails.
    co_await m_services.account.session.fetchUserInfo(m_services.road.session.current());
    // Whoever has no nodes has an account all the same, and may want to buy a plan.
    try {
        co_await m_services.account.api.userSubscription(true);
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[RootShellNew] Failed to load subscription: ") +
                       redactSensitiveText(std::current_exception()));
    }
    // Reached even if the subscription could not be loaded, so an account without a plan still
    // gets its summary.
    co_return co_await m_services.account.api.loadSubscriptionSummary();
}

Task<> ShellWork::refreshAirport() {
    // The service returns its failure as a value. nodeLoader gets this method as a callback, so
    // the failure is thrown to end the task that it awaits.
    if (const AirportSource::Outcome failure = co_await m_services.road.airportService.reload())
        throw EncryptedHttpException(0, QStringLiteral("获取服务配置失败，请稍后重试"));
}

Task<> ShellWork::reloadNodes() {
    reviewRefusal(co_await nodeLoader.reloadNodes());
}

Task<> ShellWork::refreshNodes() {
    reviewRefusal(co_await nodeLoader.refreshConfig());
}

// A load that worked may have removed the reason for which a connection was refused. A failed one
// tells nothing new, so the refusal stays as it is.
void ShellWork::reviewRefusal(const LoadNodesResult& result) {
    if (!result.hasFailed)
        m_services.connection.controller.reviewRefusal();
}

// The returned task covers the nodes only. The account data loads on its own, and whoever awaits
// this cannot rely on it being there.
Task<> ShellWork::refreshAccess() {
    account.preloadUserData().detach();
    return reloadNodes();
}

Task<TeardownResult> ShellWork::revokeAccess() {
    // Must be matched by endTeardown. That is why the failure is caught in between: an exception
    // that got past would leave the teardown open.
    m_services.tunnel.epoch.beginTeardown();
    TeardownResult result;
    try {
        result = co_await m_gate.boundary().disconnect();
    } catch (const std::exception&) {
        // The caller gets the failure as a result to look at and not as an exception.
        result = {errorText(std::current_exception()), true};
    }
    m_services.tunnel.epoch.endTeardown();
    co_return result;
}

// The epoch is bumped at once, while leaving through the gate takes its time, so work of the ended
// session is outdated from here on.
void ShellWork::leaveSession(SessionEnd end) {
    m_services.tunnel.epoch.bump();
    m_gate.leaveEndedSession(std::move(end)).detach();
}

// --- The connection, as the actions see it ---

Task<> ShellWork::Connecting::connectNode(ServerNode node) {
    return m_services.connection.controller.connectNode(std::move(node));
}

// Asks for the connection first, because the tunnel may still name its last node after it has
// ended. Without one the answer is empty.
std::optional<ServerNode> ShellWork::Connecting::connectedNode() const {
    // As the node list has it: the core may dial it at another address.
    return m_services.connection.tunnel.isConnected() ? m_services.connection.tunnel.lastConnectedNode()
                                                      : std::nullopt;
}

bool ShellWork::Connecting::isBusy() const {
    // Goes by the state that the controller shows, so the actions and the pages agree on what is
    // busy.
    return m_services.connection.controller.shown().isBusy;
}

Task<std::optional<Json>> ShellWork::Connecting::takePendingReconnect(std::function<bool()> isWelcome) {
    return m_services.tunnel.coreService.takePendingTunReconnect(std::move(isWelcome));
}

} // namespace vossik
