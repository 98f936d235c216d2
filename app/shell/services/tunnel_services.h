// The core at work: the tunnel, the system's proxy settings, and latency tests.
#pragma once

#include "connection/flow_observability.h"
#include "nodes/latency_test.h"
#include "shell/services/node_services.h"
#include "shell/services/tunnel_surroundings.h"
#include "system_proxy/system_route.h"
#include "tunnel/rust_core_service.h"

namespace vossik {

struct TunnelServices {
private:
    const ClientPlace& m_place;
    StorageServices& m_storage;
    CoreServices& m_core;
    ServiceRoad& m_road;
    AccountServices& m_account;
    NodeServices& m_nodes;
    RuleServices& m_rules;
    PolicyServices& m_policies;
    ReportServices& m_reports;
    Clock& m_clock = m_storage.clock;
    const LogLine& m_log = m_storage.log;

public:
    TunnelServices(const ClientPlace& place, StorageServices& storage, CoreServices& core, ServiceRoad& road,
                   AccountServices& account, NodeServices& nodes, RuleServices& rules,
                   PolicyServices& policies, ReportServices& reports)
        : m_place(place)
        , m_storage(storage)
        , m_core(core)
        , m_road(road)
        , m_account(account)
        , m_nodes(nodes)
        , m_rules(rules)
        , m_policies(policies)
        , m_reports(reports) {}

    // On which a connection takes the traffic of this computer's programs.
    LocalPorts localPorts() const;

    SystemProxy systemProxy{
        {.windows = m_place.windowsSettings,
         .commands = m_storage.commands,
         .preferences = m_storage.preferences,
         .recordCopyPath = m_place.supportFolder + QStringLiteral("/proxy_before_connect.json"),
         .clock = m_clock,
         .apiUrls = [this] { return m_place.serviceAddresses; },
         .log = m_log,
         .print = m_storage.print,
         .journal = m_storage.journal}};
    SystemRoute systemRoute{
        {.system = m_place.windowsSettings ? SystemRoute::System::windows : SystemRoute::System::linux,
         .commands = m_storage.commands,
         .storage = m_storage.secureStorage,
         .clock = m_clock,
         .log = m_log,
         .journal = m_storage.journal,
         .findDesktopUser = findDesktopUser}};
    ProxyConfig proxyConfig{
        {.clock = m_clock,
         .log = m_log,
         .print = m_storage.print,
         .customDnsServers = [this] { return m_storage.settings.current().customDnsServers; },
         .airportDnsServers = [this] { return airportDnsServers(); }}};
    ConnectionEpoch epoch;
    ConnectWishes wishes{epoch};
    RealSystemProxyControl systemProxyControl{systemProxy};
    ClientConnectionRules rules{m_rules};
    EntryPool entryPool{
        {.accountBound = m_storage.accountBound,
         .calls = m_road.api,
         .storage = m_storage.secureStorage,
         .airport = m_road.airport,
         .session = m_road.session,
         .accountId = [this] { return m_account.session.accountId(); },
         .probe = [this](ServerNode node) { return latencyTest.probeBesideTunnel(std::move(node)); },
         .clock = m_clock,
         .log = m_log,
         .journal = m_storage.journal}};
    ClientNodeRoutes nodeRoutes{m_account.api, m_nodes.userSubscriptions, entryPool};
    ClientServiceHosts serviceHosts{m_place, m_road};
    ClientServiceKillSwitch serviceKillSwitch{m_policies};
    ClientConnectionReports reports{m_reports, entryPool};
    RustCoreService coreService{
        {.clock = m_clock,
         .random = m_storage.random,
         .log = m_log,
         .print = m_storage.print,
         .journal = m_storage.journal,
         .breadcrumbs = m_storage.breadcrumbs,
         .settings = m_storage.settings,
         .preferences = m_storage.preferences,
         .secureStorage = m_storage.secureStorage,
         .airport = m_road.airport,
         .session = m_road.session,
         .epoch = epoch,
         .wishes = wishes,
         .place = m_core.place,
         .core = m_core.bindings,
         .capabilities = m_core.capabilities,
         .traffic = m_core.traffic,
         .outboundRates = m_core.outboundRates,
         .isDebugLoggingGranted = [this] { return m_storage.debugLog.isEnabled().value(); },
         .isOnline = [this] { return m_road.isOnline.value(); },
         .probeNode = [this](ServerNode node) { return probeRunningNode(std::move(node)); },
         .egressScope = [this] { return egressScope(); },
         .cachedNodes = [this] { return m_nodes.subscriptions.getCachedNodes(true); },
         .newestOf = [this](const ServerNode& node) { return m_nodes.list.newestOf(node); },
         .serviceConfiguration = [this] { return m_account.api.knownSubscription(); },
         .proxyConfig = proxyConfig,
         .service = m_road.api,
         .systemProxy = systemProxyControl,
         .rules = rules,
         .nodeRoutes = nodeRoutes,
         .serviceHosts = serviceHosts,
         .serviceKillSwitch = serviceKillSwitch,
         .reports = reports}};

    FlowObservability flowReports{{.accountBound = m_storage.accountBound,
                                   .sender = m_reports.sender,
                                   .core = m_core.flows,
                                   .airport = m_road.airport,
                                   .userId = [this] { return m_reports.context.userId(); },
                                   .clock = m_clock,
                                   .random = m_storage.random,
                                   .journalKey = m_storage.journalKey,
                                   .logFolder = m_place.logFolder,
                                   .log = m_log}};

    NodeAddresses nodeAddresses{[this](QString host) { return m_road.nameResolver.resolve(std::move(host)); },
                                m_clock, m_storage.random, m_storage.print};
    LatencyTest latencyTest{
        {.prepareCore = [this] { return coreService.ensureInitialized(); },
         .coreLibraryPath = [this] { return m_core.bindings.libraryPath(); },
         .rewriteForProbe = [this](ServerNode node) { return entryPool.rewriteForProbe(std::move(node)); },
         .openTunnel =
             [this](QStringList hosts) { return coreService.openForLatencyBatch(std::move(hosts)); },
         .isPastTunnel = [this](const QString& address) { return coreService.isPastTunnel(address); },
         .addresses = nodeAddresses,
         .airport = m_road.airport,
         .clock = m_clock,
         .print = m_storage.print}};

private:
    QStringList airportDnsServers() const;
    // Shows beside the node how fast it is. That it fails says less: it may carry traffic all the same.
    Task<ProbeOutcome> probeRunningNode(ServerNode node);
    Task<std::optional<EgressScope>> egressScope();

    // With the core's start, before it holds flows of this account, and with the end of each connection.
    Subscription m_flowTimes = coreService.observe(
        [this, wasReady = false, wasRunning = false](const ConnectionState& state) mutable {
            const bool hasStarted = !std::exchange(wasReady, state.isCoreReady) && state.isCoreReady;
            const bool hasEnded = std::exchange(wasRunning, state.isRunning) && !state.isRunning;
            if (hasStarted || hasEnded)
                flowReports.runUploadCycle().detach();
        });
    Subscription m_debugging = m_storage.debugLog.isEnabled().observe(
        [this](bool isOn) { coreService.logBridge().syncCoreDebugLogging(isOn).detach(); });
    const Subscription m_entryVersion = m_road.encryptedHttp.listenForEntryPoolVersion(
        [this](const QString& version) { entryPool.onVersionSignal(version); });
    const Subscription m_networkReturn = m_road.isOnline.observe([this](bool isOnline) {
        if (isOnline)
            entryPool.startAfresh();
    });
    Subscription m_ruleCheck = coreService.observe([this](const ConnectionState& state) {
        if (state.isRunning)
            m_rules.routing.checkReferences().detach();
    });
    // What the user changes is in force at once, and the airport's rules may come later than a connection.
    Subscription m_ruleChange =
        m_rules.subscriptions.observeRules([this] { coreService.requestRoutingUpdate().detach(); });
    Subscription m_airportRuleChange =
        m_rules.routing.observe([this] { coreService.requestRoutingUpdate().detach(); });
};

} // namespace vossik
