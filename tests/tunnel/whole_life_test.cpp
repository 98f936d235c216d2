// The client as its users live with it: traffic that flows, and a rest that is always true.
#include "proxy_config/own_link_parsers.h"
#include "tests/support/rounds.h"
#include "tests/tunnel/tunnel_bench.h"

#include <QNetworkAccessManager>
#include <QNetworkProxy>
#include <QNetworkReply>
#include <QTcpSocket>

namespace vossik {
namespace {

using namespace std::chrono_literals;

class Site {
public:
    Site() {
        m_server.listen(QHostAddress::LocalHost);
        QObject::connect(&m_server, &QTcpServer::newConnection, &m_server, [this] {
            QTcpSocket* socket = m_server.nextPendingConnection();
            QObject::connect(socket, &QTcpSocket::readyRead, socket, [socket] {
                if (socket->readAll().contains("\r\n\r\n"))
                    socket->write("HTTP/1.1 200 OK\r\nContent-Length: 5\r\nConnection: close\r\n\r\nhello");
            });
        });
    }
    QUrl url() const { return QUrl(QStringLiteral("http://127.0.0.1:%1/").arg(m_server.serverPort())); }

private:
    QTcpServer m_server;
};

QByteArray fetch(const QUrl& url, QNetworkProxy::ProxyType type, int port) {
    QNetworkAccessManager network;
    network.setProxy(QNetworkProxy(type, QStringLiteral("127.0.0.1"), quint16(port)));
    const std::unique_ptr<QNetworkReply> reply(network.get(QNetworkRequest(url)));
    runUntil([&reply] { return reply->isFinished(); });
    return reply->readAll();
}

class WholeLifeTest : public TunnelBench {
protected:
    WholeLifeTest() {
        knownNodes = {switchable("Oslo"), switchable("Bergen")};
        control({{"transactional_egress", {{"enabled", true}}}});
    }
    // Between these two the running core goes over by itself.
    static ServerNode switchable(const char* name) {
        return *fromLinkMorvane(
            QStringLiteral("morvane://secret@127.0.0.1:443?sni=%1#%1").arg(QString::fromUtf8(name)));
    }

    using Act = std::function<void()>;
    std::vector<std::pair<const char*, Act>> acts();
    void checkRest();

    void connectTo(const char* name) { connectTo(node(name)); }
    void connectTo(ServerNode target) {
        const QString attempt = QStringLiteral("attempt-%1").arg(++attempts);
        connects.push_back(service->connect({.node = std::move(target),
                                             .connectionSessionId = attempt,
                                             .wish = wishes.add(ConnectOrigin::client),
                                             .traceId = attempt}));
        isWanted = true;
    }

    std::vector<Task<ConnectResult>> connects;
    std::vector<Task<bool>> disconnects;
    bool isWanted = false; // a connection
    int attempts = 0;
};

TEST_F(WholeLifeTest, CarriesTrafficUntilTheDisconnect) {
    const Site site;
    ASSERT_TRUE(connect());
    EXPECT_EQ(fetch(site.url(), QNetworkProxy::Socks5Proxy, socksPort), "hello");
    EXPECT_EQ(fetch(site.url(), QNetworkProxy::HttpProxy, httpPort), "hello");
    EXPECT_TRUE(finish(service->disconnect()));
    EXPECT_EQ(fetch(site.url(), QNetworkProxy::HttpProxy, httpPort), "");
}

std::vector<std::pair<const char*, WholeLifeTest::Act>> WholeLifeTest::acts() {
    return {
        {"connect", [this] { connectTo("Oslo"); }},
        {"another node", [this] { connectTo("Bergen"); }},
        {"a switchable node", [this] { connectTo(switchable(random.below(2) ? "Oslo" : "Bergen")); }},
        {"a switch hangs",
         [this] { core.delays["vlk_transactional_egress_switch"] = std::chrono::seconds(random.below(20)); }},
        {"disconnect",
         [this] {
             disconnects.push_back(service->disconnect());
             isWanted = false;
         }},
        {"another mode",
         [this] {
             use(TunnelMode(random.below(3)));
             connectTo("Oslo");
         }},
        {"other ports",
         [this] {
             std::swap(socksPort, httpPort);
             await(settings.setLocalProxyPorts(socksPort, httpPort));
             connectTo("Oslo");
         }},
        {"the kill switch", [this] { await(settings.setKillSwitch(!settings.current().killSwitch)); }},
        {"the core dies",
         [this] {
             if (core.isLoaded())
                 core.RustFfiBindings::callOnWorker({"vlk_end"}).detach();
         }},
        {"a start hangs", [this] { core.delays["vlk_begin"] = std::chrono::seconds(random.below(60)); }},
        {"a stop hangs", [this] { core.delays["vlk_end"] = std::chrono::seconds(random.below(30)); }},
        {"the system's proxy fails", [this] { system.failures = int(random.below(3)); }},
        {"the computer sleeps", [this] { clock.setNow(clock.now() + 8h); }},
        {"the network comes or goes", [this] { isOnline = !isOnline; }},
        {"a tunnel eats the memory", [this] { memory = 4LL << 30; }},
    };
}

// Whatever happened: what the client says is so.
void WholeLifeTest::checkRest() {
    const ConnectionState& state = service->state();
    const bool isRunning = core.isLoaded() && core.functions().vlk_state() == 1;
    const bool isProxySet = system.ourPort.has_value();
    switch (state.phase()) {
    case ConnectionPhase::connected:
        EXPECT_TRUE(isRunning);
        EXPECT_EQ(system.ourPort, state.activeTunnelMode == TunnelMode::systemProxy
                                      ? std::optional(state.httpPort)
                                      : std::nullopt);
        break;
    case ConnectionPhase::disconnected:
        EXPECT_FALSE(isRunning);
        EXPECT_EQ(isProxySet, state.isHoldingTraffic);
        EXPECT_TRUE(!state.isHoldingTraffic || settings.current().killSwitch);
        break;
    default:
        ADD_FAILURE() << "no rest: " << name(state.phase()).toStdString();
    }
    EXPECT_TRUE(isWanted || (state.phase() == ConnectionPhase::disconnected && !state.isHoldingTraffic));
    for (const auto& task : connects)
        EXPECT_TRUE(task.isFinished());
    for (const auto& task : disconnects)
        EXPECT_TRUE(task.isFinished());
}

TEST_F(WholeLifeTest, AlwaysComesToRestInATrueState) {
    const auto possible = acts();
    for (int sequence = 0; sequence < roundsOr(40) && !HasFailure(); ++sequence) {
        lines.clear();
        QStringList story;
        for (std::uint64_t steps = 2 + random.below(5); steps > 0; --steps) {
            const auto& [name, act] = possible[random.below(possible.size())];
            story += QString::fromUtf8(name);
            act();
            const std::chrono::milliseconds pause(random.below(2) ? random.below(500) : random.below(40'000));
            clock.advance(pause);
            story += QString::number(pause.count());
        }
        core.delays.clear();
        system.failures = 0;
        isOnline = true;
        memory = 1 << 20;
        clock.advance(3min);
        SCOPED_TRACE(
            QStringLiteral("%1: %2").arg(sequence).arg(story.join(QStringLiteral(", "))).toStdString());
        checkRest();
        connects.clear();
        disconnects.clear();
    }
    EXPECT_TRUE(finish(service->disconnect()));
    EXPECT_EQ(system.ourPort, std::nullopt);
}

} // namespace
} // namespace vossik
