/*
 * Turns the state of the tunnel core into the one `ShownConnection` that the observers watch. Each
 * change of the core runs through `follow()`, which compares it with what is shown and then adopts
 * a connection, shows it ending or reconnecting, or closes it. Between `beginWork()` and
 * `endWork()` that stays out of the way, so that the holder of the work can set the display
 * itself; `endWork()` then catches up with the core. The start time and the last traffic sample
 * outlive a reconnect and are used up when the connection goes into the history.
 */
#include "connection/connection_display.h"

#include "foundation/redaction.h"
#include "tunnel/connection_cleanup.h"

namespace vossik {

// That is over once the connection is undone.
static bool tellsOfCleanup(const QString& error) {
    const ConnectionFailureKind kind = diagnoseConnectFailure(error).kind;
    return kind == ConnectionFailureKind::cleanupPending ||
           kind == ConnectionFailureKind::windowsSystemProxyRestoreFailed;
}

std::optional<QString> cleanupObstacle(const ConnectionState& core) {
    // An error of another kind may stand in `lastErrorMessage` as well. It says nothing about the
    // clean-up and so counts as no obstacle.
    if (!core.isCleanupPending || !core.lastErrorMessage || !tellsOfCleanup(*core.lastErrorMessage))
        return std::nullopt;
    // While the system's proxy leads to a core that has stopped, no page loads: he has to know at once.
    const bool isUrgent = *core.lastErrorMessage == proxyNotRestoredText();
    // Any other clean-up error is held back until the core reports that it is stuck, as a clean-up
    // that is still getting on may end by itself.
    return isUrgent || core.isCleanupStuck ? core.lastErrorMessage : std::nullopt;
}

ConnectionDisplay::ConnectionDisplay(const ConnectionSurroundings& around)
    : m_around(around)
    , m_traffic(around.clock, around.queryTrafficRates)
    , m_trafficWatch(
          m_traffic.samples().listen([this](const LiveTrafficSample& sample) { m_carried = sample; }))
    , m_coreWatch(around.core.observe([this](const ConnectionState& core) {
        // The core also calls for changes that leave `isRunning` alone. Comparing with the value
        // before keeps those out of the breadcrumbs.
        if (std::exchange(m_isCoreRunning, core.isRunning) != core.isRunning)
            m_around.breadcrumbs.state(core.isRunning ? QStringLiteral("tunnel connected")
                                                      : QStringLiteral("tunnel disconnected"));
        follow();
    })) {
    // Takes up the state the core is in already, such as a tunnel that runs before this object
    // exists.
    follow();
}

// The token marks that somebody else sets the display. A second call replaces the token of the
// first, and `endWork()` clears whichever is held.
ConnectionDisplay::Work ConnectionDisplay::beginWork() {
    const Work work = m_work = std::make_shared<char>();
    change([](ShownConnection& shown) { shown.isBusy = true; });
    return work;
}

void ConnectionDisplay::endWork() {
    // The token has to go first, or `follow()` would return early. The busy mark goes before it
    // too, because `follow()` may set it again when the core is still reconnecting or cleaning up.
    m_work.reset();
    m_shown.isBusy = false;
    follow();
    m_changes.emit(m_shown);
}

void ConnectionDisplay::change(const std::function<void(ShownConnection&)>& change) {
    // This calls the parameter, which hides the method of the same name.
    change(m_shown);
    m_changes.emit(m_shown); // itself: an observer may change it, and the next has to hear of that
}

// Clears the failure along with the text, so that an old diagnosis never stands beside a new
// status. The busy mark and the start time stay as they are.
void ConnectionDisplay::show(ShellConnectionState status, UiText text) {
    change([&](ShownConnection& shown) {
        shown.status = status;
        shown.text = std::move(text);
        shown.failure.reset();
        shown.failureTraceId.clear();
    });
}

void ConnectionDisplay::showDisconnecting() {
    stopMeasuring();
    // Counts the end as asked for. `follow()` also comes here for ends that nobody asked for, and
    // therefore sets the flag again afterwards.
    m_isEndUnasked = false;
    show(ShellConnectionState::disconnecting,
         [](const AppLocalizations& strings) { return strings.disconnectLabel() + QStringLiteral("..."); });
}

// Kept apart from the failure in `m_shown`, which the next `show()` wipes out. The detail is
// redacted before it is stored.
void ConnectionDisplay::noteFailure(const QString& error, const std::optional<ServerNode>& node) {
    m_lastFailure = {.diagnosis = diagnoseConnectFailure(error),
                     .detail = redactSensitiveText(error),
                     .node = node ? node->name() : QString(),
                     .time = m_around.clock.now()};
}

void ConnectionDisplay::forgetFailure() {
    m_lastFailure.reset();
    // A lost connection is shown as disconnected with its reason, so that status needs resetting
    // as well as the error. In the other states the display is left alone.
    if (m_shown.status == ShellConnectionState::error || m_shown.status == ShellConnectionState::disconnected)
        show(ShellConnectionState::disconnected, &AppLocalizations::statusDisconnected);
}

void ConnectionDisplay::showFailure(Failure failure) {
    change([&](ShownConnection& shown) {
        shown.status = failure.status;
        // Has to come before the trace identifier is moved away below.
        shown.text = withTraceIdLine(failure.message, failure.traceId);
        shown.failure = std::move(failure.diagnosis);
        shown.failureTraceId = std::move(failure.traceId);
    });
}

void ConnectionDisplay::showReason(ShellConnectionState status, const QString& error,
                                   const QString& scenario) {
    // Each call reports the error anew and shows the trace identifier of that report. `follow()`
    // therefore skips an obstacle that is on display already.
    showFailure({.status = status,
                 .message = connectFailureMessage(error),
                 .diagnosis = diagnoseConnectFailure(error),
                 .traceId = m_around.report(std::make_exception_ptr(StateError(error)), scenario)});
}

void ConnectionDisplay::showConnected(UiText text, std::optional<ServerNode> node) {
    m_node = std::move(node);
    // `adoptConnection()` compares these two later, to tell whether the core still has the same
    // connection.
    m_sessionId = m_around.core.state().connectionSessionId;
    m_coreConnectedSince = m_around.core.state().connectedSince;
    m_around.routeMode.show(m_around.core.state().effectiveRouteMode);
    m_lastFailure.reset();
    // A start time that is already shown is kept, so a reconnect goes on counting: connected at
    // 10:00, lost at 10:05 and back at 10:06 in the same session still counts from 10:00.
    const auto since = m_shown.connectedSince.value_or(m_around.clock.now());
    change([&](ShownConnection& shown) { shown.connectedSince = since; });
    show(ShellConnectionState::connected, std::move(text));
    // Measuring that is under way is not started again. After a pause it goes on from the totals
    // in `m_carried`.
    if (!std::exchange(m_isMeasuring, true))
        m_traffic.start(since, m_carried);
}

// Leaves `m_carried` alone, as both a reconnect and the history still need its totals.
void ConnectionDisplay::stopMeasuring() {
    m_isMeasuring = false;
    m_traffic.stop();
}

void ConnectionDisplay::notify(ConnectionView::Notice kind, const UiText& text) const {
    if (view)
        view->showNotice(kind, text);
}

// Without the kill switch the client soon gives up, which is told by itself.
void ConnectionDisplay::followHold() {
    const ConnectionState& core = m_around.core.state();
    const bool isHolding = core.isHoldingTraffic && core.autoReconnectPending;
    // Without a change the timer runs on. Otherwise each further change of the core would start
    // the wait from the beginning.
    if (isHolding == std::exchange(m_isHolding, isHolding))
        return;
    m_longHold.cancel();
    // A hold that ends after 14 seconds cancels the timer and is never told. One that lasts is
    // told once, unless work is going on at that moment.
    if (isHolding)
        m_longHold = m_around.clock.after(std::chrono::seconds(15), [this] {
            if (!m_work)
                tellWhenHidden(&AppLocalizations::vpnDisconnected,
                               {u"正在自动重连。在恢复之前，使用系统代理的应用无法上网",
                                u"Reconnecting. Until then, apps that use the system proxy stay offline."},
                               QStringLiteral("held-traffic"))
                    .detach();
        });
}

// He believes that his programs go through the node. Told once, however often the client has to reconnect.
void ConnectionDisplay::followProxy() {
    const ConnectionState& core = m_around.core.state();
    // Returns before `m_isPassedBy` is touched. Clearing it in the midst of a reconnect would have
    // the same thing told again.
    if (core.phase() == ConnectionPhase::connecting)
        return;
    const std::optional<QString>& reason = core.systemProxyDegradedError;
    const bool isPassedBy = core.isRunning && reason && !reason->endsWith(u"=unknown");
    // Tells at the step from false to true: false, true, true tells once, and it takes a false in
    // between to tell again.
    if (std::exchange(m_isPassedBy, isPassedBy) || !isPassedBy)
        return;
    tellWhenHidden(&AppLocalizations::connectedManualProxyNeeded,
                   {u"系统代理可能未完全指向本应用，部分流量可能不经过节点。",
                    u"The system proxy may not lead to this app everywhere. Some of your traffic may go past "
                    u"the node."},
                   QStringLiteral("proxy-passed-by"))
        .detach();
}

// Several flags of the core can hold at once, so the order of the branches decides. A reconnect
// with a clean-up pending, for example, is shown as connecting and not as disconnecting.
void ConnectionDisplay::follow() {
    followHold();
    followProxy();
    const ConnectionState& core = m_around.core.state();
    if (m_work) {
        // An obstacle that is over is forgotten even during work, so that the same one counts as
        // news if it comes back.
        if (!core.isCleanupPending)
            m_obstacle.reset();
        return;
    }
    if (core.autoReconnectPending) {
        // With the kill switch on it goes on for as long as the core does not stop, which may be for ever.
        const auto obstacle = core.isCleanupStuck ? cleanupObstacle(core) : std::nullopt;
        // No obstacle before and none now counts as known too.
        const bool isKnown = obstacle == std::exchange(m_obstacle, obstacle);
        if (isKnown && m_shown.status == ShellConnectionState::connecting && m_shown.isBusy)
            return;
        stopMeasuring();
        m_shown.isBusy = true;
        if (obstacle)
            showObstacle(ShellConnectionState::connecting, !isKnown);
        else
            show(ShellConnectionState::connecting, &AppLocalizations::connectingDots);
    } else if (core.isDisconnecting || core.isCleanupPending) {
        const bool isNew = m_shown.status != ShellConnectionState::disconnecting || !m_shown.isBusy;
        if (isNew) {
            // When the display did not say disconnecting yet, the end came from the core and not
            // from the user.
            const bool isUnasked = m_shown.status != ShellConnectionState::disconnecting;
            m_shown.isBusy = true;
            showDisconnecting();
            m_isEndUnasked = isUnasked;
        }
        const auto obstacle = cleanupObstacle(core);
        const bool isKnown = obstacle == std::exchange(m_obstacle, obstacle);
        // With no obstacle before or now, the plain text is right already. A known one is shown
        // again on entering this state, because `showDisconnecting()` has just written over it,
        // but it is not told as news.
        if (isKnown && !(isNew && obstacle))
            return;
        const bool isUnasked = m_isEndUnasked;
        // The obstacle has gone while the clean-up goes on: back to the plain text.
        if (!obstacle) {
            showDisconnecting();
            m_isEndUnasked = isUnasked;
            return;
        }
        showObstacle(ShellConnectionState::disconnecting, isUnasked && !isKnown);
    } else if (core.isConnecting) {
        // Somebody else connects, or an attempt that was given up goes on. What comes of it is shown.
    } else if (core.isRunning) {
        if (m_shown.status != ShellConnectionState::connected || m_shown.isBusy)
            adoptConnection();
    } else {
        endConnection();
    }
}

// It may last for ever.
void ConnectionDisplay::showObstacle(ShellConnectionState status, bool isNews) {
    // `m_obstacle` must hold a value here; `follow()` sees to that before both calls.
    showReason(status, *m_obstacle, QStringLiteral("disconnect"));
    if (isNews)
        tellWhenHidden(&AppLocalizations::vpnDisconnected, connectFailureMessage(*m_obstacle),
                       QStringLiteral("obstructed-disconnect"))
            .detach();
}

// Takes over a connection that runs without work of ours: one that came back, or one that somebody
// else started. Another session identifier means another connection, so the old one is filed
// first. A running core is taken to have an active node.
void ConnectionDisplay::adoptConnection() {
    const ConnectionState& core = m_around.core.state();
    if (m_shown.connectedSince && m_sessionId != core.connectionSessionId) { // of another connection
        recordConnectionHistory();
        m_around.sessions.endCurrentSession(QStringLiteral("replaced_by_new_session"));
    }
    m_around.nodes.showInUse(*core.activeNode);
    if (!m_around.sessions.currentSessionId()) {
        const QString reason = QStringLiteral("restored_existing_session");
        m_around.sessions.promote(
            m_around.sessions.start(core.activeTunnelMode, core.effectiveRouteMode, core.activeNode, reason),
            {.reason = reason}, {});
    }
    // Has to be read before `showConnected()` overwrites `m_coreConnectedSince`.
    const bool isNew = m_coreConnectedSince != core.connectedSince;
    m_shown.isBusy = false;
    // Else `showConnected()` would count from now: a tunnel up since 9:00 and adopted at 9:30
    // would start at zero instead of at thirty minutes.
    if (!m_shown.connectedSince)
        m_shown.connectedSince = core.connectedSince;
    showConnected(&AppLocalizations::statusConnected, core.activeNode);
    if (isNew)
        adopted();
}

void ConnectionDisplay::endConnection() {
    using enum ShellConnectionState;
    // What was shown is read first, as the calls below change it: filing the history clears the
    // start time that `wasConnected` depends on.
    const ShellConnectionState before = m_shown.status;
    const bool wasConnected = m_shown.connectedSince.has_value();
    const bool isUnasked = before != disconnecting || m_isEndUnasked;
    std::optional<QString> reason;
    if (wasConnected && isUnasked) // else it is that of an older attempt
        reason = m_around.core.state().lastErrorMessage;
    // The core has stopped by now, so a clean-up error no longer explains anything.
    if (reason && tellsOfCleanup(*reason))
        reason.reset();
    recordConnectionHistory();
    m_around.sessions.endCurrentSession(before == connected    ? QStringLiteral("unexpected_disconnect")
                                        : before == connecting ? QStringLiteral("auto_reconnect_failed")
                                                               : QStringLiteral("disconnected"));
    const bool wasObstructed = std::exchange(m_obstacle, std::nullopt).has_value();
    if (before == disconnected)
        return;
    m_around.routeMode.refresh(); // the next connection goes by what he has chosen
    // The error of a failed attempt stays readable although the core is idle. It gives way if an
    // obstacle stood there, because that is over.
    if (before == error && !wasObstructed)
        return;
    if (wasConnected && isUnasked)
        tellWhenHidden(&AppLocalizations::vpnDisconnected,
                       m_around.core.state().isHoldingTraffic
                           ? UiText(u"断网保护已启用。在您重新连接之前，使用系统代理的应用无法上网",
                                    u"Kill switch active. Until you connect, apps that use the system proxy "
                                    u"stay offline.")
                           : UiText(&AppLocalizations::connectionDroppedWhileHidden),
                       QStringLiteral("unexpected-disconnect"))
            .detach();
    change([](ShownConnection& shown) { shown.isBusy = false; });
    if (reason) {
        // Stays in `lastFailure()` even after the display has moved on.
        noteFailure(*reason, m_node);
        showReason(disconnected, *reason, QStringLiteral("connection-lost"));
    } else {
        show(disconnected, &AppLocalizations::statusDisconnected);
    }
    if (before == disconnecting && view)
        view->reloadUserData();
}

// Taking the start time out makes a second call harmless: it finds none and files nothing. The
// carried totals are reset in either case, so that they do not leak into the next connection.
void ConnectionDisplay::recordConnectionHistory() {
    stopMeasuring();
    const LiveTrafficSample carried = std::exchange(m_carried, {});
    if (!std::exchange(m_shown.connectedSince, std::nullopt))
        return;
    ConnectionHistoryRecord record{.date = utcDateTime(m_around.clock.now()),
                                   .node = m_node ? m_node->name() : QStringLiteral("Unknown"),
                                   .uploadMb = std::max(0.0, carried.uploaded),
                                   .downloadMb = std::max(0.0, carried.downloaded),
                                   .durationSeconds = carried.secondsConnected}; // as the screen has shown it
    if (m_node) {
        record.protocol = m_node->type();
        record.network = m_node->network();
    }
    // Leaves out connections that came to nothing: 0 MB in 0 seconds is not filed, but 0 MB in 1
    // second is, and so is 0.001 MB in 0 seconds.
    const bool isWorthIt =
        std::max(record.uploadMb, record.downloadMb) > 0.0001 || record.durationSeconds >= 1;
    if (!record.node.isEmpty() && isWorthIt)
        m_around.settings.addConnectionHistory(std::move(record)).ignoreFailure();
}

// The callers detach this, so the parameters are taken by value to outlast them, and a failure is
// logged here because nobody waits for it.
Task<> ConnectionDisplay::tellWhenHidden(UiText title, UiText text, QString event) {
    try {
        if (co_await m_around.isWindowVisible())
            co_return;
        co_await m_around.showDesktopNotification(std::move(title), std::move(text));
        // Reached once the notification call has gone through. `held-traffic` becomes "notify
        // held_traffic while hidden".
        m_around.breadcrumbs.state(
            QStringLiteral("notify %1 while hidden").arg(QString(event).replace(u'-', u'_')));
    } catch (const std::exception&) {
        m_around.log(QStringLiteral("[ConnectionMixin] Failed to deliver %1 toast: ").arg(event) +
                     errorText(std::current_exception()));
    }
}

} // namespace vossik
