/*
 * Turns what the running client reports into the values that the base page displays. The observers
 * of state ignore the value they are given: they call a show method, which reads its sources
 * afresh and hands one whole value to a setter of the base. Live traffic goes another way,
 * straight from the sample to the metrics, and showConnection clears the metrics again when the
 * connection is not up.
 */
#include "ui/home/home_screen.h"

namespace vossik {

HomeConnectionStatus homeConnectionStatus(const ShownConnection& shown, bool isCleanupPending) {
    const bool isDisconnecting = shown.status == ConnectionStatus::disconnecting;
    // A connection can be connected and busy at once, and then both isConnected and isConnecting
    // are true; connectionTitle and dotColor decide which one shows. Busy while disconnecting does
    // not count as connecting.
    return {.state = {.isConnected = shown.status == ConnectionStatus::connected,
                      .isConnecting =
                          shown.status == ConnectionStatus::connecting || (shown.isBusy && !isDisconnecting),
                      .isDisconnecting = isDisconnecting,
                      .canRetryCleanup = isCleanupPending},
            .hasFailed = shown.status == ConnectionStatus::error,
            .message = shown.text};
}

HomeScreen::HomeScreen(Services services, Sources sources, HomeActions actions, QWidget* parent)
    : HomeConnectPage(std::move(services), std::move(actions), parent)
    , m_sources(sources) {
    m_changes.push_back(sources.connection.observe([this](const ShownConnection&) { showConnection(); }));
    m_changes.push_back(sources.core.observe([this](const ConnectionState&) {
        showConnection();
        showRouteMode(); // another mode of the tunnel may route in other ways
    }));
    // A sample that comes when the connection is no longer up is dropped, or it would bring back
    // the metrics that showConnection has cleared.
    m_changes.push_back(sources.connection.traffic().listen([this](const LiveTrafficSample& sample) {
        if (m_sources.connection.shown().status == ConnectionStatus::connected)
            setMetrics(
                ConnectionMetricsSample{sample.secondsConnected, sample.rates.upload, sample.rates.download});
    }));
    m_changes.push_back(sources.nodes.observe([this](const ShownNodes&) { showNodes(); }));
    m_changes.push_back(sources.isTestingLatency.observe([this](bool) { showNodes(); }));
    m_changes.push_back(sources.routeMode.observe([this](RouteMode) { showRouteMode(); }));
    // The page begins with the present values and need not wait for a first change.
    showConnection();
    showNodes();
    showRouteMode();
}

void HomeScreen::showConnection() {
    const ShownConnection& shown = m_sources.connection.shown();
    setConnection(homeConnectionStatus(shown, m_sources.core.value().isCleanupPending));
    if (shown.status != ConnectionStatus::connected)
        setMetrics(std::nullopt);
}

void HomeScreen::showNodes() {
    const ShownNodes& shown = m_sources.nodes.shown();
    // Nodes that have never been loaded look the same here as an empty list; isLoading and
    // loadError tell the page why it is empty.
    setNodes({.nodes = shown.nodes.value_or(QList<ServerNode>()),
              .current = shown.selected,
              .isLoading = shown.isRefreshing,
              .isTestingLatency = m_sources.isTestingLatency.value(),
              .isAccessUnavailable = !shown.loadError.isEmpty(),
              .errorMessage = shown.loadError,
              .traceId = shown.loadErrorTraceId});
}

void HomeScreen::showRouteMode() {
    setRouteMode({m_sources.routeMode.current(), !m_sources.routeMode.isRuleModeBlocked()});
}

} // namespace vossik
