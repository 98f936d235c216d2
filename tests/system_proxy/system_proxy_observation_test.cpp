#include "system_proxy/system_proxy_observation.h"

#include "tests/support/async.h"
#include "tests/support/fake_clock.h"

#include <gtest/gtest.h>

using namespace vossik;
using namespace std::chrono_literals;

namespace {

class SystemProxyObservationTest : public testing::Test {
protected:
    FakeClock clock;
    QStringList log;
    bool shouldObserve = true;
    std::function<Task<SystemProxyState>()> check;
    SystemProxyObservation observation{clock, [this] { return check(); }, [this] { return shouldObserve; },
                                       [this](const QString& line) { log += line; }};

    void answer(SystemProxyState state) {
        check = [state] {
            const Completer<SystemProxyState> result;
            result.complete(state);
            return result.task();
        };
        clock.advance(30s);
        settle();
    }
};

} // namespace

TEST_F(SystemProxyObservationTest, OnlyTheSecondBadResultInARowIsTold) {
    observation.start();
    answer(SystemProxyState::mismatch);
    answer(SystemProxyState::healthy);
    answer(SystemProxyState::mismatch);
    EXPECT_TRUE(log.isEmpty());
    answer(SystemProxyState::mismatch);
    EXPECT_EQ(observation.degradation().value(), QStringLiteral("system proxy observation=mismatch"));
    answer(SystemProxyState::healthy);
    EXPECT_FALSE(observation.degradation().value());
    EXPECT_EQ(log.size(), 2);
    EXPECT_EQ(log.value(0),
              QStringLiteral(
                  "[OrmicCore] system proxy observation=mismatch; Core and existing connections retained"));
}

TEST_F(SystemProxyObservationTest, WhatTheConnectFoundWrongEndsWithAGoodResult) {
    observation.start(QStringLiteral("refused"));
    answer(SystemProxyState::mismatch);
    EXPECT_EQ(observation.degradation().value(), QStringLiteral("refused"));
    answer(SystemProxyState::healthy);
    EXPECT_FALSE(observation.degradation().value());
}

TEST_F(SystemProxyObservationTest, ACheckThatHangsIsUnknownOnceAndNoOtherStarts) {
    int checks = 0;
    const Completer<SystemProxyState> hanging;
    check = [&] {
        ++checks;
        return hanging.task();
    };
    observation.start();
    clock.advance(30s);
    settle();
    clock.advance(14s);
    settle();
    EXPECT_FALSE(observation.degradation().value());
    clock.advance(1s);
    settle();
    EXPECT_EQ(observation.degradation().value(), QStringLiteral("system proxy observation=unknown"));
    clock.advance(90s);
    settle();
    EXPECT_EQ(checks, 1);
    EXPECT_EQ(log.size(), 1);
    hanging.complete(SystemProxyState::healthy);
    settle();
    clock.advance(30s);
    settle();
    EXPECT_EQ(checks, 2);
}

TEST_F(SystemProxyObservationTest, AStopMakesACheckUnderWayMeaningless) {
    const Completer<SystemProxyState> late;
    check = [&] { return late.task(); };
    observation.start();
    clock.advance(30s);
    observation.stop();
    clock.advance(20s);
    settle();
    EXPECT_TRUE(log.isEmpty());
    shouldObserve = false;
    observation.start();
    clock.advance(120s);
    late.complete(SystemProxyState::mismatch);
    settle();
    EXPECT_TRUE(log.isEmpty());
}
