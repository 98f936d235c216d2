#include "base/files.h"
#include "proxy_config/own_link_parsers.h"
#include "tests/tunnel/tunnel_bench.h"
#include "tunnel/egress/egress_journal.h"
#include "tunnel/egress/in_place_switch.h"

#include <QFileInfo>
#include <QNetworkAccessManager>
#include <QNetworkProxy>
#include <QNetworkReply>
#include <QPointer>
#include <QTcpSocket>

namespace vossik {
namespace {

using namespace std::chrono_literals;

class InPlaceSwitchTest : public TunnelBench {
protected:
    InPlaceSwitchTest() {
        useSwitch(Json::object());
        knownNodes = {morvane("Oslo"), morvane("Bergen"), morvane("Tromsø")};
    }

    static ServerNode morvane(const char* name) {
        return *fromLinkMorvane(
            QStringLiteral("morvane://secret@127.0.0.1:443?sni=%1#%1").arg(QString::fromUtf8(name)));
    }
    // What the core answers to a switch, and to other calls.
    void useSwitch(const Json& settings, const Json& calls = Json::object()) const {
        Json all = {{"enabled", true}};
        all.update(settings);
        control({{"transactional_egress", all}, {"calls", calls}});
    }
    Task<ConnectResult> startConnecting(const ServerNode& node) {
        ++attempts;
        return service->connect(
            {.node = node,
             .connectionSessionId = QStringLiteral("session-") + QString::number(attempts),
             .wish = wishes.add(ConnectOrigin::client),
             .traceId = QStringLiteral("operation-") + QString::number(attempts)});
    }
    ConnectResult connectTo(const ServerNode& node) { return finish(startConnecting(node)); }
    QString ledger() const {
        return home + QStringLiteral("/vlk-rt/transactional-egress/transactional-egress-intent-v1.json");
    }
    bool hasOpenSwitches() const { return QFileInfo::exists(ledger()); }
    void damageLedger() const {
        QFile file(ledger());
        ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write("{") == 1);
    }

    int attempts = 0;
};

TEST_F(InPlaceSwitchTest, GoesOverWithoutANewStart) {
    ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
    const int starts = calls("vlk_begin");
    for (const char* name : {"Bergen", "Tromsø", "Oslo"}) {
        const ConnectResult result = connectTo(morvane(name));
        ASSERT_TRUE(result.targetActivated && result.switchOutcome);
        EXPECT_EQ(service->state().activeNode->name(), QString::fromUtf8(name));
        EXPECT_EQ(killSwitch.node, QString::fromUtf8(name));
        EXPECT_FALSE(hasOpenSwitches());
    }
    EXPECT_EQ(calls("vlk_begin"), starts);

    use(TunnelMode::tun);
    ASSERT_TRUE(connectTo(morvane("Bergen")).targetActivated);
    EXPECT_EQ(calls("vlk_begin"), starts + 1);
    ASSERT_TRUE(connectTo(morvane("Oslo")).switchOutcome);
    EXPECT_EQ(calls("vlk_begin"), starts + 1);
}

TEST_F(InPlaceSwitchTest, EndsTheHoldOfASilentNodesTraffic) {
    ASSERT_TRUE(await(settings.setKillSwitch(true)));
    ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
    const auto loseNode = [this] {
        liveness = dead;
        while (!service->state().isHoldingTraffic)
            clock.advance(100ms);
    };
    loseNode();
    useSwitch({{"switch_status", "failed"}});
    EXPECT_TRUE(connectTo(morvane("Bergen")).switchFailed);
    EXPECT_FALSE(service->state().isHoldingTraffic);
    clock.advance(2s);
    EXPECT_TRUE(service->state().isNodeSilent) << "the former node stays, and does not answer";
    useSwitch(Json::object());
    loseNode();
    liveness = alive;
    ASSERT_TRUE(connectTo(morvane("Bergen")).switchOutcome);
    EXPECT_FALSE(service->state().isHoldingTraffic);
    EXPECT_TRUE(await(settings.setKillSwitch(false)));
    clock.advance(1min);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
    EXPECT_EQ(system.ourPort, httpPort);
}

TEST_F(InPlaceSwitchTest, StillTellsThatTheSystemUsesAnotherProxy) {
    ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
    system.ourPort.reset(); // another program has set its own
    clock.advance(65s);
    ASSERT_TRUE(service->state().systemProxyDegradedError);
    ASSERT_TRUE(connectTo(morvane("Bergen")).switchOutcome);
    EXPECT_TRUE(service->state().systemProxyDegradedError);
    system.ourPort = httpPort;
    clock.advance(30s);
    EXPECT_FALSE(service->state().systemProxyDegradedError);
}

TEST_F(InPlaceSwitchTest, FindsOutThatTheCoreTakesOneOutboundAndNoList) {
    control({{"transactional_egress", {{"enabled", true}}}, {"only_form", {{"outbound", "first"}}}});
    ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
    for (const char* name : {"Bergen", "Tromsø"})
        EXPECT_TRUE(connectTo(morvane(name)).switchOutcome) << name;
}

// Of 200 MB, which are never the same for long.
class Download {
public:
    explicit Download(int proxyPort) {
        m_server.listen(QHostAddress::LocalHost);
        QObject::connect(&m_server, &QTcpServer::newConnection, &m_server, [this] {
            QTcpSocket* socket = m_server.nextPendingConnection();
            QObject::connect(socket, &QTcpSocket::readyRead, socket, [this, socket] {
                if (!socket->readAll().contains("\r\n\r\n"))
                    return;
                m_socket = socket;
                socket->write("HTTP/1.1 200 OK\r\nContent-Length: " + QByteArray::number(size) + "\r\n\r\n");
            });
            QObject::connect(socket, &QTcpSocket::bytesWritten, socket, [this] { send(); });
        });
        m_network.setProxy(
            QNetworkProxy(QNetworkProxy::HttpProxy, QStringLiteral("127.0.0.1"), quint16(proxyPort)));
        m_reply.reset(m_network.get(
            QNetworkRequest(QUrl(QStringLiteral("http://127.0.0.1:%1/").arg(m_server.serverPort())))));
        QObject::connect(m_reply.get(), &QNetworkReply::readyRead, m_reply.get(), [this] {
            m_pending += m_reply->readAll();
            for (; m_pending.size() >= partSize; received += partSize) {
                isRight = isRight && m_pending.first(partSize) == partAt(received);
                m_pending.remove(0, partSize);
            }
        });
    }
    bool isFinished() const { return m_reply->isFinished(); }
    // The server goes on so far, however long others take.
    void goOnTo(std::int64_t place) {
        m_limit = place;
        send();
    }

    static constexpr std::int64_t size = 200 << 20;
    std::int64_t received = 0;
    bool isRight = true;

private:
    static constexpr std::int64_t partSize = 1 << 18;
    static QByteArray partAt(std::int64_t place) {
        return QByteArray::number(place).rightJustified(16).repeated(partSize / 16);
    }

    void send() {
        if (!m_socket || m_socket->bytesToWrite() > 0 || m_sent >= m_limit)
            return;
        const QByteArray part = partAt(m_sent);
        m_sent += part.size();
        m_socket->write(part);
    }

    std::int64_t m_limit = partSize;
    QTcpServer m_server;
    QPointer<QTcpSocket> m_socket;
    QNetworkAccessManager m_network;
    std::unique_ptr<QNetworkReply> m_reply;
    QByteArray m_pending;
    std::int64_t m_sent = 0;
};

TEST_F(InPlaceSwitchTest, LetsADownloadRunOn) {
    ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
    Download download(httpPort);
    runUntil([&] { return download.received > 0; });
    for (int changes = 1; changes <= 10; ++changes) {
        download.goOnTo(download.size / 12 * (changes + 1));
        ASSERT_TRUE(connectTo(morvane(changes % 2 ? "Bergen" : "Oslo")).switchOutcome);
    }
    EXPECT_FALSE(download.isFinished());
    download.goOnTo(download.size);
    runUntil([&] { return download.isFinished(); });
    EXPECT_EQ(download.received, download.size);
    EXPECT_TRUE(download.isRight);
}

TEST_F(InPlaceSwitchTest, SaysWhyAConnectionHasToBeginAnew) {
    const auto reason = [this](const ServerNode& node = morvane("Bergen"), RouteMode mode = RouteMode::rule) {
        lines.clear();
        const bool isPossible = service->canEnqueueTransactionalSwitch(node, mode);
        EXPECT_EQ(lines.last().endsWith(QStringLiteral("accepted")), isPossible);
        return isPossible ? std::string() : lines.last().section(QStringLiteral(": "), 1).toStdString();
    };
    EXPECT_EQ(reason(), "engine_not_running");
    control(Json::object());
    ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated) << "an older core connects as well";
    EXPECT_EQ(reason(), "ffi_replay_abi_unavailable");
    ASSERT_TRUE(finish(service->disconnect()));

    useSwitch(Json::object());
    ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
    EXPECT_EQ(reason(), "");
    use(TunnelMode::proxyOnly);
    EXPECT_EQ(reason(), "tunnel_mode_changed");
    use(TunnelMode::systemProxy);
    EXPECT_EQ(reason(morvane("Bergen"), RouteMode::global), "route_mode_changed");
    nodes.hasChainExit.reset();
    EXPECT_EQ(reason(), "subscription_state_uninitialized");
    nodes.hasChainExit = true;
    EXPECT_EQ(reason(), "chain_exit_is_host_owned");
    nodes.hasChainExit = false;
    EXPECT_EQ(reason(node()), "node_pair_has_no_proven_preflight");

    const auto reasonWith = [&](const Json& capability) {
        control({{"transactional_egress", {{"enabled", true}}},
                 {"capabilities", {{"transactional_egress_switch", capability}}}});
        return reason();
    };
    EXPECT_EQ(reasonWith(nullptr), "runtime_capability_not_ready");
    EXPECT_EQ(reasonWith({{"schema_version", 2}}), "runtime_capability_malformed");
    useSwitch(Json::object(), {{"vlk_capabilities", {{"result", false}}}});
    EXPECT_EQ(reason(), "capability_query_unavailable");
    useSwitch(Json::object());
    capabilityFailure = std::make_exception_ptr(StateError(QStringLiteral("unheard of")));
    EXPECT_EQ(reason(), "capability_query_failed");
    EXPECT_TRUE(hasLine("capability refresh failed: unheard of; using full reconnect"));
    capabilityFailure = nullptr;
    session.advance();
    EXPECT_EQ(reason(), "startup_recovery_incomplete");

    use(TunnelMode::tun);
    ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
    EXPECT_EQ(reason(), "");
    useSwitch(Json::object(), {{"vlk_update_bypass_ips", {{"result", 7}}}});
    finish(service->openForLatencyBatch({QStringLiteral("198.51.100.50")}));
    EXPECT_EQ(reason(), "native_tun_host_state_unavailable") << "the core may have taken over a part of it";
    useSwitch(Json::object());
    clock.advance(31s);
    EXPECT_EQ(reason(), "") << "tried again";

    core.delays["vlk_end"] = 10s;
    const Task<bool> disconnecting = service->disconnect();
    clock.advance(1s);
    EXPECT_EQ(reason(), "current_node_missing");
    EXPECT_TRUE(finish(service->awaitCleanupConfirmed(1min)));
}

TEST_F(InPlaceSwitchTest, TellsEachOutcomeApart) {
    ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
    const int starts = calls("vlk_begin");
    for (const char* status : {"failed", "superseded"}) {
        useSwitch({{"switch_status", status}});
        const ConnectResult result = connectTo(morvane("Bergen"));
        EXPECT_TRUE(!result.targetActivated && result.switchFailed && result.switchOutcome) << status;
        EXPECT_EQ(service->state().activeNode->name(), QStringLiteral("Oslo"));
        EXPECT_FALSE(hasOpenSwitches());
    }
    useSwitch({{"switch_status", "committed_but_not_persisted"}});
    const ConnectResult unsaved = connectTo(morvane("Bergen"));
    EXPECT_TRUE(unsaved.targetActivated && unsaved.message);
    EXPECT_EQ(calls("vlk_begin"), starts);

    useSwitch({{"switch_status", "data_plane_unavailable"}});
    EXPECT_TRUE(connectTo(morvane("Oslo")).targetActivated);
    EXPECT_EQ(calls("vlk_begin"), starts + 1);
    EXPECT_FALSE(hasOpenSwitches()) << "settled before the connection began anew";
    useSwitch(Json::object());
    EXPECT_TRUE(connectTo(morvane("Bergen")).switchOutcome);
}

TEST_F(InPlaceSwitchTest, ADisconnectMeanwhileLeavesNothing) {
    ASSERT_TRUE(await(settings.setKillSwitch(true)));
    ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
    const int starts = calls("vlk_begin");
    useSwitch({{"switch_status", "data_plane_unavailable"}}, {{"vlk_begin", {{"result", 3}}}});
    core.delays["vlk_transactional_egress_switch"] = 2s;
    const Task<ConnectResult> connecting = startConnecting(morvane("Bergen"));
    clock.advance(1s);
    EXPECT_TRUE(finish(service->disconnect()));
    EXPECT_TRUE(finish(connecting).isOvertaken);
    EXPECT_EQ(calls("vlk_begin"), starts) << "nobody wants another connection";
    EXPECT_EQ(system.ourPort, std::nullopt);
    EXPECT_FALSE(service->state().isHoldingTraffic) << "the kill switch holds nothing that he has ended";
}

TEST_F(InPlaceSwitchTest, WaitsForTheCheckOfANodeThatNeverAnswers) {
    ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
    const int starts = calls("vlk_begin");
    useSwitch({{"switch_status", "failed"}});
    core.delays["vlk_transactional_egress_switch"] = 45s; // as long as a system may try to reach it, twice
    const ConnectResult result = connectTo(morvane("Bergen"));
    EXPECT_TRUE(result.switchFailed && result.switchOutcome);
    EXPECT_EQ(service->state().activeNode->name(), QStringLiteral("Oslo"));
    EXPECT_EQ(calls("vlk_begin"), starts) << "the downloads run on";
}

// It has ended for the user before the core answers.
TEST_F(InPlaceSwitchTest, ALateAnswerBringsNoEndedConnectionBack) {
    for (const char* call : {"vlk_transactional_egress_switch", "vlk_transactional_egress_ack"}) {
        SCOPED_TRACE(call);
        ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
        core.delays = {{call, 9s}};
        const Task<ConnectResult> connecting = startConnecting(morvane("Bergen"));
        clock.advance(1s);
        EXPECT_TRUE(finish(service->disconnect()));
        ASSERT_FALSE(connecting.isFinished());
        EXPECT_FALSE(finish(connecting).targetActivated);
        EXPECT_EQ(killSwitch.node, QStringLiteral("Oslo")) << "there is no node any more";
        clock.advance(10s);
        EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
        EXPECT_FALSE(service->state().activeNode);
    }
}

TEST_F(InPlaceSwitchTest, BelievesNoAnswerOfAnotherForm) {
    ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
    int starts = calls("vlk_begin");
    const Json identity = {{"schema_version", 1},
                           {"protocol_scope", "xray_outbound@1"},
                           {"config_fingerprint", "hmac-sha256:" + std::string(64, 'a')},
                           {"more", 1}};
    useSwitch(Json::object(),
              {{"vlk_transactional_egress_identity", {{"result", {{"ok", true}, {"result", identity}}}}}});
    const ConnectResult refused = connectTo(morvane("Bergen"));
    EXPECT_TRUE(!refused.targetActivated && refused.switchFailed) << "nothing has begun yet";
    EXPECT_TRUE(hasLine("cause=FormatError"));
    EXPECT_EQ(lastError(), switchNotPreparedText()) << "it is not the node's fault";
    EXPECT_TRUE(connectTo(morvane("Bergen")).targetActivated);
    EXPECT_EQ(calls("vlk_begin"), ++starts) << "the next wish is carried out";

    useSwitch(
        Json::object(),
        {{"vlk_transactional_egress_switch",
          {{"result",
            {{"ok", true},
             {"result", {{"status", "committed"}, {"operation_id", "other"}, {"generation_id", 1}}}}}}}});
    EXPECT_TRUE(connectTo(morvane("Oslo")).targetActivated);
    EXPECT_EQ(calls("vlk_begin"), starts + 1) << "nobody knows where the core had gone";
    EXPECT_FALSE(hasOpenSwitches());
}

// Each later start finds what the one before has left.
TEST_F(InPlaceSwitchTest, SettlesAnInterruptedSwitch) {
    struct Case {
        const char* name;
        const char* lastedUntil; // the call that never came back
        const char* node;
        bool isLedgerLost = false;
    };
    for (const Case& c :
         {Case{"before the core was ready", "vlk_transactional_egress_arm", "Oslo"},
          Case{"before the core had switched", "vlk_transactional_egress_switch", "Oslo"},
          Case{"and the ledger is lost since", "vlk_transactional_egress_switch", "Oslo", true},
          Case{"before the core was told", "vlk_transactional_egress_ack", "Bergen"}}) {
        SCOPED_TRACE(c.name);
        useSwitch(Json::object());
        ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
        await(service->writeDurableSelection(morvane("Oslo")));
        useSwitch(Json::object(), {{c.lastedUntil, {{"result", false}}}});
        core.delays[c.lastedUntil] = 1h;
        startConnecting(morvane("Bergen")).ignoreFailure();
        clock.advance(1s);
        EXPECT_TRUE(hasOpenSwitches());
        core.delays.clear();
        clock.advance(2h);
        ASSERT_TRUE(finish(service->disconnect()));
        if (c.isLedgerLost)
            damageLedger();
        useSwitch(Json::object());
        session.advance(); // as after a sign-in
        EXPECT_TRUE(finish(service->recoverTransactionalEgress(knownNodes)));
        EXPECT_EQ(settings.current().lastUsedNode, QString::fromUtf8(c.node));
        EXPECT_FALSE(hasOpenSwitches());
    }
}

// The client was killed after the core had gone to Bergen.
TEST_F(InPlaceSwitchTest, ForgetsASwitchThatNobodyCanFollow) {
    const QList<ServerNode> all = knownNodes;
    const std::optional<EgressScope> own = scope;
    struct Case {
        const char* name;
        std::function<void()> change;
    };
    for (const Case& c : {Case{"the node is withdrawn", [&] { knownNodes = {morvane("Oslo")}; }},
                          Case{"the node has another password",
                               [&] {
                                   ServerNodeFields fields = morvane("Bergen").fields();
                                   fields.credential = QStringLiteral("new");
                                   fields.settings["password"] = "new";
                                   knownNodes = {morvane("Oslo"), ServerNode(std::move(fields))};
                               }},
                          Case{"another account signs in", [&] {
                                   scope =
                                       deriveEgressScope(QStringLiteral("other"), QStringLiteral("airport"),
                                                         QStringLiteral("device"));
                               }}}) {
        SCOPED_TRACE(c.name);
        useSwitch(Json::object());
        ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
        await(service->writeDurableSelection(morvane("Oslo")));
        useSwitch(Json::object(), {{"vlk_transactional_egress_ack", {{"result", false}}}});
        core.delays["vlk_transactional_egress_ack"] = 1h;
        connectTo(morvane("Bergen"));
        core.delays.clear();
        clock.advance(2h);
        ASSERT_TRUE(finish(service->disconnect()));
        useSwitch(Json::object());
        await(settings.setLastUsedNode(QStringLiteral("Tromso")));
        session.advance();
        EXPECT_FALSE(finish(service->recoverTransactionalEgress({}))) << "they may still come";
        EXPECT_TRUE(hasOpenSwitches());

        c.change();
        session.advance();
        EXPECT_TRUE(finish(service->recoverTransactionalEgress(knownNodes)));
        EXPECT_FALSE(hasOpenSwitches());
        EXPECT_EQ(settings.current().lastUsedNode, QStringLiteral("Tromso")) << "no node is chosen for it";
        ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
        const int starts = calls("vlk_begin");
        EXPECT_TRUE(connectTo(morvane("Oslo 2")).targetActivated);
        EXPECT_EQ(calls("vlk_begin"), starts) << "and the next switch works";
        ASSERT_TRUE(finish(service->disconnect()));
        knownNodes = all;
        scope = own;
        session.advance();
    }
}

// The core could not forget the switch to Bergen for a while.
TEST_F(InPlaceSwitchTest, NoOldSwitchOutdoesANewerConnection) {
    ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
    useSwitch(Json::object(), {{"vlk_transactional_egress_ack", {{"result", false}}}});
    ASSERT_TRUE(connectTo(morvane("Bergen")).switchOutcome);
    ASSERT_TRUE(connectTo(morvane("Tromsø")).targetActivated);
    await(service->writeDurableSelection(morvane("Tromsø")));
    ASSERT_TRUE(await(settings.setLastUsedNode(QStringLiteral("Tromsø"))));
    ASSERT_TRUE(finish(service->disconnect()));

    useSwitch(Json::object());
    session.advance();
    EXPECT_TRUE(finish(service->recoverTransactionalEgress(knownNodes)));
    EXPECT_EQ(settings.current().lastUsedNode, QStringLiteral("Tromsø"));
    EXPECT_FALSE(hasOpenSwitches());
}

TEST_F(InPlaceSwitchTest, NoLedgerHoldsUpAnOlderCore) {
    ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
    useSwitch(Json::object(), {{"vlk_transactional_egress_ack", {{"result", false}}}});
    ASSERT_TRUE(connectTo(morvane("Bergen")).targetActivated);
    ASSERT_TRUE(finish(service->disconnect()));
    ASSERT_TRUE(hasOpenSwitches());
    control(Json::object()); // the client was set back to its former release
    for (const char* ledger : {"that tells of a switch", "that is damaged"}) {
        SCOPED_TRACE(ledger);
        session.advance();
        EXPECT_TRUE(finish(service->recoverTransactionalEgress(knownNodes)));
        EXPECT_EQ(settings.current().lastUsedNode, QStringLiteral("Bergen"));
        EXPECT_FALSE(hasOpenSwitches());
        damageLedger();
    }
}

TEST_F(InPlaceSwitchTest, ConnectsAnewWhereNoJournalCanBe) {
    for (const bool isOldCore : {false, true}) {
        if (isOldCore)
            control(Json::object());
        writeFileDurably(home + QStringLiteral("/vlk-rt/transactional-egress"), "no folder");
        session.advance();
        EXPECT_TRUE(finish(service->recoverTransactionalEgress(knownNodes)))
            << "else no client would connect by itself";
        ASSERT_TRUE(connectTo(morvane("Oslo")).targetActivated);
        const int starts = calls("vlk_begin");
        EXPECT_TRUE(connectTo(morvane("Bergen")).targetActivated);
        EXPECT_EQ(calls("vlk_begin"), starts + 1);
        ASSERT_TRUE(finish(service->disconnect()));
    }
}

TEST_F(InPlaceSwitchTest, ChoosesNothingForAnotherAccount) {
    ASSERT_TRUE(connectTo(morvane("Bergen")).targetActivated);
    await(service->writeDurableSelection(morvane("Bergen")));
    ASSERT_TRUE(finish(service->disconnect()));
    await(settings.setLastUsedNode(QStringLiteral("Oslo")));
    scope = deriveEgressScope(QStringLiteral("other"), QStringLiteral("airport"), QStringLiteral("device"));
    session.advance();
    EXPECT_TRUE(finish(service->recoverTransactionalEgress(knownNodes)));
    EXPECT_EQ(settings.current().lastUsedNode, QStringLiteral("Oslo"));
}

} // namespace
} // namespace vossik
