/*
 * Drives the bundle runtime against a bridge with scripted answers and checks how status JSON is
 * read, how a kill switch latches, how large a load may be and what comes of cores that lack
 * functions. The switch tests of the fixture set an answer with bridge.answer, cause a poll or a
 * refresh, call settle() to let queued work run, and only then count disconnects and events. The
 * last two tests build their own bridge and client on a named core variant, with a fake clock and
 * fake service calls.
 */
#include "tests/bundles/bundle_bench.h"

namespace vossik {

namespace {

// Name and scope are fixed and only the sequence differs, so a test can tell by the number which
// policy is held. The scope "global" is the one the service reports as evaluated in the last test.
Json policyOf(int sequence) {
    return {{"switch_id", "stop"}, {"sequence", sequence}, {"scope", "global"}};
}

} // namespace

TEST_F(BundleTest, TakesWhatTheCoreTellsOfItsBundles) {
    const auto read = [this](const Json& status) { return parseBundleRuntimeStatus(status, bridge.log()); };
    // A wrong type for running throws, while a list of the wrong type is only logged and left
    // empty.
    EXPECT_THROW(read({{"running", "yes"}}), TypeError);
    EXPECT_FALSE(read({{"running", true}, {"flow_personas", "x"}}).flowPersonas);
    EXPECT_TRUE(
        bridge.hasLine("[BundleRuntime] phase-C sub-array has non-list type (string); treating as missing "
                       "for forward compat"));
    // The fraction is cut off, not rounded: 12.9 gives 12.
    EXPECT_EQ(read({{"lkg_age_seconds", 12.9}}).lkgAgeSeconds, 12);
    // A number sent as a string is not converted; the policy stays and its sequence falls back to
    // 0.
    EXPECT_EQ(read({{"kill_switch_policy", {{"sequence", "3"}}}}).killSwitchPolicy->sequence, 0);

    // Four rows go in and two come out. Row "a" survives its bad count, which becomes 0, while the
    // row with a numeric policy_id and the bare 7 are dropped.
    const auto rows = read({{"scenario_policies",
                             {{{"policy_id", "a"}, {"candidate_count", "many"}},
                              {{"policy_id", 5}},
                              7,
                              {{"policy_id", "b"}, {"fallback_kind", "direct"}}}}})
                          .scenarioPolicies;
    ASSERT_EQ(rows->size(), 2);
    EXPECT_EQ(rows->first().candidateCount, 0);
    // Compared as text, so the order of the keys counts as well as the defaults written for what
    // the row left out.
    EXPECT_EQ(jsonText(rows->last().toJson()),
              QStringLiteral(R"({"policy_id":"b","schema_version":0,"sequence":0,"active_since_unix":0,)"
                             R"("scheduler_kind":"","candidate_count":0,"fallback_kind":"direct"})"));
    EXPECT_EQ(rows->first().text(),
              QStringLiteral("ScenarioPolicyStatus(policyId=a, schemaVersion=0, sequence=0, schedulerKind=, "
                             "fallbackKind=null, candidateCount=0)"));
    EXPECT_EQ(bridge.count("phase-C row parse failed; dropping: "), 1);
}

TEST_F(BundleTest, AnEngagedSwitchHoldsWhateverTheCoreTellsLater) {
    BundleRuntimeService& runtime = client->runtime;
    int statuses = 0;
    const Subscription counting = runtime.status().observe([&](const auto&) { ++statuses; });
    runtime.startPeriodicPoll();
    settle();
    // Forgets the notices of the first poll, so that the 1 below belongs to the engaging status
    // alone.
    statuses = 0;
    bridge.answer("vlk_bundle_status", {{"kill_switch_engaged", true}, {"kill_switch_policy", policyOf(4)}});
    // However many polls fall in these three seconds, the observer is told once and the client
    // disconnected once.
    clock.advance(std::chrono::seconds(3));
    settle();
    EXPECT_EQ(statuses, 1);
    EXPECT_EQ(client->disconnects, 1);

    // A switch without a name could never be cleared.
    for (const Json& later :
         {Json({{"running", true}}), Json({{"kill_switch_engaged", true}}), Json("no status")}) {
        // One answer leaves the switch out, one engages it without a policy and one is no object
        // at all. None may lift the switch or take the place of the owner with sequence 4.
        bridge.answer("vlk_bundle_status", later);
        clock.advance(std::chrono::seconds(1));
        settle();
        EXPECT_TRUE(runtime.isKillSwitchEngaged());
        EXPECT_EQ(runtime.currentKillSwitchOwner()->sequence, 4);
    }
    ASSERT_EQ(client->events.size(), 1);
    EXPECT_EQ(client->events.first().text(), QStringLiteral("KillSwitchEvent(engaged=true, switchId=stop)"));

    // The second call changes nothing: both together add one event, from 1 to 2, and no further
    // disconnect.
    runtime.markRemoteClearNeedsNewerCore();
    runtime.markRemoteClearNeedsNewerCore();
    settle();
    EXPECT_EQ(client->events.size(), 2);
    EXPECT_EQ(client->disconnects, 1);
    runtime.releaseKillSwitchForScopeChange();
    EXPECT_FALSE(runtime.isKillSwitchEngaged() || runtime.remoteClearNeedsNewerCore());
}

TEST_F(BundleTest, WhoeverConnectsLooksAtTheSwitchHimself) {
    BundleRuntimeService& runtime = client->runtime;
    // The switch latches, so it is released first; otherwise the second call would find it engaged
    // already and bring nothing new.
    const auto engage = [&] {
        runtime.releaseKillSwitchForScopeChange();
        bridge.answer("vlk_bundle_status",
                      {{"kill_switch_engaged", true}, {"kill_switch_policy", policyOf(1)}});
        runtime.refreshStatus();
    };
    auto suppression = runtime.suppressDisconnect();
    engage();
    settle();
    EXPECT_EQ(client->disconnects, 0);
    suppression.reset();
    engage();
    // There must be no settle() between engage() and this line, or the disconnect would run before
    // the suppression is held again.
    suppression = runtime.suppressDisconnect(); // before the disconnect has begun
    settle();
    EXPECT_EQ(client->disconnects, 0);
    // Two engagements and the release between them make three; the very first release finds
    // nothing to release.
    EXPECT_EQ(client->events.size(), 3);
}

TEST_F(BundleTest, TheCoreGetsFiveMebibytesAtMost) {
    const auto load = [this](qsizetype size) {
        Json envelopes = Json::array({{{"bundle_id", "big"}, {"payload_kind", "flow_persona"}, {"pad", ""}}});
        // With pad still empty, the serialised size is all the overhead. Each x adds exactly one
        // byte, so the result has the wanted size to the byte.
        envelopes[0]["pad"] = std::string(size - jsonBytes(envelopes).size(), 'x');
        return await(client->runtime.loadMany(envelopes));
    };
    // 5 * 1024 * 1024 = 5242880 bytes are still taken; one more is refused.
    EXPECT_EQ(load(5'242'880), 1);
    const int calls = bridge.calls("vlk_bundle_load_many");
    try {
        load(5'242'881);
        FAIL();
    } catch (const Error& error) {
        EXPECT_EQ(error.text(),
                  QStringLiteral("bundle load_many input exceeds 5 MiB cap (5242881 UTF-8 bytes; "
                                 "5242881 UTF-16 units)"));
    }
    // The count is unchanged because the size is checked before the core is called.
    EXPECT_EQ(bridge.calls("vlk_bundle_load_many"), calls);
}

TEST_F(BundleTest, TheEventLoopGoesOnWhileTheCoreActivates) {
    bridge.control({{"calls", {{"vlk_bundle_activate", {{"delay_ms", 200}}}}}});
    const Task<int> activating = client->runtime.activate(QStringLiteral("unknown"));
    // Were the core called on this thread, activate() would return only after the 200 ms, with
    // nothing left to wait for.
    EXPECT_FALSE(activating.isFinished());
    EXPECT_EQ(await(activating), -1);
    EXPECT_EQ(
        bridge.count("[BundleRuntime] activate failed: rc=-1 last_error=bundle \"unknown\" is not staged"),
        1);
}

TEST(BundleRuntime, ACoreThatLacksAFunctionTakesNoBundles) {
    Bridge bridge(VLKCORE_partial_bundles);
    bridge.load();
    FakeServiceCalls calls;
    FakeClock clock;
    SeededRandom random{1};
    const QTemporaryDir folder;
    BundleClient client(bridge, calls, clock, random, folder.path());
    client.runtime.startPeriodicPoll();
    EXPECT_EQ(await(client.runtime.loadMany(Json::array())), -4);
    EXPECT_EQ(await(client.runtime.activate(QStringLiteral("b"))), -4);
    EXPECT_EQ(client.runtime.updateClientIdentity({.nodeId = QStringLiteral("a:1")}), -2);
    clock.advance(std::chrono::seconds(2));
    client.enter(QStringLiteral("a"));
    client.fetch();
    // Without the functions the client asks the service nothing, and connecting stays allowed.
    EXPECT_TRUE(calls.sent.empty());
    EXPECT_TRUE(client.mayConnect(QStringLiteral("a:1")));

    client.runtime.applyJournaledKillSwitch({{"sequence", 4}, {"payload", policyOf(4)}}); // by a newer core
    client.fetch();
    EXPECT_TRUE(client.runtime.remoteClearNeedsNewerCore());
}

TEST(BundleRuntime, ACoreThatCannotReleaseTheClientHasToBeReplaced) {
    Bridge bridge(VLKCORE_without_clearing);
    bridge.load();
    FakeServiceCalls calls;
    FakeClock clock;
    SeededRandom random{1};
    const QTemporaryDir folder;
    BundleClient client(bridge, calls, clock, random, folder.path());
    client.enter(QStringLiteral("a"));
    bridge.answer("vlk_bundle_status", {{"kill_switch_engaged", true}, {"kill_switch_policy", policyOf(4)}});
    client.runtime.refreshStatus();
    // The service says with authority that the policy's own scope is no longer engaged. The switch
    // must hold all the same, since this core cannot clear it, and the client marks that a newer
    // one is needed.
    calls.answers[fetchAction] = {
        {"kill_switch_state",
         {{"authoritative", true}, {"engaged", false}, {"evaluated_scopes", Json::array({"global"})}}}};
    client.fetch();
    EXPECT_TRUE(client.runtime.isKillSwitchEngaged());
    EXPECT_TRUE(client.runtime.remoteClearNeedsNewerCore());
}

} // namespace vossik
