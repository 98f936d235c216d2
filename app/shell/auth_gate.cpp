#include "shell/auth_gate.h"

#include "engine/plugins/window_manager.h"
#include "foundation/redaction.h"
#include "shell/account_leftovers.h"
#include "shell/client_services.h"

namespace vossik {

using namespace std::chrono_literals;

// No step of the check holds the user up for longer.
static constexpr auto longestStep = 20s;

static const QString signOutBegan = QStringLiteral("sign_out_began");
static const QString chainIsLeft = QStringLiteral("former_account_chain_left");

static Task<> forgetFormerAccount(ClientServices* services) {
    try {
        co_await clearAccountData(services);
    } catch (const std::exception&) {
        services->log(QStringLiteral("[AuthGate] cache clear on login failed (non-fatal): ") +
                      redactSensitiveText(std::current_exception()));
    }
}

AuthGate::AuthGate(ClientServices& services, StartupReports& reports, Task<> prerequisites)
    : m_services(services)
    , m_reports(reports)
    , m_prerequisites(std::move(prerequisites))
    , m_boundary(services)
    , m_verification(
          {.session = services.account.session,
           .identity = services.road.identity,
           .teardown = m_boundary,
           .httpReady = services.road.httpReady.task(),
           .isServiceSilent = [&services] { return services.road.airportService.isServedFromCache(); },
           .trace = services.storage.trace,
           .clock = services.clock,
           .log = services.log,
           .sessionEnded = [this](const SessionEnd& end) { sessionEnded.emit(end); }})
    , m_retry({.verification = m_verification,
               .session = services.account.session,
               .trace = services.storage.trace,
               .clock = services.clock,
               .isOnline = services.road.isOnline,
               .isAppVisible =
                   [&window = services.plugins.windowManager] {
                       return window.lifecycleState.value() != LifecycleState::Hidden;
                   },
               .isWanted = [this] { return m_isAuthenticated && !isLeaving(); }},
              [this](SessionVerificationOutcome outcome, bool mayConnect) {
                  applyVerificationOutcome(outcome, mayConnect).detach();
              })
    , m_network(services.road.isOnline.observe([this](bool isOnline) {
        if (isOnline && state().isServerUnreachable)
            lookForServer();
    })) {}

AuthGate::~AuthGate() = default;

// --- The check at the start ---

Task<> AuthGate::checkAuth() {
    stopBackgroundWork();
    return check(++m_checkGeneration);
}

void AuthGate::retryCheck() {
    if (state().screen == Screen::checking)
        return;
    m_autoRetryTimer.cancel();
    show(Screen::checking);
    checkAuth().detach();
}

ScopedTask AuthGate::check(std::uint64_t run) {
    mark("auth_gate.check_auth.start");
    mark("auth_gate.prerequisites.await");
    const auto awaitPrerequisites = [](Task<> prerequisites) -> Task<Result> {
        co_await prerequisites;
        co_return std::nullopt;
    };
    if (!co_await passes(run, awaitPrerequisites(m_prerequisites), false))
        co_return;
    mark("auth_gate.prerequisites.ready");

    mark("security.initialize.start");
    if (!co_await passes(run, m_services.account.security.initialize(), true))
        co_return;
    log(QStringLiteral("Security initialized successfully"));
    mark("security.initialize.success");
    // Who cannot be signed out now stays in, and is checked like everybody.
    if (m_services.storage.preferences.contains(signOutBegan) && co_await signOut()) {
        m_services.storage.trace.complete(QStringLiteral("startup.unauthenticated"));
        co_return;
    }
    if (isAccountDataLeft(m_services))
        co_await forgetFormerAccount(&m_services);
    co_await restoreAccountOwner();

    const auto found = std::make_shared<StartupAuthResult>();
    const auto checkSession = [](AuthGate& gate, std::shared_ptr<StartupAuthResult> result) -> Task<Result> {
        *result =
            co_await gate.m_authCheckInFlight.run([&gate] { return gate.m_verification.startupAuthCheck(); });
        co_return std::nullopt;
    };
    if (!co_await passes(run, checkSession(*this, found), true))
        co_return;
    if (!found->isSuperseded)
        co_await enter(run, *found);
    else if (!isLeaving() && run == m_checkGeneration)
        showIssue({std::make_exception_ptr(StateError(QStringLiteral("Session verification superseded")))});
}

// Whether the check can go on. A step that takes too long runs on, and the check begins anew when it has
// ended.
ScopedTaskOf<bool> AuthGate::passes(std::uint64_t run, Task<Result> step, bool isRetryable) {
    Issue issue{.isRetryable = isRetryable};
    try {
        const std::optional<Result> result = co_await waitAtMost(m_services.clock, step, longestStep);
        if (result && !*result)
            co_return run == m_checkGeneration;
        if (result) {
            log(QStringLiteral("Security initialization failed: ") + **result);
            issue.error = std::make_exception_ptr(StateError(**result));
        } else {
            issue = {std::make_exception_ptr(
                         TimeoutError(QStringLiteral("Startup environment initialization exceeded 20000ms"))),
                     true, true};
            followSlowStep(run, step, isRetryable).detach();
        }
    } catch (const std::exception&) {
        issue.error = std::current_exception();
        log(QStringLiteral("_checkAuth failed: ") + redactSensitiveText(issue.error));
    }
    if (run == m_checkGeneration)
        showIssue(issue);
    co_return false;
}

ScopedTask AuthGate::followSlowStep(std::uint64_t run, Task<Result> step, bool isRetryable) {
    Issue issue{.isRetryable = isRetryable};
    try {
        if (const Result result = co_await step)
            issue.error = std::make_exception_ptr(StateError(*result));
    } catch (const std::exception&) {
        issue.error = std::current_exception();
    }
    if (run != m_checkGeneration || state().screen != Screen::issue)
        co_return;
    if (issue.error) {
        showIssue(issue);
    } else {
        mark("auth_gate.environment.late_ready");
        retryCheck();
    }
}

void AuthGate::showIssue(const Issue& issue) {
    // The screen says that the client tries again by itself, so after these it goes on more slowly.
    constexpr int mostQuickRetries = 12;
    const QString text = redactSensitiveText(issue.error);
    mark(issue.isSlow ? "auth_gate.environment.slow" : "auth_gate.environment.failed", text);
    // After the prerequisites, the check waits for nothing else as long as it knows no airport.
    const bool isServerUnreachable =
        issue.isSlow ? m_prerequisites.isFinished() && !m_services.road.airport.serviceOrigin()
                     : text.contains(u"V3 bootstrap failed");
    m_autoRetryTimer.cancel();
    m_isAuthenticated = false;
    m_state.set({.screen = Screen::issue,
                 .isSlow = issue.isSlow && !isServerUnreachable,
                 .isRetryable = issue.isRetryable,
                 .isServerUnreachable = isServerUnreachable});
    if (isServerUnreachable && !issue.isSlow && issue.isRetryable)
        m_autoRetryTimer = m_services.clock.after(m_autoRetryAttempts < mostQuickRetries ? 20s : 5min,
                                                  [this] { lookForServer(); });
    m_reports
        .reportStartupIssue(issue.isSlow ? QStringLiteral("startup_environment_ui_timeout")
                                         : QStringLiteral("startup_environment_failure"),
                            issue.isSlow
                                ? QStringLiteral("Startup environment checks exceeded the UI deadline")
                                : QStringLiteral("Startup environment checks failed"),
                            issue.error)
        .detach();
}

// Behind the screen that says so.
void AuthGate::lookForServer() {
    m_autoRetryTimer.cancel();
    mark("auth_gate.environment.auto_retry", QStringLiteral("attempt=%1").arg(++m_autoRetryAttempts));
    checkAuth().detach();
}

ScopedTask AuthGate::enter(std::uint64_t run, StartupAuthResult result) {
    if (result.isAuthenticated && !isRejected())
        co_await enterAccount();
    if (run != m_checkGeneration)
        co_return;
    m_isAuthenticated = result.isAuthenticated;
    show(m_isAuthenticated ? Screen::shell : Screen::signIn);
    m_services.storage.trace.complete(m_isAuthenticated ? QStringLiteral("startup.authenticated")
                                                        : QStringLiteral("startup.unauthenticated"));
    if (!m_isAuthenticated || isRejected())
        co_return;
    m_services.connection.autoConnect.issueTicket();
    if (!result.needsBackgroundVerification) {
        mark("device.register.background.schedule");
        accountReady.emit({});
        m_services.connection.autoConnect.runStartupAutoConnect().detach();
        co_return;
    }
    m_retry.startAutoConnectHold();
    if (result.isUnverified) {
        mark("auth.session.verify.background.deferred");
        m_retry.startBackgroundRetry();
    } else {
        mark("auth.session.verify.background.schedule");
        backgroundVerification().detach();
    }
}

// --- After a start that trusted the session ---

ScopedTask AuthGate::backgroundVerification() {
    const auto isCurrent = [this, run = m_checkGeneration,
                            generation = m_services.account.session.currentGeneration()] {
        return run == m_checkGeneration && generation == m_services.account.session.currentGeneration() &&
               !isLeaving();
    };
    const SessionVerificationOutcome outcome = co_await m_verification.backgroundVerification(isCurrent);
    const bool isRejection = outcome == SessionVerificationOutcome::rejected ||
                             outcome == SessionVerificationOutcome::rejectionTeardownPending;
    if (isRejection || isCurrent())
        co_await applyVerificationOutcome(outcome, true);
}

ScopedTask AuthGate::applyVerificationOutcome(SessionVerificationOutcome outcome, bool mayConnect) {
    switch (outcome) {
    case SessionVerificationOutcome::superseded:
        co_return;
    case SessionVerificationOutcome::unverified:
        mark("auth.session.verify.background.unverified");
        m_retry.startBackgroundRetry();
        co_return;
    case SessionVerificationOutcome::rejected:
        log(QStringLiteral("Background verification rejected token → returning to auth screen"));
        stopBackgroundWork();
        m_isAuthenticated = false;
        show(Screen::signIn);
        co_return;
    default:
        break;
    }
    m_retry.stop();
    if (isRejected()) {
        log(QStringLiteral("Rejected session retained only so the user can retry teardown; skipping device "
                           "registration and auto-connect"));
        show(Screen::shell); // he may have begun to sign out, too late
        co_return;
    }
    if (!m_isAuthenticated || isLeaving())
        co_return;
    mark("auth.optimistic.post_verify_tasks.schedule");
    const std::uint64_t generation = m_services.account.session.currentGeneration();
    co_await restoreAccountOwner();
    if (generation != m_services.account.session.currentGeneration())
        co_return; // he has signed out meanwhile
    accountReady.emit({});
    if (mayConnect)
        m_services.connection.autoConnect.runStartupAutoConnect().detach();
}

// --- Signing in and out ---

Task<> AuthGate::completeLogin() {
    if (isLeaving()) {
        log(QStringLiteral("Ignoring login completion during logout"));
        co_return;
    }
    stopBackgroundWork();
    m_services.storage.breadcrumbs.userAction(QStringLiteral("login_success"));
    co_await m_services.storage.preferences.remove(signOutBegan);
    co_await forgetFormerAccount(&m_services);
    co_await enterAccount();
    if (isLeaving())
        co_return;
    m_verification.forgetRejection(); // that was another session
    m_isAuthenticated = true;
    show(Screen::shell);
    accountReady.emit({});
}

// The pages stay until the disk has taken the first step, and the button can be pressed again.
Task<bool> AuthGate::logout() {
    return m_logout.run([this] { return logoutOnce(); });
}

Task<bool> AuthGate::logoutOnce() {
    if (isLeaving())
        co_return false;
    // Whoever starts the client next must not find the account open: not on a disk that takes nothing, and
    // not when the client ends before all is done.
    if (!co_await m_services.storage.preferences.write(signOutBegan, true)) {
        if (isLeaving() || !m_isAuthenticated)
            co_return false; // the service has ended the session meanwhile
        logoutFailed.emit({std::make_exception_ptr(StateError(QStringLiteral("the disk takes no changes"))),
                           {u"退出登录失败：无法写入磁盘。请释放磁盘空间后重试",
                            u"You are still signed in: nothing can be written to the disk. Free some space, "
                            u"then try again."}});
        co_return false;
    }
    if (m_isAuthenticated && !isLeaving())
        show(Screen::checking);
    // What the service does not get now waits until the user comes back.
    const Task<> sending = m_services.rules.subscriptions.sendRest();
    sending.ignoreFailure();
    co_await LimitedAwaiter(m_services.clock, sending, 3s);
    if (!m_isAuthenticated && !isLeaving()) { // the service has ended the session meanwhile
        co_await m_services.storage.preferences.remove(signOutBegan);
        co_return true;
    }
    co_return co_await signOut();
}

Task<bool> AuthGate::signOut() {
    const auto isForgotten = std::make_shared<bool>(false);
    m_services.isEndAsked = true;
    const bool isOut = co_await leave([this, isForgotten] { return m_boundary.signOut(isForgotten); });
    m_services.isEndAsked = false;
    // A session that the disk would keep ends at the next start.
    if (!isOut || *isForgotten)
        co_await m_services.storage.preferences.remove(signOutBegan);
    co_return isOut;
}

Task<bool> AuthGate::leaveEndedSession(SessionEnd end) {
    if (!isLeaving() && m_isAuthenticated)
        sessionEnded.emit(end);
    // Pages that come back because the tunnel would not end must not ask for the session once more.
    m_verification.noteRejection();
    return leave([this] { return m_boundary.accountBoundaryTeardown(QStringLiteral("auth_logout")); });
}

Task<bool> AuthGate::leave(std::function<Task<>()> clear) {
    if (isLeaving())
        co_return false;
    m_services.storage.breadcrumbs.userAction(QStringLiteral("logout"));
    const bool wasRetrying = m_retry.isRunning();
    stopBackgroundWork();
    show(Screen::checking);
    m_services.account.session.resetSessionGeneration();
    TeardownResult result;
    try {
        result = co_await m_boundary.runTeardownTransaction(std::move(clear));
    } catch (const std::exception&) {
        result = {errorText(std::current_exception()), true};
    }
    if (!result.error && !result.isStillConnected) {
        m_isAuthenticated = false;
        m_verification.forgetRejection();
        show(Screen::signIn);
        co_return true;
    }
    log(QStringLiteral("Logout tunnel teardown incomplete: error=%1, stillConnected=%2")
            .arg(redactSensitiveText(result.error.value_or(QStringLiteral("null"))),
                 result.isStillConnected ? QStringLiteral("true") : QStringLiteral("false")));
    co_await restoreAccountOwner();
    show(Screen::shell);
    logoutFailed.emit({std::make_exception_ptr(
                           StateError(result.error.value_or(QStringLiteral("the connection is still up")))),
                       {u"退出登录失败：连接未能断开，请稍后重试",
                        u"You are still signed in: the connection could not be ended. Try again."}});
    if (wasRetrying && !isRejected()) {
        mark("auth.session.background_retry.resumed", QStringLiteral("logout"));
        m_retry.startBackgroundRetry();
    }
    co_return false;
}

Task<> AuthGate::enterAccount() {
    co_await endLeavingAccount(&m_services);
    co_await restoreAccountOwner();
    if (const QString account = m_services.account.session.accountId(); !account.isEmpty()) {
        SettingsService& settings = m_services.storage.settings;
        const QString airport = m_services.road.airport.effectiveAirportId();
        const bool isOther = co_await settings.isOtherAccount(airport, account);
        if (isOther)
            co_await m_services.storage.preferences.write(chainIsLeft, true);
        co_await settings.enterAccount(airport, account);
        if (isOther || m_services.storage.preferences.contains(chainIsLeft))
            co_await leaveChain();
    }
    co_await m_services.policies.initAuthenticatedBundleRuntime(); // the service may have stopped it
}

// The personal nodes stay on this computer, but nobody goes out through another one's exit. What the disk
// refuses is done again at the next start.
Task<> AuthGate::leaveChain() {
    try {
        co_await m_services.nodes.userSubscriptions.leaveChain();
        co_await m_services.storage.preferences.remove(chainIsLeft);
    } catch (const std::exception&) {
        log(QStringLiteral("The former account's chain could not be switched off: ") +
            redactSensitiveText(std::current_exception()));
    }
}

// The name under which all of the account is stored, and what its sign-in told.
Task<> AuthGate::restoreAccountOwner() {
    const std::uint64_t generation = m_services.account.session.currentGeneration();
    try {
        const std::optional<KeyBundle> bundle = co_await m_services.road.identity.readSessionBundle();
        const QString owner = bundle && bundle->sessionToken ? bundle->accountOwner.trimmed() : QString();
        if (owner.isEmpty() || !m_services.account.session.adoptAccount(owner, generation))
            co_return;
        mark("auth.account_owner.restored");
        const Json signIn = bundle->completedAuthData.value_or(Json());
        if (const Json* flags = member(signIn, "caps"); flags && flags->is_object())
            m_services.account.session.addCapabilities(*flags);
    } catch (const std::exception&) {
        log(QStringLiteral("Durable account owner restore failed: ") +
            redactSensitiveText(std::current_exception()));
    }
}

void AuthGate::stopBackgroundWork() {
    m_services.connection.autoConnect.cancelTicket();
    m_retry.stop();
    m_retry.releaseAutoConnect();
}

void AuthGate::show(Screen screen) {
    m_state.set({.screen = screen});
}

void AuthGate::mark(const char* stage, const QString& detail) const {
    m_services.storage.trace.markStartupStage(QString::fromLatin1(stage), detail);
}

void AuthGate::log(const QString& line) const {
    m_services.log(QStringLiteral("[AuthGate] ") + line);
}

} // namespace vossik
