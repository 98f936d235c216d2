/*
 * Runs a whole client against a service that can be told to stop its clients, either all those of
 * an airport or those of one node. An order goes to the service by control, hearTheService makes
 * the client fetch it, and the tests then wait for the tunnel to end and the card to appear. A
 * stop has to refuse new connections as well, also after a restart. As makeClient puts another
 * client in place of the former, the helpers look up services and window on each call; a reference
 * held across a restart would be stale.
 */
#include "tests/shell/whole_client.h"
#include "ui/home/status_banners.h"

namespace vossik {

struct PoliciesTest : WholeClientTest {
    ClientServices& services() { return client->services; }
    QWidget& window() { return *client->view.root().window(); }
    // Toggles, so it connects or disconnects according to the state before, and returns what is
    // shown once the attempt has ended, whether it succeeded or not.
    ShownConnection press() {
        const Task<> pressed = services().connection.controller.toggleConnection();
        passTimeUntil([&pressed] { return pressed.isFinished(); });
        return services().connection.controller.shown();
    }
    ShownConnection connectTo(const ServerNode& node) {
        const Task<> connecting = services().connection.controller.connectNode(node);
        passTimeUntil([&connecting] { return connecting.isFinished(); });
        return services().connection.controller.shown();
    }
    // On the card that covers the window; none when it does not.
    QPushButton* understood() {
        const auto* card = window().findChild<ServicePausedCard*>();
        return card && !card->isHidden()
                   ? card->findChild<QPushButton*>(QStringLiteral("kill_switch_banner_acknowledge"))
                   : nullptr;
    }
    // Gives up waiting just before it is done.
    Task<bool> disconnectSlowly() {
        co_await services().tunnel.coreService.disconnect();
        // The core is down by now, yet the answer says it is not, as from a wait that ran out a
        // moment too early.
        co_return false;
    }
    // Waits for the fetch only. The tunnel may end later, so tests wait for that separately.
    void hearTheService() {
        const Task<> fetching = services().policies.fetcher.tickNow();
        passTimeUntil([&fetching] { return fetching.isFinished(); });
    }
};

TEST_F(PoliciesTest, TheServiceStopsItsClientsForAsLongAsItSays) {
    signIn();
    EXPECT_EQ(press().status, ShellConnectionState::connected);
    service.control(
        {{"event", "engage_kill_switch"}, {"scope", "airport"}, {"user_message", "Back at noon"}});
    hearTheService();
    passTimeUntil([this] { return !services().tunnel.coreService.state().isRunning; });
    const auto* card = window().findChild<ServicePausedCard*>();
    ASSERT_TRUE(card);
    EXPECT_TRUE(std::ranges::any_of(card->findChildren<QLabel*>(), [](const QLabel* label) {
        return label->text().contains(QStringLiteral("Back at noon"));
    }));
    ShownConnection refused = press();
    EXPECT_EQ(refused.status, ShellConnectionState::disconnected);
    EXPECT_TRUE(refused.text.in(nullptr).startsWith(QStringLiteral("Back at noon")));

    // The next start knows it before the service can be asked.
    await(services().storage.settings.setAutoConnect(true));
    // The fault lasts until it is cleared, so the new client can know of the stop only from what
    // the former one stored. With automatic connecting switched on, forgetting it would show as a
    // running tunnel.
    service.control(
        {{"fault", "status"}, {"for", "user.bundle_runtime_fetch"}, {"status", 503}, {"times", -1}});
    makeClient().start();
    passTimeUntil([this] { return client->startup->gate().state().screen == AuthGate::Screen::shell; });
    // Waits until the start has got past signing in, as a tunnel that is not running would prove
    // little before that.
    passTimeUntil([this] { return client->hasPrinted("startup.authenticated"); });
    EXPECT_TRUE(services().policies.runtime.isKillSwitchEngaged());
    card = window().findChild<ServicePausedCard*>();
    ASSERT_TRUE(card);
    EXPECT_EQ(card->parentWidget(), &window()) << "it covers all pages";
    EXPECT_FALSE(services().tunnel.coreService.state().isRunning);

    service.control({{"clear_faults", true}});
    keepNewsBack();
    // The stop is lifted before the button is pressed; the card then goes, and the next press
    // connects again.
    service.control({{"event", "clear_kill_switch"}});
    window().findChild<QPushButton*>(QStringLiteral("kill_switch_banner_acknowledge"))->click();
    passTimeUntil([this] { return !window().findChild<ServicePausedCard*>(); });
    EXPECT_EQ(press().status, ShellConnectionState::connected);
    EXPECT_EQ(press().status, ShellConnectionState::disconnected);

    // Released while the client was off, it does not keep the next start from connecting.
    service.control({{"event", "engage_kill_switch"}});
    hearTheService();
    service.control({{"event", "clear_kill_switch"}});
    makeClient().start();
    passTimeUntil([this] { return services().tunnel.coreService.state().isRunning; });
}

TEST_F(PoliciesTest, ANodeThatIsStoppedLeavesTheOthers) {
    signIn();
    EXPECT_EQ(press().status, ShellConnectionState::connected);
    // Copies, because the nodes are used again after the restart, when the client they came from
    // is gone.
    const QList<ServerNode> nodes = *services().nodes.list.shown().nodes;
    const ServerNode stopped = *services().nodes.list.shown().selected;
    const ServerNode other = nodes.first() == stopped ? nodes[1] : nodes.first();
    int disconnects = 0;
    // Only this client gets the slow disconnect; the one made after the restart has its own.
    services().connection.disconnect = [this, &disconnects] {
        ++disconnects;
        return disconnectSlowly();
    };
    service.control({{"event", "engage_kill_switch"},
                     {"scope", "node"},
                     {"scope_value", listedEndpointOf(stopped).toStdString()},
                     {"user_message", "In repair"}});
    hearTheService();
    passTimeUntil([this] { return !services().tunnel.coreService.state().isRunning && understood(); });
    // The disconnect has answered false although the tunnel is down. In these 20 seconds the
    // client must not take that as a reason to try again.
    clock.advance(std::chrono::seconds(20));
    EXPECT_EQ(disconnects, 1) << "another one would cancel what he wishes by now";

    // The attempt is the argument, so it has ended before the tunnel is looked at here.
    const auto expectStopped = [this](const ShownConnection& refused) {
        EXPECT_FALSE(services().tunnel.coreService.state().isRunning);
        EXPECT_TRUE(refused.text.in(nullptr).startsWith(QStringLiteral("In repair")))
            << refused.text.in(nullptr).toStdString();
    };
    // The first round goes on with the client that heard the order, whose card is already there.
    // The second starts a new one, where the card stays away until the user tries the stopped
    // node.
    for (const bool isRestart : {false, true}) {
        SCOPED_TRACE(isRestart);
        if (isRestart) {
            makeClient().start();
            passTimeUntil(
                [this] { return client->startup->gate().state().screen == AuthGate::Screen::shell; });
            passTimeUntil([this] { return services().nodes.list.shown().nodes.has_value(); });
            EXPECT_FALSE(understood());
            expectStopped(connectTo(stopped));
        }
        ASSERT_TRUE(understood());
        understood()->click();
        clock.advance(std::chrono::seconds(3));
        EXPECT_FALSE(understood());
        // Pressing the button takes away the card, not the stop: the node is still refused, and
        // the other one still connects.
        expectStopped(connectTo(stopped));
        EXPECT_EQ(connectTo(other).status, ShellConnectionState::connected);
        clock.advance(std::chrono::seconds(3));
        EXPECT_TRUE(services().tunnel.coreService.state().isRunning);
        expectStopped(connectTo(stopped)); // from a connection that could have gone over to it
    }
}

} // namespace vossik
