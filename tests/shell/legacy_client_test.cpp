// A whole client at a service that does not speak the new contract yet.
#include "tests/shell/whole_client.h"

#include <QBuffer>
#include <QImage>

namespace vossik {

using testing::Contains;
using testing::ElementsAre;

struct LegacyClientTest : WholeClientTest {
    LegacyClientTest()
        : WholeClientTest({.isLegacy = true}) {}

    ClientServices& enter() {
        signIn();
        return client->services;
    }
    // Lets the time pass that the task waits for.
    template <class T>
    T finish(Task<T> task) {
        passTimeUntil([&task] { return task.isFinished(); });
        return std::move(task).result();
    }
    int calls(const char* action) { return report().at("calls").value(action, 0); }
    nlohmann::json report() { return service.control({{"report", true}}); }
};

TEST_F(LegacyClientTest, StaysSignedInUntilTheUserLeaves) {
    const QString account = enter().account.session.accountId();
    // As the first releases have left it, with a value that takes a while to open.
    StorageServices& storage = client->services.storage;
    const Json token = *await(client->services.road.identity.readSessionToken());
    for (const char* name : {"api_token", "api_auth_data", "panel_cookie", "v2_session_token"})
        await(storage.preferences.write(QString::fromLatin1(name), token));
    await(storage.secureStorage.remove(storedNames::authV2SessionToken));
    await(storage.preferences.remove(QStringLiteral("secure_encrypted_migration_v8")));
    await(storage.preferences.write(QStringLiteral("secure_device_name"), "ENCv2:AAAA"));
    makeClient().start();
    const AuthGate& gate = client->startup->gate();
    passTimeUntil([&gate] { return gate.state().screen != AuthGate::Screen::checking; });
    EXPECT_EQ(gate.state().screen, AuthGate::Screen::shell);
    EXPECT_EQ(client->services.account.session.accountId(), account);

    EXPECT_TRUE(finish(client->startup->gate().logout()));
    EXPECT_FALSE(await(client->services.road.identity.readSessionToken()));
    const nlohmann::json sessions = report().at("state").at("sessions");
    for (const auto& [token, session] : sessions.items())
        EXPECT_NE(session.at("state"), "open");
}

TEST_F(LegacyClientTest, StartsAfterAnUpdateAlthoughTheServiceIsAway) {
    ClientServices& former = enter();
    service.control({{"event", "change_gateways"}, {"gateways", {"https://other.example"}}});
    finish(former.road.legacy->middlewares.refreshAddresses());
    await(former.storage.preferences.write(QStringLiteral("post_update_cleanup_last_seen_build_v1"),
                                           QStringLiteral("1.0.0+1")));
    service.control({{"fault", "status"}, {"status", 503}, {"times", -1}});
    makeClient().start();
    const AuthGate& gate = client->startup->gate();
    passTimeUntil([&gate] { return gate.state().screen != AuthGate::Screen::checking; });
    EXPECT_EQ(gate.state().screen, AuthGate::Screen::shell);
    EXPECT_THAT(client->services.road.legacy->addresses(), Contains(QStringLiteral("https://other.example")));
}

TEST_F(LegacyClientTest, TellsTheServiceOfWhatWentWrong) {
    ClientServices& services = enter();
    StartupReports reports(services);
    finish(reports.reportStartupIssue(QStringLiteral("startup_timeout"), QStringLiteral("too slow")));
    client->finishRequests();
    EXPECT_EQ(calls("device.crash_report"), 1);
    finish(services.reports.events.reportOperationalError({.context = QStringLiteral("test"),
                                                           .type = QStringLiteral("Error"),
                                                           .message = QStringLiteral("broken"),
                                                           .traceId = {},
                                                           .details = {}}));
    client->finishRequests();
    EXPECT_GE(calls("device.event"), 1);
    EXPECT_TRUE(await(services.reports.errorOutbox.pendingEvents(10)).empty());
}

TEST_F(LegacyClientTest, ShowsTheServicesLogForAsLongAsTheServiceAllows) {
    DebugAccess& access = enter().reports.debugAccess;
    finish(access.enableDebugMode(*finish(access.verifyDebugCode(QStringLiteral("123456")))));
    EXPECT_EQ(finish(access.readServiceLog()).lines, QStringLiteral("enable"));
    service.control({{"event", "revoke_debug_token"}});
    EXPECT_TRUE(finish(access.readServiceLog()).refusal);
    EXPECT_FALSE(client->services.storage.debugLog.isEnabled().value());
}

TEST_F(LegacyClientTest, SendsPicturesToTheSupportAndGetsThemBack) {
    SupportChat& chat = enter().support.chat;
    QByteArray picture;
    QBuffer buffer(&picture);
    QImage(20, 20, QImage::Format_RGB32).save(&buffer, "PNG");
    finish(chat.open());
    EXPECT_EQ(finish(chat.sendPicture(picture)), nullptr);
    ASSERT_FALSE(chat.messages().isEmpty());
    EXPECT_EQ(finish(chat.picture(chat.messages().first())), picture);
    chat.close();
}

TEST_F(LegacyClientTest, KeepsTheWayToAllGatewaysOpenBesideTheTunnel) {
    ClientServices& services = enter();
    QStringList changes;
    const Subscription change =
        services.tunnel.serviceHosts.observe([&changes](const QString& source) { changes += source; });
    service.control({{"event", "change_gateways"}, {"gateways", {"https://other.example"}}});
    finish(services.road.legacy->middlewares.refreshAddresses());
    EXPECT_THAT(changes, Contains(QStringLiteral("MiddlewareManager")));
    const std::vector<ServiceHosts::Manager> managers = services.tunnel.serviceHosts.managers();
    const QString origin = QString::fromStdString(service.origin());
    EXPECT_THAT(managers[0].urls, ElementsAre(origin, QStringLiteral("https://other.example")));
    EXPECT_EQ(managers[0].current, origin);
    EXPECT_THAT(managers[1].urls, ElementsAre(origin));
}

TEST_F(LegacyClientTest, TakesTheRulesFromWhereTheServiceSays) {
    ClientServices& services = enter();
    const std::optional<RoutingRulesPack> rules = finish(services.rules.routing.refresh(true));
    ASSERT_TRUE(rules);
    EXPECT_THAT(rules->proxyDomains, Contains("domain:google.com"));
    service.control({{"event", "subscribe_to_rules"},
                     {"url", "https://rules.example/ads.list"},
                     {"name", "Ads"},
                     {"default_action", "block"}});
    finish(services.rules.subscriptions.refresh());
    const auto enabled = finish(services.rules.subscriptions.enabledRules());
    ASSERT_EQ(enabled.size(), 1);
    EXPECT_FALSE(enabled[0].pack.blockDomains.isEmpty());
}

TEST_F(LegacyClientTest, OrdersAPlanOnceAlthoughTheAnswerGotLost) {
    PlanPurchases& purchases = enter().commerce.purchases;
    service.control({{"fault", "lost"}, {"for", "plan.order"}});
    const PlanChoice choice{.planId = 1, .period = QStringLiteral("month_price"), .price = 15};
    EXPECT_EQ(finish(purchases.buy(choice)).stage, PlanPurchase::Stage::unknown);
    EXPECT_EQ(finish(purchases.restore(1)).stage, PlanPurchase::Stage::ordered);
    EXPECT_EQ(report().at("state").at("shop").at("orders").size(), 1);

    // The request itself got lost.
    service.control({{"fault", "status"}, {"for", "plan.order"}, {"status", 502}});
    const PlanChoice other{.planId = 2, .period = QStringLiteral("month_price"), .price = 15};
    EXPECT_EQ(finish(purchases.buy(other)).stage, PlanPurchase::Stage::unknown);
    EXPECT_EQ(finish(purchases.restore(2)).stage, PlanPurchase::Stage::none);
    EXPECT_EQ(calls("plan.order"), 2);
    EXPECT_EQ(finish(purchases.buy(other)).stage, PlanPurchase::Stage::ordered);
    EXPECT_EQ(report().at("state").at("shop").at("orders").size(), 2);
}

} // namespace vossik
