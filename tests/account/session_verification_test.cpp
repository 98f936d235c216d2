#include "account/background_retry.h"
#include "tests/account/account_bench.h"

namespace vossik {

using namespace std::chrono_literals;

struct FakeTeardown final : AccountTeardown {
    bool isRunning() const override { return isBusy; }
    Task<TeardownResult> runTeardownTransaction(std::function<Task<>()> clear) override {
        if (!result.isStillConnected)
            co_await clear();
        co_return result;
    }
    Task<> accountBoundaryTeardown(QString reason) override {
        left += reason;
        co_return;
    }

    bool isBusy = false;
    TeardownResult result;
    QStringList left;
};

struct SessionVerificationTest : AccountBench {
    static Task<> ready() { co_return; }
    StartupAuthResult check() { return await(verification.startupAuthCheck()); }
    void beOffline() {
        calls.failures[userInfo] = std::make_exception_ptr(RhttpNetworkException(
            QStringLiteral("POST"), QStringLiteral("u"), {}, true, QStringLiteral("x")));
    }
    void validatedBefore(std::chrono::hours age) {
        await(session.noteValidation());
        clock.setNow(clock.now() + age);
    }

    const QString userInfo = QStringLiteral("user.info");
    FakeTeardown teardown;
    QList<std::int64_t> ends;
    bool isServiceSilent = false;
    SessionVerification verification{{.session = session,
                                      .identity = client.identity,
                                      .teardown = teardown,
                                      .httpReady = ready(),
                                      .isServiceSilent = [this] { return isServiceSilent; },
                                      .trace = trace,
                                      .clock = clock,
                                      .log = logLine,
                                      .sessionEnded = [this](const SessionEnd& end) { ends += end.code; }}};
};

TEST_F(SessionVerificationTest, KeepsASessionThatNobodyRejects) {
    EXPECT_EQ(check(), StartupAuthResult());
    signIn();
    const StartupAuthResult accepted{.isAuthenticated = true};
    const StartupAuthResult optimistic{.isAuthenticated = true, .needsBackgroundVerification = true};
    const StartupAuthResult unverified{
        .isAuthenticated = true, .needsBackgroundVerification = true, .isUnverified = true};
    calls.answers[userInfo] = {{"id", 7}};
    EXPECT_EQ(check(), accepted);
    EXPECT_EQ(check(), optimistic);

    // A network failure, a plain error and a page instead of an answer.
    validatedBefore(73h);
    beOffline();
    EXPECT_EQ(check(), unverified);
    EXPECT_TRUE(hasStage("auth.session.offline_trust.expired | 73h"));
    for (const int code : {2002, 500, 3003}) {
        calls.failures[userInfo] = std::make_exception_ptr(EncryptedHttpException(code, QStringLiteral("x")));
        EXPECT_EQ(check(), unverified);
    }
    EXPECT_TRUE(teardown.left.isEmpty());

    const int before = calls.count(userInfo);
    isServiceSilent = true;
    EXPECT_EQ(check(), unverified);
    EXPECT_EQ(calls.count(userInfo), before) << "it would only keep the user waiting";

    validatedBefore(71h);
    EXPECT_EQ(check(), optimistic);
    EXPECT_EQ(await(verification.backgroundVerification([] { return true; })),
              SessionVerificationOutcome::offlineTrusted);
    EXPECT_TRUE(log.contains(QStringLiteral("[AuthGate] Within offline trust window (71h/72h)")));
}

TEST_F(SessionVerificationTest, EndsTheSessionThatTheServiceRejects) {
    signIn();
    calls.refuse(userInfo, 2002);
    const std::uint64_t before = session.currentGeneration();
    EXPECT_EQ(check(), StartupAuthResult());
    EXPECT_EQ(teardown.left, QStringList(QStringLiteral("auth_rejected")));
    EXPECT_GT(session.currentGeneration(), before);

    // The tunnel does not end, so the account stays.
    teardown.result.isStillConnected = true;
    EXPECT_EQ(check(), (StartupAuthResult{.isAuthenticated = true}));
    EXPECT_TRUE(verification.isTeardownPending());
    EXPECT_EQ(teardown.left.size(), 1);

    EXPECT_EQ(ends, (QList<std::int64_t>{2002, 2002}));

    // Whoever ends it already has told the user.
    teardown.isBusy = true;
    EXPECT_TRUE(check().isSuperseded);
    EXPECT_EQ(ends.size(), 2);
}

TEST_F(SessionVerificationTest, WaitsNoLongerThanTheStartAllows) {
    signIn();
    Completer<Json> never;
    struct Silent final : ServiceCalls {
        explicit Silent(Task<Json> answer)
            : answer(std::move(answer)) {}
        Task<Json> request(QString, Json, AcceptAnswer) override { return answer; }
        Task<Json> answer;
    } silent{never.task()};
    AccountSession slow(client.session, silent, client.preferences, clock, [] {});
    Completer<> notReady;
    SessionVerification waiting({.session = slow,
                                 .identity = client.identity,
                                 .teardown = teardown,
                                 .httpReady = notReady.task(),
                                 .isServiceSilent = [] { return false; },
                                 .trace = trace,
                                 .clock = clock,
                                 .log = logLine});
    const Task<StartupAuthResult> result = waiting.startupAuthCheck();
    const auto passes = [&](std::chrono::milliseconds time) {
        settle();
        clock.advance(time);
        settle();
        return result.isFinished();
    };
    EXPECT_FALSE(passes(3s));       // for the HTTP client
    EXPECT_FALSE(passes(5s));       // the first attempt
    EXPECT_FALSE(passes(10'999ms)); // the second, with what is left of 14 s
    EXPECT_TRUE(passes(1ms));
    EXPECT_TRUE(await(result).isUnverified);
}

struct BackgroundRetryTest : SessionVerificationTest {
    BackgroundRetryTest() {
        signIn();
        beOffline();
        retry.startBackgroundRetry();
    }
    int attemptsIn(std::chrono::milliseconds time) {
        const int before = calls.count(userInfo);
        clock.advance(time);
        settle();
        return calls.count(userInfo) - before;
    }

    Notifier<bool> isOnline{false};
    bool isVisible = true;
    QStringList ended;
    BackgroundRetry retry{{.verification = verification,
                           .session = session,
                           .trace = trace,
                           .clock = clock,
                           .isOnline = isOnline,
                           .isAppVisible = [this] { return isVisible; },
                           .isWanted = [] { return true; }},
                          [this](SessionVerificationOutcome outcome, bool mayConnect) {
                              ended += name(outcome) + (mayConnect ? QStringLiteral(" connect") : QString());
                          }};
};

TEST_F(BackgroundRetryTest, ComesBackEverLessOften) {
    for (const auto delay : {30s, 60s, 120s, 300s, 600s, 600s}) {
        EXPECT_EQ(attemptsIn(delay - 1s), 0);
        EXPECT_EQ(attemptsIn(1s), 1);
    }
    calls.failures.clear();
    calls.answers[userInfo] = {{"id", 7}};
    EXPECT_EQ(attemptsIn(600s), 1);
    EXPECT_EQ(ended, QStringList(QStringLiteral("accepted connect")));
    EXPECT_FALSE(retry.isRunning());
}

TEST_F(BackgroundRetryTest, EndsWithTheSessionOrWithNews) {
    // The network is back, but the user did not ask for a connection now.
    calls.failures.clear();
    calls.answers[userInfo] = {{"id", 7}};
    isOnline.set(true);
    settle();
    EXPECT_EQ(ended, QStringList(QStringLiteral("accepted")));

    // Somebody else heard from the service, during the hold.
    retry.startBackgroundRetry();
    retry.startAutoConnectHold();
    await(session.userInfo());
    EXPECT_EQ(ended.last(), QStringLiteral("accepted"));
    EXPECT_TRUE(
        hasStage("auth.session.background_retry.accepted | attempt=1 via=user_info auto_connect=withheld"));

    // In the tray the client goes on, but nobody asked it to connect.
    retry.startBackgroundRetry();
    retry.releaseAutoConnect();
    isVisible = false;
    clock.advance(30s);
    settle();
    EXPECT_EQ(ended, QStringList({QStringLiteral("accepted"), QStringLiteral("accepted"),
                                  QStringLiteral("accepted")}));

    retry.startBackgroundRetry();
    calls.refuse(userInfo, 3002);
    clock.advance(30s);
    settle();
    EXPECT_EQ(ended.last(), QStringLiteral("rejected"));

    retry.startBackgroundRetry();
    session.resetSessionGeneration();
    EXPECT_EQ(attemptsIn(30s), 0);
    EXPECT_FALSE(retry.isRunning());
}

} // namespace vossik
