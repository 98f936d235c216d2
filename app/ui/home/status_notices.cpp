/*
 * Turns the connection, the network and the service's pauses into what stands above the pages.
 * Both observers lead to show(), which compares the whole current state with the banners that
 * exist, so it may run at any time and repeatedly. The QPointer members are the shared record of
 * what is up: they become null when a banner is deleted, whoever deletes it. Pauses come
 * separately, through setServicePause.
 */
#include "ui/home/status_notices.h"

namespace vossik {

// Both notifiers are kept by reference and must outlive this object. The subscriptions are
// declared last, so they are dropped before the members that show() uses.
StatusNotices::StatusNotices(QWidget* context, const Notifier<ConnectionState>& connection,
                             const Notifier<bool>& isOnline, std::function<void()> disconnect)
    : QObject(context)
    , m_context(context)
    , m_connection(connection)
    , m_isOnline(isOnline)
    , m_disconnect(std::move(disconnect))
    , m_connectionChange(connection.observe([this](const ConnectionState&) { show(); }))
    , m_networkChange(isOnline.observe([this](bool) { show(); })) {
    // The page that makes it stands in no window yet.
    QMetaObject::invokeMethod(this, &StatusNotices::show, Qt::QueuedConnection);
}

// Deleting a null pointer does nothing, so banners that are already gone need no check.
StatusNotices::~StatusNotices() {
    for (QWidget* shown :
         std::initializer_list<QWidget*>{m_reconnecting, m_killSwitch, m_blocked, m_silentNode, m_noNetwork,
                                         m_missingTun, m_manualProxy, m_lostEntries, m_paused})
        delete shown;
}

// Calls make only if a banner is wanted and none is up; one that is already up is left alone, not
// rebuilt at each change.
template <class Make>
static void showWhile(const QWidget* context, bool isWanted, QPointer<Banner>& banner, Make make) {
    if (!isWanted)
        delete banner;
    else if (!banner)
        showAbovePages(context, banner = make());
}

void StatusNotices::show() {
    const ConnectionState& state = m_connection.value();
    // While the user connects, the page says so.
    const bool isBlocked = state.isHoldingTraffic && !state.autoReconnectPending && !state.isConnecting;
    // At most one of these three is wanted: the first two need held traffic and differ in
    // autoReconnectPending, the third needs traffic that is not held.
    showWhile(m_context, isBlocked, m_blocked, [this] { return killSwitchBanner(false, m_disconnect); });
    showWhile(m_context, state.isHoldingTraffic && state.autoReconnectPending, m_killSwitch,
              [this] { return killSwitchBanner(true, m_disconnect); });
    showWhile(m_context, state.autoReconnectPending && !state.isHoldingTraffic, m_reconnecting,
              [this] { return reconnectingBanner(m_disconnect); });
    const bool isConnected = state.phase() == ConnectionPhase::connected;
    showWhile(m_context, isConnected && !m_isOnline.value(), m_noNetwork, noNetworkBanner);
    showWhile(m_context, isConnected && m_isOnline.value() && state.isNodeSilent, m_silentNode,
              silentNodeBanner);
    showWhile(m_context, isConnected && state.standsInForTun, m_missingTun, missingTunBanner);
    showManualProxy(state);
    // Compares with the list last told, not with the banner, so a closed notice stays closed until
    // the list changes.
    if (state.lostProxyEntries != m_lostProxyEntries) {
        m_lostProxyEntries = state.lostProxyEntries;
        delete m_lostEntries;
        if (!m_lostProxyEntries.isEmpty())
            showAbovePages(m_context, m_lostEntries = lostProxyEntriesNotice(m_lostProxyEntries));
    }
}

// It can hold for the whole connection, so the user can close it. He is told again when it happens again, but
// not when the client gets back a lost connection.
void StatusNotices::showManualProxy(const ConnectionState& state) {
    const bool isWanted = state.isRunning && state.systemProxyDegradedError && !state.isHoldingTraffic;
    if (isWanted) {
        const ManualProxy proxy{.httpPort = state.httpPort,
                                .socksPort = state.hasSocks ? std::optional(state.socksPort) : std::nullopt,
                                .reason = *state.systemProxyDegradedError};
        // The same ports and reason are told once; an HTTP port that goes from 7890 to 7891 makes
        // a new notice.
        if (proxy != m_toldProxy) {
            delete m_manualProxy;
            showAbovePages(m_context, m_manualProxy = manualProxyNotice(proxy));
        }
        m_toldProxy = proxy;
    } else if (state.phase() != ConnectionPhase::connecting) {
        delete m_manualProxy;
        m_toldProxy.reset();
    }
    // While connecting, the notice is only hidden and m_toldProxy is kept, so a reconnect that
    // ends with the same values tells nothing new.
    if (m_manualProxy)
        m_manualProxy->setVisible(isWanted);
}

// A record equal to the last one is ignored, so repeating a pause does not reopen a card the user
// has closed.
void StatusNotices::setServicePause(const std::optional<ServicePauseRecord>& pause) {
    if (pause == m_pause)
        return;
    m_pause = pause;
    if (m_paused)
        m_paused->close(); // gives the keyboard back
    delete m_paused;
    if (!pause)
        return;
    m_paused = new ServicePausedCard(m_context, *pause);
    connect(m_paused, &ServicePausedCard::acknowledged, this, &StatusNotices::pauseAcknowledged);
}

} // namespace vossik
