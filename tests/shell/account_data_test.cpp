#include "tests/shell/work_bench.h"

namespace vossik {

using namespace std::chrono_literals;

class AccountDataTest : public ShellWorkTest {
protected:
    Task<Json> answerPlans() {
        ++planRequests;
        if (!arePlansThere)
            throw StateError(QStringLiteral("away"));
        co_return Json{{"items", {{{"id", 3}, {"name", "Pro"}}, {{"price", 1}}}}};
    }
    Task<> reloadNodes() {
        ++nodeLoads;
        return nodesLoaded.task();
    }
    void answerSubscription(std::int64_t planId) {
        subscriptions.back().complete({.planId = planId, .expiresAt = 1});
        settle();
    }

    std::vector<Completer<SubscriptionSummary>> subscriptions;
    int planRequests = 0;
    bool arePlansThere = true;
    int nodeLoads = 0;
    Completer<> nodesLoaded;
    AccountData data{{.session = session,
                      .airport = airport,
                      .clock = clock,
                      .log = log,
                      .fetchSubscription = [this] { return subscriptions.emplace_back().task(); },
                      .fetchPlans = [this] { return answerPlans(); },
                      .reloadNodes = [this] { return reloadNodes(); }}};
};

TEST_F(AccountDataTest, RefreshesOnceMoreForAllThatCameMeanwhile) {
    data.refresh().detach();
    for (int i = 0; i < 3; ++i)
        data.refresh().detach();
    settle();
    answerSubscription(3);
    nodesLoaded.complete();
    settle();
    answerSubscription(3);
    EXPECT_EQ(nodeLoads, 2);
    EXPECT_EQ(subscriptions.size(), 2u);
    EXPECT_TRUE(data.isPlanExpired());
}

TEST_F(AccountDataTest, AsksAgainForPlansOnlyWhenItHasNone) {
    arePlansThere = false;
    for (const int requests : {1, 2, 2}) {
        data.preloadUserData().detach();
        answerSubscription(3);
        EXPECT_EQ(planRequests, requests);
        arePlansThere = true;
    }
    EXPECT_EQ(data.shown().planNames.at(3), u"Pro");
}

TEST_F(AccountDataTest, DropsWhatBelongsToAnotherAirport) {
    data.preloadUserData().detach();
    settle();
    airport.setCurrentAirportId(QStringLiteral("AIRPORT_2"));
    data.preloadUserData().detach();
    ASSERT_EQ(subscriptions.size(), 2u) << "the new airport waits for the former one";
    subscriptions.front().complete({.planId = 1});
    settle();
    EXPECT_FALSE(data.shown().subscription);
    answerSubscription(2);
    EXPECT_EQ(data.shown().subscription->planId, 2);
}

TEST_F(AccountDataTest, TellsWhyThePlanCannotBeLoaded) {
    const Task<UserUsageSummary> usage = data.loadUsage();
    settle();
    subscriptions.back().fail(std::make_exception_ptr(StateError(QStringLiteral("the clock is wrong"))));
    EXPECT_THAT([&] { await(usage); }, testing::ThrowsMessage<StateError>("the clock is wrong"));
}

TEST_F(AccountDataTest, RefreshesSeldomWhenTheUserReturns) {
    nodesLoaded.complete();
    const auto comeBack = [&] {
        data.refreshOnReturn();
        settle();
        answerSubscription(1);
        return nodeLoads;
    };
    EXPECT_EQ(comeBack(), 1);
    clock.advance(44s);
    data.refreshOnReturn();
    settle();
    EXPECT_EQ(nodeLoads, 1);
    clock.advance(1s);
    EXPECT_EQ(comeBack(), 2);
}

} // namespace vossik
