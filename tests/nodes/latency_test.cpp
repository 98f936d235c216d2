#include "nodes/latency_test.h"
#include "tests/nodes/nodes_client.h"
#include "tests/support/patience.h"

#include <QSemaphore>
#include <QUdpSocket>

namespace vossik {

using namespace std::chrono_literals;

namespace {

ServerNode nodeAt(const QString& host) {
    return ServerNode({.name = host,
                       .server = host,
                       .port = 443,
                       .type = QStringLiteral("vless"),
                       .credential = QStringLiteral("p"),
                       .settings = {{"uuid", "p"}}});
}

ProbeResult success(std::int64_t ms, std::optional<std::int64_t> warm = {}) {
    return {.ok = true, .returnedMs = ms, .coldMs = ms, .warmMs = warm};
}

} // namespace

struct NodeLatencyTest : testing::Test {
    static Task<QStringList> resolve(QString host) {
        if (host == u"named.example.com")
            co_return QStringList{QStringLiteral("198.18.0.5"), QStringLiteral("203.0.113.7")};
        co_return QStringList();
    }

    FakeClock clock;
    SeededRandom random{1};
    AirportConfig airport;
    QStringList opened;
    LatencyTest::Probe probe;
    NodeAddresses addresses{resolve, clock, random, [](const QString&) {}, {}};
    LatencyTest test{{.prepareCore = []() -> Task<bool> { co_return true; },
                      .coreLibraryPath = [] { return QString(); },
                      .rewriteForProbe = [](ServerNode node) -> Task<ServerNode> { co_return node; },
                      .openTunnel = [this](QStringList hosts) { return open(std::move(hosts)); },
                      .isPastTunnel = [](const QString& address) { return !address.contains(u':'); },
                      .addresses = addresses,
                      .airport = airport,
                      .clock = clock,
                      .print = [](const QString&) {},
                      .probe = [this](auto... arguments) { return probe(arguments...); }}};

    Task<std::shared_ptr<const void>> open(QStringList hosts) {
        opened += hosts;
        co_return std::make_shared<int>();
    }
};

TEST_F(NodeLatencyTest, EndsInTimeAlthoughAProbeHangs) {
    static QSemaphore hanging{0};
    std::optional<StuckWorkers> stuck(1);
    probe = [](const QString&, const QString& node, auto, const auto&) -> std::optional<ProbeResult> {
        if (node.contains(u"10.0.0.2"))
            hanging.acquire();
        return success(120, 80);
    };
    const QList<ServerNode> nodes{nodeAt(QStringLiteral("10.0.0.1")), nodeAt(QStringLiteral("10.0.0.2"))};
    nodes[1].probeResults().latencyMs = 33;
    QStringList told;
    const Task<> batch = test.runBatch(nodes, [&](const ServerNode& node) { told += node.name(); });
    runUntil([&] { return told.size() == 1; });
    EXPECT_EQ(nodes[0].probeResults().latencyMs, 80);
    clock.advance(7500ms + 2s);
    EXPECT_TRUE(test.isRunning().value());
    clock.advance(300ms);
    await(batch);
    EXPECT_FALSE(test.isRunning().value());
    hanging.release();
    stuck.reset();
    settle();
    EXPECT_EQ(nodes[1].probeResults().latencyMs, 33);
    EXPECT_EQ(told.size(), 1);
}

TEST_F(NodeLatencyTest, LetsTheNextAccountTestWhenItIsCancelled) {
    static QSemaphore begun{0};
    probe = [](const QString&, const QString&, auto, const auto& isCancelled) -> std::optional<ProbeResult> {
        begun.release();
        while (!isCancelled())
            std::this_thread::yield();
        return success(1);
    };
    int results = 0;
    const QList<ServerNode> former{nodeAt(QStringLiteral("10.0.0.1"))},
        next{nodeAt(QStringLiteral("10.0.0.3"))};
    const Task<> cancelled = test.runBatch(former, [&results](const ServerNode&) { ++results; });
    runUntil([] { return begun.tryAcquire(); });
    test.cancel();
    EXPECT_FALSE(test.isRunning().value());
    probe = [](auto...) { return success(7); };
    await(test.runBatch(next));
    await(cancelled);
    EXPECT_EQ(next[0].probeResults().latencyMs, 7);
    EXPECT_EQ(results, 0);
    EXPECT_FALSE(former[0].probeResults().latencyMs);
}

TEST_F(NodeLatencyTest, DialsNodesAtTheirRealAddresses) {
    probe = [](const QString&, const QString& node, auto, const auto&) -> std::optional<ProbeResult> {
        return node.contains(u"203.0.113.7") ? std::optional(success(5)) : std::nullopt;
    };
    const QList<ServerNode> nodes{nodeAt(QStringLiteral("named.example.com"))};
    await(test.runBatch(nodes));
    EXPECT_EQ(nodes[0].probeResults().latencyMs, 5);
    EXPECT_EQ(opened, QStringList(QStringLiteral("203.0.113.7")));
    opened.clear();
    EXPECT_TRUE(await(test.probeBesideTunnel(nodes[0])).success);
    EXPECT_EQ(opened, QStringList(QStringLiteral("203.0.113.7")));
    probe = [](auto...) { return success(5); };
    for (const char* host : {"unknown.example.com", "2001:db8::1"})
        EXPECT_FALSE(await(test.probeBesideTunnel(nodeAt(QLatin1StringView(host)))).success)
            << "the tunnel would reach " << host;
}

TEST(SubstituteAddresses, KeepsTheNamesThatTheServerIsAskedFor) {
    const struct {
        const char* type;
        const char* network;
        Json settings;
        const char16_t* stream;
    } cases[] = {
        {"vless",
         "ws",
         {{"tls", true}},
         uR"({"n":"ws","ws":{"pa":"/","host":"h"},"sc":"tls","ts":{"sn":"h"}})"},
        {"vless",
         "h2",
         {{"security", "reality"}, {"pbk", "k"}},
         uR"({"n":"h2","ht":{"host":["h"]},"sc":"reality","rs":{"pk":"k","ais":false,"sh":false,"sn":"h"}})"},
        {"vless",
         "xhttp",
         {{"tls", true}, {"sni", "a"}, {"host", "b"}},
         uR"({"n":"xhttp","xhttpSettings":{"path":"/","host":"b"},"sc":"tls","ts":{"sn":"a"}})"},
        {"vless", "tcp", Json::object(), uR"({"n":"tcp","tc":{"hdr":{"tp":"none"}}})"},
        {"anytls", "tcp", Json::object(), uR"({"n":"tcp","sc":"tls","ts":{"sn":"h"}})"},
        {"hysteria2", "tcp", Json::object(),
         uR"({"n":"hysteria","sc":"tls","hy":{"v":2,"au":"k","cg":"bbr"},"ts":{"sn":"h"}})"},
        {"shadowsocks", "tcp", Json::object(), u""},
    };
    for (const auto& c : cases) {
        const ServerNode node({.server = QStringLiteral("h"),
                               .port = 443,
                               .type = QString::fromLatin1(c.type),
                               .credential = QStringLiteral("k"),
                               .network = QString::fromLatin1(c.network),
                               .settings = c.settings});
        const Json dialled =
            substituteAddresses(node.toProxyConfig(), {{QStringLiteral("h"), QStringLiteral("203.0.113.7")}});
        EXPECT_TRUE(jsonText(dialled["s"]).contains(u"\"203.0.113.7")) << c.type;
        EXPECT_EQ(dialled.contains("ss") ? jsonText(dialled["ss"]) : QString(), QString::fromUtf16(c.stream));
    }
}

TEST_F(NodeLatencyTest, ChoosesTheFastestNode) {
    const QList<ServerNode> nodes{nodeAt(QStringLiteral("a")), nodeAt(QStringLiteral("b")),
                                  nodeAt(QStringLiteral("c"))};
    const auto best = [&] {
        const auto node = test.pickBestNode(nodes);
        return node ? node->name() : QString();
    };
    EXPECT_EQ(best(), QString());
    const auto apply = [&](int index, const std::optional<ProbeResult>& result) {
        LatencyTest::applyResult(nodes[index], result, [](const QString&) {});
    };
    apply(0, std::nullopt);
    apply(1, ProbeResult{.degraded = true, .failureStage = QStringLiteral("target_http")});
    EXPECT_TRUE(nodes[1].probeResults().targetSideFailure);
    EXPECT_EQ(best(), QStringLiteral("b"));
    apply(0, success(90));
    apply(2, success(100, 50));
    EXPECT_EQ(best(), QStringLiteral("c"));
}

TEST_F(NodeLatencyTest, TellsADeadNodeFromATargetThatIsDown) {
    ProbeResult answer;
    probe = [&](auto...) { return answer; };
    const auto liveness = [&] { return await(test.probeLiveness(nodeAt(QStringLiteral("a")))); };
    answer = {.failureKind = LatencyFailureKind::transportFailed, .failureStage = QStringLiteral("dial")};
    EXPECT_FALSE(liveness().inconclusive);
    EXPECT_EQ(liveness().reason, QStringLiteral("transport_failed"));
    answer.failureKind = LatencyFailureKind::targetUnreachable;
    EXPECT_TRUE(liveness().inconclusive);
    answer = success(7);
    EXPECT_TRUE(liveness().success);
    EXPECT_EQ(liveness().rttMs, 7);
}

// A name server that lets somebody else answer first.
TEST_F(NodeLatencyTest, BelievesOnlyTheServerThatItAsked) {
    QUdpSocket server, stranger;
    ASSERT_TRUE(server.bind(QHostAddress::LocalHost));
    const auto answer = [](QByteArray question, const char* address) {
        question[2] = char(0x81);
        question[7] = 1; // one answer, with a pointer to the name
        return question + QByteArray::fromHex("c00c00010001000000000004") + QByteArray::fromHex(address);
    };
    QObject::connect(&server, &QUdpSocket::readyRead, &server, [&] {
        QByteArray question(512, 0);
        QHostAddress client;
        quint16 port = 0;
        question.truncate(server.readDatagram(question.data(), question.size(), &client, &port));
        stranger.writeDatagram(answer(question, "01020304"), client, port);
        stranger.waitForBytesWritten();
        server.writeDatagram(answer(question, "c6120005"), client, port); // made up by a tunnel
        server.writeDatagram(answer(question, "cb007109"), client, port);
    });
    NodeAddresses asking{resolve,
                         clock,
                         random,
                         [](const QString&) {},
                         {{{QHostAddress(QHostAddress::LocalHost), server.localPort()}}}};
    const auto found = await(asking.resolveCandidates({nodeAt(QStringLiteral("hidden.example.com"))}));
    EXPECT_EQ(found, (std::map<QString, QString>{
                         {QStringLiteral("hidden.example.com"), QStringLiteral("203.0.113.9")}}));
}

} // namespace vossik
