// Connecting as the screens ask for it.
#pragma once

#include "connection/auto_connect.h"
#include "connection/connection_controller.h"
#include "shell/services/tunnel_services.h"

namespace vossik {

// Puts connecting together from the other groups of services. Members are built from top to bottom
// and destroyed the other way round, so while one is being built it may use only what stands above
// it; controller therefore stands below all the parts that it is given. The callbacks capture
// this, so the object has to keep its address.
struct ConnectionServices {
private:
    StorageServices& m_storage;
    CoreServices& m_core;
    ServiceRoad& m_road;
    NodeServices& m_nodes;
    PolicyServices& m_policies;
    TunnelServices& m_tunnel;
    ReportServices& m_reports;
    // Reads m_storage while the members are being built, and so has to stay below it. The same
    // holds for m_log.
    Clock& m_clock = m_storage.clock;
    const LogLine& m_log = m_storage.log;

public:
    // What a connection needs of the client's window.
    struct Desktop {
        std::function<Task<bool>()> isWindowVisible;
        std::function<Task<>(UiText title, UiText text)> notify;
        std::function<Task<bool>()> quit;
    };
    ConnectionServices(StorageServices& storage, CoreServices& core, ServiceRoad& road, NodeServices& nodes,
                       PolicyServices& policies, TunnelServices& tunnel, ReportServices& reports,
                       Desktop desktop)
        : m_storage(storage)
        , m_core(core)
        , m_road(road)
        , m_nodes(nodes)
        , m_policies(policies)
        , m_tunnel(tunnel)
        , m_reports(reports)
        , m_desktop(std::move(desktop)) {}

private:
    // Stands above controller, whose initializer reads these functions. Further down, it would be
    // read before it was built.
    const Desktop m_desktop;

public:
    // An event from here passes through sendEvent, which adds device and user. The upload of flows
    // is detached, so sessions does not wait for it.
    ConnectionSessions sessions{
        {.clock = m_clock,
         .random = m_storage.random,
         .send = [this](ClientEvent event) { sendEvent(std::move(event)); },
         .recentFlows = [this](const auto& time) { return m_core.flows.summarizeRecentFlows(time); },
         .sendFlows = [this] { m_tunnel.flowReports.runUploadCycle().detach(); }}};
    // The first argument is the program itself, which is given apart, so mid(1) drops it: of
    // "client.exe --quiet" only "--quiet" is left. The tunnel mode is asked for through a
    // function, so a later change in the settings counts too.
    WindowsTunPreflight tunPreflight{
        {.platform = systemTunPlatform(),
         .commands = m_storage.commands,
         .clock = m_clock,
         .program = QCoreApplication::applicationFilePath(),
         .arguments = QCoreApplication::arguments().mid(1),
         .tunnelMode = [this] { return m_storage.settings.current().tunnelMode; },
         .log = m_log}};
    Tunnel tunnel{{.core = m_tunnel.coreService,
                   .preflight = tunPreflight,
                   .settings = m_storage.settings,
                   .random = m_storage.random,
                   .log = m_log,
                   .ensureRulesReady = [this] { return ensureRulesReady(); },
                   .newestOf = [this](const ServerNode& node) { return m_nodes.list.newestOf(node); }}};
    // With a pause in force, isStillPaused lets the service speak again before it answers, so an
    // outdated pause need not hold back an automatic connection. The controller below gets
    // pause(), which tells only what is already known. Both take their nodes from knownNodes.
    AutoConnect autoConnect{{.clock = m_clock,
                             .settings = m_storage.settings,
                             .wishes = m_tunnel.wishes,
                             .tunnel = tunnel,
                             .sessions = sessions,
                             .fetchNodes = [this] { return knownNodes(); },
                             .isPausedByService = [this] { return m_policies.isStillPaused(); },
                             .isOnline = [this] { return m_road.isOnline.value(); },
                             .print = m_storage.print}};
    EffectiveRouteMode routeMode{
        {.settings = m_storage.settings,
         .clock = m_clock,
         .probeTunRules = [this] { return m_tunnel.coreService.tunRuleRoutingSupported(); },
         .log = m_log}};
    // What can change after the controller was built is given as a function: whether the core runs
    // is looked up anew at each query of the rates, and so are refusedAccess and the pause.
    ConnectionController controller{
        {.accountBound = m_storage.accountBound,
         .clock = m_clock,
         .settings = m_storage.settings,
         .preferences = m_storage.preferences,
         .airport = m_road.airport,
         .breadcrumbs = m_storage.breadcrumbs,
         .log = m_log,
         .core = m_tunnel.coreService,
         .wishes = m_tunnel.wishes,
         .tunnel = tunnel,
         .tunPreflight = tunPreflight,
         .sessions = sessions,
         .autoConnect = autoConnect,
         .nodes = m_nodes.list,
         .routeMode = routeMode,
         .queryTrafficRates =
             [this] { return m_core.traffic.queryTrafficRates(m_tunnel.coreService.state().isRunning); },
         .fetchNodes = [this] { return knownNodes(); },
         .refusedAccess = [this] { return m_nodes.refusedAccess; },
         .servicePause = [this] { return m_policies.pause(); },
         .report =
             [this](const std::exception_ptr& failure, const QString& scenario) {
                 // Of the whole description, only the trace id goes back to the controller.
                 return m_reports.errorDisplay.describeUserVisibleError(failure, scenario).traceId;
             },
         .fetchPolicies = [this] { return m_policies.fetcher.tickNow(); },
         .isWindowVisible = m_desktop.isWindowVisible,
         .showDesktopNotification = m_desktop.notify,
         .quit = m_desktop.quit}};
    // Ends the connection because the user or the service wants it; true when nothing of it is left.
    std::function<Task<bool>()> disconnect = [this] { return m_tunnel.coreService.disconnect(); };

private:
    void sendEvent(ClientEvent event);
    Task<> ensureRulesReady();
    // However old they are: the service may be silent, and the list is fetched anew behind them.
    Task<QList<ServerNode>> knownNodes();
};

} // namespace vossik
