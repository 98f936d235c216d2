#include "foundation/crypto.h"
#include "tests/commerce/shop_client.h"
#include "tests/support/refused_file.h"

namespace vossik {

using namespace std::chrono_literals;
using enum PlanPurchase::Stage;

TEST_F(ShopTest, AnOrderWhoseAnswerWasLostStaysTheOnlyOne) {
    auto client = startSignedIn();
    fault("lost", "plan.order");
    EXPECT_EQ(client->buy(1, QStringLiteral(" WELCOME ")).stage, unknown);
    const nlohmann::json first = report().at("sent").at("plan.order");
    EXPECT_EQ(client->buy(1).stage, unknown);

    client = start();
    EXPECT_EQ(await(client->purchases.restore(1)).stage, ordered);
    EXPECT_EQ(report().at("sent").at("plan.order"), first);
    EXPECT_EQ(first.at("coupon"), "WELCOME");
    EXPECT_EQ(requests("plan.order"), 2);
    const nlohmann::json orders = shop().at("orders");
    ASSERT_EQ(orders.size(), 1);

    // The stored form, which later releases must read.
    const Json fences = client->storedFences();
    const QByteArray scope = jsonBytes({client->airport.effectiveAirportId(), "first@example.com", 1});
    const std::string name = CryptoService::sha256(scope).toHex().toStdString();
    const Json& fence = fences.at("records").at(name);
    EXPECT_EQ(fences, Json({{"version", 2},
                            {"records",
                             {{name,
                               {{"attempt_id", first.at("operation_id").get<std::string>()},
                                {"period", "month_price"},
                                {"created_at_unix_ms", fence.at("created_at_unix_ms")},
                                {"coupon_code", "WELCOME"},
                                {"order_id", orders.begin().key()}}}}}}));

    // Paid elsewhere, it is told once, and nothing is left behind.
    int told = 0;
    const Subscription paid = client->purchases.observePaid([&told](const QString&) { ++told; });
    service.control({{"event", "pay_order"}});
    EXPECT_EQ(await(client->purchases.restore(1)).stage, PlanPurchase::Stage::paid);
    EXPECT_EQ(await(client->purchases.restore(1)).stage, none);
    EXPECT_EQ(told, 1);
    EXPECT_TRUE(client->storedFences().is_null());
    EXPECT_FALSE(client->preferences.value(QStringLiteral("secure_payment_plan_order_submission_fences")));
}

TEST_F(ShopTest, TwoPurchasesAtOnceAreOne) {
    auto client = startSignedIn();
    const Task<PlanPurchase> first = client->purchases.buy({.planId = 1, .period = monthPeriod, .price = 15});
    EXPECT_EQ(client->buy(1).stage, ordered);
    const PlanPurchase purchase = await(first);
    EXPECT_EQ(purchase.stage, ordered);
    EXPECT_EQ(purchase.amountDue, 15);
    EXPECT_EQ(purchase.methods.size(), 2);
    EXPECT_EQ(requests("plan.order"), 1);
    EXPECT_EQ(client->buy(2).stage, ordered); // of another plan
}

TEST_F(ShopTest, PaysFromTheBalanceOnceAlthoughNobodyWaits) {
    change("change_account", {{"balance", 5000}});
    auto client = startSignedIn();
    int told = 0;
    const Subscription paid = client->purchases.observePaid([&told](const QString&) { ++told; });
    fault("lost", "plan.pay");
    client->purchases.buy({.planId = 1, .period = monthPeriod, .price = 15}).detach();
    // The page was closed, and opened again at once.
    const Task<PlanPurchase> former = client->purchases.restore(1);
    EXPECT_EQ(client->buy(1).stage, PlanPurchase::Stage::paid);
    EXPECT_EQ(await(former).stage, PlanPurchase::Stage::paid);
    client->waitUntilQuiet();
    EXPECT_EQ(told, 1);
    EXPECT_EQ(shop().at("payments").size(), 1);
    EXPECT_EQ(report().at("state").at("accounts").at("first@example.com").at("balance"), 3500);
    EXPECT_TRUE(client->storedFences().is_null());
}

TEST_F(ShopTest, ARefusedOrderLeavesTheWayFree) {
    auto client = startSignedIn();
    service.control({{"fault", "business"}, {"for", "plan.order"}, {"code", 4007}, {"message", "sold out"}});
    const PlanPurchase refused = client->buy(1);
    EXPECT_EQ(refused.stage, none);
    EXPECT_EQ(errorText(refused.failure), QStringLiteral("EncryptedHttpException(4007): sold out"));
    EXPECT_TRUE(client->storedFences().is_null());

    // These may have been carried out.
    for (const auto& [code, message] :
         {std::pair(4091, "busy"), std::pair(1003, "请求已处理,请勿重复提交")}) {
        service.control({{"fault", "business"}, {"for", "plan.order"}, {"code", code}, {"message", message}});
        EXPECT_EQ(client->buy(code).stage, unknown) << message;
        EXPECT_EQ(client->buy(code).stage, unknown) << message;
    }
    EXPECT_EQ(requests("plan.order"), 3);
}

TEST_F(ShopTest, FindsTheOrderOfAFenceThatNothingElseRemembers) {
    auto client = startSignedIn();
    client->buy(1); // another order of the same plan, long ago
    service.control({{"event", "pay_order"}});
    EXPECT_EQ(await(client->purchases.restore(1)).stage, PlanPurchase::Stage::paid);
    const auto pass = [this](std::chrono::seconds time) {
        clock.advance(time);
        service.control({{"clock_skew", (clock.now() - std::chrono::system_clock::now()) / 1s}});
    };
    pass(1h);

    // The service says that it has the order already, so that only its list can tell.
    const auto loseTrack = [&] {
        service.control(
            {{"fault", "business"}, {"for", "plan.order"}, {"code", 1003}, {"message", "请勿重复提交"}});
        EXPECT_EQ(client->buy(1).stage, unknown);
    };
    loseTrack();
    EXPECT_EQ(await(client->purchases.restore(1)).stage, unknown); // it may still come
    pass(10min);
    fault("html", "order.list");
    EXPECT_EQ(await(client->purchases.restore(1)).stage, unknown);
    EXPECT_EQ(await(client->purchases.restore(1)).stage, none);

    loseTrack();
    nlohmann::json orders = shop().at("orders");
    nlohmann::json order = *orders.begin();
    order.update({{"trade_no", "T2"}, {"status", 0}, {"created_at", unixSeconds(clock.now()) - 200}});
    orders["T2"] = order;
    change("change_shop", {{"orders", orders}});
    EXPECT_EQ(await(client->purchases.restore(1)).stage, ordered);
    EXPECT_EQ(client->storedFences().at("records").front().at("order_id"), "T2");

    // After so long a repeat would be a second order.
    fault("lost", "plan.order");
    EXPECT_EQ(client->buy(2).stage, unknown);
    const int sent = requests("plan.order");
    pass(31 * 24h);
    EXPECT_EQ(await(client->purchases.restore(2)).stage, ordered);
    EXPECT_EQ(requests("plan.order"), sent);
}

TEST_F(ShopTest, OnlyWhatTheServiceSaysForCertainEndsAPurchase) {
    auto client = startSignedIn();
    EXPECT_EQ(client->buy(1).stage, ordered);

    client = start(); // which knows nothing of what the panel can do
    fault("status", "system.caps", -1);
    EXPECT_EQ(await(client->purchases.restore(1)).stage, ordered);
    service.control({{"clear_faults", true}});
    nlohmann::json orders = shop().at("orders");
    const nlohmann::json truth = orders;
    for (const nlohmann::json& answer :
         {nlohmann::json({{"status", nullptr}}), {{"status", 9}}, {{"status", 3}, {"trade_no", "another"}}}) {
        orders.begin()->update(answer);
        change("change_shop", {{"orders", orders}});
        EXPECT_EQ(await(client->purchases.restore(1)).stage, ordered) << answer;
        EXPECT_EQ(client->buy(1).stage, ordered);
        orders = truth;
    }
    EXPECT_FALSE(client->lines.filter(QStringLiteral("Existing order verification failed")).isEmpty());

    // Where orders cannot be cancelled, an unpaid one must not block its plan.
    change("change_shop", {{"orders", truth}});
    client->session.setCapabilities({{"coupon_check", true}});
    fault("status", "order.detail", -1); // he may have paid it just now
    EXPECT_EQ(await(client->purchases.restore(1)).stage, ordered);
    EXPECT_EQ(client->buy(1).stage, ordered);
    service.control({{"clear_faults", true}});
    EXPECT_EQ(await(client->purchases.restore(1)).stage, none);
    EXPECT_EQ(requests("plan.order"), 1);

    // A paid one is told all the same, once the service has set the plan up.
    EXPECT_EQ(client->buy(1).stage, ordered);
    orders = shop().at("orders");
    for (nlohmann::json& order : orders)
        order["status"] = 1;
    change("change_shop", {{"orders", orders}});
    const Task<PlanPurchase> atWork = client->purchases.restore(1);
    client->waitUntilQuiet();
    for (int i = 0; i < 4; ++i) {
        clock.advance(2s);
        client->waitUntilQuiet();
    }
    EXPECT_EQ(await(atWork).stage, unknown);
    EXPECT_EQ(client->buy(1).stage, ordered);
    const Task<PlanPurchase> former = client->purchases.restore(1);
    client->waitUntilQuiet();
    for (nlohmann::json& order : orders)
        order["status"] = 3;
    change("change_shop", {{"orders", orders}});
    clock.advance(2s);
    EXPECT_EQ(await(former).stage, PlanPurchase::Stage::paid);
}

TEST_F(ShopTest, NothingIsOrderedThatCannotBeRemembered) {
    auto client = startSignedIn();
    EXPECT_EQ(errorText(client->buy(1, QString(513, u'a')).failure), QStringLiteral("coupon code"));
    EXPECT_EQ(requests("coupon.check"), 0);
    ASSERT_TRUE(refuseFile(folder.filePath(QStringLiteral("preferences.json"))));
    const PlanPurchase purchase = client->buy(1);
    EXPECT_EQ(purchase.stage, none);
    EXPECT_TRUE(purchase.failure);
    EXPECT_EQ(requests("plan.order"), 0);
    EXPECT_FALSE(client->lines.filter(QStringLiteral("Submission fence arm failed")).isEmpty());
}

TEST_F(ShopTest, FencesThatCannotBeReadBlockAndStay) {
    auto client = startSignedIn();
    const QString entry = QStringLiteral("secure_payment_plan_order_submission_fences");
    await(client->preferences.write(entry, QStringLiteral("ENCv3:nobody can open this")));
    EXPECT_EQ(await(client->purchases.restore(1)).stage, unknown);
    EXPECT_TRUE(client->buy(1).failure);
    EXPECT_EQ(client->preferences.readText(entry), QStringLiteral("ENCv3:nobody can open this"));
    EXPECT_EQ(requests("plan.order"), 0);
}

TEST_F(ShopTest, HoldsSoManyFencesAndNoMore) {
    auto client = start();
    PlanOrderFences fences(client->storage);
    const PlanOrderFence fence{.attemptId = QString(32, u'a'), .period = monthPeriod, .createdAtUnixMs = 1};
    Json records = Json::object();
    for (int plan = 1; plan <= 255; ++plan)
        records[key(PlanOrderFences::scopeKey(QStringLiteral("A"), QStringLiteral("B"), plan))] =
            fence.toJson();
    await(client->storage.write(storedNames::paymentPlanOrderSubmissionFences,
                                jsonText({{"version", 2}, {"records", records}})));
    const auto reserve = [&](int plan) {
        await(fences.reserve(PlanOrderFences::scopeKey(QStringLiteral("a"), QStringLiteral(" b "), plan),
                             fence));
    };
    reserve(1);
    try {
        reserve(2);
        ADD_FAILURE();
    } catch (const StateError& failure) {
        EXPECT_STREQ(failure.what(), "too many unresolved plan order submissions");
    }
}

} // namespace vossik
