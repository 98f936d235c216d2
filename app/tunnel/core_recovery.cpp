#include "tunnel/core_recovery.h"

#include "foundation/redaction.h"

namespace vossik {

namespace {

using std::chrono::seconds;

constexpr int fastRetries = 3;
constexpr seconds slowRetry(15);

} // namespace

CoreRecovery::CoreRecovery(Services services)
    : m_services(std::move(services)) {}

void CoreRecovery::recoverCore(QString trigger, std::optional<QString> error) {
    recordUnexpectedStop(trigger, error);
    start(std::move(trigger), std::move(error), std::nullopt);
}

void CoreRecovery::beginForSilentNode(QString error, ProbeOutcome probe) {
    m_reason = error;
    start(QStringLiteral("liveness_probe_failed"), std::move(error), std::move(probe));
}

void CoreRecovery::goToOtherEntry() {
    if (!m_isActive)
        run(presentConnection(), QStringLiteral("entry_pool_failback"), false).detach();
}

Task<> CoreRecovery::leaveSilentEntry(ProbeOutcome probe, std::function<bool()> isCurrent) {
    const ServerNode node = *m_services.control.state().activeNode;
    if (!co_await m_services.around.nodeRoutes.isEntryPoolMapped(node) || !isCurrent())
        co_return;
    blame(QStringLiteral("liveness_probe_failed"), std::nullopt, probe);
    if (co_await goesElsewhere(node) && isCurrent())
        goToOtherEntry();
}

Task<bool> CoreRecovery::goesElsewhere(ServerNode node) {
    const ServerNode next = co_await m_services.around.nodeRoutes.rewriteForConnect(node);
    const QString address = QStringLiteral("%1:%2").arg(next.server()).arg(next.port());
    QSet<QString>& tried = m_services.control.triedAddresses;
    const bool isNew = !tried.contains(address);
    tried.insert(address);
    co_return isNew;
}

void CoreRecovery::start(QString trigger, std::optional<QString> error, std::optional<ProbeOutcome> probe) {
    if (m_isActive) {
        log(QStringLiteral("Crash recovery already in progress, skipping"));
        return;
    }
    blame(trigger, error, probe);
    run(presentConnection(), std::move(trigger), true).detach();
}

void CoreRecovery::blame(const QString& trigger, const std::optional<QString>& error,
                         const std::optional<ProbeOutcome>& probe) {
    const ConnectionState& state = m_services.control.state();
    m_services.around.reports.connectFailure({.kind = trigger,
                                              .error = error,
                                              .traceId = {},
                                              .duration = {},
                                              .tunnelMode = storedText(state.activeTunnelMode),
                                              .coreVersion = m_services.coreVersion(),
                                              .node = *state.activeNode,
                                              .effectiveNode = state.effectiveNode,
                                              .probe = probe});
}

CoreRecovery::Wanted CoreRecovery::presentConnection() const {
    const ConnectionState& state = m_services.control.state();
    return {.request = {.node = *state.activeNode,
                        .connectionSessionId = state.connectionSessionId,
                        .wish = m_services.around.wishes.add(ConnectOrigin::recovery),
                        .routeMode = state.routeMode,
                        .forceRestart = true},
            .lostMode = state.activeTunnelMode};
}

void CoreRecovery::connectionMade() {
    m_isStopRecorded = false;
    m_lostMode.reset(); // there is nothing to hold any more
    m_listed = m_services.around.newestOf(*m_services.control.state().activeNode);
}

// Where the list has not changed, the node keeps the address that was found for it.
ServerNode CoreRecovery::newestOf(ServerNode node) {
    const ServerNode listed = m_services.around.newestOf(m_listed.value_or(node));
    return std::exchange(m_listed, listed) == listed ? node : listed;
}

void CoreRecovery::recordUnexpectedStop(const QString& trigger, const std::optional<QString>& error) {
    if (std::exchange(m_isStopRecorded, true))
        return;
    const ConnectionState& state = m_services.control.state();
    std::optional<QString> message = error ? error : m_services.core.lastError();
    if (!message)
        message = state.lastErrorMessage;
    Json facts = {{"trigger", trigger}};
    facts.update(connectionFacts(state, m_services.core));
    facts["recovery_attempt_before"] = m_services.control.reconnectAttempts;
    m_services.around.breadcrumbs.state(QStringLiteral("core_unexpected_stop:") + trigger);
    const QString reason =
        redactSensitiveText(message.value_or(QStringLiteral("Core stopped without a reported error")));
    m_reason = error ? QStringLiteral("TUN data plane failed: ") + reason : reason;
    m_services.around.reports.unexpectedStop(reason, std::move(facts));
}

Task<> CoreRecovery::run(Wanted wanted, QString trigger, bool isLost) {
    ConnectionControl& control = m_services.control;
    m_isActive = true;
    control.set(&ConnectionState::autoReconnectPending, true);
    bool isConnected = !isLost && co_await retry(wanted, seconds(0));
    while (!isConnected && wanted.request.wish.isWanted()) {
        m_lostMode = wanted.lostMode;
        holdTraffic(); // from the first moment: each retry would open the direct way
        // Only an attempt that could succeed brings the end nearer.
        const bool hasNetwork = co_await awaitNetwork(wanted);
        wanted.request.node = newestOf(wanted.request.node);
        if (co_await goesElsewhere(wanted.request.node))
            control.reconnectAttempts = 0; // each address has tries of its own
        if (!wanted.request.wish.isWanted())
            break;
        if (hasNetwork || control.reconnectAttempts == 0)
            ++control.reconnectAttempts;
        const int attempt = control.reconnectAttempts;
        m_services.around.breadcrumbs.state(QStringLiteral("core_recovery_started:") + trigger);
        log(QStringLiteral("Core crashed, recovery attempt %1/3").arg(attempt));
        if (attempt <= fastRetries) {
            const seconds delay(1 << attempt);
            log(QStringLiteral("Retrying in %1s (exponential backoff)...").arg(delay.count()));
            isConnected = co_await retry(wanted, delay);
        } else if (hasKillSwitch()) {
            control.reconnectAttempts = 0;
            isConnected = co_await retry(wanted, slowRetry);
        } else {
            log(QStringLiteral("Max recovery attempts reached, giving up"));
            co_await giveUp(wanted);
            if (!hasKillSwitch())
                break;
            control.reconnectAttempts = 0; // he has switched it on meanwhile
        }
    }
    if (isConnected)
        log(QStringLiteral("Recovery connect completed (local checks only)"));
    control.set(&ConnectionState::autoReconnectPending, false);
    m_lostMode.reset();
    m_isActive = false;
}

void CoreRecovery::holdTraffic() {
    if (!m_lostMode || !hasKillSwitch() || !m_services.control.state().autoReconnectPending)
        return;
    m_services.hold
        .begin(*m_lostMode,
               QStringLiteral("kill-switch ON → FAIL-CLOSED: holding traffic blocked (no teardown, no "
                              "direct-route restore); slow-retry until the tunnel recovers or the user "
                              "disconnects"))
        .detach();
}

// The system may be wrong about it, so one attempt a minute goes without.
Task<bool> CoreRecovery::awaitNetwork(Wanted wanted) {
    for (int waited = 0; waited < 60 && wanted.request.wish.isWanted(); ++waited) {
        m_services.hold.guardPorts();
        if (m_services.around.isOnline())
            co_return true;
        co_await m_services.around.clock.sleep(seconds(1));
    }
    co_return false;
}

Task<bool> CoreRecovery::retry(Wanted wanted, seconds delay) {
    for (seconds left = delay; left > seconds(0) && wanted.request.wish.isWanted(); --left) {
        m_services.hold.guardPorts(); // the core may have died only now
        co_await m_services.around.clock.sleep(seconds(1));
    }
    if (!wanted.request.wish.isWanted() || !co_await joinCleanup() || !wanted.request.wish.isWanted())
        co_return false;
    const ConnectResult result = co_await m_services.connect(wanted.request);
    if (!result.targetActivated)
        log(delay == slowRetry ? QStringLiteral("fail-closed slow-retry connect returned false")
                               : QStringLiteral("Recovery connect failed"));
    // One that is refused before it ends the connection leaves that standing, and watched.
    const ConnectionState& state = m_services.control.state();
    co_return result.targetActivated || (!result.isOvertaken && state.isRunning && !state.isCleanupPending);
}

// A core that never stops does not come back either.
Task<bool> CoreRecovery::joinCleanup() {
    return m_services.cleanup.join(m_services.around.settings.current().settleTime());
}

Task<> CoreRecovery::giveUp(Wanted wanted) {
    const Lock::Guard guard = co_await m_services.control.lock.acquire();
    if (!wanted.request.wish.isWanted() || hasKillSwitch()) // switched on while this waited
        co_return;
    m_services.control.releaseHold(QStringLiteral("recovery ended"), m_services.around.log);
    if (!co_await m_services.cleanup.disconnect(QStringLiteral("the recovery")))
        co_await joinCleanup();
    // The core may have died again after each good start.
    if (!m_services.control.state().lastErrorMessage)
        m_services.control.set(&ConnectionState::lastErrorMessage, m_reason);
}

} // namespace vossik
