// The way of a user through the client, from the first start to the last.
#include "tests/journeys/client_life.h"
#include "tests/support/http_server.h"
#include "tests/support/patience.h"

namespace vossik {

// With a service that speaks the new contract, and with one that does not yet.
struct Journey : ClientLife, testing::WithParamInterface<bool> {
    Journey()
        : ClientLife({.isLegacy = GetParam()}) {}

    // The screen shows what flowed in the last second.
    void loadUntilSpeedShows(const QUrl& page, const QByteArray& content) {
        const QDeadlineTimer patience(longestWait);
        const QRegularExpression speed(QStringLiteral("[1-9][0-9.]* MB/s"));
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
    checkDisconnected();
    person->takePicture(QStringLiteral("2 home"));

    person->click("home_selected_route");
    person->click("node_action_more");
    person->choose(QStringLiteral("Test Latency"));
    person->waitForText(QStringLiteral("(9/9)"));
    person->takePicture(QStringLiteral("3 latencies"));
    person->press(Qt::Key_Escape);

    connect();
    loadUntilSpeedShows(site.url(), content);
    person->takePicture(QStringLiteral("4 connected"));

    person->click("home_selected_route");
    person->clickText(QStringLiteral("Tokyo 02"));
    runUntil([this] {
        const ConnectionState& state = client->services.tunnel.coreService.state();
        return state.phase() == ConnectionPhase::connected && state.node->name().contains(u"Tokyo 02");
    });
    person->waitForText(QStringLiteral("Connected"));
    checkConnected();
    EXPECT_TRUE(person->read("home_selected_route").contains(QStringLiteral("Tokyo 02")));
    loadUntilSpeedShows(site.url(), content);
    person->takePicture(QStringLiteral("5 another node"));

    person->click("home_connect_button");
    person->waitForText(QStringLiteral("Disconnected"));
    checkDisconnected();
    EXPECT_EQ(load(site.url()), "");
    person->takePicture(QStringLiteral("6 disconnected"));

    person->click("sidebar_connection_history");
    person->waitFor("connection_history_desktop_table");
    person->takePicture(QStringLiteral("7 history"));
    EXPECT_EQ(client->services.storage.settings.current().connectionHistory.size(), 2);

    quit();
    start();
    person->waitForText(QStringLiteral("Tokyo 02"));
    person->takePicture(QStringLiteral("8 still signed in"));
    checkDisconnected();
    connect();
    quit();
}

INSTANTIATE_TEST_SUITE_P(Services, Journey, testing::Bool());

} // namespace vossik
