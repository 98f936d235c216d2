// Rules of the user on their whole way: from a change to the traffic of a running connection, and to the
// service.
#include "tests/journeys/client_life.h"

#include <QTcpServer>

namespace vossik {

namespace {

// Answers every request on all addresses of this computer.
class Site : public QTcpServer {
public:
    Site() {
        listen(QHostAddress::AnyIPv4);
        connect(this, &QTcpServer::newConnection, this, [this] {
            QTcpSocket* visitor = nextPendingConnection();
            connect(visitor, &QTcpSocket::readyRead, visitor, [visitor] {
                visitor->write("HTTP/1.0 200 OK\r\n\r\nhello");
                visitor->disconnectFromHost();
            });
        });
    }
    QUrl at(const char* address) const {
        return QStringLiteral("http://%1:%2/").arg(QLatin1StringView(address)).arg(serverPort());
    }
};

} // namespace

class RulesInForce : public ClientLife {};

TEST_F(RulesInForce, HoldTheTrafficOfARunningConnectionAtOnceAndAfterARestart) {
    const Site site;
    const auto reaches = [&](const char* address, bool isWanted) {
        QByteArray page;
        runUntil([&] { return (page = load(site.at(address))).isEmpty() != isWanted; });
        return !page.isEmpty();
    };
    start();
    signIn();
    connect();
    EXPECT_TRUE(reaches("127.0.0.1", true));

    RuleSubscriptions* rules = &client->services.rules.subscriptions;
    const auto imported = await(rules->importFile(QStringLiteral("mine"), RuleAction::direct,
                                                  {{QStringLiteral("127.0.0.2"), RuleAction::block}}));
    EXPECT_FALSE(reaches("127.0.0.2", false));
    const std::optional<RuleSubscription> mine = await(imported.synced);
    ASSERT_TRUE(mine);
    await(rules->edit(mine->id, {.add = {{QStringLiteral("127.0.0.3"), RuleAction::block}},
                                 .remove = {QStringLiteral("127.0.0.2")}}));
    EXPECT_FALSE(reaches("127.0.0.3", false));
    EXPECT_TRUE(reaches("127.0.0.2", true));
    await(rules->setEnabled(mine->id, false));
    EXPECT_TRUE(reaches("127.0.0.3", true));
    await(rules->setEnabled(mine->id, true));
    quit();

    // The service is away from now on.
    service.control(
        {{"fault", "status"}, {"for", "user.list_rule_subscriptions"}, {"status", 503}, {"times", -1}});
    service.control({{"fault", "status"}, {"for", ".rlrb"}, {"status", 503}, {"times", -1}});
    start();
    person->waitForText(QStringLiteral("Hong Kong 01"));
    connect();
    EXPECT_FALSE(reaches("127.0.0.3", false));
    EXPECT_TRUE(reaches("127.0.0.2", true));
    quit();
}

} // namespace vossik
