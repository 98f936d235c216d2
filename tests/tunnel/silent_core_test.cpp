// A call into the core that never returns: the user gets his network back, and is told what is left.
#include "tests/tunnel/tunnel_bench.h"
#include "tunnel/connection_cleanup.h"

namespace vossik {
namespace {

using namespace std::chrono_literals;

// Tests in which one call into the core hangs. The destructor ends the core through `functions()`,
// a direct call that passes by the delays of `SlowCore`, and does so before the destructor of the
// bench disconnects.
class SilentCoreTest : public TunnelBench {
protected:
    ~SilentCoreTest() override { core.functions().vlk_end(); }
    // 24 hours outlast every wait here: `finish` gives up moving the clock after 500 s. Only calls
    // that begin afterwards are held, and those under way keep the delay they started with.
    void silence(const char* function) { core.delays[function] = 24h; }
    void connectWell() { ASSERT_TRUE(connect()) << lastError().toStdString(); }
    // The order matters: the first connection comes up with a core that answers, and only then
    // does its end hang. The change to Bergen is detached because it is to be found in the middle,
    // after `time` has passed.
    void changeNodeFor(std::chrono::seconds time) {
        await(settings.setKillSwitch(true));
        connectWell();
        silence("vlk_end");
        service->connect(request("Bergen")).detach();
        clock.advance(time);
    }
};

// Each entry names the function that hangs and the steps that bring the service to call it.
TEST_F(SilentCoreTest, ADisconnectGivesTheNetworkBackAllTheSame) {
    const std::pair<const char*, std::function<void()>> calls[] = {
        {"vlk_reload_routing",
         [this] {
             connectWell();
             service->requestRoutingUpdate().detach();
         }},
        {"vlk_update_bypass_ips",
         [this] {
             use(TunnelMode::tun);
             connectWell();
             hosts.addresses[QStringLiteral("api.example")] = {QStringLiteral("203.0.113.2")};
             hosts.changes.emit(QStringLiteral("ApiDomainManager"));
             clock.advance(31s);
         }},
        // For good: the core cannot be stopped before it has started.
        {"vlk_begin",
         [this] {
             service->connect(request()).detach();
             clock.advance(15s); // in which it waits for the others
         }},
    };
    for (const auto& [function, reach] : calls) {
        SCOPED_TRACE(function);
        // Silenced before `reach`, since the delay is looked up when the call begins.
        silence(function);
        reach();
        clock.advance(1s);
        const auto begin = clock.steady();
        finish(service->disconnect());
        // Measured in virtual time from the disconnect alone; what `reach` took does not count.
        EXPECT_LE(clock.steady() - begin, 11s);
        EXPECT_EQ(system.ourPort, std::nullopt);
        clock.advance(1min);
        // The flag and the message have to agree, whether or not this case ends up stuck.
        EXPECT_EQ(service->state().isCleanupStuck, lastError() == coreSilentText());
        // Later calls answer at once, but one that already sleeps is not woken. So the hanging
        // `vlk_begin` still keeps the clean-up from being confirmed below.
        core.delays.clear();
        // The view compares the text; two `const char*` would be compared by address.
        EXPECT_EQ(finish(service->awaitCleanupConfirmed(30s)), QByteArrayView(function) != "vlk_begin");
        // The second case has switched to TUN, and the third is to start from the default again.
        use(TunnelMode::systemProxy);
    }
}

TEST_F(SilentCoreTest, AStartThatEndsAfterADisconnectLeavesNothing) {
    // The disconnect comes at 1 s, so the start ends some 9 s after it, well within the minute
    // that follows.
    core.delays["vlk_begin"] = 10s;
    service->connect(request()).detach();
    clock.advance(1s);
    service->disconnect().detach();
    clock.advance(1min);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnected);
    EXPECT_EQ(system.ourPort, std::nullopt);
}

TEST_F(SilentCoreTest, SaysThatItCannotBeStopped) {
    connectWell();
    silence("vlk_end");
    EXPECT_FALSE(finish(service->disconnect()));
    EXPECT_EQ(system.ourPort, std::nullopt);
    EXPECT_FALSE(finish(service->awaitCleanupConfirmed(30s)));
    EXPECT_TRUE(service->state().isCleanupStuck);
    EXPECT_EQ(lastError(), coreSilentText());
}

TEST_F(SilentCoreTest, WhoLetsGoOfHeldTrafficDoesNotWaitForIt) {
    changeNodeFor(1min);
    EXPECT_TRUE(service->state().isHoldingTraffic);
    // With the kill switch on, the port is still ours after a minute, so the message must wait
    // until the disconnect has let go of it.
    EXPECT_NE(lastError(), coreSilentText()) << "the settings are not his own yet";
    EXPECT_FALSE(finish(service->disconnect()));
    EXPECT_EQ(system.ourPort, std::nullopt);
    EXPECT_EQ(lastError(), coreSilentText());
}

TEST_F(SilentCoreTest, TheNetworkComesBackBesideItHoweverLateTheSystemsProxyIsFree) {
    connectWell();
    silence("vlk_end");
    // Each call to the played proxy uses up one failure: the first two attempts throw, and the
    // third gives the proxy back, which has to happen within 11 s.
    system.failures = 2;
    service->disconnect().detach();
    clock.advance(11s);
    EXPECT_EQ(system.ourPort, std::nullopt);
    clock.advance(1min);
    EXPECT_EQ(lastError(), coreSilentText());
}

TEST_F(SilentCoreTest, NorIsTrafficHeldThatWasFreeWhenTheCleanUpBegan) {
    connectWell();
    // Ending the core directly looks to the service like an unexpected stop. Silencing `vlk_end`
    // only afterwards lets this call through and catches the one that the recovery makes.
    core.functions().vlk_end();
    silence("vlk_end");
    clock.advance(10s);
    ASSERT_EQ(system.ourPort, std::nullopt) << "the recovery cleans up";
    // Switched on after the proxy was given back, so the holding at 30 s is a new one that the
    // disconnect must undo as well.
    await(settings.setKillSwitch(true));
    clock.advance(20s);
    ASSERT_TRUE(system.ourPort) << "and holds traffic now";
    finish(service->disconnect());
    EXPECT_EQ(system.ourPort, std::nullopt);
}

TEST_F(SilentCoreTest, DoesNotSayThatTheSettingsAreBackWhenTheyAreHeldLater) {
    connectWell();
    core.functions().vlk_end();
    silence("vlk_end");
    // Steps by single seconds, to switch the kill switch on right after the message has appeared.
    while (lastError() != coreSilentText())
        clock.advance(1s);
    await(settings.setKillSwitch(true));
    clock.advance(1s);
    EXPECT_TRUE(system.ourPort);
    EXPECT_NE(lastError(), coreSilentText());
}

TEST_F(SilentCoreTest, NorStaysTheSystemsProxyOursThatIsSetBesideTheDisconnect) {
    // `enable` counts itself and then waits here, so the disconnect at 1 s overtakes it. The port
    // that it sets later has to be taken back.
    system.obstacle = clock.sleep(10s);
    silence("vlk_end");
    service->connect(request()).detach();
    clock.advance(1s);
    service->disconnect().detach();
    clock.advance(1min);
    EXPECT_EQ(system.applied, 1);
    EXPECT_EQ(system.ourPort, std::nullopt);
}

TEST_F(SilentCoreTest, ARecoveryGivesUpOnItAsOnAnyOther) {
    connectWell();
    core.functions().vlk_end();
    silence("vlk_end");
    clock.advance(3min);
    EXPECT_EQ(service->state().phase(), ConnectionPhase::disconnecting);
    EXPECT_TRUE(service->state().isCleanupStuck);
    EXPECT_EQ(lastError(), coreSilentText());
    EXPECT_EQ(system.ourPort, std::nullopt);
}

TEST_F(SilentCoreTest, TellsAlsoWhoDisconnectsDuringAChange) {
    // After 2 s the change is still under way, unlike after the minute in the test of held
    // traffic.
    changeNodeFor(2s);
    EXPECT_FALSE(finish(service->disconnect()));
    EXPECT_EQ(system.ourPort, std::nullopt);
    clock.advance(1min);
    EXPECT_EQ(lastError(), coreSilentText());
}

TEST_F(SilentCoreTest, AConnectGivesUpOnItsSetupAndTheNextOneWaitsForIt) {
    // Longer than the connect waits, but short enough to end while the next connect is waiting.
    core.delays["vlk_setup"] = 50s;
    const auto begin = clock.steady();
    EXPECT_FALSE(connect());
    EXPECT_LT(clock.steady() - begin, 31s);
    EXPECT_EQ(lastError(), QStringLiteral("Rust runtime initialization failed"));
    connectWell();
    // One line for both connects: the second joined the setup that was running and began no other.
    EXPECT_EQ(count("init(datDir="), 1);
}

TEST_F(SilentCoreTest, AChangeThatWasGivenUpReachesNoOtherConnection) {
    for (const char* form : {"whole", "section"}) { // the other one is refused
        control({{"only_form", {{"vlk_reload_routing", form}}}});
        connectWell();
        // At the disconnect 16 of the 25 s are over, so the call would go through about 9 s later,
        // when its own connection is gone.
        core.delays["vlk_reload_routing"] = 25s;
        service->requestRoutingUpdate().detach();
        clock.advance(16s);
        finish(service->disconnect());
        connectWell();
        // Counted after the new connection stands, so that reloads of its own do not disturb the
        // comparison.
        const int reloads = calls("vlk_reload_routing");
        clock.advance(30s);
        EXPECT_EQ(calls("vlk_reload_routing"), reloads) << form;
        core.delays.clear();
        finish(service->disconnect());
    }
}

} // namespace
} // namespace vossik
