/*
 * Runs the whole client with its main window and uses it as a user would, by pressing buttons
 * found by their object names and by changing the state of the window. Each test signs in first,
 * some with a fault already set at the service, then changes something at the service, on the disk
 * or in the window and waits for the client to follow. Results are read from the client's
 * services, from the fakes for tray, window and notifications, or from the preferences file. The
 * shown state is mostly held by reference, so it is current whenever it is read; only a restart by
 * makeClient makes such a reference useless.
 */
#include "tests/shell/whole_client.h"

#include "shell/root_shell.h"
#include "tests/support/refused_file.h"

#include <QLabel>
#include <QPushButton>

namespace vossik {

using namespace std::chrono_literals;

struct RootShellTest : WholeClientTest {
    AuthGate& gate() { return client->startup->gate(); }
    // Looked up on each call, as the shell comes and goes with signing in and out.
    RootShell* shell() const { return client->view.root().findChild<RootShell*>(); }
    // The shell and a button of this name must exist, so it is for use after signIn only.
    void press(const char* name) const {
        shell()->findChild<QPushButton*>(QString::fromLatin1(name))->click();
    }
    bool isConnected() const {
        return client->services.connection.controller.shown().status == ShellConnectionState::connected;
    }
};

TEST_F(RootShellTest, ConnectsToTheAccountsNodesUntilTheUserLeaves) {
    signIn();
    const ShownNodes& nodes = client->services.nodes.list.shown();
    ASSERT_TRUE(nodes.selected);
    // Connecting waits until the routing rules are there, so that the press does not meet a client
    // that is still loading them.
    passTimeUntil([this] { return client->services.rules.routing.currentPack().has_value(); });
    press("home_connect_button");
    passTimeUntil([this] { return isConnected(); });
    // A reference to the tray's own list, which is read again after signing out to see that it
    // offers no connection any more.
    const QList<TrayMenuItem>& menu = client->fakes.tray.menu;
    EXPECT_TRUE(std::ranges::any_of(menu, [](const auto& item) { return item.label == u"Disconnect"; }));

    const Task<bool> leaving = gate().logout();
    passTimeUntil([&] { return leaving.isFinished(); });
    EXPECT_FALSE(client->services.tunnel.coreService.state().isRunning);
    EXPECT_FALSE(client->services.nodes.list.shown().nodes);
    EXPECT_FALSE(std::ranges::any_of(menu, [](const auto& item) { return item.label == u"Connect"; }));
}

TEST_F(RootShellTest, StandsStillWhileTheUserSignsOut) {
    signIn();
    QWidget& window = *client->view.root().window();
    client->view.showPicture();
    window.show();
    // Gathers the places of the visible close buttons in coordinates of the window. Hidden pages
    // may have such a button too, so only visible ones count.
    const auto closeButtons = [&window] {
        QList<QPoint> places;
        for (const auto* button : window.findChildren<QWidget*>(QStringLiteral("window_control_close")))
            if (button->isVisible())
                places += button->mapTo(&window, QPoint());
        return places;
    };
    settle();
    const QList<QPoint> before = closeButtons();
    ASSERT_EQ(before.size(), 1);
    // The lambda holds a copy, and completing this one ends the task the copy gave out. Until then
    // the sign-out waits for the disconnect, and the test can look at the window meanwhile.
    const Completer<bool> down;
    client->services.connection.disconnect = [down] { return down.task(); };
    const Task<bool> leaving = gate().logout();
    settle();
    // Not only the number but also the place has to be the same, or the button would jump away
    // under the user's pointer.
    EXPECT_EQ(closeButtons(), before);
    clock.advance(3s);
    EXPECT_TRUE(std::ranges::any_of(window.findChildren<QLabel*>(), [](const QLabel* label) {
        return label->text().contains(u"The service does not answer");
    }));
    down.complete(true);
    passTimeUntil([&] { return leaving.isFinished(); });
    EXPECT_EQ(closeButtons().size(), 1);
}

TEST_F(RootShellTest, AsksForTheAccountAgainAfterAnOrder) {
    signIn();
    auto* frame = shell()->findChild<ShellFrame*>();
    const auto isAsking = [this] { return client->services.road.connections.isLending(); };
    // The page that must not cause a request is left first, because a request after the checkout
    // would hide one made wrongly here.
    Q_EMIT frame->subPageLeft(ShellSubPage::tools);
    settle();
    EXPECT_FALSE(isAsking());
    Q_EMIT frame->subPageLeft(ShellSubPage::checkout);
    runUntil(isAsking);
}

TEST_F(RootShellTest, OffersPlansToWhomTheServiceGivesNoNodes) {
    // Set before signing in, so that the account never receives a list of nodes and the plans are
    // all the client can offer.
    service.control({{"fault", "business"},
                     {"for", "user.sub"},
                     {"code", 5000},
                     {"message", "no subscription"},
                     {"times", -1}});
    signIn();
    press("sidebar_nav_subscription");
    passTimeUntil([this] { return shell()->findChild<QWidget*>(QStringLiteral("plan_store_card_1")); });
}

TEST_F(RootShellTest, DisconnectsWhenTheServiceTakesTheAccessAway) {
    signIn();
    press("home_connect_button");
    passTimeUntil([this] { return isConnected(); });
    service.control({{"event", "change_account"},
                     {"email", "first@example.com"},
                     {"set", {{"subscription_expired", true}}}});
    // With the window hidden, the warning has to come as a notification of the system. Those about
    // routine events are switched off next, and the warning must appear nevertheless.
    client->fakes.windowManager.lifecycleState.set(LifecycleState::Hidden);
    await(client->services.storage.settings.setNotifications(false)); // of what goes on as usual
    // The service has changed the account without telling the client; this new version is what
    // makes it load the nodes again and meet the refusal.
    client->services.nodes.subscriptions.notifySubscriptionVersion(QStringLiteral("2"));
    passTimeUntil([this] { return !client->services.tunnel.coreService.state().isRunning; });
    EXPECT_EQ(client->services.nodes.refusedAccess, SubscriptionAccessReason::expired);
    const QString warning = client->services.branding.displayName();
    passTimeUntil([&] { return client->fakes.localNotifications.titles.contains(warning); });
    // Losing the access ends the connection, not the session: the user has to stay signed in to be
    // able to renew.
    EXPECT_TRUE(gate().isSignedIn());
}

TEST_F(RootShellTest, FilesTheConnectionOfWhoShutsTheComputerDown) {
    signIn();
    press("home_connect_button");
    passTimeUntil([this] { return isConnected(); });
    // Gives the connection a duration to be recorded, as the test's clock does not move by itself.
    clock.advance(10s);
    // The entry must be in the file when this task ends, since the computer may go off right after
    // it.
    const Task<> ending = client->fakes.windowManager.beforeSessionEnds();
    runUntil([&ending] { return ending.isFinished(); });
    EXPECT_TRUE(
        readFile(folder.filePath(QStringLiteral("shared_preferences.json"))).contains("durationSeconds"));
}

TEST_F(RootShellTest, ConnectsByOnePressOnceThePlanIsInForceAgain) {
    signIn();
    const auto setExpired = [this](bool isExpired) {
        service.control({{"event", "change_account"},
                         {"email", "first@example.com"},
                         {"set", {{"subscription_expired", isExpired}}}});
    };
    const ShownConnection& shown = client->services.connection.controller.shown();
    setExpired(true);
    client->services.nodes.subscriptions.notifySubscriptionVersion(QStringLiteral("2"));
    passTimeUntil([this] { return client->services.nodes.refusedAccess.has_value(); });
    client->finishRequests();
    // The client already knows of the refusal, so the press ends in an error that gives the reason
    // instead of a connection.
    press("home_connect_button");
    passTimeUntil([&shown] { return !shown.isBusy; });
    EXPECT_EQ(shown.status, ShellConnectionState::error);
    EXPECT_TRUE(shown.text.in(nullptr).startsWith(QStringLiteral("Your subscription has expired.")))
        << shown.text.in(nullptr).toStdString();
    // This time no new version is announced. The client still holds the old refusal, and a single
    // press has to find out that it no longer applies.
    setExpired(false);
    press("home_connect_button");
    passTimeUntil([&shown] { return !shown.isBusy; });
    EXPECT_TRUE(isConnected());
}

TEST_F(RootShellTest, AsksForNodesOnTheUsersReturnAlthoughTheServiceHadTooManyRequests) {
    // Set before signing in, so the client begins with a load that was turned away and has no
    // nodes yet.
    service.control({{"fault", "status"}, {"for", "user.sub"}, {"status", 429}, {"times", -1}});
    signIn();
    const ShownNodes& nodes = client->services.nodes.list.shown();
    EXPECT_FALSE(nodes.loadError.isEmpty());
    service.control({{"clear_faults", true}});
    keepNewsBack();
    auto& window = client->fakes.windowManager.lifecycleState;
    // Going from hidden to resumed is the user's return. It has to bring a new request although
    // the last answer was 429, which otherwise is a reason to hold back.
    window.set(LifecycleState::Hidden);
    window.set(LifecycleState::Resumed);
    client->finishRequests();
    EXPECT_TRUE(nodes.selected);
}

TEST_F(RootShellTest, TakesUpNewAddressesOfTheNodesAtEachStart) {
    signIn();
    // A copy, because the client it comes from is replaced below.
    const ServerNode former = client->services.nodes.list.shown().selected.value();
    service.control({{"event", "change_nodes"},
                     {"name", former.name().toStdString()},
                     {"set", {{"address", "127.0.0.20"}}}});
    makeClient().start();
    const ShownNodes& nodes = client->services.nodes.list.shown();
    // Ends as soon as a node is selected, and that node must already have the new address; the
    // name is unchanged, so the address alone tells old from new.
    passTimeUntil([&] { return nodes.selected.has_value(); });
    EXPECT_EQ(nodes.selected->name(), former.name());
    EXPECT_EQ(nodes.selected->server(), u"127.0.0.20");
}

TEST_F(RootShellTest, ShowsNoNodesOfAFormerAirport) {
    signIn();
    const ShownNodes& nodes = client->services.nodes.list.shown();
    ASSERT_TRUE(nodes.nodes);
    client->services.nodes.subscriptions.notifySubscriptionVersion(QStringLiteral("2")); // loads them again
    // The request has to be open before the airport changes, so that its answer arrives for an
    // airport that is no longer the current one.
    runUntil([this] { return client->services.road.connections.isLending(); });
    AirportConfig& airport = client->services.road.airport;
    airport.setCurrentAirportId(QStringLiteral("AIRPORT_2"));
    airport.setConfig(AirportProfile(*airport.current()));
    // Checked without any waiting: the list has to go with the change itself, not with the next
    // answer.
    EXPECT_FALSE(nodes.nodes);
    client->finishRequests();
    // No list and an empty list are both right here; what counts is that the late answer brings
    // back no nodes.
    EXPECT_TRUE(nodes.nodes.value_or(QList<ServerNode>()).isEmpty());
}

TEST_F(RootShellTest, StoresWhatAFullDiskRefusedAsSoonAsThereIsRoom) {
    signIn();
    SettingsService& settings = client->services.storage.settings;
    const QString file = folder.filePath(QStringLiteral("shared_preferences.json"));
    // Kept so that the file can be put back once the obstacle is gone.
    const QByteArray content = readFile(file);
    ASSERT_TRUE(refuseFile(file));
    // False means that the value was not stored. The client has to keep it and try again by
    // itself, as the test does not set it a second time.
    EXPECT_FALSE(await(settings.setNotifications(false)));
    // The path is removed as a directory, which clears what stood in the way of writing; then the
    // former content returns as a file.
    QDir(file).removeRecursively();
    writeFileDurably(file, content);
    // A minute is enough for the next attempt. After it nothing may be left unsaved, and the file
    // must hold the value refused before.
    clock.advance(1min);
    EXPECT_FALSE(settings.hasUnsaved().value());
    EXPECT_TRUE(readFile(file).contains("\"settings_notifications\":false"));
}

} // namespace vossik
