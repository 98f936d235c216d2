// The way of a user through the client, from the first start to the last.
#include "tests/journeys/client_life.h"
#include "tests/support/http_server.h"
#include "tests/support/patience.h"

namespace vossik {

// With a service that speaks the new contract, and with one that does not yet.
struct Journey : ClientLife, testing::WithParamInterface<bool> {
    // True stands for the service with the old contract. The parameter can be read this early
    // because the test framework sets it before it makes the fixture.
    Journey()
        : ClientLife({.isLegacy = GetParam()}) {}

    // The screen shows what flowed in the last second.
    void loadUntilSpeedShows(const QUrl& page, const QByteArray& content) {
        const QDeadlineTimer patience(longestWait);
        // Finds any figure that is not zero: "0.0 MB/s" does not match, while "0.5 MB/s" does by
        // its "5 MB/s".
        const QRegularExpression speed(QStringLiteral("[1-9][0-9.]* MB/s"));
        // Loads again and again, as one page may be over before the screen shows its speed. A
        // failed ASSERT leaves this function only, and the test itself goes on.
        do
            ASSERT_EQ(load(page), content);
        while (!person->read("home_connection_metrics").contains(speed) && !patience.hasExpired());
        EXPECT_FALSE(patience.hasExpired())
            << "no speed: " << person->read("home_connection_metrics").toStdString();
    }
};

TEST_P(Journey, FromTheFirstStartToTheLast) {
    const QByteArray content(5'000'000, 'x');
    const HttpServer site(HttpServer::answer(content));

    start();
    person->waitFor("auth_submit_button");
    person->takePicture(QStringLiteral("1 sign in"));
    signIn();
    // Signing in alone must not connect.
    checkDisconnected();
    person->takePicture(QStringLiteral("2 home"));

    person->click("home_selected_route");
    person->click("node_action_more");
    person->choose(QStringLiteral("Test Latency"));
    // The ninth of nine nodes has been tested, so none is still being measured when the picture is
    // taken.
    person->waitForText(QStringLiteral("(9/9)"));
    person->takePicture(QStringLiteral("3 latencies"));
    person->press(Qt::Key_Escape);

    connect();
    loadUntilSpeedShows(site.url(), content);
    person->takePicture(QStringLiteral("4 connected"));

    person->click("home_selected_route");
    person->clickText(QStringLiteral("Tokyo 02"));
    // "Connected" may still stand there for the node before, so the core is asked. The phase comes
    // first, as activeNode is read only when there is a connection.
    runUntil([this] {
        const ConnectionState& state = client->services.tunnel.coreService.state();
        return state.phase() == ConnectionPhase::connected && state.activeNode->name().contains(u"Tokyo 02");
    });
    person->waitForText(QStringLiteral("Connected"));
    checkConnected();
    EXPECT_TRUE(person->read("home_selected_route").contains(QStringLiteral("Tokyo 02")));
    loadUntilSpeedShows(site.url(), content);
    person->takePicture(QStringLiteral("5 another node"));

    person->click("home_connect_button");
    person->waitForText(QStringLiteral("Disconnected"));
    checkDisconnected();
    // Nothing listens on the proxy's port any more, and the page must not be reached by another
    // way.
    EXPECT_EQ(load(site.url()), "");
    person->takePicture(QStringLiteral("6 disconnected"));

    person->click("sidebar_connection_history");
    person->waitFor("connection_history_desktop_table");
    person->takePicture(QStringLiteral("7 history"));
    // One entry for each node: the change to Tokyo 02 ended the first connection, the click above
    // the second.
    EXPECT_EQ(client->services.storage.settings.current().connectionHistory.size(), 2);

    quit();
    start();
    person->waitForText(QStringLiteral("Tokyo 02"));
    person->takePicture(QStringLiteral("8 still signed in"));
    checkDisconnected();
    connect();
    // Quits while connected, and quit() checks that the port is closed.
    quit();
}

INSTANTIATE_TEST_SUITE_P(Services, Journey, testing::Bool());

TEST_F(ClientLife, ADownloadGoesOnWhenTheUserTakesAnotherNode) {
    const QString core = folder.filePath(QStringLiteral("vlk-rt"));
    ASSERT_TRUE(QDir().mkpath(core));
    // Written before the client starts, so that the core finds it from the beginning.
    writeFileDurably(core + QStringLiteral("/standin-control.json"),
                     R"({"transactional_egress": {"enabled": true}})");
    // Each page tells where its visitor comes from. A long one has more, and leaves him waiting for it.
    const QByteArray rest(5'000'000, 'x');
    // For /long the answer is made for the whole page, but its last 5,000,000 bytes are held back.
    // The visitor gets the head and the address, and waits.
    const HttpServer site([&rest](QSslSocket& visitor, const QByteArray& request) {
        const QByteArray from = visitor.peerAddress().toString().toLatin1();
        const QByteArray whole = HttpServer::answer(request.contains("/long") ? from + rest : from);
        visitor.write(request.contains("/long") ? whole.chopped(rest.size()) : whole);
    });
    start();
    signIn();
    // Sends the address of the test's own site through the node.
    await(client->services.rules.subscriptions.importRuleFile(
        QStringLiteral("mine"), RuleAction::proxy, {{QStringLiteral("127.0.0.1"), RuleAction::proxy}}));
    const auto choose = [this](const char* node) {
        const QString name = QString::fromUtf8(node);
        person->click("home_selected_route");
        person->write(name);
        person->press(Qt::Key_Return, QStringLiteral("\r"));
        runUntil([&] { return person->read("home_selected_route").contains(name); });
        person->waitForText(QStringLiteral("Connected"));
    };
    choose("Frankfurt 01");
    QNetworkAccessManager network;
    network.setProxy(proxy());
    const std::unique_ptr<QNetworkReply> download(
        network.get(QNetworkRequest(site.url(QStringLiteral("/long")))));
    // The download must have begun through the first node before the other one is taken.
    runUntil([&download] { return download->bytesAvailable() > 0; });

    choose("Frankfurt 02");
    runUntil([&] { return load(site.url()) == "127.0.0.19"; });
    // The first visitor is the download. Its rest is sent only now, so it arrives only if the old
    // connection has outlived the change.
    site.peers.first()->write(rest);
    runUntil([&download] { return download->isFinished(); });
    EXPECT_EQ(download->readAll(), "127.0.0.17" + rest);
}

} // namespace vossik
