#include "core_bridge/core_capabilities.h"
#include "core_bridge/core_flows.h"
#include "core_bridge/core_log_bridge.h"
#include "core_bridge/core_traffic.h"
#include "tests/core_bridge/bridge.h"
#include "tests/support/fake_clock.h"

using namespace vossik;
using namespace std::chrono_literals;

TEST(CoreCapabilities, AreOffUnlessTheCoreSaysSoInTheKnownForm) {
    const auto routing = [](const char* text) {
        return routingCapabilities(Json{{"routing", parseJsonOrThrow(QByteArrayView(text))}});
    };
    const RoutingCapabilities none;
    EXPECT_EQ(routingCapabilities(std::nullopt), none);
    for (const char* text :
         {"[]", R"({"schema_version":2,"ip_if_non_match_supported":true,"regex_supported":true})",
          R"({"schema_version":1.0,"ip_if_non_match_supported":true,"regex_supported":true})",
          R"({"schema_version":1,"ip_if_non_match_supported":true,"regex_supported":"true"})"})
        EXPECT_EQ(routing(text), none) << text;
    EXPECT_EQ(routing(R"({"schema_version":1,"ip_if_non_match_supported":true,"regex_supported":false,
                          "tun_rule_routing_supported":true,"hot_reload_supported":"true"})"),
              (RoutingCapabilities{.ipIfNonMatch = true, .tunRuleRouting = true}));

    const auto chain = [](const Json& record) {
        return outboundChainCapabilities(Json{{"outbound_chain", record}});
    };
    EXPECT_EQ(chain({{"schema_version", 1.0}, {"supported", "true"}, {"max_hops", "3"}, {"tcp", true}}),
              (OutboundChainCapabilities{.schemaVersion = QStringLiteral("1.0"), .maxHops = 3, .tcp = true}));
    EXPECT_EQ(chain({{"max_hops", 2.9}}).maxHops, 2);
    EXPECT_EQ(chain({{"max_hops", "x"}}).maxHops, 0);
}

TEST(CoreCapabilities, NameEachListenerPortOnce) {
    EXPECT_EQ(localListenerPorts({8, 1080, 8}, 1080, 81), QList<int>({8, 1080, 81}));
}

TEST(CoreCapabilities, TellTheContractOnceForTheSameStatus) {
    Bridge bridge;
    CoreCapabilities capabilities(bridge.bindings, bridge.log());
    EXPECT_EQ(capabilities.runtimeStatus(), std::nullopt);
    bridge.load();
    const auto read = [&](const Json& status) {
        bridge.lines.clear();
        bridge.answer("vlk_runtime_status", status);
        capabilities.runtimeStatus();
        return bridge.lines.join(u'\n');
    };
    const Json sound{{"contract_version", 3}, {"core_version", "null"}};
    EXPECT_EQ(read(sound), QStringLiteral("[NativeCore] Runtime contract: source=desktop-runtime-status "
                                          "contract=3 minClient=- core=unknown"));
    EXPECT_EQ(read(sound), QString());
    EXPECT_TRUE(read({{"contract_version", "2"}, {"minimum_client_contract_version", 4}})
                    .startsWith(QStringLiteral("[NativeCore] Runtime contract is older than expected: ")));
    EXPECT_TRUE(read({{"contract_version", 3}, {"minimum_client_contract_version", 4}})
                    .startsWith(QStringLiteral("[NativeCore] Kernel requires client contract v4, ")));
    read(false);
    EXPECT_EQ(capabilities.runtimeStatus()->at("minimum_client_contract_version"), 4);

    bridge.lines.clear();
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(capabilities.runtimeCapabilities(true));
    EXPECT_EQ(bridge.count("[NativeCore] Runtime contract: source=desktop-capabilities"), 2);
    EXPECT_TRUE(capabilities.mixedInboundSupported());
}

TEST(CoreFlows, KeepTheLatestOfTheRecords) {
    Bridge bridge;
    CoreFlows flows(bridge.bindings);
    EXPECT_EQ(flows.recentFlowsJson(8), std::nullopt);
    bridge.load();
    Json list = Json::array();
    for (int i = 0; i < 250; ++i)
        list.push_back(i);
    bridge.answer("vlk_query_recent_flows", {{"flows", list}});
    const Json recent = flows.recentFlowsJson(1000).value();
    EXPECT_EQ(recent["flows"].size(), 200);
    EXPECT_EQ(recent["flows"].front(), 50);
    EXPECT_TRUE(flows.pendingFlowsJson()->contains("pending"));
}

TEST(CoreFlows, TellReportsNothingOfTheAddresses) {
    Bridge bridge;
    bridge.load();
    CoreFlows flows(bridge.bindings);
    Json list = Json::array();
    for (int i = 0; i < 8; ++i)
        list.push_back({{"flow_id", std::string(100, 'a')},
                        {"host", "a.test"},
                        {"last_error", "dial tcp 93.184.216.34:443: timeout"},
                        {"close_unix_ms", i * 1000}});
    bridge.answer("vlk_query_recent_flows", {{"flows", list}});
    const Json expected = {{"flow_id", std::string(96, 'a')},
                           {"last_error", "dial tcp <ip-redacted>:443: timeout"},
                           {"close_unix_ms", 0}};
    EXPECT_EQ(flows.summarizeRecentFlows().size(), 4);
    EXPECT_EQ(flows.summarizeRecentFlows().front(), expected);
    EXPECT_EQ(flows.summarizeRecentFlows(std::chrono::system_clock::time_point(6s)).size(), 2);
}

TEST(CoreFlows, AcknowledgeWholeBatchesOfValidKeys) {
    Bridge bridge;
    bridge.load();
    CoreFlows flows(bridge.bindings);
    const QString id = QStringLiteral("0123456789abcdef0123456789abcdef");
    const QString good = id + QStringLiteral(":4294967295");
    for (const QString& bad :
         {id.toUpper() + QStringLiteral(":1"), id, QStringLiteral(":1"), id + QStringLiteral(":0"),
          id + QStringLiteral(":4294967296"), id + QStringLiteral(":+1"), id + QStringLiteral(":")})
        EXPECT_FALSE(flows.acknowledgeUploadedFlows({good, bad})) << bad.toStdString();
    EXPECT_FALSE(flows.acknowledgeUploadedFlows({}));
    EXPECT_FALSE(flows.acknowledgeUploadedFlows(QStringList(501, good)));
    EXPECT_EQ(bridge.calls("vlk_acknowledge_uploaded_flows"), 0);
    EXPECT_TRUE(flows.acknowledgeUploadedFlows(QStringList(500, good)));
}

namespace {

class LogBridgeTest : public testing::Test, protected CoreLogBridgeHost {
protected:
    LogBridgeTest() {
        bridge.load();
        logBridge.setCoreLogPath(path);
        initialization.complete(true);
    }
    bool isDebugLoggingGranted() const override { return isGranted; }
    bool isCoreInitialized() const override { return initialization.task().isFinished(); }
    Task<bool> ensureCoreInitialized() override { return initialization.task(); }
    void onCoreLogLine(const QString& line) override { guarded += line; }

    void append(const QByteArray& text) const {
        QFile file(path);
        file.open(QIODevice::Append);
        file.write(text);
    }
    // What a second brings.
    QStringList copied() {
        guarded.clear();
        clock.advance(1s);
        return guarded;
    }
    static QStringList texts(std::initializer_list<const char*> list) {
        QStringList result;
        for (const char* text : list)
            result += QString::fromUtf8(text);
        return result;
    }

    Bridge bridge;
    FakeClock clock;
    bool isGranted = true;
    Completer<bool> initialization;
    QStringList guarded;
    const QString path = bridge.dataFolder() + QStringLiteral("/core.log");
    CoreLogBridge logBridge{bridge.bindings, clock, *this, bridge.log()};
};

} // namespace

TEST_F(LogBridgeTest, CopiesNewWholeLines) {
    append("old\n");
    await(logBridge.syncCoreDebugLogging(true));
    append("first\r\n\nsecond \xE4");
    EXPECT_EQ(copied(), texts({"first"}));
    EXPECT_TRUE(bridge.hasLine("[CoreText] first"));
    EXPECT_EQ(copied(), QStringList());
    append("\xB8\xAD\n");
    EXPECT_EQ(copied(), texts({"second 中"}));
    QFile::resize(path, 0);
    append("again\n");
    EXPECT_EQ(copied(), texts({"again"}));
    append("last\n");
    guarded.clear();
    await(logBridge.syncCoreDebugLogging(false));
    EXPECT_EQ(guarded, texts({"last"}));
    append("silent\n");
    EXPECT_EQ(copied(), QStringList());
    await(logBridge.syncCoreDebugLogging(true));
    append("new\n");
    EXPECT_EQ(copied(), texts({"new"}));
    isGranted = false;
    append("secret\n");
    EXPECT_EQ(copied(), QStringList());
}

TEST_F(LogBridgeTest, StaysOffWhenTheGrantWentWhileTheCoreStarted) {
    initialization = {};
    const Task<> on = logBridge.syncCoreDebugLogging(true);
    isGranted = false;
    const Task<> off = logBridge.syncCoreDebugLogging(false);
    initialization.complete(true); // off, as the grant is now
    await(on);
    await(off);
    EXPECT_EQ(bridge.calls("vlk_set_file_log_enabled"), 0);
}

TEST_F(LogBridgeTest, SkipsAnOversizedBacklog) {
    logBridge.startLogBridge(CoreLogBridge::From::now);
    append(QByteArray(5 * 1024 * 1024, 'x') + "\nend\n");
    EXPECT_EQ(copied().last(), QStringLiteral("end"));
    EXPECT_TRUE(bridge.hasLine("[NativeCore] Core log bridge skipped oversized backlog (4980741 bytes)"));
}

TEST(CoreTraffic, TurnsCountersIntoRates) {
    Bridge bridge;
    FakeClock clock;
    CoreTraffic traffic(bridge.bindings, clock, bridge.log());
    EXPECT_EQ(traffic.queryTrafficRates(true), TrafficRates());
    bridge.load();
    const auto sample = [&](std::int64_t uploaded, std::int64_t downloaded) {
        bridge.control(
            {{"calls", {{"vlk_qu", {{"result", uploaded}}}, {"vlk_qd", {{"result", downloaded}}}}}});
        return traffic.queryTrafficRates(true);
    };
    EXPECT_EQ(sample(1000, 0), TrafficRates());
    EXPECT_EQ(sample(5000, 0), TrafficRates()); // at the same moment
    clock.advance(2s);
    EXPECT_EQ(sample(1000 + 3145728, 1048576), (TrafficRates{1.5, 0.5}));
    clock.advance(1s);
    EXPECT_EQ(sample(4000000, 1048570), TrafficRates());
    EXPECT_EQ(bridge.count("traffic counter rollback detected (deltaUp=853272, deltaDown=-6)"), 1);
    clock.advance(1s);
    EXPECT_EQ(sample(4000000, 1048570 + 1048576), (TrafficRates{0, 1}));
}

TEST(CoreTraffic, TellsEgressOfThisSessionAlone) {
    Bridge bridge;
    bridge.load();
    FakeClock clock;
    CoreTraffic traffic(bridge.bindings, clock, bridge.log());
    const QString session = QStringLiteral("session-0");
    ASSERT_EQ(await(bridge.bindings.start(Bridge::configuration())).status, 0);
    EXPECT_TRUE(traffic.queryEgressTraffic(session, false));
    EXPECT_FALSE(traffic.queryEgressTraffic(session, true));
    EXPECT_FALSE(traffic.queryEgressTraffic(QStringLiteral("session-1"), false));
    const Json sound{{"schema_version", 1},
                     {"scope_id", "123"},
                     {"outbound_tag", "p0"},
                     {"connection_session_id", "session-0"},
                     {"download_bytes", 5}};
    bridge.answer("vlk_egress_traffic", sound);
    EXPECT_EQ(traffic.queryEgressTraffic(session, false)->downloadBytes, 5);
    const Json changes[] = {
        {{"schema_version", 3}},  {{"scope_id", "0123"}},   {{"scope_id", "123456789012345678901"}},
        {{"outbound_tag", "d0"}}, {{"download_bytes", -1}}, {{"download_bytes", 1.5}}};
    for (const Json& change : changes) {
        Json record = sound;
        record.update(change);
        bridge.answer("vlk_egress_traffic", record);
        EXPECT_FALSE(traffic.queryEgressTraffic(session, false)) << change;
    }
}

TEST(LiveTraffic, AddsUpWhatItSamples) {
    FakeClock clock;
    LiveTraffic live(clock, [] { return TrafficRates{1, 0.5}; });
    LiveTrafficSample last;
    const Subscription subscription =
        live.samples().listen([&](const LiveTrafficSample& sample) { last = sample; });
    live.start(clock.now() - 10s);
    clock.setNow(clock.now() + 24h);
    clock.advance(3s);
    live.stop();
    clock.advance(3s);
    EXPECT_EQ(last.secondsConnected, 13);
    EXPECT_EQ(last.uploaded, 3);
    EXPECT_EQ(last.downloaded, 1.5);
}
