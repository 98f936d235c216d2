#include "tests/tunnel/tunnel_bench.h"
#include "tunnel/connection_cleanup.h"
#include "tunnel/core_data_mirror.h"

namespace vossik {
namespace {

using namespace std::chrono_literals;
using ConnectTest = TunnelBench;

std::unique_ptr<QTcpServer> occupy(int port, const QHostAddress& address) {
    auto server = std::make_unique<QTcpServer>();
    EXPECT_TRUE(server->listen(address, quint16(port))) << server->errorString().toStdString();
    return server;
}

TEST_F(ConnectTest, ConnectsAndGivesEverythingBack) {
    nodes.kestrilConfig = QStringLiteral("{}");
    ASSERT_TRUE(connect()) << lastError().toStdString();
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
    EXPECT_EQ(system.ourPort, httpPort);
    EXPECT_TRUE(isListening(httpPort) && isListening(socksPort));
    EXPECT_TRUE(hasLine("Connected successfully via Rust FFI (total "));
    EXPECT_TRUE(hasLine("Kestril subscription initialized: "));

    EXPECT_TRUE(finish(service->disconnect()));
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
    EXPECT_EQ(system.ourPort, std::nullopt);
    EXPECT_FALSE(isListening(httpPort) || isListening(socksPort));

    use(TunnelMode::proxyOnly);
    ASSERT_TRUE(connect());
    EXPECT_TRUE(isListening(httpPort));
    EXPECT_EQ(system.applied, 1);
}

TEST_F(ConnectTest, RefusesPortsThatOthersHold) {
    for (const QHostAddress& address :
         {QHostAddress(QHostAddress::LocalHost), QHostAddress(QHostAddress::LocalHostIPv6)}) {
        const auto other = occupy(httpPort, address);
        EXPECT_FALSE(connect());
        EXPECT_EQ(lastError(),
                  QStringLiteral("Local proxy port already in use: %1. Close the conflicting app or "
                                 "change the port in Settings → Local Proxy.")
                      .arg(httpPort));
    }
    EXPECT_TRUE(connect()) << "the port is free again";
}

// The core believes that it runs.
TEST_F(ConnectTest, NeverTakesAnotherProgramForTheCore) {
    const Completer<> fetched;
    rules.obstacle = fetched.task();
    const Task<ConnectResult> connecting = service->connect(request());
    clock.advance(5s);
    const auto http = occupy(httpPort, QHostAddress::LocalHost);
    const auto socks = occupy(socksPort, QHostAddress::LocalHost);
    control({{"calls", {{"vlk_begin", {{"result", 0}}}, {"vlk_state", {{"result", 1}}}}}});
    fetched.complete();
    EXPECT_FALSE(finish(connecting).targetActivated);
    EXPECT_TRUE(lastError().startsWith(QStringLiteral("Local proxy port already in use: ")));
    EXPECT_EQ(system.applied, 0);
    control(Json::object());
}

TEST_F(ConnectTest, TellsWhyTheCoreDoesNotStart) {
    struct Case {
        Json script;
        const char* error;
        const char* report;
    };
    for (const Case& c : {Case{{{"calls", {{"vlk_begin", {{"result", 3}, {"error", "key=hunter2"}}}}}},
                               "Rust core start failed (code: 3). key=<redacted>",
                               "core_start_failed: Rust core start() returned 3 for trojan"},
                          Case{{{"calls", {{"vlk_state", {{"result", 0}}}}},
                                {"runtime_status", {{"last_error_class", "auth_or_policy"}}}},
                               "Connection blocked by account, device, or policy state.",
                               "health_check_failed: "}}) {
        control(c.script);
        const auto begin = clock.steady();
        EXPECT_FALSE(connect());
        EXPECT_LT(clock.steady() - begin, 2s) << c.error;
        EXPECT_EQ(lastError(), QString::fromUtf8(c.error));
        EXPECT_EQ(reports.count(c.report), 1) << c.report;
        control(Json::object());
    }
    EXPECT_FALSE(hasLine("hunter2")) << "the core may quote what it was given";
    EXPECT_TRUE(connect()) << lastError().toStdString();
}

TEST_F(ConnectTest, GivesUpOnAStartThatHangs) {
    core.delays["vlk_begin"] = 50s;
    EXPECT_FALSE(connect());
    EXPECT_EQ(lastError(),
              QStringLiteral("Connection timed out after 30s. The selected node may be unreachable — "
                             "try another node."));
    EXPECT_EQ(reports.count("core_start_timeout"), 1);
    // It starts after all, with nobody there to use it.
    core.delays.clear();
    clock.advance(60s);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
    EXPECT_FALSE(isListening(httpPort));
}

TEST_F(ConnectTest, WaitsForACoreThatStopsSlowly) {
    ASSERT_TRUE(connect());
    core.delays["vlk_end"] = 40s;
    const auto begin = clock.steady();
    EXPECT_FALSE(finish(service->disconnect()));
    EXPECT_LT(clock.steady() - begin, 6s);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnecting);

    EXPECT_FALSE(connect()) << "15 s more are not enough";
    EXPECT_EQ(lastError(), coreSilentText());
    core.delays.clear();
    clock.advance(10s);
    EXPECT_TRUE(connect()) << "joins the end of the same stop";
    EXPECT_EQ(system.ourPort, httpPort);

    control({{"calls", {{"vlk_lifecycle_state", {{"results", {2, 2, 3, 3, 3, 3, 3, 3, 0}}}}}}});
    EXPECT_TRUE(connect("Bergen")) << "the core has told of its end before it came to it";
}

TEST_F(ConnectTest, GoesOverToAnotherNodeOrMode) {
    ASSERT_TRUE(connect());
    ASSERT_TRUE(connect("Bergen"));
    EXPECT_EQ(service->state().activeNode->name(), QStringLiteral("Bergen"));
    ConnectRequest global = request();
    global.routeMode = RouteMode::global;
    ASSERT_TRUE(finish(service->connect(global)).targetActivated);
    EXPECT_EQ(service->state().effectiveRouteMode, RouteMode::global);
    use(TunnelMode::proxyOnly);
    ASSERT_TRUE(connect());
    EXPECT_EQ(system.ourPort, std::nullopt) << "the former connection's proxy is gone";
}

TEST_F(ConnectTest, GoesOverAlsoWhenTheFormerConnectionEndsOnlyAtTheSecondTry) {
    for (const bool hasCoreDied : {false, true}) {
        ASSERT_TRUE(connect());
        system.failures = 1;
        if (hasCoreDied)
            core.functions().vlk_end();
        EXPECT_TRUE(connect("Bergen")) << lastError().toStdString();
        EXPECT_EQ(system.ourPort, httpPort);
    }
    system.failures = 1000;
    use(TunnelMode::tun);
    for (int tries = 0; tries < 2; ++tries) {
        EXPECT_FALSE(connect());
        EXPECT_EQ(lastError(), proxyNotRestoredText());
    }
}

TEST_F(ConnectTest, StaysInItsRouteModeWhenTheChangeIsRefused) {
    ConnectRequest change = request();
    change.routeMode = RouteMode::global;
    ASSERT_TRUE(finish(service->connect(change)).targetActivated);
    const auto other = occupy(socksPort + 2, QHostAddress::LocalHost);
    ASSERT_TRUE(await(settings.setLocalProxyPorts(socksPort + 2, httpPort)));
    change.routeMode = RouteMode::rule;
    EXPECT_TRUE(finish(service->connect(change)).switchFailed);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
    EXPECT_EQ(service->state().routeMode, RouteMode::global) << "the next new rules would go by it";
}

TEST_F(ConnectTest, StaysAtItsEntryWhereANewPortIsTaken) {
    ASSERT_TRUE(connect());
    const auto other = occupy(socksPort + 2, QHostAddress::LocalHost);
    ASSERT_TRUE(await(settings.setLocalProxyPorts(socksPort + 2, httpPort)));
    const int ends = calls("vlk_end");
    nodes.betterEntry = QStringLiteral("192.0.2.1");
    clock.advance(2min);
    EXPECT_FALSE(nodes.betterEntry);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
    EXPECT_EQ(calls("vlk_end"), ends);
}

TEST_F(ConnectTest, WaitsForNoPortThatTheCoreWasNotTold) {
    ASSERT_TRUE(await(settings.setSocksProxyEnabled(false)));
    core.delays["vlk_begin"] = 5s;
    const Task<ConnectResult> connecting = service->connect(request());
    clock.advance(2s);
    ASSERT_TRUE(await(settings.setSocksProxyEnabled(true)));
    EXPECT_TRUE(finish(connecting).targetActivated) << lastError().toStdString();
}

TEST_F(ConnectTest, IsConnectedWithoutTheSystemsProxyToo) {
    system.failures = 1;
    EXPECT_TRUE(connect());
    EXPECT_EQ(service->state().systemProxyDegradedError,
              QStringLiteral("The registry is locked by a policy"));
    ASSERT_EQ(journalled.size(), 1);
    EXPECT_TRUE(journalled[0].startsWith(QStringLiteral("proxy-inject: System proxy injection failed: ")));
    EXPECT_TRUE(finish(service->disconnect()));
    EXPECT_EQ(system.ourPort, std::nullopt) << "what was written by half is undone";

    const Completer<> end;
    system.obstacle = end.task();
    const auto begin = clock.steady();
    EXPECT_TRUE(connect());
    EXPECT_LT(clock.steady() - begin, 42s);
    EXPECT_TRUE(service->state().systemProxyDegradedError);
    end.complete();
    clock.advance(31s);
    EXPECT_EQ(system.ourPort, httpPort);
    EXPECT_EQ(service->state().systemProxyDegradedError, std::nullopt) << "it was only late";
}

TEST_F(ConnectTest, RetriesTheCleanupAndReportsOnceThatItCannot) {
    ASSERT_TRUE(connect());
    system.failures = 1000;
    EXPECT_FALSE(finish(service->disconnect()));
    EXPECT_EQ(system.failures, 999);
    for (const auto& [wait, left] : {std::pair{1900ms, 999},
                                     {200ms, 998},
                                     {4800ms, 998},
                                     {200ms, 997},
                                     {9800ms, 997},
                                     {400ms, 996},
                                     {600'000ms, 996}}) {
        clock.advance(wait);
        EXPECT_EQ(system.failures, left);
    }
    EXPECT_EQ(reports.count("tunnel_cleanup_failure"), 1);
    EXPECT_FALSE(connect());
    EXPECT_EQ(reports.count("tunnel_cleanup_failure"), 1);

    system.failures = 0;
    EXPECT_TRUE(finish(service->disconnect()));
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
}

TEST_F(ConnectTest, ObeysTheServicesKillSwitch) {
    killSwitch.isOn = true;
    EXPECT_FALSE(connect());
    EXPECT_TRUE(service->state().isPausedByService);
    EXPECT_EQ(lastError(), QStringLiteral("已被远程停用：Wartung"));
    EXPECT_EQ(reports.failures.size(), 0);
    EXPECT_FALSE(isListening(httpPort));
}

TEST_F(ConnectTest, RefusesConnectsThatTheUserNoLongerWants) {
    const Task<ConnectResult> first = service->connect(request());
    const Task<ConnectResult> waiting = service->connect(request("Bergen"));
    const Task<bool> end = service->disconnect();
    EXPECT_TRUE(finish(end));
    EXPECT_FALSE(finish(waiting).targetActivated);
    EXPECT_TRUE(finish(first).isOvertaken);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
    EXPECT_EQ(system.ourPort, std::nullopt);
}

TEST_F(ConnectTest, BlamesNoNodeForAConnectThatTheUserHasCancelled) {
    killSwitch.obstacle = clock.sleep(7s);
    const Task<ConnectResult> connecting = service->connect(request());
    clock.advance(1s);
    EXPECT_TRUE(finish(service->disconnect()));
    EXPECT_TRUE(finish(connecting).isOvertaken);
    EXPECT_EQ(reports.failures.size(), 0);
    EXPECT_EQ(reports.told, QStringList());
}

TEST(CoreDataMirror, CopiesDataButNeverTheCore) {
    const QTemporaryDir source;
    const QTemporaryDir support;
    for (const char* name : {"a.dat", "rs.bin", "vlkcore.dll", "zuvazodoru.bin", "notes.txt"}) {
        QFile file(source.filePath(QLatin1String(name)));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write("abc") == 3);
    }
    QStringList lines;
    const LogLine log = [&lines](const QString& line) { lines += line; };
    const CoreDataMirror mirror = mirrorCoreData(source.path(), support.path(), log);
    mirrorCoreData(source.path(), support.path(), log);
    EXPECT_EQ(QDir(mirror.folder).entryList(QDir::Files),
              (QStringList{QStringLiteral("a.dat"), QStringLiteral("rs.bin")}));
    EXPECT_EQ(mirror.ruleDataDigest,
              QStringLiteral("ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"));
    EXPECT_TRUE(lines[0].contains(QStringLiteral("copied=2, skipped=0")));
    EXPECT_TRUE(lines[1].contains(QStringLiteral("copied=0, skipped=2")));
}

} // namespace
} // namespace vossik
