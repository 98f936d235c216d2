/*
 * Tests how the manager collects gateway addresses, measures them, keeps a session with one of
 * them and stores them for the next start. The fixture owns the fake clock, the servers and the
 * storage, and each manager made from it shares them, so a second manager stands for a restart.
 * Time moves only by hand: a test starts a task, passes some time and looks at the result. Reports
 * of success or failure carry a sender, which says under which session and airport the request
 * began.
 */
#include "api/legacy/middleware_manager.h"
#include "tests/api/slow_servers.h"
#include "tests/foundation/test_client.h"

#include <gmock/gmock.h>

namespace vossik {

namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

QString gateway(const char* name) {
    return QStringLiteral("https://%1.example").arg(QLatin1StringView(name));
}

class MiddlewareManagerTest : public testing::Test {
protected:
    // Runs before the members are destroyed, so tasks that are still under way can end while the
    // clock, the servers and the storage exist.
    ~MiddlewareManagerTest() override { settle(); }

    // Another one is the next start.
    MiddlewareManager make() {
        // The gateway addresses come from the fixture's field at the time they are asked for, so a
        // test has to set that field before init().
        return MiddlewareManager({.http = servers,
                                  .storage = client.storage,
                                  .airport = airport,
                                  .defaultUrl = [] { return gateway("built-in"); },
                                  .askForAddresses = [this](Json) -> Task<Json> { return answer(); },
                                  .isKeyPrivate = [] { return true; },
                                  .clock = client.clock,
                                  .log = client.log});
    }
    Task<Json> answer() { co_return addresses; }
    // Settles first, so that tasks just started reach their waits before the clock moves, and
    // again afterwards, so that those which have become due run on.
    void pass(std::chrono::milliseconds time) {
        settle();
        client.clock.advance(time);
        settle();
    }
    static QStringList urls(const MiddlewareManager& manager) {
        QStringList urls;
        for (const MiddlewareNode& node : manager.nodes())
            urls += node.url;
        return urls;
    }
    MiddlewareManager::Sender sender(MiddlewareManager& manager) const {
        return manager.senderOf(RequestScope(session, airport));
    }
    // Takes a new sender for each report, since a failure can make an earlier sender count no
    // more.
    void fail(MiddlewareManager& manager, const QString& url, int times) const {
        for (int i = 0; i < times; ++i)
            manager.reportFailure(url, sender(manager));
    }
    bool hasLine(const QString& text) const { return !client.lines.filter(text).isEmpty(); }

    QTemporaryDir folder;
    TestClient client{folder};
    SlowServers servers{client.clock};
    AirportConfig airport;
    SessionGeneration session;
    Json addresses = Json::object();
};

} // namespace

TEST_F(MiddlewareManagerTest, TakesPlainAddressesAndMakesRoomForThemWhereOneIsBroken) {
    MiddlewareManager manager = make();
    // Refused are another scheme, a missing host, a user name, a query, a fragment and a missing
    // scheme.
    for (const char* address : {"ftp://a.example", "https://", "https://user@a.example",
                                "https://a.example?x", "https://a.example#x", "a.example"})
        manager.addNode(QString::fromUtf8(address));
    EXPECT_THAT(manager.nodes(), testing::IsEmpty());
    manager.addNode(QStringLiteral(" https://0.example/// "));
    // Offers sixteen addresses, 0 to 15, which is as many as the list may hold.
    for (int i = 0; i < 16; ++i)
        manager.addNode(QStringLiteral("https://%1.example").arg(i));
    ASSERT_EQ(manager.nodes().size(), 16U);
    manager.addNode(gateway("new"));
    EXPECT_TRUE(hasLine(QStringLiteral("Middleware node list at cap (16), refusing https://new.example")));
    EXPECT_FALSE(urls(manager).contains(gateway("new")));

    // The new address takes the place of 5: that one has more failures than 3, and stands before
    // 7, which has as many.
    fail(manager, gateway("3"), 3);
    fail(manager, gateway("5"), 5);
    fail(manager, gateway("7"), 5);
    manager.addNode(gateway("new"));
    EXPECT_FALSE(urls(manager).contains(gateway("5")));
    EXPECT_TRUE(urls(manager).contains(gateway("new")));
}

TEST_F(MiddlewareManagerTest, ChoosesTheFastestAndDoesNotWaitForTheSlowest) {
    // The liar is the quickest but answers 404, so it must not win. The silent one takes 60 s, and
    // nobody should wait for it.
    servers.servers = {{QStringLiteral("built-in.example"), {80ms}},
                       {QStringLiteral("fast.example"), {30ms}},
                       {QStringLiteral("liar.example"), {5ms, 404}},
                       {QStringLiteral("silent.example"), {60s}}};
    // The number among the addresses is no string and has to be skipped without harm to the
    // others.
    addresses = {{"addresses", {gateway("fast"), 5, gateway("liar"), gateway("silent")}}};
    MiddlewareManager manager = make();
    await(manager.init());
    pass(100ms);
    EXPECT_THAT(urls(manager),
                ElementsAre(gateway("built-in"), gateway("fast"), gateway("liar"), gateway("silent")));
    // Kept and not awaited, because the clock has to be moved while it runs.
    const Task<> check = manager.checkLatencies(false);
    // After 80 ms the answers of 30 ms and 80 ms are both in. Two healthy ones are enough to
    // choose, and the faster of them wins while the silent one is still open.
    pass(80ms);
    EXPECT_TRUE(check.isFinished());
    EXPECT_EQ(manager.currentUrl(), gateway("fast"));
    EXPECT_TRUE(hasLine(QStringLiteral("Early-select after 80ms (2/4 healthy reported; 1 still in flight")));

    // One that answers within the same millisecond is the best of all.
    servers.servers[QStringLiteral("built-in.example")].delay = 0ms;
    manager.checkLatencies(false).detach();
    pass(30ms);
    EXPECT_EQ(manager.currentUrl(), gateway("built-in"));
    pass(2s);
    servers.asked.clear();
    manager.reportSuccess(gateway("built-in"), airport.effectiveAirportId());
    // A reported success spares a check that is not forced for 300 s: after 299 s nobody is asked,
    // and one second later the servers are.
    pass(299s);
    manager.checkLatencies(true).detach();
    settle();
    EXPECT_TRUE(servers.asked.isEmpty());
    client.clock.advance(1s);
    manager.checkLatencies(true).detach();
    settle();
    EXPECT_FALSE(servers.asked.isEmpty());
    pass(2s);
}

TEST_F(MiddlewareManagerTest, KeepsASessionWhereItIsUntilThatFails) {
    using Grant = MiddlewareManager::Grant;
    MiddlewareManager manager = make();
    for (const char* name : {"a", "b", "c"})
        manager.addNode(gateway(name));
    // The sign-in ties the session to b. A later success at a under the same session, or a check
    // of the latencies, must not move it.
    manager.reportValidatedSuccess(gateway("b"), sender(manager), Grant::signIn);
    const MiddlewareManager::Sender early = sender(manager);
    manager.reportValidatedSuccess(gateway("a"), early, Grant::session);
    await(manager.checkLatencies(false));
    EXPECT_EQ(manager.currentUrl(), gateway("b")) << "although others may be faster";

    // The report gives back a new sender. Only a success under this one may tie the session to
    // another gateway; the early sender has lost that right.
    const MiddlewareManager::Sender late = manager.reportFailure(gateway("b"), early);
    EXPECT_NE(manager.currentUrl(), gateway("b"));
    manager.reportValidatedSuccess(gateway("c"), late, Grant::session);
    EXPECT_EQ(manager.currentUrl(), gateway("c"));
    EXPECT_TRUE(
        hasLine(QStringLiteral("Moved middleware session affinity after failover: https://c.example")));

    // What began before that, or for another session or airport, tells nothing any more.
    manager.reportFailure(gateway("c"), early);
    manager.reportValidatedSuccess(gateway("a"), early, Grant::session);
    MiddlewareManager::Sender stranger = sender(manager);
    // Differs from a valid sender in the session alone; the next one differs in the airport alone.
    stranger.session += 1;
    manager.reportFailure(gateway("c"), stranger);
    stranger = sender(manager);
    stranger.airportId = QStringLiteral("AIRPORT_2");
    manager.setAirport(airport.effectiveAirportId());
    manager.reportFailure(gateway("c"), stranger);
    EXPECT_EQ(manager.currentUrl(), gateway("c"));
    // Index 2 is c. None of the outdated reports has been counted against it.
    EXPECT_EQ(manager.nodes()[2].failCount, 0);
    // A failure under the new session does count, and c is left.
    session.advance();
    manager.reportFailure(gateway("c"), sender(manager));
    EXPECT_NE(manager.currentUrl(), gateway("c")) << "whoever signs in next must find another one";
}

TEST_F(MiddlewareManagerTest, RemembersTheGatewaysOfItsAirportAlone) {
    addresses = {{"addresses", {gateway("a")}}};
    {
        MiddlewareManager manager = make();
        await(manager.init());
        // Gives the first manager time to store its list before it ends.
        pass(1s);
    }
    // The service names nothing now, so the second manager can know a only from the cache.
    addresses = Json::object();
    MiddlewareManager next = make();
    await(next.init());
    EXPECT_THAT(urls(next), ElementsAre(gateway("built-in"), gateway("a")));
    EXPECT_TRUE(next.nodes()[1].isVouchedFor) << "the service has named it";
    pass(1s);

    int changes = 0;
    const Subscription subscription = next.observe([&changes](int) { ++changes; });
    next.setAirport(QStringLiteral("AIRPORT_2"));
    settle();
    EXPECT_THAT(urls(next), ElementsAre(gateway("built-in")));
    EXPECT_GT(changes, 0);
    // The stored list must carry the new airport's id as well, or the next start would discard it.
    EXPECT_TRUE(client.read(storedNames::middlewareNodes)->contains(u"AIRPORT_2"));

    // Each cache has its own reason to be discarded, and the log has to name that reason. In every
    // case only the built-in address is left.
    const std::pair<const char*, const char*> caches[] = {
        {R"({"version":2,"airport_id":"AIRPORT_2","nodes":[{"url":"https://x.example"}]})",
         "Discarding middleware node cache from another airport: AIRPORT_2 != "},
        {R"([{"url":"https://x.example"}])", "Discarding legacy untagged middleware node cache"},
        {R"({"version":1,"airport_id":"A"})", "Discarding middleware node cache with unsupported version: 1"},
        {R"({"version":2,"nodes":[]})", "Discarding middleware node cache with no airport tag"},
        {"{", "Failed to load cached nodes: "},
    };
    for (const auto& [cache, line] : caches) {
        await(client.storage.write(storedNames::middlewareNodes, QString::fromUtf8(cache)));
        MiddlewareManager manager = make();
        await(manager.init());
        EXPECT_THAT(urls(manager), ElementsAre(gateway("built-in")));
        EXPECT_TRUE(hasLine(QString::fromUtf8(line))) << line;
        // Lets this manager finish its work before it ends and before the next row writes its
        // cache.
        pass(1s);
    }
}

} // namespace vossik
