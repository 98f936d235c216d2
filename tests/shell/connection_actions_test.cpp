#include "tests/shell/work_bench.h"

#include "shell/external_links.h"
#include "tests/support/fake_command_runner.h"
#include "tests/support/fake_plugins.h"
#include "tests/support/refused_file.h"

namespace vossik {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

class ConnectionActionsTest : public ShellWorkTest {
protected:
    ConnectionActionsTest() {
        nodes.replace(nodesNamed({QStringLiteral("A"), QStringLiteral("B"), QStringLiteral("C"),
                                  QStringLiteral("D"), QStringLiteral("E")}));
    }

    static Task<QStringList> resolve(QString) { co_return QStringList(QStringLiteral("203.0.113.7")); }
    Task<bool> answerProbe() { co_return canRouteTunByRules; }

    int answering = 0; // so many of the nodes
    std::atomic<int> probes = 0;
    bool canRouteTunByRules = false;
    NodeAddresses addresses{resolve, clock, random, log, {}};
    LatencyTest latencyTest{
        {.prepareCore = []() -> Task<bool> { co_return true; },
         .coreLibraryPath = [] { return QString(); },
         .rewriteForProbe = [](ServerNode node) -> Task<ServerNode> { co_return node; },
         .openTunnel = [](QStringList) -> Task<std::shared_ptr<const void>> { co_return nullptr; },
         .addresses = addresses,
         .airport = airport,
         .clock = clock,
         .print = log,
         .probe = [this](QString, QString, std::uint32_t,
                         std::function<bool()>) -> std::optional<ProbeResult> {
             if (probes++ >= answering)
                 return std::nullopt;
             return ProbeResult{.ok = true, .returnedMs = 80, .coldMs = 80, .warmMs = 80};
         }}};
    ConnectionEpoch epoch;
    ConnectWishes wishes{epoch};
    EffectiveRouteMode routeMode{{.settings = settings,
                                  .clock = clock,
                                  .probeTunRules = [this] { return answerProbe(); },
                                  .log = log}};
    PlayedConnection connection;
    ConnectionActions actions{{.session = session,
                               .airport = airport,
                               .wishes = wishes,
                               .settings = settings,
                               .nodes = nodes,
                               .routeMode = routeMode,
                               .latencyTest = latencyTest,
                               .connection = connection,
                               .errors = errors,
                               .notices = noticeStream,
                               .clock = clock,
                               .log = log,
                               .isPlanExpired = [] { return false; }}};
};

TEST_F(ConnectionActionsTest, TellsHowManyNodesAnswered) {
    struct Case {
        int answering;
        const char* notice;
    };
    for (const auto& [count, notice] :
         {Case{0, "warning: Latency test completed (0/5)"}, Case{3, "info: Latency test completed (3/5)"},
          Case{5, "success: Latency test completed (5/5)"}}) {
        answering = count;
        probes = 0;
        await(actions.runLatencyTest());
        EXPECT_EQ(notices.last(), QString::fromLatin1(notice));
    }
}

TEST_F(ConnectionActionsTest, ConnectsToTheFastestNodeByFreshResultsOnly) {
    answering = 5;
    const Task<> overtaken = actions.smartConnect();
    wishes.cancelAll(); // he disconnects while the nodes are tested
    await(overtaken);
    EXPECT_TRUE(connection.connects.isEmpty());
    clock.advance(91s);
    probes = 0;
    await(actions.smartConnect());
    EXPECT_EQ(connection.connects.size(), 1);
    EXPECT_THAT(notices.last().toStdString(), HasSubstr("(80ms)"));
    const int before = probes;
    connection.node.reset();
    clock.advance(89s);
    await(actions.smartConnect());
    EXPECT_EQ(probes, before);
    clock.advance(2s);
    await(actions.smartConnect());
    EXPECT_GT(probes, before);
}

TEST_F(ConnectionActionsTest, TakesAnotherNodeWhileItConnects) {
    connection.isConnecting = true;
    await(actions.connectToNode(node(QStringLiteral("B"))));
    EXPECT_EQ(nodes.shown().selected, node(QStringLiteral("B"))) << "also when it fails";

    // Connected to B, and on the way to C.
    await(actions.connectToNode(node(QStringLiteral("B"))));
    EXPECT_THAT(connection.connects, ElementsAre(u"B", u"B"));
}

TEST_F(ConnectionActionsTest, KeepsTheGlobalModeWhereTheCoreHasNoRules) {
    await(settings.setRouteMode(RouteMode::global));
    await(settings.setTunnelMode(TunnelMode::tun));
    routeMode.refresh();
    await(actions.switchRouteMode(RouteMode::rule));
    EXPECT_EQ(routeMode.current(), RouteMode::global);
    EXPECT_THAT(notices.last().toStdString(), HasSubstr("no rule mode for TUN"));

    await(settings.setTunnelMode(TunnelMode::systemProxy));
    connection.node = node(QStringLiteral("A"));
    await(actions.switchRouteMode(RouteMode::rule));
    EXPECT_EQ(routeMode.current(), RouteMode::rule);
    EXPECT_THAT(connection.connects, ElementsAre(u"A")) << "the connection goes on by the former mode";

    connection.isConnecting = true; // to another node, which then takes the mode over
    await(actions.switchRouteMode(RouteMode::global));
    EXPECT_EQ(connection.connects.size(), 1);
    connection.isConnecting = false;
    await(actions.switchRouteMode(RouteMode::rule));

    ASSERT_TRUE(refuseFile(folder.filePath(QStringLiteral("preferences.json"))));
    await(actions.switchRouteMode(RouteMode::global));
    EXPECT_EQ(routeMode.current(), RouteMode::global) << "it holds although the disk refuses it";
}

TEST_F(ConnectionActionsTest, RestoresAConnectionOnceAndForItsOwnAccount) {
    Json request{{"address", "B.example"}, {"protocol", "VLESS"}, {"port", "443"}, {"tunnelMode", "tun"}};
    connection.pending = request;
    epoch.beginTeardown();
    EXPECT_FALSE(await(actions.restorePendingTunReconnect())) << "while an account is being left";
    epoch.endTeardown();
    EXPECT_TRUE(await(actions.restorePendingTunReconnect()));
    EXPECT_THAT(connection.connects, ElementsAre(u"B"));
    EXPECT_EQ(settings.current().tunnelMode, TunnelMode::tun);
    connection.node.reset();
    EXPECT_FALSE(await(actions.restorePendingTunReconnect()));

    ServerNodeFields neighbour = node(QStringLiteral("B")).fields();
    neighbour.name = QStringLiteral("B 2");
    nodes.replace({node(QStringLiteral("B")), ServerNode(neighbour)});
    request["name"] = "B 2";
    connection.pending = request;
    EXPECT_TRUE(await(actions.restorePendingTunReconnect()));
    EXPECT_EQ(connection.connects.last(), u"B 2");
}

TEST(ExternalLinks, OpenOnlySecurePagesOfOthers) {
    struct Case {
        const char* link;
        bool isOpened;
        const char* logged;
    };
    FakeUrlLauncher launcher;
    FakeCommandRunner commands;
    QString logged;
    ExternalLinks links(launcher, commands, [&](const QString& line) { logged = line; });
    for (const auto& [link, isOpened, line] :
         {Case{"https://help.example/a|b?b={c}", true, ""}, Case{"https://192.169.0.1/", true, ""},
          Case{"http://help.example", false, "[RootShellNew] Blocked non-HTTPS URL: http://help.example"},
          Case{"https:/10.0.0.1/", false, ""},
          Case{"https://10.0.0.1/", false, "[RootShellNew] Blocked local URL: https://10.0.0.1/"},
          Case{"https://LOCALHOST/", false, "[RootShellNew] Blocked local URL: https://LOCALHOST/"},
          Case{"", false, "[RootShellNew] help_url not configured by middleware"}}) {
        logged.clear();
        EXPECT_EQ(await(links.open(QStringLiteral("help_url"), QString::fromLatin1(link))), isOpened) << link;
        EXPECT_EQ(logged, QString::fromLatin1(line));
    }
    EXPECT_EQ(launcher.opened.size(), 2);
}

} // namespace vossik
