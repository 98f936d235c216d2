#include "tests/core_bridge/bridge.h"

#include <QNetworkInterface>
#include <QNetworkProxy>
#include <QTcpServer>
#include <QTcpSocket>

using namespace vossik;

TEST(CoreProxy, CarriesConnectionsAndAsksOtherMachinesForTheAccount) {
    Bridge bridge;
    bridge.load();
    Json configuration = parseJsonOrThrow(Bridge::configuration().toUtf8());
    configuration["I"][0]["l"] = "0.0.0.0";
    configuration["I"][0]["s"] = {{"au", "password"},
                                  {"u", true},
                                  {"accounts", Json::array({{{"user", "lan"}, {"pass", "secret"}}})},
                                  {"noauth_loopback", true}};
    ASSERT_EQ(await(bridge.bindings.start(jsonText(configuration))).status, 0);
    const Json capabilities = bridge.bindings.queryCapabilities().value();
    const quint16 port = capabilities["inbound_family"]["active_listeners"][0]["port"];

    QTcpServer server;
    server.listen(QHostAddress::LocalHost);
    QObject::connect(&server, &QTcpServer::newConnection,
                     [&server] { server.nextPendingConnection()->write("hello"); });
    const auto isReachedThrough = [&](QNetworkProxy::ProxyType type, const QHostAddress& address,
                                      const char* user = "") {
        QTcpSocket socket;
        socket.setProxy(
            {type, address.toString(), port, QString::fromLatin1(user), QStringLiteral("secret")});
        socket.connectToHost(QStringLiteral("127.0.0.1"), server.serverPort());
        runUntil([&] {
            return socket.bytesAvailable() == 5 || socket.error() != QAbstractSocket::UnknownSocketError;
        });
        return socket.bytesAvailable() == 5;
    };
    for (const auto type : {QNetworkProxy::Socks5Proxy, QNetworkProxy::HttpProxy}) {
        EXPECT_TRUE(isReachedThrough(type, QHostAddress(QHostAddress::LocalHost)));
        for (const QHostAddress& address : QNetworkInterface::allAddresses()) {
            if (address.protocol() != QAbstractSocket::IPv4Protocol || address.isLoopback())
                continue;
            EXPECT_FALSE(isReachedThrough(type, address));
            EXPECT_TRUE(isReachedThrough(type, address, "lan"));
        }
    }
}
