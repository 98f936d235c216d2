// What the core's work needs of the rooms around it. `app/shell/` hands it in.
#pragma once

#include "base/random.h"
#include "core_bridge/core_log_bridge.h"
#include "core_bridge/core_traffic.h"
#include "core_bridge/cored_traffic_rate.h"
#include "foundation/airport_config.h"
#include "foundation/breadcrumbs.h"
#include "foundation/secure_storage.h"
#include "foundation/settings_service.h"
#include "identity/session_generation.h"
#include "proxy_config/proxy_config.h"
#include "tunnel/connection_epoch.h"

namespace vossik {

// The proxy settings of the operating system.
class SystemRoute {
public:
    virtual ~SystemRoute() = default;
    // Keeps the user's settings and points the system at our ports.
    virtual Task<> apply(int httpPort, int socksPort) = 0;
    // Gives the user's settings back. Harmless when there is nothing to give back.
    virtual Task<> restore(int httpPort, int socksPort) = 0;
    // The same for what a former run of the client left; true when it had left something.
    virtual Task<bool> recover(int httpPort, int socksPort) = 0;
};

// The rules by which traffic goes through the proxy, past it or nowhere.
class ConnectionRules {
public:
    virtual ~ConnectionRules() = default;
    // Of the present airport, with what the user and the subscriptions add.
    virtual Task<std::optional<RoutingRulesPack>> load() = 0;
    // Of the user's own subscriptions.
    virtual Task<QList<UserRuleGroup>> userGroups() = 0;
};

// What is known of the nodes beyond their records.
class NodeRoutes {
public:
    virtual ~NodeRoutes() = default;
    // The node at the entry of its pool that works; the node itself when it has none.
    virtual Task<ServerNode> mapToEntry(ServerNode node) = 0;
    virtual Task<bool> isPoolMember(ServerNode node) = 0;
    // What the core selects the fastest entry by, as JSON text; none when the airport has none.
    virtual std::optional<QString> entrySelection() = 0;
    // The user's own node behind the airport's, if he has chosen one. Fails when the core cannot chain.
    virtual Task<std::optional<ServerNode>> chainExit(OutboundChainCapabilities capabilities) = 0;
};

// The service's switch that stops all its clients. Not to be confused with the user's setting "kill switch",
// which holds traffic back after a lost connection.
class ServiceKillSwitch {
public:
    virtual ~ServiceKillSwitch() = default;
    // Tells the core for whom it works: "<host>:<port>" of the node, and the airport.
    virtual void identify(QString node, QString airportId) = 0;
    // Brings the core to what the service has decided; false when that cannot be done.
    virtual Task<bool> recover() = 0;
    virtual bool isEngaged() const = 0;
    virtual std::optional<QString> reason() const = 0;
};

struct ConnectFailure {
    QString kind; // "connect_failed", or what set off the recovery
    std::optional<QString> error;
    QString traceId;
    std::optional<std::chrono::milliseconds> duration;
    QString tunnelMode;
    std::optional<QString> coreVersion;
    ServerNode node;
    std::optional<ServerNode> effectiveNode;
};

// Where trouble is told, and how it is put for the user.
class ConnectionReports {
public:
    virtual ~ConnectionReports() = default;
    virtual void coreFailure(QString type, QString message) = 0;
    virtual void unexpectedStop(QString message, Json details) = 0;
    virtual void crash(QString type, QString message, QString stack, Json details) = 0;
    virtual void connectFailure(ConnectFailure failure) = 0;
    // For the service, about the clean-up and the routes around the tunnel.
    virtual void recoveryEvent(QString event, QString message, Json context) = 0;
    // The sentence for a failed start, out of the core's error and status.
    virtual QString describeStartFailure(std::optional<QString> coreError, QString fallback,
                                         std::optional<Json> runtimeStatus) = 0;
};

struct TunnelSurroundings {
    Clock& clock;
    RandomSource& random;
    LogLine log;
    JournalLine journal;
    Breadcrumbs& breadcrumbs;
    SettingsService& settings;
    SecureStorageService& secureStorage;
    AirportConfig& airport;
    SessionGeneration& session;
    ConnectionEpoch& epoch;

    CoreLibraryPlace place; // as the bindings have it
    RustFfiBindings& core;
    CoreCapabilities& capabilities;
    CoreTraffic& traffic;
    CoredTrafficRate& outboundRates;
    std::function<bool()> isDebugLoggingGranted;
    std::function<Json()> serviceConfiguration; // with the profiles that the core is given
    const ProxyConfig& proxyConfig;

    SystemRoute& systemRoute;
    ConnectionRules& rules;
    NodeRoutes& nodeRoutes;
    ServiceKillSwitch& serviceKillSwitch;
    ConnectionReports& reports;
};

} // namespace vossik
