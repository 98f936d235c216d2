/*
 * Takes the tunnel down and lets go of what belongs to the account. runTeardownTransaction marks
 * the teardown, awaits disconnect and calls `clear` only when the connection is down without an
 * error. forgetAccount is the path that accountBoundaryTeardown and signOut share: it sends the
 * last reports and unregisters the device before it logs out, then clears the credentials and the
 * cached data. Its steps run through step, which logs a failure so that the next one still gets
 * its turn.
 */
#include "shell/account_boundary.h"

#include "foundation/identifiers.h"
#include "foundation/redaction.h"
#include "shell/account_leftovers.h"
#include "shell/client_services.h"

namespace vossik {

using namespace std::chrono_literals;

namespace {

// No connect begins while somebody ends the connection for good.
class TeardownMark {
public:
    explicit TeardownMark(ConnectionEpoch& epoch)
        : m_epoch(epoch) {
        m_epoch.beginTeardown();
    }
    ~TeardownMark() { m_epoch.endTeardown(); }
    // A copy would call endTeardown a second time for one beginTeardown.
    TeardownMark(const TeardownMark&) = delete;
    TeardownMark& operator=(const TeardownMark&) = delete;

private:
    ConnectionEpoch& m_epoch;
};

// Holds a flag true for as long as a scope lasts, also when an exception ends it.
class Flag {
public:
    explicit Flag(bool& flag)
        : m_flag(flag) {
        m_flag = true;
    }
    ~Flag() { m_flag = false; }
    Flag(const Flag&) = delete;
    Flag& operator=(const Flag&) = delete;

private:
    bool& m_flag;
};

} // namespace

Task<TeardownResult> AccountBoundary::runTeardownTransaction(std::function<Task<>()> clear) {
    // Both guards live in the coroutine until `clear` has ended or failed. They go in reverse
    // order, so the epoch's teardown ends before isRunning() turns false.
    const Flag running(m_isRunning);
    const TeardownMark mark(m_services.tunnel.epoch);
    const TeardownResult result = co_await disconnect();
    if (!result.error && !result.isStillConnected)
        co_await clear();
    co_return result;
}

Task<TeardownResult> AccountBoundary::disconnect() {
    constexpr auto limit = 12s;
    const Task<bool> disconnecting = m_services.connection.disconnect();
    if (!co_await LimitedAwaiter(m_services.clock, disconnecting, limit)) {
        // The disconnect may still be going on and nobody awaits it after this, so a late failure
        // has no one to reach.
        disconnecting.ignoreFailure();
        co_return TeardownResult{QStringLiteral("disconnect timed out after 12s"), true};
    }
    // A failed disconnect throws when it is awaited here. It becomes a result with an error that
    // counts as still connected, which keeps `clear` from running.
    try {
        // It goes on with what it could not finish in its own time.
        const bool isDown =
            co_await disconnecting || co_await m_services.tunnel.coreService.awaitCleanupConfirmed(limit);
        // Both must agree: a confirmed cleanup with the core service still running gives
        // isStillConnected = true.
        co_return TeardownResult{{}, !isDown || m_services.tunnel.coreService.state().isRunning};
    } catch (const std::exception&) {
        co_return TeardownResult{errorText(std::current_exception()), true};
    }
}

Task<> AccountBoundary::accountBoundaryTeardown(QString reason) {
    co_await forgetAccount(std::move(reason));
}

// Whether the disk no longer has the session.
Task<bool> AccountBoundary::forgetAccount(QString reason) {
    m_services.connection.sessions.endAll(reason);
    co_await step([this, reason] { return leaveReports(reason); }, "Account-boundary gap persist failed: ");
    co_await step([this] { return m_services.account.devices.unregister(); },
                  "Device unregister failed during logout: ");
    co_await beginLeavingAccount(&m_services);
    co_await step([this] { return m_services.account.auth.logout(); },
                  "Server logout failed; local session was cleared: ");
    // Only this step decides the result. A server logout that failed above does not make it false.
    const bool isForgotten = co_await step([this] { return m_services.account.auth.clearCredentials(); },
                                           "Local auth fallback clear failed: ");
    co_await step([this] { return m_services.road.mutations.leaveAccount(); },
                  "Unresolved changes could not be left on logout: ");
    co_await step([this] { return clearAccountData(&m_services); }, "Account cache clear failed on logout: ");
    co_return isForgotten;
}

// The answer goes through the pointer before the settings are left, so the caller can read it even
// when that last part fails.
Task<> AccountBoundary::signOut(std::shared_ptr<bool> isForgotten) {
    *isForgotten = co_await forgetAccount(QStringLiteral("auth_logout"));
    co_await m_services.storage.settings.leaveAccount();
}

// The service learns of the account's last connections while it still knows the session.
Task<> AccountBoundary::leaveReports(QString reason) {
    const auto flows = waitAtMost(m_services.clock, m_services.tunnel.flowReports.runUploadCycle(), 2s);
    const QStringList untold = co_await m_services.reports.events.sendLast(2s);
    // No answer within the 2 s counts as not sent.
    const bool areFlowsSent = (co_await flows).value_or(false);
    co_await step([this] { return m_services.reports.events.leaveAccount(); },
                  "Connection telemetry cleanup failed: ");
    // One event for each session that sendLast gave back. With two such sessions and flow reports
    // that timed out, two events are queued, both with flow_incomplete true.
    for (const QString& session : untold) {
        const ClientEvent gap{.id = makeIdentifier(u"event", m_services.random),
                              .deviceId = m_services.road.installation.current(),
                              .time = m_services.clock.now(),
                              .data = {{"source", "account_boundary_teardown"},
                                       {"connection_session_id", session},
                                       {"outcome", reason},
                                       {"lifecycle_incomplete", true},
                                       {"flow_incomplete", !areFlowsSent}},
                              .traceId = session};
        co_await m_services.reports.events.enqueueOperationalEvent(gap.outboxRecord(), false);
    }
}

// Takes the function by value, because what its lambda captured must live on while the coroutine
// is suspended.
Task<bool> AccountBoundary::step(std::function<Task<>()> function, const char* failureText) {
    try {
        co_await function();
        co_return true;
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[AuthGate] ") + QString::fromUtf8(failureText) +
                       redactSensitiveText(std::current_exception()));
    }
    co_return false;
}

} // namespace vossik
