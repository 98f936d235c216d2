// How the connection stands: written by the parts that make, watch and end it, and watched by everybody else.
#pragma once

#include "base/enumeration.h"
#include "foundation/enumerations.h"
#include "proxy_config/server_node.h"

#include <chrono>
#include <optional>

namespace vossik {

// What a screen shows.
VOSSIK_ENUMERATION(ConnectionPhase, disconnected, connecting, connected, disconnecting);

struct ConnectionState {
    bool isCoreReady = false;  // the core's library is loaded and set up
    bool isConnecting = false; // a connect is under way, also one to another node
    bool isRunning = false;
    bool isDisconnecting = false; // because the user wants it
    // What a connection left is not undone yet. Nothing connects until it is.
    bool isCleanupPending = false;
    bool isCleanupStuck = false; // it has failed so often that only the user has it tried again
    // The client itself tries to get a lost connection back.
    bool autoReconnectPending = false;
    // The user's kill switch: the connection is lost, and traffic stays blocked until it is back or the user
    // disconnects.
    bool isHoldingTraffic = false;
    // The service's own kill switch refused the last connect.
    bool isPausedByService = false;

    RouteMode routeMode = RouteMode::rule; // as asked for last
    // Of the running connection
    TunnelMode activeTunnelMode = TunnelMode::systemProxy;
    bool standsInForTun = false; // the user has chosen TUN, which would not start
    RouteMode effectiveRouteMode = RouteMode::rule;
    bool isTunActive = false;
    bool chainExitActive = false;
    std::optional<ServerNode> activeNode;    // as shown
    std::optional<ServerNode> effectiveNode; // as dialled, at a resolved address in TUN mode
    QString connectionSessionId;
    std::optional<std::chrono::system_clock::time_point> connectedSince;
    // The core runs, but the node has stopped to answer, and has not begun again.
    bool isNodeSilent = false;
    // Why the system does not use our proxy although the core runs.
    std::optional<QString> systemProxyDegradedError;

    // The ports that the connection listens on, or did last
    int socksPort = 0;
    int httpPort = 0;
    bool hasSocks = true; // else only on the other one

    // Dial-up and VPN entries whose own proxy settings could not be given back, until the next connect.
    QStringList lostProxyEntries;

    // Why the last connect or disconnect failed, for the user.
    std::optional<QString> lastErrorMessage;

    ConnectionPhase phase() const {
        // A connect may have to clean up first.
        if (isConnecting || autoReconnectPending)
            return isDisconnecting ? ConnectionPhase::disconnecting : ConnectionPhase::connecting;
        if (isDisconnecting || isCleanupPending)
            return ConnectionPhase::disconnecting;
        return isRunning ? ConnectionPhase::connected : ConnectionPhase::disconnected;
    }

    bool operator==(const ConnectionState&) const = default;
};

} // namespace vossik
