/*
 * Checks the order and timing of timers and sleeps, first on a fake clock that moves when told to
 * and then on the system's own. The fake clock has to stop at each due moment inside one long
 * advance, so that work started there is timed from that moment. Timer handles own their
 * callbacks' future: cancelling or replacing one, even from within its call, must hold.
 */
#include "base/async/clock.h"

#include "tests/support/async.h"
#include "tests/support/fake_clock.h"

#include <QEventLoop>
#include <gmock/gmock.h>

namespace vossik {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

TEST(FakeClock, RunsLongRulesInOrderWithWhatFollowsFromThem) {
    FakeClock clock;
    const auto start = clock.now();
    std::vector<std::string> log;
    const auto note = [&](std::string text) {
        // Whole seconds since the start are appended, so the log shows order and time together.
        log.push_back(text + " " +
                      std::to_string(std::chrono::floor<std::chrono::seconds>(clock.now() - start).count()));
    };
    int ticks = 0;
    const Timer tick = clock.every(1s, [&] { ++ticks; });
    const Timer limit = clock.after(300s, [&] { note("limit"); });
    [](Clock& clock, auto note) -> Task<void> {
        for (int i = 0; i < 2; ++i) {
            co_await clock.sleep(100s);
            note("poll");
        }
        co_await clock.sleep(100s);
        note("after the limit");
    }(clock, note)
                                       .detach();
    Timer cancelled = clock.after(200s, [&] { note("cancelled"); });
    // Fires at 199.999 s, one step before the timer it cancels, so "cancelled" must not appear.
    const Timer cancels = clock.after(200s - 1ms, [&] { cancelled.cancel(); });
    const Timer now = clock.after(0s, [&] { note("now"); });
    settle();
    clock.advance(300s);
    // Two things are due at 300 s: the limit, set at 0 s, comes before the sleep that began at 200
    // s.
    EXPECT_THAT(log, ElementsAre("now 0", "poll 100", "poll 200", "limit 300", "after the limit 300"));
    EXPECT_EQ(ticks, 300);
    EXPECT_EQ(clock.now(), start + 300s);
    EXPECT_FALSE(limit.isActive());
    EXPECT_TRUE(tick.isActive());
}

TEST(Clock, TimersCanBeDroppedAndReplacedInsideTheirCall) {
    FakeClock clock;
    std::vector<int> log;
    Timer once, repeated;
    // The callback replaces its own timer and then reads its captured text, so it must outlive
    // that replacement. The log runs: 1 at 1 s, 100 at 2 s, 2 at 6 s.
    repeated = clock.every(1s, [&, text = std::string(100, 'x')] {
        log.push_back(1);
        repeated = clock.every(5s, [&] {
            log.push_back(2);
            repeated.cancel();
        });
        EXPECT_EQ(text.size(), 100u);
    });
    once = clock.after(2s, [&, text = std::string(100, 'x')] {
        once = {};
        log.push_back(int(text.size()));
    });
    clock.advance(60s);
    EXPECT_THAT(log, ElementsAre(1, 100, 2));
}

// Real time, because it is the system's timers that are tried.
TEST(SystemClock, TimersAreNeverEarlyAndGoOnBesideAnOpenDialog) {
    SystemClock clock;
    const auto start = clock.steady();
    std::chrono::nanoseconds woken{};
    int ticks = 0;
    QEventLoop dialog;
    // exec() does not return until quit(), so the closing timer has to fire in the nested loop
    // while this callback is still running.
    const Timer opening = clock.after(5ms, [&] { dialog.exec(); });
    const Timer tick = clock.every(10ms, [&] { ++ticks; });
    const Timer closing = clock.after(35ms, [&] {
        woken = clock.steady() - start;
        dialog.quit();
    });
    await(clock.sleep(40ms));
    EXPECT_GE(woken, 35ms);
    EXPECT_GE(clock.steady() - start, 40ms);
    EXPECT_GE(ticks, 1);
    // Ticks may be missed but not come early: after 40 ms there can be four at most.
    EXPECT_LE(ticks, (clock.steady() - start) / 10ms);
}

} // namespace
} // namespace vossik
