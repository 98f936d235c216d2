#include "connection/flow_observability.h"

#include "connection/flow_records.h"
#include "tests/core_bridge/bridge.h"
#include "tests/foundation/test_client.h"
#include "tests/identity/fake_service_calls.h"

#include <gmock/gmock.h>

namespace vossik {

using namespace std::chrono_literals;

namespace {

const QString ingest = QStringLiteral("client.telemetry.ingest");

// Closed connections whose identifiers end with these digits.
Json flowsOf(const std::vector<int>& numbers) {
    Json flows = Json::array();
    for (const int number : numbers)
        flows.push_back({{"flow_id", QStringLiteral("%1").arg(number, 32, 10, QChar(u'0'))},
                         {"close_unix_ms", 1000 + number},
                         {"bytes_up", 5},
                         {"destination", "secret.example:443"}});
    return flows;
}

} // namespace

TEST(FlowRecords, KeepOnlyWhatTheServiceTakes) {
    Json record = flowsOf({1})[0];
    record["flow_id"] = " ABCDEF00000000000000000000000001";
    record["record_revision"] = 4294967296;
    record["close_reason"] = std::string(300, 'x');
    record["user"] = nullptr;
    record["timeline_events_dropped"] = 4294967290;
    for (int i = 0; i < 40; ++i)
        record["timeline"].push_back(
            {{"sequence", i}, {"elapsed_ms", i}, {"kind", i == 3 ? "thought" : "closed"}, {"host", "a"}});
    record["peer_flow_correlation_attempts"] = {{{"sequence", 1},
                                                 {"peer_flow_correlation_id", std::string(32, 'A')},
                                                 {"protocol", "Morvane"},
                                                 {"outcome", "Opened"},
                                                 {"opened", true}},
                                                {{"sequence", 0}}};
    const Json flow = *sanitizeClosedFlow(record);
    EXPECT_EQ(recordKeyOf(flow), QStringLiteral("abcdef00000000000000000000000001:1"));
    EXPECT_EQ(flow["close_reason"].get<std::string>().size(), 256u);
    EXPECT_FALSE(flow.contains("destination") || flow.contains("user"));
    EXPECT_EQ(flow["timeline"].size(), 31u);
    EXPECT_EQ(flow["timeline"][0], Json({{"sequence", 0}, {"elapsed_ms", 0}, {"kind", "closed"}}));
    EXPECT_EQ(flow["timeline_events_dropped"], 4294967295);
    EXPECT_EQ(flow["peer_flow_correlation_attempts"][0]["outcome"], "opened");
    EXPECT_EQ(flow["peer_flow_correlation_attempts_dropped"], 1);
    EXPECT_EQ(*sanitizeClosedFlow(flow), flow);
    record["close_unix_ms"] = 0;
    EXPECT_FALSE(sanitizeClosedFlow(record));
}

struct FlowObservabilityTest : testing::Test {
    FlowObservabilityTest() {
        bridge.load();
        answer(1, 0);
        restart();
    }
    void restart() {
        flows.reset();
        flows =
            std::make_unique<FlowObservability>(FlowObservability::Services{.accountBound = accountBound,
                                                                            .sender = sender,
                                                                            .core = core,
                                                                            .airport = airport,
                                                                            .userId = [this] { return user; },
                                                                            .clock = client.clock,
                                                                            .random = client.random,
                                                                            .journalKey = client.journalKey,
                                                                            .logFolder = folder.path(),
                                                                            .log = client.log});
    }
    // What the core holds with each question; the last answer stays.
    void hold(const std::vector<std::vector<int>>& answers) {
        Json results = Json::array();
        for (const auto& numbers : answers)
            results.push_back({{"flows", flowsOf(numbers)}});
        bridge.control({{"calls",
                         {{"vlk_query_pending_flows", {{"results", results}}},
                          {"vlk_acknowledge_uploaded_flows", {{"result", 0}}}}}});
    }
    void answer(int accepted, int rejected) {
        calls.answers[ingest] = {{"acknowledged", true},
                                 {"retryable", false},
                                 {"accepted", accepted},
                                 {"rejected", rejected},
                                 {"permanently_rejected", rejected > 0}};
    }
    const Json& sent() const { return calls.sent.back().second; }

    QTemporaryDir folder;
    TestClient client{folder};
    Bridge bridge;
    CoreFlows core{bridge.bindings};
    FakeServiceCalls calls;
    TelemetrySender sender{calls, false};
    AirportConfig airport;
    AccountBoundList accountBound;
    QString user = QStringLiteral("7");
    std::unique_ptr<FlowObservability> flows;
};

TEST_F(FlowObservabilityTest, SendsABatchUntilTheServiceHasIt) {
    hold({{1}});
    calls.refuse(ingest, 5000);
    EXPECT_FALSE(await(flows->runUploadCycle()));
    EXPECT_EQ(sent()["kind"], "flow");
    EXPECT_EQ(sent()["events"].size(), 1u);
    EXPECT_FALSE(sent()["events"][0].contains("destination"));
    const Json payloadId = sent()["payload_id"];
    EXPECT_EQ(bridge.calls("vlk_acknowledge_uploaded_flows"), 0);

    calls.failures.clear();
    restart();
    hold({{}});
    EXPECT_TRUE(await(flows->runUploadCycle()));
    EXPECT_EQ(calls.sent.size(), 2u);
    EXPECT_EQ(sent()["payload_id"], payloadId);
    EXPECT_EQ(bridge.calls("vlk_acknowledge_uploaded_flows"), 1);

    // What the service refuses for good is done too.
    hold({{2}, {}});
    answer(0, 1);
    client.clock.advance(210s);
    settle();
    EXPECT_EQ(calls.sent.size(), 3u);
    EXPECT_EQ(sent()["events"].size(), 1u);
    client.clock.advance(210s);
    settle();
    EXPECT_EQ(calls.sent.size(), 3u);
    hold({{3}, {}});
    calls.refuse(ingest, 4001);
    client.clock.advance(210s);
    settle();
    client.clock.advance(210s);
    settle();
    EXPECT_EQ(calls.sent.size(), 4u);
}

TEST_F(FlowObservabilityTest, BeginsAnewAfterADamagedOutbox) {
    hold({{1}});
    calls.refuse(ingest, 5000);
    await(flows->runUploadCycle());
    calls.failures.clear();
    const QString path = folder.filePath(QStringLiteral("flow-observability-outbox.enc"));
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::ReadWrite) && file.seek(40) && file.putChar('?'));
    file.close();
    restart();
    // Nobody knows any more whose flow the first one was.
    hold({{1}, {}, {2}});
    await(flows->runUploadCycle());
    ASSERT_EQ(calls.sent.size(), 2u);
    EXPECT_EQ(sent()["events"][0]["close_unix_ms"], 1002);
    EXPECT_TRUE(QFile::exists(path + QStringLiteral(".damaged")));
    hold({{}});
    await(flows->leaveAccount());
    EXPECT_TRUE(QDir(folder.path()).entryList({QStringLiteral("flow-*")}).isEmpty());
}

TEST_F(FlowObservabilityTest, NeverSendsTheFlowsOfAnotherAccount) {
    hold({{1}});
    calls.refuse(ingest, 5000);
    await(flows->runUploadCycle());
    calls.failures.clear();
    // Without a sign-out, as after a crash.
    restart();
    user = QStringLiteral("8");
    hold({{}});
    await(flows->runUploadCycle());
    EXPECT_EQ(calls.sent.size(), 1u);

    hold({{2}, {}});
    await(flows->leaveAccount());
    EXPECT_EQ(bridge.calls("vlk_acknowledge_uploaded_flows"), 1);
    user = QStringLiteral("9");
    await(flows->runUploadCycle());
    EXPECT_EQ(calls.sent.size(), 1u);

    // A core that does not forget them has nothing sent, also by the next start.
    hold({{3}});
    bridge.control({{"calls",
                     {{"vlk_query_pending_flows", {{"result", {{"flows", flowsOf({3})}}}}},
                      {"vlk_acknowledge_uploaded_flows", {{"result", -1}}}}}});
    await(flows->leaveAccount());
    restart();
    EXPECT_FALSE(await(flows->runUploadCycle()));
    EXPECT_EQ(calls.sent.size(), 1u);
}

} // namespace vossik
