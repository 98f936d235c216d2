/*
 * Watches over the long poll by which the service reports changes of an account's entitlement, and
 * over what the client does with them. The fixture's capabilities offer the watch, user.sub gives
 * the generation it starts from, and answer() sets what the next question brings. begin() starts
 * the watch, and questionsIn moves the virtual clock and counts how often it asked. A revocation
 * or a lost session is recorded instead of carried out. The last test reads the subscription
 * summary through the same api object.
 */
#include "account/entitlement_watch.h"

#include "tests/account/account_bench.h"

namespace vossik {

using namespace std::chrono_literals;

struct EntitlementWatchTest : AccountBench {
    EntitlementWatchTest() {
        calls.answers[QStringLiteral("system.caps")] = {{"caps",
                                                         {{"entitlement_watch",
                                                           {{"schema_version", 1},
                                                            {"transport", "long_poll"},
                                                            {"default_wait_ms", 12000},
                                                            {"max_wait_ms", 15000}}}}}};
        calls.answers[subscription] = {{"entitlement_generation", 4}};
        answer(4);
    }
    // Generation 4 is the starting point set in the constructor. answer(4) thus says that nothing
    // changed, and answer(6) that there is a change whose snapshot has to be fetched.
    void answer(int generation, const char* access = "active", const Json& reason = nullptr) {
        calls.answers[watching] = {{"schema_version", 1},
                                   {"changed", generation > 4},
                                   {"generation", generation},
                                   {"coalesced", false},
                                   {"access_state", access},
                                   {"reason_code", reason},
                                   {"snapshot_required", generation > 4}};
    }
    int questionsIn(std::chrono::milliseconds time) {
        const int before = calls.count(watching);
        clock.advance(time);
        settle();
        return calls.count(watching) - before;
    }
    void begin() {
        watch.startEntitlementWatch();
        settle();
    }

    const QString watching = QStringLiteral("user.entitlement.watch");
    const QString subscription = QStringLiteral("user.sub");
    TolvV2CoreApi api{calls, session, [] {}, logLine};
    QStringList revoked;
    int lostSessions = 0;
    EntitlementWatch watch{{.calls = calls,
                            .api = api,
                            .session = client.session,
                            .airport = client.airport,
                            .clock = clock,
                            .random = client.random,
                            .revokeAccess = [this](QString reason) -> Task<TeardownResult> {
                                // The teardown is recorded and completed at once, so the watch is
                                // not held up by it.
                                revoked += reason;
                                const Completer<TeardownResult> done;
                                done.complete(TeardownResult());
                                return done.task();
                            },
                            .capabilitiesRead = [](const Json&) {},
                            .authenticationLost = [this](const SessionEnd&) { ++lostSessions; },
                            .log = logLine}};
};

TEST_F(EntitlementWatchTest, EndsTheConnectionOfABannedAccount) {
    begin();
    // The first question starts from the generation in user.sub and waits as long as the
    // capabilities suggest by default.
    EXPECT_EQ(calls.sent.back().second, Json({{"after_generation", 4}, {"wait_ms", 12000}}));
    // An answer that comes at once and brings nothing is not asked for again at once.
    EXPECT_EQ(questionsIn(999ms), 0);
    EXPECT_EQ(questionsIn(1ms), 1);

    // The account is still active, so a new generation alone must not end the connection.
    answer(6);
    questionsIn(1s);
    EXPECT_TRUE(revoked.isEmpty());
    answer(6, "banned", "abuse"); // without a new generation
    calls.answers[subscription] = {{"entitlement_generation", 6}};
    questionsIn(1s);
    EXPECT_EQ(revoked, QStringList(QStringLiteral("Access revoked: banned (abuse)")));
    // The answer still says banned, but the watch has taken in generation 6 and does not revoke a
    // second time.
    questionsIn(1s);
    EXPECT_EQ(calls.sent.back().second["after_generation"], 6);
    EXPECT_EQ(revoked.size(), 1);

    // A watch belongs to its session. Once that has changed, the watch stops, and even an hour
    // brings no further question.
    session.resetSessionGeneration();
    questionsIn(1s);
    EXPECT_EQ(questionsIn(1h), 0);
    EXPECT_FALSE(watch.isRunning());
}

TEST_F(EntitlementWatchTest, AppliesAChangeOnlyWithItsSubscription) {
    begin();
    // The watch reports 6 while user.sub still says 4. The generation must not advance on the
    // announcement alone, or the change itself would be missed.
    answer(6);
    questionsIn(1s);
    EXPECT_TRUE(log.contains(QStringLiteral("[EntitlementWatch] Entitlement snapshot did not safely apply "
                                            "generation 6; keeping the previous applied cursor.")));
    calls.answers[subscription] = {{"entitlement_generation", 6}};
    questionsIn(10s);
    // Once user.sub has caught up and was read, a further minute brings no more reads of it,
    // although the answers still ask for a snapshot.
    const int reads = calls.count(subscription);
    questionsIn(60s);
    EXPECT_EQ(calls.count(subscription), reads) << "it has taken the change in";
}

TEST_F(EntitlementWatchTest, StopsWhereTheServiceOffersNone) {
    // A default wait of 10000 instead of 12000 is not accepted as an offer, so the watch ends
    // before its first question.
    calls.answers[QStringLiteral("system.caps")]["caps"]["entitlement_watch"]["default_wait_ms"] = 10000;
    begin();
    EXPECT_EQ(calls.count(watching), 0);
    EXPECT_FALSE(watch.isRunning());
    calls.refuse(QStringLiteral("system.caps"), 1004);
    begin();
    EXPECT_FALSE(watch.isRunning()) << "an older service does not know the question";
}

TEST_F(EntitlementWatchTest, BeginsAsSoonAsTheServiceTellsWhatItOffers) {
    // Unlike 1004, the code 5000 does not mean that the watch is missing. It keeps trying, and
    // later begins without another call of begin().
    calls.refuse(QStringLiteral("system.caps"), 5000);
    begin();
    questionsIn(1s);
    calls.failures.clear();
    EXPECT_GT(questionsIn(10s), 0);
}

TEST_F(EntitlementWatchTest, TreatsEachRefusalAsItIsMeant) {
    // 4001 and 4004 end the watch quietly, 4009 and 5000 leave it running, and 3002 ends it and
    // reports the session as lost.
    const struct {
        int code;
        bool goesOn;
        int lostSessions;
    } cases[] = {{4001, false, 0}, {4004, false, 0}, {4009, true, 0}, {5000, true, 0}, {3002, false, 1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.code);
        lostSessions = 0;
        calls.refuse(watching, c.code);
        begin();
        EXPECT_EQ(watch.isRunning(), c.goesOn);
        EXPECT_EQ(lostSessions, c.lostSessions);
        // After 4009 the next question has to wait: there is none for 14,999 ms.
        if (c.code == 4009)
            EXPECT_EQ(questionsIn(14'999ms), 0);
    }
    // For this exception the reason decides: an answer that was too large may be smaller next
    // time, but an unsupported action stays unsupported.
    for (const auto& [reason, goesOn] : {std::pair("provider_v3_response_too_large", true),
                                         std::pair("provider_v3_action_unsupported", false)}) {
        calls.failures[watching] =
            std::make_exception_ptr(ProviderV3ContractIncompatibility(QString::fromLatin1(reason)));
        begin();
        EXPECT_EQ(watch.isRunning(), goesOn) << reason;
    }
    calls.failures.clear();
    // An answer in another schema version ends the watch too.
    calls.answers[watching] = {{"schema_version", 2}};
    begin();
    EXPECT_FALSE(watch.isRunning());
}

TEST_F(EntitlementWatchTest, SummarisesWhatTheAccountHas) {
    // Numbers may come as text, as "9" does for the total. A generation of -1 is no generation,
    // and an expiry of 100 lies in the past.
    calls.answers[QStringLiteral("user.info")] = {
        {"u", {{"id", 7}, {"expired_at", "100"}, {"u", 5}, {"transfer_enable", "9"}, {"plan_name", "Pro"}}}};
    calls.answers[subscription] = {{"entitlement_generation", -1}};
    const SubscriptionSummary summary = await(api.loadSubscriptionSummary());
    EXPECT_EQ(summary.upload, 5);
    EXPECT_EQ(summary.total, 9);
    EXPECT_EQ(summary.planName, QStringLiteral("Pro"));
    EXPECT_FALSE(summary.entitlementGeneration);
    EXPECT_FALSE(summary.isUnexpired(clock.now()));
    for (const std::int64_t never : {0LL, -1LL, 253'402'300'799LL}) // the last in the year 9999
        EXPECT_TRUE(SubscriptionSummary{.expiresAt = never}.isUnexpired(clock.now())) << never;

    session.resetSessionGeneration();
    // With user.sub refused, the summary still gives the total, which comes from user.info.
    calls.refuse(subscription, 5000);
    EXPECT_EQ(await(api.loadSubscriptionSummary()).total, 9);
}

} // namespace vossik
