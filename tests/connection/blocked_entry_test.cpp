// A node with several entries, of which most are blocked, over the real pool of entries.
#include "foundation/account_bound.h"
#include "nodes/entry_pool.h"
#include "tests/tunnel/tunnel_bench.h"

namespace vossik {
namespace {

using namespace std::chrono_literals;

class ListOfEntries final : public ServiceCalls {
public:
    Task<Json> request(QString, Json, AcceptAnswer) override {
        Json members = Json::array();
        for (int i = 1; i <= 5; ++i)
            members.push_back({{"addr", "127.0.1." + std::to_string(i)}, {"port", 0}, {"priority", 10 - i}});
        co_return Json{{"version", "1"}, {"pools", {{"p", members}}}, {"hosts", {{"127.0.0.1", "p"}}}};
    }
};

class BlockedEntryTest : public TunnelBench {
protected:
    BlockedEntryTest() {
        AirportProfile profile;
        profile.providerApiSelection =
            Json{{"decision", "use_v3"}, {"authenticated_read_actions", {"entry.pool"}}};
        // The profile names entry.pool among its authenticated reads, so it is set before the
        // refresh that loads the entries.
        airport.setConfig(std::move(profile));
        await(pool.requestRefresh(QStringLiteral("subscription")));
        nodes.hasPool = true;
        nodes.toEntry = [this](ServerNode node) { return pool.rewriteForConnect(std::move(node)); };
        // The way back from the service to the pool: it carries both the node that was chosen and
        // the one that was really dialled, so that a failure can be laid to the entry and not to
        // the node.
        reports.noteFailure = [this](const ConnectFailure& failure) {
            pool.reportFailure({.node = failure.node,
                                .dialled = failure.effectiveNode,
                                .kind = failure.kind,
                                .error = failure.error,
                                .probe = failure.probe,
                                .tunnelMode = failure.tunnelMode,
                                .attemptId = {},
                                .duration = {},
                                .coreVersion = {}});
        };
    }
    void block(int first, int last) {
        for (int i = first; i <= last; ++i)
            silentServers += QStringLiteral("127.0.1.%1").arg(i);
    }
    // The address after the rewriting by the pool, not the node's own. It needs a connection,
    // since effectiveNode is dereferenced.
    QString dialled() const { return service->state().effectiveNode->server(); }

    AccountBoundList accountBound;
    ListOfEntries lists;
    // Takes references to accountBound and lists, which therefore stand above it.
    EntryPool pool{{.accountBound = accountBound,
                    .calls = lists,
                    .storage = secureStorage,
                    .airport = airport,
                    .session = session,
                    .accountId = [] { return QStringLiteral("1"); },
                    .probe = [this](ServerNode target) { return probe(std::move(target)); },
                    .clock = clock,
                    .log = log,
                    .journal = journal}};
};

TEST_F(BlockedEntryTest, GoesOnUntilOneAnswers) {
    block(1, 4);
    ASSERT_TRUE(connect());
    clock.advance(1min);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
    EXPECT_EQ(dialled(), QStringLiteral("127.0.1.5"));
    EXPECT_FALSE(service->state().isNodeSilent);
    // Neither the user's next connect nor a sleep makes him wait for the blocked ones again.
    pool.startAfresh();
    ASSERT_TRUE(connect());
    EXPECT_EQ(dialled(), QStringLiteral("127.0.1.5"));
}

// Nothing is blocked at first, so the connection begins on 127.0.1.1. Four entries fall silent
// under it, and within ten minutes the service has to get past them to the fifth without a press.
TEST_F(BlockedEntryTest, GivesEachEntryTriesOfItsOwnWhenTheOneInUseDies) {
    ASSERT_TRUE(connect());
    clock.advance(1min);
    ASSERT_EQ(dialled(), QStringLiteral("127.0.1.1"));
    block(1, 4);
    clock.advance(10min);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
    EXPECT_EQ(dialled(), QStringLiteral("127.0.1.5"));
}

TEST_F(BlockedEntryTest, GivesUpWhenNoneAnswers) {
    ASSERT_TRUE(connect());
    block(1, 5);
    // The node's own address falls silent too, so going past the pool is no way out either.
    silentServers += QStringLiteral("127.0.0.1");
    clock.advance(1h);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
}

} // namespace
} // namespace vossik
