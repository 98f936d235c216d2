/*
 * Carries out what the user or the client asks of the connection: connect, disconnect, switch the
 * node, restart for new settings. begin() makes an Attempt, which passes the checks for clean-up,
 * access and pauses before connect() runs the tunnel; settle() or refuse() then tells how it
 * ended. These are coroutines, so attempts can overlap. The newest Work owns the display, and the
 * ConnectWish says whether the connection is still wanted, which is why steps after a co_await ask
 * for one or both again.
 */
#include "connection/connection_controller.h"

#include "base/error_as.h"
#include "base/text.h"
#include "foundation/redaction.h"
#include "nodes/entry_address.h"
#include "nodes/subscription_failures.h"
#include "tunnel/readable_rules.h"

namespace vossik {

namespace {

using namespace std::chrono_literals;
using Notice = ConnectionView::Notice;

// Before a connect: whether the service still refuses it.
constexpr auto longestQuestion = 5s;

// Wraps the error without throwing it, because refuse() and the report take an exception_ptr.
std::exception_ptr stateError(const char* text) {
    return std::make_exception_ptr(StateError(QString::fromUtf8(text)));
}

// Message and diagnosis come from the same text, so the code that the user reads fits the
// diagnosis that is kept.
ConnectionDisplay::Failure failureOf(const QString& error) {
    return {.message = connectFailureMessage(error), .diagnosis = diagnoseConnectFailure(error)};
}

// What the user has to know of a connection that stands.
UiText successNotice(const QString& message) {
    // A message that names unreadable rules is told as such; whatever else arrives here is told in
    // Chinese as a choice that is not saved yet. The English text is the message itself.
    const QString rules = unreadableRulesIn(message);
    return {rules.isEmpty() ? QStringLiteral("新节点已生效，但选择尚未保存，稍后会自动保存。")
                            : QStringLiteral("核心无法识别以下规则，在您退出应用之前不生效：") + rules,
            message};
}

// A selected node that is gone gives way to another one of its name, or else to the first.
void refreshSelected(NodeList& list) {
    const std::optional<QList<ServerNode>>& nodes = list.shown().nodes;
    const std::optional<ServerNode>& selected = list.shown().selected;
    // contains() compares whole nodes, the search by name just their names. So a "Tokyo 1" that is
    // no longer in the list as it was gives way to the new "Tokyo 1", and without one to the first
    // node. The test for an empty list has to stay: the argument of value_or() is evaluated in any
    // case, and first() needs an element.
    if (selected && nodes && !nodes->isEmpty() && !nodes->contains(*selected))
        list.select(findByName(*nodes, trimmed(selected->name())).value_or(nodes->first()));
}

} // namespace

// One try to connect, shared by the coroutines that work on it. The destructor runs when the last
// of them lets go, so an early co_return needs no clean-up of its own.
struct ConnectionController::Attempt {
    ConnectionController& controller;
    const ConnectWish wish;
    const ConnectionDisplay::Work work;
    std::optional<ServerNode> node;
    const ConnectionSessionPtr session;
    RouteMode routeMode = RouteMode::rule; // that it asks the core for
    bool wasUpToDate = false;              // the connection that stood before

    // However it ends: its record is closed, and the controls are free again.
    ~Attempt() {
        // The session identifier shows whether the running core belongs to this attempt. If it
        // does, the session is promoted, even where nobody settled it; otherwise it is closed as
        // failed. This runs after settle() and refuse() too, so it may be the second such call for
        // the same session.
        const ConnectionState& core = controller.m_around.core.state();
        if (core.isRunning && core.connectionSessionId == session->id) // overtaken by a wish that was refused
            controller.m_around.sessions.promote(session, {.reason = QStringLiteral("connected")},
                                                 QStringLiteral("replaced_by_new_session"));
        else
            controller.m_around.sessions.failSession(session,
                                                     {.reason = QStringLiteral("superseded_or_cancelled")});
        // An older attempt that ends late must not free the controls while a newer one is at work.
        if (controller.isCurrent(*this))
            controller.m_display.endWork();
    }
};

// The base class is built first and so reads accountBound before the rest is moved into m_around.
// A change to one of the three observed settings asks for a restart that nobody waits for;
// restartFor() decides whether there is anything to restart.
ConnectionController::ConnectionController(ConnectionSurroundings surroundings)
    : AccountBound(surroundings.accountBound)
    , m_around(std::move(surroundings))
    , m_dnsChange(m_around.settings.observe(&Settings::customDnsServers,
                                            [this](const auto&) { restartToApplySettings().detach(); }))
    , m_intranetDnsChange(m_around.settings.observe(&Settings::allowIntranetDns,
                                                    [this](bool) { restartToApplySettings().detach(); }))
    , m_udpChange(m_around.settings.observe(&Settings::udpFailLoud,
                                            [this](const auto&) { restartToApplySettings().detach(); })) {
    m_display.adopted = [this] { reviewAdopted().detach(); };
}

Task<> ConnectionController::leaveAccount() {
    // The wishes go first, so that an attempt that wakes up later finds that it is no longer
    // wanted. The tunnel itself is not touched here.
    m_around.wishes.cancelAll();
    m_display.endWork();
    m_display.forgetFailure();
    m_around.nodes.clear();
    co_return;
}

// --- What the user asks for ---

Task<> ConnectionController::toggleConnection() {
    // Comes before the early returns: even a press that does nothing else keeps the automatic
    // connect at the start from running afterwards.
    m_around.autoConnect.cancelTicket();
    // While the last tunnel is still being cleaned up, a press waits for that and starts nothing
    // new.
    if (m_around.core.state().isCleanupPending) {
        co_await m_around.core.awaitCleanupConfirmed(m_around.settings.current().settleTime());
        co_return;
    }
    if (shown().isBusy)
        co_return;
    // The status on display decides, so the press does what the user saw offered, whatever the
    // core is doing at that moment.
    const bool isConnected = shown().status == ShellConnectionState::connected;
    m_around.breadcrumbs.userAction(isConnected ? QStringLiteral("disconnect") : QStringLiteral("connect"));
    if (isConnected)
        co_await disconnect();
    else
        co_await connectToSelected();
}

Task<> ConnectionController::disconnect() {
    const ConnectionState& core = m_around.core.state();
    // A connection that is being regained, or whose traffic is held back, need not be shown as
    // connected. The user must be able to end it all the same, so it passes the test below.
    const bool isLost = core.autoReconnectPending || core.isHoldingTraffic;
    if (!isLost && (shown().isBusy || shown().status != ShellConnectionState::connected))
        co_return;
    m_around.autoConnect.cancelTicket();
    m_around.breadcrumbs.state(QStringLiteral("disconnect_start platform=Windows"));
    // Makes this the newest work, so an older attempt that ends meanwhile no longer changes the
    // display.
    const ConnectionDisplay::Work work = m_display.beginWork();
    m_display.showDisconnecting();
    // There are three ends: the tunnel is down, its clean-up still runs, or it failed. The second
    // is logged as a warning and not shown as a failure. The third is told unless newer work has
    // begun during the wait.
    if (co_await m_around.tunnel.teardown()) {
        m_display.recordConnectionHistory();
        m_around.sessions.endCurrentSession(QStringLiteral("disconnected"));
        m_around.breadcrumbs.state(QStringLiteral("disconnect_complete"));
    } else if (m_around.core.state().isCleanupPending) {
        m_around.breadcrumbs.record(QStringLiteral("disconnect_cleanup_pending"), QStringLiteral("tunnel"),
                                    BreadcrumbLevel::warning);
        log(QStringLiteral("Native disconnect exceeded the UI wait budget; keeping disconnecting state until "
                           "retained cleanup settles"));
        log(QStringLiteral("Tunnel cleanup remains pending; connection controls stay disabled"));
    } else if (m_display.isNewest(work)) {
        const QString error = QStringLiteral("Tunnel disconnect did not complete");
        log(QStringLiteral("disconnect threw: ") + error);
        m_around.breadcrumbs.error(QStringLiteral("disconnect_failed:StateError"));
        ConnectionDisplay::Failure failure = failureOf(error);
        failure.traceId =
            m_around.report(std::make_exception_ptr(StateError(error)), QStringLiteral("disconnect"));
        m_display.showFailure(std::move(failure));
    }
    // Newer work may have begun while the tunnel came down, and its controls are not to be freed
    // from here.
    if (m_display.isNewest(work))
        m_display.endWork();
}

Task<> ConnectionController::connectNode(ServerNode node, ConnectOrigin origin) {
    // A wish of the user goes ahead even while another attempt is at work, and overtakes it. One
    // of the client gives way to a clean-up and to a busy display.
    if (origin == ConnectOrigin::user)
        m_around.autoConnect.cancelTicket();
    else if (m_around.core.state().isCleanupPending || shown().isBusy)
        co_return;
    if (shown().status == ShellConnectionState::connected)
        log(QStringLiteral("connectNode(%1) requested while connected; in-place swap will be attempted by "
                           "OrmicCoreService")
                .arg(node.name()));
    // begin() comes before the first wait, so that the new wish and the new work count from here
    // on. The node is moved away, which is why the log line above reads its name first.
    const AttemptPtr attempt = begin(std::move(node), origin);
    showConnecting(*attempt->node);
    if (m_around.core.state().isCleanupPending && !co_await joinCleanup(attempt))
        co_return;
    // The service is asked again just where no connection stands. A switch from a working node
    // goes on at once, and settleFailure() sees to a refusal if it fails.
    if (m_around.refusedAccess() && !m_around.tunnel.isConnected() && !co_await regainAccess(attempt))
        co_return;
    co_await connect(attempt);
}

Task<> ConnectionController::restartToApplyProxyPorts() {
    return restartFor(
        {u"正在重启连接以应用本地代理端口...", u"Restarting connection to apply proxy ports..."});
}

Task<> ConnectionController::restartToApplySettings() {
    return restartFor({u"正在重启连接以应用设置...", u"Restarting connection to apply settings..."});
}

Task<> ConnectionController::restartFor(UiText notice) {
    // Nothing happens where there is no connection to restart, or where the core follows the
    // settings already. The restart has the origin of the client, so it also gives way to whatever
    // else is at work.
    const std::optional<ServerNode> node = m_around.nodes.shown().selected;
    if (shown().isBusy || shown().status != ShellConnectionState::connected || !node ||
        m_around.core.followsSettings())
        co_return;
    m_display.notify(Notice::info, notice);
    co_await connectNode(*node, ConnectOrigin::client);
}

Task<> ConnectionController::changeTunnelMode(TunnelMode mode) {
    if (mode == m_around.settings.current().tunnelMode)
        co_return;
    co_await m_around.settings.setTunnelMode(mode); // holds also when the disk refuses it
    // The route mode is brought up to date before it is compared below. Without a connection
    // nothing more happens, and the next attempt reads the new mode from the settings.
    m_around.routeMode.refresh();
    const std::optional<ServerNode> node = m_around.nodes.shown().selected;
    // He may be back at what the connection has, after a TUN that was refused.
    const bool isOther = !m_around.core.followsSettings() ||
                         m_around.routeMode.current() != m_around.core.state().effectiveRouteMode;
    if (node && isOther && shown().status == ShellConnectionState::connected)
        co_await connectNode(*node);
}

// --- An attempt ---

ConnectionController::AttemptPtr ConnectionController::begin(std::optional<ServerNode> node,
                                                             ConnectOrigin origin) {
    const QString reason = origin == ConnectOrigin::user ? QStringLiteral("explicit_connect")
                                                         : QStringLiteral("automatic_connect");
    // The arguments fill the fields of Attempt in the order of their declaration. routeMode and
    // wasUpToDate keep their defaults until runTunnel() sets them, so a field added among the
    // first five has to be added here too.
    return std::make_shared<Attempt>(*this, m_around.wishes.add(origin), m_display.beginWork(), node,
                                     m_around.sessions.start(m_around.settings.current().tunnelMode,
                                                             m_around.routeMode.current(), node, reason));
}

bool ConnectionController::isCurrent(const Attempt& attempt) const {
    return m_display.isNewest(attempt.work);
}

// More than a question: when the newest attempt is no longer wanted, the display goes to
// disconnected, so callers can simply return. An overtaken attempt leaves the display to its
// successor.
bool ConnectionController::isWanted(const AttemptPtr& attempt) {
    if (attempt->wish.isWanted())
        return true;
    if (isCurrent(*attempt)) // he has disconnected elsewhere
        m_display.show(ShellConnectionState::disconnected, &AppLocalizations::statusDisconnected);
    return false;
}

QString ConnectionController::refuse(const AttemptPtr& attempt, const std::exception_ptr& failure,
                                     Refusal refusal) {
    // The report comes first because the session, the notice and the display all carry its trace
    // identifier. Report and session are seen to even for an overtaken attempt; just the newest
    // one goes on to tell the user.
    const QString traceId = m_around.report(failure, QString::fromLatin1(refusal.scenario));
    m_around.sessions.failSession(attempt->session,
                                  {.reason = QString::fromLatin1(refusal.outcome), .traceId = traceId});
    if (!isCurrent(*attempt))
        return traceId;
    // The line below the status goes on telling of a connection that still stands.
    const bool staysConnected = m_around.tunnel.isConnected();
    // While a connection stands there is a notice in any case, as an error unless another kind was
    // asked for. Without a connection there is one if the refusal names its kind.
    if (refusal.notice || staysConnected)
        m_display.notify(refusal.notice.value_or(Notice::error),
                         withTraceIdLine(refusal.shown.message, traceId));
    if (!staysConnected) // he may have asked for it in the tray
        m_display
            .tellWhenHidden(&AppLocalizations::connectionFailed, refusal.shown.message,
                            QStringLiteral("connect-failure"))
            .detach();
    refusal.shown.traceId = traceId;
    // Comes last because it moves away what the calls above still read.
    m_display.showFailure(std::move(refusal.shown));
    return traceId;
}

void ConnectionController::refuse(const AttemptPtr& attempt, const std::exception_ptr& failure,
                                  const char* scenario, const char* outcome) {
    // One text serves the note, the diagnosis and the message, so the three cannot differ.
    const QString text = recognisableText(failure);
    m_display.noteFailure(text, attempt->node);
    refuse(attempt, failure,
           {.scenario = scenario, .outcome = outcome, .shown = failureOf(text), .notice = std::nullopt});
}

void ConnectionController::refuseAccess(const AttemptPtr& attempt, SubscriptionAccessReason reason) {
    // There are two outcomes: whatever is not an expiry is told as a used-up allowance. The trace
    // identifier is kept in m_refusal, by which reviewRefusal() finds this message again.
    const bool isExpired = reason == SubscriptionAccessReason::expired;
    m_refusal = refuse(attempt, stateError(isExpired ? "subscription_expired" : "traffic_quota_exhausted"),
                       {.scenario = "connect-entitlement",
                        .outcome = isExpired ? "subscription_expired" : "quota_exhausted",
                        .shown = {.message = isExpired ? &AppLocalizations::subscriptionExpiredRenew
                                                       : &AppLocalizations::trafficAllowanceUsedUp},
                        .notice = Notice::warning});
}

void ConnectionController::refusePaused(const AttemptPtr& attempt, const ServicePause& pause) {
    // Shown as disconnected and remembered in m_refusal, so that reviewRefusal() can take the
    // message away when the pause ends.
    m_refusal = refuse(
        attempt, stateError("connection refused by kill switch"),
        {.scenario = "connect-kill-switch",
         .outcome = "kill_switch_refused",
         .shown = {.status = ShellConnectionState::disconnected, .message = killSwitchRefusalText(pause)}});
    log(QStringLiteral("connect refused — kill switch engaged"));
}

void ConnectionController::reviewRefusal() {
    // Compares trace identifiers, so a later failure of another cause stays on display. The
    // message goes when neither the access nor a pause stands in the way any more; with one of two
    // obstacles left it stays.
    const bool isShown = !m_refusal.isEmpty() && shown().failureTraceId == m_refusal;
    if (isShown && !m_around.refusedAccess() && !m_around.servicePause())
        m_display.forgetFailure();
}

void ConnectionController::refuseUntilCleanedUp(const AttemptPtr& attempt, const char* scenario) {
    // Names what holds up the clean-up if that is known, and otherwise says in general that the
    // last session is still ending.
    const QString error = cleanupObstacle(m_around.core.state())
                              .value_or(QStringLiteral("Previous tunnel session is still shutting down"));
    refuse(attempt, std::make_exception_ptr(StateError(error)),
           {.scenario = scenario, .outcome = "cleanup_pending", .shown = failureOf(error)});
}

Task<> ConnectionController::connectToSelected() {
    // Done before begin(), so that the attempt and its session start with a node of the present
    // list.
    refreshSelected(m_around.nodes);
    const AttemptPtr attempt = begin(m_around.nodes.shown().selected, ConnectOrigin::user);
    m_display.show(ShellConnectionState::connecting, &AppLocalizations::connectingDots);
    if (m_around.refusedAccess() && !co_await regainAccess(attempt))
        co_return;
    // Without a selection the list has to be fetched first. findNode() either sets the node or has
    // dealt with the end itself, so the test below is enough.
    if (!attempt->node)
        co_await findNode(attempt);
    if (attempt->node)
        co_await connect(attempt);
}

// The user may have put his plan right since the service refused him. Only an answer of the service refuses
// him again: where it cannot be reached, he gets online by the nodes that are known.
Task<bool> ConnectionController::regainAccess(AttemptPtr attempt) {
    // Without a view, or without an answer within the five seconds, this is false, and what was
    // known before does not refuse him by itself.
    const bool isAnswered =
        m_display.view &&
        co_await waitAtMost(m_around.clock, m_display.view->refreshAccess(), longestQuestion);
    if (!isCurrent(*attempt))
        co_return false;
    // Another refusal cancels the wish too, but he has to know why.
    const std::optional<SubscriptionAccessReason> refusal = m_around.refusedAccess();
    // Known as expired and confirmed by an answer: refused. Expired, no answer, but still wanted:
    // he goes on with the nodes at hand. Expired and the wish cancelled meanwhile: refused with
    // the reason, where isWanted() below would just show disconnected.
    if (refusal && (isAnswered || !attempt->wish.isWanted())) {
        refuseAccess(attempt, *refusal);
        co_return false;
    }
    if (!isWanted(attempt))
        co_return false;
    // The refresh may have changed the selection, so the node he asked for is selected again
    // first. refreshSelected() then swaps it for its namesake in the present list, and the attempt
    // takes over the result.
    if (attempt->node)
        m_around.nodes.select(attempt->node); // the list may have gone, or another one still be in use
    refreshSelected(m_around.nodes);          // it may have new credentials
    attempt->node = m_around.nodes.shown().selected;
    if (attempt->node)
        m_around.sessions.attachNode(attempt->session, *attempt->node);
    co_return true;
}

Task<> ConnectionController::findNode(AttemptPtr attempt) {
    std::exception_ptr failure;
    std::optional<QList<ServerNode>> nodes;
    std::optional<SubscriptionAccessReason> refusedAccess;
    try {
        const Task<QList<ServerNode>> fetch = fetchForConnect(m_around.fetchNodes, attempt->wish);
        // The fetch may fail after the wait has ended, when nobody looks at its result any more.
        fetch.ignoreFailure();
        nodes = co_await waitAtMost(m_around.clock, fetch, 15s);
        // No list within 15 seconds is treated like any other failure of the fetch.
        if (!nodes)
            failure = stateError("subscription_fetch_timeout");
    } catch (const SubscriptionUnavailable& error) {
        // Kept for later: the wish has to be checked before the user is told anything.
        refusedAccess = error.reason;
    } catch (const RequestScopeChanged&) {
        // Nothing is told, as the answer no longer concerns this user or service. The destructor
        // of the attempt closes the session.
        co_return; // of another account or airport
    } catch (const SessionGenerationChanged&) {
        co_return;
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    // Comes before every message below, so that someone who has cancelled does not read of a
    // failure.
    if (!isWanted(attempt))
        co_return;
    if (refusedAccess) {
        refuseAccess(attempt, *refusedAccess);
    } else if (failure) {
        log(QStringLiteral("toggleConnection threw: ") + redactSensitiveText(failure));
        // Where the service explains its refusal in words, these are shown as they are. Without
        // such a message the error goes through the usual diagnosis.
        const auto* refusal = errorAs<EncryptedHttpException>(failure);
        if (refusal && refusal->isBusinessError && !refusal->message().isEmpty())
            refuse(attempt, failure,
                   {.scenario = "connect-orchestration",
                    .outcome = "connect_orchestration_failed",
                    .shown = {.message = refusal->message()}, // which tells the user what to do
                    .notice = std::nullopt});
        else
            refuse(attempt, failure, "connect-orchestration", "connect_orchestration_failed");
    } else if (nodes->isEmpty()) {
        // An empty list is no failure of the fetch. Where the access is known to have expired,
        // that is given as the cause instead of a lack of servers.
        refuse(attempt, stateError("subscription_contains_no_nodes"),
               {.scenario = "connect-node-discovery",
                .outcome = "no_nodes",
                .shown = {.message = m_around.refusedAccess() == SubscriptionAccessReason::expired
                                         ? &AppLocalizations::subscriptionExpiredRenew
                                         : &AppLocalizations::noServersAvailable},
                .notice = Notice::warning});
    } else {
        // The selection is dereferenced two lines below, so show() has to select a node from a
        // list that is not empty.
        m_around.nodes.show(std::move(*nodes), m_around.settings.current().lastUsedNode);
        attempt->node = m_around.nodes.shown().selected;
        m_around.sessions.attachNode(attempt->session, *attempt->node);
    }
}

Task<bool> ConnectionController::joinCleanup(AttemptPtr attempt) {
    const bool isDone =
        co_await m_around.core.awaitCleanupConfirmed(m_around.settings.current().settleTime());
    // Asked before the failure is told: a wait that the user has cut short is not reported as a
    // clean-up that hangs.
    if (!isWanted(attempt))
        co_return false;
    if (!isDone)
        refuseUntilCleanedUp(attempt, "connect-cleanup-pending");
    co_return isDone;
}

// None where the service lets him connect.
std::optional<ServicePause> ConnectionController::pauseAt(const ServerNode& node) const {
    std::optional<ServicePause> pause = m_around.servicePause();
    // A pause with an endpoint holds for that node alone and is dropped for others; one without an
    // endpoint holds for each node.
    if (pause && !pause->onlyNode.isEmpty() && pause->onlyNode != listedEndpointOf(node))
        pause.reset();
    return pause;
}

bool ConnectionController::isAllowed(const AttemptPtr& attempt) {
    // Asked again although joinCleanup() may have waited for it, because a clean-up can have begun
    // during the waits since. There is no co_await in this method, so its three answers belong to
    // the same moment.
    if (m_around.core.state().isCleanupPending) {
        refuseUntilCleanedUp(attempt, "connect-cleanup-race");
        return false;
    }
    if (const std::optional<ServicePause> pause = pauseAt(*attempt->node)) {
        refusePaused(attempt, *pause);
        return false;
    }
    if (m_around.tunPreflight.readiness() == WindowsTunPreflightStatus::arm64Unsupported) {
        refuse(attempt, stateError("Windows ARM64 TUN mode is unavailable"),
               {.scenario = "windows-arm64-tun",
                .outcome = "platform_unsupported",
                .shown = {.message = {u"TUN 模式在 Windows ARM64 设备上不受支持，请改用系统代理模式",
                                      u"TUN mode is not supported on Windows ARM64 devices — please use "
                                      u"System Proxy mode instead"}}});
        return false;
    }
    return true;
}

Task<> ConnectionController::connect(AttemptPtr attempt) {
    // A known pause is looked up afresh, for five seconds at most.
    if (pauseAt(*attempt->node)) { // the service may let him go on by now
        co_await LimitedAwaiter(m_around.clock, m_around.fetchPolicies(), longestQuestion);
        // If the pause still holds, even an attempt that is no longer wanted goes on to
        // isAllowed(), which tells the user why he was refused. If the pause is gone, a cancelled
        // attempt ends here.
        if (!isCurrent(*attempt) || (!pauseAt(*attempt->node) && !isWanted(attempt)))
            co_return;
    }
    if (!isAllowed(attempt))
        co_return;
    const ServerNode node = *attempt->node;
    showConnecting(node);
    m_around.breadcrumbs.state(QStringLiteral("connect_start platform=Windows route=%1 protocol=%2")
                                   .arg(name(m_around.routeMode.current()), node.type()));
    const Task<std::optional<ConnectOutcome>> running = runTunnel(attempt);
    // Takes the failure as a value, so that it can be sorted by type below. Without one, the same
    // task is awaited again for its outcome.
    const std::exception_ptr failure = co_await running.failure();
    if (errorAs<WindowsTunRequiresAdminException>(failure)) {
        const QString traceId =
            refuse(attempt, failure,
                   {.scenario = "windows-tun-admin",
                    .outcome = "windows_admin_required",
                    .shown = {.message = {u"TUN 模式需要管理员权限", u"TUN mode requires administrator"}},
                    .notice = std::nullopt});
        // An overtaken attempt must not ask for administrator rights, as refuse() has not shown
        // its message either.
        if (isCurrent(*attempt))
            offerElevation(node, traceId).detach();
    } else if (failure) {
        log(QStringLiteral("connect threw: ") + redactSensitiveText(failure));
        m_around.breadcrumbs.error(QStringLiteral("connect_failed:") + errorTypeName(failure));
        refuse(attempt, failure, "connect", "exception");
    } else if (const std::optional<ConnectOutcome> outcome = co_await running; !outcome) {
        // An outcome of none means that runTunnel() reached its time limit; its other ends give an
        // outcome or throw.
        m_around.breadcrumbs.error(QStringLiteral("connect_timeout:60s"));
        refuse(attempt,
               std::make_exception_ptr(TimeoutError(QStringLiteral("Connection timed out after 60 seconds"))),
               "connect-timeout", "timeout");
    } else if (isCurrent(*attempt)) {
        // The user may have chosen other settings meanwhile, also for the former node where this one fails.
        const bool hasNewSettings =
            !m_around.core.followsSettings() && (outcome->succeeded || attempt->wasUpToDate);
        // Settings changed while the tunnel came up call for another connect. After a failed
        // switch they count if the former connection followed them at the start; without that
        // condition a former connection that was outdated already would be restarted after each
        // failed restart, without end. A changed route mode counts in both cases.
        const bool isOutdated = attempt->wish.isWanted() && m_around.tunnel.isConnected() &&
                                (hasNewSettings || m_around.routeMode.current() != attempt->routeMode);
        settle(attempt, *outcome);
        if (isOutdated) {
            m_around.routeMode.refresh();
            // After a failed switch this is the former node, which still carries the connection,
            // and not the one that was refused.
            co_await connectNode(m_around.tunnel.lastConnectedNode().value_or(node));
        }
    }
}

// The client has got back a lost connection, or has connected at its start, by the settings of that moment.
Task<> ConnectionController::reviewAdopted() {
    m_around.routeMode.refresh();
    co_await afterOthers();
    co_await m_around.routeMode.probe();
    const std::optional<ServerNode> node = m_around.tunnel.lastConnectedNode();
    const ConnectionState& core = m_around.core.state();
    // The methods above have waited, and the user may have begun something meanwhile, so the state
    // is looked at after them and not before.
    if (shown().isBusy || shown().status != ShellConnectionState::connected || !node)
        co_return;
    tellOfNotice();
    // A difference leads to a new connect, whose settle() tells of a missing TUN itself. So the
    // message is given here just where the connection stays as it is.
    if (!m_around.core.followsSettings() || core.routeMode != m_around.routeMode.current())
        co_await connectNode(*node, ConnectOrigin::client);
    else if (core.standsInForTun)
        tellOfMissingTun();
}

void ConnectionController::tellOfNotice() {
    if (const std::optional<QString> notice = m_around.tunnel.takeNotice())
        m_display.notify(Notice::warning, successNotice(*notice));
}

void ConnectionController::tellOfMissingTun() {
    // Both the notice and the message for a hidden window name the port that the core has now, for
    // apps that have to be set up by hand.
    const int port = m_around.core.state().httpPort;
    const UiText text{
        QStringLiteral(
            "TUN 无法启动，已改用系统代理连接；不遵循系统代理的应用可能需要手动设置代理 127.0.0.1:%1。")
            .arg(port),
        QStringLiteral("TUN could not start. Connected through System Proxy instead; apps that ignore the "
                       "system proxy may need 127.0.0.1:%1 configured manually.")
            .arg(port)};
    m_display.notify(Notice::warning, text);
    m_display.tellWhenHidden(QStringLiteral("TUN"), text, QStringLiteral("tun-replaced")).detach();
}

// None when a fresh connect takes more than a minute; it goes on all the same.
Task<std::optional<ConnectOutcome>> ConnectionController::runTunnel(AttemptPtr attempt) {
    const ServerNode node = *attempt->node;
    // The installation of the driver has a time limit of its own.
    if (m_around.tunPreflight.readiness() == WindowsTunPreflightStatus::wintunDriverMissing)
        m_display.show(ShellConnectionState::connecting,
                       {u"正在安装网络驱动，请稍候…", u"Installing network driver, please wait…"});
    // Noted before the first wait, for connect() to compare with later. If this attempt asks for
    // rule and the user picks global while the tunnel comes up, the two differ at the end and
    // connect() starts again.
    attempt->routeMode = m_around.routeMode.current();
    attempt->wasUpToDate = m_around.core.followsSettings();
    // A wish that ended during the preparation is no error. It gives a superseded outcome, which
    // settleFailure() shows as disconnected or as the former node kept.
    if (!co_await m_around.tunnel.prepare(attempt->wish))
        co_return ConnectOutcome{.isSuperseded = true};
    // Puts the usual line back where the one about the driver was shown.
    showConnecting(node);
    const bool isUnlimited = m_around.tunnel.isUnlimited(node, attempt->routeMode);
    const Task<ConnectOutcome> connecting = m_around.tunnel.connect({.node = node,
                                                                     .sessionId = attempt->session->id,
                                                                     .routeMode = attempt->routeMode,
                                                                     .wish = attempt->wish});
    // After the time limit nobody awaits this task, and it may still fail then.
    connecting.ignoreFailure();
    // The limit counts from here, so preparing and installing the driver do not use up the 60
    // seconds.
    if (!isUnlimited && !co_await LimitedAwaiter(m_around.clock, connecting, 60s))
        co_return std::nullopt;
    co_return co_await connecting;
}

void ConnectionController::settle(const AttemptPtr& attempt, const ConnectOutcome& outcome) {
    const ConnectionState& core = m_around.core.state();
    // A tunnel whose clean-up is pending does not count as connected. After a failed switch this
    // value tells that the former node is still in use, which settleFailure() takes as isRetained.
    const bool isConnected = m_around.tunnel.isConnected() && !core.isCleanupPending;
    const auto word = [](bool value) { return value ? QStringLiteral("true") : QStringLiteral("false"); };
    m_around.breadcrumbs.state(QStringLiteral("connect_result target=%1 retained=%2 connected=%3 cleanup=%4")
                                   .arg(word(outcome.succeeded), word(outcome.isFinal), word(isConnected),
                                        word(core.isCleanupPending)));
    // A success without a tunnel is handled as a failure too: the connection was made but is gone
    // again.
    if (!outcome.succeeded || !isConnected) {
        settleFailure(attempt, outcome, isConnected);
        return;
    }
    // Has to come before showConnected(), which puts the new node on display.
    m_display.recordConnectionHistory(); // of the node before
    m_around.sessions.promote(attempt->session,
                              {.reason = QStringLiteral("connected"), .switched = outcome.switched},
                              QStringLiteral("replaced_by_new_session"));
    m_around.nodes.select(attempt->node);
    m_display.showConnected(connectedText(*attempt->node), attempt->node);
    tellOfNotice();
    if (core.standsInForTun)
        tellOfMissingTun();
    // Nobody waits for the answer, so a slow service does not hold up the end of the attempt.
    m_around.fetchPolicies().detach();
}

void ConnectionController::settleFailure(const AttemptPtr& attempt, const ConnectOutcome& outcome,
                                         bool isRetained) {
    const ConnectionState& core = m_around.core.state();
    // The service may have stopped its clients while this one connected.
    if (core.isPausedByService) {
        // The core can know of the pause before its details are there. An empty pause then gives
        // the general sentence.
        refusePaused(attempt, m_around.servicePause().value_or(ServicePause()));
        return;
    }
    // The order of these tests decides which cause the user reads: first the pause, then the
    // access, then his own disconnect, and last the error of the core. While the former node still
    // works, a refused access is passed over here.
    if (const auto access = m_around.refusedAccess(); access && !isRetained) {
        refuseAccess(attempt, *access);
        return;
    }
    // The user has disconnected elsewhere, maybe in the very moment when it worked.
    if ((outcome.isSuperseded || outcome.succeeded) && !isRetained) {
        // Neither a failure nor a notice is shown, as this end was wished for. The session is left
        // to the destructor of the attempt.
        m_display.show(ShellConnectionState::disconnected, &AppLocalizations::statusDisconnected);
        return;
    }
    const QString error = core.lastErrorMessage.value_or(QString()).trimmed();
    ConnectionDisplay::Failure shown = failureOf(error);
    // The core has left no error, so the diagnosis of an empty text would explain nothing. The
    // outcome tells whether a newer request took over or the new node failed its check.
    if (isRetained && error.isEmpty()) {
        const bool isSuperseded =
            outcome.isSuperseded ||
            (outcome.switched && outcome.switched->status == EgressSwitchStatus::superseded);
        shown = {.message =
                     isSuperseded
                         ? UiText(u"该切换已被更新的请求取代，原节点保持连接。",
                                  u"This switch was superseded; the previous node remains connected.")
                         : UiText(u"新节点预检失败，原节点保持连接。",
                                  u"The new node failed preflight; the previous node remains connected.")};
    }
    if (!error.isEmpty())
        log(QStringLiteral("connect failed: ") + redactSensitiveText(error));
    m_display.noteFailure(error, attempt->node);
    // Has to be read before shown is moved into the refusal below.
    const QString reported = error.isEmpty() ? shown.message.in(nullptr) : error;
    refuse(attempt, std::make_exception_ptr(StateError(reported)),
           {.scenario = isRetained ? "node-switch" : "connect",
            .outcome = isRetained              ? "previous_session_retained"
                       : core.isCleanupPending ? "cleanup_pending"
                                               : "connect_failed",
            .shown = std::move(shown),
            .notice = isRetained ? Notice::warning : Notice::error});
    // refuse() has just put the failure on display. With the former node still in use, selection
    // and status go back to it, so this has to come after.
    if (const std::optional<ServerNode>& node = m_around.tunnel.lastConnectedNode(); isRetained && node) {
        m_around.nodes.select(node);
        m_display.showConnected(connectedText(*node), node);
    }
}

UiText ConnectionController::connectedText(const ServerNode& node) {
    const bool isGlobal = m_around.core.state().effectiveRouteMode == RouteMode::global;
    // Name and mode are copied now, so the line keeps to this connection when the core changes
    // later; just the language is chosen when it is shown. For "Tokyo 1" by rules it ends in
    // "Tokyo 1 (Rule)".
    return [node = node.name(), isGlobal](const AppLocalizations& strings) {
        return QStringLiteral("%1 %2 (%3)")
            .arg(strings.statusConnected(), node,
                 isGlobal ? QStringLiteral("Global") : QStringLiteral("Rule"));
    };
}

void ConnectionController::showConnecting(const ServerNode& node) {
    m_display.show(ShellConnectionState::connecting, [node = node.name()](const AppLocalizations& strings) {
        // Both places are filled in one call, so a "%2" inside the first text is not taken for a
        // place to fill.
        return QStringLiteral("%1 %2...").arg(strings.connectingDots(), node);
    });
}

} // namespace vossik
