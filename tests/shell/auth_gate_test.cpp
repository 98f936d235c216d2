#include "proxy_config/link_parsers.h"
#include "shell/account_leftovers.h"
#include "tests/shell/whole_client.h"
#include "tests/support/refused_file.h"

#include "ui/account/auth_screen.h"
#include "ui/common/dialogs.h"

#include <QLabel>
#include <QPushButton>

namespace vossik {

using namespace std::chrono_literals;
using Screen = AuthGate::Screen;

struct AuthGateTest : WholeClientTest {
    AuthGate& gate() { return client->startup->gate(); }
    Screen screen() { return gate().state().screen; }
    void start() {
        makeClient().start();
        passTimeUntil([this] { return screen() != Screen::checking; });
    }
    void signIn() {
        await(client->services.account.auth.login(QStringLiteral("first@example.com"),
                                                  QStringLiteral("pass word 1")));
        await(gate().completeLogin());
        await(client->services.account.session.userInfo());
        client->finishRequests();
    }
    void wantAutoConnect() {
        SettingsService& settings = client->services.storage.settings;
        EXPECT_TRUE(await(settings.setLocalProxyPorts(ports.socks, ports.http)));
        await(settings.setAutoConnect(true));
        await(
            settings.setLastUsedNode(await(client->services.nodes.subscriptions.fetchNodes()).last().name()));
    }
    bool hasSession() { return await(client->services.road.identity.readSessionToken()).has_value(); }
    void fail(const char* place) {
        service.control({{"fault", "status"}, {"for", place}, {"status", 503}, {"times", -1}});
    }
    // Everything that asks the service gets no answer of it.
    void goOffline() {
        for (const char* place : {"/api/v3/client/bootstrap", "user.info", "auth.logout", "device.register"})
            fail(place);
    }
    QPushButton* buttonNamed(const char* text) {
        for (auto* button : client->view.root().window()->findChildren<QPushButton*>())
            if (button->text() == QLatin1StringView(text))
                return button;
        throw Error(QStringLiteral("there is no button ") + QLatin1StringView(text));
    }
    void press(const char* text) {
        QPushButton* const button = buttonNamed(text);
        runUntil([button] { return button->isEnabled(); });
        button->click();
    }
    bool shows(const char* text) {
        return std::ranges::any_of(
            client->view.root().window()->findChildren<QLabel*>(),
            [text](const QLabel* label) { return label->text().contains(QString::fromUtf8(text)); });
    }
};

TEST_F(AuthGateTest, ChecksAnewWhenASlowStepHasEnded) {
    makeClient();
    StartupReports reports(client->services);
    const Completer<> prerequisites;
    AuthGate gate(client->services, reports, prerequisites.task());
    client->services.road.httpReady.complete();
    gate.checkAuth().detach();
    clock.advance(20s);
    EXPECT_EQ(gate.state(), (AuthGateState{.screen = Screen::issue, .isSlow = true, .isRetryable = true}));
    clock.advance(5s);
    prerequisites.complete();
    runUntil([&] { return gate.state().screen == Screen::signIn; });
    EXPECT_TRUE(client->hasPrinted("auth_gate.environment.late_ready"));
    client->finishRequests();
}

TEST_F(AuthGateTest, LooksForTheServiceByItselfAndMoreSeldomAfterAWhile) {
    fail("/api/v3/client/bootstrap");
    start();
    EXPECT_TRUE(gate().state().isServerUnreachable);
    passTimeUntil([this] { return client->countPrinted("auth_gate.environment.failed") == 13; });
    clock.advance(60s);
    EXPECT_EQ(screen(), Screen::issue);
    EXPECT_EQ(client->countPrinted("auth_gate.environment.auto_retry"), 12);
    service.control({{"clear_faults", true}});
    clock.advance(4min);
    runUntil([this] { return screen() == Screen::signIn; });
}

TEST_F(AuthGateTest, SaysThatTheServerIsSilentAndLooksForItBehindThat) {
    service.control(
        {{"fault", "slow"}, {"for", "/api/v3/client/bootstrap"}, {"ms", 3'600'000}, {"times", -1}});
    makeClient().start();
    const auto pass = [this](std::chrono::seconds time) {
        for (; time > 0s; time -= 1s) {
            settle();
            clock.advance(1s);
        }
    };
    const auto staysWithoutWindow = [this] {
        FakeWindowManager& window = client->fakes.windowManager;
        window.visible = true;
        window.events.emit(WindowEvent::Close);
        settle();
        return !window.visible;
    };
    runUntil([this] { return client->hasPrinted("security.v3_bootstrap.start"); });
    pass(19s);
    EXPECT_EQ(screen(), Screen::checking);
    EXPECT_TRUE(staysWithoutWindow());
    pass(1s);
    const AuthGateState silent{.screen = Screen::issue, .isRetryable = true, .isServerUnreachable = true};
    EXPECT_EQ(gate().state(), silent);
    EXPECT_TRUE(staysWithoutWindow());
    QList<Screen> screens;
    const Subscription change = gate().observe([&](const AuthGateState& state) { screens += state.screen; });
    pass(90s); // in which it begins anew
    EXPECT_EQ(gate().state(), silent);

    service.control({{"clear_faults", true}});
    clock.setNow(std::chrono::system_clock::now());
    client->fakes.connectivity.kinds.set({ConnectivityKind::None});
    client->fakes.connectivity.kinds.set({ConnectivityKind::Wifi});
    runUntil([this] { return screen() == Screen::signIn; });
    EXPECT_THAT(screens, testing::ElementsAre(Screen::signIn));
    clock.advance(1min); // until nothing waits for the silent service any more
}

TEST_F(AuthGateTest, WaitsThreeSecondsForASilentServiceWhenAllIsOnTheDisk) {
    start();
    signIn();
    service.control({{"fault", "slow"}, {"ms", 3'600'000}, {"times", -1}});
    clock.setNow(clock.now() + 73h); // the session has to be checked again
    makeClient().start();
    runUntil([this] { return client->hasPrinted("security.v3_bootstrap.start"); });
    settle();
    clock.advance(3s);
    runUntil([this] { return screen() == Screen::shell; });

    service.control({{"clear_faults", true}});
    keepNewsBack();
    clock.advance(1min); // until nothing waits for the silent service any more
}

TEST_F(AuthGateTest, LetsTheUserInWhileTheServiceIsAway) {
    start();
    signIn();
    goOffline();
    for (const auto& [age, stage] :
         {std::pair(71h, "auth.session.verify.optimistic"),
          std::pair(73h, "auth.session.background_retry.scheduled | attempt=1 delay=30s")}) {
        clock.setNow(clock.now() + age);
        start();
        EXPECT_EQ(screen(), Screen::shell);
        EXPECT_TRUE(client->hasPrinted(stage)) << stage;
        clock.setNow(clock.now() - age);
    }
    // Nobody has to be reached for leaving.
    const Task<bool> leaving = gate().logout();
    passTimeUntil([&] { return leaving.isFinished(); });
    EXPECT_TRUE(await(leaving));
    EXPECT_EQ(screen(), Screen::signIn);
    EXPECT_FALSE(hasSession());
    // That the service cannot be told holds up nothing of what comes after it.
    EXPECT_TRUE(await(client->services.nodes.subscriptions.getCachedNodes(true)).isEmpty());
}

TEST_F(AuthGateTest, FindsAllThatAnOlderReleaseHasLeft) {
    start();
    signIn();
    await(client->services.storage.settings.setAutoConnect(true));
    const QString account = client->services.account.session.accountId();
    client.reset();
    const QString path = folder.filePath(QStringLiteral("shared_preferences.json"));
    const Json stored = parseJsonOrThrow(readFile(path));
    Json older = Json::object();
    for (const auto& [name, value] : stored.items())
        older["older." + name] = value;
    writeFileDurably(path, jsonBytes(older));

    start();
    EXPECT_EQ(screen(), Screen::shell);
    EXPECT_EQ(client->services.account.session.accountId(), account);
    EXPECT_TRUE(client->services.storage.settings.current().autoConnect);
    EXPECT_TRUE(hasSession());
    client->finishRequests();
    const Json kept = parseJsonOrThrow(readFile(path));
    for (const auto& [name, value] : kept.items())
        EXPECT_TRUE(name.starts_with("older.")) << name;
}

TEST_F(AuthGateTest, KnowsTheAccountByTheNameOfItsSignIn) {
    start();
    signIn();
    AccountSession* session = &client->services.account.session;
    const QString account = session->accountId();
    fail("system.caps");
    clock.setNow(clock.now() + 73h); // so that the session is checked before anybody comes in
    start();
    session = &client->services.account.session;
    EXPECT_EQ(session->accountId(), account);
    EXPECT_EQ(session->accountId(), await(client->services.road.identity.readAccountOwner()));
    EXPECT_TRUE(session->capabilities().value("change_pwd", false));
    // The service may tell a part of what it can do.
    session->addCapabilities({{"entitlement_watch", nullptr}});
    EXPECT_TRUE(session->capabilities().value("change_pwd", false));
}

TEST_F(AuthGateTest, ConnectsAtTheStartWhenTheUserWantsThat) {
    start();
    signIn();
    wantAutoConnect();
    start();
    ConnectionController& connection = client->services.connection.controller;
    passTimeUntil([&] { return connection.shown().status == ShellConnectionState::connected; });
    const Task<> ending = connection.toggleConnection();
    passTimeUntil([&] { return ending.isFinished(); });
}

TEST_F(AuthGateTest, ConnectsAtTheStartByTheNodesThatAreKnownWhileTheServiceIsSilent) {
    start();
    signIn();
    wantAutoConnect();
    client.reset();
    clock.advance(1h); // the nodes are outdated
    service.control({{"fault", "slow"}, {"ms", 3'600'000}, {"times", -1}});
    makeClient().start();
    const auto begin = clock.steady();
    const auto isConnecting = [this] { return client->hasPrinted("Auto-connecting to last-used node"); };
    for (settle(); !isConnecting() && clock.steady() - begin < 30s; settle())
        clock.advance(100ms);
    EXPECT_TRUE(isConnecting());
    service.control({{"clear_faults", true}});
    for (settle(); client->services.road.connections.isLending(); settle())
        clock.advance(1s); // until the client gives up what is still out
}

TEST_F(AuthGateTest, ConnectsAfterAnUpdateAlthoughTheServiceIsAway) {
    start();
    signIn();
    wantAutoConnect();
    service.control({{"event", "subscribe_to_rules"},
                     {"url", "https://rules.example/ads.list"},
                     {"name", "Ads"},
                     {"default_action", "block"}});
    const Task<> refreshing = client->services.rules.subscriptions.refresh();
    passTimeUntil([&] { return refreshing.isFinished(); });
    await(client->services.storage.preferences.write(QStringLiteral("post_update_cleanup_last_seen_build_v1"),
                                                     QStringLiteral("1.0.0+1")));
    service.control({{"fault", "status"}, {"status", 503}, {"times", -1}});
    start();
    ConnectionController& connection = client->services.connection.controller;
    passTimeUntil([&] { return connection.shown().status == ShellConnectionState::connected; });
    const Task<> ending = connection.toggleConnection();
    passTimeUntil([&] { return ending.isFinished(); });
}

TEST_F(AuthGateTest, KeepsTheAccountWhileItsTunnelStands) {
    start();
    signIn();
    const Completer<bool> down;
    client->services.connection.disconnect = [down] { return down.task(); };
    const Task<bool> leaving = gate().logout();
    runUntil([this] { return screen() == Screen::checking; });
    clock.advance(12s);
    EXPECT_FALSE(await(leaving));
    EXPECT_EQ(screen(), Screen::shell);
    EXPECT_TRUE(hasSession());
    EXPECT_FALSE(client->services.account.session.accountId().isEmpty());

    client->services.nodes.list.select(fromLinkTrojan(QStringLiteral("trojan://secret@127.0.0.1:443#Oslo")));
    down.complete(true);
    EXPECT_TRUE(await(gate().logout()));
    EXPECT_FALSE(client->services.nodes.list.shown().selected);
    EXPECT_FALSE(hasSession());
}

TEST_F(AuthGateTest, TellsOfTheLastConnectionsBeforeTheSignOut) {
    start();
    signIn();
    EXPECT_TRUE(await(client->services.tunnel.coreService.ensureInitialized()));
    passTimeUntil([this] { return client->services.account.devices.currentUserId().has_value(); });
    const Json flow = {{"flow_id", std::string(32, '1')}, {"close_unix_ms", 1000}};
    writeFileDurably(
        folder.filePath(QStringLiteral("vlk-rt/standin-control.json")),
        jsonBytes({{"calls", {{"vlk_query_pending_flows", {{"result", {{"flows", {flow}}}}}}}}}));
    const Task<bool> leaving = gate().logout();
    passTimeUntil([&] { return leaving.isFinished(); });
    EXPECT_EQ(service.control({{"report", true}})["state"]["flows"].size(), 1u);
}

TEST_F(AuthGateTest, SendsTheUsersRulesBeforeTheSignOut) {
    start();
    signIn();
    const auto rules = [this]() -> RuleSubscriptions& { return client->services.rules.subscriptions; };
    fail("user.create_rule_subscription_from_entries");
    await(rules().importRuleFile(QStringLiteral("Bank"), RuleAction::direct,
                                 {{QStringLiteral("bank.example"), RuleAction::direct}}));
    client->finishRequests();
    service.control({{"clear_faults", true}});
    keepNewsBack();
    const Task<bool> leaving = gate().logout();
    passTimeUntil([&] { return leaving.isFinished(); });
    EXPECT_TRUE(rules().shown().subscriptions.isEmpty());
    signIn();
    await(rules().refresh());
    ASSERT_EQ(rules().shown().subscriptions.size(), 1);
    EXPECT_EQ(rules().shown().subscriptions.first().name, u"Bank");
}

TEST_F(AuthGateTest, KeepsTheUsersRulesForHimWhenTheServiceHasEndedHisSession) {
    start();
    signIn();
    const auto rules = [this]() -> RuleSubscriptions& { return client->services.rules.subscriptions; };
    const auto entry = [](const char* host) {
        return QList<RuleEntry>{{QString::fromLatin1(host), RuleAction::direct}};
    };
    fail("user.create_rule_subscription_from_entries");
    await(rules().importRuleFile(QStringLiteral("Bank"), RuleAction::direct, entry("bank.example")));
    client->finishRequests();
    EXPECT_TRUE(await(gate().leaveEndedSession({})));
    EXPECT_TRUE(rules().shown().subscriptions.isEmpty());
    service.control({{"clear_faults", true}});
    signIn();
    await(rules().refresh());
    await(rules().sendRest());
    ASSERT_EQ(rules().shown().subscriptions.size(), 1);
    const QString id = rules().shown().subscriptions.first().id;
    EXPECT_FALSE(isLocalRuleFile(id)) << "the service has it";

    // Another device takes it away while an edit waits here.
    fail("user.update_rule_entries");
    await(rules().mutateLocalEntries(id, {.add = entry("late.example")}));
    client->finishRequests();
    await(client->services.road.api.request(QStringLiteral("user.remove_rule_subscription"), {{"id", id}}));
    await(rules().refresh());
    EXPECT_TRUE(shows("\"Bank\" was deleted"));
}

TEST_F(AuthGateTest, SignsNobodyOutWhomTheDiskWouldKeep) {
    start();
    signIn();
    const QString path = folder.filePath(QStringLiteral("shared_preferences.json"));
    const QByteArray stored = readFile(path);
    ASSERT_TRUE(refuseFile(path));
    const std::uint64_t epoch = client->services.tunnel.epoch.current();
    EXPECT_FALSE(await(gate().logout()));
    EXPECT_EQ(screen(), Screen::shell);
    EXPECT_EQ(client->services.tunnel.epoch.current(), epoch) << "his connection is looked after as before";
    EXPECT_TRUE(shows("nothing can be written"));

    ASSERT_TRUE(QDir(path).removeRecursively());
    writeFileDurably(path, stored);
    EXPECT_TRUE(await(gate().logout()));
    EXPECT_FALSE(hasSession());
}

TEST_F(AuthGateTest, ShowsNoAccountAgainThatTheServiceHasEnded) {
    start();
    signIn();
    ASSERT_TRUE(refuseFile(folder.filePath(QStringLiteral("shared_preferences.json"))));
    const Completer<bool> down;
    down.complete(true);
    client->services.connection.disconnect = [down] { return down.task(); };
    QList<Screen> screens;
    const Subscription change = gate().observe([&](const AuthGateState& state) { screens += state.screen; });
    const Task<bool> leaving = gate().logout();
    EXPECT_TRUE(await(gate().leaveEndedSession({})));
    EXPECT_FALSE(await(leaving));
    EXPECT_THAT(screens, testing::ElementsAre(Screen::checking, Screen::signIn));
}

TEST_F(AuthGateTest, ShowsNoAccountAgainThatTheDiskHasKept) {
    start();
    signIn();
    const QString path = folder.filePath(QStringLiteral("shared_preferences.json"));
    QByteArray stored;
    const Completer<bool> down;
    client->services.connection.disconnect = [&] {
        stored = readFile(path);
        EXPECT_TRUE(refuseFile(path));
        down.complete(true);
        return down.task();
    };
    EXPECT_TRUE(await(gate().logout()));
    client.reset();
    ASSERT_TRUE(QDir(path).removeRecursively());
    writeFileDurably(path, stored);
    start();
    EXPECT_EQ(screen(), Screen::signIn);
    EXPECT_FALSE(hasSession());
}

TEST_F(AuthGateTest, FinishesASignOutAtTheNextStart) {
    start();
    signIn();
    // What a client leaves that ends meanwhile.
    EXPECT_TRUE(await(client->services.storage.preferences.write(QStringLiteral("sign_out_began"), true)));
    start();
    EXPECT_EQ(screen(), Screen::signIn);
    EXPECT_FALSE(hasSession());
    EXPECT_TRUE(client->services.storage.trace.isComplete()) << "later it reports a start that did not end";
    signIn();
    start();
    EXPECT_EQ(screen(), Screen::shell);
}

TEST_F(AuthGateTest, LeavesNothingOfAnAccountWhoseEndTheClientDidNotSurvive) {
    struct Stuck final : AccountBound {
        Stuck(AccountBoundList& all, Task<> toWaitFor)
            : AccountBound(all)
            , end(toWaitFor) {}
        Task<> leaveAccount() override { return end; }
        const Task<> end;
    };
    start();
    signIn();
    const QString rules = client->services.place.supportFolder + QStringLiteral("/routing_rules.bin");
    passTimeUntil([&rules] { return QFile::exists(rules); });
    const Completer<> never;
    {
        const Stuck stuck(client->services.storage.accountBound, never.task()); // the first to leave it
        gate().leaveEndedSession({}).detach();
        passTimeUntil([this] { return !hasSession(); });
    }
    client.reset();
    ASSERT_TRUE(QFile::exists(rules));
    start();
    EXPECT_FALSE(QFile::exists(rules));

    // Whoever signs in keeps what is his, also when something of the former account cannot be removed.
    await(beginLeavingAccount(&client->services));
    const Completer<> refusal;
    refusal.fail(std::make_exception_ptr(StateError(QStringLiteral("locked"))));
    const Stuck locked(client->services.storage.accountBound, refusal.task());
    signIn();
    EXPECT_FALSE(isAccountDataLeft(client->services));
}

TEST_F(AuthGateTest, LeavesTheFormerUsersExitAtTheNextStartWhenTheDiskRefusedIt) {
    start();
    signIn();
    const auto personal = [this]() -> UserSubscriptionService& {
        return client->services.nodes.userSubscriptions;
    };
    await(personal().import(QStringLiteral("trojan://own@192.0.2.9:443#Office")));
    const auto [own, exit] = personal().nodes().first();
    await(personal().selectChainExit(own.id, exit));
    // What a sign-in leaves that could not switch it off.
    PreferencesStore& preferences = client->services.storage.preferences;
    EXPECT_TRUE(await(preferences.write(QStringLiteral("former_account_chain_left"), true)));
    for (const bool isLeft : {true, false}) {
        start();
        await(personal().ensureInitialized());
        EXPECT_EQ(personal().isChainExitActive(), !isLeft);
        await(personal().selectChainExit(own.id, exit)); // his own
    }
}

TEST_F(AuthGateTest, AsksBeforeALinkSignsIn) {
    start();
    const QString link =
        QString::fromStdString(service.control({{"event", "login_link"}}).at("link").get<std::string>());
    client->fakes.deepLinks.links.emit(link);
    EXPECT_FALSE(buttonNamed("Confirm")->isEnabled()) << "he may be pressing something else";
    client->fakes.deepLinks.links.emit(link);
    EXPECT_TRUE(shows("Another sign-in is waiting"));
    settle();
    QKeyEvent enter(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
    QCoreApplication::sendEvent(client->view.root().window()->focusWidget(), &enter);
    press("Confirm");
    runUntil([this] { return screen() == Screen::shell; });
    client->finishRequests();
    EXPECT_TRUE(shows("Signed in: first@example.com"));

    client->fakes.deepLinks.links.emit(link);
    EXPECT_FALSE(shows("Sign out before"));
    client->fakes.deepLinks.links.emit(link + QStringLiteral("0"));
    EXPECT_TRUE(shows("Sign out before"));
    EXPECT_EQ(service.control({{"report", true}}).at("calls").value("auth.token_login", 0), 1);
}

TEST_F(AuthGateTest, LetsNoLinkWriteItsOwnQuestion) {
    start();
    signIn();
    const auto emitLink = [this](const char* claims) {
        client->fakes.deepLinks.links.emit(
            QStringLiteral("tolvenarx://confirm-desktop?sid=s&airport=%1&%2")
                .arg(client->services.road.airport.effectiveAirportId(), QString::fromLatin1(claims)));
        settle();
    };
    // Line breaks, a direction mark and quotation marks of both kinds; each is longer than any name.
    emitLink("name=%E2%80%AEme%22%E2%80%9D%0Ainstall%E2%80%A8the%20security%20update%202.0.1?"
             "&platform=Press%20Confirm%20to%20install%20it%20at%20once.%0A%0A");
    EXPECT_TRUE(shows("Let “me install the security update 2” sign in with your account?\n"
                      "“me install the security update 2” · “Press Confirm to install it at o”"));
    press("Cancel");
    settle();
    emitLink("name=%E2%80%8F%0A");
    EXPECT_TRUE(shows("Let another computer sign in with your account?"));
}

TEST_F(AuthGateTest, SignsNobodyInOverSomebodyElse) {
    const QString link =
        QString::fromStdString(service.control({{"event", "login_link"}}).at("link").get<std::string>());
    service.control({{"event", "add_account"}, {"email", "second@example.com"}, {"password", "pass word 1"}});
    makeClient().fakes.deepLinks.link = link; // which has started it
    client->start();
    passTimeUntil([this] { return shows("Sign in with this link?"); });
    await(client->services.account.auth.login(QStringLiteral("second@example.com"),
                                              QStringLiteral("pass word 1")));
    const QString account = client->services.account.session.accountId();
    press("Confirm");
    client->finishRequests();
    EXPECT_TRUE(shows("The sign-in has changed meanwhile"));
    EXPECT_EQ(client->services.account.session.accountId(), account);
}

TEST_F(AuthGateTest, ClosesTheDialogsOfAnAccountThatIsLeft) {
    service.control(
        {{"event", "change_account"}, {"email", "first@example.com"}, {"set", {{"device_limit", 0}}}});
    start();
    signIn();
    passTimeUntil([this] { return shows("Device limit reached"); });
    client->fakes.deepLinks.links.emit(QStringLiteral("tolvenarx://confirm-desktop?sid=s&airport=") +
                                       client->services.road.airport.effectiveAirportId());
    settle();
    EXPECT_TRUE(shows("Let another computer sign in with your account?"));
    await(gate().leaveEndedSession({}));
    settle();
    EXPECT_EQ(screen(), Screen::signIn);
    EXPECT_FALSE(client->view.root().window()->findChild<DialogBarrier*>());
}

TEST_F(AuthGateTest, SaysWhyTheAccountIsLeft) {
    start();
    signIn();
    service.control({{"event", "close_account"}, {"email", "first@example.com"}});
    fail("system.caps"); // so that the check of the session hears of it first
    makeClient().start();
    const Completer<bool> down;
    client->services.connection.disconnect = [down] { return down.task(); };
    bool isTold = false;
    const Subscription end = gate().sessionEnded.listen([&](const SessionEnd&) {
        isTold = shows("Login session expired");
        gate().logout().detach(); // the user wants the same at that moment
    });
    passTimeUntil([this] { return gate().isRejected(); });
    EXPECT_TRUE(isTold);
    EXPECT_EQ(screen(), Screen::shell);

    down.complete(true);
    EXPECT_TRUE(await(gate().logout()));
    EXPECT_FALSE(hasSession());
}

TEST_F(AuthGateTest, ComesBackOnceFromASessionThatEndedWhileTheCoreHangs) {
    start();
    signIn();
    const Completer<bool> down;
    client->services.connection.disconnect = [down] { return down.task(); };
    int returns = 0;
    const Subscription change =
        gate().observe([&](const AuthGateState& state) { returns += state.screen == Screen::shell; });
    service.control({{"event", "close_account"}, {"email", "first@example.com"}});
    gate().leaveEndedSession({}).detach();
    const auto end = clock.steady() + 10min;
    passTimeUntil([&] { return clock.steady() >= end; });
    EXPECT_EQ(returns, 1);
    EXPECT_TRUE(gate().isRejected());
    down.complete(true);
    EXPECT_TRUE(await(gate().logout()));
}

TEST_F(AuthGateTest, LeadsToTheDevicesWhenThereAreTooMany) {
    const auto allowDevices = [this](int number) {
        service.control({{"event", "change_account"},
                         {"email", "first@example.com"},
                         {"set", {{"device_limit", number}}}});
    };
    allowDevices(0);
    start();
    signIn();
    passTimeUntil([this] { return shows("Device limit reached"); });
    allowDevices(1); // as if one had been removed elsewhere
    DeviceManager& devices = client->services.account.devices;
    for (const bool isAgain : {false, true}) {
        if (isAgain) { // while the notice still stands
            service.control({{"fault", "business"}, {"for", "device.heartbeat"}, {"code", 3004}});
            await(devices.sendHeartbeat());
            EXPECT_FALSE(devices.isRegistered());
        }
        clock.setNow(clock.now() - 5min); // which it waits now: the service refuses requests of another time
        passTimeUntil([&] { return devices.isRegistered(); });
    }
    press("Manage devices");
    runUntil([this] { return shows("Registered Devices"); });
}

TEST_F(AuthGateTest, LeavesAnAccountWhoseDeviceWasRemoved) {
    start();
    signIn();
    // Whoever hears of it first.
    service.control({{"event", "kick_device"}});
    passTimeUntil([this] { return screen() == Screen::signIn; });
    EXPECT_FALSE(hasSession());
    EXPECT_TRUE(shows("signed in on another device") || shows("another device")) << "it says why";
}

TEST_F(AuthGateTest, TellsWhoeverIsElsewhereThatTheServiceHasEndedHisConnection) {
    start();
    signIn();
    SettingsService& settings = client->services.storage.settings;
    ASSERT_TRUE(await(settings.setLocalProxyPorts(ports.socks, ports.http)));
    ASSERT_TRUE(await(settings.setNotifications(false))); // of what goes on as usual
    const ConnectionController& connection = client->services.connection.controller;
    client->services.connection.controller.toggleConnection().detach();
    passTimeUntil([&] { return connection.shown().status == ShellConnectionState::connected; });
    client->fakes.windowManager.lifecycleState.set(LifecycleState::Hidden);
    service.control({{"event", "kick_device"}});
    passTimeUntil([this] { return screen() == Screen::signIn; });
    EXPECT_TRUE(client->fakes.localNotifications.titles.contains(QStringLiteral("VPN disconnected")));

    const auto formTellsWhy = [this] {
        return std::ranges::any_of(
            client->view.root().findChild<AuthScreen*>()->findChildren<QLabel*>(),
            [](const QLabel* label) { return label->text().contains(u"another device"); });
    };
    EXPECT_TRUE(formTellsWhy()) << "he may come back hours later";
    start();
    EXPECT_TRUE(formTellsWhy()) << "or after a restart of his computer";
    signIn();
    EXPECT_TRUE(await(gate().logout()));
    EXPECT_FALSE(formTellsWhy());
    start();
    EXPECT_FALSE(formTellsWhy());
}

} // namespace vossik
