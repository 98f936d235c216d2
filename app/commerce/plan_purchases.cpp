#include "commerce/plan_purchases.h"

#include "base/error_as.h"
#include "base/text.h"
#include "foundation/redaction.h"
#include "foundation/refusals.h"

namespace vossik {

using namespace std::chrono_literals;
using Stage = PlanPurchase::Stage;
using Step = PlanPurchase::Step;

namespace {

const QString orderAction = QStringLiteral("plan.order");

std::int64_t unixMilliseconds(std::chrono::system_clock::time_point time) {
    return std::chrono::floor<std::chrono::milliseconds>(time.time_since_epoch()).count();
}

// The first request and every repeat are made from the fence: to the service, equal parameters are the same
// operation.
Json orderRequest(std::int64_t planId, const PlanOrderFence& fence) {
    Json request = {{"pid", planId}, {"period", fence.period}};
    if (!fence.couponCode.isEmpty())
        request["coupon"] = fence.couponCode;
    request["operation_id"] = fence.attemptId;
    return request;
}

PlanOrderFence newFence(const PlanChoice& choice, RandomSource& random) {
    PlanOrderFence fence{.attemptId = QString::fromLatin1(random.bytes(24).toBase64(
                             QByteArray::Base64UrlEncoding | QByteArray::OmitTrailingEquals)),
                         .period = trimmed(choice.period),
                         .couponCode = trimmed(choice.coupon)};
    if (!isPlainText(fence.period, 1, 64))
        throw ArgumentError(QStringLiteral("period"));
    if (!isPlainText(fence.couponCode, 0, 512))
        throw ArgumentError(QStringLiteral("coupon code"));
    return fence;
}

Stage stageOf(const PlanOrderFence& fence) {
    return fence.orderId.isEmpty() ? Stage::unknown : Stage::ordered;
}

bool isRefusalOfService(const std::exception_ptr& failure) {
    const auto* refusal = errorAs<EncryptedHttpException>(failure);
    return refusal && isSealedRefusal(*refusal);
}

} // namespace

bool isUncertainOutcome(const std::exception_ptr& failure) {
    const QString text = errorText(failure);
    return text.contains(u"操作结果未知") || text.contains(u"请勿重复提交");
}

PlanPurchases::PlanPurchases(Services services)
    : m_services(std::move(services))
    , m_fences(m_services.storage) {}

Task<QString> PlanPurchases::accountScope() {
    const Json* known = m_services.session.cachedUserInfo();
    const Json user = known ? *known : co_await m_services.session.userInfo();
    for (const char* name : {"email", "name"})
        if (const std::optional<QString> text = readOptionalText(member(user, name)))
            co_return *text;
    throw FormatError(QStringLiteral("the service does not tell whose account this is"));
}

Task<PlanPurchases::Scope> PlanPurchases::scopeOf(std::int64_t planId) {
    const RequestScope request(m_services.generation, m_services.airport);
    const QString account = co_await accountScope();
    request.ensureCurrent();
    co_return Scope{request, planId, PlanOrderFences::scopeKey(request.airportId(), account, planId)};
}

// --- A new purchase ---

Task<PlanPurchase> PlanPurchases::buy(PlanChoice choice) {
    try {
        const Scope scope = co_await scopeOf(choice.planId);
        const PlanOrderFence fence = newFence(choice, m_services.random);
        SingleFlight<PlanPurchase>& purchases = m_purchases[scope.key];
        while (const auto running = purchases.running()) {
            const PlanPurchase purchase = co_await *running;
            // Otherwise somebody only looked for a former one, and there is none.
            if (purchase.stage != Stage::none || purchase.failure)
                co_return purchase;
        }
        co_return co_await purchases.run([=, this] { return buyNow(scope, choice, fence); });
    } catch (const std::exception&) {
        co_return notBought(Step::fence, std::current_exception());
    }
}

Task<PlanPurchase> PlanPurchases::buyNow(Scope scope, PlanChoice choice, PlanOrderFence fence) {
    Step step = Step::fence;
    try {
        if (!fence.couponCode.isEmpty()) {
            step = Step::coupon;
            co_await m_services.commerce.checkCoupon(fence.couponCode, choice.planId);
            step = Step::fence;
        }
        scope.request.ensureCurrent();
        fence.createdAtUnixMs = unixMilliseconds(m_services.clock.now());
        co_await m_fences.reserve(scope.key, fence);
        co_return co_await order(scope, choice, fence);
    } catch (const PlanOrderPending& pending) {
        co_return PlanPurchase{.stage = stageOf(pending.fence)};
    } catch (const std::exception&) {
        co_return notBought(step, std::current_exception());
    }
}

PlanPurchase PlanPurchases::notBought(Step step, std::exception_ptr failure) const {
    log(step == Step::coupon ? "Coupon check failed" : "Submission fence arm failed", failure);
    return {.failure = std::move(failure), .failedStep = step};
}

Task<PlanPurchase> PlanPurchases::order(Scope scope, PlanChoice choice, PlanOrderFence fence) {
    PlanPurchase purchase = co_await submit(scope, fence, "Purchase failed");
    if (purchase.stage != Stage::ordered)
        co_return purchase;
    if (!purchase.balance)
        purchase.balance = choice.balance;
    if (!purchase.amountDue)
        purchase.amountDue = choice.price;
    if (!fence.couponCode.isEmpty()) {
        try {
            const OrderRecord order = co_await m_services.commerce.fetchOrderDetail(purchase.orderId);
            if (order.totalAmount)
                purchase.amountDue = *order.totalAmount / 100;
        } catch (const std::exception&) {
            log("getOrderDetail after coupon failed", std::current_exception());
        }
    }
    constexpr double halfACoin = 0.005;
    const bool isAgreed = purchase.doesBalanceSuffice() && *purchase.amountDue < choice.price + halfACoin;
    if (isAgreed && scope.request.isCurrent()) {
        purchase.payment = co_await pay(purchase.orderId, scope.planId, balanceMethod);
        if (purchase.payment->isPaid == true)
            purchase.stage = Stage::paid;
    }
    co_return purchase;
}

// Sends the order of a fence, also once more after its answer was lost.
Task<PlanPurchase> PlanPurchases::submit(Scope scope, PlanOrderFence fence, const char* failureText) {
    PlanPurchase purchase;
    try {
        const CheckoutReply reply = co_await sendOrder(scope, fence);
        purchase.stage = reply.isPaid ? Stage::paid : Stage::ordered;
        purchase.orderId = reply.orderId;
        purchase.balance = reply.balance;
        purchase.needsRecharge = reply.needsRecharge;
        purchase.methods = reply.methods;
        purchase.amountDue = reply.fullPrice;
        if (!reply.fullPrice && reply.balance && reply.rechargeAmount)
            purchase.amountDue = *reply.balance + *reply.rechargeAmount;
    } catch (const std::exception&) {
        purchase.failure = std::current_exception();
        purchase.failedStep = Step::order;
        log(failureText, purchase.failure);
    }
    if (purchase.failure) {
        const bool isOver = co_await isRefused(scope, fence, purchase.failure);
        purchase.stage = isOver ? Stage::none : Stage::unknown;
        if (isOver)
            co_await clearFence(scope, fence, "Refused order fence clear failed");
    } else if (purchase.stage == Stage::paid) {
        co_await clearFence(scope, fence, "Paid order fence clear failed");
        tellPaid(purchase.orderId.isEmpty() ? fence.attemptId : purchase.orderId);
    }
    co_return purchase;
}

Task<CheckoutReply> PlanPurchases::sendOrder(Scope scope, PlanOrderFence fence) {
    scope.request.ensureCurrent();
    CheckoutReply reply = co_await m_services.commerce.createPlanOrder(
        orderRequest(scope.planId, fence), [this, scope, fence](const CheckoutReply& accepted) {
            return commitOrderId(scope, fence, accepted.orderId);
        });
    if (!reply.isPaid && reply.orderId.isEmpty())
        throw FormatError(QStringLiteral("plan.order returned no order"));
    co_return reply;
}

Task<> PlanPurchases::commitOrderId(Scope scope, PlanOrderFence fence, QString orderId) {
    if (!orderId.isEmpty())
        co_await m_fences.commitOrderId(scope.key, fence.attemptId, orderId);
}

// Whether the service has refused the order for good. Only then it is no longer among the unresolved changes.
Task<bool> PlanPurchases::isRefused(Scope scope, PlanOrderFence fence, std::exception_ptr failure) {
    if (!isRefusalOfService(failure) || isUncertainOutcome(failure))
        co_return false;
    try {
        co_return !co_await m_services.isUnresolved(orderAction, orderRequest(scope.planId, fence));
    } catch (const std::exception&) {
        log("Refused order could not be looked up", std::current_exception());
        co_return false;
    }
}

// --- A former one ---

Task<PlanPurchase> PlanPurchases::restore(std::int64_t planId) {
    try {
        const Scope scope = co_await scopeOf(planId);
        co_return co_await m_purchases[scope.key].run([=, this] { return restoreNow(scope); });
    } catch (const std::exception&) {
        const std::exception_ptr failure = std::current_exception();
        log("Submission fence restore failed", failure);
        co_return PlanPurchase{.stage = Stage::unknown, .failure = failure};
    }
}

Task<PlanPurchase> PlanPurchases::restoreNow(Scope scope) {
    const std::optional<PlanOrderFence> fence = co_await m_fences.read(scope.key);
    if (!fence)
        co_return PlanPurchase();
    co_return co_await resolve(scope, *fence);
}

Task<PlanPurchase> PlanPurchases::resolve(Scope scope, PlanOrderFence fence) {
    if (!fence.orderId.isEmpty()) {
        const PlanPurchase purchase = co_await checkOrder(scope, fence);
        const bool mayBePaid = purchase.failure && !isRefusalOfService(purchase.failure);
        if (purchase.stage != Stage::ordered || mayBePaid ||
            co_await m_services.commerce.isPanelCapabilityOn(QStringLiteral("order_cancel")) != false)
            co_return purchase;
        // An unpaid order that nobody can cancel would block its plan for ever.
        co_await clearFence(scope, fence, "Cleared non-blocking SSP fence failed");
        co_return PlanPurchase();
    }
    if (!co_await m_services.isUnresolved(orderAction, orderRequest(scope.planId, fence))) {
        const std::optional<QString> orderId = co_await findOrder(scope, fence);
        if (orderId && orderId->isEmpty()) {
            co_await clearFence(scope, fence, "Outdated fence clear failed");
            co_return PlanPurchase();
        }
        // A legacy service keeps no operations, but its panel may know an order that comes twice.
        if (!orderId && (!m_services.isLegacy || co_await m_services.commerce.isPanelCapabilityOn(
                                                     QStringLiteral("plan_order_idempotency")) != true))
            co_return PlanPurchase{.stage = Stage::unknown};
        fence.orderId = orderId.value_or(QString());
    }
    if (fence.orderId.isEmpty()) {
        PlanPurchase purchase = co_await submit(scope, fence, "Idempotent order recovery failed");
        if (purchase.stage != Stage::ordered)
            co_return purchase;
        fence.orderId = purchase.orderId;
    }
    co_return co_await checkOrder(scope, fence);
}

// The order to which a fence without a number belongs: an empty text when there is none, nothing while one
// may still come.
Task<std::optional<QString>> PlanPurchases::findOrder(Scope scope, PlanOrderFence fence) {
    constexpr auto clockDifference = 300s;
    constexpr auto longestWay = 10min; // the service takes no request that is older
    const std::int64_t askedAt = unixMilliseconds(m_services.clock.now());
    const auto orders = co_await m_services.commerce.fetchOrders();
    if (!orders)
        throw FormatError(QStringLiteral("order.list returned no list"));
    const qint64 earliest = fence.createdAtUnixMs - std::chrono::milliseconds(clockDifference).count();
    const OrderRecord* newest = nullptr;
    for (const OrderRecord& order : *orders) {
        const std::optional<QDateTime> time = order.creationTime();
        if (order.planId == scope.planId && !order.tradeNo.isEmpty() && time &&
            time->toMSecsSinceEpoch() >= earliest && (!newest || *time > *newest->creationTime()))
            newest = &order;
    }
    if (newest) {
        co_await m_fences.commitOrderId(scope.key, fence.attemptId, newest->tradeNo);
        co_return newest->tradeNo;
    }
    if (askedAt - fence.createdAtUnixMs < std::chrono::milliseconds(longestWay).count())
        co_return std::nullopt;
    co_return QString();
}

Task<PlanPurchase> PlanPurchases::checkOrder(Scope scope, PlanOrderFence fence) {
    PlanPurchase purchase{.stage = Stage::ordered};
    try {
        const OrderRecord order = co_await verifiedOrder(fence.orderId);
        if (order.isSettled())
            purchase.stage = order.isPaid() ? Stage::paid : Stage::none;
        else if (order.status == OrderStatus::processing)
            purchase.stage = Stage::unknown;
    } catch (const std::exception&) {
        purchase.failure = std::current_exception();
        log("Existing order verification failed", purchase.failure);
    }
    if (purchase.stage == Stage::paid || purchase.stage == Stage::none)
        co_await clearFence(scope, fence, "Paid order fence clear failed");
    if (purchase.stage == Stage::paid)
        tellPaid(fence.orderId);
    co_return purchase;
}

// --- Payments ---

Task<OrderPayment> PlanPurchases::pay(QString orderId, std::optional<std::int64_t> planId, Json methodId) {
    return m_payments[orderId].run([=, this] { return payNow(orderId, planId, methodId); });
}

Task<OrderPayment> PlanPurchases::payNow(QString orderId, std::optional<std::int64_t> planId, Json methodId) {
    OrderPayment payment;
    try {
        const QString link = co_await m_services.commerce.payOrder(orderId, methodId);
        if (!link.isEmpty()) {
            payment.page = acceptedPaymentUrl(link);
            if (!payment.page) {
                m_services.log(QStringLiteral("[Payment] refusing non-http(s) payment URL"));
                throw FormatError(QStringLiteral("invalid payment redirect URL"));
            }
            co_return payment;
        }
    } catch (const std::exception&) {
        payment.failure = std::current_exception();
        m_services.log(QStringLiteral("[V2BoardOrder] Create payment order error: ") +
                       redactSensitiveText(payment.failure));
    }
    // Also after a failure, which may be that of the answer alone.
    payment.isPaid = co_await askPaid(orderId, planId);
    co_return payment;
}

Task<std::optional<bool>> PlanPurchases::askPaid(QString orderId, std::optional<std::int64_t> planId) {
    OrderRecord order;
    try {
        order = co_await verifiedOrder(orderId);
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[V2BoardOrder] Payment verification failed: ") +
                       redactSensitiveText(std::current_exception()));
        co_return std::nullopt;
    }
    if (!planId)
        planId = order.planId;
    if (order.isSettled() && planId)
        co_await clearFenceOf(orderId, *planId);
    if (order.isPaid())
        tellPaid(orderId);
    co_return order.status == OrderStatus::processing ? std::nullopt : std::optional(order.isPaid());
}

// An answer that does not say how this very order stands decides nothing.
Task<OrderRecord> PlanPurchases::verifiedOrder(QString orderId) {
    for (int asked = 1;; ++asked) {
        const OrderRecord order = co_await m_services.commerce.fetchOrderDetail(orderId);
        if (!order.status || (!order.tradeNo.isEmpty() && order.tradeNo != orderId))
            throw FormatError(QStringLiteral("order.detail does not tell the order's state"));
        // It has been paid, and the service takes a moment to set the plan up.
        if (order.status != OrderStatus::processing || asked == 5)
            co_return order;
        co_await m_services.clock.sleep(2s);
    }
}

// --- Fences ---

Task<> PlanPurchases::clearFence(Scope scope, PlanOrderFence fence, const char* failureText) {
    try {
        co_await m_fences.clear(scope.key, fence.attemptId);
    } catch (const std::exception&) {
        log(failureText, std::current_exception());
    }
}

Task<> PlanPurchases::clearFenceOf(QString orderId, std::int64_t planId) {
    try {
        const Scope scope = co_await scopeOf(planId);
        const std::optional<PlanOrderFence> fence = co_await m_fences.read(scope.key);
        if (fence && fence->orderId == orderId)
            co_await m_fences.clear(scope.key, fence->attemptId);
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[V2BoardOrder] Paid submission fence clear failed: ") +
                       redactSensitiveText(std::current_exception()));
    }
}

void PlanPurchases::tellPaid(const QString& orderId) {
    if (m_told.insert(orderId).second)
        m_paid.emit(orderId);
}

void PlanPurchases::log(const char* text, const std::exception_ptr& failure) const {
    m_services.log(QStringLiteral("[V2BoardOrderScreen] %1: %2")
                       .arg(QLatin1StringView(text), redactSensitiveText(failure)));
}

} // namespace vossik
