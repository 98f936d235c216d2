#include "tests/shell/whole_client.h"
#include "ui/home/status_banners.h"

namespace vossik {

struct PoliciesTest : WholeClientTest {
    ClientServices& services() { return client->services; }
    QWidget& window() { return *client->view.root().window(); }
    ShownConnection press() {
        const Task<> pressed = services().connection.controller.toggleConnection();
        passTimeUntil([&pressed] { return pressed.isFinished(); });
        return services().connection.controller.shown();
    }
    void hearTheService() {
        const Task<> fetching = services().policies.fetcher.tickNow();
        passTimeUntil([&fetching] { return fetching.isFinished(); });
    }
};

TEST_F(PoliciesTest, TheServiceStopsItsClientsForAsLongAsItSays) {
    signIn();
    EXPECT_EQ(press().status, ConnectionStatus::connected);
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
    EXPECT_EQ(refused.status, ConnectionStatus::disconnected);
    EXPECT_TRUE(refused.text.in(nullptr).startsWith(QStringLiteral("Back at noon")));

    // The next start knows it before the service can be asked.
    await(services().storage.settings.setAutoConnect(true));
    service.control(
        {{"fault", "status"}, {"for", "user.bundle_runtime_fetch"}, {"status", 503}, {"times", -1}});
    makeClient().start();
    passTimeUntil([this] { return client->startup->gate().state().screen == AuthGate::Screen::shell; });
    passTimeUntil([this] { return client->hasPrinted("startup.authenticated"); });
    EXPECT_TRUE(services().policies.runtime.isKillSwitchEngaged());
    EXPECT_TRUE(window().findChild<ServicePausedCard*>());
    EXPECT_FALSE(services().tunnel.coreService.state().isRunning);

    service.control({{"clear_faults", true}});
    keepNewsBack();
    service.control({{"event", "clear_kill_switch"}});
    window().findChild<QPushButton*>(QStringLiteral("kill_switch_banner_acknowledge"))->click();
    passTimeUntil([this] { return !window().findChild<ServicePausedCard*>(); });
    EXPECT_EQ(press().status, ConnectionStatus::connected);
    EXPECT_EQ(press().status, ConnectionStatus::disconnected);

    // Released while the client was off, it does not keep the next start from connecting.
    service.control({{"event", "engage_kill_switch"}});
    hearTheService();
    service.control({{"event", "clear_kill_switch"}});
    makeClient().start();
    passTimeUntil([this] { return services().tunnel.coreService.state().isRunning; });
}

} // namespace vossik
