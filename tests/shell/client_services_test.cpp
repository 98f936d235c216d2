#include "tests/shell/whole_client.h"

namespace vossik {

struct ClientServicesTest : WholeClientTest {
    ClientServices& makeSignedInClient() {
        ClientServices& services = makeClient().services;
        await(services.storage.settings.init());
        EXPECT_TRUE(await(services.storage.settings.setLocalProxyPorts(ports.socks, ports.http)));
        await(services.account.security.initialize());
        await(
            services.account.auth.login(QStringLiteral("first@example.com"), QStringLiteral("pass word 1")));
        return services;
    }
};

TEST_F(ClientServicesTest, SignInTwoClientsSideBySide) {
    service.control({{"event", "add_account"}, {"email", "second@example.com"}, {"password", "pass word 1"}});
    const QTemporaryDir otherFolder;
    WholeClient other(otherFolder.path(), clock, service);
    const std::pair<ClientServices*, QString> clients[] = {
        {&makeClient().services, QStringLiteral("first@example.com")},
        {&other.services, QStringLiteral("second@example.com")}};
    for (const auto& [services, email] : clients) {
        EXPECT_EQ(await(services->account.security.initialize()), std::nullopt);
        await(services->account.auth.login(email, QStringLiteral("pass word 1")));
    }
    for (const auto& [services, email] : clients)
        EXPECT_EQ(textOf(member(await(services->account.session.userInfo()), "email")), email);
}

TEST_F(ClientServicesTest, LeaveAnAddressThatTellsTheConfigurationAlone) {
    const QString second = QString::fromStdString(service.origin())
                               .replace(QStringLiteral("127.0.0.1"), QStringLiteral("localhost"));
    client = std::make_unique<WholeClient>(folder.path(), clock, service, QStringList(second));
    ClientServices& services = client->services;
    await(services.account.security.initialize());
    await(services.account.auth.login(QStringLiteral("first@example.com"), QStringLiteral("pass word 1")));
    const QString addresses[] = {second, QString::fromStdString(service.origin())};
    const Json faults[] = {{{"fault", "status"}, {"status", 502}},
                           {{"fault", "status"}, {"status", 404}},
                           {{"fault", "html"}},
                           {{"fault", "status"}, {"status", 302}},
                           {{"fault", "plain_error"}, {"code", 2002}},
                           {{"fault", "plain_error"}, {"code", 1001}}};
    // Who refuses a key also gives no new one.
    for (const char* operation : {"/api/v3/client/key/refresh", "/api/v3/client/key/register"})
        service.control({{"fault", "plain_error"}, {"code", 1001}, {"for", operation}});
    for (std::size_t i = 0; i < std::size(faults); ++i) {
        Json fault = faults[i];
        fault["for"] = "user.info";
        service.control(fault);
        EXPECT_THROW(await(services.account.session.userInfo()), EncryptedHttpException);
        client->finishRequests();
        EXPECT_EQ(services.road.airport.serviceOrigin(), addresses[i % 2]) << fault;
        EXPECT_TRUE(await(services.account.session.userInfo()).is_object());
        clock.advance(std::chrono::seconds(30));
    }
    for (const int code : {1003, 2003, 3001}) { // too much of this client, wherever it asks
        service.control({{"fault", "plain_error"}, {"code", code}, {"for", "user.info"}});
        EXPECT_THROW(await(services.account.session.userInfo()), Error);
        client->finishRequests();
        EXPECT_EQ(services.road.airport.serviceOrigin(), addresses[1]) << code;
        clock.advance(std::chrono::seconds(30));
    }
}

TEST_F(ClientServicesTest, TakeTheAirportsRulesIntoTheConnection) {
    {
        ClientServices& services = makeSignedInClient();
        service.control({{"fault", "tampered"}, {"for", ".rlrb"}});
        EXPECT_EQ(await(services.rules.routing.refresh(true)), std::nullopt);
        clock.advance(std::chrono::minutes(1));
        EXPECT_TRUE(await(services.rules.routing.refresh(true)));
    }
    const std::optional<RoutingRulesPack> rules =
        await(makeClient().services.tunnel.rules.load()); // of the next start
    ASSERT_TRUE(rules);
    EXPECT_THAT(rules->proxyDomains, testing::Contains("domain:google.com"));
}

TEST_F(ClientServicesTest, ConnectByTheButtonAlone) {
    ClientServices& services = makeSignedInClient();
    const auto press = [&] {
        const Task<> pressed = services.connection.controller.toggleConnection();
        passTimeUntil([&pressed] { return pressed.isFinished(); });
        return services.connection.controller.shown();
    };
    const ShownConnection connected = press();
    ASSERT_EQ(connected.status, ShellConnectionState::connected) << connected.text.in(nullptr).toStdString();
    EXPECT_TRUE(services.reportContext.connectionSessionId());
    // Its row in the node list shows how fast it is.
    passTimeUntil([&] {
        return services.core.outboundRates.rates().value().contains(
            outboundTagForNode(*services.nodes.list.shown().selected));
    });
    // Whether it still answers is another matter. It may be told for a moment only, until another entry
    // answers.
    bool wasSilent = false;
    const Subscription watching = services.tunnel.coreService.observe(
        [&](const ConnectionState& state) { wasSilent |= state.isNodeSilent; });
    service.control({{"event", "change_nodes"},
                     {"name", services.nodes.list.shown().selected->name().toStdString()},
                     {"set", {{"down", true}}}});
    passTimeUntil([&] { return wasSilent; });
    EXPECT_NE(services.nodes.list.shown().selected->probeResults().latencyMs, -1);
    EXPECT_EQ(press().status, ShellConnectionState::disconnected);
    EXPECT_FALSE(services.tunnel.coreService.state().isRunning);
}

TEST_F(ClientServicesTest, AskForNodesAtOnceWhenTheUserConnects) {
    ClientServices& services = makeSignedInClient();
    service.control({{"fault", "status"}, {"status", 429}, {"for", "user.sub"}});
    EXPECT_THROW(await(services.nodes.subscriptions.fetchNodes()), Error);
    const Task<> pressed = services.connection.controller.toggleConnection();
    passTimeUntil([&pressed] { return pressed.isFinished(); });
    EXPECT_EQ(services.connection.controller.shown().status, ShellConnectionState::connected);
}

TEST_F(ClientServicesTest, BlameNoEntryForAConnectThatDialledNone) {
    ClientServices& services = makeSignedInClient();
    const ServerNode node = await(services.nodes.subscriptions.fetchNodes()).first();
    services.nodes.list.select(node);
    EntryPool& entries = services.tunnel.entryPool;
    await(entries.requestRefresh(QStringLiteral("subscription")));
    const auto dialled = [&] { return await(entries.rewriteForConnect(node)).server().toStdString(); };
    const std::string best = dialled();

    UserSubscriptionService& own = services.nodes.userSubscriptions;
    const QString id = QStringLiteral("exit"), nobody = QStringLiteral("https://127.0.0.1:1/");
    await(own.add({.id = id, .url = nobody, .name = id, .addedAt = QDateTime::currentDateTime()}));
    await(own.selectChainExit(id, node));
    const Task<> pressed = services.connection.controller.toggleConnection();
    passTimeUntil([&pressed] { return pressed.isFinished(); });
    EXPECT_EQ(services.connection.controller.shown().status, ShellConnectionState::error);
    EXPECT_EQ(dialled(), best);
}

TEST_F(ClientServicesTest, CopyTheCoresLogWhileTheUserLooksForAFault) {
    ClientServices& services = makeClient().services;
    ASSERT_TRUE(await(services.tunnel.coreService.ensureInitialized()));
    services.storage.debugLog.openLocalSession(std::chrono::hours(1));
    passTimeUntil([this] { return client->hasPrinted("setCoreFileLogEnabled(true) -> 0"); });
}

} // namespace vossik
