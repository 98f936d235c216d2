/*
 * Owns the parts of the tunnel and wires them together; many public methods only pass a call on to
 * one of them. `connect` takes the connection lock, runs the connect sequence and then looks again
 * at what may have changed meanwhile: the wish, the service's kill switch and the user's.
 * `disconnect` cancels the wishes and waits up to five seconds for the same lock, after which it
 * cleans up beside the holder. The parts share their state through `ConnectionControl`, and
 * callbacks lead from the sequence and the cleanup to the watchers declared after them.
 */
#include "tunnel/rust_core_service.h"

#include "system_proxy/system_proxy_observation.h"
#include "tunnel/bypass_reconcile.h"
#include "tunnel/connect_error.h"
#include "tunnel/connect_sequence.h"
#include "tunnel/connection_watch.h"
#include "tunnel/entry_quality_report.h"
#include "tunnel/fake_ip_guard.h"
#include "tunnel/liveness_probe.h"
#include "tunnel/memory_watchdog.h"
#include "tunnel/outbound_family.h"
#include "tunnel/routing_reload.h"
#include "tunnel/startup_recovery.h"

namespace vossik {

// All parts, each after those that it uses.
struct RustCoreService::Parts final : CoreLogBridgeHost {
    Parts(TunnelSurroundings surroundings, RustCoreService& owner)
        : around(std::move(surroundings))
        , service(owner) {}

    // CoreLogBridgeHost
    bool isDebugLoggingGranted() const override { return around.isDebugLoggingGranted(); }
    bool isCoreInitialized() const override { return control.state().isCoreReady; }
    Task<bool> ensureCoreInitialized() override { return core.ensureInitialized(); }
    void onCoreLogLine(const QString& line) override { fakeIpGuard.onCoreLogLine(line); }

    void prepareLogging(const QString& logPath);
    void startWatching();
    void stopWatching();
    void startSession();
    void endSession();
    void refreshOutboundFamily();
    bool isProxyObservable() const;
    bool isHoldUnwanted() const;
    void obeyKillSwitch();
    void reportFailure(const ConnectRequest& request, std::chrono::nanoseconds duration);
    Task<bool> disconnect();
    Task<> endBadTun();
    Task<bool> disconnectInTurn(std::uint64_t completed, Task<Lock::Guard> turn);

    // Held by value, since the parts below are built from references into it. Members are
    // destroyed in reverse order, so it outlives them all.
    const TunnelSurroundings around;
    RustCoreService& service;
    ConnectionControl control;

    // The core
    CoreLogBridge logBridge{around.core, around.clock, *this, around.log};
    // The last callback reaches `hold`, which is built later and itself needs `core`. The lambda
    // breaks that circle, but it may run only once all of Parts exists.
    CoreRuntime core{{.clock = around.clock,
                      .core = around.core,
                      .capabilities = around.capabilities,
                      .control = control,
                      .place = around.place,
                      .log = around.log,
                      .prepareLogging = [this](const QString& path) { prepareLogging(path); },
                      .closeClients = [this] { around.outboundRates.stop(); },
                      .portsAreFree = [this] { hold.guardPorts(); }}};
    // The same holds for these two callbacks: they stop watchers and a session that are declared
    // further down.
    ConnectionCleanup cleanup{{.clock = around.clock,
                               .control = control,
                               .core = core,
                               .capabilities = around.capabilities,
                               .systemProxy = around.systemProxy,
                               .reports = around.reports,
                               .breadcrumbs = around.breadcrumbs,
                               .log = around.log,
                               .stopWatching = [this] { stopWatching(); },
                               .endSession = [this] { endSession(); }}};
    StartAdmission admission{control, core, cleanup, around.log};
    TrafficHold hold{around.clock, control, core, around.settings, around.systemProxy, around.log};
    HealthCheck healthCheck{around.clock, core, around.capabilities, around.log};
    // One object for the core start, the host switches, the reconcile, the fast swap and the
    // routing reload, so that their changes to the core pass through one place.
    CoreChanges changes{around.clock};
    // Shared by the start, the sequence and the routing reload: an expression that a refused start
    // has exposed is thereby known to a later reload as well.
    ReadableRules readableRules{{.core = core, .capabilities = around.capabilities, .log = around.log}};
    CoreStart coreStart{{.around = around,
                         .control = control,
                         .core = core,
                         .cleanup = cleanup,
                         .healthCheck = healthCheck,
                         .changes = changes,
                         .readableRules = readableRules,
                         .logBridge = logBridge}};

    // The tunnel
    TunBypass bypass{[this] { return around.settings.current().customDnsServers; },
                     [this] {
                         // Looked up at each call and not stored, because the current airport can
                         // change; without one the list is empty.
                         const std::optional<AirportProfile>& airport = around.airport.current();
                         return airport ? airport->dnsList : QStringList();
                     },
                     around.log};
    // The start, the host switches, the reconcile and both ways to another node work on this one
    // session, and `endSession` ends it for all of them.
    TunSession tunSession;
    TunAddresses tunAddresses{around.clock, around.serviceHosts, bypass, around.log};
    TunStart tunStart{{.clock = around.clock,
                       .control = control,
                       .bindings = around.core,
                       .core = core,
                       .session = tunSession,
                       .addresses = tunAddresses,
                       .bypass = bypass,
                       .reports = around.reports,
                       .log = around.log}};
    SwitchHosts switchHosts{{.control = control,
                             .bindings = around.core,
                             .changes = changes,
                             .session = tunSession,
                             .addresses = tunAddresses,
                             .nodeRoutes = around.nodeRoutes,
                             .log = around.log}};
    BypassReconcile reconcile{{.clock = around.clock,
                               .control = control,
                               .bindings = around.core,
                               .changes = changes,
                               .core = core,
                               .session = tunSession,
                               .epoch = around.epoch,
                               .addresses = tunAddresses,
                               .bypass = bypass,
                               .hosts = around.serviceHosts,
                               .reports = around.reports,
                               .log = around.log}};

    // To another node
    TransactionalEgressCoordinator egressCoordinator{
        around.core, around.clock,
        around.place.supportFolder + QStringLiteral("/vlk-rt/transactional-egress"), around.print};
    EgressRecovery egressRecovery{
        {.around = around, .control = control, .core = core, .coordinator = egressCoordinator}};
    InPlaceSwitch inPlaceSwitch{{.around = around,
                                 .control = control,
                                 .session = tunSession,
                                 .hosts = switchHosts,
                                 .coordinator = egressCoordinator,
                                 .recovery = egressRecovery}};
    FastTunSwap tunSwap{{.control = control,
                         .bindings = around.core,
                         .changes = changes,
                         .capabilities = around.capabilities,
                         .session = tunSession,
                         .hosts = switchHosts,
                         .nodeRoutes = around.nodeRoutes,
                         .recovery = egressRecovery,
                         .log = around.log}};

    // The connection
    LanProxyCreds lanCredentials{around.secureStorage, around.random, around.log};
    ConnectConfiguration configuration{{.control = control,
                                        .capabilities = around.capabilities,
                                        .settings = around.settings,
                                        .lanCredentials = lanCredentials,
                                        .rules = around.rules,
                                        .nodeRoutes = around.nodeRoutes,
                                        .proxyConfig = around.proxyConfig,
                                        .serviceConfiguration = around.serviceConfiguration,
                                        .log = around.log}};
    ConnectSequence sequence{{.around = around,
                              .control = control,
                              .core = core,
                              .coreStart = coreStart,
                              .cleanup = cleanup,
                              .admission = admission,
                              .hold = hold,
                              .configuration = configuration,
                              .tunStart = tunStart,
                              .inPlaceSwitch = inPlaceSwitch,
                              .tunSwap = tunSwap,
                              .egressRecovery = egressRecovery,
                              .readableRules = readableRules,
                              .startWatching = [this] { startWatching(); },
                              .startSession = [this] { startSession(); }}};
    RoutingReload routingReload{around, control, configuration, changes, readableRules};
    StartupRecovery startupRecovery{{.around = around, .control = control, .core = core, .cleanup = cleanup}};

    // What watches it
    CoreRecovery recovery{
        {.around = around,
         .control = control,
         .core = core,
         .cleanup = cleanup,
         .hold = hold,
         .connect = [this](ConnectRequest request) { return service.connect(std::move(request)); },
         .coreVersion = [this] { return service.coreBinaryVersion(); }}};
    // Placed after `recovery`, `hold` and `cleanup`, which the handler needs, and therefore
    // destroyed before them.
    Subscription killSwitch =
        around.settings.observe(&Settings::killSwitch, [this](bool) { obeyKillSwitch(); });
    LivenessProbe liveness{{.around = around, .control = control, .recovery = recovery}};
    ConnectionWatch watch{
        {.around = around, .control = control, .core = core, .recovery = recovery, .liveness = liveness}};
    // Gets the core's log lines through `onCoreLogLine`. Like the memory watchdog it ends the
    // connection by `endBadTun`, detached, as its callback has nobody who could await the task.
    FakeIpGuard fakeIpGuard{around, control, [this] { endBadTun().detach(); }};
    MemoryWatchdog memoryWatchdog{around, control, [this] { endBadTun().detach(); }};
    EntryQualityReport qualityReport{around, control};
    OutboundFamily outboundFamily{around.core, around.log};
    SystemProxyObservation proxyObservation{around.clock, [this] { return around.systemProxy.observe(); },
                                            [this] { return isProxyObservable(); }, around.log};
    // What the observation reports goes into the connection state, where none clears the error.
    // `startSession` hands the same field back as the starting value, so a degradation found while
    // connecting is not forgotten.
    Subscription proxyDegradation =
        proxyObservation.degradation().observe([this](const std::optional<QString>& reason) {
            control.set(&ConnectionState::systemProxyDegradedError, reason);
        });
};

// The log path is in place before the debug setting is synchronised. That second step is detached,
// so the caller goes on without its outcome.
void RustCoreService::Parts::prepareLogging(const QString& logPath) {
    logBridge.setCoreLogPath(logPath);
    logBridge.syncCoreDebugLogging(around.isDebugLoggingGranted()).detach();
}

// The connect sequence calls this through its callback. It covers what is watched in either mode;
// whatever depends on the mode begins in `startSession`.
void RustCoreService::Parts::startWatching() {
    recovery.connectionMade();
    fakeIpGuard.arm();
    watch.start();
}

// Also stops what `startSession` has begun, and does so without asking for the mode. Each part
// must therefore bear a stop without a start: in system proxy mode the memory watchdog and the
// reconcile have never been started.
void RustCoreService::Parts::stopWatching() {
    watch.stop();
    memoryWatchdog.stop();
    reconcile.stop();
    qualityReport.stop();
    proxyObservation.stop();
}

// Chooses by the mode in the connection state, so `activeTunnelMode` must be set before the
// sequence calls this. With system proxy the proxy setting is observed; with TUN the memory and
// the bypass are looked after instead.
void RustCoreService::Parts::startSession() {
    const TunnelMode mode = control.state().activeTunnelMode;
    if (mode == TunnelMode::systemProxy)
        proxyObservation.start(control.state().systemProxyDegradedError);
    if (mode == TunnelMode::tun) {
        memoryWatchdog.start();
        reconcile.start();
    }
    qualityReport.start();
    // Has no counterpart in `stopWatching` or `endSession`: the rates are stopped by the
    // `closeClients` callback that `core` was given.
    around.outboundRates.start();
    refreshOutboundFamily();
}

// Ends what belongs to a single connection, namely the log bridge, the traffic figures and the TUN
// session. The cleanup gets it as a callback apart from `stopWatching`, so it can choose the
// moment for each.
void RustCoreService::Parts::endSession() {
    logBridge.stopLogBridge();
    around.traffic.reset();
    tunSession.end();
}

// Runs at the end of `startSession`, thus inside a connect. An exception that got out of here
// would reach the connect sequence over a mere count of outbounds, so it ends in the log.
void RustCoreService::Parts::refreshOutboundFamily() {
    try {
        outboundFamily.refresh();
    } catch (const std::exception&) {
        around.log(QStringLiteral("[NativeCore] outbound_family refresh failed: %1 (non-fatal)")
                       .arg(errorText(std::current_exception())));
    }
}

// While the lock is held or a recovery is active, the proxy setting may be in the middle of a
// change, and what is seen then says nothing about the finished connection.
bool RustCoreService::Parts::isProxyObservable() const {
    const ConnectionState& state = control.state();
    return state.isRunning && state.activeTunnelMode == TunnelMode::systemProxy && !control.lock.isHeld() &&
           !recovery.isActive();
}

// True for a hold that has outlasted its setting. `obeyKillSwitch` asks when the setting changes,
// and `connect` asks again after its last steps.
bool RustCoreService::Parts::isHoldUnwanted() const {
    return control.state().isHoldingTraffic && !around.settings.current().killSwitch;
}

// Who switches it on or off while there is no connection wants it so at once.
void RustCoreService::Parts::obeyKillSwitch() {
    recovery.holdTraffic(); // also during an attempt, which has opened the direct way
    if (control.state().isConnecting)
        return; // the end of that looks for itself
    // Switched off during a hold, the hold goes and a cleanup follows. Without such a hold, a
    // cleanup starts only if an earlier one is still pending; otherwise there is nothing to do.
    if (isHoldUnwanted())
        control.releaseHold(QStringLiteral("kill switch off"), around.log);
    else if (!control.state().isCleanupPending)
        return;
    cleanup.startCleanup().ignoreFailure(); // tells anew what is left, too
}

// The parts receive this service before its constructor has ended, and `m_parts` is empty until
// all of them are built. They may keep the reference, but must not call `connect` or
// `coreBinaryVersion` while being constructed.
RustCoreService::RustCoreService(TunnelSurroundings surroundings)
    : m_parts(std::make_unique<Parts>(std::move(surroundings), *this)) {}

// Defined here because the unique pointer can delete Parts only where that type is complete.
RustCoreService::~RustCoreService() = default;

const ConnectionState& RustCoreService::state() const {
    return m_parts->control.state();
}

Subscription RustCoreService::observe(std::function<void(const ConnectionState&)> observer) {
    return m_parts->control.observe(std::move(observer));
}

// One attempt holds the connection lock from its turn to its end, and whatever it has to undo is
// undone under that same lock. The wish is asked again after the wait for the lock and after the
// sequence, because it may be withdrawn while this coroutine is suspended.
Task<ConnectResult> RustCoreService::connect(ConnectRequest request) {
    ConnectionControl& control = m_parts->control;
    const TunnelSurroundings& around = m_parts->around;
    // Happens before the wait for the lock, so that a recovery loses its claim at once and not
    // only when this attempt gets its turn. A forced restart leaves both the recovery and the two
    // flags as they are.
    if (!request.forceRestart && request.wish.isWanted()) {
        around.wishes.overtakeRecovery();
        control.change([](ConnectionState& state) {
            state.autoReconnectPending = false;
            state.isNodeSilent = false;
        });
    }
    const Lock::Guard guard = co_await control.lock.acquire();
    if (!request.wish.isWanted()) {
        if (!control.state().isRunning) // that connection has not failed
            control.set(&ConnectionState::lastErrorMessage,
                        QStringLiteral("transactional_egress_automatic_reconnect_blocked"));
        co_return ConnectResult{.isOvertaken = true};
    }

    // An attempt whose wish was withdrawn during the wait has already returned, without beginning
    // the wish or showing `isConnecting`.
    request.wish.begin();
    control.change([](ConnectionState& state) {
        state.isConnecting = true;
        state.isPausedByService = false;
    });
    // The time for a failure report starts here, so waiting for the lock does not count, while
    // tearing down afterwards does.
    const auto begin = around.clock.steady();
    ConnectResult result = co_await m_parts->sequence.run(request);
    if (!request.wish.isWanted()) {
        if (result.targetActivated) {
            around.log(
                QStringLiteral("[Tunnel] Desktop connect completed after lifecycle change; tearing it down"));
            // Goes straight to the cleanup. The service's own `disconnect` would queue for the
            // lock that this attempt holds, and would cancel all wishes besides.
            co_await m_parts->cleanup.disconnect(QStringLiteral("a lifecycle change"));
        }
        // Replaces whatever the sequence returned, also when no target was activated;
        // `isOvertaken` then keeps the attempt out of the failure reports.
        result = {.isOvertaken = true};
    }
    // The service may have thrown its switch while the last steps ran.
    if (result.targetActivated && around.serviceKillSwitch.isEngaged()) {
        // Emptied so that the caller does not take the connection for made. The flag
        // `isPausedByService`, set after the teardown, keeps it from being reported as failed.
        result = {};
        co_await m_parts->cleanup.disconnect(QStringLiteral("the service's kill switch"));
        control.change([&around](ConnectionState& state) {
            state.isPausedByService = true;
            state.lastErrorMessage = pausedByServiceText(around.serviceKillSwitch.reason());
        });
    }
    // A recovery that this connect has overtaken may hold the traffic of a silent node.
    const ConnectionState& state = control.state();
    // Also true after a failed attempt that has left the former connection standing. While a
    // cleanup is pending or a disconnect is under way the hold stays, since the tunnel cannot be
    // relied on to carry the traffic.
    if (state.isRunning && !state.isCleanupPending && !state.isDisconnecting) {
        control.releaseHold(QStringLiteral("tunnel restored"), around.log);
        if (!result.targetActivated)
            m_parts->watch.start(); // and that node stays
    }
    // Makes up for the early return in `obeyKillSwitch`: a kill switch turned off while
    // `isConnecting` was set has released nothing yet. Without this look the traffic would stay
    // blocked against the setting.
    if (m_parts->isHoldUnwanted()) {
        control.releaseHold(QStringLiteral("kill switch off"), around.log);
        co_await m_parts->cleanup.disconnect(QStringLiteral("the user's kill switch"));
    }
    request.wish.end();
    // Cleared after the checks above and not right after the sequence, because `obeyKillSwitch`
    // leaves the hold to this method as long as it is set.
    control.set(&ConnectionState::isConnecting, false);
    // Neither an overtaken attempt nor a pause by the service is a failure to connect, so only
    // what is left gets reported.
    if (!result.targetActivated && !result.isOvertaken && !control.state().isPausedByService)
        m_parts->reportFailure(request, around.clock.steady() - begin);
    // Detached because `disconnect` waits for the lock, which `guard` gives back only when this
    // coroutine ends. Awaited here, it would spend its five seconds in vain and then clean up
    // beside its own caller.
    if (request.forceRestart && request.wish.isWanted() && control.state().isPausedByService)
        disconnect().detach(); // there is nothing to get back, so nothing holds his traffic
    co_return result;
}

// Takes the error and the effective node from the connection state, so it has to run before the
// next attempt changes them; `connect` still holds the lock when it calls this. The duration is
// cut to whole milliseconds: 1999.6 ms is reported as 1999. The mode is the one in the settings at
// this moment.
void RustCoreService::Parts::reportFailure(const ConnectRequest& request, std::chrono::nanoseconds duration) {
    around.reports.connectFailure(
        {.kind = QStringLiteral("connect_failed"),
         .error = control.state().lastErrorMessage,
         .traceId = request.traceId,
         .duration = std::chrono::duration_cast<std::chrono::milliseconds>(duration),
         .tunnelMode = storedText(around.settings.current().tunnelMode),
         .coreVersion = service.coreBinaryVersion(),
         .node = request.node,
         .effectiveNode = control.state().effectiveNode,
         .probe = {}});
}

bool RustCoreService::canEnqueueTransactionalSwitch(const ServerNode& node, RouteMode routeMode) const {
    return m_parts->inPlaceSwitch.canEnqueueTransactionalSwitch(node, routeMode);
}

Task<bool> RustCoreService::recoverTransactionalEgress(QList<ServerNode> nodes) {
    // Keeps the recovery apart from a connect, which works on the same `egressRecovery`. There is
    // no limit to this wait, unlike in `disconnect`.
    const Lock::Guard guard = co_await m_parts->control.lock.acquire();
    co_return co_await m_parts->egressRecovery.recover(std::move(nodes));
}

Task<> RustCoreService::writeDurableSelection(ServerNode node) {
    return m_parts->egressRecovery.writeDurableSelection(std::move(node));
}

Task<> RustCoreService::forgetDurableSelection() {
    return m_parts->egressCoordinator.forgetSelectedNode();
}

Task<bool> RustCoreService::disconnect() {
    // What failed before has not ended the connection.
    if (state().isRunning && !state().isCleanupPending)
        m_parts->control.set(&ConnectionState::lastErrorMessage, std::nullopt);
    // Belongs to the user's own disconnect only. `Parts::disconnect` leaves the hold alone,
    // because `endBadTun` goes the same way and wants its hold to last.
    m_parts->control.releaseHold(QStringLiteral("user disconnect"), m_parts->around.log);
    return m_parts->disconnect();
}

Task<bool> RustCoreService::Parts::disconnect() {
    // Withdrawn before the wait for the lock: an attempt that holds it finds its wish gone after
    // the sequence, undoes its work and lets go.
    around.wishes.cancelAll();
    control.change([](ConnectionState& state) {
        state.autoReconnectPending = false;
        state.isDisconnecting = true;
    });

    // Read before the wait, so that `disconnectInTurn` can tell whether a cleanup was completed in
    // between: 4 here and 5 later means that one was.
    const std::uint64_t completed = cleanup.completed();
    Task<Lock::Guard> turn = control.lock.acquire();
    // The limit ends this wait but not the request for the lock. After five seconds the same task,
    // still in the queue, passes to the detached call below.
    if (co_await LimitedAwaiter(around.clock, turn, std::chrono::seconds(5)))
        co_return co_await disconnectInTurn(completed, std::move(turn));
    around.log(QStringLiteral("[NativeCore] disconnect(): another operation still holds the connection; "
                              "cleaning up beside it"));
    // What that one still sets up is undone when it lets go.
    disconnectInTurn(completed, std::move(turn)).detach();
    // The caller gets the outcome of this cleanup and need not wait for the other operation.
    // `isDisconnecting` is left to the detached call, which clears it once it has had its turn.
    co_return co_await cleanup.disconnect(QStringLiteral("the user, beside another operation"));
}

// The user has not asked for it, so his kill switch holds his traffic all the same.
Task<> RustCoreService::Parts::endBadTun() {
    if (around.settings.current().killSwitch) {
        // Begun before the disconnect, while the state still names the active mode. The wait is
        // limited, so a hold that is slow to settle delays the end of the connection by five
        // seconds at most.
        const Task<> holding = hold.begin(
            control.state().activeTunnelMode,
            QStringLiteral("kill-switch ON: holding traffic blocked, since the client itself ends the "
                           "connection"));
        co_await LimitedAwaiter(around.clock, holding, std::chrono::seconds(5)); // the TUN eats the memory
    }
    co_await disconnect();
}

Task<bool> RustCoreService::Parts::disconnectInTurn(std::uint64_t completed, Task<Lock::Guard> turn) {
    const Lock::Guard guard = co_await std::move(turn);
    // Another disconnect may have done it all while this one waited.
    bool isDone = completed != cleanup.completed() && !control.state().isRunning && !cleanup.isPending() &&
                  !control.proxyPort;
    // A completed cleanup alone is not enough to skip this one: if the count has gone from 4 to 5
    // but a connection runs again, a cleanup is pending or a proxy port remains, it is done once
    // more.
    if (!isDone)
        isDone = co_await cleanup.disconnect(QStringLiteral("the user"));
    // Cleared even if the cleanup did not succeed; the returned value tells that, not this flag.
    control.set(&ConnectionState::isDisconnecting, false);
    co_return isDone;
}

// With nothing pending this is true at once, whatever the limit; only a pending cleanup is waited
// for.
Task<bool> RustCoreService::awaitCleanupConfirmed(std::chrono::milliseconds limit) {
    co_return !m_parts->control.state().isCleanupPending || co_await m_parts->cleanup.join(limit);
}

// The watch works with the same probe, so the probe is expedited before the watch is asked to
// check at once.
void RustCoreService::requestExpeditedLivenessProbe() {
    m_parts->liveness.expedite(QStringLiteral("system-wake"));
    m_parts->watch.requestImmediateCheck();
}

bool RustCoreService::followsSettings() const {
    return m_parts->sequence.followsSettings();
}

Task<bool> RustCoreService::requestRoutingUpdate() {
    return m_parts->routingReload.request();
}

// The handle has no type of its own, so a caller can do no more than keep it or let it go.
Task<std::shared_ptr<const void>> RustCoreService::openForLatencyBatch(QStringList hosts) {
    return m_parts->reconcile.openForBatch(std::move(hosts));
}

bool RustCoreService::isPastTunnel(const QString& address) const {
    return m_parts->reconcile.isPastTunnel(address);
}

Task<> RustCoreService::recoverDesktopNetwork() {
    return m_parts->startupRecovery.recoverDesktopNetwork();
}

Task<std::optional<Json>> RustCoreService::takePendingTunReconnect(std::function<bool()> isWelcome) {
    return m_parts->startupRecovery.takePendingTunReconnect(std::move(isWelcome));
}

// This reference and those from the next two methods point into the parts, so they are valid only
// as long as the service lives.
OutboundFamily& RustCoreService::outboundFamily() {
    return m_parts->outboundFamily;
}

LanProxyCreds& RustCoreService::lanProxyCreds() {
    return m_parts->lanCredentials;
}

CoreLogBridge& RustCoreService::logBridge() {
    return m_parts->logBridge;
}

Task<bool> RustCoreService::ensureInitialized() {
    return m_parts->core.ensureInitialized();
}

Task<bool> RustCoreService::tunRuleRoutingSupported() {
    return m_parts->coreStart.supportsTunRules(false);
}

// None both when no core is loaded and when the loaded one gives its version as “unknown”, so
// failure reports carry a real version or nothing.
std::optional<QString> RustCoreService::coreBinaryVersion() {
    if (!m_parts->around.core.isLoaded())
        return std::nullopt;
    const QString version = m_parts->around.core.coreVersionText();
    return version != QStringLiteral("unknown") ? std::optional(version) : std::nullopt;
}

} // namespace vossik
