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

} // namespace vossik
