// The home page of a running client: shows the connection and the nodes as they are now.
//
//   auto* page = new HomeScreen({m_settings, m_airport, …}, {m_connection, m_core.connectionState(), …},
//                               {.onOpenHistory = [this] { … }, …});
#pragma once

#include "connection/connection_controller.h"
#include "ui/home/home_connect_page.h"

namespace vossik {

class HomeScreen : public HomeConnectPage {
    Q_OBJECT

public:
    struct Sources {
        ConnectionController& connection;
        const Notifier<ConnectionState>& core;
        NodeList& nodes;
        EffectiveRouteMode& routeMode;
        const Notifier<bool>& isTestingLatency;
    };
    HomeScreen(Services services, Sources sources, HomeActions actions, QWidget* parent = nullptr);

    // Call it when nodes have new latencies; it follows all else by itself.
    void showNodes();

private:
    void showConnection();
    void showRouteMode();

    const Sources m_sources;
    std::vector<Subscription> m_changes;
};

// What the home page shows of a connection.
HomeConnectionStatus homeConnectionStatus(const ShownConnection& shown, bool isCleanupPending);

} // namespace vossik
