// Somebody buys a plan, pays it in his browser, and is online with it.
#include "tests/journeys/client_life.h"

namespace vossik {

struct Purchase : ClientLife {};

TEST_F(Purchase, ThePlanThatWasPaidIsInForceAtOnce) {
    start();
    signIn();
    person->click("sidebar_nav_subscription");
    person->waitFor("plan_store_card_2");
    EXPECT_TRUE(person->read("subscription_current_card").contains(QStringLiteral("Standard")));
    person->takePicture(QStringLiteral("shop 1 plans"));

    person->click("plan_store_card_2");
    person->waitForText(QStringLiteral("¥30.50"));
    person->takePicture(QStringLiteral("shop 2 checkout"));
    person->click("checkout_submit");
    person->waitFor("payment_methods_list");
    person->takePicture(QStringLiteral("shop 3 methods"));
    person->click("payment_method_2");
    person->waitFor("payment_verify");
    EXPECT_TRUE(client->fakes.urlLauncher.opened.last().path().startsWith(u"/gateway/"));
    person->takePicture(QStringLiteral("shop 4 browser"));
    service.control({{"event", "pay_order"}});
    person->click("payment_verify");
    person->click("payment_done");

    person->waitFor("home_connect_button");
    connect();
    person->click("sidebar_nav_subscription");
    person->waitForText(QStringLiteral("1.0TB"));
    EXPECT_TRUE(person->read("subscription_current_card").contains(QStringLiteral("Premium")));
    person->click("subscription_view_orders");
    person->waitForText(QStringLiteral("Premium · Monthly"));
    person->takePicture(QStringLiteral("shop 5 orders"));
    EXPECT_EQ(service.control({{"report", true}}).at("state").at("shop").at("payments").size(), 1);
}

} // namespace vossik
