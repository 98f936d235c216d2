#include "account/refusals.h"
#include "base/files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/account/live_client.h"

namespace vossik {

using namespace std::chrono_literals;

struct SignInTest : LiveTest {};

TEST_F(SignInTest, StaysSignedInUntilTheUserLeaves) {
    auto client = start();
    const Json user = login(*client);
    const QString account = client->session.accountId();
    EXPECT_EQ(textOf(member(user, "email")), QStringLiteral("first@example.com"));
    EXPECT_TRUE(await(client->devices.registerDevice(account)).isOk);

    client = start();
    EXPECT_TRUE(await(client->identity.readSessionToken()));
    EXPECT_EQ(textOf(member(await(client->session.userInfo()), "email")),
              QStringLiteral("first@example.com"));
    EXPECT_EQ(client->devices.currentUserId(), account);

    await(client->auth.logout());
    EXPECT_FALSE(await(client->identity.readSessionToken()));
    login(*client, QStringLiteral("second@example.com"));
    EXPECT_NE(client->session.accountId(), account);
}

} // namespace vossik
