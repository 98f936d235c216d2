/*
 * Turns each wish of the shop into a named request to the service and hands the answer to the
 * readers of the record files. Nothing is kept here between calls. Two methods lean on the session
 * instead: the balance comes from its user information, and the capabilities of the panel are
 * looked up there first, then asked for and added to it. Failures of a request reach the caller,
 * except for the capabilities, where they become an answer of their own.
 */
#include "commerce/commerce_service.h"

#include "base/error.h"
#include "base/text.h"
#include "foundation/refusals.h"

namespace vossik {

CommerceService::CommerceService(ServiceCalls& calls, AccountSession& session)
    : m_calls(calls)
    , m_session(session) {}

Task<std::vector<PlanRecord>> CommerceService::fetchPlans() {
    co_return readPlans(co_await m_calls.request(QStringLiteral("plan.list")));
}

Task<std::optional<std::vector<OrderRecord>>> CommerceService::fetchOrders() {
    co_return readOrders(co_await m_calls.request(QStringLiteral("order.list")));
}

Task<OrderRecord> CommerceService::fetchOrderDetail(QString orderId) {
    const Json answer = co_await m_calls.request(QStringLiteral("order.detail"), {{"oid", orderId}});
    // The order may be wrapped in "order" or be the answer itself. Either way a record comes back,
    // with empty fields where nothing was told, so callers check its numbers and status before
    // they rely on it.
    const Json* order = member(answer, "order");
    co_return readOrder(order && order->is_object() ? *order : answer);
}

Task<CheckoutReply> CommerceService::createPlanOrder(Json order,
                                                     std::function<Task<>(CheckoutReply)> accept) {
    // The reply is read once for `accept`, while the request is still running, and once more for
    // the caller; both see the same fields. The callback holds its own copy of `accept`.
    co_return readCheckoutReply(
        co_await m_calls.request(QStringLiteral("plan.order"), std::move(order),
                                 [accept](const Json& data) { return accept(readCheckoutReply(data)); }));
}

Task<QString> CommerceService::payOrder(QString orderId, Json methodId) {
    const Json answer =
        co_await m_calls.request(QStringLiteral("plan.pay"), {{"oid", orderId}, {"mid", methodId}});
    // An empty link is a valid answer and is passed on. One that is no text fails, so that nobody
    // takes a broken answer for a payment that needs no page.
    const std::optional<QString> link = textOf(member(answer, "url"));
    if (!link)
        throw FormatError(QStringLiteral("plan.pay returned a non-string URL"));
    co_return *link;
}

Task<> CommerceService::cancelOrder(QString orderId) {
    co_await m_calls.request(QStringLiteral("order.cancel"), {{"oid", orderId}});
}

Task<std::vector<PaymentMethodRecord>> CommerceService::fetchPaymentMethods() {
    const Json answer = co_await m_calls.request(QStringLiteral("pay.methods"));
    // Without "items" this passes null, which gives an empty list.
    co_return readPaymentMethods(member(answer, "items"));
}

Task<> CommerceService::checkCoupon(QString code, std::int64_t planId) {
    co_await m_calls.request(QStringLiteral("coupon.check"), {{"code", code}, {"pid", planId}});
}

Task<std::optional<double>> CommerceService::fetchBalance() {
    const Json user = co_await m_session.userInfo();
    // The service counts in hundredths: 1250 becomes 12.5. A missing balance stays none, since 0
    // would look like an empty account.
    const std::optional<double> balance = amountOf(member(user, "balance"));
    co_return balance ? std::optional(*balance / 100) : std::nullopt;
}

Task<Invitation> CommerceService::fetchInviteInfo() {
    const Json reply = co_await m_calls.request(QStringLiteral("invite.info"));
    const Json* codes = member(reply, "codes");
    // The first entry of "codes" wins over a single "code", and an entry that is an object is
    // opened once more: {"codes": [{"code": "K7"}]} gives "K7".
    const Json* code =
        codes && codes->is_array() && !codes->empty() ? &codes->front() : member(reply, "code");
    if (code && code->is_object()) // some panels tell more about it
        code = member(*code, "code");
    // What is missing becomes empty or 0, so the caller cannot tell it from a real zero. The
    // commission is not divided by 100 as the balance is.
    co_return Invitation{.code = asText(code).value_or(QString()),
                         .count = coerceInt(firstMember(reply, {"count", "invite_num"})).value_or(0),
                         .commission =
                             amountOf(firstMember(reply, {"commission", "payback_sum"})).value_or(0)};
}

Task<QString> CommerceService::generateInviteCode() {
    const Json answer = co_await m_calls.request(QStringLiteral("invite.generate"));
    co_return asText(member(answer, "code")).value_or(QString());
}

Task<std::optional<bool>> CommerceService::isPanelCapabilityOn(QString name) {
    // Reads the session anew at each call, so the second use below sees the flags just added. A
    // capability that is missing or no truth value counts as off.
    const auto known = [this, &name] {
        return boolOf(member(m_session.capabilities(), key(name))).value_or(false);
    };
    if (!m_session.capabilities().empty())
        co_return known();
    // After a restart nobody has told them.
    const std::uint64_t generation = m_session.currentGeneration();
    // Stays empty when the service names no capabilities or refuses the question under seal. The
    // answer is then "off" unless the session has learned otherwise meanwhile; other failures give
    // none.
    Json flags = Json::object();
    try {
        const Json answer = co_await m_calls.request(QStringLiteral("system.caps"));
        if (const Json* told = member(answer, "caps"); told && told->is_object())
            flags = *told;
    } catch (const EncryptedHttpException& failure) {
        if (!isSealedRefusal(failure)) // else the service knows of none
            co_return std::nullopt;
    } catch (const std::exception&) {
        co_return std::nullopt;
    }
    // Somebody else may have signed in during the request. The flags would then belong to the
    // former account and must not enter the new session.
    if (generation != m_session.currentGeneration())
        co_return std::nullopt;
    m_session.addCapabilities(flags);
    co_return known();
}

} // namespace vossik
