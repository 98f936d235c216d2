// The steps of one connect, from a free port to traffic that flows.
#pragma once

#include "tunnel/connect_configuration.h"
#include "tunnel/connect_request.h"
#include "tunnel/health_check.h"
#include "tunnel/start_admission.h"

namespace vossik {

class ConnectSequence {
public:
    struct Services {
        const TunnelSurroundings& around;
        ConnectionControl& control;
        CoreRuntime& core;
        ConnectionCleanup& cleanup;
        StartAdmission& admission;
        HealthCheck& healthCheck;
        ConnectConfiguration& configuration;
        CoreLogBridge& logBridge;
        // When the core takes connections, and when the connection is complete.
        std::function<void()> startWatching;
        std::function<void()> startSession;
    };
    explicit ConnectSequence(Services services);

    // The caller holds the connection's lock. Never fails: the state's last error tells why there is no
    // connection.
    Task<ConnectResult> run(ConnectRequest request);

private:
    Task<bool> endPresentConnection(TunnelMode mode);
    Task<ConnectResult> connect(ConnectRequest request, TunnelMode mode);
    bool runsUnseen();
    Task<bool> lockPorts();
    Task<bool> startCore(ServerNode node, QString configuration);
    Task<bool> obeyService(ServerNode node);
    void identify(const ServerNode& node);
    void discoverListeners();
    Task<bool> checkHealth(ServerNode node);
    void commit(const ConnectRequest& request, const ServerNode& effectiveNode, TunnelMode mode);
    Task<> setSystemRoute(TunnelMode mode);
    void complete(bool hasChainExit);

    // Stops a core that nothing else depends on yet.
    Task<> stopCore();
    Task<> undo(std::exception_ptr failure);
    void setError(const QString& text) { m_services.control.set(&ConnectionState::lastError, text); }
    void reportStart(const QString& kind, const QString& text) {
        m_services.around.reports.coreFailure(kind, text);
    }
    void log(const QString& line) const { m_services.around.log(QStringLiteral("[NativeCore] ") + line); }

    const Services m_services;
};

} // namespace vossik
