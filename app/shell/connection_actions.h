// What the pages offer beside the connect button: the fastest node, a latency test, another node or another
// route mode.
#pragma once

#include "connection/effective_route_mode.h"
#include "connection/node_list.h"
#include "foundation/settings_service.h"
#include "identity/request_scope.h"
#include "nodes/latency_test.h"
#include "shell/shell_notices.h"
#include "tunnel/connect_wish.h"

namespace vossik {

// The part of connecting that the actions build on.
class NodeConnection {
public:
    virtual ~NodeConnection() = default;
    // Also while connected, and then to that node in place of the present one. Never fails.
    virtual Task<> connectNode(ServerNode node) = 0;
    virtual std::optional<ServerNode> connectedNode() const = 0;
    // Something else is under way with the connection.
    virtual bool isBusy() const = 0;
    // What was to be connected when the client restarted as administrator, once; it stays stored unless
    // `isWelcome`.
    virtual Task<std::optional<Json>> takePendingReconnect(std::function<bool()> isWelcome) = 0;
};

class ConnectionActions {
public:
    struct Services {
        SessionGeneration& session;
        AirportConfig& airport;
        ConnectWishes& wishes;
        SettingsService& settings;
        NodeList& nodes;
        EffectiveRouteMode& routeMode;
        LatencyTest& latencyTest;
        NodeConnection& connection;
        ErrorDisplay& errors;
        ShellNotices& notices;
        Clock& clock;
        LogLine log;
        std::function<bool()> isPlanExpired;
    };
    explicit ConnectionActions(Services services);

    // None of these fails; notices tell how they went.

    // Connects to the fastest node, and tests them first when that is long ago.
    Task<> smartConnect();
    Task<> runLatencyTest();
    // Gives whether the client is connected to it in the end.
    Task<bool> connectToNode(ServerNode node);
    Task<> switchRouteMode(RouteMode mode);
    // Goes on with the connection for which the client restarted as administrator.
    Task<bool> restorePendingTunReconnect();

    // Told while nodes get new latencies, five times a second at most.
    Stream<std::monostate> latenciesChanged;

private:
    Task<> runTest(QList<ServerNode> nodes);
    void tellNoNode();
    void tell(SnackBarKind kind, UiText text) { m_services.notices.emit({kind, std::move(text)}); }
    std::optional<ServerNode> findPending(const Json& request) const;
    void log(const QString& line) const { m_services.log(line); }

    const Services m_services;
    std::optional<std::chrono::nanoseconds> m_toldAt; // of new latencies
};

} // namespace vossik
