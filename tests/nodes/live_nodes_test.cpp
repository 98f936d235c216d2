#include "account/core_api.h"
#include "nodes/subscription_service.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/account/live_client.h"

namespace vossik {

struct LiveNodesTest : LiveTest {
    struct Client {
        ~Client() { client.waitUntilQuiet(); } // until the nodes are stored

        LiveClient& client;
        TolvV2CoreApi account{client.api, client.session, [] {}, client.log};
        AccountBoundList accountBound;
        SubscriptionService nodes{
            {.accountBound = accountBound,
             .readSubscription = [this](bool isForced) { return account.userSubscription(isForced); },
             .readKeyBundle = [this] { return client.identity.readSessionBundle(); },
             .http = client.http,
             .storage = client.storage,
             .preferences = client.preferences,
             .session = client.generation,
             .airport = client.airport,
             .clock = client.clock,
             .random = client.random,
             .supportFolder = client.folder,
             .log = client.log,
             .print = client.log}};
    };
};

TEST_F(LiveNodesTest, HasTheNodesOfTheAccountAlsoWithoutNetwork) {
    auto client = start();
    login(*client);
    QList<ServerNode> fetched;
    {
        Client account{*client};
        fetched = await(account.nodes.fetchNodes());
        EXPECT_EQ(fetched.size(), 9);
    }

    client = start();
    client->http.isOffline = true;
    clock.advance(std::chrono::hours(3));
    Client later{*client};
    const SubscriptionService::Loaded loaded = await(later.nodes.fastLoad());
    EXPECT_EQ(loaded.nodes, fetched);
    EXPECT_TRUE(loaded.isCached);
    EXPECT_THAT(client->lines,
                testing::Contains(QStringLiteral("[Sub] using stored nodes: 9 nodes, 180 min old")));
}

TEST_F(LiveNodesTest, TellsWhyAnAccountGetsNoNodes) {
    const auto client = start();
    login(*client);
    Client account{*client};
    EXPECT_EQ(await(account.nodes.fetchNodes()).size(), 9);
    service.control({{"event", "change_account"}, {"set", {{"quota_exceeded", true}}}});
    try {
        await(account.nodes.fetchNodes(true));
        ADD_FAILURE() << "there should be no nodes";
    } catch (const SubscriptionUnavailable& unavailable) {
        EXPECT_EQ(unavailable.reason, SubscriptionAccessReason::quotaExceeded);
    }
    EXPECT_TRUE(await(account.nodes.getCachedNodes(true)).isEmpty());
}

} // namespace vossik
