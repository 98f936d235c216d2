/*
 * Tries the tools that arrange tasks: a wait with a limit, a run shared by its callers, a queue of
 * steps and a lock. A fake clock drives them, so tasks move on when a test advances it and the
 * resulting order can be compared exactly. Failures are part of the picture: they must reach
 * whoever waits without blocking what comes next.
 */
#include "base/async/flow.h"

#include "base/error.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"

#include <gmock/gmock.h>

namespace vossik {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

// A negative value makes the task fail after its sleep, so one helper serves both outcomes.
Task<int> after(Clock& clock, std::chrono::milliseconds time, int value) {
    co_await clock.sleep(time);
    if (value < 0)
        throw Error(QStringLiteral("failed"));
    co_return value;
}

TEST(WaitAtMost, GivesUpWaitingButLeavesTheTaskRunning) {
    FakeClock clock;
    const Task<int> slow = after(clock, 10s, 1);
    const auto inTime = waitAtMost(clock, after(clock, 1s, 2), 5s);
    // Task and limit both end at 5 s; the value wins.
    const auto atTheSameTime = waitAtMost(clock, after(clock, 5s, 3), 5s);
    const auto failing = waitAtMost(clock, after(clock, 1s, -1), 5s);
    const auto tooLate = waitAtMost(clock, slow, 5s);
    // A task without a value reports by bool, so false takes the place of nullopt.
    const auto tooLateWithoutValue = waitAtMost(clock, clock.sleep(6s), 5s);
    clock.advance(5s);
    EXPECT_EQ(await(inTime), 2);
    EXPECT_EQ(await(atTheSameTime), 3);
    EXPECT_THROW(await(failing), Error);
    EXPECT_EQ(await(tooLate), std::nullopt);
    EXPECT_FALSE(await(tooLateWithoutValue));
    // slow still runs from time 0 and ends at 10 s, exactly when this second wait does.
    const auto again = waitAtMost(clock, slow, 5s);
    clock.advance(5s);
    EXPECT_EQ(await(again), 1);
    EXPECT_EQ(await(slow), 1);
}

TEST(SingleFlight, CallersShareTheRunThatIsUnderWay) {
    FakeClock clock;
    SingleFlight<int> flight;
    int starts = 0;
    const auto load = [&]() -> Task<int> {
        EXPECT_TRUE(flight.running()) << "the slot is filled before the call";
        return after(clock, 1s, ++starts);
    };
    // Both callers get 1, because the second joins the run and load is not called again.
    const auto first = flight.run(load), second = flight.run(load);
    // Who goes on after the run can start the next one.
    const auto next = [](Task<int> first, SingleFlight<int>& flight, auto load) -> Task<int> {
        // Whoever resumes here must find the slot already empty; otherwise run would hand back the
        // finished task with 1 instead of starting the one that gives 2.
        co_await first;
        EXPECT_FALSE(flight.running());
        co_return co_await flight.run(load);
    }(first, flight, load);
    clock.advance(3s);
    EXPECT_EQ(await(first), 1);
    EXPECT_EQ(await(second), 1);
    EXPECT_EQ(await(next), 2);

    // A failure is shared and forgotten, also one that comes before the function gives a task.
    const auto refuse = []() -> Task<int> { throw StateError(QStringLiteral("refused")); };
    EXPECT_THROW(await(flight.run(refuse)), StateError);
    EXPECT_FALSE(flight.running());

    // The end of a run that was put aside leaves the slot to the later one.
    const auto old = flight.run([&] { return after(clock, 1s, 10); });
    // Empties the slot without stopping the old run, which still delivers its 10 at 1 s. The later
    // run must remain in the slot until 2 s.
    flight.forget();
    const auto later = flight.run([&] { return after(clock, 2s, 20); });
    clock.advance(1s);
    EXPECT_EQ(await(old), 10);
    EXPECT_TRUE(flight.running());
    clock.advance(1s);
    EXPECT_EQ(await(later), 20);
    EXPECT_FALSE(flight.running());
}

TEST(Serial, RunsStepsInOrderPastFailures) {
    FakeClock clock;
    Serial serial;
    std::vector<int> log;
    const auto step = [&](int number, int value) {
        // number goes into the log when a step begins; value decides how it ends.
        return serial.add([&, number, value] {
            log.push_back(number);
            return after(clock, 1s, value);
        });
    };
    const auto first = step(1, 1), second = step(2, -1), third = step(3, 3);
    // Who waited for a step sees its end before the next one begins.
    [](Task<int> first,
       std::vector<int>& log) -> Task<void> { log.push_back(10 * co_await first); }(first, log).detach();
    EXPECT_TRUE(log.empty()) << "a step began inside add()";
    clock.advance(500ms);
    EXPECT_THAT(log, ElementsAre(1));
    clock.advance(5s);
    // The 10 is ten times the first step's result, written by its waiter before step 2 logs. Step
    // 2 fails, yet step 3 still runs.
    EXPECT_THAT(log, ElementsAre(1, 10, 2, 3));
    EXPECT_THROW(await(second), Error);
    EXPECT_EQ(await(third), 3);
}

TEST(Lock, IsHeldByOneAtATimeInOrder) {
    FakeClock clock;
    Lock lock;
    std::vector<int> log;
    const auto hold = [](Lock& lock, Clock& clock, std::vector<int>& log, int number) -> Task<void> {
        // The guard lives until the coroutine ends, so the lock stays held across the sleep.
        const auto guard = co_await lock.acquire();
        log.push_back(number);
        co_await clock.sleep(1s);
        log.push_back(-number);
    };
    hold(lock, clock, log, 1).detach();
    hold(lock, clock, log, 2).detach();
    lock.acquire().detach(); // whoever stops waiting leaves the turn to the next
    hold(lock, clock, log, 3).detach();
    EXPECT_TRUE(lock.isHeld());
    clock.advance(10s);
    // A number and its negative stand side by side, so no two holders overlapped.
    EXPECT_THAT(log, ElementsAre(1, -1, 2, -2, 3, -3));
    EXPECT_FALSE(lock.isHeld());

    auto guard = await(lock.acquire());
    EXPECT_TRUE(lock.isHeld());
    guard.release();
    // Assigning over a guard that has already been released must keep the newly acquired hold.
    guard = await(lock.acquire());
    EXPECT_TRUE(lock.isHeld());
}

} // namespace
} // namespace vossik
