/*
 * Checks how JSON from the service and from storage becomes plan, order, payment and fence
 * records. Answers of the service are read leniently: other names and text in place of numbers are
 * accepted, and what cannot be read is left out instead of guessed. Payment links and stored
 * fences are read strictly, so a doubtful link is refused and a wrong fence raises an error that
 * names the member.
 */
#include "base/error.h"
#include "commerce/order_record.h"
#include "commerce/payment_records.h"
#include "commerce/plan_order_fence.h"
#include "commerce/plan_record.h"

#include <gmock/gmock.h>

namespace vossik {

namespace {

// Throws on malformed text, so a slip in a test's own JSON fails loudly and does not pass for a
// missing value.
Json read(const char* text) {
    return parseJsonOrThrow(text);
}

} // namespace

TEST(PlanRecordTest, KeepsWhatCanBeReadOfAPlan) {
    // A price of 0 drops a period, but a fixed_shop plan may cost 0, and its month_price is
    // ignored. A negative price leaves the plan without periods. Fractions are cut off, so 14400.9
    // becomes 14400. The entry with the id "six" and the bare 7 are skipped without harm to the
    // others.
    const auto plans = readPlans(read(R"({"items": [
        {"id": 1.0, "month": 1500, "quarter_price": 0, "year_price": 14400.9, "connector": 3, "content": ["A"]},
        {"id": 2, "purchase_mode": "fixed_shop", "fixed_price": 0, "month_price": 5, "duration_days": 14},
        {"id": 3, "purchase_mode": "fixed_shop", "price": -1},
        {"id": 4, "month_price": "free", "year_price": 300, "device_limit": 9},
        {"id": "5", "purchase_mode": "fixed_shop", "price": "30"},
        {"id": "six", "month_price": 30},
        7
    ]})"));
    QStringList told;
    for (const PlanRecord& plan : plans) {
        QStringList periods;
        for (const PlanPeriod& period : plan.periods)
            periods += QStringLiteral("%1=%2").arg(period.key).arg(period.price);
        // Both texts go into one arg() call, which fills the places in a single pass. With
        // separate calls a "%3" within a name would be replaced too.
        told += QStringLiteral("%1 %2: %3").arg(plan.id).arg(plan.name, periods.join(u' '));
    }
    EXPECT_EQ(told,
              QStringList({QStringLiteral("1 Plan: month_price=1500 year_price=14400"),
                           QStringLiteral("2 Plan: fixed_shop=0"), QStringLiteral("3 Plan: "),
                           QStringLiteral("4 : year_price=300"), QStringLiteral("5 Plan: fixed_shop=30")}));
    EXPECT_EQ(plans[0].content, QStringLiteral("[\"A\"]"));
    EXPECT_EQ(plans[0].deviceLimit, 3);
    EXPECT_EQ(plans[3].deviceLimit, std::nullopt);
}

TEST(OrderRecordTest, AssumesNothingThatTheServiceDidNotSay) {
    using enum OrderStatus;
    // Text is compared without regard to case and outer spaces. A state that is not known becomes
    // other, while null gives no status at all; callers need to tell the two apart.
    const std::pair<const char*, std::optional<OrderStatus>> cases[] = {{R"("Canceled ")", cancelled},
                                                                        {R"("PAID")", completed},
                                                                        {"4", discounted},
                                                                        {"0", pending},
                                                                        {"7", other},
                                                                        {R"("lost")", other},
                                                                        {"null", std::nullopt}};
    for (const auto& [status, expected] : cases)
        EXPECT_EQ(readOrder({{"status", read(status)}}).status, expected) << status;

    // Uses the other names of the members: oid, amount, planId and createdAt. The amount comes as
    // text and still has to give the number 1990.
    const OrderRecord order = readOrder(read(R"({"oid": "T1", "amount": "1990", "plan_name": "Standard",
        "planId": 2, "createdAt": "2027-01-01T10:00:00Z"})"));
    EXPECT_EQ(order.tradeNo, QStringLiteral("T1"));
    EXPECT_EQ(order.totalAmount, 1990);
    EXPECT_EQ(order.planName, QStringLiteral("Standard"));
    EXPECT_EQ(order.planId, 2);
    EXPECT_EQ(order.creationTime()->toSecsSinceEpoch(), 1'798'797'600);
    // Seconds as text and an ISO date have to give the same moment.
    EXPECT_EQ(readOrder({{"created_at", "1798797600"}}).creationTime(), order.creationTime());
    EXPECT_FALSE(readOrder({{"total_amount", "free"}}).totalAmount);
    // An answer without a list is not an empty list. Taking it for one would mean that the user
    // has no orders.
    EXPECT_FALSE(readOrders(Json::object()));
}

TEST(PaymentRecordsTest, TakesOnlyUsableMethodsAndAmounts) {
    // Two of the six can be used: 3.0 becomes the whole number 3, and "x\n" is trimmed to "x". A
    // negative, broken, missing or 129 characters long id drops its entry. A blank icon counts as
    // none.
    const Json methods = {{{"id", "-1"}},
                          {{"id", 3.0}, {"name", " Card "}, {"icon", " "}},
                          {{"id", 2.5}},
                          {{"id", std::string(129, 'a')}},
                          {{"id", "x\n"}, {"icon", "https://a/b.png"}},
                          {{"name", "none"}}};
    const auto read = readPaymentMethods(&methods);
    ASSERT_EQ(read.size(), 2);
    EXPECT_EQ(read[0].id, Json(3));
    EXPECT_EQ(read[0].name, QStringLiteral("Card"));
    EXPECT_FALSE(read[0].icon);
    EXPECT_EQ(read[1].id, Json("x"));

    // The hex escape ends before the z, which is no hex digit, so the text has a control character
    // in its middle and gives no order number. "1" counts as true but "yes" does not, and a
    // negative balance is treated as not told.
    const CheckoutReply reply = readCheckoutReply({{"oid", "a\x01z"},
                                                   {"paid", "1"},
                                                   {"need_recharge", "yes"},
                                                   {"balance", "-1"},
                                                   {"full_price", " 9.5 "}});
    EXPECT_EQ(reply.orderId, QString());
    EXPECT_TRUE(reply.isPaid);
    EXPECT_FALSE(reply.needsRecharge);
    EXPECT_EQ(reply.balance, std::nullopt);
    EXPECT_EQ(reply.fullPrice, 9.5);
}

TEST(PaymentRecordsTest, OpensOnlySecurePagesWithoutALogin) {
    // Exactly 4096 characters are still accepted; the list of refused links below adds one more to
    // find the limit.
    const QString longest = QStringLiteral("https://pay.example/").leftJustified(4096, u'a');
    for (const QString& link : {QStringLiteral("HTTPS://pay.example/a?b=c"), longest})
        EXPECT_TRUE(acceptedPaymentUrl(link)) << link.toStdString();
    // Characters that are not allowed in a link are encoded, not refused, as long as they stand in
    // the query. A space in the host is refused.
    EXPECT_EQ(acceptedPaymentUrl(QStringLiteral("https://pay.example/?a=Plan A|{1}"))->toEncoded(),
              "https://pay.example/?a=Plan%20A%7C%7B1%7D");
    for (const QString& link :
         {QString(), longest + u'a', QStringLiteral("http://pay.example"), QStringLiteral("https:///a"),
          QStringLiteral("https://me@pay.example"), QStringLiteral("file:///etc/passwd"),
          QStringLiteral("https://pay.example:a/"), QStringLiteral("https://pay example/"),
          QStringLiteral("javascript:alert(1)")})
        EXPECT_FALSE(acceptedPaymentUrl(link)) << link.toStdString();
}

TEST(PlanOrderFenceTest, NamesWhatIsWrongInARecord) {
    // The valid record has to come back unchanged. An empty coupon code is allowed, while an empty
    // period is not.
    const Json good = {{"attempt_id", "0123456789abcdef"},
                       {"period", "month_price"},
                       {"created_at_unix_ms", 1},
                       {"coupon_code", ""},
                       {"order_id", "T1"}};
    EXPECT_EQ(PlanOrderFence::fromJson(good).toJson(), good);
    const std::tuple<const char*, Json, const char*> cases[] = {
        {"attempt_id", "short", "invalid plan order attempt id"},
        {"period", "", "invalid plan order period"},
        {"created_at_unix_ms", 0, "invalid plan order creation time"},
        {"coupon_code", 5, "invalid plan order coupon code"},
        {"order_id", "a\tb", "invalid plan order id"}};
    // Each case spoils one member of a valid record, so the message can only come from that
    // member. ADD_FAILURE() does not throw, so the remaining cases still run.
    for (const auto& [name, value, error] : cases) {
        Json wrong = good;
        wrong[name] = value;
        try {
            PlanOrderFence::fromJson(wrong);
            ADD_FAILURE() << name;
        } catch (const FormatError& failure) {
            EXPECT_STREQ(failure.what(), error);
        }
    }
}

} // namespace vossik
