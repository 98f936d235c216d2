// Rules of the user on their whole way: from a change to the traffic of a running connection, and to the
// service.
#include "rule_subscriptions/pending_rule_changes.h"
#include "tests/journeys/client_life.h"

#include <QTcpServer>

namespace vossik {

namespace {

// Tells every visitor where he comes from, on all addresses of this computer.
class Site : public QTcpServer {
public:
    Site() {
        listen(QHostAddress::AnyIPv4);
        connect(this, &QTcpServer::newConnection, this, [this] {
            QTcpSocket* visitor = nextPendingConnection();
            connect(visitor, &QTcpSocket::readyRead, visitor, [visitor] {
                visitor->write("HTTP/1.0 200 OK\r\n\r\n" + visitor->peerAddress().toString().toLatin1());
                visitor->disconnectFromHost();
            });
        });
    }
    QUrl at(const char* address) const {
        return QStringLiteral("http://%1:%2/").arg(QLatin1StringView(address)).arg(serverPort());
    }
};

constexpr char straight[] = "127.0.0.1", throughNode[] = "127.0.0.11", nowhere[] = "";

} // namespace

struct RulesInForce : ClientLife {
    // Until the traffic to this address goes there.
    void waitForWay(const char* address, const char* way) {
        SCOPED_TRACE(address);
        QByteArray seen;
        EXPECT_NO_THROW(runUntil([&] { return (seen = load(site.at(address))) == way; }))
            << "it goes this way: " << seen.toStdString();
    }

    const Site site;
};

TEST_F(RulesInForce, LeadTheTrafficOfARunningConnectionAtOnceAndAfterARestart) {
    start();
    signIn();
    connect();
    waitForWay("127.0.0.2", straight);
    // The airport's own may come later than the connection.
    service.control({{"event", "change_rules"}, {"set", {{"block_ips", {"127.0.0.5/32"}}}}});
    await(client->services.rules.routing.refresh(true));
    waitForWay("127.0.0.5", nowhere);

    const QString file = folder.filePath(QStringLiteral("mine.list"));
    writeFileDurably(file, "IP-CIDR,127.0.0.2/32,PROXY\nIP-CIDR,127.0.0.3/32,REJECT\n");
    client->fakes.fileSelection.path = file;
    person->click("home_manage_routing_rules");
    person->takePicture(QStringLiteral("rules 1 none"));
    person->click("rule_subscription_file_import");
    person->click("rule_default_direct");
    person->waitFor("rule_import_confirm");
    person->takePicture(QStringLiteral("rules 2 import"));
    person->click("rule_import_confirm");
    waitForWay("127.0.0.2", throughNode);
    waitForWay("127.0.0.3", nowhere);
    person->takePicture(QStringLiteral("rules 3 imported"));

    // The service gives them another name.
    RuleSubscriptions& rules = client->services.rules.subscriptions;
    QString mine;
    runUntil([&] { return !isLocalRuleFile(mine = rules.shown().subscriptions.first().id); });
    await(rules.mutateLocalEntries(mine, {.add = {{QStringLiteral("127.0.0.4"), RuleAction::block}},
                                          .remove = {QStringLiteral("127.0.0.3/32")}}));
    waitForWay("127.0.0.3", straight);
    waitForWay("127.0.0.4", nowhere);
    const QByteArray onOff = "rule_switch_" + mine.toUtf8();
    person->click(onOff);
    waitForWay("127.0.0.2", straight);
    person->click(onOff);
    waitForWay("127.0.0.2", throughNode);
    quit();

    // The service is away from now on.
    service.control(
        {{"fault", "status"}, {"for", "user.list_rule_subscriptions"}, {"status", 503}, {"times", -1}});
    service.control({{"fault", "status"}, {"for", ".rlrb"}, {"status", 503}, {"times", -1}});
    start();
    person->waitForText(QStringLiteral("Hong Kong 01"));
    connect();
    waitForWay("127.0.0.2", throughNode);
    waitForWay("127.0.0.4", nowhere);
    quit();
}

} // namespace vossik
