#include "tunnel/connect_sequence.h"

#include "foundation/redaction.h"
#include "tunnel/connect_error.h"
#include "tunnel/local_ports.h"

namespace vossik {

namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

QString addressOf(const ServerNode& node) {
    return QStringLiteral("%1://%2:%3").arg(node.type(), node.server(), QString::number(node.port()));
}

QString joined(const QList<int>& ports) {
    QStringList texts;
    for (const int port : ports)
        texts += QString::number(port);
    return texts.join(QStringLiteral(", "));
}

QString socksText(const Settings& settings) {
    return settings.enableSocksProxy ? QString::number(settings.localSocksPort) : QStringLiteral("disabled");
}

} // namespace

ConnectSequence::ConnectSequence(Services services)
    : m_services(std::move(services)) {}

Task<ConnectResult> ConnectSequence::run(ConnectRequest request) {
    ConnectionControl& control = m_services.control;
    log(QStringLiteral("connect() ENTRY: node=%1 %2 isRunning=%3 activeMode=%4")
            .arg(request.node.name(), addressOf(request.node),
                 control.state().isRunning ? QStringLiteral("true") : QStringLiteral("false"),
                 storedText(control.state().tunnelMode)));
    const TunnelMode mode = m_services.around.settings.current().tunnelMode;
    if (!co_await m_services.admission.admit(mode))
        co_return ConnectResult{};
    control.change([&request](ConnectionState& state) {
        state.lastError.reset();
        state.systemProxyError.reset();
        state.routeMode = request.routeMode.value_or(state.routeMode);
    });
    if (control.state().isRunning && !co_await endPresentConnection(mode))
        co_return ConnectResult{};
    if (!co_await m_services.core.ensureInitialized() || !co_await m_services.admission.admit(mode))
        co_return ConnectResult{};

    std::exception_ptr failure;
    try {
        co_return co_await connect(std::move(request), mode);
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    co_await undo(failure);
    co_return ConnectResult{};
}

Task<bool> ConnectSequence::endPresentConnection(TunnelMode mode) {
    log(QStringLiteral(
        "connect() requested while core is already running; disconnecting current session first "
        "(in-place swap not applicable)"));
    const QString before = name(m_services.control.state().effectiveRouteMode);
    const bool isTun = mode == TunnelMode::tun || m_services.control.state().tunnelMode == TunnelMode::tun;
    if (co_await m_services.cleanup.disconnect(QStringLiteral("connect()")) ||
        co_await m_services.cleanup.join(seconds(isTun ? 30 : 15)))
        co_return true;
    setError(
        QStringLiteral("The tunnel was stopped to apply the new routing mode but is still shutting down, so "
                       "it could not be restarted yet. The new mode is kept; reconnect in a few seconds."));
    log(QStringLiteral(
            "Mode-switch restart aborted after teardown was already dispatched: previous session did "
            "not stop cleanly. Keeping requested routeMode=%1 (previous=%2); the tunnel stays down "
            "until cleanup settles.")
            .arg(name(m_services.control.state().routeMode), before));
    co_return false;
}

Task<ConnectResult> ConnectSequence::connect(ConnectRequest request, TunnelMode mode) {
    const TunnelSurroundings& around = m_services.around;
    const auto begin = around.clock.steady();
    if (runsUnseen())
        co_return ConnectResult{};
    log(QStringLiteral(
            "connect() start: node=%1 %2, routeMode=%3, requestedTunnelMode=%4, resolvedTunnelMode=%5")
            .arg(request.node.name(), addressOf(request.node), name(m_services.control.state().routeMode),
                 storedText(around.settings.current().tunnelMode), storedText(mode)));
    if (const std::optional<QString> selection = around.nodeRoutes.entrySelection())
        around.core.kestrilSubscribe(*selection);
    if (!co_await lockPorts())
        co_return ConnectResult{};

    std::optional<RoutingRulesPack> rules = co_await around.rules.load();
    log(QStringLiteral("connect(): routing rules loaded"));
    const ServerNode node = co_await around.nodeRoutes.mapToEntry(request.node);
    log(QStringLiteral("connect(): effective node prepared %1:%2").arg(node.server()).arg(node.port()));
    const ConnectConfiguration::Result configuration =
        co_await m_services.configuration.build(node, request.connectionSessionId, std::move(rules));
    log(QStringLiteral("Node: ") + addressOf(request.node));

    if (!co_await startCore(node, configuration.text) || !co_await obeyService(node))
        co_return ConnectResult{};
    discoverListeners();
    if (!co_await checkHealth(node))
        co_return ConnectResult{};

    commit(request, node, mode);
    co_await setSystemRoute(mode);
    complete(configuration.hasChainExit);
    log(QStringLiteral("Connected successfully via Rust FFI (total %1ms)")
            .arg((around.clock.steady() - begin) / milliseconds(1)));
    co_return ConnectResult{.targetActivated = true};
}

bool ConnectSequence::runsUnseen() {
    if (m_services.control.state().isRunning || !m_services.core.reportsRunning())
        return false;
    log(QStringLiteral("connect(): kernel still reports running while client is idle (_isRunning=false); "
                       "scheduling the same ordered fail-closed cleanup before port pre-check"));
    m_services.cleanup.start().ignoreFailure();
    setError(
        QStringLiteral("The previous tunnel runtime could not be confirmed stopped. Please wait and retry."));
    return true;
}

Task<bool> ConnectSequence::lockPorts() {
    const Settings settings = m_services.around.settings.current();
    const LogLine& logLine = m_services.around.log;
    log(QStringLiteral("connect(): checking ports socks=%1 http=%2")
            .arg(socksText(settings))
            .arg(settings.localHttpPort));
    QList<int> occupied = occupiedPorts(settings.localProxyPorts(), logLine);
    if (!occupied.isEmpty()) {
        if (m_services.core.reportsRunning()) {
            log(QStringLiteral("Port pre-check failed and kernel still reports running — reclaiming orphaned "
                               "engine to release bound listener ports"));
            if (!co_await m_services.admission.admit(settings.tunnelMode))
                co_return false;
        } else {
            log(QStringLiteral("Port pre-check failed, waiting 1s for release..."));
            co_await m_services.around.clock.sleep(seconds(1));
        }
        occupied = occupiedPorts(settings.localProxyPorts(), logLine);
    }
    if (!occupied.isEmpty()) {
        setError(QStringLiteral(
                     "Local proxy port already in use: %1. Close the conflicting app or change the port "
                     "in Settings → Local Proxy.")
                     .arg(joined(occupied)));
        log(QStringLiteral(
                "Port conflict: requested SOCKS=%1 HTTP=%2, occupied=[%3]. Refusing to start (strict "
                "binding).")
                .arg(socksText(settings))
                .arg(settings.localHttpPort)
                .arg(joined(occupied)));
        co_return false;
    }
    m_services.control.change([&settings](ConnectionState& state) {
        state.socksPort = settings.localSocksPort;
        state.httpPort = settings.localHttpPort;
    });
    log(QStringLiteral("Local proxy ports locked - SOCKS: %1, HTTP: %2")
            .arg(socksText(settings))
            .arg(settings.localHttpPort));
    co_return true;
}

Task<bool> ConnectSequence::startCore(ServerNode node, QString configuration) {
    const TunnelSurroundings& around = m_services.around;
    m_services.logBridge.startLogBridge(false);
    const CoreFunctions& core = around.core.functions();
    if (core.vlk_set_udp_fail_loud && core.vlk_get_udp_fail_loud) {
        const bool isLoud = around.settings.current().udpFailLoud.value_or(false);
        if (const int result = around.core.setUdpFailLoud(isLoud))
            log(QStringLiteral(
                    "setUdpFailLoud(%1) returned %2 — engine may already be running; continuing with "
                    "previous kernel policy")
                    .arg(isLoud ? QStringLiteral("true") : QStringLiteral("false"))
                    .arg(result));
    }
    const auto begin = around.clock.steady();
    const std::optional<int> status = co_await m_services.core.start(std::move(configuration));
    if (!status) {
        log(QStringLiteral(
            "vlk_begin timed out after 30s — core may be stuck in REALITY handshake retry against "
            "unreachable node"));
        reportStart(
            QStringLiteral("core_start_timeout"),
            QStringLiteral("Rust core start() hung past 30s for %1 (likely server-side REALITY rejection "
                           "or network blackhole)")
                .arg(addressOf(node)));
        co_await stopCore();
        setError(QStringLiteral(
            "Connection timed out after 30s. The selected node may be unreachable — try another node."));
        co_return false;
    }
    around.log(QStringLiteral("[NativeCore.bench] vlk_begin duration_ms=%1 result=%2 protocol=%3")
                   .arg((around.clock.steady() - begin) / milliseconds(1))
                   .arg(*status)
                   .arg(node.type()));
    if (*status == 0)
        co_return true;

    const std::optional<Json> runtimeStatus = around.capabilities.runtimeStatus();
    const std::optional<QString> error = m_services.core.lastError();
    const QString suffix = error ? QStringLiteral(" | core_error=") + *error : QString();
    log(QStringLiteral("Rust core start() returned %1").arg(*status) + suffix);
    if (m_services.core.reportsRunning())
        co_await stopCore();
    m_services.logBridge.stopLogBridge();
    reportStart(QStringLiteral("core_start_failed"),
                QStringLiteral("Rust core start() returned %1 for %2").arg(*status).arg(addressOf(node)) +
                    suffix);
    setError(around.reports.describeStartFailure(
        error, QStringLiteral("Rust core start failed (code: %1)").arg(*status), runtimeStatus));
    co_return false;
}

Task<bool> ConnectSequence::obeyService(ServerNode node) {
    ServiceKillSwitch& killSwitch = m_services.around.serviceKillSwitch;
    identify(node);
    std::optional<bool> isRestored;
    std::exception_ptr failure = std::make_exception_ptr(TimeoutError(QStringLiteral("no answer within 8s")));
    try {
        isRestored = co_await waitAtMost(m_services.around.clock, killSwitch.recover(), seconds(8));
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    if (!isRestored)
        log(QStringLiteral("bundle recovery timed out or failed: ") + errorText(failure));
    const bool isEngaged = killSwitch.isEngaged();
    if (!isEngaged && isRestored.value_or(true))
        co_return true;

    co_await stopCore();
    if (isEngaged) {
        m_services.control.set(&ConnectionState::isPausedByService, true);
        setError(pausedByServiceText(killSwitch.reason()));
    } else {
        const QString text = QStringLiteral("Bundle runtime state could not be restored before connection");
        setError(text);
        reportStart(QStringLiteral("bundle_recovery_failed"), text);
    }
    co_return false;
}

void ConnectSequence::identify(const ServerNode& node) {
    try {
        m_services.around.serviceKillSwitch.identify(
            QStringLiteral("%1:%2").arg(node.server()).arg(node.port()),
            m_services.around.airport.effectiveAirportId());
    } catch (const std::exception&) {
        log(QStringLiteral("updateClientIdentity failed (non-fatal): ") +
            errorText(std::current_exception()));
    }
}

void ConnectSequence::discoverListeners() {
    QStringList shown;
    QList<int> ports;
    const std::optional<Json> capabilities = m_services.around.capabilities.cachedCapabilities();
    const Json* family = capabilities ? member(*capabilities, "inbound_family") : nullptr;
    const Json* listeners = family ? member(*family, "active_listeners") : nullptr;
    if (listeners && listeners->is_array())
        for (const Json& element : *listeners)
            if (const std::optional<ListenerSummary> listener = ProxyConfig::parseListenerSummary(element)) {
                ports += listener->port;
                shown += QStringLiteral("%1@%2:%3(%4)")
                             .arg(listener->tag, listener->addr, QString::number(listener->port),
                                  listener->protocol);
            }
    m_services.control.set(&ConnectionState::listenerPorts, ports);
    const ConnectionState& state = m_services.control.state();
    if (ports.isEmpty())
        log(QStringLiteral(
                "No inbound_family block from kernel (pre-v2.17.18 or empty active_listeners) - falling "
                "back to hardcoded [SOCKS=%1, HTTP=%2] for health check")
                .arg(state.socksPort)
                .arg(state.httpPort));
    else
        log(QStringLiteral("Discovered %1 active inbound listener(s): %2")
                .arg(ports.size())
                .arg(shown.join(QStringLiteral(", "))));
}

Task<bool> ConnectSequence::checkHealth(ServerNode node) {
    const TunnelSurroundings& around = m_services.around;
    const ConnectionState& state = m_services.control.state();
    const QList<int> required = around.settings.current().enableSocksProxy
                                    ? QList<int>{state.httpPort, state.socksPort}
                                    : QList<int>{state.httpPort};
    const QList<int> candidates = localListenerPorts(state.listenerPorts, state.socksPort, state.httpPort);
    const HealthCheck::Result health = co_await m_services.healthCheck.run(required, candidates);
    if (health.isHealthy)
        co_return true;

    const std::optional<Json> runtimeStatus = around.capabilities.runtimeStatus();
    log(QStringLiteral("Health check failed, stopping core"));
    co_await stopCore();
    reportStart(
        QStringLiteral("health_check_failed"),
        QStringLiteral("Core health check failed on required ports %1 (optional candidates %2) after 10s. "
                       "Protocol: %3, Address: %4:%5")
            .arg(joined(required), joined(candidates), node.type(), node.server())
            .arg(node.port()));
    setError(around.reports.describeStartFailure(
        health.coreError, QStringLiteral("Core health check failed or startup timed out"), runtimeStatus));
    co_return false;
}

void ConnectSequence::commit(const ConnectRequest& request, const ServerNode& effectiveNode,
                             TunnelMode mode) {
    ConnectionControl& control = m_services.control;
    identify(effectiveNode);
    const bool wasHolding = control.state().isHoldingTraffic;
    control.change([&](ConnectionState& state) {
        state.node = mode == TunnelMode::tun ? effectiveNode : request.node;
        state.effectiveNode = effectiveNode;
        state.connectionSessionId = request.connectionSessionId;
        state.tunnelMode = mode;
        state.isHoldingTraffic = false;
        state.isReconnecting = state.isReconnecting && request.isRecovery;
    });
    if (!request.isRecovery)
        control.recoveryAttempts = 0;
    if (wasHolding)
        log(QStringLiteral("fail-closed cleared: tunnel restored"));
    m_services.around.traffic.reset();
    m_services.startWatching();
    log(QStringLiteral("connect(): dispatching tunnelMode=") + storedText(mode));
}

Task<> ConnectSequence::setSystemRoute(TunnelMode mode) {
    const TunnelSurroundings& around = m_services.around;
    ConnectionControl& control = m_services.control;
    const int httpPort = control.state().httpPort;
    const int socksPort = control.state().socksPort;
    std::exception_ptr failure;
    try {
        if (mode == TunnelMode::systemProxy) {
            log(QStringLiteral("connect() using system proxy path"));
            control.isSystemRouteSet = true; // also when only a part succeeds
            co_await around.systemRoute.apply(httpPort, socksPort);
        } else {
            log(QStringLiteral(
                "connect() using proxy-only path (local listeners up; no system proxy injection)"));
            // Held since a lost connection of another mode.
            if (control.isSystemRouteSet)
                co_await around.systemRoute.restore(httpPort, socksPort);
            control.isSystemRouteSet = false;
        }
        co_return;
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    const QString ports = QStringLiteral("http_port=%1 socks_port=%2").arg(httpPort).arg(socksPort);
    const QString error = errorText(failure);
    log(QStringLiteral("System proxy injection failed: %1. Treating as degraded-success. %2")
            .arg(error, ports));
    around.journal(
        QStringLiteral("proxy-inject"),
        QStringLiteral("System proxy injection failed: %1 (degraded-success; %2)").arg(error, ports));
    control.set(&ConnectionState::systemProxyError, summarizeError(failure));
}

void ConnectSequence::complete(bool hasChainExit) {
    const TunnelSurroundings& around = m_services.around;
    m_services.control.change([&](ConnectionState& state) {
        state.isRunning = true;
        state.effectiveRouteMode = state.routeMode;
        state.hasChainExit = hasChainExit;
        state.connectedSince = around.clock.now();
        state.lastError.reset();
    });
    if (!around.capabilities.runtimeCapabilities(false, false))
        log(QStringLiteral("Post-start capability refresh unavailable"));
    m_services.startSession();
}

Task<> ConnectSequence::stopCore() {
    const int status = co_await m_services.core.stopWithinLimit();
    m_services.logBridge.stopLogBridge();
    if (!m_services.core.confirmsStop(status))
        m_services.cleanup.schedule();
}

Task<> ConnectSequence::undo(std::exception_ptr failure) {
    const TunnelSurroundings& around = m_services.around;
    log(QStringLiteral("Connect error: ") + redactSensitiveText(failure));
    const std::optional<Json> runtimeStatus = around.capabilities.runtimeStatus();
    const std::optional<QString> coreError = m_services.core.lastError();
    const Task<StopOutcome> cleanup = m_services.cleanup.start();
    cleanup.ignoreFailure();
    if (!co_await LimitedAwaiter(around.clock, cleanup, seconds(5)))
        log(QStringLiteral("Connect-failure cleanup is still running; retaining the operation and blocking "
                           "reconnect"));
    else if (m_services.cleanup.isPending())
        log(QStringLiteral("Connect-failure cleanup was not confirmed; retaining fail-closed state"));
    around.traffic.reset();
    if (const std::optional<QString> text = userTextOf(failure))
        setError(*text);
    else
        setError(around.reports.describeStartFailure(
            coreError, QStringLiteral("Connection failed: ") + redactSensitiveText(failure), runtimeStatus));
}

} // namespace vossik
