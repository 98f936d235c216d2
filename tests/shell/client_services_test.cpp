#include "tests/shell/whole_client.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace vossik {

TEST(ClientServices, SignInTwoClientsSideBySide) {
    FakeClock clock;
    clock.setNow(std::chrono::system_clock::now());
    standin::Service service;
    const QTemporaryDir folders[2];
    std::unique_ptr<WholeClient> clients[2];
    const QString emails[2] = {QStringLiteral("first@example.com"), QStringLiteral("second@example.com")};
    for (int i = 0; i < 2; ++i) {
        service.control(
            {{"event", "add_account"}, {"email", emails[i].toStdString()}, {"password", "pass word 1"}});
        clients[i] = std::make_unique<WholeClient>(folders[i].path(), clock, service);
        ClientServices& services = clients[i]->services;
        EXPECT_EQ(await(services.security.initialize()), std::nullopt);
        await(services.auth.login(emails[i], QStringLiteral("pass word 1")));
    }
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(textOf(member(await(clients[i]->services.session.userInfo()), "email")), emails[i]);
    EXPECT_THAT(service.complaints(), testing::IsEmpty());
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
