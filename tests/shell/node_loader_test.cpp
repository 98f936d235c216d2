/*
 * Drives a NodeLoader whose requests, account refresh and teardown are callbacks of the fixture,
 * so that a test decides when each of them ends and how. A call of fetch puts a Completer into
 * requests, and answer or refuse ends one of them by its index, in whatever order the test needs.
 * A test therefore begins a load, settles so that the request exists, ends the request and only
 * then looks at the shown list, the notices or the refusal. What the loader gets from the other
 * callbacks is read from fields at the moment of the call, so a test sets them before it begins a
 * load.
 */
#include "tests/shell/work_bench.h"

namespace vossik {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;

class NodeLoaderTest : public ShellWorkTest {
protected:
    using Nodes = QList<ServerNode>;

    // The service's answer to the request of this number, counting from 0.
    void answer(std::size_t request, const QStringList& names) {
        requests.at(request).complete(nodesNamed(names));
        settle();
    }
    void refuse(std::size_t request, const std::exception_ptr& failure) {
        requests.at(request).fail(failure);
        settle();
    }
    // The argument is taken by value, so the coroutine holds its own copy and a test may change
    // the field of the same name while the task lives.
    static Task<SubscriptionService::Loaded> loaded(SubscriptionService::Loaded cached) { co_return cached; }
    Task<> refreshAirport() {
        // The co_return below makes this a coroutine, so the error goes into the task, where the
        // loader meets it on awaiting, and not out of the call itself.
        if (!airportFailure.isEmpty())
            throw StateError(airportFailure);
        co_return;
    }
    Task<> loadAccount() {
        ++accountLoads;
        co_return;
    }
    Task<TeardownResult> revoke() {
        // The airport changes after the loader has asked for the teardown and before it hears the
        // result, which is the gap in which a user can go elsewhere.
        ++revocations;
        if (!airportMeanwhile.isEmpty())
            airport.setCurrentAirportId(airportMeanwhile);
        co_return teardown;
    }

    SubscriptionService::Loaded cached;
    // Ended requests stay in here, so an index counts all fetches since the test began and the
    // size tells whether a load asked anew or joined another.
    std::vector<Completer<Nodes>> requests;
    QString airportFailure;
    std::exception_ptr fetchFailure;
    int accountLoads = 0;
    int revocations = 0;
    int sessionEnds = 0;
    TeardownResult teardown;
    QString airportMeanwhile; // to which the user goes during a teardown
    // Declared last because its callbacks use the fields above: members are built in this order
    // and destroyed in the reverse one, so the loader never outlives what it reads.
    NodeLoader loader{{.session = session,
                       .airport = airport,
                       .settings = settings,
                       .nodes = nodes,
                       .errors = errors,
                       .notices = noticeStream,
                       .clock = clock,
                       .log = log,
                       .forgetBackoff = [] {},
                       .loadCached = [this] { return loaded(cached); },
                       .fetch = [this] { return requests.emplace_back().task(); },
                       .fetchFailure = [this] { return fetchFailure; },
                       .refreshAirport = [this] { return refreshAirport(); },
                       .reloadAccount = [this] { return loadAccount(); },
                       .repeatAccountRefresh = [] {},
                       .revokeAccess = [this] { return revoke(); },
                       .sessionEnded = [this](const SessionEnd&) { ++sessionEnds; }}};
};

TEST_F(NodeLoaderTest, TriesOnceMoreWhenThereWasNothingAtFirst) {
    await(settings.setLastUsedNode(QStringLiteral("B")));
    const Task<> first = loader.loadFirst();
    settle();
    // The cache is empty, so the loader waits 750 ms before it asks: at 749 there is no request
    // yet, and one more millisecond brings it.
    clock.advance(749ms);
    EXPECT_TRUE(requests.empty());
    clock.advance(1ms);
    ASSERT_EQ(requests.size(), 1u);
    EXPECT_TRUE(nodes.shown().isRefreshing);
    answer(0, {QStringLiteral("A"), QStringLiteral(" B")});
    await(first);
    EXPECT_THAT(shownNodes(), ElementsAre(u"A", u" B"));
    EXPECT_EQ(nodes.shown().selected->name(), u" B") << "the node used last, by its name without blanks";
    EXPECT_FALSE(nodes.shown().isRefreshing);
}

TEST_F(NodeLoaderTest, KnowsTheNodeUsedLastByItsNewName) {
    await(settings.setLastUsedNode(QStringLiteral("A")));
    // Each round keeps all fields of node A but its name. With "A premium" no node bears the
    // stored name "A", so the setting has to follow the other fields. In the last round the
    // neighbour bears the stored name "A premium", and still the node now called "A 2" must win.
    for (const auto& [name, neighbour] :
         {std::pair("A", "B"), std::pair("A premium", "B"), std::pair("A 2", "A premium")}) {
        const auto load = loader.reloadNodes();
        settle();
        ServerNodeFields fields = node(QStringLiteral("A")).fields();
        fields.name = QString::fromLatin1(name);
        ServerNodeFields others = node(QStringLiteral("B")).fields();
        others.name = QString::fromLatin1(neighbour);
        // The neighbour comes first, so that a loader which simply took the first node would fail.
        requests.back().complete({ServerNode(others), ServerNode(fields)});
        await(load);
        settle();
        EXPECT_EQ(settings.current().lastUsedNode, fields.name);
    }
}

TEST_F(NodeLoaderTest, DropsWhatComesTooLate) {
    cached = {nodesNamed({QStringLiteral("old")}), true};
    // The cached nodes end this load at once, while request 0 stays open; the forced reload below
    // makes request 1 and does not join it.
    await(loader.loadNodes()); // goes on behind the scenes
    ASSERT_EQ(requests.size(), 1u);
    const auto forced = loader.reloadNodes();
    settle();
    answer(1, {QStringLiteral("new")});
    EXPECT_TRUE(await(forced).hasNodes);
    // The older request ends last. Its nodes must not replace those of the newer one.
    answer(0, {QStringLiteral("late")});
    EXPECT_THAT(shownNodes(), ElementsAre(u"new"));

    const auto ofFormerAirport = loader.reloadNodes();
    settle();
    airport.setCurrentAirportId(QStringLiteral("AIRPORT_2"));
    // Requests 2 and 3 are open together, one for each airport. Had this load joined the former
    // one, there would be only three requests.
    const auto ofNewAirport = loader.reloadNodes();
    settle();
    ASSERT_EQ(requests.size(), 4u) << "the new airport waits for the former one";
    answer(3, {QStringLiteral("second airport")});
    answer(2, {QStringLiteral("first airport")});
    // Request 2 did get its nodes, but the airport has changed since, so its load counts as failed
    // and leaves the list alone.
    EXPECT_TRUE(await(ofFormerAirport).hasFailed);
    EXPECT_THAT(shownNodes(), ElementsAre(u"second airport"));
    EXPECT_FALSE(nodes.shown().isRefreshing);
}

TEST_F(NodeLoaderTest, EndsTheConnectionOfAnAccountWithoutAccess) {
    const auto refused = std::make_exception_ptr(SubscriptionUnavailable(SubscriptionAccessReason::expired));
    auto load = loader.reloadNodes();
    settle();
    refuse(0, refused);
    EXPECT_EQ(revocations, 1);
    EXPECT_EQ(loader.refusedAccess().value(), SubscriptionAccessReason::expired);
    EXPECT_FALSE(nodes.shown().loadError.isEmpty()) << "a list without a reason";
    EXPECT_THAT(notices, ElementsAre(QStringLiteral("warning: Your subscription has expired. Renew it to "
                                                    "restore server access.")));

    // A teardown that reports a problem puts a trace ID into the notice, so that the user has
    // something to quote.
    teardown = {QStringLiteral("disconnect timed out after 12s"), true};
    load = loader.reloadNodes();
    settle();
    refuse(1, refused);
    EXPECT_THAT(notices.last().toStdString(), HasSubstr("Trace ID: "));

    load = loader.reloadNodes();
    settle();
    EXPECT_TRUE(loader.refusedAccess().value()) << "until the service has answered";
    answer(2, {QStringLiteral("renewed")});
    EXPECT_FALSE(loader.refusedAccess().value());
    // The refusal is set by hand, then a load fails for another reason. That failure must lift the
    // refusal, since it says nothing about the access.
    loader.noteRefusal(SubscriptionAccessReason::expired);
    load = loader.reloadNodes();
    settle();
    refuse(3, std::make_exception_ptr(StateError(QStringLiteral("nodes are away"))));
    EXPECT_FALSE(loader.refusedAccess().value()) << "only an answer of the service refuses";

    notices.clear();
    teardown = {};
    // While a plan is expected, the same refusal stays without a notice; the notices were cleared
    // above so that an empty list proves it.
    loader.expectPlan(true);
    load = loader.reloadNodes();
    settle();
    refuse(4, refused);
    EXPECT_THAT(notices, testing::IsEmpty()) << "he has just paid";
    loader.expectPlan(false);
    // The teardown itself now moves the user to another airport, so the refusal belongs to the one
    // he has left by the time the notice would be due.
    airportMeanwhile = QStringLiteral("AIRPORT_2");
    load = loader.reloadNodes();
    settle();
    refuse(5, refused);
    EXPECT_THAT(notices, testing::IsEmpty()) << "has nothing to do with what he sees now";
}

TEST_F(NodeLoaderTest, SaysHowARefreshWent) {
    struct Case {
        const char* about;
        QString airportFailure;
        bool hasNodes;
        const char* notice;
    };
    const std::vector<Case> cases{{"all went well", {}, true, "success: Refreshed"},
                                  {"no configuration", QStringLiteral("no answer"), true, "error: no answer"},
                                  {"no nodes", {}, false, "error: nodes are away"}};
    for (const Case& wanted : cases) {
        SCOPED_TRACE(wanted.about);
        airportFailure = wanted.airportFailure;
        const auto refresh = loader.refreshConfig();
        const auto second = loader.refreshConfig(); // joins it
        settle();
        // The nodes are asked for even when the airport's configuration has failed, so there is a
        // request to end in each case.
        if (wanted.hasNodes)
            answer(requests.size() - 1, {QStringLiteral("A")});
        else
            refuse(requests.size() - 1,
                   std::make_exception_ptr(StateError(QStringLiteral("nodes are away"))));
        await(refresh);
        await(second);
        EXPECT_THAT(notices.last().toStdString(), HasSubstr(wanted.notice));
        EXPECT_FALSE(nodes.shown().isRefreshing);
    }
    // Three cases with two calls each load the account three times: the second call joined the
    // first, and a failure elsewhere does not keep the account from being loaded. It is checked
    // here because the refreshes below load it again.
    EXPECT_EQ(accountLoads, 3);

    airportFailure = QString();
    // Here the request does bring nodes, but fetchFailure says that something went wrong behind
    // them. The refresh has to report that instead of success.
    const std::pair<std::exception_ptr, const char*> oldNodes[] = {
        {std::make_exception_ptr(StateError(QStringLiteral("only old nodes"))), "error: only old nodes"},
        {std::make_exception_ptr(SubscriptionEmpty(EmptySubscription::webPage)), "error: A web page came"}};
    for (const auto& [failure, notice] : oldNodes) {
        fetchFailure = failure;
        const auto refresh = loader.refreshConfig();
        settle();
        answer(requests.size() - 1, {QStringLiteral("A")});
        await(refresh);
        EXPECT_THAT(notices.last().toStdString(), HasSubstr(notice));
    }
    EXPECT_THAT(shownNodes(), ElementsAre(u"A")) << "a failure took the nodes away";
}

} // namespace vossik
