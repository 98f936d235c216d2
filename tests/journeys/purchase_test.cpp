// Somebody whose plan has expired buys another, pays it in his browser, and is online with it.
#include "tests/journeys/client_life.h"

namespace vossik {

struct Purchase : ClientLife {
    // The browser of somebody who trusts the page.
    QByteArray answerOf(const QUrl& page, const QByteArray& method) const {
        // Declared before the reply, so that it is destroyed after it: the reply belongs to its
        // manager and must be gone first.
        QNetworkAccessManager network;
        const std::unique_ptr<QNetworkReply> reply(network.sendCustomRequest(QNetworkRequest(page), method));
        // The page may have a certificate that this computer does not trust.
        reply->ignoreSslErrors();
        // The request only moves on while events are handled, so this must not simply block.
        runUntil([&reply] { return reply->isFinished(); });
        return reply->readAll();
    }
};

TEST_F(Purchase, ThePlanThatWasPaidIsInForceAtOnce) {
    // Changed before the client starts, so that it meets the expired plan from its first request
    // on.
    service.control({{"event", "change_account"},
                     {"email", email},
                     {"set", {{"access", "expired"}, {"expired_at", 1}, {"subscription_expired", true}}}});
    start();
    enterAccount();
    person->waitForText(QStringLiteral("expired"));
    // With the expired plan the connection has to be refused, and this refusal is what must be
    // gone after the payment.
    person->click("home_connect_button");
    person->waitForText(QStringLiteral("Connection failed"));
    person->takePicture(QStringLiteral("shop 0 expired"));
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
    person->takePicture(QStringLiteral("shop 4 browser"));
    // last() needs a list that is not empty, hence the wait for payment_verify before it.
    const QUrl page = client->fakes.urlLauncher.opened.last();
    EXPECT_TRUE(answerOf(page, "GET").contains("Pay ¥30.50"));
    // GET shows the page with its price, POST pays. Until then the client has nothing to find when
    // it verifies.
    EXPECT_TRUE(answerOf(page, "POST").contains("settled"));
    person->click("payment_verify");
    person->click("payment_done");

    person->waitForText(QStringLiteral("Disconnected")); // which takes the place of the refusal
    // Saved before connect(), so that the new connection can take up the ports of this test.
    await(client->services.storage.settings.setLocalProxyPorts(ports.socks, ports.http));
    connect();
    person->click("sidebar_nav_subscription");
    person->waitForText(QStringLiteral("1.0TB"));
    EXPECT_TRUE(person->read("subscription_current_card").contains(QStringLiteral("Premium")));
    person->click("subscription_view_orders");
    person->waitForText(QStringLiteral("Premium · Monthly"));
    person->takePicture(QStringLiteral("shop 5 orders"));
    // Asked of the service itself: verifying and closing the dialog must not have paid a second
    // time.
    EXPECT_EQ(service.control({{"report", true}}).at("state").at("shop").at("payments").size(), 1);
}

} // namespace vossik
