// Plans, orders, payments and invitations. The page where an order is paid belongs to the gateway; here it is
// the service's own, with one button.
//
// Events: {"event": "change_shop", "set": {…}} changes any member of the shop: "plans", "coupons" (percent by
// code), "methods", the address of the "gateway", "pays_at_once", which takes the money with the order,
// "hides_price", which leaves the full price out of the answer to it, "hides_empty_list", which answers
// nothing to who has no orders, or "open_order", the number of an order that is given in place of a new one.
// {"event": "pay_order"} does what a user does at the gateway, for the newest order or "oid".
#include "backend.h"

namespace standin {

namespace {
// Sells plans to accounts. An order is made with status 0 and leaves it once, to 3 when paid or to
// 2 when cancelled. Payment comes from the balance, from the gateway page or from an event, and
// these ways meet in complete, which gives the account its plan and records the payment. Plans,
// coupons, orders and payments lie together under "shop" in the state, while the balance and what
// was bought lie in the account. Amounts are whole hundredths and are divided by 100 only for
// showing.
constexpr int64_t day = 24 * 60 * 60;
// Plans count their traffic in this unit, accounts in bytes: 200 becomes 214748364800.
constexpr int64_t gibibyte = 1024 * 1024 * 1024;

Json& shop(Backend& backend) {
    return backend.state["shop"];
}

// Throws when there is no such plan, so callers need not test the result. It is a copy, which
// later changes to the shop do not reach.
Json planOf(Backend& backend, int64_t id) {
    for (const Json& plan : shop(backend)["plans"]) {
        if (numberOf(plan, "id") == id) {
            return plan;
        }
    }
    throw Refusal{4004, "套餐不存在或已下架"};
}

Json& orderOf(const Call& call) {
    Json& orders = shop(call.backend)["orders"];
    const auto order = orders.find(textOf(call.parameters, "oid"));
    // Another account's order is refused just like one that does not exist, so the answer does not
    // tell the two apart.
    if (order == orders.end() || textOf(*order, "email") != call.account) {
        throw Refusal{4004, "订单不存在"};
    }
    return *order;
}

// What the user gets, and when he got it.
void complete(Backend& backend, Json& order, const Json& method) {
    // Guards against giving the plan twice, for example when the gateway's form is sent again, and
    // against paying a cancelled order.
    if (numberOf(order, "status") != 0) {
        backend.complain("a payment of an order that is not to be paid");
        return;
    }
    const Json plan = planOf(backend, numberOf(order, "plan_id"));
    // Days for each period, under the same names as the price members of a plan. A period that is
    // not here, such as "onetime_price", sets "expired_at" to 0 below.
    static const std::map<std::string, int> lengths = {{"month_price", 30},      {"quarter_price", 90},
                                                       {"half_year_price", 180}, {"year_price", 365},
                                                       {"two_year_price", 730},  {"three_year_price", 1095}};
    const auto length = lengths.find(textOf(order, "period"));
    Json& user = backend.state["accounts"][textOf(order, "email")];
    // Renewing the same plan adds to the time that is left: with 10 days to go, "month_price"
    // gives 40 from now. If the plan has run out, or is another one, counting begins now.
    const int64_t begin =
        user["plan_id"] == plan["id"] ? std::max(backend.now(), numberOf(user, "expired_at")) : backend.now();
    user.update({{"plan_id", plan["id"]},
                 {"plan_name", plan["name"]},
                 {"expired_at", length == lengths.end() ? 0 : begin + length->second * day},
                 {"total", numberOf(plan, "transfer_enable") * gibibyte},
                 {"upload", 0},
                 {"download", 0},
                 {"subscription_expired", false},
                 {"quota_exceeded", false}});
    // Paying does not lift a ban.
    if (textOf(user, "access") != "banned") {
        user["access"] = "active";
    }
    order["status"] = 3;
    order["paid_at"] = backend.now();
    // The method is -1 for the balance and "gateway" for the page or the event.
    shop(backend)["payments"].push_back({{"oid", order["trade_no"]}, {"mid", method}});
    backend.raiseGeneration(user);
}

void payFromBalance(Backend& backend, Json& order) {
    Json& user = backend.state["accounts"][textOf(order, "email")];
    const int64_t balance = numberOf(user, "balance");
    const int64_t amount = numberOf(order, "total_amount");
    // A balance equal to the amount is enough and leaves 0.
    if (balance < amount) {
        throw Refusal{4005, "余额不足"};
    }
    user["balance"] = balance - amount;
    complete(backend, order, -1);
}

Json listPlans(const Call& call) {
    return {{"items", shop(call.backend)["plans"]}};
}

// Gives the percentage taken off, not the price, and refuses an unknown code.
int64_t discount(const Call& call, const std::string& code) {
    const Json& coupons = shop(call.backend)["coupons"];
    if (!coupons.contains(code)) {
        throw Refusal{4006, "优惠券无效"};
    }
    return numberOf(coupons, code.c_str());
}

Json checkCoupon(const Call& call) {
    // Called for its refusal of an unknown plan; the result is not needed.
    planOf(call.backend, numberOf(call.parameters, "pid"));
    return {{"percent", discount(call, textOf(call.parameters, "code"))}};
}

Json orderPlan(const Call& call) {
    const Json plan = planOf(call.backend, numberOf(call.parameters, "pid"));
    const std::string period = textOf(call.parameters, "period");
    // The period is itself the name of the price member, except that "fixed_shop" is priced by
    // "fixed_price". A missing price gives -1 and is refused below: Standard has no
    // "half_year_price", so it cannot be bought for half a year. A price of 0 passes.
    const int64_t price = numberOf(plan, period == "fixed_shop" ? "fixed_price" : period.c_str(), -1);
    if (price < 0) {
        throw Refusal{4004, "该周期无法购买"};
    }
    if (flagOf(plan, "sold_out")) {
        throw Refusal{4007, "该套餐已售罄"};
    }
    const std::string coupon = textOf(call.parameters, "coupon");
    // Multiplies before dividing, in whole numbers, so a fraction of a hundredth is dropped. With
    // 20 percent off, 3050 becomes 3050 * 80 / 100 = 2440.
    const int64_t reduced = coupon.empty() ? price : price * (100 - discount(call, coupon)) / 100;

    Json& orders = shop(call.backend)["orders"];
    const std::string attempt = textOf(call.parameters, "operation_id");
    for (const auto& [id, order] : orders.items()) {
        // An order made without an "operation_id" has an empty attempt, and two such orders must
        // not be taken for the same one.
        if (!attempt.empty() && textOf(order, "attempt") == attempt) {
            if (call.operation.empty()) { // an older service knows nothing else by which to tell
                return {{"oid", id}, {"paid", false}};
            }
            // Only a complaint: the loop goes on and an order is still given below.
            call.backend.complain("one attempt to order a plan as two operations");
        }
    }
    std::string id = textOf(shop(call.backend), "open_order");
    if (id.empty()) {
        // The time followed by a number that grows with the orders, so two orders within one
        // second differ. At 1700000000 with 3 orders kept, the id is "17000000001003".
        id = std::to_string(call.backend.now()) + std::to_string(1000 + orders.size());
        orders[id] = {{"trade_no", id},
                      {"email", call.account},
                      {"attempt", attempt},
                      {"plan_id", plan["id"]},
                      {"plan_name", plan["name"]},
                      {"period", period},
                      {"total_amount", reduced},
                      {"status", 0},
                      {"created_at", call.backend.now()}};
    }
    // Remembered for "pay_order" without "oid"; an order given through "open_order" counts as the
    // newest too.
    shop(call.backend)["newest"] = id;
    const int64_t balance = numberOf(call.user(), "balance");
    // Read from the order and not from the price worked out above, since an "open_order" has its
    // own amount.
    const int64_t amount = numberOf(orders[id], "total_amount");
    if (flagOf(shop(call.backend), "pays_at_once") && balance >= amount) {
        payFromBalance(call.backend, orders[id]);
        return {{"oid", id}, {"paid", true}};
    }
    // With an amount of 4000 and a balance of 1500, "recharge_amount" is 25.0 and "balance" is
    // 15.0. When the balance covers the order, the difference is held at 0 instead of going
    // negative.
    Json reply = {{"oid", id},
                  {"paid", false},
                  {"need_recharge", balance < amount},
                  {"recharge_amount", double(std::max<int64_t>(amount - balance, 0)) / 100},
                  {"balance", double(balance) / 100},
                  {"methods", shop(call.backend)["methods"]}};
    // The full price is the one before the coupon.
    if (!flagOf(shop(call.backend), "hides_price")) {
        reply["full_price"] = double(price) / 100;
    }
    return reply;
}

// Takes the order by value, so the members are erased from the copy and the stored order keeps
// them. orderOf and the search for a repeated attempt depend on them.
Json shown(Json order) {
    order.erase("email");
    order.erase("attempt");
    return order;
}

Json listOrders(const Call& call) {
    Json list = Json::array();
    for (const auto& [id, order] : shop(call.backend)["orders"].items()) {
        if (textOf(order, "email") == call.account) {
            // Putting each one in front turns the order of the store around; as the ids begin with
            // the time, newer orders come first.
            list.insert(list.begin(), shown(order));
        }
    }
    // The answer then lacks "items" altogether, instead of holding an empty list.
    if (list.empty() && flagOf(shop(call.backend), "hides_empty_list")) {
        return Json::object();
    }
    return {{"items", list}};
}

Json showOrder(const Call& call) {
    return {{"order", shown(orderOf(call))}};
}

Json listMethods(const Call& call) {
    return {{"items", shop(call.backend)["methods"]}};
}

Json payOrder(const Call& call) {
    Json& order = orderOf(call);
    if (numberOf(order, "status") != 0) {
        throw Refusal{4008, "订单已支付或已取消"};
    }
    const Json method = call.parameters.value("mid", Json());
    // The balance is method -1 and is settled at once, so there is no address to open. Any other
    // "mid", or none, leads to the gateway and leaves the order unpaid for now.
    if (method == -1) {
        payFromBalance(call.backend, order);
        return {{"url", ""}};
    }
    // The order's number goes at the end of the address, where gateway looks for it.
    return {{"url", shop(call.backend).value("gateway", call.backend.origin + "/gateway/") +
                        textOf(order, "trade_no")}};
}

Json cancelOrder(const Call& call) {
    Json& order = orderOf(call);
    if (numberOf(order, "status") != 0) {
        throw Refusal{4008, "订单已支付或已取消"};
    }
    // From here on payOrder, cancelOrder and complete turn the order away, and the gateway calls
    // it settled.
    order["status"] = 2;
    return Json::object();
}

Json invitation(const Call& call) {
    const Json& user = call.user();
    return {{"codes", user.value("invite_codes", Json::array())},
            {"count", user.value("invited", 0)},
            {"commission", user.value("commission", 0.0)}};
}

Json makeInviteCode(const Call& call) {
    const std::string code = randomHex(4);
    // The new code comes first and the former ones stay behind it.
    Json codes = {code};
    for (const Json& former : call.user().value("invite_codes", Json::array())) {
        codes.push_back(former);
    }
    call.user()["invite_codes"] = codes;
    return {{"code", code}};
}

// Without a button there is no form. The form names no address, so the browser posts it to the
// page's own one, which is why gateway is entered for both GET and POST.
WebReply gatewayPage(const std::string& text, const std::string& button = {}) {
    return {"<!doctype html><meta charset=utf-8><title>Payment</title>"
            "<body style='font:18px sans-serif;text-align:center;margin:15vh auto'><p>" +
                text + "</p>" +
                (button.empty() ? ""
                                : "<form method=post><button style='font-size:20px;padding:12px 32px'>" +
                                      button + "</button></form>"),
            200, "text/html"};
}

WebReply gateway(Backend& backend, const WebRequest& request) {
    Json& orders = shop(backend)["orders"];
    const auto order = orders.find(request.path.substr(request.path.rfind('/') + 1));
    if (order == orders.end()) {
        return notFound();
    }
    if (numberOf(*order, "status") == 0 && request.method == "POST") {
        // Changes the status in place, so the test below sees it and this same request answers
        // with the settled page.
        complete(backend, *order, "gateway");
        backend.save();
    }
    if (numberOf(*order, "status") != 0) {
        return gatewayPage("This order is settled. You can close this page.");
    }
    const int64_t amount = numberOf(*order, "total_amount");
    // Adding 100 and cutting off the first digit keeps two digits: 1505 gives 105, then "05", and
    // the button says 15.05.
    const std::string cents = std::to_string(100 + amount % 100).substr(1);
    return gatewayPage(textOf(*order, "plan_name"), "Pay ¥" + std::to_string(amount / 100) + "." + cents);
}

Json changeShop(Backend& backend, const Json& command) {
    // Replaces whole members: setting "coupons" drops the former codes, while members that are not
    // named stay.
    shop(backend).update(command.at("set"));
    return Json::object();
}

Json payNewest(Backend& backend, const Json& command) {
    const std::string id = command.value("oid", textOf(shop(backend), "newest"));
    // An unknown number makes at() throw, where [] would add an empty order.
    complete(backend, shop(backend)["orders"].at(id), "gateway");
    return Json::object();
}

// Prices are in hundredths, and a period without a price cannot be ordered. The contents differ in
// form on purpose of variety in what a client has to show: a JSON list, HTML, plain text, and none
// at all.
const Json plans = {
    {{"id", 1},
     {"name", "Standard"},
     {"transfer_enable", 200},
     {"month_price", 1500},
     {"quarter_price", 4000},
     {"year_price", 14400},
     {"device_limit", 3},
     {"content", R"([{"feature":"All nodes in 8 countries"},{"feature":"Streaming services"}])"}},
    {{"id", 2},
     {"name", "Premium"},
     {"transfer_enable", 1024},
     {"month_price", 3050},
     {"half_year_price", 16800},
     {"year_price", 30000},
     {"device_limit", 10},
     {"speed_limit_mbps", 1000},
     {"content", "<p>Everything in Standard</p><br/>Fast lanes; ✓ Answers within the hour"}},
    {{"id", 3},
     {"name", "Travel pass"},
     {"transfer_enable", 30},
     {"purchase_mode", "fixed_shop"},
     {"fixed_price", 990},
     {"duration_days", 14},
     {"expire_days", 14},
     {"content", "For two weeks abroad"}},
    {{"id", 4}, {"name", "Traffic for ever"}, {"transfer_enable", 500}, {"onetime_price", 9900}}};
} // namespace

Subject subjects::shop() {
    return {.state = {{"shop",
                       {{"plans", plans},
                        {"coupons", {{"WELCOME", 20}}},
                        {"methods", {{{"id", 1}, {"name", "Card"}}, {{"id", 2}, {"name", "Alipay"}}}},
                        {"orders", Json::object()},
                        {"payments", Json::array()}}}},
            .actions = {{"plan.list", listPlans},
                        {"coupon.check", checkCoupon},
                        {"plan.order", orderPlan},
                        {"order.list", listOrders},
                        {"order.detail", showOrder},
                        {"pay.methods", listMethods},
                        {"plan.pay", payOrder},
                        {"order.cancel", cancelOrder},
                        {"invite.info", invitation},
                        {"invite.generate", makeInviteCode}},
            .paths = {{"GET /gateway/", gateway}, {"POST /gateway/", gateway}},
            .events = {{"change_shop", changeShop}, {"pay_order", payNewest}}};
}

} // namespace standin
