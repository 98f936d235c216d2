// The first page: whether the client is connected, the button that changes it, and the way that the traffic
// takes.
//
//   auto* page = new HomeConnectPage({m_settings, m_airport, m_branding, …},
//                                    {.toggleConnection = [this] { … }, …});
//   page->setConnection(…); // and after each change
#pragma once

#include "base/async/clock.h"
#include "foundation/airport_config.h"
#include "foundation/settings_service.h"
#include "ui/common/branding.h"
#include "ui/common/traffic_speed_text.h"
#include "ui/common/usage_summary.h"
#include "ui/home/connection_metrics.h"
#include "ui/home/node_list_state.h"

class QBoxLayout;
class QHBoxLayout;

namespace vossik {

class AppButton;
class HomeStatus;
class RouteSection;

class HomeConnectPage : public QWidget {
    Q_OBJECT

public:
    struct Services {
        SettingsService& settings; // has the favourite nodes
        AirportConfig& airport;
        BrandingStore& branding;
        FetchImage fetchImage;
        const Notifier<LiveSpeeds>& speeds;
        Clock& clock;
    };
    HomeConnectPage(Services services, HomeActions actions, QWidget* parent = nullptr);

    void setConnection(const HomeConnectionStatus& connection);
    void setRouteMode(const HomeRouteMode& mode);
    // Also when nodes have new latencies.
    void setNodes(HomeNodes nodes);
    void setUsage(const UserUsageSummary& usage);
    // None while not connected.
    void setMetrics(const std::optional<ConnectionMetricsSample>& sample);

    void openNodePicker();

protected:
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;

private:
    struct Form;
    void layOut(const Form& form);
    void showBrand();
    void showMetrics();
    void showUsage();
    void showNode();

    const Services m_services;
    const HomeActions m_actions;
    NodeListState m_nodes;
    HomeConnectionStatus m_connection;
    UserUsageSummary m_usage;
    bool m_isWide = false;

    QWidget* m_header;
    FollowingText m_headerName;
    ServiceImage* m_logo;
    TextLabel* m_brand;
    AppButton* m_history;
    ScrollColumn* m_scroll;
    QWidget* m_canvas;
    QBoxLayout* m_columns;
    HomeStatus* m_status;
    QHBoxLayout* m_sideRow;
    QWidget* m_side;
    RouteSection* m_route;
    ConnectionMetrics* m_metrics;
    QWidget* m_warnings;

    Subscription m_favoritesChange;
    Subscription m_brandChange;
    Subscription m_airportChange;
};

} // namespace vossik
