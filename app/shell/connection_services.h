// The services that connect and disconnect, from the tunnel up to what the screens show of it.
#pragma once

#include "connection/connection_controller.h"
#include "shell/client_services.h"
#include "ui/common/traffic_speed_text.h"

#include <QCoreApplication>

namespace vossik {

struct ConnectionServices {
    explicit ConnectionServices(ClientServices& client);

    ClientServices& client;

    NodeList nodes;
    EffectiveRouteMode routeMode{{.settings = client.settings,
                                  .clock = client.clock,
                                  .probeTunRules = [this] { return client.tunnel.tunRuleRoutingSupported(); },
                                  .log = client.log}};
    ConnectionSessions sessions{{.clock = client.clock,
                                 .random = client.random,
                                 .send = [this](ClientEvent event) { send(std::move(event)).detach(); },
                                 .recentFlows = [this](auto) { return client.reportContext.recentFlows(); },
                                 .sendFlows = [] {}}};
    const std::unique_ptr<TunPlatform> tunPlatform = systemTunPlatform();
    TunPreflight tunPreflight{{.platform = *tunPlatform,
                               .commands = client.commands,
                               .clock = client.clock,
                               .program = QCoreApplication::applicationFilePath(),
                               .arguments = QCoreApplication::arguments().mid(1),
                               .tunnelMode = [this] { return client.settings.current().tunnelMode; },
                               .log = client.log}};
    Tunnel tunnel{{.core = client.tunnel,
                   .epoch = client.connectionEpoch,
                   .preflight = tunPreflight,
                   .settings = client.settings,
                   .random = client.random,
                   .log = client.log,
                   .ensureRulesReady = []() -> Task<> { co_return; },
                   .cachedNodes = [this] { return client.subscriptions.getCachedNodes(true); }}};
    StartupAutoConnect autoConnect{{.settings = client.settings,
                                    .tunnel = tunnel,
                                    .sessions = sessions,
                                    .fetchNodes = [this] { return client.subscriptions.fetchNodes(); },
                                    .isPausedByService = [] { return false; },
                                    .print = client.print}};
    // Why the account may not connect, if it may not.
    std::function<std::optional<SubscriptionAccessReason>()> refusedAccess = [] { return std::nullopt; };
    ConnectionController connection{
        {.clock = client.clock,
         .settings = client.settings,
         .preferences = client.preferences,
         .airport = client.airport,
         .breadcrumbs = client.breadcrumbs,
         .log = client.log,
         .core = client.tunnel,
         .tunnel = tunnel,
         .tunPreflight = tunPreflight,
         .sessions = sessions,
         .autoConnect = autoConnect,
         .nodes = nodes,
         .routeMode = routeMode,
         .queryTrafficRates =
             [this] { return client.coreTraffic.queryTrafficRates(client.tunnel.state().isRunning); },
         .fetchNodes = [this] { return client.subscriptions.fetchNodes(); },
         .refusedAccess = [this] { return refusedAccess(); },
         .servicePause = [] { return std::nullopt; },
         .report =
             [this](const std::exception_ptr& failure, const QString& scenario) {
                 return client.errorDisplay.describeUserVisibleError(failure, scenario).traceId;
             },
         .fetchPolicies = [] {},
         .isWindowVisible = [this]() -> Task<bool> { return isWindowVisible(); },
         .notifyDesktop = [this](UiText title, UiText text) { return notifyDesktop(title, text); },
         .endProcess = [] { std::_Exit(0); }}};

    // As the client knows them now, for screens.
    Notifier<ConnectionState> core{client.tunnel.state()};
    Notifier<LiveSpeeds> speeds; // of the nodes

private:
    Task<> send(ClientEvent event);
    Task<bool> isWindowVisible();
    Task<> notifyDesktop(UiText title, UiText text);

    Subscription m_coreChange;
    Subscription m_speedChange;
};

} // namespace vossik
