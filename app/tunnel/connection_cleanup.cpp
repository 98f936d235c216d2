/*
 * Ends a connection by stopping the core and restoring the system proxy side by side, and takes it
 * as ended only when both are confirmed. startCleanup() runs cleanUp(), which calls stop() and
 * then goes either to finish() or to retryLater(), whose timer leads back to startCleanup().
 * isCleanupPending is set when a run begins and stays set until finish() clears it; the timer and
 * join() go by it. Both the clean-up and the proxy restore are single flights, so callers that
 * overlap share one run.
 */
#include "tunnel/connection_cleanup.h"

#include "foundation/redaction.h"
#include "tunnel/process_memory.h"

#include <array>

namespace vossik {

namespace {

// One entry for each timed retry in a row; the failure after the last one is reported instead.
constexpr std::array retryDelays = {std::chrono::seconds(2), std::chrono::seconds(5),
                                    std::chrono::seconds(10)};
// A clean-up that takes longer may never end.
constexpr std::chrono::seconds patience(15);

QString unfinishedText() {
    return QStringLiteral(
        "Tunnel cleanup did not finish safely. Retry cleanup before creating another connection.");
}

} // namespace

ConnectionCleanup::ConnectionCleanup(Services services)
    : m_services(std::move(services)) {}

Task<StopOutcome> ConnectionCleanup::startCleanup() {
    const ConnectionControl& control = m_services.control;
    // One that began while traffic was held has left the system's settings alone, and others may have set
    // them beside it. Who wants his own back does not wait for a core that may never stop.
    const auto isDue = [&control] { return !control.state().isHoldingTraffic && control.proxyPort; };
    // The running clean-up may have passed over the proxy because traffic was held when it began.
    // If this restore fails, proxyPort still shows the proxy as ours and the loop below runs
    // another clean-up.
    if (m_cleanup.running() && isDue())
        restoreNetworking().ignoreFailure();
    else if (m_cleanup.running() && m_isSilent)
        tellOfSilence(); // a connect may have told something else since
    const auto run = [this] { return m_cleanup.run([this] { return cleanUp(); }); };
    StopOutcome outcome = co_await run();
    // A run that began during a hold reports networking as stopped without having touched the
    // proxy, so it can still be due for restoring. A run whose restore failed ends the loop, as
    // its retry timer takes over.
    while (outcome.isNetworkingStopped && isDue())
        outcome = co_await run();
    co_return outcome;
}

Task<bool> ConnectionCleanup::disconnect(QString cause) {
    log(QStringLiteral("disconnect() requested by ") + cause);
    const Task<StopOutcome> cleanup = startCleanup();
    cleanup.ignoreFailure(); // it retries by itself
    std::exception_ptr failure;
    try {
        if (const auto outcome = co_await waitAtMost(m_services.clock, cleanup, std::chrono::seconds(5)))
            co_return outcome->isConfirmed();
        // Asked for the log line alone; a status that is absent or lacks the field shows as null.
        const std::optional<Json> status = m_services.capabilities.runtimeStatus();
        const auto shown = [&status](const char* name) {
            const Json* value = status ? member(*status, name) : nullptr;
            return value ? textForm(*value) : QStringLiteral("null");
        };
        log(QStringLiteral(
                "Disconnect cleanup is still running after 5s; retaining the operation and keeping "
                "UI in disconnecting state (shutdownPhase=%1, code=%2)")
                .arg(shown("shutdown_phase"), shown("shutdown_phase_code")));
        co_return false;
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    log(QStringLiteral("Disconnect error: ") + errorText(failure));
    co_return false;
}

Task<bool> ConnectionCleanup::join(std::chrono::milliseconds limit) {
    using std::chrono::milliseconds;
    // One deadline for all rounds: every wait below gets what is left of it, not the full limit
    // anew.
    const auto end = m_services.clock.steady() + limit;
    const auto left = [this, end] {
        return std::max(std::chrono::duration_cast<milliseconds>(end - m_services.clock.steady()),
                        milliseconds(0));
    };
    // The pause is in the loop's step, so the first round comes at once, even with a limit of 0.
    // With 2500 ms and clean-ups that fail immediately, rounds come at about 0, 1000, 2000 and
    // 2500 ms.
    for (;; co_await m_services.clock.sleep(std::min(left(), milliseconds(1000)))) {
        // Does not wait for the retry timer, which may be seconds away or, with the retries used
        // up, not armed at all.
        if (m_services.control.state().isCleanupPending && !m_cleanup.running())
            startCleanup().ignoreFailure();
        const auto stop = m_services.core.runningStop();
        if (stop && !co_await LimitedAwaiter(m_services.clock, *stop, left()))
            co_return false;
        const auto cleanup = m_cleanup.running();
        if (cleanup && !co_await LimitedAwaiter(m_services.clock, *cleanup, left()))
            co_return false;
        // The clean-up waited for may have ended in failure, so the flag decides and not the end
        // of the wait.
        const bool isDone = !m_services.control.state().isCleanupPending;
        if (isDone || left() == milliseconds(0))
            co_return isDone;
    }
}

bool ConnectionCleanup::isPending() const {
    return m_services.control.state().isCleanupPending || m_cleanup.running() ||
           m_services.core.runningStop();
}

// Starts nothing at once: the first attempt comes with the retry timer. With the retries used up,
// this only reports that.
void ConnectionCleanup::schedule() {
    m_services.control.set(&ConnectionState::isCleanupPending, true);
    retryLater();
}

Task<StopOutcome> ConnectionCleanup::cleanUp() {
    // Set before the first wait, so that the clean-up counts as due however this run ends.
    m_services.control.set(&ConnectionState::isCleanupPending, true);
    m_services.stopWatching();
    // Reset for each run, because startCleanup() and restoreWhileStopping() repeat the message
    // only while this is set.
    m_isSilent = false;
    const Timer waiting = m_services.clock.after(patience, [this] { tellOfSilence(); });
    std::exception_ptr failure;
    try {
        const StopOutcome outcome = co_await stop();
        if (outcome.isConfirmed()) {
            finish();
            co_return outcome;
        }
        // With the core stopped, only the proxy can be what is left. Otherwise the general text is
        // used, whether or not the proxy is back.
        m_services.control.set(&ConnectionState::lastErrorMessage,
                               outcome.isCoreStopped ? proxyNotRestoredText() : unfinishedText());
        log(QStringLiteral("Disconnect cleanup failed (networkingStopped=%1, coreStopped=%2, stopResult=%3); "
                           "remaining fail-closed in cleanup state")
                .arg(jsonText(outcome.isNetworkingStopped), jsonText(outcome.isCoreStopped))
                .arg(outcome.stopResult));
        retryLater();
        co_return outcome;
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    m_services.control.set(&ConnectionState::lastErrorMessage,
                           QStringLiteral("Tunnel cleanup raised an unexpected error. The client will remain "
                                          "fail-closed and retry."));
    log(QStringLiteral("Disconnect cleanup threw: ") + errorText(failure));
    // Armed before the exception goes on to the callers, so the next attempt does not depend on
    // them.
    retryLater();
    std::rethrow_exception(failure);
}

// The clean-up goes on, and tells by itself when it has come to an end after all.
void ConnectionCleanup::tellOfSilence() {
    m_isSilent = true;
    const bool isProxyOurs = m_services.control.proxyPort.has_value();
    log(QStringLiteral("Disconnect cleanup gets no answer (system proxy restored=%1)")
            .arg(jsonText(!isProxyOurs)));
    m_services.control.change([isProxyOurs](ConnectionState& state) {
        state.isCleanupStuck = true;
        // Chosen by what is left. Without a proxyPort only the core is missing; with one, a hold
        // keeps the proxy on purpose and gets the general text, and without a hold the restore has
        // not succeeded yet.
        state.lastErrorMessage = !isProxyOurs             ? coreSilentText()
                                 : state.isHoldingTraffic ? unfinishedText()
                                                          : proxyNotRestoredText();
    });
}

Task<StopOutcome> ConnectionCleanup::stop() {
    StopOutcome outcome;
    // Both at once; neither failure stops the other.
    const Task<> networking =
        m_services.control.state().isHoldingTraffic ? afterOthers() : restoreNetworking();
    const Task<int> core = stopCore();
    // Both must have ended before either result is read; the awaits in the two try blocks then
    // bring out each failure on its own.
    co_await networking.end();
    co_await core.end();

    try {
        // A throw here leaves the flag at its default of false, so a failed restore counts as not
        // done.
        co_await networking;
        outcome.isNetworkingStopped = true;
    } catch (const std::exception&) {
        log(QStringLiteral("Desktop networking teardown failed: ") + errorText(std::current_exception()));
    }
    try {
        outcome.stopResult = co_await core;
        outcome.isCoreStopped = m_services.core.confirmsStop(outcome.stopResult);
    } catch (const std::exception&) {
        log((m_services.control.state().activeTunnelMode == TunnelMode::tun
                 ? QStringLiteral("Core-owned TUN stop failed: ")
                 : QStringLiteral("Native stop failed: ")) +
            errorText(std::current_exception()));
    }
    co_return outcome;
}

Task<int> ConnectionCleanup::stopCore() {
    // Without a ready core there is nothing to stop; the 0 still goes through confirmsStop() like
    // a real result.
    if (!m_services.control.state().isCoreReady)
        co_return 0;
    co_return co_await m_services.core.stop();
}

Task<> ConnectionCleanup::restoreNetworking() {
    return m_restoring.run([this] { return restoreWhileStopping(); });
}

// Tries again for as long as the core still stops, which may be for ever.
Task<> ConnectionCleanup::restoreWhileStopping() {
    Task<> restoring = restoreNow();
    while (co_await restoring.failure()) {
        const auto stop = m_services.core.runningStop();
        // After a failed restore, waits up to 5 s for the core's stop. If that still runs, the
        // restore is tried again, so a hanging core means a new try about every 5 s. If it has
        // ended, none runs or traffic is held, the loop gives up.
        if (!stop || co_await LimitedAwaiter(m_services.clock, *stop, std::chrono::seconds(5)) ||
            m_services.control.state().isHoldingTraffic)
            break;
        restoring = restoreNow();
    }
    if (m_isSilent && m_cleanup.running())
        tellOfSilence(); // now there is less to tell
    // Passes on the failure of the last attempt, if it had one; stop() turns that into
    // isNetworkingStopped = false.
    co_await restoring;
}

Task<> ConnectionCleanup::restoreNow() {
    const ConnectionState& state = m_services.control.state();
    // Native TUN ends with the core.
    const bool isProxyMode = state.activeTunnelMode == TunnelMode::systemProxy;
    if (state.activeTunnelMode == TunnelMode::proxyOnly)
        log(QStringLiteral("proxyOnly mode — skipping system route teardown"));
    // In systemProxy mode the restore runs even without a proxyPort; in the other modes, TUN
    // included, only when proxyPort shows that a proxy of ours is set.
    if (!isProxyMode && !m_services.control.proxyPort)
        co_return;
    co_await m_services.systemProxy.disable({.http = state.httpPort, .socks = state.socksPort});
    // Asked after the wait, since a hold may have begun while disable() ran. Settling the proxy
    // then would drop the record that it is ours.
    if (!state.isHoldingTraffic) // else it is ours again
        m_services.control.proxyIsSettled(std::nullopt);
    const QStringList lost = m_services.systemProxy.takeLostEntries();
    // Added to the list, not put in its place, so entries lost in an earlier attempt stay known.
    m_services.control.change([&lost](ConnectionState& state) { state.lostProxyEntries += lost; });
}

void ConnectionCleanup::finish() {
    log(QStringLiteral("Finalizing disconnected state (activeOutbound=p0)"));
    m_services.endSession();
    m_retry.cancel();
    // Gives the next failing clean-up the full row of delays again, beginning at 2 s.
    m_retries = 0;
    m_isExhaustionReported = false;
    ++m_completed;
    // lastErrorMessage is not among the fields reset, so a text set earlier outlasts the clean-up.
    m_services.control.change([](ConnectionState& state) {
        state.isRunning = false;
        state.isCleanupPending = false;
        state.isCleanupStuck = false;
        state.activeTunnelMode = TunnelMode::systemProxy;
        state.standsInForTun = false;
        state.effectiveRouteMode = state.routeMode;
        state.isTunActive = false;
        state.chainExitActive = false;
        state.activeNode.reset();
        state.effectiveNode.reset();
        state.connectionSessionId.clear();
        state.connectedSince.reset();
        state.systemProxyDegradedError.reset();
    });
    log(QStringLiteral("Disconnected"));
}

void ConnectionCleanup::retryLater() {
    // One timer at a time: a failure that comes while one is armed uses up no delay.
    if (!m_services.control.state().isCleanupPending || m_retry.isActive())
        return;
    if (m_retries == retryDelays.size()) {
        reportExhausted();
        return;
    }
    // m_retries counts the timers armed so far: 0 gives 2 s, 1 gives 5 s, 2 gives 10 s, and at 3
    // the check above reports instead.
    m_retry = m_services.clock.after(retryDelays[m_retries++], [this] {
        // retryLater() returns early while m_retry is active, so it is cleared before a new
        // attempt can fail.
        m_retry.cancel();
        // One that runs retries by itself when it fails.
        if (m_services.control.state().isCleanupPending && !m_cleanup.running())
            startCleanup().ignoreFailure();
    });
}

void ConnectionCleanup::reportExhausted() {
    log(QStringLiteral("Automatic cleanup retry budget exhausted; waiting for an explicit retry without "
                       "releasing fail-closed state"));
    m_services.control.set(&ConnectionState::isCleanupStuck, true);
    // The breadcrumb and the report go out once until finish() clears the flag, however often
    // explicit retries fail. isCleanupPending stays set, so startCleanup() and join() can still
    // begin another run.
    if (std::exchange(m_isExhaustionReported, true))
        return;
    m_services.breadcrumbs.error(QStringLiteral("tunnel_cleanup_retry_exhausted"));
    const ConnectionState& state = m_services.control.state();
    m_services.reports.recoveryEvent(QStringLiteral("tunnel_cleanup_failure"),
                                     redactSensitiveText(state.lastErrorMessage.value_or(
                                         QStringLiteral("Tunnel cleanup retry budget exhausted"))),
                                     connectionFacts(state, m_services.core));
}

QString proxyNotRestoredText() {
    return QStringLiteral(
        "Previous Windows proxy settings could not be restored. Retry cleanup before connecting.");
}

// Says that the proxy settings are back, so tellOfSilence() uses it only when proxyPort is empty.
QString coreSilentText() {
    return QStringLiteral(
        "The tunnel runtime does not answer and could not be confirmed stopped. Your own proxy "
        "settings are back. Quit the app and start it again.");
}

Json connectionFacts(const ConnectionState& state, const CoreRuntime& core) {
    // A lifecycle state or memory size that cannot be had is sent as null, which keeps it apart
    // from a real 0.
    const std::optional<int> lifecycle = core.lifecycleState();
    const std::optional<std::int64_t> memory = residentMemory();
    return {{"platform", "windows"},
            {"route_mode", name(state.routeMode)},
            {"tunnel_mode", storedText(state.activeTunnelMode)},
            {"protocol", state.activeNode ? state.activeNode->type() : QStringLiteral("unknown")},
            {"native_tun_active", state.isTunActive},
            {"cleanup_pending", state.isCleanupPending},
            {"ffi_loaded", state.isCoreReady},
            {"lifecycle_state", lifecycle ? Json(*lifecycle) : Json()},
            {"rss_bytes", memory ? Json(*memory) : Json()}};
}

} // namespace vossik
