/*
 * These tests take the core away from a connected client in many ways and watch it try again, give
 * up or, with the kill switch on, hold traffic. Holding means that the system's proxy keeps
 * leading to a local port which the client itself occupies, so that programs reach nothing instead
 * of going out directly. A typical test connects, makes new starts fail, kills the engine and then
 * advances the clock until the loss is noticed. Starts stay broken until the script of the core is
 * emptied. The last tests cover what lies around this: pending reconnects, rule updates, the LAN
 * account and two readers of core reports.
 */
#include "tests/tunnel/tunnel_bench.h"
#include "tunnel/entry_quality_report.h"
#include "tunnel/lan_proxy_creds.h"
#include "tunnel/local_ports.h"
#include "tunnel/outbound_family.h"
#include "tunnel/startup_recovery.h"

#include <QTcpSocket>

namespace vossik {
namespace {

using namespace std::chrono_literals;

class RecoveryTest : public TunnelBench {
protected:
    // The core's engine is gone without anybody having asked for it.
    void killEngine() { await(core.stop()); }
    // No node can be reached any more.
    void cutOff() { control({{"calls", {{"vlk_begin", {{"result", 3}}}}}}); }
    // Counts in the collected log, so a test that clears the lines starts again from zero.
    auto attempts() const { return count("Core crashed, recovery attempt"); }
};

TEST_F(RecoveryTest, GetsTheConnectionBackOrGivesUp) {
    ASSERT_TRUE(connect());
    clock.advance(1s);
    cutOff();
    killEngine();
    // Steps of 100 ms for at most 30 s, so that the waits below are measured almost from the first
    // attempt itself.
    for (int waits = 0; attempts() == 0 && waits < 300; ++waits) // for the next look
        clock.advance(100ms);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connecting);
    EXPECT_EQ(reports.count("core_unexpected_stop"), 1);
    // The pauses are 2 s and then 4 s. After 1.9 s there is still one attempt, after 2.1 s two,
    // after 5.8 s still two and after 6.2 s three; the last wait shows that no fourth follows.
    for (const auto& [wait, expected] :
         {std::pair{1900ms, 1}, {200ms, 2}, {3700ms, 2}, {400ms, 3}, {7500ms, 3}}) {
        clock.advance(wait);
        EXPECT_EQ(attempts(), expected) << wait.count();
    }
    clock.advance(10s);
    EXPECT_TRUE(hasLine("Max recovery attempts reached, giving up"));
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
    EXPECT_EQ(system.ourPort, std::nullopt);
    // One loss is one report, however many attempts it took.
    EXPECT_EQ(reports.count("core_unexpected_stop"), 1);

    control(Json::object());
    ASSERT_TRUE(connect());
    killEngine();
    // Up to 30 s pass before the next look notices the loss; the rest is for the attempt.
    clock.advance(33s);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
    EXPECT_EQ(system.ourPort, httpPort);
}

TEST_F(RecoveryTest, SeeksANodeWhereTheListHasItNow) {
    ASSERT_TRUE(await(settings.setKillSwitch(true))); // so that it goes on
    for (const TunnelMode mode : {TunnelMode::systemProxy, TunnelMode::tun}) {
        use(mode);
        knownNodes = {node()};
        ASSERT_TRUE(connect());
        cutOff();
        killEngine();
        clock.advance(1min);
        ASSERT_EQ(service->state().phase(), ConnectionPhase::connecting);
        // The node moves only after a minute of failures, so the client must look it up again for
        // a later attempt and not keep the address with which it began.
        knownNodes = {node("Oslo", "127.0.0.2")};
        clock.advance(20s); // the attempt that has begun ends
        control(Json::object());
        clock.advance(20s);
        ASSERT_EQ(service->state().phase(), ConnectionPhase::connected);
        EXPECT_EQ(service->state().effectiveNode->server(), QStringLiteral("127.0.0.2"));
        finish(service->disconnect());
    }
}

TEST_F(RecoveryTest, DoesNotGiveUpForWantOfANetwork) {
    use(TunnelMode::tun);
    ASSERT_TRUE(connect());
    isOnline = false;
    cutOff();
    killEngine();
    clock.advance(1h);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connecting);
    // That is about one attempt a minute. Without a network the client tries far beyond its usual
    // three, but seldom.
    EXPECT_LE(attempts(), 62);
    isOnline = true;
    control(Json::object());
    // Ten seconds are less than that minute: the return of the network itself must cut the pause
    // short.
    clock.advance(10s);
    EXPECT_TRUE(service->state().isTunActive);
}

TEST_F(RecoveryTest, GivesUpOnACoreThatDiesAgainAndAgain) {
    ASSERT_TRUE(connect());
    // Ends the core each time the state says that it runs. Every recovery thus succeeds for a
    // moment, and such a start must not renew the budget, or the client would go on forever.
    const Subscription death = service->observe([this](const ConnectionState& state) {
        if (state.isRunning)
            core.functions().vlk_end();
    });
    killEngine();
    clock.advance(2min);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
    EXPECT_EQ(system.ourPort, std::nullopt);
    EXPECT_FALSE(lastError().isEmpty());
}

TEST_F(RecoveryTest, HoldsTrafficWhileTheKillSwitchIsOn) {
    ASSERT_TRUE(await(settings.setKillSwitch(true)));
    ASSERT_TRUE(connect());
    cutOff();
    killEngine();
    clock.advance(30s);
    // Checked second by second, because a gap between two attempts would not show at the end.
    for (int seconds = 0; seconds < 120; ++seconds) {
        clock.advance(1s);
        ASSERT_EQ(system.ourPort, httpPort) << "the direct way is open after " << seconds << " s";
        ASSERT_TRUE(service->state().isHoldingTraffic);
    }
    // More than the three attempts after which the client gives up without the kill switch; the
    // hold is logged once and not with each of them.
    EXPECT_GT(attempts(), 8);
    EXPECT_EQ(count("FAIL-CLOSED"), 1);
    system.ourPort.reset(); // by another program
    clock.advance(31s);
    EXPECT_EQ(system.ourPort, httpPort);

    control(Json::object());
    clock.advance(20s);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
    EXPECT_FALSE(service->state().isHoldingTraffic);

    cutOff();
    // Here the proxy is already gone when the loss is noticed, so the client has to set it anew
    // and cannot just leave it in place.
    system.ourPort.reset(); // by another program
    killEngine();
    clock.advance(40s);
    EXPECT_EQ(system.ourPort, httpPort);
    EXPECT_TRUE(finish(service->disconnect()));
    EXPECT_EQ(system.ourPort, std::nullopt) << "the user wants his network back";
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
}

// Who switches it on or off wants it so at once.
TEST_F(RecoveryTest, ObeysAKillSwitchThatTheUserChangesMeanwhile) {
    const auto turn = [this](bool isOn) {
        ASSERT_TRUE(await(settings.setKillSwitch(isOn)));
        // Much shorter than any pause between attempts, so the switch must act by itself and not
        // with the next attempt.
        clock.advance(100ms);
        EXPECT_EQ(system.ourPort, isOn ? std::optional(httpPort) : std::nullopt);
        EXPECT_EQ(service->state().isHoldingTraffic, isOn);
        EXPECT_EQ(service->state().phase(), ConnectionPhase::connecting);
    };
    const auto passTimeUntilAttempt = [this](int number) {
        for (int waits = 0; attempts() < number && waits < 600; ++waits)
            clock.advance(100ms);
        // The pause after a second attempt lasts 4 s, so one second later the client is still
        // waiting in it.
        clock.advance(1s);
    };
    ASSERT_TRUE(connect());
    cutOff();
    killEngine();
    passTimeUntilAttempt(2);
    ASSERT_EQ(system.ourPort, std::nullopt);
    turn(true);
    clock.advance(1min);
    turn(false);
    control(Json::object());
    clock.advance(20s);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
    EXPECT_EQ(system.ourPort, httpPort);

    ASSERT_TRUE(await(settings.setKillSwitch(false)));
    ASSERT_TRUE(connect("Bergen"));
    // Otherwise the attempts of the first part would count, and the wait below would end at once.
    lines.clear();
    cutOff();
    killEngine();
    passTimeUntilAttempt(3);
    // The third attempt is the last without the switch. Being offline keeps the client from giving
    // up until the switch is on.
    isOnline = false;
    clock.advance(20s);
    turn(true);
    isOnline = true;
    clock.advance(1min);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connecting) << "with it, the client never gives up";
    EXPECT_EQ(system.ourPort, httpPort);

    ASSERT_TRUE(await(settings.setKillSwitch(false)));
    control(Json::object());
    ASSERT_TRUE(connect());
    lines.clear();
    cutOff();
    killEngine();
    passTimeUntilAttempt(3);
    // The slow stop stretches the clean-up after the client has decided to give up, so that the
    // switch can be turned on in the middle of it.
    core.delays["vlk_end"] = 3s;
    while (!hasLine("giving up"))
        clock.advance(100ms);
    turn(true);
    clock.advance(1min);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connecting) << "nor when it was about to";
}

TEST_F(RecoveryTest, ObeysAKillSwitchThatIsTurnedOnDuringAnAttempt) {
    for (const bool comesBack : {false, true}) {
        // Undoes what the round before has left: the switch on and a core that cannot start.
        ASSERT_TRUE(await(settings.setKillSwitch(false)));
        control(Json::object());
        ASSERT_TRUE(connect());
        if (!comesBack)
            cutOff();
        core.delays["vlk_begin"] = 20s;
        killEngine();
        // Waits for an attempt that has really begun and for the system's proxy to be given back,
        // so that turning the switch on has something to change.
        for (int waits = 0; (!service->state().isConnecting || system.ourPort) && waits < 600; ++waits)
            clock.advance(100ms);
        clock.advance(5s); // the core is starting
        ASSERT_EQ(system.ourPort, std::nullopt);
        ASSERT_TRUE(await(settings.setKillSwitch(true)));
        clock.advance(100ms);
        ASSERT_TRUE(service->state().isConnecting);
        EXPECT_TRUE(service->state().isHoldingTraffic);
        EXPECT_EQ(system.ourPort, httpPort);
        core.delays.clear();
        // With the 5 s above this makes a little over 23 s, more than the 20 s that the start
        // takes, so the attempt has ended either way.
        clock.advance(18s);
        EXPECT_EQ(service->state().phase() == ConnectionPhase::connected, comesBack) << "the port was free";
        EXPECT_EQ(service->state().isHoldingTraffic, !comesBack);
        EXPECT_EQ(system.ourPort, httpPort);
        // Either the core or the client has the port in both cases; a successful bind would mean
        // that neither does.
        EXPECT_NE(tryToBind("127.0.0.1", httpPort), 0);
    }
}

TEST_F(RecoveryTest, HoldsTrafficAlsoWhereTheSystemsProxyCannotBeRead) {
    ASSERT_TRUE(await(settings.setKillSwitch(true)));
    ASSERT_TRUE(connect());
    // The client can no longer tell where the proxy leads, so it must not take it for harmless and
    // let go.
    system.isUnreadable = true;
    cutOff();
    EXPECT_FALSE(connect("Bergen"));
    EXPECT_TRUE(service->state().isHoldingTraffic);
    EXPECT_EQ(system.givenBack, 0);
}

TEST_F(RecoveryTest, LetsNobodyElseHaveHeldTraffic) {
    ASSERT_TRUE(await(settings.setKillSwitch(true)));
    ASSERT_TRUE(connect());
    const auto lose = [this] {
        cutOff();
        killEngine();
    };
    // A port is free if the test can bind it for itself.
    const auto canListen = [](int port) { return tryToBind("127.0.0.1", port) == 0; };
    const auto expectClosed = [&](const char* when) {
        ASSERT_TRUE(service->state().isHoldingTraffic) << when;
        ASSERT_FALSE(canListen(system.ourPort.value())) << when;
        QTcpSocket program;
        // This takes the socket out of the unconnected state, so finding it there again means that
        // the connection was refused or closed and not left hanging.
        program.connectToHost(QHostAddress::LocalHost, quint16(*system.ourPort));
        runUntil([&program] { return program.state() == QAbstractSocket::UnconnectedState; });
    };
    lose();
    clock.advance(31s);
    // A minute spans several attempts, and the ports must not come free between them or while the
    // core tries to open them.
    for (int seconds = 0; seconds < 60; ++seconds) {
        clock.advance(1s);
        expectClosed("while it tries again");
        ASSERT_FALSE(canListen(socksPort)) << "programs may use it without the system";
    }
    EXPECT_EQ(tryToBind("127.0.0.2", httpPort), 0) << "only this computer needs to be kept off";
    control(Json::object());
    clock.advance(20s);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);

    lose();
    QTcpServer other;
    // The other program takes the port after the engine has died but before the client has
    // noticed. The client must then hold on another port and lead the system's proxy there.
    ASSERT_TRUE(other.listen(QHostAddress::LocalHost, quint16(httpPort)));
    clock.advance(60s);
    EXPECT_NE(system.ourPort, httpPort) << "a program that was quicker";
    expectClosed("beside the other program");
    control(Json::object());
    // The core could start again, but its port is taken. The hold must outlast these failures
    // until the port is free.
    clock.advance(60s);
    expectClosed("while the other program has the port");
    other.close();
    clock.advance(20s);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
    EXPECT_EQ(system.ourPort, httpPort);

    lose();
    clock.advance(40s);
    // The failed connect must not drop the hold on the old port. Only a connection on the new ones
    // moves the proxy and frees the old port.
    ASSERT_TRUE(await(settings.setLocalProxyPorts(socksPort + 2, httpPort + 2)));
    EXPECT_FALSE(connect("Bergen"));
    expectClosed("although the user has chosen other ports");
    control(Json::object());
    ASSERT_TRUE(connect("Bergen"));
    EXPECT_EQ(system.ourPort, httpPort + 2);
    EXPECT_TRUE(canListen(httpPort));

    core.delays["vlk_begin"] = 10min;
    EXPECT_FALSE(connect());
    expectClosed("while a start hangs that was given up");
    core.delays.clear();
    // Lets the start that was given up run out before the next connect, which needs the core for
    // itself.
    clock.advance(10min);
    ASSERT_TRUE(connect());

    cutOff();
    EXPECT_FALSE(connect());
    // The proxy cannot be given back at first. The port has to stay occupied until it is, or any
    // program could take it and receive the traffic; the client tries again within 5 s.
    system.failures = 1;
    EXPECT_FALSE(finish(service->disconnect()));
    EXPECT_FALSE(canListen(system.ourPort.value())) << "the system's proxy still leads there";
    clock.advance(5s);
    EXPECT_EQ(system.ourPort, std::nullopt);
    EXPECT_TRUE(canListen(httpPort + 2));
}

TEST_F(RecoveryTest, LetsNobodyElseHaveThePortsOfACoreThatDiesDuringARecovery) {
    ASSERT_TRUE(await(settings.setKillSwitch(true)));
    for (const bool hasNetwork : {false, true}) {
        // The round before leaves the node dead and the computer offline.
        liveness = alive;
        isOnline = true;
        ASSERT_TRUE(connect());
        // The network changes at the moment the hold begins, so the core dies once while the
        // client waits for a network and once while it has one.
        const Subscription loss = service->observe([this, hasNetwork](const ConnectionState& state) {
            if (state.isHoldingTraffic)
                isOnline = hasNetwork;
        });
        liveness = dead;
        while (!service->state().isHoldingTraffic)
            clock.advance(100ms);
        EXPECT_TRUE(core.functions().vlk_state() == 1);
        // The silent node has started a recovery while the core still ran and had the ports. Its
        // death frees them in the middle of that, and the client has one second to take them
        // itself.
        killEngine();
        clock.advance(1s);
        ASSERT_TRUE(service->state().isHoldingTraffic);
        for (const int port : {httpPort, socksPort})
            EXPECT_NE(tryToBind("127.0.0.1", port), 0) << hasNetwork;
    }
}

// As far as the core itself can tell, all is well.
TEST_F(RecoveryTest, GetsACoreBackThatTakesNoConnections) {
    for (const TunnelMode mode : {TunnelMode::systemProxy, TunnelMode::proxyOnly}) {
        use(mode);
        ASSERT_TRUE(connect());
        // First the opposite: a healthy core must not be taken for a broken one in two minutes.
        clock.advance(2min);
        EXPECT_EQ(attempts(), 0);
        killEngine();
        // The engine is dead, but both questions about its state are answered as if it ran, so
        // only trying its port can show the loss.
        control({{"calls", {{"vlk_state", {{"result", 1}}}, {"vlk_lifecycle_state", {{"result", 2}}}}}});
        for (int seconds = 0; attempts() == 0 && seconds < 65; ++seconds)
            clock.advance(1s);
        control(Json::object());
        clock.advance(10s);
        EXPECT_EQ(attempts(), 1);
        EXPECT_TRUE(isListening(httpPort));
        EXPECT_EQ(service->state().phase(), ConnectionPhase::connected);
        lines.clear();
    }
}

// The tunnel goes with the core: what is left to block is what uses the system's proxy.
TEST_F(RecoveryTest, HoldsTrafficOfALostTun) {
    ASSERT_TRUE(await(settings.setKillSwitch(true)));
    use(TunnelMode::tun);
    const auto lose = [this] {
        ASSERT_TRUE(connect());
        ASSERT_TRUE(service->state().isTunActive);
        ASSERT_EQ(system.ourPort, std::nullopt);
        cutOff();
        killEngine();
    };
    // Gives up after 40 s, so that a condition that never comes fails the check that follows and
    // does not hang the test.
    const auto passTimeUntil = [this](const std::function<bool()>& condition) {
        for (int waits = 0; !condition() && waits < 400; ++waits)
            clock.advance(100ms);
    };
    const auto isHolding = [this] { return service->state().isHoldingTraffic; };
    // Only a part of the system's settings is written, which still has to count as a hold.
    system.isPartly = true; // the direct way is closed all the same
    lose();
    passTimeUntil(isHolding);
    for (int seconds = 0; seconds < 60; ++seconds) {
        ASSERT_TRUE(service->state().isHoldingTraffic);
        ASSERT_EQ(system.ourPort, httpPort) << "the direct way is open after " << seconds << " s";
        clock.advance(1s);
    }
    control(Json::object());
    clock.advance(20s);
    EXPECT_TRUE(service->state().isTunActive);
    EXPECT_FALSE(service->state().isHoldingTraffic);
    EXPECT_EQ(system.ourPort, std::nullopt) << "the tunnel needs no proxy";

    // The first write of the proxy fails. The state must then not claim a hold, and the next
    // attempt has to try again.
    system.failures = 1;
    lose();
    const auto isGivenUp = [this] {
        return count("fail-closed cleared: the system's proxy was not set") == 1;
    };
    passTimeUntil(isGivenUp);
    EXPECT_TRUE(isGivenUp()) << "what is open is not held";
    passTimeUntil(isHolding);
    EXPECT_TRUE(service->state().isHoldingTraffic) << "with the next attempt";
    EXPECT_EQ(system.ourPort, httpPort);
    // Now the giving back fails when the tunnel returns, which must not be shown to the user as a
    // fault; the disconnect below still clears it.
    system.failures = 1;
    control(Json::object());
    clock.advance(20s);
    EXPECT_TRUE(service->state().isTunActive);
    EXPECT_FALSE(service->state().systemProxyDegradedError)
        << "everything goes through the tunnel all the same";
    EXPECT_TRUE(finish(service->disconnect()));
    EXPECT_EQ(system.ourPort, std::nullopt);
}

TEST_F(RecoveryTest, HoldsTrafficWhileTheUserChangesTheNode) {
    ASSERT_TRUE(await(settings.setKillSwitch(true)));
    ASSERT_TRUE(connect());
    // Every third change fails, from change 1 on, and before every fourth the engine dies, from
    // change 3 on. Both meet in changes 7 and 19, and the change after a failure starts from a
    // hold.
    for (int change = 0; change < 20; ++change) {
        if (change % 4 == 3)
            killEngine(); // which nobody has noticed yet
        const bool fails = change % 3 == 1;
        control(fails ? Json{{"calls", {{"vlk_begin", {{"result", 3}}}}}} : Json::object());
        ASSERT_EQ(connect(change % 2 ? "Oslo" : "Bergen"), !fails);
        ASSERT_EQ(service->state().isHoldingTraffic, fails);
        clock.advance(1min);
        ASSERT_EQ(system.ourPort, httpPort);
        // Counts every giving back, so it also finds a gap that was closed again before the test
        // could see it.
        ASSERT_EQ(system.givenBack, 0) << "the direct way was open in change " << change;
    }
    control(Json::object());
    ASSERT_TRUE(connect());
    control({{"calls", {{"vlk_lifecycle_state", {{"results", {3, 0}}}}}}});
    ASSERT_TRUE(connect("Bergen"));
    EXPECT_EQ(system.givenBack, 0) << "while the core was ending by itself";
    control(Json::object());
    // The core listens anew on other ports.
    const int starts = calls("vlk_begin");
    // With the two swapped, each new port is one on which the old core still listens, so that has
    // to end before the new one can open, and a single start must do.
    std::swap(httpPort, socksPort);
    ASSERT_TRUE(await(settings.setLocalProxyPorts(socksPort, httpPort)));
    ASSERT_TRUE(connect());
    EXPECT_EQ(calls("vlk_begin"), starts + 1);
    EXPECT_EQ(system.ourPort, httpPort);
    EXPECT_EQ(system.givenBack, 0);
    // The two ways in which the user lets go of held traffic. The order matters: the disconnect
    // leaves the switch on for the second round, which turns it off.
    for (const auto& letGo : std::initializer_list<std::function<void()>>{
             [this] { EXPECT_TRUE(finish(service->disconnect())); },
             [this] { EXPECT_TRUE(await(settings.setKillSwitch(false))); }}) {
        control({{"calls", {{"vlk_begin", {{"result", 3}}}}}});
        EXPECT_FALSE(connect("Bergen"));
        EXPECT_EQ(system.ourPort, httpPort);
        letGo();
        clock.advance(1s);
        EXPECT_EQ(system.ourPort, std::nullopt);
        EXPECT_FALSE(service->state().isHoldingTraffic);
        control(Json::object());
        ASSERT_TRUE(connect());
    }
    ASSERT_TRUE(await(settings.setKillSwitch(true)));
    control({{"calls", {{"vlk_begin", {{"result", 3}}}}}});
    core.delays["vlk_begin"] = 2s;
    const Task<ConnectResult> connecting = service->connect(request("Bergen"));
    // Halfway through a start of 2 s that will fail. The client must go by the switch as it is at
    // the end, not as it was when the connect began.
    clock.advance(1s);
    EXPECT_TRUE(await(settings.setKillSwitch(false)));
    EXPECT_FALSE(finish(connecting).targetActivated);
    EXPECT_EQ(system.ourPort, std::nullopt) << "he has switched it off while it held his traffic";
}

// Nothing tries again by itself there but the look for other programs.
TEST_F(RecoveryTest, HoldsTrafficAfterAChangeThatFailedUntilTheUserConnects) {
    ASSERT_TRUE(await(settings.setKillSwitch(true)));
    ASSERT_TRUE(connect());
    cutOff();
    ASSERT_FALSE(connect("Bergen"));
    system.ourPort.reset(); // by another program, which still writes when the client looks
    // The first look finds the proxy gone but fails to write it. The hold has to survive that, so
    // that the look after it can put the proxy back.
    system.failures = 1;
    clock.advance(31s);
    EXPECT_TRUE(service->state().isHoldingTraffic);
    system.ourPort.reset();
    clock.advance(31s);
    EXPECT_EQ(system.ourPort, httpPort);

    control(Json::object());
    // Nearly as long as the time between two looks, so that one of them can fall into the start.
    core.delays["vlk_begin"] = 29s;
    EXPECT_TRUE(connect("Bergen")) << "a look must leave the ports to a core that is just starting";
    EXPECT_FALSE(service->state().isHoldingTraffic);
}

TEST_F(RecoveryTest, HoldsTrafficWhenTheClientItselfEndsATun) {
    ASSERT_TRUE(await(settings.setKillSwitch(true)));
    use(TunnelMode::tun);
    ASSERT_TRUE(connect());
    // That is 4 GiB; the LL keeps the shift from overflowing an int. The client ends the tunnel
    // for it within a minute and tries nothing again, but still holds traffic.
    memory = 4LL << 30;
    clock.advance(1min);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
    EXPECT_TRUE(service->state().isHoldingTraffic);
    EXPECT_EQ(system.ourPort, httpPort);

    memory = 1 << 20;
    ASSERT_TRUE(connect());
    const Completer<> answer;
    // The system does not answer while the client changes from the tunnel to the proxy. As the
    // proxy is not set, the old tunnel has to stay up.
    system.obstacle = answer.task();
    use(TunnelMode::systemProxy);
    EXPECT_FALSE(connect("Bergen"));
    EXPECT_TRUE(service->state().isRunning) << "without it, traffic would go out directly";
    EXPECT_FALSE(service->state().isHoldingTraffic);
    // Answers the call that still waits before the obstacle is taken away.
    answer.complete();
    system.obstacle.reset();
    use(TunnelMode::tun);
    // An error of a kind that the connect does not foresee. The tunnel ends, and a hold must take
    // its place all the same.
    capabilityFailure = std::make_exception_ptr(StateError(QStringLiteral("nobody expects this")));
    EXPECT_FALSE(connect("Bergen"));
    capabilityFailure = nullptr;
    EXPECT_FALSE(service->state().isRunning);
    EXPECT_TRUE(service->state().isHoldingTraffic);
    EXPECT_TRUE(finish(service->disconnect()));
    EXPECT_EQ(system.ourPort, std::nullopt);
}

TEST_F(RecoveryTest, HoldsNoTrafficForAServiceThatHasStoppedItsClients) {
    ASSERT_TRUE(await(settings.setKillSwitch(true)));
    ASSERT_TRUE(connect());
    // Not the user's setting from above but another switch. While it is on, the lost connection
    // ends and the proxy is given back, although the setting alone would hold traffic.
    killSwitch.isOn = true;
    killEngine();
    clock.advance(1min);
    EXPECT_FALSE(service->state().isHoldingTraffic);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
    EXPECT_EQ(system.ourPort, std::nullopt);
}

TEST_F(RecoveryTest, EndsWhenTheUserConnectsHimself) {
    ASSERT_TRUE(connect());
    killEngine();
    clock.advance(31s);
    EXPECT_EQ(attempts(), 1);
    ASSERT_TRUE(connect("Bergen"));
    // Time for two more looks: the old recovery must neither try again nor bring back the former
    // node.
    clock.advance(60s);
    EXPECT_EQ(attempts(), 1);
    EXPECT_EQ(service->state().activeNode->name(), QStringLiteral("Bergen"));
}

TEST_F(RecoveryTest, EndsWithoutAWordWhenTheUserDisconnectsDuringItsCleanUp) {
    ASSERT_TRUE(connect());
    // The stop takes 40 s, so the disconnect, 5 s after the second attempt is seen, falls into its
    // clean-up.
    core.delays["vlk_end"] = 40s;
    core.functions().vlk_end();
    const auto isWaiting = [this] { return hasLine("recovery attempt 2/3"); };
    for (int seconds = 0; !isWaiting() && seconds < 90; ++seconds)
        clock.advance(1s);
    clock.advance(5s);
    service->disconnect().detach();
    lines.clear();
    clock.advance(1min);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
    // The user's own disconnect must not leave behind the error of a reconnect that was refused.
    EXPECT_NE(lastError(), QStringLiteral("transactional_egress_automatic_reconnect_blocked"));
}

TEST_F(RecoveryTest, GivesBackWhatAFormerRunLeft) {
    // Set without any connect, as if an earlier run had ended before it could clean up. The first
    // try to restore fails and is reported; a second follows by itself within 2 s.
    system.ourPort = httpPort;
    system.failures = 1;
    EXPECT_THROW(await(service->recoverDesktopNetwork()), StateError);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnecting);
    EXPECT_TRUE(
        lastError().startsWith(QStringLiteral("Previous Windows proxy settings could not be restored.")));
    clock.advance(2s);
    EXPECT_EQ(system.ourPort, std::nullopt);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
}

TEST_F(RecoveryTest, TakesThePendingReconnectOnce) {
    const auto now =
        std::chrono::duration_cast<std::chrono::milliseconds>(clock.now().time_since_epoch()).count();
    const auto take = [this](const QString& record, bool isWelcome = true) {
        // Written anew each time, because taking a record removes it.
        EXPECT_TRUE(await(preferences.write(pendingTunReconnectKey(), Json(record))));
        return await(service->takePendingTunReconnect([isWelcome] { return isWelcome; }));
    };
    const auto record = [](const Json& created, const char* airport = " ") {
        return jsonText({{"createdAt", created}, {"airportId", airport}, {"name", "Oslo"}});
    };
    // A record is good for five minutes, 300,000 ms: one of 299,999 ms is taken, one of 300,001 ms
    // is not. A blank airport does not stand in the way, and the time may also be a string.
    EXPECT_EQ(take(record(now - 299'999)).value().at("name"), "Oslo");
    EXPECT_FALSE(await(service->takePendingTunReconnect([] { return true; })));
    EXPECT_TRUE(take(record(std::to_string(now))));
    // Too old, for another airport or unreadable: these are refused and removed as well, so that
    // they do not come up again.
    for (const QString& useless :
         {record(now - 300'001), record(now, "AIRPORT_OTHER"), QStringLiteral("{")}) {
        EXPECT_FALSE(take(useless));
        EXPECT_FALSE(preferences.contains(pendingTunReconnectKey()));
    }
    // A caller who does not want the reconnect now leaves the record for later.
    EXPECT_FALSE(take(record(now), false));
    EXPECT_TRUE(preferences.contains(pendingTunReconnectKey()));
}

TEST_F(RecoveryTest, ReloadsRulesOnceForAllRequests) {
    EXPECT_TRUE(await(service->requestRoutingUpdate())) << "nothing runs";
    ASSERT_TRUE(connect());
    const int reloads = calls("vlk_reload_routing");
    core.delays["vlk_reload_routing"] = 1s;
    const Task<bool> first = service->requestRoutingUpdate();
    clock.advance(500ms);
    const Task<bool> second = service->requestRoutingUpdate();
    const Task<bool> third = service->requestRoutingUpdate();
    EXPECT_TRUE(finish(first) && finish(second) && finish(third));
    // The second and third request come while the first reload runs, which may have begun with
    // older rules. They share one more reload, so three requests make two.
    EXPECT_EQ(calls("vlk_reload_routing"), reloads + 2);

    control({{"calls", {{"vlk_reload_routing", {{"result", 1}, {"error", "bad rule"}}}}}});
    EXPECT_FALSE(finish(service->requestRoutingUpdate()));
    EXPECT_TRUE(hasLine("Routing candidate rejected; live table preserved: bad rule"));
    control(Json::object());
    const Task<bool> late = service->requestRoutingUpdate();
    // The account changes while the update is under way, so its result no longer belongs to
    // anybody and must be refused.
    session.advance();
    EXPECT_FALSE(finish(late));
    EXPECT_TRUE(hasLine("account/airport"));
}

TEST_F(RecoveryTest, NobodyWaitsForRulesToDisconnect) {
    ASSERT_TRUE(connect());
    const Completer<> fetched;
    rules.obstacle = fetched.task();
    const Task<bool> update = service->requestRoutingUpdate();
    clock.advance(1s);
    const auto begin = clock.steady();
    EXPECT_TRUE(finish(service->disconnect()));
    // Measured on the test's clock while the rules are still being fetched; a disconnect that
    // waited for them would not end before they came.
    EXPECT_LT(clock.steady() - begin, 1s);
    fetched.complete();
    EXPECT_TRUE(finish(update));
}

TEST_F(RecoveryTest, KeepsTheLanAccount) {
    LanProxyCreds& account = service->lanProxyCreds();
    EXPECT_FALSE(await(account.read()));
    const QString password = await(account.readOrDefault()).password;
    // The letters and digits of Base32: 26 of them at 5 bits each make 130 bits.
    EXPECT_TRUE(QRegularExpression(QStringLiteral("^[A-Z2-7]{26}$")).match(password).hasMatch());
    EXPECT_NE(account.defaults().password, password);
    // This character takes 3 bytes in UTF-8, so 86 of them make 258. The limit of 255 is in bytes;
    // 85 would just fit.
    const QString wide(86, QChar(0x4E00));
    for (const auto& [user, pass, error] :
         {std::tuple{QStringLiteral(" "), QStringLiteral("p"), "LAN proxy user cannot be empty"},
          {QStringLiteral("u"), QStringLiteral("\t"), "LAN proxy pass cannot be empty"},
          {wide, QStringLiteral("p"), "LAN proxy user exceeds 255 UTF-8 bytes"}}) {
        try {
            await(account.save(user, pass));
            ADD_FAILURE() << error;
        } catch (const ArgumentError& failure) {
            EXPECT_EQ(failure.message(), QString::fromUtf8(error));
        }
    }
    // The blanks around the user are cut off, and the password must not get into the log.
    await(account.save(QStringLiteral(" anna "), QStringLiteral("secret")));
    EXPECT_EQ(await(account.read()).value().user, QStringLiteral("anna"));
    EXPECT_FALSE(hasLine("secret"));
}

TEST(ConnectionEpoch, IsNobodysDuringATeardown) {
    ConnectionEpoch epochs;
    const std::uint64_t epoch = epochs.current();
    EXPECT_TRUE(epochs.isCurrent(epoch));
    epochs.beginTeardown();
    // During a teardown not even the newest epoch counts, so work begun in it cannot pass for
    // current. An epoch from before stays invalid afterwards.
    EXPECT_FALSE(epochs.isCurrent(epochs.current()));
    epochs.endTeardown();
    EXPECT_TRUE(epochs.isCurrent(epochs.current()));
    EXPECT_FALSE(epochs.isCurrent(epoch));
    EXPECT_THROW(epochs.endTeardown(), StateError);
}

TEST(EntryQualityReport, SumsUpWhatEachEntryDid) {
    // Entry a comes twice and is summed: 7 successes and 1 failure lose 1 of 8, or 125000 ppm, and
    // 50 and 100 ms average to 75 without weights. For b, the text 2 counts as a number and 3.9 as
    // 3, so 3 of 5 are lost; a latency of 0 gives no time. An arm without counts or without an id
    // is left out.
    const Json arms = {{{"relay_id", "a"}, {"successes", 3}, {"failures", 1}, {"avg_latency_ms", 50}},
                       {{"relay_id", " b "},
                        {"successes", "2"},
                        {"failures", 3.9},
                        {"avg_latency_ms", 0},
                        {"selected", true}},
                       {{"relay_id", "a"}, {"successes", 4}, {"avg_latency_ms", "100"}},
                       {{"relay_id", "c"}},
                       {{"successes", 5}}};
    const Json expected = {
        {{"relay_id", "a"}, {"success", true}, {"rtt_ms", 75}, {"loss_ppm", 125000}, {"selected", false}},
        {{"relay_id", "b"}, {"success", false}, {"loss_ppm", 600000}, {"selected", true}}};
    EXPECT_EQ(EntryQualityReport::samplesOf({{"runtime", {{"arms", arms}}}}), expected);
    EXPECT_EQ(EntryQualityReport::samplesOf(Json::object()), Json::array());
}

TEST(OutboundFamily, KnowsWhetherAProxyCarriesUdp) {
    struct Case {
        const char* family;
        bool hasProxy;
        bool hasUdpProxy;
    };
    // The kind is compared without regard to case and blanks. Where there is a list by tag, it
    // decides over the totals: a proxy without the UDP mark has none despite a total of 3, and an
    // empty list means no proxy at all.
    for (const Case& c :
         {Case{R"({"by_tag":[{"tag":"p0","kind":"Proxy ","supports_udp":true},{"kind":"direct"}]})", true,
               true},
          Case{R"({"by_tag":[{"kind":"proxy"}],"udp":3})", true, false},
          Case{R"({"tcp":3,"udp":0})", true, false}, Case{R"({"tcp":3,"by_tag":[]})", false, false},
          Case{"null", false, false}}) {
        const OutboundFamilySummary summary =
            readOutboundFamily(Json{{"outbound_family", *parseJson(QByteArrayView(c.family))}});
        EXPECT_EQ(summary.hasProxy(), c.hasProxy) << c.family;
        EXPECT_EQ(summary.hasUdpProxy(), c.hasUdpProxy) << c.family;
    }
    // Null counts as no summary, but a value of the wrong type is an error.
    EXPECT_THROW(readOutboundFamily(Json{{"outbound_family", 5}}), FormatError);
}

} // namespace
} // namespace vossik
