/*
 * Carries a connect from admission to a running connection. run() starts runIn() and hands what it
 * throws to undo(); runIn() switches the node in place if the running connection allows it, and
 * otherwise ends that connection and calls connect(). There the order is fixed: ports, node, core,
 * TUN and health check, then commit(), the system's proxy and complete(). The steps share the
 * state in ConnectionControl, which other work can change during a co_await, and m_choices, the
 * choices for which the ports were last found free.
 */
#include "tunnel/connect_sequence.h"

#include "foundation/redaction.h"
#include "tunnel/connect_error.h"
#include "tunnel/local_ports.h"

namespace vossik {

namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

QString socksText(const Settings& settings) {
    return settings.enableSocksProxy ? QString::number(settings.localSocksPort) : QStringLiteral("disabled");
}

} // namespace

ConnectSequence::ConnectSequence(Services services)
    : m_services(std::move(services)) {}

Task<ConnectResult> ConnectSequence::run(ConnectRequest request) {
    const Task<ConnectResult> running =
        runIn(m_services.around.settings.current().tunnelMode, std::move(request));
    // The failure is fetched as a value because C++ allows no co_await inside a catch handler, and
    // undo() has to wait for other work. The empty result given after it means that the target was
    // not activated; the reason is in the state.
    const std::exception_ptr failure = co_await running.failure();
    if (!failure)
        co_return co_await running;
    co_await undo(failure);
    co_return ConnectResult{};
}

bool ConnectSequence::followsSettings() const {
    const ConnectionState& state = m_services.control.state();
    const Settings& settings = m_services.around.settings.current();
    const TunnelMode chosenMode = state.standsInForTun ? TunnelMode::tun : state.activeTunnelMode;
    return chosenMode == settings.tunnelMode && m_choices == m_services.configuration.choices();
}

Task<ConnectResult> ConnectSequence::runIn(TunnelMode mode, ConnectRequest request) {
    ConnectionControl& control = m_services.control;
    log(QStringLiteral("connect() ENTRY: node=%1 %2 isRunning=%3 activeMode=%4")
            .arg(request.node.name(), addressOf(request.node),
                 control.state().isRunning ? QStringLiteral("true") : QStringLiteral("false"),
                 storedText(control.state().activeTunnelMode)));
    // A core that has died before anybody noticed, or is just dying, is cleaned up by the admission.
    if (control.state().isRunning && !m_services.cleanup.isPending() && !m_services.admission.isClear())
        co_await holdTraffic(mode);
    // A refusal leaves here, before the last error is erased and the route mode replaced.
    if (!co_await m_services.admission.admit(mode))
        co_return ConnectResult{};
    const RouteMode routeMode =
        co_await resolveRouteMode(mode, request.routeMode.value_or(control.state().routeMode));
    // The wanted route mode enters the state before anything runs with it, while
    // effectiveRouteMode tells what the present connection uses until complete() makes both equal.
    // If `rule` is wanted and `global` is in effect, the connection cannot stay.
    control.change([routeMode](ConnectionState& state) {
        state.lastErrorMessage.reset();
        state.lostProxyEntries.clear();
        state.routeMode = routeMode;
    });
    if (control.state().isRunning) {
        const bool canStay = followsSettings() && control.state().activeTunnelMode == mode &&
                             !request.forceRestart && routeMode == control.state().effectiveRouteMode;
        // Without a result the switch was not possible, and the restart below follows.
        if (canStay)
            if (const auto result = co_await switchNode(mode, request))
                co_return *result;
        // Looked at while the old connection still stands, so that another program on a new port
        // does not cost the user that connection. The route mode goes back to the one in use,
        // because the connection carries on with it.
        if (!areNewPortsFree()) {
            control.set(&ConnectionState::routeMode, control.state().effectiveRouteMode);
            co_return ConnectResult{.switchFailed = true};
        }
        if (!co_await endPresentConnection(mode))
            co_return ConnectResult{};
    }
    // Admission is asked a second time, since the steps before have waited and the first answer
    // may no longer hold.
    if (!co_await m_services.core.ensureInitialized() || !co_await m_services.admission.admit(mode))
        co_return ConnectResult{};
    co_await m_services.egressRecovery.prepareConnect();
    co_return co_await connect(mode, std::move(request));
}

// None when the connection has to begin anew.
Task<std::optional<ConnectResult>> ConnectSequence::switchNode(TunnelMode mode, ConnectRequest request) {
    // Two ways in order: the in-place switch, and only if that gives nothing and the mode is TUN,
    // the swap of the TUN. A result with targetActivated false still counts as an answer: it goes
    // back to the caller and no restart follows.
    std::optional<ConnectResult> result = co_await m_services.inPlaceSwitch.run(request);
    if (result)
        log(QStringLiteral("connect(): transactional in-place switch handled targetActivated=%1")
                .arg(jsonText(result->targetActivated)));
    else if (mode == TunnelMode::tun && co_await m_services.tunSwap.run(request))
        result = ConnectResult{.targetActivated = true};
    // A disconnect may have ended it meanwhile.
    if (result && result->targetActivated && m_services.control.state().effectiveNode) {
        // A switch does not pass through commit(), so the steps that a new node needs are repeated
        // here.
        m_services.control.reconnectAttempts = 0;
        m_services.coreStart.identify(*m_services.control.state().effectiveNode);
        m_services.startWatching();
    }
    co_return result;
}

// Only rule mode in a TUN depends on the core, and the || chain asks it in no other case. Without
// its support `rule` turns into `global`, which runIn() then stores as the route mode.
Task<RouteMode> ConnectSequence::resolveRouteMode(TunnelMode mode, RouteMode wanted) {
    if (mode != TunnelMode::tun || wanted != RouteMode::rule ||
        co_await m_services.coreStart.supportsTunRules(true))
        co_return wanted;
    log(QStringLiteral(
        "TUN rule mode requested but unsupported by the loaded kernel; falling back to global mode"));
    co_return RouteMode::global;
}

// Until the next connection stands, and if it fails, until the user connects or disconnects. Gives whether
// the system has answered.
Task<bool> ConnectSequence::holdTraffic(TunnelMode mode) {
    // True here means that there is nothing to wait for, not that traffic is held.
    if (!m_services.around.settings.current().killSwitch || mode == TunnelMode::proxyOnly)
        co_return true;
    const Task<> holding = m_services.hold.begin(
        m_services.control.state().activeTunnelMode,
        QStringLiteral("kill-switch ON: holding traffic blocked while the connection changes"));
    co_return co_await LimitedAwaiter(m_services.around.clock, holding, seconds(40));
}

Task<bool> ConnectSequence::endPresentConnection(TunnelMode mode) {
    log(QStringLiteral(
        "connect() requested while core is already running; disconnecting current session first "
        "(in-place swap not applicable)"));
    const QString before = name(m_services.control.state().effectiveRouteMode);
    // A TUN on either side, ending or coming, gets 30 seconds to stop instead of 15.
    const bool isTun =
        mode == TunnelMode::tun || m_services.control.state().activeTunnelMode == TunnelMode::tun;
    // holdTraffic() has to stand first in the condition: it must run whatever the present mode is,
    // while a missing answer stops the change only if the present connection is a TUN. Nothing has
    // been torn down yet, so that connection goes on.
    if (!co_await holdTraffic(mode) && m_services.control.state().activeTunnelMode == TunnelMode::tun) {
        setError(QStringLiteral("Traffic could not be held, so the present connection stays."));
        co_return false;
    }
    if (co_await m_services.cleanup.disconnect(QStringLiteral("connect()")) ||
        co_await m_services.cleanup.join(seconds(isTun ? 30 : 15)))
        co_return true;
    if (!m_services.control.state().isCleanupStuck) // else the user knows the reason
        setError(QStringLiteral(
            "The tunnel was stopped to apply the new routing mode but is still shutting down, so "
            "it could not be restarted yet. The new mode is kept; reconnect in a few seconds."));
    log(QStringLiteral(
            "Mode-switch restart aborted after teardown was already dispatched: previous session did "
            "not stop cleanly. Keeping requested routeMode=%1 (previous=%2); the tunnel stays down "
            "until cleanup settles.")
            .arg(name(m_services.control.state().routeMode), before));
    // Unlike after a busy port in runIn(), the requested route mode stays in the state: the old
    // connection is already being torn down, and the next connect is to use the new mode.
    co_return false;
}

// Every early return leaves before complete(), the one place here that sets isRunning. An
// exception goes up through runIn() to undo().
Task<ConnectResult> ConnectSequence::connect(TunnelMode mode, ConnectRequest request) {
    const TunnelSurroundings& around = m_services.around;
    const auto begin = around.clock.steady();
    if (runsUnseen())
        co_return ConnectResult{};
    log(QStringLiteral(
            "connect() start: node=%1 %2, routeMode=%3, requestedTunnelMode=%4, resolvedTunnelMode=%5")
            .arg(request.node.name(), addressOf(request.node), name(m_services.control.state().routeMode),
                 storedText(around.settings.current().tunnelMode), storedText(mode)));
    subscribeKestrilFromSubscription();
    // Has to come before m_choices is read below, since it sets that and the ports in the state.
    if (!co_await lockPorts())
        co_return ConnectResult{};

    std::optional<RoutingRulesPack> rules = co_await around.rules.load();
    log(QStringLiteral("connect(): routing rules loaded"));
    const std::optional<TunStart::Preparation> preparation =
        co_await prepareEffectiveNode(mode, request.node);
    if (!preparation)
        co_return ConnectResult{};
    const ServerNode node = preparation->node;
    const ConnectConfiguration::Result configuration =
        co_await m_services.configuration.buildConnectConfiguration(node, request.connectionSessionId,
                                                                    std::move(rules));

    // Another program may have been quicker, and the core need not tell.
    if (!areFree(m_choices.ports))
        co_return ConnectResult{};
    if (!co_await m_services.coreStart.start(node, configuration, request.wish) ||
        !co_await m_services.coreStart.obeyService(node))
        co_return ConnectResult{};
    m_services.coreStart.queryInboundListeners();
    // Both at once, since either takes its time.
    std::optional<Task<bool>> tun;
    // Started without waiting for it, so it runs beside the health check.
    if (mode == TunnelMode::tun)
        tun = m_services.tunStart.startNativeDesktopTun(*preparation, request.wish.epoch());
    const CoreStart::Health health = co_await m_services.coreStart.checkHealth(configuration.hasSocks);
    // Waits for the end without taking the result, so that giveUp() does not work beside a TUN
    // that is still starting.
    if (tun)
        co_await tun->end();
    if (!health.result.isHealthy) {
        if (tun)
            tun->ignoreFailure();
        co_await m_services.coreStart.giveUp(health, node, request.wish);
        co_return ConnectResult{};
    }

    // False means that the TUN could not start though the core is healthy, and the system's proxy
    // takes over. A thrown failure goes up to undo() instead.
    if (tun && !co_await *tun)
        co_return co_await replaceTun(std::move(request));
    // complete() comes last, so the connection is not called running while the proxy settings are
    // still being written. A failed proxy does not keep it from being reached.
    commit(request, node, mode);
    co_await setSystemProxy(mode);
    complete(configuration);
    log(QStringLiteral("Connected successfully via Rust FFI (total %1ms)")
            .arg((around.clock.steady() - begin) / milliseconds(1)));
    // Nobody reads what the recovery of a connection gives.
    co_return ConnectResult{.targetActivated = true,
                            .message =
                                request.forceRestart ? std::nullopt : m_services.readableRules.takeNotice()};
}

// A connection comes about without it too.
void ConnectSequence::subscribeKestrilFromSubscription() {
    const TunnelSurroundings& around = m_services.around;
    const std::optional<QString> configuration = around.nodeRoutes.entrySelection();
    if (!configuration)
        return;
    if (!around.core.functions().vlk_kestril_subscribe) {
        log(QStringLiteral("Kestril config found in subscription cache, but current core binary does not "
                           "export Kestril FFI"));
        return;
    }
    // Any result but 0 is a failure, which is logged and does not stop the connect.
    if (const int result = around.core.kestrilSubscribe(*configuration)) {
        log(QStringLiteral("kestrilSubscribe failed: %1").arg(result));
        return;
    }
    if (const std::optional<Json> status = around.core.kestrilStatus())
        log(QStringLiteral("Kestril subscription initialized: ") + redactSensitiveText(jsonText(*status)));
}

Task<std::optional<TunStart::Preparation>> ConnectSequence::prepareEffectiveNode(TunnelMode mode,
                                                                                 ServerNode wanted) {
    // The node passes two stages: the rewrite for its route, and for a TUN the preparation on top
    // of that. refusal() compares the outcome with the node first asked for. When none is given
    // back, the error is already set.
    const ServerNode mapped = co_await m_services.around.nodeRoutes.rewriteForConnect(wanted);
    TunStart::Preparation preparation{.node = mapped};
    if (mode == TunnelMode::tun) {
        preparation = co_await m_services.tunStart.prepare(mapped);
        if (const std::optional<QString> refusal = m_services.tunStart.refusal(wanted, preparation)) {
            setError(*refusal);
            co_return std::nullopt;
        }
    }
    const ServerNode& node = preparation.node;
    log(QStringLiteral("connect(): effective node prepared %1:%2").arg(node.server()).arg(node.port()));
    const bool isOther = node.server() != wanted.server() || node.port() != wanted.port();
    log(QStringLiteral("Node: ") + addressOf(wanted) +
        (isOther ? QStringLiteral(" -> %1:%2 for desktop TUN").arg(node.server()).arg(node.port())
                 : QString()));
    co_return preparation;
}

// Catches a core that runs although the client thinks itself idle. The cleanup is only set going
// and not awaited, hence ignoreFailure(); this connect is refused and the user has to try again.
bool ConnectSequence::runsUnseen() {
    if (m_services.control.state().isRunning || !m_services.core.reportsRunning())
        return false;
    log(QStringLiteral("connect(): kernel still reports running while client is idle (_isRunning=false); "
                       "scheduling the same ordered fail-closed cleanup before port pre-check"));
    m_services.cleanup.startCleanup().ignoreFailure();
    setError(
        QStringLiteral("The previous tunnel runtime could not be confirmed stopped. Please wait and retry."));
    return true;
}

// Of those that the running core does not hold itself. For another one the connection stays.
bool ConnectSequence::areNewPortsFree() {
    if (!m_services.core.reportsRunning())
        return true; // there is nothing left to keep
    // If the running core holds 7890 and 7891 and the settings now say 7890 and 7900, only 7900 is
    // looked at. Checking 7890 too would report our own core as the conflicting app.
    QList<int> ports = m_services.around.settings.current().localProxyPorts();
    ports.removeIf([this](int port) { return m_choices.ports.contains(port); });
    return areFree(ports);
}

// More than a question: an occupied port also sets the error for the user, so callers only have to
// return. findOccupied() is the form that leaves the error alone.
bool ConnectSequence::areFree(const QList<int>& ports) {
    const QList<int> occupied = findOccupied(ports);
    if (!occupied.isEmpty())
        tellOccupied(occupied);
    return occupied.isEmpty();
}

// Those that the client has closed itself are free for the core.
QList<int> ConnectSequence::findOccupied(QList<int> ports) const {
    ports.removeIf([this](int port) { return m_services.control.closedPorts.contains(port); });
    return occupiedPorts(ports, m_services.around.log);
}

void ConnectSequence::tellOccupied(const QList<int>& ports) {
    const Settings& settings = m_services.around.settings.current();
    // diagnoseConnectFailure() knows this sentence by "local proxy port already in use" and reads
    // the ports between the colon and the full stop, so a rewording has to be made there too.
    setError(
        QStringLiteral("Local proxy port already in use: %1. Close the conflicting app or change the port "
                       "in Settings → Local Proxy.")
            .arg(joined(ports)));
    log(QStringLiteral("Port conflict: requested SOCKS=%1 HTTP=%2, occupied=[%3]. Refusing to start (strict "
                       "binding).")
            .arg(socksText(settings))
            .arg(settings.localHttpPort)
            .arg(joined(ports)));
}

Task<bool> ConnectSequence::lockPorts() {
    // Copied, and taken together with the choices before the first wait. Should the settings
    // change meanwhile, the state and m_choices still belong to the same settings, and
    // followsSettings() later sees the difference.
    const Settings settings = m_services.around.settings.current();
    const ConnectConfiguration::Choices choices = m_services.configuration.choices();
    log(QStringLiteral("connect(): checking ports socks=%1 http=%2")
            .arg(socksText(settings))
            .arg(settings.localHttpPort));
    // The first look sets no error, as there is still a remedy: a core that still runs is left to
    // the admission, and otherwise a port gets one second to come free. Only the second look,
    // areFree(), tells the user.
    if (!findOccupied(settings.localProxyPorts()).isEmpty()) {
        if (m_services.core.reportsRunning()) {
            log(QStringLiteral("Port pre-check failed and kernel still reports running — reclaiming orphaned "
                               "engine to release bound listener ports"));
            if (!co_await m_services.admission.admit(settings.tunnelMode))
                co_return false;
        } else {
            log(QStringLiteral("Port pre-check failed, waiting 1s for release..."));
            co_await m_services.around.clock.sleep(seconds(1));
        }
    }
    if (!areFree(settings.localProxyPorts()))
        co_return false;
    m_services.control.change([&settings](ConnectionState& state) {
        state.socksPort = settings.localSocksPort;
        state.httpPort = settings.localHttpPort;
    });
    // Set only once the ports are found free. Nothing is reserved by that, which is why connect()
    // looks again before the core starts.
    m_choices = choices;
    log(QStringLiteral("Local proxy ports locked - SOCKS: %1, HTTP: %2")
            .arg(socksText(settings))
            .arg(settings.localHttpPort));
    co_return true;
}

void ConnectSequence::commit(const ConnectRequest& request, const ServerNode& effectiveNode,
                             TunnelMode mode) {
    ConnectionControl& control = m_services.control;
    m_services.coreStart.identify(effectiveNode);
    const bool wasHolding = control.state().isHoldingTraffic;
    control.change([&](ConnectionState& state) {
        // For a TUN this is the prepared node, for other modes the one asked for; effectiveNode is
        // the prepared one in either case.
        state.activeNode = mode == TunnelMode::tun ? effectiveNode : request.node;
        state.effectiveNode = effectiveNode;
        state.connectionSessionId = request.connectionSessionId;
        state.activeTunnelMode = mode;
        state.isHoldingTraffic = false;
        state.autoReconnectPending = state.autoReconnectPending && request.forceRestart;
    });
    // A recovery keeps its count and the addresses it has tried, while a connect that the user
    // asks for starts afresh.
    if (!request.forceRestart) {
        control.reconnectAttempts = 0;
        control.triedAddresses.clear();
    }
    if (wasHolding)
        log(QStringLiteral("fail-closed cleared: tunnel restored"));
    m_services.around.traffic.reset();
    m_services.startWatching();
    log(QStringLiteral("connect(): dispatching tunnelMode=") + storedText(mode));
}

// The tunnel could not start, but the core works: the system's proxy has to do.
Task<ConnectResult> ConnectSequence::replaceTun(ConnectRequest request) {
    // The proxy connection may begin only after the cleanup of the TUN is confirmed.
    if (!co_await cleanUp(QStringLiteral("Failed TUN startup cleanup")))
        co_return ConnectResult{};
    log(QStringLiteral("TUN startup failed but cleanup was confirmed; falling back to system proxy for this "
                       "connection"));
    request.routeMode = m_services.control.state().routeMode; // that of the TUN, which may have no rules
    // Goes through admission and all steps again. It cannot come back here, because in system
    // proxy mode connect() starts no TUN.
    const ConnectResult result = co_await runIn(TunnelMode::systemProxy, std::move(request));
    m_services.control.set(&ConnectionState::standsInForTun, result.targetActivated);
    co_return result;
}

Task<> ConnectSequence::setSystemProxy(TunnelMode mode) {
    const TunnelSurroundings& around = m_services.around;
    ConnectionControl& control = m_services.control;
    const bool isWanted = mode == TunnelMode::systemProxy;
    log(isWanted                  ? QStringLiteral("connect() using system proxy path")
        : mode == TunnelMode::tun ? QStringLiteral("connect() using desktop native TUN path")
                                  : QStringLiteral("connect() using proxy-only path (local listeners up; no "
                                                   "system proxy injection)"));
    // It may have held traffic since a lost connection.
    if (!isWanted && !control.proxyPort)
        co_return;
    const LocalPorts localPorts{.http = control.state().httpPort, .socks = control.state().socksPort};
    control.proxyPort = localPorts.http; // also when only a part succeeds
    std::exception_ptr failure;
    try {
        const Task<> setting =
            isWanted ? around.systemProxy.enable(localPorts) : releaseSystemProxy(localPorts);
        setting.ignoreFailure(); // after the limit
        if (!co_await waitAtMost(around.clock, setting, seconds(40)))
            throw TimeoutError(QStringLiteral("The system's proxy settings were not written within 40s"));
        // A disconnect beside this may have noted its own end meanwhile.
        control.proxyIsSettled(isWanted ? std::optional(localPorts.http) : std::nullopt);
        co_return;
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    const QString ports =
        QStringLiteral("http_port=%1 socks_port=%2").arg(localPorts.http).arg(localPorts.socks);
    const QString error = errorText(failure);
    // A failed proxy does not fail the connect, since the core already works: the failure goes
    // into the log and the journal and, outside a TUN, into the state as well.
    log(QStringLiteral("System proxy injection failed: %1. Treating as degraded-success. %2")
            .arg(error, ports));
    around.journal(
        QStringLiteral("proxy-inject"),
        QStringLiteral("System proxy injection failed: %1 (degraded-success; %2)").arg(error, ports));
    // A TUN takes what goes to our ports too, until the disconnect gives the settings back.
    if (mode != TunnelMode::tun)
        control.set(&ConnectionState::systemProxyDegradedError, summarizeError(failure));
}

// Tried three times, since nothing else does it before the disconnect.
Task<> ConnectSequence::releaseSystemProxy(LocalPorts ports) {
    // The loop makes two tries, whose failures are swallowed, with 200 ms after each. The third
    // stands outside the try, so its exception reaches setSystemProxy(), which reports it.
    for (int attempt = 1; attempt < 3; ++attempt) {
        try {
            co_await m_services.around.systemProxy.disable(ports);
            co_return;
        } catch (const std::exception&) {
            // Its reason stands in the log.
        }
        co_await m_services.around.clock.sleep(milliseconds(200));
    }
    co_await m_services.around.systemProxy.disable(ports);
}

void ConnectSequence::complete(const ConnectConfiguration::Result& configuration) {
    const TunnelSurroundings& around = m_services.around;
    m_services.control.change([&](ConnectionState& state) {
        state.isRunning = true;
        state.effectiveRouteMode = state.routeMode;
        state.chainExitActive = configuration.hasChainExit;
        state.hasSocks = configuration.hasSocks;
        state.connectedSince = around.clock.now();
        state.lastErrorMessage.reset();
    });
    if (!around.capabilities.presentCapabilities())
        log(QStringLiteral("Post-start capability refresh unavailable"));
    // Comes after the change, so that the session starts with isRunning and connectedSince already
    // set.
    m_services.startSession();
}

// True only if the cleanup ended within 5 seconds and also left nothing pending. After the limit
// nobody waits for the task any more, hence ignoreFailure().
Task<bool> ConnectSequence::cleanUp(QString start) {
    const Task<StopOutcome> cleanup = m_services.cleanup.startCleanup();
    cleanup.ignoreFailure();
    if (!co_await LimitedAwaiter(m_services.around.clock, cleanup, seconds(5))) {
        log(start + QStringLiteral(" is still running; retaining the operation and blocking reconnect"));
        co_return false;
    }
    if (!m_services.control.state().isCleanupPending)
        co_return true;
    log(start + QStringLiteral(" was not confirmed; retaining fail-closed state"));
    co_return false;
}

Task<> ConnectSequence::undo(std::exception_ptr failure) {
    const TunnelSurroundings& around = m_services.around;
    log(QStringLiteral("Connect error: ") + redactSensitiveText(failure));
    // Both are read before the cleanup, so that they tell of the failed start and not of the
    // stopping.
    const std::optional<Json> runtimeStatus = around.capabilities.runtimeStatus();
    const std::optional<QString> coreError = m_services.core.lastError();
    if (m_services.control.state().isRunning) // whose end nobody has asked for
        co_await holdTraffic(around.settings.current().tunnelMode);
    // Its answer is not used: the error below is set in either case, and after the cleanup, so
    // that it is the one to remain.
    co_await cleanUp(QStringLiteral("Connect-failure cleanup"));
    // A failure that explains itself, such as a ConnectError, is shown in its own words. Any other
    // is described from the core's error and status, with its redacted text as the fallback.
    if (const std::optional<QString> text = userTextOf(failure))
        setError(*text);
    else
        setError(around.reports.describeStartFailure(
            coreError, QStringLiteral("Connection failed: ") + redactSensitiveText(failure), runtimeStatus));
}

} // namespace vossik
