// What connecting needs of the rooms around it. `app/shell/` hands it in.
#pragma once

#include "connection/auto_connect.h"
#include "connection/connect_failure_message.h"
#include "connection/effective_route_mode.h"
#include "connection/node_list.h"
#include "core_bridge/core_traffic.h"
#include "foundation/account_bound.h"

namespace vossik {

struct ConnectionSurroundings {
    AccountBoundList& accountBound;
    Clock& clock;
    SettingsService& settings;
    PreferencesStore& preferences;
    AirportConfig& airport;
    Breadcrumbs& breadcrumbs;
    LogLine log;
    RustCoreService& core;
    ConnectWishes& wishes;
    Tunnel& tunnel;
    WindowsTunPreflight& tunPreflight;
    ConnectionSessions& sessions;
    AutoConnect& autoConnect;
    NodeList& nodes;
    EffectiveRouteMode& routeMode;

    std::function<TrafficRates()> queryTrafficRates;
    std::function<Task<QList<ServerNode>>()> fetchNodes;
    // Why the account may not connect, if it may not.
    std::function<std::optional<SubscriptionAccessReason>()> refusedAccess;
    // None while the service lets its clients connect.
    std::function<std::optional<ServicePause>()> servicePause;
    // Writes a failure into the journal and the reports; gives the trace identifier. The scenario names what
    // failed: "connect-timeout".
    std::function<QString(const std::exception_ptr& failure, const QString& scenario)> report;
    // Asks for the service's newest policies, by which it may pause its clients or let them go on.
    std::function<Task<>()> fetchPolicies;
    // A lost connection is told by the system when no window is to be seen.
    std::function<Task<bool>()> isWindowVisible;
    std::function<Task<>(UiText title, UiText text)> showDesktopNotification;
    // Ends the connection and then the program; false when the connection does not end, and the program
    // stays.
    std::function<Task<bool>()> quit;
};

} // namespace vossik
