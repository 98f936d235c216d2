#include "base/async/worker.h"
#include "core_bridge/health_wait_worker.h"
#include "core_bridge/latency_probe.h"
#include "core_bridge/legacy_config_folders.h"
#include "tests/core_bridge/bridge.h"

#include <QElapsedTimer>

using namespace vossik;

namespace {

std::optional<ProbeResult> probe(const Bridge& bridge, std::uint32_t milliseconds = 50,
                                 std::function<bool()> isCancelled = {}) {
    return await(onWorker([path = bridge.bindings.libraryPath(), milliseconds, isCancelled] {
        return probeNode(CoreLibrary(path), QStringLiteral("{}"), milliseconds, isCancelled);
    }));
}

} // namespace

TEST(CoreCalls, LeaveTheEventLoopFreeAndReportLate) {
    Bridge bridge;
    bridge.load();
    bridge.control(
        {{"calls", {{"vlk_begin", {{"delay_ms", 300}, {"result", 7}, {"error", "port in use"}}}}}});
    const Task<NativeCallResult> start = bridge.bindings.start(Bridge::configuration());
    int turns = 0;
    while (turns < 20 && !start.isFinished()) {
        await(afterOthers());
        ++turns;
    }
    EXPECT_EQ(turns, 20); // the call is still out
    EXPECT_EQ(bridge.bindings.lastError(), std::nullopt);
    runUntil([&] { return bridge.hasLine("[VlkCore] start() -> 7 (worker isolate)"); });
    // A call that ends in the same turn of the event loop does not take its error away.
    await(bridge.bindings.stop());
    EXPECT_EQ(await(start).errorText, QStringLiteral("port in use"));
    EXPECT_EQ(bridge.bindings.lastError(), std::nullopt);
}

TEST(CoreCalls, ForgetOlderErrorsWithASuccess) {
    Bridge bridge;
    bridge.load();
    EXPECT_NE(await(bridge.bindings.reloadRouting(QStringLiteral("{}"))), 0);
    EXPECT_NE(await(bridge.bindings.swapOutbound(QStringLiteral("{}"))), 0);
    EXPECT_EQ(await(bridge.bindings.start(Bridge::configuration())).status, 0);
    EXPECT_EQ(bridge.bindings.lastError(), std::nullopt);
    EXPECT_EQ(bridge.bindings.functions().vlk_state(), 1);
}

TEST(CoreCalls, StartTheTunAlsoByItsOlderName) {
    Bridge bridge(VLKCORE_older_tun_name);
    bridge.load();
    EXPECT_EQ(await(bridge.bindings.startNativeTun({QStringLiteral("1.2.3.4")})), 0);
    EXPECT_TRUE(bridge.hasLine("[VlkCore] startNativeTun(1 bypass IPs) -> 0 (worker isolate)"));
    EXPECT_EQ(bridge.calls("vlk_native_tun_start"), 1);
    bridge.control({{"calls", {{"vlk_update_bypass_ips", {{"result", -3}, {"error", "refused"}}}}}});
    EXPECT_EQ(await(bridge.bindings.updateNativeTunBypass({})), -3);
    EXPECT_TRUE(
        bridge.hasLine("[VlkCore] updateNativeTunBypass(0 IPs) -> -3 (worker isolate, core_err=refused)"));
    bridge.bindings.functions().vlk_tun_native_stop();
}

TEST(CoreCalls, LearnWhichFormOfAnArgumentTheCoreTakes) {
    struct Case {
        const char* routing;
        const char* bypass;
        int calls;
    };
    for (const auto& [routing, bypass, calls] :
         {Case{"", "", 2}, Case{"whole", "list", 2}, Case{"section", "changes", 3}}) {
        Bridge bridge;
        bridge.load();
        bridge.control({{"only_form", {{"vlk_reload_routing", routing}, {"vlk_update_bypass_ips", bypass}}}});
        ASSERT_EQ(await(bridge.bindings.start(Bridge::configuration())).status, 0);
        const QStringList addresses = {QStringLiteral("1.1.1.1"), QStringLiteral("1.1.1.2"),
                                       QStringLiteral("1.1.1.3"), QStringLiteral("1.1.1.4")};
        ASSERT_EQ(await(bridge.bindings.startNativeTun(addresses.first(2))), 0);
        for (const int first : {1, 2}) {
            EXPECT_EQ(await(bridge.bindings.reloadRouting(QStringLiteral(R"({"R":{"ds":"as","rl":[]}})"))),
                      0);
            EXPECT_EQ(await(bridge.bindings.updateNativeTunBypass(addresses.sliced(first, 2))), 0);
        }
        Json present = bridge.bindings.queryRuntimeStatus()->at("tun_data_plane").at("bypass");
        std::sort(present.begin(), present.end());
        EXPECT_EQ(present, Json(addresses.last(2))) << bypass;
        EXPECT_EQ(bridge.calls("vlk_reload_routing"), calls);
        EXPECT_EQ(bridge.calls("vlk_update_bypass_ips"), calls);
        bridge.bindings.functions().vlk_tun_native_stop();
    }
}

TEST(CoreCalls, ARefusedRuleLeavesTheOthersInForce) {
    for (const char* form : {"whole", "section"}) {
        Bridge bridge;
        bridge.load();
        bridge.control({{"only_form", {{"vlk_reload_routing", form}}}});
        ASSERT_EQ(await(bridge.bindings.start(Bridge::configuration())).status, 0);
        const auto reload = [&](const char* domain) {
            const Json rules = {{{"do", {domain}}, {"ot", "x0"}}};
            return await(bridge.bindings.reloadRouting(jsonText({{"R", {{"ds", "as"}, {"rl", rules}}}})));
        };
        EXPECT_NE(reload("regexp:("), 0) << form << ": nothing that the core takes in its place";
        EXPECT_EQ(reload("full:a.test"), 0) << form;
    }
}

TEST(CoreCalls, GiveEveryTextBackOnce) {
    Bridge bridge;
    bridge.load();
    const Json answers[] = {"no JSON", "[1]", "\"text\"", "{\"a\":1}", false};
    for (const Json& answer : answers) {
        bridge.answer("vlk_kestril_status", answer);
        EXPECT_EQ(bridge.bindings.kestrilStatus(),
                  answer == answers[3] ? std::optional(Json{{"a", 1}}) : std::nullopt);
    }
    EXPECT_EQ(bridge.count("[VlkCore] kestrilStatus parse error: "), 1);
    EXPECT_EQ(bridge.calls("vlk_kestril_status"), 5);
    EXPECT_EQ(bridge.report()["texts"], Json({{"open", 0}, {"released_wrongly", 0}}));
}

TEST(LatencyProbe, TakesTheBestWayThatAnswers) {
    Bridge bridge;
    bridge.load();
    const auto script = [&](Json handle, Json polled, Json structured) {
        bridge.control({{"calls",
                         {{"vlk_ping_ex_async", {{"result", handle}}},
                          {"vlk_ping_ex_poll", {{"results", polled}}},
                          {"vlk_ping_ex", {{"result", structured}}},
                          {"vlk_ping", {{"result", 30}}}}}});
    };
    script(1, Json::array({false, R"({"ok":true,"returned_ms":"12","cold_ms":null,"warm_ms":5})"}), "");
    std::optional<ProbeResult> result = probe(bridge);
    ASSERT_TRUE(result);
    EXPECT_TRUE(result->ok);
    EXPECT_EQ(result->returnedMs, 12);
    EXPECT_EQ(result->coldMs, 12);
    EXPECT_EQ(result->warmMs, 5);

    script(-1, Json::array(), R"({"ok":false,"failure_kind":"target_unreachable","degraded":"TRUE"})");
    result = probe(bridge);
    ASSERT_TRUE(result);
    EXPECT_FALSE(result->ok);
    EXPECT_EQ(result->failureKind, LatencyFailureKind::targetUnreachable);
    EXPECT_TRUE(result->degraded);

    script(-1, Json::array(), "no JSON");
    result = probe(bridge);
    ASSERT_TRUE(result);
    EXPECT_EQ(result->returnedMs, 30);
    EXPECT_TRUE(result->usedColdFallback);
}

// In real time, since the probe sleeps in its own thread.
TEST(LatencyProbe, GivesUpASecondAfterItsTimeOrWhenCancelled) {
    Bridge bridge;
    bridge.load();
    bridge.control(
        {{"calls", {{"vlk_ping_ex_async", {{"result", 1}}}, {"vlk_ping_ex_poll", {{"result", false}}}}}});
    QElapsedTimer time;
    time.start();
    EXPECT_FALSE(probe(bridge));
    EXPECT_GE(time.elapsed(), 1050);
    EXPECT_EQ(bridge.calls("vlk_ping_ex_cancel"), 1);
    EXPECT_EQ(bridge.calls("vlk_ping_ex_forget"), 1);
    EXPECT_FALSE(probe(bridge, 3'600'000, [] { return true; }));
}

TEST(HealthWaitWorker, TellsEachFaultUntilItIsStopped) {
    Bridge bridge;
    bridge.load();
    bridge.control(
        {{"calls", {{"vlk_tun_health_wait", {{"delay_ms", 5}, {"results", {4, 4, 5, 5, 6, 6}}}}}}});
    std::stop_source stop;
    int faults = 0;
    const Task<> worker =
        runHealthWaitWorker(bridge.bindings.libraryPath(), stop.get_token(), [&] { ++faults; });
    runUntil([&] { return bridge.calls("vlk_tun_health_wait") > 8; });
    EXPECT_EQ(faults, 2);
    stop.request_stop();
    await(worker);

    Bridge older(VLKCORE_required);
    older.load();
    EXPECT_THROW(await(runHealthWaitWorker(older.bindings.libraryPath(), {}, [] {})), StateError);
}

TEST(LegacyConfigFolders, AreRemovedWithoutFollowingLinks) {
    const QTemporaryDir folder;
    const QByteArray temporary = qgetenv("TMPDIR");
    qputenv("TMPDIR", folder.path().toLocal8Bit());
    const QDir root(folder.path());
    for (const char* path : {"vlk_cfg_1/inner", "kept", "vlk_cfg_2"})
        root.mkpath(QString::fromLatin1(path));
    const auto write = [&](const char* path) {
        QFile(root.filePath(QString::fromLatin1(path))).open(QIODevice::WriteOnly);
    };
    for (const char* path : {"vlk_cfg_1/inner/a.json", "kept/precious", "vlk_cfg_file"})
        write(path);
    QFile::link(root.filePath(QStringLiteral("kept")), root.filePath(QStringLiteral("vlk_cfg_1/link")));
    QFile::link(root.filePath(QStringLiteral("kept")), root.filePath(QStringLiteral("vlk_cfg_link")));
    if (QDir::tempPath() == folder.path()) {
        EXPECT_EQ(sweepLegacyConfigFoldersCounted(), 3);
        EXPECT_EQ(root.entryList(QDir::AllEntries | QDir::NoDotAndDotDot),
                  QStringList({QStringLiteral("kept"), QStringLiteral("vlk_cfg_file")}));
        EXPECT_TRUE(root.exists(QStringLiteral("kept/precious")));
    }
    qputenv("TMPDIR", temporary);
}
