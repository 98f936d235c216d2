#include "commerce/order_record.h"

#include "base/text.h"

namespace vossik {

namespace {

std::optional<OrderStatus> statusNamed(const QString& name) {
    using enum OrderStatus;
    static const std::pair<QStringView, OrderStatus> names[] = {
        {u"pending", pending},     {u"0", pending},           {u"processing", processing},
        {u"1", processing},        {u"cancelled", cancelled}, {u"canceled", cancelled},
        {u"failed", cancelled},    {u"refunded", cancelled},  {u"2", cancelled},
        {u"completed", completed}, {u"paid", completed},      {u"success", completed},
        {u"succeeded", completed}, {u"3", completed},         {u"discounted", discounted},
        {u"4", discounted}};
    const auto found = std::ranges::find(names, name, &std::pair<QStringView, OrderStatus>::first);
    return found == std::end(names) ? std::nullopt : std::optional(found->second);
}

std::optional<double> amountOf(const Json* value) {
    if (value && value->is_number())
        return value->get<double>();
    const std::optional<QString> text = textOf(value);
    return text ? parseReal(*text) : std::nullopt;
}

} // namespace

std::optional<QDateTime> OrderRecord::creationTime() const {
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
    return {.tradeNo = text({"trade_no", "tradeNo", "oid"}),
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
    for (const Json& item : *items)
        if (item.is_object())
            orders.push_back(readOrder(item));
    return orders;
}

} // namespace vossik
