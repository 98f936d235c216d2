/*
 * Drives plan purchases through a client against a test shop whose faults, state and clock the
 * tests control. A purchase goes out by buy(), is looked up again by restore() and is paid by
 * pay(); between these calls the client keeps a stored fence for the airport, user and plan, which
 * says that an order may be under way. The stages are none (the plan is free), ordered (an order
 * holds it), paid, and unknown (nobody can tell yet). Many tests make a request fail, change the
 * shop or let time pass, then check the stage and whether the fence is still stored. The shop
 * counts money in hundredths, so its 1500 is 15 in a PlanChoice.
 */
#include "foundation/crypto.h"
#include "foundation/redaction.h"
#include "tests/commerce/shop_client.h"
#include "tests/support/refused_file.h"

namespace vossik {

using namespace std::chrono_literals;
using enum PlanPurchase::Stage;

// The shop makes the order but its answer gets lost, so the first buy() can only say unknown. The
// second one finds that order instead of sending another, even though it names no coupon.
TEST_F(ShopTest, AnOrderWhoseAnswerWasLostStaysTheOnlyOne) {
    auto client = startSignedIn();
    fault("lost", "plan.order");
    EXPECT_EQ(client->buy(1, QStringLiteral(" WELCOME ")).stage, unknown);
    const nlohmann::json first = report().at("sent").at("plan.order");
    EXPECT_EQ(first.at("coupon"), "WELCOME");
    EXPECT_EQ(client->buy(1).stage, ordered);

    // A new client has only what was stored, so this shows that the purchase survives a restart
    // and that plan.order was still sent a single time.
    client = start();
    EXPECT_EQ(await(client->purchases.restore(1)).stage, ordered);
    EXPECT_EQ(requests("plan.order"), 1);
    const nlohmann::json orders = shop().at("orders");
    ASSERT_EQ(orders.size(), 1);

    // The stored form, which later releases must read.
    const Json fences = client->storedFences();
    // A record is named by the SHA-256 of this JSON array of airport, user and plan. Another order
    // of the members or another spelling of one of them gives another name, and fences stored
    // before would no longer be found.
    const QByteArray scope = jsonBytes({client->airport.effectiveAirportId(), "first@example.com", 1});
    const std::string name = CryptoService::sha256(scope).toHex().toStdString();
    const Json& fence = fences.at("records").at(name);
    // The whole document is compared, so an added, renamed or missing member fails here. Only the
    // creation time is taken from the fence itself, as the test cannot know it beforehand; the
    // attempt id must be the operation id that was sent to the shop.
    EXPECT_EQ(fences, Json({{"version", 2},
                            {"records",
                             {{name,
                               {{"attempt_id", first.at("operation_id").get<std::string>()},
                                {"period", "month_price"},
                                {"created_at_unix_ms", fence.at("created_at_unix_ms")},
                                {"coupon_code", "WELCOME"},
                                {"order_id", orders.begin().key()},
                                {"known_orders", Json::array()}}}}}}));

    // Paid elsewhere, it is told once, and nothing is left behind.
    int told = 0;
    // The counter is declared before the subscription, so it outlives the callback that refers to
    // it.
    const Subscription paid = client->purchases.observePaid([&told](const QString&) { ++told; });
    service.control({{"event", "pay_order"}});
    EXPECT_EQ(await(client->purchases.restore(1)).stage, PlanPurchase::Stage::paid);
    // The paid stage is given a single time: the restore() that reports it also removes the fence,
    // and the next one finds the plan free.
    EXPECT_EQ(await(client->purchases.restore(1)).stage, none);
    EXPECT_EQ(told, 1);
    // Both the parsed fences and the raw entry have to be gone; an empty list left in the
    // preferences would fail the second check.
    EXPECT_TRUE(client->storedFences().is_null());
    EXPECT_FALSE(client->preferences.value(QStringLiteral("secure_payment_plan_order_submission_fences")));
}

// The first purchase is started but not awaited, so the second call meets it while it is at work.
// Both have to end with the same order from one request, while plan 2 has a fence of its own and
// is not held up.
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

// The balance covers the price, so buy() pays by itself: 5000 less 1500 leaves 3500. The answer to
// the payment is lost and three callers ask about the same purchase, yet there must be one payment
// and one notice.
TEST_F(ShopTest, PaysFromTheBalanceOnceAlthoughNobodyWaits) {
    change("change_account", {{"balance", 5000}});
    auto client = startSignedIn();
    int told = 0;
    const Subscription paid = client->purchases.observePaid([&told](const QString&) { ++told; });
    fault("lost", "plan.pay");
    // A detached task goes on without an owner. Its choice is held by the task, but nobody
    // collects its result, so the observer is the only one to hear of the payment from it.
    client->purchases.buy({.planId = 1, .period = monthPeriod, .price = 15}).detach();
    // The page was closed, and opened again at once.
    const Task<PlanPurchase> former = client->purchases.restore(1);
    EXPECT_EQ(client->buy(1).stage, PlanPurchase::Stage::paid);
    EXPECT_EQ(await(former).stage, PlanPurchase::Stage::paid);
    // The detached purchase cannot be awaited, so the counts below are reliable only when the
    // client has no work left. A second notice or payment would otherwise come after the checks.
    client->waitUntilQuiet();
    EXPECT_EQ(told, 1);
    EXPECT_EQ(shop().at("payments").size(), 1);
    EXPECT_EQ(report().at("state").at("accounts").at("first@example.com").at("balance"), 3500);
    EXPECT_TRUE(client->storedFences().is_null());
}

// A refusal that settles the matter, such as 4007, removes the fence and lets the user try again.
// The codes further down leave open whether an order was made, so their fences stay.
TEST_F(ShopTest, ARefusedOrderLeavesTheWayFree) {
    auto client = startSignedIn();
    service.control({{"fault", "business"}, {"for", "plan.order"}, {"code", 4007}, {"message", "sold out"}});
    const PlanPurchase refused = client->buy(1);
    EXPECT_EQ(refused.stage, none);
    EXPECT_EQ(errorMessageOf(refused.failure), QStringLiteral("sold out"));
    EXPECT_TRUE(client->storedFences().is_null());

    // These may have been carried out.
    for (const auto& [plan, code, message] :
         {std::tuple(1, 4091, "busy"), {2, 1003, "请求已处理,请勿重复提交"}, {3, -1, "as without a code"}}) {
        // Each round uses another plan, so that a fence left by the round before cannot decide the
        // result. Three uncertain answers therefore leave three records.
        service.control({{"fault", "business"}, {"for", "plan.order"}, {"code", code}, {"message", message}});
        EXPECT_EQ(client->buy(plan).stage, unknown) << message;
    }
    EXPECT_EQ(client->storedFences().at("records").size(), 3);
}

// restore() may look and clear up, but it must not send plan.order. Only buy() does that, and it
// repeats an uncertain order only for the same choice.
TEST_F(ShopTest, LookingAtAPlanOrdersNothing) {
    change("change_shop", {{"hides_empty_list", true}});
    auto client = startSignedIn();
    fault("status", "plan.order"); // it never came to the shop
    EXPECT_EQ(client->buy(1).stage, unknown);
    const nlohmann::json first = report().at("sent").value("plan.order", nlohmann::json());
    // The times add up: the first look is made at once and the second 20 days later. Neither may
    // turn the remembered wish into an order.
    for (const auto time : {0h, 20 * 24h}) {
        pass(time);
        EXPECT_EQ(await(client->purchases.restore(1)).stage, none);
    }
    EXPECT_EQ(requests("plan.order"), 1);

    // The same wish is the same order, also when its repeat gets lost; another wish waits until none can
    // come.
    fault("lost", "plan.order");
    EXPECT_EQ(client->buy(1).stage, unknown);
    // The repeat did reach the shop, and its order is taken away here so that the list cannot
    // settle the matter. The wish with a coupon is another one, so it gets unknown without a
    // request and the count stays at 2.
    change("change_shop", {{"orders", nlohmann::json::object()}});
    EXPECT_EQ(client->buy(1, QStringLiteral("WELCOME")).stage, unknown);
    EXPECT_EQ(requests("plan.order"), 2);
    // After ten minutes the lost request counts as one that cannot arrive any more, and the wish
    // with the coupon may go out as a new order.
    pass(10min);
    EXPECT_EQ(client->buy(1, QStringLiteral("WELCOME")).stage, ordered);
    EXPECT_EQ(shop().at("orders").size(), 1);
}

// The service may have carried out what it refuses to tell.
TEST_F(ShopTest, ARepeatOfUnknownOutcomeWaitsLikeAFirstOrder) {
    // Each round goes through a failed order, a repeat of uncertain outcome ten minutes later, and
    // a fresh order after ten more minutes. The wait has to start again with the repeat, because
    // that request may arrive late too.
    auto client = startSignedIn();
    // Reads the first record, so it may be called only while a fence is stored. One plan is bought
    // here, which makes the first record the one in question.
    const auto attempt = [&client] { return client->storedFences().at("records").front().at("attempt_id"); };
    for (const auto& [code, message] : {std::pair(1003, "操作结果未知"), std::pair(4091, "busy for ever")}) {
        fault("status", "plan.order");
        EXPECT_EQ(client->buy(1).stage, unknown);
        const Json first = attempt();
        pass(10min);
        service.control({{"fault", "business"}, {"for", "plan.order"}, {"code", code}, {"message", message}});
        EXPECT_EQ(client->buy(1).stage, unknown);
        // The repeat keeps its attempt id, so that the service can recognise both requests as one.
        // A new id at this point could lead to two orders.
        EXPECT_EQ(attempt(), first);
        EXPECT_EQ(client->buy(1).stage, unknown) << "it may still come";
        EXPECT_EQ(shop().at("orders").size(), 0);
        pass(10min);
        EXPECT_EQ(client->buy(1).stage, ordered);
        // Only when neither request can arrive any more does the purchase get a new attempt id,
        // and with it an order of its own.
        EXPECT_NE(attempt(), first);
        EXPECT_EQ(shop().at("orders").size(), 1);
        service.control({{"event", "pay_order"}});
        EXPECT_EQ(await(client->purchases.restore(1)).stage, PlanPurchase::Stage::paid);
        // The paid order is taken out of the shop, so that the next code starts with an empty list
        // and the count of one order holds again.
        change("change_shop", {{"orders", nlohmann::json::object()}});
    }
}

// The page of an uncertain order leads there.
TEST_F(ShopTest, AnOrderThatIsPaidInTheListIsNotTakenForTheNextPurchase) {
    auto client = startSignedIn();
    fault("lost", "plan.order");
    EXPECT_EQ(client->buy(1).stage, unknown);
    change("change_account", {{"balance", 5000}});
    // The number is read from the shop, as buy() ended with unknown and gave none. pay() has to
    // clear the fence all the same, or the next look at the plan would report this payment as that
    // of a new purchase.
    const std::string order = shop().at("orders").begin().key();
    EXPECT_EQ(await(client->purchases.pay(QString::fromStdString(order), 1, balanceMethod)).isPaid, true);
    EXPECT_TRUE(client->storedFences().is_null());
    EXPECT_EQ(await(client->purchases.restore(1)).stage, none);

    // Nor for a renewal, when the payment came after the user had left.
    change("change_account", {{"balance", 0}});
    EXPECT_EQ(client->buy(1).stage, ordered);
    service.control({{"event", "pay_order"}});
    // The payment is found 30 days later, when the user may want to renew. Reporting paid now
    // would answer the renewal with the old order, so the plan is simply free.
    pass(30 * 24h);
    EXPECT_EQ(await(client->purchases.restore(1)).stage, none);
}

// isPaid has three values: true, false for a payment that was surely not made, and empty when it
// may still come. The four faults hide or spoil the answer, so they must not end in false; the
// refusal for lack of a balance may.
TEST_F(ShopTest, TellsAPaymentAsFailedOnlyWhenItCannotComeAnyMore) {
    auto client = startSignedIn();
    const QString order = client->buy(1).orderId;
    for (const char* kind : {"lost", "tampered", "strange", "status"}) {
        fault(kind, "plan.pay");
        const OrderPayment payment = await(client->purchases.pay(order, 1, 1));
        EXPECT_TRUE(payment.failure) << kind;
        EXPECT_EQ(payment.isPaid, std::nullopt) << kind;
    }
    EXPECT_EQ(await(client->purchases.pay(order, 1, balanceMethod)).isPaid, false); // there is none
}

// The service sets up what the former user has paid, and another one of the same plan signs in.
TEST_F(ShopTest, AsksNobodyElseHowAnOrderStands) {
    auto client = startSignedIn();
    EXPECT_EQ(client->buy(1).stage, ordered);
    nlohmann::json orders = shop().at("orders");
    // Status 1 makes restore() ask again after a while, which keeps it at work while the user
    // changes. T2 is a finished order of the same plan for the second user, and would look like
    // success if the list were read under the new login.
    orders.begin()->update({{"status", 1}});
    nlohmann::json other = *orders.begin();
    other.update({{"trade_no", "T2"}, {"email", "second@example.com"}, {"status", 3}});
    orders["T2"] = other;
    change("change_shop", {{"orders", orders}});
    const Json fences = client->storedFences();
    const Task<PlanPurchase> former = client->purchases.restore(1);
    // Lets restore() reach its pause before the logout. The two seconds further down then wake it
    // under the other user, where it has to give up with unknown and leave the first user's fences
    // as they were.
    client->waitUntilQuiet();
    await(client->auth.logout());
    login(*client, QStringLiteral("second@example.com"));
    clock.advance(2s);
    EXPECT_EQ(await(former).stage, unknown);
    EXPECT_EQ(client->storedFences(), fences);
}

// A fence is kept only if the request may have reached the service. When the first attempt surely
// did not leave, the fence and the stored mutation entry go again, and the stage is none instead
// of unknown.
TEST_F(ShopTest, AnOrderThatNeverLeftThisMachineIsNone) {
    auto client = startSignedIn();
    client->http.isOffline = true;
    const PlanPurchase purchase = client->buy(1);
    EXPECT_EQ(purchase.stage, none);
    EXPECT_EQ(errorTypeName(purchase.failure), QStringLiteral("RhttpNetworkException"));
    EXPECT_TRUE(client->storedFences().is_null());
    EXPECT_FALSE(client->preferences.contains(QStringLiteral("secure_security_client_mutation_operations")));

    // Nor is one that the service does not offer.
    client->http.isOffline = false;
    await(client->api.request(QStringLiteral("coupon.check"), {{"code", "WELCOME"}, {"pid", 1}}));
    // The profile is kept so that it can be put back. With no identity mutations in the selection
    // the order is refused before it is sent, so no fence may stay behind.
    const AirportProfile profile = *client->airport.current();
    AirportProfile closed = profile;
    (*closed.providerApiSelection)["identity_mutations"] = Json::array();
    client->airport.setConfig(closed);
    EXPECT_EQ(client->buy(1).stage, none);
    EXPECT_TRUE(client->storedFences().is_null());
    client->airport.setConfig(profile);
    fault("strange", "plan.order"); // which the core refuses too, but after it was made
    EXPECT_EQ(client->buy(1).stage, unknown);
    EXPECT_EQ(client->buy(1).stage, ordered);
    // Clears the order made just now and lets its time run out, so that the next case starts with
    // a free plan.
    change("change_shop", {{"orders", nlohmann::json::object()}});
    pass(10min);

    // A repeat may not have left it, but the first one has.
    client->http.isOffline = false;
    // This first order may have arrived, which the client cannot know. The offline repeat fails
    // for certain, but it says nothing about the first request, so the fence has to stay.
    fault("status", "plan.order");
    EXPECT_EQ(client->buy(1).stage, unknown);
    client->http.isOffline = true;
    EXPECT_TRUE(client->buy(1).failure);
    EXPECT_FALSE(client->storedFences().is_null());
}

// The service only says that it has the order already, so restore() must pick the right one from
// the list. It has to skip those that were there before the purchase and those of another plan,
// and must not guess when the plan is not told.
TEST_F(ShopTest, FindsTheOrderOfAWishInTheList) {
    auto client = startSignedIn();
    const std::int64_t now = unixSeconds(clock.now());
    // A finished order of the same plan, dated now, that stands in the list before the purchase.
    // Neither its date nor its status tells it from a new one; only its being known before does.
    const nlohmann::json earlier = {{"trade_no", "T1"}, {"email", "first@example.com"},
                                    {"plan_id", 1},     {"total_amount", 1500},
                                    {"status", 3},      {"created_at", now}};
    // Copies the earlier order and changes its number and the given members, so that a case shows
    // just what is different about it.
    const auto with = [&earlier](const char* number, nlohmann::json members) {
        nlohmann::json order = earlier;
        order.update({{"trade_no", number}});
        order.update(members);
        return order;
    };
    // Each case names the orders beside T1 and the stage that restore() must give. T0 is in the
    // list before buy(), the others come after it. In the last case T0 is open but known, so the
    // new T2 with status 3 decides and the stage is paid.
    const std::tuple<const char*, std::vector<nlohmann::json>, PlanPurchase::Stage> cases[] = {
        {"no other one", {}, unknown}, // it may still come
        {"of another plan", {with("T2", {{"plan_id", 2}})}, unknown},
        {"open without a date", {with("T2", {{"status", 0}, {"created_at", nullptr}})}, ordered},
        {"open with a date that lacks its zone",
         {with("T2", {{"status", 0}, {"created_at", "2026-12-31 08:00:00"}})},
         ordered},
        {"open without a plan", {with("T2", {{"status", 0}, {"plan_id", nullptr}})}, unknown},
        {"paid at once", {with("T2", {{"created_at", nullptr}})}, PlanPurchase::Stage::paid},
        {"paid at once beside an open one of before",
         {with("T0", {{"status", 0}}), with("T2", {{"status", 3}})},
         PlanPurchase::Stage::paid},
    };
    for (const auto& [name, others, stage] : cases) {
        nlohmann::json orders = {{"T1", earlier}};
        for (const nlohmann::json& other : others)
            if (other.at("trade_no") == "T0")
                orders["T0"] = other;
        change("change_shop", {{"orders", orders}});
        // The service says that it has the order already, so that only its list can tell.
        service.control(
            {{"fault", "business"}, {"for", "plan.order"}, {"code", 1003}, {"message", "请勿重复提交"}});
        // The list holds no new order yet, so buy() cannot say more than unknown. The orders of
        // the case are added only afterwards, as if the list had been late.
        EXPECT_EQ(client->buy(1).stage, unknown) << name;
        for (const nlohmann::json& other : others)
            orders[other.at("trade_no")] = other;
        change("change_shop", {{"orders", orders}});
        EXPECT_EQ(await(client->purchases.restore(1)).stage, stage) << name;
        // Once nothing can come any more, only an open order keeps the plan.
        change("change_shop", {{"orders", {{"T1", earlier}}}});
        pass(10min);
        EXPECT_EQ(await(client->purchases.restore(1)).stage, none) << name;
        EXPECT_TRUE(client->storedFences().is_null()) << name;
    }
}

// A replayed answer belongs to an earlier purchase, so its order number must not be taken over.
// buy() says unknown, and restore() then has to find the order that this purchase made.
TEST_F(ShopTest, AnAnswerThatComesTwiceBelongsToOnePurchase) {
    auto client = startSignedIn();
    EXPECT_EQ(client->buy(1).stage, ordered);
    service.control({{"event", "pay_order"}});
    EXPECT_EQ(await(client->purchases.restore(1)).stage, PlanPurchase::Stage::paid);
    for (const int plan : {1, 2}) {
        fault("replayed", "plan.order");
        EXPECT_EQ(client->buy(plan).stage, unknown);
        const PlanPurchase purchase = await(client->purchases.restore(plan));
        EXPECT_EQ(purchase.stage, ordered);
        EXPECT_EQ(purchase.orderId.toStdString(), shop().at("newest").get<std::string>());
    }
    // Without the list of the orders before it, the order itself tells whose it is.
    nlohmann::json orders = shop().at("orders");
    // Marks the orders of plan 1 as finished, so that the restore() below ends that purchase and
    // the next buy() begins a new one.
    for (nlohmann::json& order : orders)
        if (order.at("plan_id") == 1)
            order["status"] = 3;
    change("change_shop", {{"orders", orders}});
    EXPECT_EQ(await(client->purchases.restore(1)).stage, PlanPurchase::Stage::paid);
    // Without the list there are no known orders to compare with. The purchase must still end at
    // the newest order and not at the one in the replayed answer.
    fault("status", "order.list");
    fault("replayed", "plan.order");
    EXPECT_EQ(client->buy(1).orderId.toStdString(), shop().at("newest").get<std::string>());
    // One order from the start, two from the loop and this last one make four, so no replayed
    // answer led to a second order.
    EXPECT_EQ(shop().at("orders").size(), 4);
}

// The order now has T2 as its number and carries the former one as oid. askPaid() must know it by
// the old number, which is the one the client has, and clear the fence once it is paid.
TEST_F(ShopTest, AnOrderMayHaveTwoNumbers) {
    auto client = startSignedIn();
    EXPECT_EQ(client->buy(1).stage, ordered);
    nlohmann::json orders = shop().at("orders");
    const std::string number = orders.begin().key();
    orders.begin()->update({{"trade_no", "T2"}, {"oid", number}, {"status", 3}});
    change("change_shop", {{"orders", orders}});
    EXPECT_EQ(await(client->purchases.askPaid(QString::fromStdString(number), 1)), true);
    EXPECT_TRUE(client->storedFences().is_null());
}

// The price is missing where the client first looks for it, so the amount has to come from the
// order. It is still paid from the balance, with 1500 taken from 5000.
TEST_F(ShopTest, WithoutAFullPriceTheOrderTellsIt) {
    change("change_account", {{"balance", 5000}});
    change("change_shop", {{"hides_price", true}});
    auto client = startSignedIn();
    EXPECT_EQ(client->buy(1).stage, PlanPurchase::Stage::paid);
    EXPECT_EQ(report().at("state").at("accounts").at("first@example.com").at("balance"), 3500);
}

// The service may go on with an order from elsewhere in place of a new one.
TEST_F(ShopTest, PaysFromTheBalanceOnlyWhatTheUserSaw) {
    // An open order is found in place of a new one, and the user saw a price of 15. At 30 it is
    // not paid although 50 are there; at 5 it is, and "month" counts as the same period as
    // month_price. An order for a quarter gives neither amount nor number, so the page cannot pay
    // it as the monthly plan.
    const struct {
        const char* name;
        int total;
        const char* period;
        int balance;
        std::optional<double> due;
        int payments;
    } cases[] = {
        {"dearer", 3000, nullptr, 5000, 30, 0},
        {"cheaper, as one with a credit for the former plan", 500, "month", 1000, 5, 1},
        {"for another time, to be looked at in the orders", 1000, "quarter_price", 5000, {}, 0},
    };
    auto client = startSignedIn();
    for (const auto& [name, total, period, balance, due, payments] : cases) {
        change("change_account", {{"balance", balance}});
        change("change_shop", {{"open_order", "T1"},
                               {"payments", nlohmann::json::array()},
                               {"orders",
                                {{"T1",
                                  {{"trade_no", "T1"},
                                   {"email", "first@example.com"},
                                   {"plan_id", 1},
                                   {"period", period ? nlohmann::json(period) : nlohmann::json()},
                                   {"total_amount", total},
                                   {"status", 0}}}}}});
        fault("status", "order.detail"); // the list tells it too
        const PlanPurchase purchase = client->buy(1);
        EXPECT_EQ(purchase.stage, payments ? PlanPurchase::Stage::paid : ordered) << name;
        EXPECT_EQ(purchase.amountDue, due) << name;
        // Number and amount are left out together: an order for another period must not be offered
        // for payment under the choice on the page.
        EXPECT_EQ(purchase.orderId.isEmpty(), !due) << name;
        EXPECT_EQ(shop().at("payments").size(), payments) << name;
        change("change_shop", {{"orders", nlohmann::json::object()}});
        // Removing the order and letting ten minutes pass frees the plan, so that the next case
        // does not meet the fence of this one.
        pass(10min);
        EXPECT_EQ(await(client->purchases.restore(1)).stage, none) << name;
    }

    // An order that came late is for the time that he chose then.
    change("change_shop", {{"open_order", ""}});
    fault("lost", "plan.order");
    EXPECT_EQ(client->buy(1).stage, unknown);
    // The lost order was for a month, and now a quarter is wanted. buy() finds the late order,
    // keeps the plan and leaves out the number, so that the monthly order is not paid as a
    // quarter.
    const PlanChoice other{.planId = 1, .period = QStringLiteral("quarter_price"), .price = 40};
    const PlanPurchase late = await(client->purchases.buy(other));
    EXPECT_EQ(late.stage, ordered);
    EXPECT_TRUE(late.orderId.isEmpty());
    change("change_shop", {{"orders", nlohmann::json::object()}});
    pass(10min);
    EXPECT_EQ(await(client->purchases.restore(1)).stage, none);

    // Nobody tells what the order costs, and the page shows an old price.
    nlohmann::json plans = shop().at("plans");
    // The shop now asks 30 while the choice still says 15, and neither the order nor the price can
    // be read. The amount falls back to 15 for display, but a balance of 50 is not used, since
    // nobody confirmed the price.
    plans[0]["month_price"] = 3000;
    change("change_shop", {{"hides_price", true}, {"plans", plans}});
    fault("status", "order.detail");
    const PlanPurchase untold = client->buy(1);
    EXPECT_EQ(untold.stage, ordered);
    EXPECT_EQ(untold.amountDue, 15);
    EXPECT_FALSE(untold.orderId.isEmpty());
    EXPECT_FALSE(untold.doesBalanceSuffice());
    EXPECT_EQ(shop().at("payments").size(), 0);
}

// A missing order may just not be listed yet, so the wish holds for ten minutes and ends after
// that. An unreadable list proves nothing and must not end it, even when the time is over.
TEST_F(ShopTest, AnOrderThatTheServiceNoLongerHasEndsItsWish) {
    auto client = startSignedIn();
    EXPECT_EQ(client->buy(1).stage, ordered);
    change("change_shop", {{"orders", nlohmann::json::object()}});
    EXPECT_EQ(await(client->purchases.restore(1)).stage, ordered);
    pass(10min);
    // The fault strikes one request. The first look gets a page in place of the list and says
    // unknown; the second reads an empty list and may free the plan.
    fault("html", "order.list");
    EXPECT_EQ(await(client->purchases.restore(1)).stage, unknown);
    EXPECT_EQ(await(client->purchases.restore(1)).stage, none);
    EXPECT_EQ(client->buy(1).stage, ordered);

    // So it does when the clock was a year ahead at that time.
    change("change_shop", {{"orders", nlohmann::json::object()}});
    // The fence now carries a time one year ahead. If its age were taken from that time alone, the
    // plan would stay blocked for a year; instead the ten minutes count from the moment the clock
    // is seen to be back.
    clock.setNow(clock.now() - 365 * 24h);
    pass(0s);
    EXPECT_EQ(await(client->purchases.restore(1)).stage, ordered);
    pass(10min);
    EXPECT_EQ(await(client->purchases.restore(1)).stage, none);

    // Or when it calls the order something that nobody knows, which may be paid, or nothing.
    for (const nlohmann::json& status : {nlohmann::json("expired"), nlohmann::json(nullptr)}) {
        // An order in an unknown state holds the plan for the ten minutes but is returned without
        // its number, so that it cannot be paid a second time.
        EXPECT_EQ(client->buy(1).stage, ordered);
        nlohmann::json orders = shop().at("orders");
        orders.begin()->update({{"status", status}});
        change("change_shop", {{"orders", orders}});
        const PlanPurchase purchase = await(client->purchases.restore(1));
        EXPECT_EQ(purchase.stage, ordered);
        EXPECT_TRUE(purchase.orderId.isEmpty()) << "nobody pays that again";
        pass(10min);
        EXPECT_EQ(await(client->purchases.restore(1)).stage, none) << status;
        change("change_shop", {{"orders", nlohmann::json::object()}});
    }
}

// An order leaves its plan free only on a clear word from the service. Failed questions, unknown
// states and an answer about another order keep it.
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
        // None of the three answers is about a payment of this order: the first has no status, the
        // second an unknown one, and the third is paid but has another number. The orders are set
        // back after each round so that the changes do not add up.
        orders.begin()->update(answer);
        change("change_shop", {{"orders", orders}});
        EXPECT_EQ(await(client->purchases.restore(1)).stage, ordered) << answer;
        EXPECT_EQ(client->buy(1).stage, ordered);
        orders = truth;
    }
    EXPECT_FALSE(client->lines.filter(QStringLiteral("Existing order verification failed")).isEmpty());

    // Where orders cannot be cancelled, an unpaid one must not block its plan.
    change("change_shop", {{"orders", truth}});
    // These capabilities say nothing of cancelling orders. An order that is surely unpaid then
    // frees its plan, but as long as its detail cannot be read it may have been paid, and it
    // stays.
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
    // With status 1 restore() keeps asking at intervals of two seconds. The clock moves only when
    // the client is quiet, as a step made before the pause began would not end it. After four
    // steps it gives up with unknown.
    for (int i = 0; i < 4; ++i) {
        clock.advance(2s);
        client->waitUntilQuiet();
    }
    EXPECT_EQ(await(atWork).stage, unknown);
    const Task<PlanPurchase> former = client->purchases.restore(1);
    client->waitUntilQuiet();
    // The status becomes 3 while the second restore() is pausing, so its next question has to find
    // the order finished and report it as paid.
    for (nlohmann::json& order : orders)
        order["status"] = 3;
    change("change_shop", {{"orders", orders}});
    clock.advance(2s);
    EXPECT_EQ(await(former).stage, PlanPurchase::Stage::paid);
}

// An order that stays in status 1 blocks its plan for a day and no longer. The times add up: after
// 1 hour it is unknown, after 25 hours none. The second round shows that a payment noted under a
// wrong clock does not stretch this.
TEST_F(ShopTest, AnOrderThatIsSetUpForEverBlocksItsPlanForADay) {
    auto client = startSignedIn();
    for (const bool isPaidLate : {false, true}) {
        const QString order = client->buy(1).orderId;
        if (isPaidLate) {
            pass(365 * 24h);
            await(client->purchases.pay(order, 1, 1));
            // The payment was noted at a time that is now 300 days ahead. The day must not be
            // counted from there, or the plan would stay blocked for most of a year.
            clock.setNow(clock.now() - 300 * 24h); // it was wrong
        }
        nlohmann::json orders = shop().at("orders");
        orders[order.toStdString()]["status"] = 1;
        change("change_shop", {{"orders", orders}});
        for (const auto& [time, stage] : {std::pair(1h, unknown), {24h, none}}) {
            pass(time);
            const Task<PlanPurchase> former = client->purchases.restore(1);
            // Four steps of two seconds are enough for restore() to run out of questions. With
            // fewer the await below would wait on a clock that nobody moves.
            for (int asked = 1; asked < 5; ++asked) {
                client->waitUntilQuiet();
                clock.advance(2s);
            }
            EXPECT_EQ(await(former).stage, stage) << isPaidLate;
        }
    }
}

TEST_F(ShopTest, WhereNobodyTellsOfCancellingAnUnpaidOrderBlocksNothing) {
    // The service gives no capabilities at all. An unpaid order then holds nothing, since the user
    // might have no means to cancel it.
    service.control({{"event", "change_capabilities"}, {"set", nullptr}});
    auto client = startSignedIn();
    EXPECT_EQ(client->buy(1).stage, ordered);
    EXPECT_EQ(await(client->purchases.restore(1)).stage, none);
    EXPECT_EQ(client->buy(1).stage, ordered);
    // A service that refuses the question counts like one that tells nothing, and the plan is
    // free. A question that merely failed would keep the order instead.
    service.control({{"fault", "business"}, {"for", "system.caps"}, {"code", 4001}, {"message", "what?"}});
    EXPECT_EQ(await(client->purchases.restore(1)).stage, none);

    // But one in a state that nobody knows may be paid.
    EXPECT_EQ(client->buy(1).stage, ordered);
    nlohmann::json orders = shop().at("orders");
    for (nlohmann::json& order : orders)
        order["status"] = "refunding";
    change("change_shop", {{"orders", orders}});
    EXPECT_EQ(await(client->purchases.restore(1)).stage, ordered);
}

// Who has paid and does not see his plan yet would pay it again.
TEST_F(ShopTest, AnOrderThatMayJustBePaidKeepsThePlanAlsoWhereNoneIsCancelled) {
    service.control({{"event", "change_capabilities"}, {"set", nullptr}});
    // The balance of 1000 does not reach the price of 1500, so a payment from it is refused for
    // certain and leaves no doubt that would hold the plan.
    change("change_account", {{"balance", 1000}});
    auto client = startSignedIn();
    const QString first = client->buy(1).orderId;
    EXPECT_EQ(await(client->purchases.pay(first, 1, balanceMethod)).isPaid, false);
    EXPECT_EQ(await(client->purchases.restore(1)).stage, none) << "it was refused";
    // Also in the orders, after a look at the plan.
    for (const Json& method : {Json(1), balanceMethod}) {
        if (method == balanceMethod)
            fault("status", "plan.pay");
        // A payment by method 1 or one whose answer failed may still go through, so it must not be
        // told as false. The refused payment after it concerns only itself and must not wipe out
        // that doubt.
        EXPECT_NE(await(client->purchases.pay(first, 1, method)).isPaid, false);
        EXPECT_EQ(await(client->purchases.pay(first, 1, balanceMethod)).isPaid, false);
        // The doubt has to be in storage: the new client must still say that the order may be
        // paid, and must not order again. After 30 minutes without a payment the plan is free.
        client = start();
        fault("status", "order.detail");
        EXPECT_TRUE(await(client->purchases.restore(1)).mayBePaid);
        EXPECT_EQ(await(client->purchases.restore(1)).stage, ordered) << method;
        EXPECT_EQ(client->buy(1).stage, ordered);
        EXPECT_EQ(requests("plan.order"), 1);
        pass(30min);
        EXPECT_EQ(await(client->purchases.restore(1)).stage, none) << "he did not pay";
    }
    EXPECT_EQ(client->buy(1).stage, ordered);
    // The first order served both rounds, and the second was made only after the doubt had ended.
    EXPECT_EQ(shop().at("orders").size(), 2);
}

// A refusal must not be kept as the answer to later payments. With a balance of just 1500 the same
// call for the same order goes through.
TEST_F(ShopTest, APaymentThatWasRefusedIsMadeOnceTheMoneyIsThere) {
    auto client = startSignedIn();
    const QString order = client->buy(1).orderId;
    fault("unreceipted", "plan.pay");
    EXPECT_EQ(await(client->purchases.pay(order, 1, balanceMethod)).isPaid, false);
    change("change_account", {{"balance", 1500}});
    EXPECT_EQ(await(client->purchases.pay(order, 1, balanceMethod)).isPaid, true);
}

// The gateway's page of before has expired, but nothing is taken from the balance twice.
TEST_F(ShopTest, ALatePaymentGetsAPageOfItsOwn) {
    auto client = startSignedIn();
    const QString order = client->buy(1).orderId;
    change("change_account", {{"balance", 5000}});
    // Counts the operations that the service has recorded. A repeat under the same operation does
    // not raise it, which shows whether the client sent the same payment again or began a new one.
    const auto operations = [this] { return report().at("state").at("operations").size(); };
    for (const auto& [method, later] : {std::pair(Json(1), 1), {balanceMethod, 0}}) {
        const auto before = operations();
        // The times add up to 0, 1 and 11 minutes. Method 1 repeats its operation at first and
        // begins a second one at the end, so the counts are 1, 1 and 2. For the balance they stay
        // at 1, as a new operation could take the money twice.
        for (const auto& [time, made] : {std::pair(0min, 1), {1min, 1}, {10min, 1 + later}}) {
            pass(time);
            fault("lost", "plan.pay");
            EXPECT_TRUE(await(client->purchases.pay(order, 1, method)).failure);
            EXPECT_EQ(operations(), before + made) << method << time.count();
        }
    }
}

TEST_F(ShopTest, NothingIsOrderedThatCannotBeRemembered) {
    auto client = startSignedIn();
    // A code of 513 characters is turned down before any request, so that nothing is asked or
    // ordered with a coupon the fence could not hold.
    EXPECT_EQ(errorMessageOf(client->buy(1, QString(513, u'a')).failure), QStringLiteral("coupon code"));
    EXPECT_EQ(requests("coupon.check"), 0);
    // The fence must be stored before the order is sent. When the preferences cannot be written
    // the purchase therefore stops with a failure, because an order whose answer got lost could
    // not be found again.
    ASSERT_TRUE(refuseFile(folder.filePath(QStringLiteral("preferences.json"))));
    const PlanPurchase purchase = client->buy(1);
    EXPECT_EQ(purchase.stage, none);
    EXPECT_TRUE(purchase.failure);
    EXPECT_EQ(requests("plan.order"), 0);
    EXPECT_FALSE(client->lines.filter(QStringLiteral("Submission fence arm failed")).isEmpty());
}

TEST_F(ShopTest, FencesThatCannotBeReadBlockOnlyWhileAnOrderIsOpen) {
    auto client = startSignedIn();
    EXPECT_EQ(client->buy(1).stage, ordered);
    const QString entry = QStringLiteral("secure_payment_plan_order_submission_fences");
    const QString stored = QStringLiteral("ENCv3:nobody can open this");
    // Replaces the stored fences with text that cannot be opened. It may stand for an order of any
    // plan, so even plan 2 is blocked, and the text must stay as it is.
    await(client->preferences.write(entry, stored));
    EXPECT_EQ(await(client->purchases.restore(2)).stage, unknown);
    EXPECT_TRUE(client->buy(2).failure);
    EXPECT_EQ(client->preferences.readText(entry), stored);
    EXPECT_EQ(requests("plan.order"), 1);

    service.control({{"event", "pay_order"}});
    // With the open order paid, nothing can depend on the unreadable fences any more. They are
    // moved to another entry instead of being deleted, and purchases work again.
    EXPECT_EQ(await(client->purchases.restore(2)).stage, none);
    EXPECT_EQ(client->preferences.readText(entry + QStringLiteral("_set_aside_1")), stored);
    EXPECT_EQ(client->buy(2).stage, ordered);
}

TEST_F(ShopTest, HoldsSoManyFencesAndNoMore) {
    auto client = start();
    PlanOrderFences fences(client->storage, client->preferences);
    // The creation time lies far in the past, which does not free a place: old fences count until
    // their purchase is settled.
    const PlanOrderFence fence{.attemptId = QString(32, u'a'), .period = monthPeriod, .createdAtUnixMs = 1};
    Json records = Json::object();
    // Fills 255 places, so that reserve(1) takes the 256th and reserve(2) is refused. Plan 1 needs
    // a new place because the scope of "a" and " b " is another one than that of "A" and "B".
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
