#include "nodes/entry_pool.h"

#include "base/async/task_life.h"
#include "nodes/entry_address.h"
#include "proxy_config/link_parsers.h"
#include "proxy_config/outbound_list.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/seeded_random.h"

#include <QTemporaryDir>
#include <gmock/gmock.h>

namespace vossik {
namespace {

using namespace std::chrono_literals;

Task<MachineFacts> machine() {
    co_return MachineFacts{.hostName = QStringLiteral("A")};
}

class PlayedLists final : public ServiceCalls {
public:
    std::vector<Json> answers; // to the next requests, for lists; the last one stays
    std::vector<Json> asked;
    Task<Json> request(QString action, Json parameters, AcceptAnswer) override {
        if (action == QStringLiteral("entry.probe"))
            co_return Json::object();
        asked.push_back(parameters);
        const Json answer = answers.front();
        if (answers.size() > 1)
            answers.erase(answers.begin());
        if (answer.is_null())
            throw StateError(QStringLiteral("away"));
        co_return answer;
    }
};

struct EntryPoolTest : testing::Test {
    EntryPoolTest() {
        clock.setNow(std::chrono::system_clock::now());
        allow("entry.pool");
        service.answers = {list(10)};
    }
    void allow(const char* action) {
        AirportProfile profile;
        profile.providerApiSelection =
            Json{{"decision", "use_v3"}, {"authenticated_read_actions", Json::array({action})}};
        airport.setConfig(std::move(profile));
    }
    // The first entry is the best.
    static Json list(int entries, const char* version = "1") {
        Json members = Json::array();
        for (int i = 1; i <= entries; ++i)
            members.push_back({{"addr", "192.0.2." + std::to_string(i)}, {"port", 0}, {"priority", 100 - i}});
        return {{"version", version},
                {"pools", {{"p", members}}},
                {"hosts", {{"node.example", "p"}}},
                {"probe", {{"backoff_ms", {30000}}, {"failback_successes", 2}, {"dwell_ms", 60000}}}};
    }
    static Json page(int cursor, Json next, Json content) {
        content["ext"] = {{"page",
                           {{"protocol", "entry-pool-pages@1"},
                            {"cursor", cursor},
                            {"snapshot_version", "s"},
                            {"truncated", false},
                            {"next_cursor", std::move(next)}}}};
        return content;
    }

    ServerNode dialled() { return await(pool.rewriteForConnect(node)); }
    std::string address() { return dialled().server().toStdString(); }
    void fail(const ServerNode& entry) {
        pool.reportFailure({.node = node,
                            .dialled = entry,
                            .kind = QStringLiteral("liveness_probe_failed"),
                            .error = {},
                            .probe = ProbeOutcome{.inconclusive = false, .stage = QStringLiteral("dial")},
                            .tunnelMode = QStringLiteral("tun"),
                            .attemptId = {},
                            .duration = {},
                            .coreVersion = {}});
    }
    Task<ProbeOutcome> probe() { co_return answer; }

    const TaskLife life;
    const ServerNode node = *fromLinkTrojan(QStringLiteral("trojan://secret@node.example:443#Oslo"));
    QTemporaryDir folder;
    FakeClock clock;
    SeededRandom random{1};
    const LogLine log = [](const QString&) {};
    PreferencesStore preferences{folder.filePath(QStringLiteral("p.json")), log};
    SecureStorageService storage{preferences, random, machine, log, [](const QString&, const QString&) {}};
    AirportConfig airport;
    SessionGeneration session;
    AccountBoundList accountBound;
    PlayedLists service;
    QString account = QStringLiteral("1");
    ProbeOutcome answer{.success = true, .inconclusive = false};
    const EntryPool::Services services{.accountBound = accountBound,
                                       .calls = service,
                                       .storage = storage,
                                       .airport = airport,
                                       .session = session,
                                       .accountId = [this] { return account; },
                                       .probe = [this](const ServerNode&) { return probe(); },
                                       .clock = clock,
                                       .log = log,
                                       .journal = [](const QString&, const QString&) {}};
    EntryPool pool{services};
};

TEST_F(EntryPoolTest, GoesToTheNextEntryAndBack) {
    EXPECT_EQ(address(), "node.example");
    await(pool.requestRefresh(QStringLiteral("subscription")));
    for (const char* dead : {"192.0.2.1", "192.0.2.2", "192.0.2.3"}) {
        ASSERT_EQ(address(), dead);
        fail(dialled());
    }
    const ServerNode fourth = dialled();
    EXPECT_EQ(fourth.server(), QStringLiteral("192.0.2.4"));
    EXPECT_EQ(fourth.port(), 443);
    EXPECT_EQ(textOf(member(fourth.settings(), "sni")), QStringLiteral("node.example"));
    EXPECT_TRUE(await(pool.isEntryPoolMapped(fourth)));
    ResolvedBypassRegistry registry;
    const QString resolved = QStringLiteral("192.0.2.9");
    for (const ServerNode& same : {node, fourth, withDialAddress(registry, node, resolved, {resolved})})
        EXPECT_EQ(listedEndpointOf(same), QStringLiteral("node.example:443"));

    // Twice, and not within a minute of the change.
    for (const auto& [wait, expected] : {std::pair{31s, "192.0.2.4"}, {31s, "192.0.2.1"}}) {
        clock.advance(wait);
        await(pool.failBack(node));
        EXPECT_EQ(address(), expected);
    }

    for (int i = 0; i < 10; ++i)
        fail(dialled());
    EXPECT_EQ(address(), "node.example") << "when no entry is left";
    fail(dialled());
    EXPECT_EQ(address(), "192.0.2.1") << "when that fails too";
}

TEST_F(EntryPoolTest, LeavesADeadEntryThatIsListedTwice) {
    Json twice = list(2);
    twice["pools"]["p"].push_back({{"addr", "192.0.2.1"}, {"port", 443}, {"priority", 98}});
    service.answers = {twice};
    await(pool.requestRefresh(QStringLiteral("subscription")));
    for (const char* dead : {"192.0.2.1", "192.0.2.2"}) {
        ASSERT_EQ(address(), dead);
        fail(dialled());
    }
    EXPECT_EQ(address(), "node.example");
}

TEST_F(EntryPoolTest, StaysWithNoEntryThatWasOnlyMeasured) {
    Json withoutTheBest = list(3);
    withoutTheBest["pools"]["p"].erase(0);
    service.answers = {withoutTheBest, list(3, "2")};
    await(pool.requestRefresh(QStringLiteral("subscription")));
    EXPECT_EQ(await(pool.rewriteForProbe(node)).server(), QStringLiteral("192.0.2.2"));
    await(pool.requestRefresh(QStringLiteral("timer")));
    EXPECT_EQ(address(), "192.0.2.1");
}

TEST_F(EntryPoolTest, KeepsTheListForItsAccountAlone) {
    await(pool.requestRefresh(QStringLiteral("subscription")));
    EntryPool later(services);
    EXPECT_EQ(await(later.rewriteForConnect(node)).server(), QStringLiteral("192.0.2.1"));
    account = QStringLiteral("2");
    EXPECT_EQ(await(later.rewriteForConnect(node)).server(), QStringLiteral("node.example"));
    account = QStringLiteral("1");
    clock.setNow(clock.now() + 7 * 24h + 1min);
    EntryPool tooLate(services);
    EXPECT_EQ(await(tooLate.rewriteForConnect(node)).server(), QStringLiteral("node.example"));
    clock.setNow(clock.now() - 7 * 24h);
    await(pool.requestRefresh(QStringLiteral("timer")));
    await(accountBound.leaveAccount());
    EntryPool afterwards(services);
    EXPECT_EQ(await(afterwards.rewriteForConnect(node)).server(), QStringLiteral("node.example"));
}

TEST_F(EntryPoolTest, StoresNothingForWhoSignsOutAsTheListArrives) {
    EntryPool::Services own = services;
    std::function<void()> signOut;
    own.log = [&](const QString& line) {
        if (line.contains(QStringLiteral("candidate set")))
            post(signOut);
    };
    EntryPool mine(own);
    signOut = [&] { mine.leaveAccount().detach(); };
    await(mine.requestRefresh(QStringLiteral("subscription")));
    EXPECT_FALSE(await(storage.containsKey(storedNames::entryPoolSnapshot)));
}

TEST_F(EntryPoolTest, DropsAListThatTheServiceHasWithdrawn) {
    await(pool.requestRefresh(QStringLiteral("subscription")));
    ASSERT_EQ(address(), "192.0.2.1");
    allow("user.info");
    EXPECT_EQ(address(), "node.example");
    allow("entry.pool");
    EXPECT_EQ(address(), "node.example");
    EntryPool later(services);
    EXPECT_EQ(await(later.rewriteForConnect(node)).server(), QStringLiteral("node.example"));
}

TEST_F(EntryPoolTest, AsksNowAndThenWhileSomebodyLooks) {
    await(pool.requestRefresh(QStringLiteral("subscription")));
    pool.setVisible(false);
    clock.advance(1h);
    EXPECT_EQ(service.asked.size(), 1);
    pool.setVisible(true);
    EXPECT_EQ(service.asked.size(), 2);
    clock.advance(10min);
    EXPECT_EQ(service.asked.size(), 3);

    pool.setVisible(false);
    clock.advance(8 * 24h);
    pool.onVersionSignal(QStringLiteral("1"));
    settle();
    EXPECT_EQ(address(), "192.0.2.1") << "the same list is too old by now";
}

TEST_F(EntryPoolTest, IsNotAskedForAgainWithEveryAnswerWhileItCannotBeRead) {
    service.answers = {{{"version", "1"}}};
    for (const char* version : {"1", "1", "2", "1", "2"}) { // of two gateways that do not agree
        pool.onVersionSignal(QString::fromLatin1(version));
        clock.advance(12s);
    }
    EXPECT_EQ(service.asked.size(), 1);
    service.answers = {list(3)};
    pool.onVersionSignal(QStringLiteral("1"));
    settle();
    EXPECT_EQ(address(), "192.0.2.1");
}

TEST(EntryAddress, KeepsTheNameThatANodeHasAtItsOwnAddress) {
    const ServerNode node({.name = QStringLiteral("Oslo"),
                           .server = QStringLiteral("node.example"),
                           .port = 443,
                           .type = QStringLiteral("trojan"),
                           .settings = {{"host", "cdn.example"}}});
    const ServerNode dialled = rewriteNode(node, {.addr = QStringLiteral("192.0.2.1")});
    EXPECT_EQ(textOf(member(dialled.settings(), "sni")), QStringLiteral("cdn.example"));
}

TEST(EntryAddress, GivesANodeItsOwnAddressBack) {
    const Json endpoint = {{"ip", "198.51.100.7"}, {"port", 443}};
    const ServerNode node({.name = QStringLiteral("Oslo"),
                           .server = QStringLiteral("198.51.100.7"),
                           .port = 443,
                           .type = QStringLiteral("tarrick"),
                           .settings = {{"endpoint", endpoint}}});
    const ServerNode back = atOrigin(rewriteNode(node, {.addr = QStringLiteral("192.0.2.1"), .port = 8443}));
    EXPECT_EQ(back.server(), node.server());
    EXPECT_EQ(*member(back.settings(), "endpoint"), endpoint);
}

TEST_F(EntryPoolTest, BuildsOnTheLastWholeDownload) {
    allow("entry.pool.page");
    Json second = list(3);
    second["hosts"] = {{"other.example", "p"}};
    service.answers = {page(0, 5, list(3)), page(5, nullptr, second)};
    await(pool.requestRefresh(QStringLiteral("foreground")));
    EXPECT_EQ(address(), "192.0.2.1");

    service.answers = {page(0, 5, list(2, "2")), Json()};
    await(pool.requestRefresh(QStringLiteral("timer")));
    Json same = list(3);
    same["unchanged"] = true;
    same["pools"] = same["hosts"] = Json::object();
    service.asked.clear();
    service.answers = {page(0, 5, same), page(5, nullptr, same)};
    await(pool.requestRefresh(QStringLiteral("timer")));
    ASSERT_EQ(service.asked.size(), 2);
    EXPECT_EQ(service.asked[0]["known_version"], "1") << "not the page of the broken download";
    EXPECT_EQ(address(), "192.0.2.1");

    service.answers = {page(0, 0, list(3))};
    await(pool.requestRefresh(QStringLiteral("timer")));
    EXPECT_EQ(address(), "192.0.2.1") << "a circle of pages changes nothing";
}

} // namespace
} // namespace vossik
