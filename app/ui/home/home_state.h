// What the home page shows, and what the user can do on it. Whoever owns the page hands in the one, and
// carries out the other.
#pragma once

#include "foundation/enumerations.h"
#include "proxy_config/server_node.h"
#include "ui/common/home_connect_button.h"
#include "ui/common/ui_text.h"

namespace vossik {

struct HomeConnectionStatus {
    HomeConnectState state;
    bool hasFailed = false;
    UiText message; // below the status: a failure with its trace identifier, or what happens now
};

struct HomeRouteMode {
    RouteMode mode = RouteMode::rule;
    bool isRuleAllowed = true; // the core can route by rules now
};

struct HomeNodes {
    QList<ServerNode> nodes;           // in the order of the subscription
    std::optional<ServerNode> current; // which the client connects to
    bool isLoading = false;
    bool isTestingLatency = false;
    // The last load was refused: the subscription has ended, or its traffic is used up.
    bool isAccessUnavailable = false;
    UiText errorMessage;
    QString traceId;
};

// An action that is left out hides or disables what asks for it.
struct HomeActions {
    std::function<void()> toggleConnection;
    std::function<void(RouteMode mode)> setRouteMode;
    std::function<void(const ServerNode& node)> onSelect;
    std::function<void()> onRefresh; // of the nodes
    std::function<void()> onTestLatency;
    std::function<void()> onSmartConnect;
    std::function<void()> onOpenHistory;
    std::function<void()> onManageRoutingRules;
};

} // namespace vossik
