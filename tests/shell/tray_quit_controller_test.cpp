/*
 * Tests the order in which quitting from the tray takes things down and when it refuses to exit.
 * The controller gets its surroundings as functions, and the fixture's versions note a word in
 * steps as they are called. Flags set before quit() decide whether the disconnect is confirmed at
 * once, later or never, whether it throws, and whether the system proxy is free. The outcome and
 * the steps are then compared as one line of text.
 */
#include "shell/tray_quit_controller.h"

#include "base/error.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"

#include <gtest/gtest.h>

namespace vossik {

using namespace std::chrono_literals;

struct TrayQuitControllerTest : testing::Test {
    Task<bool> disconnect() {
        steps += QStringLiteral("disconnect");
        co_await clock.sleep(5s);
        if (failure)
            std::rethrow_exception(failure);
        co_return isConfirmed;
    }
    // A confirmation that comes late takes 10 s; one that never comes uses up the whole limit and
    // then answers false.
    Task<bool> awaitTeardown(std::chrono::milliseconds limit) {
        steps += QStringLiteral("wait");
        co_await clock.sleep(isConfirmedLater ? 10s : limit);
        co_return isConfirmedLater;
    }
    Task<> finishWriting() {
        // By the time of writing, the epoch must no longer accept even its own current value, or a
        // new connection could begin while the program ends.
        EXPECT_FALSE(epoch.isCurrent(epoch.current())) << "somebody could still connect";
        steps += QStringLiteral("write");
        co_return;
    }
    // Quits twice at once, as with a double click. Both calls must give the same outcome and the
    // steps must appear only once. The 36 s cover the 5 s of the disconnect and the wait after it.
    QString quit() {
        const Task<TrayQuitOutcome> first = client.quitFromTray();
        const Task<TrayQuitOutcome> second = client.quitFromTray();
        clock.advance(36s);
        EXPECT_EQ(await(first), await(second));
        return name(await(first)) + QStringLiteral(": ") + steps.join(u' ');
    }

    FakeClock clock;
    ConnectionEpoch epoch;
    QStringList steps;
    bool isConfirmed = true;
    bool isConfirmedLater = false;
    Task<bool> leaveSystemProxy() { co_return isProxyFree; }

    bool isProxyFree = false;
    std::exception_ptr failure;
    TrayQuitController client{
        {.clock = clock,
         .log = [](const QString&) {},
         .epoch = epoch,
         .disconnect = [this] { return disconnect(); },
         .awaitTeardownConfirmed = [this](std::chrono::milliseconds limit) { return awaitTeardown(limit); },
         .leaveSystemProxy = [this] { return leaveSystemProxy(); },
         .showWindow = [this] { steps += QStringLiteral("show"); },
         .finishWriting = [this] { return finishWriting(); },
         .exitProcess =
             [this] {
                 // Notes a repeated exit only once, so the expected text does not depend on how
                 // often the controller asks.
                 if (steps.last() != u"close")
                     steps += QStringLiteral("close");
             }}};
};

TEST_F(TrayQuitControllerTest, EndsTheProgramOnlyWithTheConnectionDown) {
    EXPECT_EQ(quit(), QStringLiteral("exited: disconnect write close"));
}

TEST_F(TrayQuitControllerTest, WaitsForAConnectionThatTakesItsTime) {
    isConfirmed = false;
    // Confirmed after 5 s and 10 s more, within the time that passes. The window is shown before
    // the wait, so the user sees that something goes on.
    isConfirmedLater = true;
    EXPECT_EQ(quit(), QStringLiteral("exited: disconnect show wait write close"));
}

TEST_F(TrayQuitControllerTest, LeavesACoreBehindThatNeverStops) {
    isConfirmed = false;
    // Nothing confirms the teardown, but the system proxy no longer leads to the core, so exiting
    // does not cut off the user's network.
    isProxyFree = true;
    EXPECT_EQ(quit(), QStringLiteral("exited: disconnect show wait write close"));
}

TEST_F(TrayQuitControllerTest, StaysWhileTheConnectionMayStillStand) {
    failure = std::make_exception_ptr(StateError(QStringLiteral("stuck")));
    EXPECT_EQ(quit(), QStringLiteral("deferredTeardownUnfinished: disconnect show wait"));
    // Having stayed, the client must be able to connect again, so the epoch accepts its value once
    // more. The next quit starts from the beginning and is not held up by the one before.
    EXPECT_TRUE(epoch.isCurrent(epoch.current()));
    failure = {};
    steps.clear();
    EXPECT_EQ(quit(), QStringLiteral("exited: disconnect write close"));
}

} // namespace vossik
