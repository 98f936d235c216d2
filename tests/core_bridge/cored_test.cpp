#include "core_bridge/cored_traffic_rate.h"
#include "tests/core_bridge/bridge.h"
#include "tests/support/fake_clock.h"
#include "tests/support/web_socket_server.h"

using namespace vossik;
using namespace std::chrono_literals;

namespace {

constexpr const char* secretName = "TOLVENAR_CORED_HMAC_SECRET";

class CoredTest : public testing::Test {
protected:
    CoredTest() { bridge.load(); }

    bool isTold(const char* part) const { return bridge.count(part) > 0; }
    void waitFor(const char* part) {
        runUntil([&] { return isTold(part); });
    }

    Bridge bridge;
    FakeClock clock;
    CoreCapabilities capabilities{bridge.bindings, bridge.log()};
    CoredClient client{bridge.bindings, capabilities, clock, bridge.log()};
};

} // namespace

TEST_F(CoredTest, SignsItsRequests) {
    EXPECT_THROW(await(client.fetchSnapshot()), CoredFailure);
    qputenv(secretName, "s3cret");
    SystemClock now;
    CoredClient signer(bridge.bindings, capabilities, now, bridge.log());
    signer.start();
    qputenv(secretName, "wrong");
    CoredClient stranger(bridge.bindings, capabilities, now, bridge.log());
    stranger.start();
    qunsetenv(secretName);
    EXPECT_TRUE(isTold("[CoredClient] started, listening on 127.0.0.1:"));
    EXPECT_TRUE(isTold("[CoredClient] picked up existing daemon on 127.0.0.1:"));
    EXPECT_GT(await(signer.fetchSnapshot()).snapshotAtUnix, 0);
    try {
        await(stranger.fetchSnapshot());
        FAIL();
    } catch (const CoredFailure& failure) {
        EXPECT_TRUE(failure.text().startsWith(QStringLiteral("CoredFailure(cored HTTP error [401]: ")));
    }
    int snapshots = 0;
    const TrafficStream stream(signer, {[&](const TrafficSnapshot&) { ++snapshots; }, {}});
    runUntil([&] { return snapshots == 1; });
}

TEST_F(CoredTest, EndsItsRequestsWithItself) {
    WebSocketServer silent;
    bridge.answer("vlk_cored_listening_port", silent.url().port());
    auto shortLived = std::make_unique<CoredClient>(bridge.bindings, capabilities, clock, bridge.log());
    shortLived->start();
    const Task<TrafficSnapshot> fetching = shortLived->fetchSnapshot();
    shortLived.reset();
    EXPECT_THROW(await(fetching), Ended);
}

TEST_F(CoredTest, WaitsThreeSecondsForAWholeAnswer) {
    WebSocketServer slow;
    bridge.answer("vlk_cored_listening_port", slow.url().port());
    client.start();
    const Task<TrafficSnapshot> fetching = client.fetchSnapshot();
    slow.peer().write("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n");
    for (int second = 1; second <= 3; ++second) {
        EXPECT_FALSE(fetching.isFinished());
        slow.peer().write(" ");
        settle();
        clock.advance(1s);
    }
    EXPECT_THROW(await(fetching), CoredFailure);
}

TEST_F(CoredTest, PollsWhenTheDaemonShutsDownAndEndsWhenItStaysAway) {
    int snapshots = 0;
    QString failure;
    const TrafficStream stream(client, {[&](const TrafficSnapshot&) { ++snapshots; },
                                        [&](std::exception_ptr error) { failure = errorText(error); }});
    runUntil([&] { return snapshots == 1; });
    const int port = bridge.bindings.coredListeningPort();
    bridge.bindings.coredStop();
    waitFor("ws closed gracefully (code=1000)");
    waitFor("[CoredClient] polling fallback active (1Hz)");
    ASSERT_EQ(bridge.bindings.functions().vlk_cored_start(std::uint16_t(port)), port);
    clock.advance(1s);
    runUntil([&] { return snapshots == 2; });
    bridge.bindings.coredStop();
    for (const char* line : {"poll failure 1/5: ", "poll failure 2/5: ", "poll failure 3/5: ",
                             "poll failure 4/5: ", "poll giving up after 5 failures — closing stream"}) {
        clock.advance(1s);
        waitFor(line);
    }
    EXPECT_TRUE(failure.startsWith(QStringLiteral("CoredFailure(cored HTTP error: socket: ")));
}

TEST_F(CoredTest, ReconnectsWithGrowingPauses) {
    // A daemon that is said to run on a port where nothing listens.
    bridge.answer("vlk_cored_listening_port", 1);
    const TrafficStream stream(client, {[](const TrafficSnapshot&) {}, [](std::exception_ptr) {}});
    int failures = 1;
    for (const auto pause : {1s, 2s, 4s, 8s, 16s}) {
        runUntil([&] { return bridge.count("[CoredClient] ws attach failed: ") == failures; });
        clock.advance(pause - 1ms);
        settle();
        EXPECT_EQ(bridge.count("[CoredClient] ws attach failed: "), failures);
        clock.advance(1ms);
        ++failures;
    }
    waitFor(
        "[CoredClient] ws permafail after 6 attempts — falling back to polling for the rest of the stream");
    EXPECT_EQ(bridge.count("[CoredClient] ws attach failed: "), 6);
}

TEST_F(CoredTest, GivesRatesOfEachOutbound) {
    WebSocketServer daemon;
    bridge.answer("vlk_cored_listening_port", daemon.url().port());
    CoredTrafficRate rate(client, [] { return QStringLiteral("p_node"); }, bridge.log());
    QList<CoredTrafficRate::Rates> told;
    const Subscription subscription =
        rate.rates().observe([&](const CoredTrafficRate::Rates& rates) { told += rates; });
    rate.start();
    rate.start();
    EXPECT_EQ(bridge.count("[CoredTrafficRate] started"), 1);
    daemon.peer().write(daemon.response());
    for (const char* snapshot :
         {R"({"snapshot_at_unix":10,"per_tag":{"p0":{"upload_bytes":100}}})", "no snapshot",
          R"({"snapshot_at_unix":10,"per_tag":{"p0":{"upload_bytes":900}}})",
          R"({"snapshot_at_unix":12,"per_tag":{"p0":{"upload_bytes":1000},"d0":{},"x":1}})",
          R"({"snapshot_at_unix":13,"per_tag":{"p0":{"upload_bytes":5}}})"})
        daemon.peer().write(WebSocketServer::frame('\x81', snapshot));
    runUntil([&] { return told.size() == 2; });
    const CoredTrafficRate::Rate node{50, 0};
    EXPECT_EQ(told[0], (CoredTrafficRate::Rates{{QStringLiteral("p0"), node},
                                                {QStringLiteral("d0"), {}},
                                                {QStringLiteral("p_node"), node}}));
    EXPECT_EQ(told[1], (CoredTrafficRate::Rates{{QStringLiteral("p0"), {}}, {QStringLiteral("p_node"), {}}}));
    EXPECT_EQ(bridge.count("[CoredClient] ws decode error: "), 1);

    daemon.peer().write(WebSocketServer::frame('\x88', QByteArray::fromHex("0fa1")));
    waitFor("[CoredClient] ws closed by peer (code=4001) — scheduling reconnect");
    rate.stop();
    EXPECT_TRUE(rate.rates().value().empty());
}
