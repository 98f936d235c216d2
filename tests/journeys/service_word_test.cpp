// The service speaks to its users: it stops them, lets them go on, and offers a newer client.
#include "tests/journeys/client_life.h"

namespace vossik {

class ServiceWord : public ClientLife {};

TEST_F(ServiceWord, HoldsTheClientUntilItMayGoOn) {
    start();
    signIn();
    connect();
    person->click("sidebar_settings");
    person->click("settings_bundle_runtime");
    person->waitFor("bundle_status_refresh");
    await(client->services.policies.fetcher.tickNow()); // what is under way may know nothing of it
    service.control(
        {{"event", "engage_kill_switch"}, {"scope", "airport"}, {"user_message", "Back at noon"}});
    person->click("bundle_status_refresh");
    person->waitForText(QStringLiteral("Back at noon"));
    // The message alone is not enough: the connection that was running has to end too.
    runUntil([this] { return !isListening(); });
    person->takePicture(QStringLiteral("service 1 paused"));
    quit();

    // The stop is still in force at the service, so a fresh start must run into it as well.
    start();
    person->waitForText(QStringLiteral("Back at noon"));
    // Lifted while the client still runs, then it quits. The third start has to come up without
    // the stop, whatever the one before had learned.
    service.control({{"event", "clear_kill_switch"}});
    quit();

    start();
    connect();
    person->takePicture(QStringLiteral("service 2 released"));
}

TEST_F(ServiceWord, OffersANewerClient) {
    // Used both for the offer and for the comparison below, so that what is opened has to be the
    // very link the service gave.
    const std::string installer = "https://localhost/vossik.exe";
    service.control({{"event", "offer_update"},
                     {"version", "99.1.0"},
                     {"notes", "Starts sooner."},
                     {"links", {{{"name", "Installer"}, {"url", installer}}}}});
    start();
    signIn();
    // The service sends the number without the "v", the client puts it in front.
    person->waitForText(QStringLiteral("v99.1.0"));
    person->takePicture(QStringLiteral("update"));
    person->clickText(QStringLiteral("Installer"));
    // The click returns before the link need be opened, and last() must not meet an empty list.
    runUntil([this] { return !client->fakes.urlLauncher.opened.isEmpty(); });
    EXPECT_EQ(client->fakes.urlLauncher.opened.last(), QUrl(QString::fromStdString(installer)));
    // Putting the offer off must leave a client that can still connect.
    person->clickText(QStringLiteral("Later"));
    connect();
}

} // namespace vossik
