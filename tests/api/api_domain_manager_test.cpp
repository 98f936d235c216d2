#include "api/legacy/api_domain_manager.h"
#include "tests/api/slow_servers.h"
#include "tests/foundation/test_client.h"

#include <gmock/gmock.h>

namespace vossik {

namespace {

using namespace std::chrono_literals;

class ApiDomainManagerTest : public testing::Test {
protected:
    ~ApiDomainManagerTest() override { settle(); }

    void pass(std::chrono::milliseconds time) {
        settle();
        client.clock.advance(time);
        settle();
    }
    // Another one is the next start.
    std::unique_ptr<ApiDomainManager> start(const QStringList& domains) {
        auto manager = std::make_unique<ApiDomainManager>(servers, client.storage, client.clock,
                                                          client.random, client.log);
        const Task<> starting = manager->initialize(domains);
        for (int i = 0; i < 80 && !starting.isFinished(); ++i)
            pass(100ms);
        await(starting);
        return manager;
    }

    QTemporaryDir folder;
    TestClient client{folder};
    SlowServers servers{client.clock};
};

} // namespace

TEST_F(ApiDomainManagerTest, PrefersTheFastestUntilItFails) {
    servers.servers = {{QStringLiteral("a.example"), {90ms}},
                       {QStringLiteral("b.example"), {40ms, 404}},
                       {QStringLiteral("c.example"), {5ms, 503}}};
    const QStringList domains = {QStringLiteral(" a.example/ "), QStringLiteral("https://a.example"),
                                 QStringLiteral("b.example"), QStringLiteral("c.example")};
    auto manager = start(domains);
    EXPECT_EQ(manager->nodes().size(), 3U);
    EXPECT_EQ(manager->currentDomain(), QStringLiteral("https://b.example"));
    servers.servers[QStringLiteral("a.example")].delay = 0ms;
    manager = start(domains);
    EXPECT_EQ(manager->currentDomain(), QStringLiteral("https://b.example"));

    servers.servers[QStringLiteral("b.example")].status = 0;
    manager = start(domains);
    EXPECT_EQ(manager->currentDomain(), QStringLiteral("https://a.example"));
    EXPECT_EQ(manager->nodes()[2].failuresInARow, 3);
    EXPECT_EQ(client.lines.filter(QStringLiteral("ceiling=240s, consecutive=3")).size(), 1);

    await(manager->updateDomains({QStringLiteral("c.example")}));
    EXPECT_EQ(manager->currentDomain(), QStringLiteral("https://c.example"));
}

TEST_F(ApiDomainManagerTest, AsksNobodyWhileTheUserIsAway) {
    const auto manager = start({QStringLiteral("a.example")});
    manager->setAppState(QStringLiteral("hidden"));
    servers.asked.clear();
    pass(std::chrono::hours(1));
    EXPECT_TRUE(servers.asked.isEmpty());
    manager->setAppState(QStringLiteral("resumed"));
    pass(600s);
    EXPECT_EQ(servers.asked.size(), 1);
}

} // namespace vossik
