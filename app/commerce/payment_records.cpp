/*
 * Checks and converts what the service says of payments before others act on it. The reply to an
 * order is put together from the small readers for truths, amounts and methods, while `amountOf`
 * and `isPlainText` also serve the orders and the fences. Unusable values become empty, none or
 * false and raise no failure, so callers have to test the fields they need.
 */
#include "commerce/payment_records.h"

#include "base/text.h"

#include <algorithm>
#include <cmath>

namespace vossik {

namespace {

// 9007199254740991: up to here a double holds every integer exactly, so two identifiers cannot
// fall together.
constexpr std::int64_t largestExactInteger = (std::int64_t(1) << 53) - 1;

// Null for what cannot name a payment method.
Json methodId(const Json* value) {
    if (!value)
        return {};
    if (value->is_number()) {
        // Fractions such as 2.5 and numbers beyond the limit are turned down before the conversion
        // to an integer.
        const double number = value->get<double>();
        if (number != std::trunc(number) || std::abs(number) > double(largestExactInteger))
            return {};
        return *asInt(value);
    }
    const QString text = trimmed(textOf(value).value_or(QString()));
    return isPlainText(text, 1, 128) && text != u"-1" ? Json(text) : Json();
}

// Only a clear yes counts, since "paid" is read with this: 1 and "TRUE" are true, while 2, "yes"
// and a missing field are false.
bool truthIn(const Json& reply, const char* name) {
    const Json* value = member(reply, name);
    if (!value)
        return false;
    if (value->is_number())
        return value->get<double>() == 1;
    const QString text = trimmed(textForm(*value)).toLower();
    return text == u"true" || text == u"1";
}

// A negative or infinite amount is treated as not told; 0 is kept.
std::optional<double> amountIn(const Json& reply, const char* name) {
    const std::optional<double> amount = amountOf(member(reply, name));
    return amount && std::isfinite(*amount) && *amount >= 0 ? amount : std::nullopt;
}

} // namespace

// Leaves sign and unit alone: "12.5" and 12.5 give the same, and callers divide where the service
// counts in hundredths.
std::optional<double> amountOf(const Json* value) {
    if (value && value->is_number())
        return value->get<double>();
    const std::optional<QString> text = textOf(value);
    return text ? parseReal(*text) : std::nullopt;
}

bool isPlainText(QStringView text, qsizetype shortest, qsizetype longest) {
    // Lengths are in UTF-16 units, so an emoji takes two. With a `shortest` of 0 an empty text
    // passes.
    return text.size() >= shortest && text.size() <= longest &&
           std::ranges::none_of(text, [](QChar c) { return c.unicode() < 32 || c.unicode() == 127; });
}

std::vector<PaymentMethodRecord> readPaymentMethods(const Json* list) {
    std::vector<PaymentMethodRecord> methods;
    if (!list || !list->is_array())
        return methods;
    // The identifier alone decides whether a method is kept; without a name it is listed with an
    // empty one.
    for (const Json& entry : *list)
        if (Json id = methodId(member(entry, "id")); !id.is_null())
            methods.push_back({.id = std::move(id),
                               .name = readOptionalText(member(entry, "name")).value_or(QString()),
                               .icon = readOptionalText(member(entry, "icon"))});
    return methods;
}

CheckoutReply readCheckoutReply(const Json& reply) {
    // An unusable number becomes empty and does not fail here, because the reply may still say
    // that the order is paid.
    const QString orderId = trimmed(textOf(member(reply, "oid")).value_or(QString()));
    return {.orderId = isPlainText(orderId, 1, 512) ? orderId : QString(),
            .isPaid = truthIn(reply, "paid"),
            .needsRecharge = truthIn(reply, "need_recharge"),
            .rechargeAmount = amountIn(reply, "recharge_amount"),
            .fullPrice = amountIn(reply, "full_price"),
            .balance = amountIn(reply, "balance"),
            .methods = readPaymentMethods(member(reply, "methods"))};
}

std::optional<QUrl> acceptedPaymentUrl(const QString& link) {
    if (link.isEmpty() || link.size() > 4096)
        return std::nullopt;
    const QUrl url(link); // encodes what many gateways leave as it is, such as blanks
    if (!url.isValid() || url.scheme() != u"https" || url.host().isEmpty() || !url.userInfo().isEmpty())
        return std::nullopt;
    return url;
}

} // namespace vossik
