// What the core's work needs of the rooms around it. `app/shell/` hands it in.
#pragma once

#include "base/random.h"
#include "core_bridge/core_log_bridge.h"
#include "core_bridge/core_traffic.h"
#include "core_bridge/cored_traffic_rate.h"
#include "core_bridge/health_wait_worker.h"
#include "core_bridge/latency_probe.h"
#include "foundation/airport_config.h"
#include "foundation/breadcrumbs.h"
#include "foundation/secure_storage.h"
#include "foundation/service_calls.h"
#include "foundation/settings_service.h"
#include "identity/session_generation.h"
#include "proxy_config/proxy_config.h"
#include "tunnel/connect_wish.h"
#include "tunnel/egress_identity.h"
#include "tunnel/process_memory.h"
#include "tunnel/system_proxy_control.h"

namespace vossik {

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
    virtual Task<ServerNode> rewriteForConnect(ServerNode node) = 0;
    virtual Task<bool> isEntryPoolMapped(ServerNode node) = 0;
    // The connection works at the address that it has dialled.
    virtual void noteHealthy(const ServerNode& node, const ServerNode& dialled) = 0;
    // The address of a better entry that works again, if it is time to go back to it: then
    // `rewriteForConnect` gives that one.
    virtual Task<std::optional<QString>> failBack(ServerNode node) = 0;
    // What the core selects the fastest entry by, as JSON text; none when the airport has none.
    virtual std::optional<QString> entrySelection() = 0;
    // The user's own node behind the airport's, if he has chosen one. Fails when the core cannot chain.
    virtual Task<std::optional<ServerNode>> chainExit(OutboundChainCapabilities capabilities) = 0;
    // Whether he has; none until that is known.
    virtual std::optional<bool> isChainExitActive() const = 0;
};

// Where the service itself is reached. The client talks to it beside the tunnel, also while that stands.
class ServiceHosts {
public:
    struct Manager {
        QString name; // "MiddlewareManager"
        QStringList urls;
        QString current; // the one in use, or empty
    };
    virtual ~ServiceHosts() = default;
    virtual QStringList builtInUrls() const = 0; // the API's primary address first
    virtual std::vector<Manager> managers() const = 0;
    // Of the API's signed entries, which may still have to be loaded.
    virtual Task<QStringList> entryHosts() = 0;
    virtual QStringList knownEntryHosts() const = 0;
    // Addresses for a name: by the client's own resolver, and by the system's.
    virtual Task<QStringList> resolve(QString host) = 0;
    virtual Task<QStringList> lookUp(QString host) = 0;
    // Told when a list has changed, with who keeps it: "MiddlewareManager", "ApiDomainManager" or
    // "ApiRealityService".
    [[nodiscard]] virtual Subscription observe(std::function<void(const QString&)> observer) = 0;
};

// The service's switch that stops all its clients. Not to be confused with the user's setting "kill switch",
// which holds traffic back after a lost connection.
class ServiceKillSwitch {
public:
    virtual ~ServiceKillSwitch() = default;
    // Tells the core for whom it works.
    virtual void identify(const ServerNode& node, QString airportId) = 0;
    // While the result lives, an engaging switch does not end the connection: whoever makes it asks himself.
    [[nodiscard]] virtual std::shared_ptr<const void> holdBack() = 0;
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
    std::optional<ProbeOutcome> probe; // that has set off the recovery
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
    LogLine print; // to the console alone
    JournalLine journal;
    Breadcrumbs& breadcrumbs;
    SettingsService& settings;
    PreferencesStore& preferences;
    SecureStorageService& secureStorage;
    AirportConfig& airport;
    SessionGeneration& session;
    ConnectionEpoch& epoch;
    ConnectWishes& wishes;

    CoreLibraryPlace place; // as the bindings have it
    RustFfiBindings& core;
    CoreCapabilities& capabilities;
    CoreTraffic& traffic;
    CoredTrafficRate& outboundRates;
    std::function<bool()> isDebugLoggingGranted;
    std::function<bool()> isOnline; // the computer has a network
    // Whether a node answers at its address. Never fails.
    std::function<Task<ProbeOutcome>(ServerNode)> probeNode;
    // The account that the core switches nodes for; none while nobody is signed in.
    std::function<Task<std::optional<EgressScope>>()> egressScope;
    // Those of the account that are known without asking the service.
    std::function<Task<QList<ServerNode>>()> cachedNodes;
    // A node as the account's list has it now, and itself when it is not there.
    std::function<ServerNode(const ServerNode&)> newestOf;
    std::function<Json()> serviceConfiguration; // with the profiles that the core is given
    const ProxyConfig& proxyConfig;

    ServiceCalls& service;
    SystemProxyControl& systemProxy;
    ConnectionRules& rules;
    NodeRoutes& nodeRoutes;
    ServiceHosts& serviceHosts;
    ServiceKillSwitch& serviceKillSwitch;
    ConnectionReports& reports;
    std::function<Task<>(QString libraryPath, std::stop_token stop, std::function<void()> fault)>
        waitForTunFaults = runHealthWaitWorker;
    std::function<std::optional<std::int64_t>()> readMemory = residentMemory;
};

} // namespace vossik
