/*
 * Reads orders from JSON whose field names and status words vary. A list goes object by object
 * through `readOrder`, which gathers the numbers, translates the status and keeps the creation
 * time raw, to be interpreted only when `creationTime` is called. Missing values stay none or
 * empty, because purchases are decided upon these records.
 */
#include "commerce/order_record.h"

#include "base/text.h"
#include "commerce/payment_records.h"

namespace vossik {

namespace {

std::optional<OrderStatus> statusNamed(const QString& name) {
    using enum OrderStatus;
    // The names are in lower case because the caller trims and lowers the word first. Failed and
    // refunded orders count as cancelled, which makes them settled but not paid.
    static const std::pair<QStringView, OrderStatus> names[] = {
        {u"pending", pending},     {u"0", pending},           {u"processing", processing},
        {u"1", processing},        {u"cancelled", cancelled}, {u"canceled", cancelled},
        {u"failed", cancelled},    {u"refunded", cancelled},  {u"2", cancelled},
        {u"completed", completed}, {u"paid", completed},      {u"success", completed},
        {u"succeeded", completed}, {u"3", completed},         {u"discounted", discounted},
        {u"4", discounted}};
    // Silence gives none, an unknown word `other`. Such an order is neither open, paid nor
    // settled.
    if (name.isEmpty())
        return std::nullopt;
    const auto found = std::ranges::find(names, name, &std::pair<QStringView, OrderStatus>::first);
    return found == std::end(names) ? other : found->second;
}

// The order of the names matters, since the first usable number becomes `tradeNo`: with an empty
// "trade_no" and an "oid" of "A7", the order is asked for as "A7". Equal numbers may stand here
// twice, which the lookups do not mind.
QStringList numbersOf(const Json& order) {
    QStringList numbers;
    for (const char* name : {"trade_no", "tradeNo", "oid"})
        if (const std::optional<QString> number = readOptionalText(member(order, name));
            number && isPlainText(*number, 1, 512))
            numbers += *number;
    return numbers;
}

} // namespace

std::optional<QDateTime> OrderRecord::creationTime() const {
    // A number is taken as Unix seconds before a date is tried. Qt reads an ISO date without an
    // offset as local time.
    if (const std::optional<std::int64_t> seconds = asInt(&createdAt))
        return QDateTime::fromSecsSinceEpoch(*seconds);
    const QDateTime time = QDateTime::fromString(textOf(&createdAt).value_or(QString()), Qt::ISODate);
    return time.isValid() ? std::optional(time) : std::nullopt;
}

OrderRecord readOrder(const Json& order) {
    const auto text = [&order](std::initializer_list<std::string_view> names) {
        return asText(firstMember(order, names)).value_or(QString());
    };
    const Json* plan = member(order, "plan");
    const Json* createdAt = firstMember(order, {"created_at", "createdAt"});
    const QStringList numbers = numbersOf(order);
    // Empty when no number was usable. Further down, a "plan" object takes precedence over
    // "plan_name", even if it has no name itself.
    return {.tradeNo = numbers.value(0),
            .numbers = numbers,
            .totalAmount = amountOf(firstMember(order, {"total_amount", "totalAmount", "amount"})),
            .status = statusNamed(trimmed(text({"status"})).toLower()),
            .createdAt = createdAt ? *createdAt : Json(),
            .planName = plan && plan->is_object() ? asText(member(*plan, "name")).value_or(QString())
                                                  : text({"plan_name"}),
            .period = text({"period"}),
            .planId = asInt(firstMember(order, {"plan_id", "planId"}))};
}

std::optional<std::vector<OrderRecord>> readOrders(const Json& answer) {
    const Json* items = member(answer, "items");
    if (!items || !items->is_array())
        return std::nullopt;
    std::vector<OrderRecord> orders;
    // Entries that are no objects are dropped. An empty list gives an empty vector and not none,
    // so "no orders" differs from "not told".
    for (const Json& item : *items)
        if (item.is_object())
            orders.push_back(readOrder(item));
    return orders;
}

} // namespace vossik
