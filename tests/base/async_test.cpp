/*
 * Checks that a value arrives unchanged whichever way its task was started: on a worker, as a
 * shared run, in a serial queue or under a time limit.
 */
#include "base/async/flow.h"
#include "base/async/notifier.h"
#include "base/async/task_local.h"
#include "base/async/ui_task.h"
#include "base/async/worker.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"

#include <gtest/gtest.h>

namespace vossik {
namespace {

using namespace std::chrono_literals;

TEST(Task, GivesItsValue) {
    EXPECT_EQ(await(onWorker([] { return 7; })), 7);
    SingleFlight<int> flight;
    EXPECT_EQ(await(flight.run([]() -> Task<int> { co_return 3; })), 3);
    Serial serial;
    EXPECT_EQ(await(serial.add([]() -> Task<int> { co_return 3; })), 3);
    EXPECT_EQ(await(serial.add<int>([]() -> Task<int> { co_return 3; })), 3);
    await(serial.add<void>([]() -> Task<void> { co_return; }));
    FakeClock clock;
    auto t = waitAtMost(clock, clock.sleep(5s), 3s);
    auto u = waitAtMost(clock, serial.add([]() -> Task<int> { co_return 3; }), 3s);
    // Four seconds pass the limit of three but not the sleep of five, so t reports false, while u
    // finished long before.
    clock.advance(4s);
    EXPECT_FALSE(await(t));
    EXPECT_EQ(await(u), 3);
}

} // namespace
} // namespace vossik
