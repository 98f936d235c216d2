// Connects and disconnects as the user asks for it, and says in his language how that stands. Every screen
// with a connect button holds this one object and watches it.
//
//   m_watch = connection.observe([this](const ShownConnection& shown) { m_status->setText(shown.text); });
//   connection.toggle().detach();
#pragma once

#include "connection/connection_view.h"
#include "connection/effective_route_mode.h"
#include "connection/node_list.h"
#include "connection/shown_connection.h"
#include "connection/startup_auto_connect.h"
#include "core_bridge/core_traffic.h"
#include "foundation/account_bound.h"

namespace vossik {

struct ServicePause;

// Who wants the connection.
enum class ConnectOrigin { user, client };

class ConnectionController final : public AccountBound {
public:
    struct Services {
        Clock& clock;
        SettingsService& settings;
        PreferencesStore& preferences;
        AirportConfig& airport;
        Breadcrumbs& breadcrumbs;
        LogLine log;
        RustCoreService& core;
        Tunnel& tunnel;
        TunPreflight& tunPreflight;
        ConnectionSessions& sessions;
        StartupAutoConnect& autoConnect;
        NodeList& nodes;
        EffectiveRouteMode& routeMode;

        std::function<TrafficRates()> queryTrafficRates;
        std::function<Task<QList<ServerNode>>()> fetchNodes;
        // Why the account may not connect, if it may not.
        std::function<std::optional<SubscriptionAccessReason>()> refusedAccess;
        // None while the service lets its clients connect.
        std::function<std::optional<ServicePause>()> servicePause;
        // Writes a failure into the journal and the reports; gives the trace identifier.
        std::function<QString(const std::exception_ptr& failure, const QString& scenario)> report;
        // After a connect: the service's newest policies.
        std::function<void()> fetchPolicies;
        // Tells the user of a lost connection when no window is to be seen, as the system does that.
        std::function<Task<bool>()> isWindowVisible;
        std::function<Task<>(UiText title, UiText text)> notifyDesktop;
        // Ends the process at once, with exit code 0.
        std::function<void()> endProcess;
    };
    explicit ConnectionController(Services services);
    ~ConnectionController() override;

    const ShownConnection& shown() const { return m_shown; }
    [[nodiscard]] Subscription observe(std::function<void(const ShownConnection&)> observer) const {
        return m_changes.listen(std::move(observer));
    }
    // Once a second while connected: how long, how fast, how much.
    const Stream<LiveTrafficSample>& traffic() { return m_traffic.samples(); }

    // Notices and questions go there; without one they are left out.
    void setView(ConnectionView* view) { m_view = view; }

    // None of these fails: what goes wrong stands in `shown()`, and in a notice.

    // The connect button: ends the connection when there is one, else connects to the selected node. Does
    // nothing while the controls are busy.
    Task<> toggle();
    // Nothing unless connected.
    Task<> disconnect();
    // Also while connected. The newest wish counts.
    Task<> connectTo(ServerNode node, ConnectOrigin origin = ConnectOrigin::user);
    // After a change of the local ports, of which a running connection knows nothing.
    Task<> restartToApplyProxyPorts();
    // Stores the mode and takes a running connection over to it.
    Task<> changeTunnelMode(TunnelMode mode);
    // Takes up again what was to be connected when the client restarted as administrator; true when it does.
    // Once, when the nodes are there.
    Task<bool> restorePendingTunReconnect();

    Task<> leaveAccount() override;

private:
    struct Attempt;

    const Services m_services;
    ShownConnection m_shown;
    Stream<ShownConnection> m_changes;
    LiveTraffic m_traffic;
    ConnectionView* m_view = nullptr;
};

} // namespace vossik
