#include "tests/shell/whole_client.h"

namespace vossik {

struct ClientServicesTest : WholeClientTest {};

TEST_F(ClientServicesTest, SignInTwoClientsSideBySide) {
    service.control({{"event", "add_account"}, {"email", "second@example.com"}, {"password", "pass word 1"}});
    const QTemporaryDir otherFolder;
    WholeClient other(otherFolder.path(), clock, service);
    const std::pair<ClientServices*, QString> clients[] = {
        {&makeClient().services, QStringLiteral("first@example.com")},
        {&other.services, QStringLiteral("second@example.com")}};
    for (const auto& [services, email] : clients) {
        EXPECT_EQ(await(services->security.initialize()), std::nullopt);
        await(services->auth.login(email, QStringLiteral("pass word 1")));
    }
    for (const auto& [services, email] : clients)
        EXPECT_EQ(textOf(member(await(services->session.userInfo()), "email")), email);
}

TEST(ClientServices, TakeTheAirportsRulesIntoTheConnection) {
    FakeClock clock;
    clock.setNow(std::chrono::system_clock::now());
    standin::Service service;
    const QTemporaryDir folder;
    service.control({{"event", "add_account"}, {"email", "a@example.com"}, {"password", "pass word 1"}});
    {
        WholeClient client(folder.path(), clock, service);
        await(client.services.security.initialize());
        await(client.services.auth.login(QStringLiteral("a@example.com"), QStringLiteral("pass word 1")));
        service.control({{"fault", "tampered"}, {"for", ".rlrb"}});
        EXPECT_EQ(await(client.services.routingRules.refresh(true)), std::nullopt);
        clock.advance(std::chrono::minutes(1));
        EXPECT_TRUE(await(client.services.routingRules.refresh(true)));
    }
    WholeClient client(folder.path(), clock, service);
    const std::optional<RoutingRulesPack> rules = await(client.services.connectionRules.load());
    ASSERT_TRUE(rules);
    EXPECT_THAT(rules->proxyDomains, testing::Contains("domain:google.com"));
    EXPECT_THAT(service.complaints(), testing::IsEmpty());
}

} // namespace vossik
