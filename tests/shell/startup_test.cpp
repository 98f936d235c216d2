/*
 * Starts whole clients against a test service and follows them to the screen where they settle,
 * through failed stages, lost networks, renamed nodes and the ways to close or quit. Calling
 * makeClient() again within a test plays a restart: what the former client stored is found by the
 * next one. Building and starting are separate, so faults and plugin states can be set before
 * start() runs. Time is fake, so a wait either lets events run or moves the clock until its
 * condition holds.
 */
#include "shell/startup_stages.h"
#include "tests/shell/whole_client.h"

namespace vossik {

using namespace std::chrono_literals;

struct StartupTest : WholeClientTest {

    // The gate begins with checking and leaves it once it knows where to go. Reading the screen
    // straight after start() would give that passing state.
    AuthGate::Screen settledScreen() {
        runUntil([this] { return client->startup->gate().state().screen != AuthGate::Screen::checking; });
        return client->startup->gate().state().screen;
    }
};

TEST_F(StartupTest, LeadsToTheSignInScreenAndLaterToTheAccount) {
    makeClient().start();
    EXPECT_EQ(settledScreen(), AuthGate::Screen::signIn);
    // The screen is settled, yet the window stays hidden until the window manager says it is
    // ready.
    EXPECT_FALSE(client->fakes.windowManager.visible);
    client->fakes.windowManager.ready.complete();
    settle();
    EXPECT_TRUE(client->fakes.windowManager.visible);

    // The screen and what it waits for come side by side, each in its own order.
    const QStringList orders[] = {
        {QStringLiteral("startup.begin"), QStringLiteral("main.enter"), startupStage::toolkitReady,
         QStringLiteral("startup.error_handlers.ready"), QStringLiteral("http_overrides.init.schedule"),
         startupStage::screenBuilt, startupStage::firstFrame, QStringLiteral("startup.unauthenticated")},
        {QStringLiteral("main.enter"), QStringLiteral("prefs.recovery.start"),
         QStringLiteral("prefs.recovery.clean"), QStringLiteral("settings.init.start"),
         QStringLiteral("settings.init.ready"), QStringLiteral("secure_storage.init.start"),
         QStringLiteral("secure_storage.init.ready"), QStringLiteral("system_route.stale_sweep.start"),
         QStringLiteral("system_route.stale_sweep.clean"), QStringLiteral("startup.prerequisites.data_ready"),
         QStringLiteral("startup.prerequisites.ready"), QStringLiteral("startup.unauthenticated")}};
    for (const QStringList& order : orders) {
        QStringList stages = client->stages();
        // Keeps only the stages named in this order, then compares the whole list. So a stage that
        // is missing, repeated or out of place fails, while stages of the other order may fall in
        // between.
        stages.removeIf([&](const QString& stage) { return !order.contains(stage); });
        EXPECT_EQ(stages, order);
    }

    ClientServices& services = client->services;
    await(services.account.auth.login(QStringLiteral("first@example.com"), QStringLiteral("pass word 1")));
    // The login alone does not change the screen; the gate has to be told that it is complete.
    await(client->startup->gate().completeLogin());
    EXPECT_EQ(settledScreen(), AuthGate::Screen::shell);

    // A restart leads straight to the shell, as the account was kept. After the logout another
    // restart leads to the sign-in screen, so the account is gone from the storage too and not
    // just from memory.
    makeClient().start();
    EXPECT_EQ(settledScreen(), AuthGate::Screen::shell);
    EXPECT_TRUE(await(client->startup->gate().logout()));
    EXPECT_EQ(settledScreen(), AuthGate::Screen::signIn);

    makeClient().start();
    EXPECT_EQ(settledScreen(), AuthGate::Screen::signIn);
}

TEST_F(StartupTest, ReportsNoFailureOfWorkForAFormerAccount) {
    makeClient().start();
    settledScreen();
    // Settles before counting, because a report may reach the breadcrumbs only with later events.
    const auto errors = [this] {
        settle();
        return std::ranges::count(client->services.storage.breadcrumbs.entries(), BreadcrumbLevel::error,
                                  &Breadcrumb::level);
    };
    ASSERT_EQ(errors(), 0);
    // These two say that work was overtaken by a change of scope or session, which is expected
    // when an account is left. The StateError below shows that the same path does record a real
    // fault.
    reportUnobservedFailure(std::make_exception_ptr(RuleScopeChanged()));
    reportUnobservedFailure(std::make_exception_ptr(SessionGenerationChanged()));
    EXPECT_EQ(errors(), 0);
    reportUnobservedFailure(std::make_exception_ptr(StateError(QStringLiteral("a fault"))));
    EXPECT_EQ(errors(), 1);
}

TEST_F(StartupTest, ShowsTheWindowAfterFiveSecondsInAnyCase) {
    makeClient().start();
    settledScreen();
    // The window manager never says it is ready here. At 4.9 s the window is still hidden, and at
    // 5.1 s it is shown all the same.
    clock.advance(4900ms);
    EXPECT_FALSE(client->fakes.windowManager.visible);
    clock.advance(200ms);
    EXPECT_TRUE(client->fakes.windowManager.visible);
    // Show, a separator and quit: the menu for somebody who is not signed in.
    EXPECT_EQ(client->fakes.tray.menu.size(), 3);
}

TEST_F(StartupTest, HidesOnlyWhereATrayBringsTheWindowBack) {
    signIn();
    FakeWindowManager& window = client->fakes.windowManager;
    window.ready.complete();
    runUntil([&] { return window.visible; });
    // With a tray the close event only hides the window, and the window manager is not asked to
    // close it.
    window.events.emit(WindowEvent::Close);
    runUntil([&] { return !window.visible; });
    EXPECT_FALSE(window.calls.contains(QStringLiteral("close")));

    // Made visible again by hand, and the tray is taken away. Now hiding would leave no way back,
    // so the same event has to end in a real close.
    window.visible = true;
    client->fakes.tray.isThere = false;
    window.events.emit(WindowEvent::Close);
    passTimeUntil([&] { return window.calls.contains(QStringLiteral("close")); });
}

TEST_F(StartupTest, QuitsWithoutTellingTheUserWhatHeWanted) {
    signIn();
    client->services.connection.controller.toggleConnection().detach();
    passTimeUntil([this] {
        return client->services.connection.controller.shown().status == ShellConnectionState::connected;
    });
    FakeWindowManager& window = client->fakes.windowManager;
    // The window is hidden while the connection goes down. The user asked for this end himself, so
    // no notification may tell him of it.
    window.lifecycleState.set(LifecycleState::Hidden);
    // The task is detached because quitting waits on the fake clock, which moves only in the loop
    // below.
    client->startup->quit().detach();
    passTimeUntil([&] { return window.calls.contains(QStringLiteral("close")); });
    EXPECT_EQ(client->fakes.localNotifications.titles, QStringList());
}

TEST_F(StartupTest, CatchesUpWhenTheServiceReturns) {
    makeClient().start();
    settledScreen();
    await(client->services.account.auth.login(QStringLiteral("first@example.com"),
                                              QStringLiteral("pass word 1")));
    await(client->startup->gate().completeLogin());
    // The first client finishes its requests while the service is well, so the next one has
    // something in its cache to start from.
    client->finishRequests();

    // From here the service answers with 502 until the faults are cleared.
    service.control({{"fault", "status"}, {"status", 502}, {"times", -1}});
    ClientServices& services = makeClient().services;
    client->start();
    EXPECT_EQ(settledScreen(), AuthGate::Screen::shell);
    passTimeUntil([this] { return client->hasPrinted("device.register.failed"); });
    // The shell is reached without the service, on what the former client had cached.
    EXPECT_TRUE(services.road.airportService.isServedFromCache());

    // The service counts the calls it gets; an operation not yet called has no entry and counts as
    // 0.
    const auto plans = [this] {
        return service.control({{"report", true}}).at("calls").value("plan.list", 0);
    };
    // Taken while the faults still stand, so that only a call made after the return can raise the
    // count.
    const int before = plans();
    service.control({{"clear_faults", true}});
    keepNewsBack();
    clock.setNow(clock.now() - 5min); // which it waits now: the service refuses requests of another time
    passTimeUntil([&] { return services.account.devices.isRegistered() && plans() > before; });
    EXPECT_FALSE(services.road.airportService.isServedFromCache());
}

TEST_F(StartupTest, CatchesUpWhenTheNetworkReturnsWhileItTries) {
    signIn();
    service.control({{"fault", "status"}, {"status", 502}, {"times", -1}});
    // The client begins without a network. The state is set before start(), so that the later
    // change to Wifi is news to it.
    makeClient().fakes.connectivity.kinds.set({ConnectivityKind::None});
    client->start();
    // Waits until a request is under way, so that the network returns in the middle of an attempt
    // and not between two.
    passTimeUntil([this] { return client->hasPrinted("device.register.request.start"); });
    service.control({{"clear_faults", true}});
    keepNewsBack();
    client->fakes.connectivity.kinds.set({ConnectivityKind::Wifi});
    // Lets a full minute of fake time pass and only then looks. The condition is the time alone,
    // so a client that never catches up fails at the check and not in the wait.
    const auto end = clock.steady() + 1min;
    passTimeUntil([&] { return clock.steady() >= end; });
    EXPECT_FALSE(client->services.road.airportService.isServedFromCache());
}

TEST_F(StartupTest, GoesOnWithTheNodeUsedLastThatIsRenamedWhileItConnects) {
    signIn();
    await(client->services.storage.settings.setAutoConnect(true));
    await(client->services.storage.settings.setLastUsedNode(QStringLiteral("🇯🇵 Tokyo 01")));
    // The service renames the node while the settings and the cached list still hold the former
    // name.
    service.control({{"event", "change_nodes"}, {"name", "🇯🇵 Tokyo 01"}, {"set", {{"name", "Tokyo"}}}});
    // The first start meets the old name in its cache and learns the new one on the way. The
    // second finds the new name everywhere. Both must end at the same node.
    for (const char* start : {"the list from before comes first", "all know the new name"}) {
        SCOPED_TRACE(start);
        makeClient().start();
        const auto end = clock.steady() + 30s;
        // Running is not enough: the time must also have passed, so that a list arriving late has
        // had its chance to change the choice.
        passTimeUntil(
            [&] { return clock.steady() > end && client->services.tunnel.coreService.state().isRunning; });
        EXPECT_EQ(client->services.nodes.list.shown().selected->name(), u"Tokyo");
        EXPECT_EQ(client->services.storage.settings.current().lastUsedNode, u"Tokyo");
    }
}

// Behind one CDN, only their paths differ.
TEST_F(StartupTest, GoesOnWithTheNodeUsedLastAfterItsNeighboursWereNumberedAnew) {
    // Names follow the position, so a new node in front renames the others. With a and b, b is "JP
    // 2"; with new, a and b, the name "JP 2" belongs to a and b has become "JP 3". A choice kept
    // by name alone would land on a.
    const auto publish = [this](const QList<std::string>& paths) {
        nlohmann::json nodes = nlohmann::json::array();
        for (const std::string& path : paths)
            nodes.push_back({{"name", "JP " + std::to_string(nodes.size() + 1)},
                             {"address", "127.0.0.30"},
                             {"delay_ms", 1},
                             {"down", !nodes.empty()}, // the first one listens for all
                             {"link", "trojan://demo@{server}?type=ws&path=" + path}});
        service.control({{"event", "change_nodes"}, {"nodes", nodes}});
    };
    const auto pathInUse = [this] {
        // The active node is read only once the core runs, as there need not be one before.
        passTimeUntil([this] { return client->services.tunnel.coreService.state().isRunning; });
        return client->services.tunnel.coreService.state().activeNode->settings()["path"];
    };
    publish({"a", "b"});
    signIn();
    await(client->services.storage.settings.setAutoConnect(true));
    // A reference, so the wait below sees the list grow from two nodes to three.
    const ShownNodes& shown = client->services.nodes.list.shown();
    client->services.nodes.list.select(shown.nodes->last());
    client->services.connection.controller.toggleConnection().detach();
    EXPECT_EQ(pathInUse(), "b");
    client->finishRequests();

    publish({"new", "a", "b"});
    for (const char* version : {"1", "2"})
        client->services.nodes.subscriptions.notifySubscriptionVersion(QString::fromLatin1(version));
    // This client must have taken the new list before the next one starts, so that the cache
    // already holds the moved names.
    passTimeUntil([&shown] { return shown.nodes->size() == 3; });
    makeClient().start();
    EXPECT_EQ(pathInUse(), "b");
}

// The user's settings cannot be read: he can sign in all the same.
TEST_F(StartupTest, GoesOnPastAFailedStage) {
    // A folder stands where the settings file belongs, so it can be neither read nor written as a
    // file.
    QDir(folder.path()).mkdir(QStringLiteral("shared_preferences.json"));
    makeClient().start();
    runUntil([this] { return client->hasPrinted("startup.prerequisites.ready"); });
    EXPECT_TRUE(client->hasPrinted("startup.report | startup_settings_init_failure"));
}

TEST_F(StartupTest, StopsWhereNothingIsPrepared) {
    // Makes the client fail at this stage. The failure must lead to the issue screen instead of
    // leaving the user at checking.
    makeClient().breaksAt = QStringLiteral("startup.prerequisites.data_ready");
    client->start();
    runUntil([this] { return client->hasPrinted("startup_post_frame_prerequisite_failure"); });
    EXPECT_EQ(settledScreen(), AuthGate::Screen::issue);
    // Well past the five seconds after which the window is shown in any case. The user must see
    // the issue, and nothing that belongs to an account may have begun.
    clock.advance(10s);
    FakeWindowManager& window = client->fakes.windowManager;
    EXPECT_TRUE(window.visible);
    EXPECT_FALSE(client->hasPrinted("user_subscription.init"));
    // No hiding here, unlike with somebody signed in: the close event has to end the program.
    window.events.emit(WindowEvent::Close); // to start the client again, as the screen says
    passTimeUntil([&] { return window.calls.contains(QStringLiteral("close")); });
}

} // namespace vossik
