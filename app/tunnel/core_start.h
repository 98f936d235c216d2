// Starts the core for one connection and makes sure that it may run and takes connections.
#pragma once

#include "tunnel/connect_configuration.h"
#include "tunnel/connection_cleanup.h"
#include "tunnel/core_changes.h"
#include "tunnel/health_check.h"
#include "tunnel/readable_rules.h"

namespace vossik {

// Steps that answer false have stopped the core and set the state's last error.
class CoreStart {
public:
    struct Services {
        const TunnelSurroundings& around;
        ConnectionControl& control;
        CoreRuntime& core;
        ConnectionCleanup& cleanup;
        HealthCheck& healthCheck;
        CoreChanges& changes;
        ReadableRules& readableRules;
        CoreLogBridge& logBridge;
    };
    explicit CoreStart(Services services);

    // Without an error when nobody wants it any more.
    Task<bool> start(ServerNode node, ConnectConfiguration::Result configuration, ConnectWish wish);
    // Refuses the connection when the service has stopped its clients.
    Task<bool> obeyService(ServerNode node);
    void queryInboundListeners();

    struct Health {
        HealthCheck::Result result;
        QList<int> required; // ports
        QList<int> candidates;
    };
    Task<Health> checkHealth(bool hasSocks);
    // After a check that failed.
    Task<> giveUp(Health health, ServerNode node, ConnectWish wish);

    // Whether the core follows the rules in TUN mode too.
    Task<bool> supportsTunRules(bool isVerbose);
    // Tells the service's part of the core for whom it works; `failure` is for the log.
    void identify(const ServerNode& node, QStringView failure = u"updateClientIdentity failed (non-fatal): ");

private:
    void setUdpPolicy();
    Task<> reportTimeout(ServerNode node, ConnectWish wish);
    Task<> reportStatus(int status, ServerNode node);
    Task<> stopCore();
    void setError(const QString& text) { m_services.control.set(&ConnectionState::lastErrorMessage, text); }
    void report(const char* kind, const QString& text) {
        m_services.around.reports.coreFailure(QString::fromLatin1(kind), text);
    }
    void log(const QString& line) const { m_services.around.log(QStringLiteral("[NativeCore] ") + line); }

    const Services m_services;
    QList<int> m_listenerPorts; // as the core tells them
};

// "trojan://198.51.100.7:443"
QString addressOf(const ServerNode& node);
// "21081, 21080"
QString joined(const QList<int>& ports);

} // namespace vossik
