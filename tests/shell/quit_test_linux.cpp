// The user quits in the middle of something: the program ends soon, and leaves his computer as it was. Each
// case ends a process of its own, as the runner ends the client's, so that the sanitizers see what goes with
// it.
#include "base/error.h"
#include "tests/shell/whole_client.h"
#include "tests/support/patience.h"

#include <QDeadlineTimer>
#include <iostream>

namespace vossik {

using namespace std::chrono_literals;

// Brings a client to some moment, quits there and judges what is left. The helpers start,
// startConnecting and connect lead up to the moment; quitAfter does the rest and ends the process,
// so it can run only within EXPECT_EXIT.
struct QuitTest : WholeClientTest {
    // In this style googletest runs the test program anew for each case instead of only forking,
    // so threads of the parent cannot leave locks held in the child. The fixture is built afresh
    // there, and what a case does to its client is not seen by the parent.
    QuitTest() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }

    void start() {
        makeClient().start();
        client->windowsSettings.userSets(settingsOfUser());
    }
    void startConnecting() {
        signIn();
        // Set before connecting, so that these are the settings the client finds and has to give
        // back.
        client->windowsSettings.userSets(settingsOfUser());
        client->services.connection.controller.toggleConnection().detach();
    }
    void connect() {
        startConnecting();
        liveUntil([this] {
            return client->services.connection.controller.shown().status == ShellConnectionState::connected;
        });
    }

    static WinInetConnectionConfig settingsOfUser() {
        return {{}, 3, QStringLiteral("proxy.office:8080"), QStringLiteral("*.office"), {}};
    }
    // Every difference from the user's settings counts, not just a proxy of the client's own.
    bool isProxySet() const { return !client->windowsSettings.network().sameAs(settingsOfUser()); }

    // Time goes by as it does, also while something is under way.
    void liveUntil(const std::function<bool()>& condition) {
        // Two clocks are at work: the deadline is in real time and ends a test that hangs, while
        // each round runs events for up to 100 ms and moves the test's clock on by as much.
        const QDeadlineTimer patience(longestWait);
        while (!condition()) {
            if (patience.hasExpired())
                throw TimeoutError(QStringLiteral("nothing came for minutes"));
            const QDeadlineTimer step(100ms);
            runUntil([&] { return condition() || step.hasExpired(); });
            clock.advance(100ms);
        }
    }
    // From here on, requests stay under way.
    void silenceService() { service.control({{"fault", "slow"}, {"ms", 30'000}, {"times", -1}}); }
    bool isClosed() const { return client->fakes.windowManager.calls.contains(QStringLiteral("close")); }

    // In the process that ends, where this function of the core, if one is named, never returns.
    [[noreturn]] void quitAfter(const std::function<void()>& reach, const char* silentFunction = nullptr) {
        // The order matters: the file and the variable have to be there before reach makes the
        // core do anything. The delay is 3,600,000 ms, an hour, far beyond any limit below.
        const QString control = folder.filePath(QStringLiteral("control.json"));
        if (silentFunction) {
            writeFileDurably(control, jsonBytes({{"calls", {{silentFunction, {{"delay_ms", 3'600'000}}}}}}));
            qputenv("VLK_STANDIN_CONTROL", control.toLocal8Bit());
        }
        reach();
        // A case may have set this earlier, when its call into the core hangs before reach
        // returns; a second emplace would replace the object in use.
        if (silentFunction && !stuck)
            stuck.emplace(1);
        const auto begin = clock.steady();
        client->startup->quit().detach();
        // At most 200 steps of 500 ms, thus 100 seconds of the test's clock. That is more than the
        // limit of 65, so a window that never closes ends the loop and is reported as too slow.
        if (stuck)
            for (int steps = 0; !isClosed() && steps < 200; ++steps)
                clock.advance(500ms);
        else
            liveUntil([this] { return isClosed(); });
        const auto limit = stuck ? 65s : 40s;
        // The first fault that applies is named. A running core is no fault when a call into it
        // hangs, as it cannot be ended then, but the user's settings must be back in either case.
        const char* const fault = clock.steady() - begin > limit             ? "It takes too long."
                                  : client->fakes.windowManager.preventClose ? "The window stays."
                                  : !stuck && client->services.tunnel.coreService.state().isRunning
                                      ? "The core still runs."
                                  : isProxySet() ? "The user has lost his settings."
                                                 : nullptr;
        // The client is taken down by hand, after the fault has been read from it, because _Exit
        // runs no destructors, neither the fixture's nor those of static objects.
        client->isLastOfProcess = true;
        client.reset();
        if (fault)
            std::cerr << fault << std::endl;
        std::_Exit(fault ? 1 : 0);
    }

    std::optional<StuckWorkers> stuck;
};

TEST_F(QuitTest, EndsTheProgramFromAnywhere) {
    const std::pair<const char*, std::function<void()>> moments[] = {
        {"at once", [this] { start(); }},
        {"at once, after a crash",
         [this] {
             connect();
             // A copy of the settings as the first client left them, with its proxy still in
             // force. The second client begins with these and never saw the user's own, so it can
             // restore them only from what was stored.
             const WinInetConnectionConfig left = client->windowsSettings.network();
             makeClient().windowsSettings.userSets(left);
             client->start();
         }},
        {"during the first check",
         [this] {
             // Silenced before the start, so that the very first request stays open; a lent
             // connection shows that it is under way.
             silenceService();
             start();
             runUntil([this] { return client->services.road.connections.isLending(); });
         }},
        {"while signing in",
         [this] {
             start();
             passTimeUntil(
                 [this] { return client->startup->gate().state().screen == AuthGate::Screen::signIn; });
             silenceService();
             // Nobody awaits this login, and its failure is expected, since quitting cuts it off.
             client->services.account.auth
                 .login(QStringLiteral("first@example.com"), QStringLiteral("pass word 1"))
                 .ignoreFailure();
             runUntil([this] { return client->services.road.connections.isLending(); });
         }},
        {"at the begin of connecting", [this] { startConnecting(); }},
        {"while the system's proxy is set",
         [this] {
             startConnecting();
             liveUntil([this] { return isProxySet(); });
         }},
        {"while disconnecting",
         [this] {
             connect();
             client->services.connection.controller.disconnect().detach();
         }},
        {"while the kill switch holds traffic for another node",
         [this] {
             connect();
             // With the kill switch on, going to another node must not let traffic out in between.
             // The loop takes the first node that is not selected and returns at once, with the
             // change still under way.
             await(client->services.storage.settings.setKillSwitch(true));
             const ShownNodes& shown = client->services.nodes.list.shown();
             for (const ServerNode& node : *shown.nodes)
                 if (node != *shown.selected)
                     return client->services.connection.controller.connectNode(node).detach();
         }},
        {"while connected, during a refresh",
         [this] {
             connect();
             silenceService();
             // A new version makes the client load its nodes again, and the silent service keeps
             // that request open.
             client->services.nodes.subscriptions.notifySubscriptionVersion(QStringLiteral("2"));
             runUntil([this] { return client->services.road.connections.isLending(); });
         }},
    };
    for (const auto& [moment, reach] : moments) {
        SCOPED_TRACE(moment);
        // The empty pattern matches any output, so the exit code alone decides; the fault printed
        // to the error stream is for whoever reads a failure.
        EXPECT_EXIT(quitAfter(reach), testing::ExitedWithCode(0), "");
    }
}

TEST_F(QuitTest, EndsTheProgramAlthoughACallIntoTheCoreNeverReturns) {
    const std::pair<const char*, std::function<void()>> calls[] = {
        {"vlk_setup",
         [this] {
             start();
             passTimeUntil(
                 [this] { return client->startup->gate().state().screen == AuthGate::Screen::signIn; });
             await(client->services.account.auth.login(QStringLiteral("first@example.com"),
                                                       QStringLiteral("pass word 1")));
             stuck.emplace(1); // the pages set the core up
             await(client->startup->gate().completeLogin());
             client->services.connection.controller.toggleConnection().detach();
         }},
        {"vlk_begin", [this] { startConnecting(); }},
        {"vlk_end", [this] { connect(); }},
        {"vlk_reload_routing",
         [this] {
             connect();
             // The system asks for the end first and gives the program four seconds. The proxy has
             // to be restored by then, although the core still hangs; if not, code 2 fails the
             // case. Afterwards quitAfter asks to quit once more.
             stuck.emplace(1);
             client->services.tunnel.coreService.requestRoutingUpdate().detach();
             client->fakes.windowManager.quit().detach();
             clock.advance(4s); // the system waits no longer
             if (isProxySet())
                 std::_Exit(2);
         }},
        {"vlk_reload_routing",
         [this] {
             connect();
             client->services.tunnel.coreService.requestRoutingUpdate().detach();
         }},
    };
    for (const auto& [function, reach] : calls) {
        SCOPED_TRACE(function);
        EXPECT_EXIT(quitAfter(reach, function), testing::ExitedWithCode(0), "");
    }
}

} // namespace vossik
