// What may happen to a connected user: each ends in a state that is true, with a sentence that helps.
#include "tests/journeys/client_life.h"
#include "tests/support/http_server.h"

namespace vossik {

// Brings a client to a working connection, then lets one thing go wrong per test. Faults of the
// service and changes of the account go through service.control, those of the core through its
// bindings or its control file. The tests then compare the sentence on the screen with the state
// of the core and the local port. A test that needs a client without nodes uses ClientLife itself,
// as this SetUp would already have fetched them.
struct Fault : ClientLife {
    void SetUp() override {
        start();
        signIn();
        connect();
    }
    void changeAccount(const nlohmann::json& changes) {
        service.control({{"event", "change_account"}, {"email", email}, {"set", changes}});
    }

    // Its page comes through the local proxy, which shows that data flows and not just that the
    // screen says so.
    const HttpServer site{HttpServer::answer("hello")};
};

TEST_F(Fault, ADeadCoreComesBack) {
    // Ends the core past the coreService, which learns of it by the probe asked for next.
    await(client->services.core.bindings.callOnWorker({"vlk_end"}));
    client->services.tunnel.coreService.requestExpeditedLivenessProbe();
    // The old "Connected" may still be on the screen, so waiting for it at once could succeed
    // before anything has happened.
    person->waitForText(QStringLiteral("Connecting"));
    person->takePicture(QStringLiteral("fault core died"));
    person->waitForText(QStringLiteral("Connected"));
    checkConnected();
    EXPECT_EQ(load(site.url()), "hello");
}

TEST_F(Fault, TheKillSwitchLetsTheUserGoOnline) {
    await(client->services.storage.settings.setKillSwitch(true));
    writeFileDurably(folder.filePath(QStringLiteral("vlk-rt/standin-control.json")),
                     R"({"calls": {"vlk_begin": {"result": 3}}})"); // it does not come back
    // The control file has to be written before this, or the client could begin the core again too
    // early.
    await(client->services.core.bindings.callOnWorker({"vlk_end"}));
    client->services.tunnel.coreService.requestExpeditedLivenessProbe();
    person->waitForText(QStringLiteral("Kill switch active"));
    person->takePicture(QStringLiteral("fault kill switch"));
    person->clickText(QStringLiteral("Disconnect (go online)"));
    person->waitForText(QStringLiteral("Disconnected"));
    checkDisconnected();
}

TEST_F(Fault, AServiceThatIsAwayTakesNothingAway) {
    // It names no action, so it is not limited to one, and it lasts until the faults are cleared.
    const nlohmann::json away{{"fault", "status"}, {"status", 502}, {"times", -1}};
    service.control(away);
    person->click("home_selected_route");
    person->click("node_picker_action_refresh_nodes");
    person->waitForText(QStringLiteral("Network error"));
    person->takePicture(QStringLiteral("fault service away"));
    person->press(Qt::Key_Escape);
    checkConnected();
    EXPECT_EQ(load(site.url()), "hello");

    quit();
    // Needed again, because quit() clears the faults at its end.
    service.control(away);
    start();
    // The service answers with 502, so these nodes come from what the client has stored.
    person->waitForText(QStringLiteral("Hong Kong 01"));
    connect();
    EXPECT_EQ(load(site.url()), "hello");
    person->takePicture(QStringLiteral("fault service away at the start"));

    service.control({{"clear_faults", true}});
    person->click("home_selected_route");
    person->click("node_picker_action_refresh_nodes");
    person->waitForText(QStringLiteral("Refreshed"));
    person->press(Qt::Key_Escape);
    checkConnected();
}

TEST_F(Fault, AnExpiredPlanEndsTheConnection) {
    changeAccount({{"access", "expired"}, {"expired_at", 1}, {"subscription_expired", true}});
    waitUntilDisconnected();
    person->waitForText(QStringLiteral("expired"));
    person->takePicture(QStringLiteral("fault plan expired"));
    checkDisconnected();
    // Another try must fail as well and leave nothing listening.
    person->click("home_connect_button");
    person->waitForText(QStringLiteral("Connection failed"));
    person->takePicture(QStringLiteral("fault plan expired, connecting again"));
    checkDisconnected();
}

TEST_F(Fault, ABannedAccountIsToldWhyItsConnectionEnds) {
    changeAccount({{"access", "banned"}});
    waitUntilDisconnected();
    person->waitForText(QStringLiteral("may not be used"));
}

TEST_F(Fault, AConnectThatAnExpiredPlanEndsSaysWhy) {
    // Ends the connection of SetUp, so that the next click begins a new one, which the control
    // file can hold.
    person->click("home_connect_button");
    waitUntilDisconnected();
    const QString control = folder.filePath(QStringLiteral("vlk-rt/standin-control.json"));
    writeFileDurably(control, R"({"calls": {"vlk_begin": {"held": true}}})");
    runUntil([this] { // the client follows the account
        return service.control({{"report", true}}).at("calls").contains("user.entitlement.watch");
    });
    // So the nodes cannot tell it in time.
    service.control({{"fault", "slow"}, {"for", "user.sub"}, {"ms", 25000}, {"times", -1}});
    person->click("home_connect_button");
    person->waitForText(QStringLiteral("Connecting"));
    changeAccount({{"access", "expired"}, {"expired_at", 1}, {"subscription_expired", true}});
    // The core is let go only after the refusal has arrived. Otherwise the connect could succeed
    // first, and there would be no failure to explain.
    runUntil([this] { return client->services.nodes.refusedAccess.has_value(); });
    writeFileDurably(control, "{}");
    person->waitForText(QStringLiteral("Connection failed"));
    EXPECT_TRUE(person->sees(QStringLiteral("Your subscription has expired.")));
    service.control({{"clear_faults", true}});
    checkDisconnected();
}

// A connect begins with the account's nodes, where there are none yet.
TEST_F(ClientLife, AConnectWithoutNodesSaysWhy) {
    const nlohmann::json noNodes{{"fault", "status"}, {"for", "user.sub"}, {"status", 502}, {"times", -1}};
    service.control(noNodes);
    start();
    // Not signIn(), which waits for a node to show.
    enterAccount();
    person->waitFor("home_connect_button");
    // Each takes the place of the one before, so that the nodes never come.
    const std::tuple<std::vector<nlohmann::json>, const char*> cases[] = {
        {{noNodes}, "TV-C303"},
        {{{{"clock_skew", 7200}}, {{"clear_faults", true}}}, "TV-C307"},
        {{{{"clear_faults", true}, {"fault", "lost"}, {"for", "user.sub"}, {"times", -1}},
          {{"clock_skew", 0}}},
         "TV-C305"},
    };
    // The faults of a case are sent in order, and the order leaves no gap. The second case sets
    // the clock off by 7200 seconds before it clears the 502; the third puts the lost answers in
    // place before it sets the clock right.
    for (const auto& [faults, code] : cases) {
        for (const nlohmann::json& fault : faults)
            service.control(fault);
        // A connect would join a fetch that is under way.
        const Task<QList<ServerNode>> former = client->services.nodes.subscriptions.fetchNodes();
        // This fetch is meant to fail, and just its end is of interest.
        former.ignoreFailure();
        runUntil([&former] { return former.isFinished(); });
        person->click("home_connect_button");
        person->waitForText(QString::fromUtf8(code));
        person->takePicture(QStringLiteral("fault no nodes, ") + QString::fromUtf8(code));
        checkDisconnected();
    }
    service.control({{"clear_faults", true}});
}

TEST_F(Fault, AClosedAccountIsSignedOut) {
    service.control({{"event", "close_account"}, {"email", email}});
    person->waitFor("auth_submit_button");
    person->takePicture(QStringLiteral("fault account closed"));
    checkDisconnected();
    // The reason has to stand on the sign-in page, since the user did not leave by himself.
    EXPECT_TRUE(person->sees(QStringLiteral("Login session expired, please login again")));
    EXPECT_FALSE(client->services.storage.settings.current().lastUsedNode.isEmpty())
        << "he may sign in again";
}

} // namespace vossik
