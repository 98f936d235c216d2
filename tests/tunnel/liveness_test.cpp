/*
 * These tests run a connected client on a clock that they move by hand and change what the probe
 * of its node answers. Bad answers show in the state as a silent node and, if they go on, in the
 * log and reports as a recovery. Later tests offer a better entry and count core starts to see
 * whether the client moves. Order matters: what is set before the clock advances is what the next
 * look finds.
 */
#include "tests/tunnel/tunnel_bench.h"

namespace vossik {
namespace {

using namespace std::chrono_literals;

class LivenessTest : public TunnelBench {
protected:
    // Counted by the wording of a log line: if that changes, the tests that expect 0 would still
    // pass.
    auto attempts() const { return count("Core crashed, recovery attempt"); }
    // Raises the flag before it waits, so that a test can act while the question is still open.
    Task<std::shared_ptr<const void>> openSlowly() {
        isAsking = true;
        co_await clock.sleep(3s);
        co_return nullptr;
    }
    bool isAsking = false; // the better entry
};

TEST_F(LivenessTest, GetsASilentNodeBackOrSaysThatItIsGone) {
    ASSERT_TRUE(connect());
    clock.advance(1s);
    liveness = dead;
    // The look in the first second was good. By 35 s one has failed and is forgiven, by 65 s a
    // second marks the node silent, and by 95 s a third brings a recovery.
    clock.advance(34s);
    EXPECT_FALSE(service->state().isNodeSilent) << "once is nothing";
    clock.advance(30s);
    EXPECT_TRUE(service->state().isNodeSilent);
    EXPECT_EQ(attempts(), 0);
    clock.advance(30s);
    EXPECT_EQ(attempts(), 1) << "a doubtful node is asked with every look";
    EXPECT_EQ(reports.count("tunnel_stale_liveness_recovery"), 1);
    EXPECT_EQ(reports.count("core_unexpected_stop"), 0);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
    EXPECT_TRUE(service->state().isNodeSilent) << "only the core has come back";

    liveness = alive;
    clock.advance(31s);
    EXPECT_FALSE(service->state().isNodeSilent);
    // The good answer gives back the one attempt spent of three, so the long silence below starts
    // with a full budget.
    EXPECT_TRUE(hasLine("refunding recovery budget (was 1/3)"));

    liveness = dead;
    clock.advance(20min);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
    EXPECT_EQ(system.ourPort, std::nullopt);
    EXPECT_TRUE(lastError().contains(QStringLiteral("Oslo")));
    EXPECT_EQ(diagnoseConnectFailure(lastError()).kind, ConnectionFailureKind::connectTimeout);
}

TEST_F(LivenessTest, TellsAtOnceOfADeadNode) {
    // Set before connecting, so the very first look fails: a node that has not answered yet gets
    // no second chance.
    liveness = dead;
    ASSERT_TRUE(connect());
    clock.advance(1s);
    EXPECT_TRUE(service->state().isNodeSilent);
    liveness = alive;
    clock.advance(30s);
    EXPECT_FALSE(service->state().isNodeSilent);
}

TEST_F(LivenessTest, KnowsAtOnceThatARecoveredNodeAnswers) {
    ASSERT_TRUE(connect());
    clock.advance(1s);
    liveness = dead;
    const Subscription recovery = service->observe([this](const ConnectionState& state) {
        if (state.autoReconnectPending)
            liveness = alive;
    });
    while (attempts() == 0)
        clock.advance(1s);
    // Five seconds are too few for the next regular look, about 30 s away, so the mark can go only
    // by a probe made right after the recovery.
    clock.advance(5s);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
    EXPECT_FALSE(service->state().isNodeSilent);
}

// It takes connections, which the core does not blame on the node.
TEST_F(LivenessTest, TellsOfANodeThatNeverAnswersButKeepsIt) {
    ASSERT_TRUE(connect());
    clock.advance(95s);
    // Unlike the dead outcome, this one marks the node silent but costs no recovery, even after an
    // hour.
    liveness = {.reason = QStringLiteral("transport_failed"), .stage = QStringLiteral("timeout")};
    clock.advance(3min);
    EXPECT_TRUE(service->state().isNodeSilent);
    clock.advance(1h);
    EXPECT_EQ(attempts(), 0);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
    liveness = alive;
    clock.advance(30s);
    EXPECT_FALSE(service->state().isNodeSilent);
}

TEST_F(LivenessTest, BlamesTheNodeForNothingElse) {
    ProbeOutcome late = dead;
    late.stage = QStringLiteral("target_http");
    Json traffic = Json::array();
    // The count rises from 0 to 99 within one session, so each record shows more traffic than the
    // one before, which outweighs a dead probe.
    for (int bytes = 0; bytes < 100; ++bytes)
        traffic.push_back({{"schema_version", 1},
                           {"scope_id", "7"},
                           {"outbound_tag", "p0"},
                           {"connection_session_id", "session-1"},
                           {"download_bytes", bytes}});
    struct Case {
        const char* name;
        ProbeOutcome result;
        bool hasNetwork = true;
        Json script = Json::object();
    };
    for (const Case& c :
         {Case{"the computer has no network", dead, false}, Case{"the probe says nothing", ProbeOutcome()},
          Case{"what lies behind the node fails", late},
          Case{"traffic flows", dead, true, {{"calls", {{"vlk_egress_traffic", {{"results", traffic}}}}}}}}) {
        SCOPED_TRACE(c.name);
        // Set anew for each case so that nothing is left from the last: the network missing in the
        // first is back in the second, as hasNetwork defaults to true.
        control(c.script);
        liveness = c.result;
        isOnline = c.hasNetwork;
        ASSERT_TRUE(connect());
        clock.advance(1s);
        EXPECT_FALSE(service->state().isNodeSilent);
        clock.advance(15min);
        EXPECT_EQ(attempts(), 0);
        EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
    }
}

TEST_F(LivenessTest, GoesBackToABetterEntry) {
    for (const TunnelMode mode : {TunnelMode::tun, TunnelMode::systemProxy}) {
        use(mode);
        ASSERT_TRUE(connect());
        const int starts = calls("vlk_begin");
        nodes.betterEntry = QStringLiteral("192.0.2.1");
        clock.advance(35s);
        EXPECT_EQ(calls("vlk_begin"), starts + 1) << storedText(mode).toStdString();
        EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
    }

    const auto goBackTo = [this](const char* entry) {
        nodes.betterEntry = QString::fromUtf8(entry);
        while (service->state().phase() == ConnectionPhase::connected)
            clock.advance(1s);
    };
    // Nobody has asked for it: it must not cost the user his connection,
    control({{"calls", {{"vlk_begin", {{"result", 3}}}}}});
    goBackTo("192.0.2.2");
    clock.advance(1s);
    // The move has just failed because the core would not start. From here on it can, and the
    // client has 15 s to get back by itself.
    control(Json::object());
    clock.advance(15s);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);

    // nor bring back one that he has ended.
    core.delays["vlk_begin"] = 10s;
    // The slow start leaves ten seconds in which the disconnect overtakes the move; its late end
    // must change nothing.
    goBackTo("192.0.2.3");
    service->disconnect().detach();
    core.delays.clear();
    clock.advance(2min);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
    EXPECT_EQ(system.ourPort, std::nullopt);
}

TEST_F(LivenessTest, GoesBackToNoEntryWhileTheCoreStopsAfterADisconnect) {
    ASSERT_TRUE(connect());
    const int starts = calls("vlk_begin");
    core.delays["vlk_end"] = 9s;
    nodes.betterEntry = QStringLiteral("192.0.2.1");
    nodes.openTunnel = [this](const QStringList&) { return openSlowly(); };
    // Small steps catch the question early. Its answer comes about 3 s later, while the core still
    // needs 9 s to stop.
    while (!isAsking)
        clock.advance(100ms);
    service->disconnect().detach();
    clock.advance(2min);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
    EXPECT_EQ(calls("vlk_begin"), starts);
}

TEST_F(LivenessTest, CutsOffNoDownloadOfAChainForABetterEntry) {
    nodes.exit = node("Exit", "192.0.2.9");
    ASSERT_TRUE(connect());
    const int starts = calls("vlk_begin");
    nodes.betterEntry = QStringLiteral("192.0.2.1");
    clock.advance(35s);
    EXPECT_TRUE(hasLine("the next connect will dial 192.0.2.1"));
    EXPECT_EQ(calls("vlk_begin"), starts);
}

TEST_F(LivenessTest, AsksWithTheNextLookAfterASleep) {
    ASSERT_TRUE(connect());
    clock.advance(65s);
    EXPECT_EQ(probes, 3);
    // After three good answers the look in these 30 s passes without a probe; the request makes
    // the next one ask.
    clock.advance(30s);
    EXPECT_EQ(probes, 3);
    service->requestExpeditedLivenessProbe();
    clock.advance(30s);
    EXPECT_EQ(probes, 4);
}

} // namespace
} // namespace vossik
