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

TEST_F(ClientServicesTest, TakeTheAirportsRulesIntoTheConnection) {
    {
        ClientServices& services = makeClient().services;
        await(services.security.initialize());
        await(services.auth.login(QStringLiteral("first@example.com"), QStringLiteral("pass word 1")));
        service.control({{"fault", "tampered"}, {"for", ".rlrb"}});
        EXPECT_EQ(await(services.routingRules.refresh(true)), std::nullopt);
        clock.advance(std::chrono::minutes(1));
        EXPECT_TRUE(await(services.routingRules.refresh(true)));
    }
    const std::optional<RoutingRulesPack> rules =
        await(makeClient().services.connectionRules.load()); // of the next start
    ASSERT_TRUE(rules);
    EXPECT_THAT(rules->proxyDomains, testing::Contains("domain:google.com"));
}

} // namespace vossik
