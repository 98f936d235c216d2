// Stands between the start of the client and its screens: finds out whether somebody is signed in, and signs
// in and out. What it has found is its state; a view shows the screen for it.
#pragma once

#include "account/background_retry.h"
#include "base/async/scoped_task.h"
#include "foundation/refusals.h"
#include "l10n/ui_text.h"
#include "shell/account_boundary.h"
#include "shell/startup_reports.h"

namespace vossik {

struct AuthGateState {
    enum class Screen { checking, issue, signIn, shell };

    Screen screen = Screen::checking;
    // Of an issue
    bool isSlow = false; // the check still runs
    bool isRetryable = false;
    bool isServerUnreachable = false;

    bool operator==(const AuthGateState&) const = default;
};

class AuthGate {
public:
    using Screen = AuthGateState::Screen;

    // `prerequisites` is the part of the start that everything here builds on.
    AuthGate(ClientServices& services, StartupReports& reports, Task<> prerequisites);
    ~AuthGate();

    const AuthGateState& state() const { return m_state.value(); }
    [[nodiscard]] Subscription observe(std::function<void(const AuthGateState&)> observer) const {
        return m_state.observe(std::move(observer));
    }
    bool isSignedIn() const { return m_isAuthenticated; }
    // The service took the account's session back, but the tunnel would not end: the user can only sign out.
    bool isRejected() const { return m_verification.isTeardownPending(); }
    // An account is being left.
    bool isLeaving() const { return m_boundary.isRunning(); }
    AccountBoundary& boundary() { return m_boundary; }

    Task<> checkAuth();
    // When the check has ended with an issue.
    void retryCheck();

    // After each successful sign-in, whatever the way.
    Task<> completeLogin();
    // Ends with the user signed out, or still in when the tunnel would not end or the disk would keep the
    // session: then it gives false.
    Task<bool> logout();
    // The same when the service has ended the session. Whoever notices it first tells the user why.
    Task<bool> leaveEndedSession(SessionEnd end);
    Stream<SessionEnd> sessionEnded;

    // Told each time when the account was found to be good and its background work can begin.
    Stream<std::monostate> accountReady;

    // Told when somebody could not be signed out.
    struct LogoutFailure {
        std::exception_ptr error;
        UiText message;
    };
    Stream<LogoutFailure> logoutFailed;

    TaskScope& taskScope() { return m_scope; }

private:
    // What a check of the environment gives: none, or why it is not good.
    using Result = std::optional<QString>;
    struct Issue {
        std::exception_ptr error;
        bool isRetryable = true;
        bool isSlow = false;
    };

    ScopedTask check(std::uint64_t run);
    Task<bool> logoutOnce();
    Task<bool> signOut();
    ScopedTaskOf<bool> passes(std::uint64_t run, Task<Result> step, bool isRetryableLater);
    ScopedTask followSlowStep(std::uint64_t run, Task<Result> step, bool isRetryable);
    ScopedTask enter(std::uint64_t run, StartupAuthResult result);
    void showIssue(const Issue& issue);
    void lookForServer();
    void show(Screen screen);
    void stopBackgroundWork();
    ScopedTask backgroundVerification();
    ScopedTask applyVerificationOutcome(SessionVerificationOutcome outcome, bool mayConnect);
    Task<bool> leave(std::function<Task<>()> clear);
    Task<> enterAccount();
    Task<> leaveChain();
    Task<> restoreAccountOwner();
    void mark(const char* stage, const QString& detail = {}) const;
    void log(const QString& line) const;

    ClientServices& m_services;
    StartupReports& m_reports;
    const Task<> m_prerequisites;
    AccountBoundary m_boundary;
    SessionVerification m_verification;
    BackgroundRetry m_retry;

    Notifier<AuthGateState> m_state;
    bool m_isAuthenticated = false;
    std::uint64_t m_checkGeneration = 0;
    SingleFlight<StartupAuthResult> m_authCheckInFlight;
    SingleFlight<bool> m_logout;
    int m_autoRetryAttempts = 0;
    Timer m_autoRetryTimer;
    const Subscription m_network;
    TaskScope m_scope;
};

} // namespace vossik
