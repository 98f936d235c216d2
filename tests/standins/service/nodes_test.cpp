// The demo nodes are real to client and core: the one reads them, the other measures them and goes through
// them.
#include "proxy_config/server_node.h"
#include "proxy_config/subscription_content.h"
#include "standins/service/nodes.h"
#include "tests/standins/core/library.h"
#include "tests/standins/core/server.h"

#include <QElapsedTimer>
#include <QNetworkProxy>
#include <QTcpSocket>
#include <gtest/gtest.h>

namespace vossik {

// Takes the demo nodes once around: their share links are parsed into client nodes, these become
// outbounds that the core measures, and one of them finally carries a real request to the local
// page.
TEST(DemoNodes, AreReadMeasuredAndUsed) {
    const Server page;
    const auto port = static_cast<std::uint16_t>(page.port()); // free at the nodes' addresses too
    const standin::Json list = standin::demoNodes();
    const standin::Nodes servers(list, port);
    QString links;
    for (const standin::Json& node : list)
        links += QString::fromStdString(standin::shareLink(node, port)) + u'\n';
    // Every line the parser prints fails the test, so the links must be read without any remark.
    const LogLine print = [](const QString& line) { ADD_FAILURE() << line.toStdString(); };
    const QList<ServerNode> nodes = parseSubscriptionContent(links, print, print);
    // The loop below uses one index for both lists, so a differing number has to end the test
    // here.
    ASSERT_EQ(nodes.size(), 9);

    const Core core;
    for (qsizetype i = 0; i < nodes.size(); ++i) {
        EXPECT_EQ(nodes[i].name().toStdString(), list[i]["name"].get<std::string>());
        const std::string outbound = nodes[i].toProxyConfig().dump();
        const PlainJson result = core.json(core.VLK(ping_ex)(outbound.c_str(), 5000));
        ASSERT_TRUE(result["ok"].get<bool>()) << result.dump();
        // A measured time below the node's own delay would mean that the node was not really
        // passed.
        EXPECT_GE(result["returned_ms"], list[i]["delay_ms"]) << outbound;
    }

    // The array replaces all default outbounds, which leaves this node as the only one.
    const auto ports = core.begin({{"O", {PlainJson::parse(nodes[6].toProxyConfig().dump())}}});
    QTcpSocket socket;
    socket.setProxy({QNetworkProxy::Socks5Proxy, QStringLiteral("127.0.0.1"), quint16(ports.at("b1"))});
    QElapsedTimer time;
    time.start();
    socket.connectToHost(QStringLiteral("localhost"), port);
    ASSERT_TRUE(socket.waitForConnected(-1)) << socket.errorString().toStdString();
    EXPECT_GE(time.elapsed(), 180);
    socket.write("GET /5 HTTP/1.1\r\n\r\n");
    QByteArray answer;
    // The answer may come in several pieces, so reading goes on until the body's five letters are
    // there or the connection fails.
    while (!answer.endsWith("xxxxx") && socket.waitForReadyRead(-1))
        answer += socket.readAll();
    EXPECT_TRUE(answer.endsWith("xxxxx")) << answer.toStdString();
}

} // namespace vossik
