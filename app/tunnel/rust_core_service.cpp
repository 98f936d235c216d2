#include "tunnel/rust_core_service.h"

#include "tunnel/connect_error.h"
#include "tunnel/connect_sequence.h"

namespace vossik {

struct RustCoreService::Parts final : CoreLogBridgeHost {
    explicit Parts(TunnelSurroundings surroundings)
        : around(std::move(surroundings)) {}

    bool isDebugLoggingGranted() const override { return around.isDebugLoggingGranted(); }
    bool isCoreInitialized() const override { return control.state().isCoreReady; }
    Task<bool> ensureCoreInitialized() override { return core.ensureInitialized(); }
    void onCoreLogLine(const QString&) override {}

    void prepareLogging(const QString& logPath) {
        logBridge.setCoreLogPath(logPath);
        logBridge.syncCoreDebugLogging(around.isDebugLoggingGranted(), true).detach();
    }
    void stopWatching() {}
    void startSession() { around.outboundRates.start(); }
    void endSession() {
        logBridge.stopLogBridge();
        around.traffic.reset();
    }
    void releaseHold(const char* reason);

    const TunnelSurroundings around;
    ConnectionControl control;
    CoreLogBridge logBridge{around.core, around.clock, *this, around.log};
    LanProxyCreds lanCredentials{around.secureStorage, around.random, around.log};
    CoreRuntime core{{.clock = around.clock,
                      .core = around.core,
                      .control = control,
                      .place = around.place,
                      .log = around.log,
                      .prepareLogging = [this](const QString& path) { prepareLogging(path); },
                      .closeClients = [this] { around.outboundRates.stop(); }}};
    ConnectionCleanup cleanup{{.clock = around.clock,
                               .control = control,
                               .core = core,
                               .capabilities = around.capabilities,
                               .systemRoute = around.systemRoute,
                               .reports = around.reports,
                               .breadcrumbs = around.breadcrumbs,
                               .log = around.log,
                               .stopWatching = [this] { stopWatching(); },
                               .endSession = [this] { endSession(); }}};
    StartAdmission admission{control, core, cleanup, around.log};
    HealthCheck healthCheck{around.clock, core, around.capabilities, around.log};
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
                              .cleanup = cleanup,
                              .admission = admission,
                              .healthCheck = healthCheck,
                              .configuration = configuration,
                              .logBridge = logBridge,
                              .startWatching = [] {},
                              .startSession = [this] { startSession(); }}};
};

void RustCoreService::Parts::releaseHold(const char* reason) {
    if (!control.state().isHoldingTraffic)
        return;
    control.set(&ConnectionState::isHoldingTraffic, false);
    around.log(QStringLiteral("[NativeCore] fail-closed cleared: ") + QLatin1String(reason));
}

RustCoreService::RustCoreService(TunnelSurroundings surroundings)
    : m_parts(std::make_unique<Parts>(std::move(surroundings))) {}

RustCoreService::~RustCoreService() = default;

const ConnectionState& RustCoreService::state() const {
    return m_parts->control.state();
}

Subscription RustCoreService::observe(std::function<void(const ConnectionState&)> observer) {
    return m_parts->control.observe(std::move(observer));
}

Task<ConnectResult> RustCoreService::connect(ConnectRequest request) {
    ConnectionControl& control = m_parts->control;
    const TunnelSurroundings& around = m_parts->around;
    if (!request.isRecovery) {
        ++control.userAttempts;
        control.set(&ConnectionState::isReconnecting, false);
    }
    const std::uint64_t refusals = control.refusals;
    const Lock::Guard guard = co_await control.lock.acquire();
    if (refusals != control.refusals) {
        control.set(&ConnectionState::lastError,
                    QStringLiteral("transactional_egress_automatic_reconnect_blocked"));
        co_return ConnectResult{};
    }

    control.change([](ConnectionState& state) {
        state.isConnecting = true;
        state.isPausedByService = false;
    });
    const auto begin = around.clock.steady();
    ConnectResult result = co_await m_parts->sequence.run(request);
    // The service may have thrown its switch while the last steps ran.
    if (result.targetActivated && around.serviceKillSwitch.isEngaged()) {
        result = {};
        co_await m_parts->cleanup.disconnect(QStringLiteral("the service's kill switch"));
        control.change([&around](ConnectionState& state) {
            state.isPausedByService = true;
            state.lastError = pausedByServiceText(around.serviceKillSwitch.reason());
        });
    }
    control.set(&ConnectionState::isConnecting, false);
    if (!result.targetActivated && !control.state().isPausedByService)
        around.reports.connectFailure(
            {.kind = QStringLiteral("connect_failed"),
             .error = control.state().lastError,
             .traceId = request.traceId,
             .duration = std::chrono::duration_cast<std::chrono::milliseconds>(around.clock.steady() - begin),
             .tunnelMode = storedText(around.settings.current().tunnelMode),
             .coreVersion = coreBinaryVersion(),
             .node = request.node,
             .effectiveNode = control.state().effectiveNode});
    co_return result;
}

void RustCoreService::refuseWaitingConnects() {
    ++m_parts->control.refusals;
}

Task<bool> RustCoreService::disconnect() {
    ConnectionControl& control = m_parts->control;
    refuseWaitingConnects();
    m_parts->releaseHold("user disconnect");
    control.set(&ConnectionState::isReconnecting, false);

    const std::uint64_t completed = m_parts->cleanup.completed();
    const Lock::Guard guard = co_await control.lock.acquire();
    // Another disconnect may have done it all while this one waited for its turn.
    if (completed != m_parts->cleanup.completed() && !control.state().isRunning &&
        !m_parts->cleanup.isPending() && !control.isSystemRouteSet)
        co_return true;
    co_return co_await m_parts->cleanup.disconnect(QStringLiteral("the user"));
}

Task<bool> RustCoreService::awaitCleanupConfirmed(std::chrono::milliseconds limit) {
    if (!m_parts->control.state().isCleanupPending)
        co_return true;
    co_return co_await m_parts->cleanup.join(limit);
}

Task<bool> RustCoreService::ensureInitialized() {
    return m_parts->core.ensureInitialized();
}

std::optional<QString> RustCoreService::coreBinaryVersion() {
    if (!m_parts->around.core.isLoaded())
        return std::nullopt;
    const QString version = m_parts->around.core.coreVersionText();
    return version != QStringLiteral("unknown") ? std::optional(version) : std::nullopt;
}

} // namespace vossik
