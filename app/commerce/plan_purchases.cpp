#include "commerce/plan_purchases.h"

#include "api/encrypted_http_client.h"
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

// Whether the order may still reach the service, which takes no request that is older.
bool isOnItsWay(const PlanOrderFence& fence, std::int64_t time) {
    return time - fence.createdAtUnixMs < std::chrono::milliseconds(10min).count();
}

// Whether money for the order may be on its way: a gateway takes its time to tell the service.
bool isBeingPaid(const PlanOrderFence& fence, std::int64_t time) {
    return time - fence.paymentAtUnixMs < std::chrono::milliseconds(30min).count();
}

// Whether the plan was ordered, or its payment begun, within a day.
bool isRecent(const PlanOrderFence& fence, std::int64_t time) {
    return time - std::max(fence.createdAtUnixMs, fence.paymentAtUnixMs) <
           std::chrono::milliseconds(24h).count();
}

// The order of the wish for which the fence stands; null when it is not among these.
const OrderRecord* findOwn(const std::vector<OrderRecord>& orders, std::int64_t planId,
                           const PlanOrderFence& fence) {
    constexpr std::chrono::milliseconds clockDifference = 5min;
    const OrderRecord* own = nullptr;
    std::tuple<bool, bool, std::optional<QDateTime>> best;
    for (const OrderRecord& order : orders) {
        if (order.isNamed(fence.orderId) && order.mayBeOf(planId))
            return &order;
        if (order.planId != planId || order.numbers.isEmpty())
            continue;
        const std::optional<QDateTime> time = order.creationTime();
        const bool isNew = fence.knownOrders && !order.isNamedIn(*fence.knownOrders);
        // Without a list of the orders before it, the time must do.
        const bool isRecent = !fence.knownOrders && time &&
                              time->toMSecsSinceEpoch() >= fence.createdAtUnixMs - clockDifference.count();
        const std::tuple rank(isNew, order.isOpen(), time);
        if ((isNew || isRecent || order.isOpen()) && (!own || rank > best)) {
            own = &order;
            best = rank;
        }
    }
    return own;
}

bool isRefusalOfService(const std::exception_ptr& failure) {
    const auto* refusal = errorAs<EncryptedHttpException>(failure);
    return refusal && isSealedRefusal(*refusal);
}

// The change has not left this machine: else its outcome would be uncertain.
bool isUnsent(const std::exception_ptr& failure) {
    return failure && !isUncertainOutcome(failure) &&
           (isNetworkFailure(failure) || errorAs<ProviderV3ContractIncompatibility>(failure));
}

} // namespace

PlanPurchases::PlanPurchases(Services services)
    : m_services(std::move(services))
    , m_fences(m_services.storage, m_services.preferences) {}

Task<QString> PlanPurchases::accountScope() {
    // What a sign-in told may lack the address, which the service tells later: the name must stay the same.
    const Json* known = m_services.session.cachedUserInfo();
    const bool isComplete = known && readOptionalText(member(*known, "email"));
    const Json user = isComplete ? *known : co_await m_services.session.userInfo();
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

std::int64_t PlanPurchases::now() const {
    return unixMilliseconds(m_services.clock.now());
}

// --- Which order belongs to a wish ---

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
    const std::optional<PlanOrderFence> fence = co_await readFence(scope);
    if (!fence)
        co_return PlanPurchase();
    PlanPurchase purchase = co_await resolve(scope, *fence);
    purchase.mayBePaid = isBeingPaid(*fence, now());
    // Whoever comes back after a day has seen that it was paid, and wants the plan again.
    if (purchase.stage == Stage::paid && !isRecent(*fence, now()))
        co_return PlanPurchase();
    co_return purchase;
}

Task<std::optional<PlanOrderFence>> PlanPurchases::readFence(Scope scope) {
    std::optional<PlanOrderFence> fence;
    std::exception_ptr failure;
    try {
        fence = co_await m_fences.read(scope.key);
    } catch (const Error&) {
        failure = std::current_exception();
    }
    if (failure) {
        // They came from another computer. What they guard is an open order, if anything.
        if (co_await canCancel() != false &&
            std::ranges::any_of((co_await listOrders(scope)).value_or(Orders()), &OrderRecord::isOpen))
            std::rethrow_exception(failure);
        log("Unreadable submission fences set aside", failure);
        co_await m_fences.setAside();
    }
    if (fence && std::max(fence->createdAtUnixMs, fence->paymentAtUnixMs) > now()) { // the clock was wrong
        fence->createdAtUnixMs = std::min(fence->createdAtUnixMs, now());
        fence->paymentAtUnixMs = std::min(fence->paymentAtUnixMs, now());
        co_await m_fences.update(scope.key, *fence);
    }
    co_return fence;
}

// Looks for the order of the fence, and clears the fence when the wish has come to its end. When the fence
// stays although the plan can be bought, its order is one that cannot be cancelled, or there is none as yet:
// the same wish is then the same order.
Task<PlanPurchase> PlanPurchases::resolve(Scope scope, PlanOrderFence fence) {
    bool isKnown = !fence.orderId.isEmpty();
    if (isKnown) {
        std::optional<OrderRecord> order;
        std::exception_ptr failure;
        try {
            order = co_await verifiedOrder(fence.orderId);
        } catch (const std::exception&) {
            failure = std::current_exception();
            log("Existing order verification failed", failure);
        }
        if (order && order->mayBeOf(scope.planId))
            co_return co_await conclude(scope, fence, *order, isKnown);
        // What never fits does not block the plan for ever.
        const bool isUseless = errorAs<FormatError>(failure) && !isOnItsWay(fence, now());
        if (failure && !isRefusalOfService(failure) && !isUseless)
            co_return PlanPurchase{.stage = Stage::ordered, .failure = failure};
        if (order) { // the number came with the answer to another purchase
            isKnown = false;
            fence.orderId.clear();
            co_await m_fences.update(scope.key, fence);
        }
    }
    const std::int64_t askedAt = now();
    const Orders orders = (co_await listOrders(scope)).value_or(Orders());
    if (const OrderRecord* own = findOwn(orders, scope.planId, fence)) {
        if (!own->isNamed(fence.orderId)) {
            fence.orderId = own->tradeNo;
            co_await m_fences.update(scope.key, fence);
        }
        co_return co_await conclude(scope, fence, *own, isKnown);
    }
    const bool mayBeOpen =
        std::ranges::any_of(orders, [](const OrderRecord& order) { return order.isOpen() && !order.planId; });
    if (mayBeOpen && co_await canCancel() != false)
        co_return PlanPurchase{.stage = Stage::unknown};
    if (fence.orderId.isEmpty() && co_await canRepeat(scope, fence))
        co_return PlanPurchase();
    if (isOnItsWay(fence, askedAt))
        co_return PlanPurchase{.stage = stageOf(fence)};
    co_await clearFence(scope, fence, "Outdated fence clear failed");
    co_return PlanPurchase();
}

// Whoever knew of the order before has had his time to pay it.
Task<PlanPurchase> PlanPurchases::conclude(Scope scope, PlanOrderFence fence, OrderRecord order,
                                           bool isKnown) {
    PlanPurchase purchase{.stage = Stage::ordered};
    const bool isStateKnown = order.status && order.status != OrderStatus::other;
    if (isStateKnown && order.mayBeFor(fence.period))
        purchase.orderId = fence.orderId;
    if (order.totalAmount)
        purchase.amountDue = *order.totalAmount / 100;
    // One that nobody can pay, or cancel, would block its plan for ever.
    const bool isAtWork = order.status == OrderStatus::processing;
    const bool isOver = isAtWork       ? !isRecent(fence, now())
                        : isStateKnown ? order.isSettled()
                                       : !isOnItsWay(fence, now());
    if (order.isPaid())
        purchase.stage = Stage::paid;
    else if (isAtWork && !isOver)
        purchase.stage = Stage::unknown;
    else if (isOver ||
             (isStateKnown && isKnown && !isBeingPaid(fence, now()) && co_await canCancel() == false))
        purchase.stage = Stage::none;
    if (isOver)
        co_await clearFence(scope, fence, "Paid order fence clear failed");
    if (purchase.stage == Stage::paid)
        tellPaid(fence.orderId);
    co_return purchase;
}

// Whether the service would know that it is the same order.
Task<bool> PlanPurchases::canRepeat(Scope scope, PlanOrderFence fence) {
    if (co_await m_services.isUnresolved(orderAction, orderRequest(scope.planId, fence)))
        co_return true;
    // A legacy service keeps no operations, but its panel may know an order that comes twice.
    co_return m_services.isLegacy&& co_await m_services.commerce.isPanelCapabilityOn(
        QStringLiteral("plan_order_idempotency")) == true;
}

Task<std::optional<bool>> PlanPurchases::canCancel() {
    return m_services.commerce.isPanelCapabilityOn(QStringLiteral("order_cancel"));
}

// Fails when somebody else has signed in meanwhile, whose orders say nothing about this purchase.
Task<std::optional<PlanPurchases::Orders>> PlanPurchases::listOrders(Scope scope) {
    scope.request.ensureCurrent();
    return m_services.commerce.fetchOrders();
}

// --- A press on Buy ---

Task<PlanPurchase> PlanPurchases::buy(PlanChoice choice) {
    try {
        const Scope scope = co_await scopeOf(choice.planId);
        const PlanOrderFence wish = newFence(choice, m_services.random);
        SingleFlight<PlanPurchase>& purchases = m_purchases[scope.key];
        while (const auto running = purchases.running()) {
            const PlanPurchase purchase = co_await *running;
            // Otherwise somebody only looked for a former one, and there is none.
            if (purchase.stage != Stage::none || purchase.failure)
                co_return purchase;
        }
        co_return co_await purchases.run([=, this] { return buyNow(scope, choice, wish); });
    } catch (const std::exception&) {
        co_return notBought(Step::fence, std::current_exception());
    }
}

Task<PlanPurchase> PlanPurchases::buyNow(Scope scope, PlanChoice choice, PlanOrderFence wish) {
    const std::int64_t askedAt = now();
    std::optional<PlanOrderFence> former = co_await readFence(scope);
    if (former) {
        PlanPurchase purchase = co_await resolve(scope, *former);
        if (!former->isSameWish(wish))
            purchase.orderId.clear();
        purchase.mayBePaid = isBeingPaid(*former, now());
        if (purchase.stage != Stage::none)
            co_return purchase;
        former = co_await m_fences.read(scope.key);
        if (former && !former->orderId.isEmpty()) {
            co_await clearFence(scope, *former, "Abandoned order fence clear failed");
            former.reset();
        }
    }
    if (!former)
        co_return co_await orderNew(scope, choice, wish);
    const bool mayStillCome = isOnItsWay(*former, askedAt);
    if (!former->isSameWish(wish)) {
        if (mayStillCome)
            co_return PlanPurchase{.stage = Stage::unknown};
        co_await clearFence(scope, *former, "Outdated fence clear failed");
        co_return co_await orderNew(scope, choice, wish);
    }
    former->createdAtUnixMs = now();
    co_await m_fences.update(scope.key, *former);
    PlanPurchase purchase = co_await order(scope, choice, *former, co_await ordersBefore(scope));
    // The service does not take it again, or is stuck with it, and may have carried out this repeat: a list
    // of ten minutes later tells.
    if (purchase.stage == Stage::unknown && !mayStillCome && isRefusalOfService(purchase.failure))
        co_await forgetOperation(scope, *former);
    co_return purchase;
}

Task<PlanPurchase> PlanPurchases::orderNew(Scope scope, PlanChoice choice, PlanOrderFence fence) {
    if (!fence.couponCode.isEmpty()) {
        try {
            co_await m_services.commerce.checkCoupon(fence.couponCode, scope.planId);
        } catch (const std::exception&) {
            co_return notBought(Step::coupon, std::current_exception());
        }
    }
    const std::optional<Orders> before = co_await ordersBefore(scope);
    if (before) {
        fence.knownOrders.emplace();
        for (const OrderRecord& order : *before)
            *fence.knownOrders += order.numbers;
    }
    scope.request.ensureCurrent();
    fence.createdAtUnixMs = now();
    co_await m_fences.reserve(scope.key, fence);
    PlanPurchase purchase = co_await order(scope, choice, fence, before);
    if (purchase.stage == Stage::unknown && isUnsent(purchase.failure)) {
        co_await clearFence(scope, fence, "Unsent order fence clear failed");
        purchase.stage = Stage::none;
    }
    co_return purchase;
}

// None when the service does not tell; that prevents no purchase.
Task<std::optional<PlanPurchases::Orders>> PlanPurchases::ordersBefore(Scope scope) {
    try {
        co_return co_await listOrders(scope);
    } catch (const std::exception&) {
        log("Orders before the purchase are not known", std::current_exception());
    }
    co_return std::nullopt;
}

PlanPurchase PlanPurchases::notBought(PlanPurchase::Step step, std::exception_ptr failure) const {
    log(step == Step::coupon ? "Coupon check failed" : "Submission fence arm failed", failure);
    return {.failure = std::move(failure), .failedStep = step};
}

// Sends the order of a fence, and pays it where that is agreed.
Task<PlanPurchase> PlanPurchases::order(Scope scope, PlanChoice choice, PlanOrderFence fence,
                                        std::optional<Orders> before) {
    const Task<CheckoutReply> sending = sendOrder(scope, fence, before);
    if (const std::exception_ptr failure = co_await sending.failure()) {
        log("Purchase failed", failure);
        const bool isOver = co_await isRefused(scope, fence, failure);
        if (isOver)
            co_await clearFence(scope, fence, "Refused order fence clear failed");
        co_return PlanPurchase{
            .stage = isOver ? Stage::none : Stage::unknown, .failure = failure, .failedStep = Step::order};
    }
    const CheckoutReply reply = co_await sending;
    fence.orderId = reply.orderId;
    if (reply.isPaid) {
        co_await clearFence(scope, fence, "Paid order fence clear failed");
        tellPaid(reply.orderId.isEmpty() ? fence.attemptId : reply.orderId);
        co_return PlanPurchase{.stage = Stage::paid, .orderId = reply.orderId};
    }

    OrderRecord made;
    for (const OrderRecord& former : before.value_or(Orders()))
        if (former.isNamed(reply.orderId))
            made = former;
    try {
        made = co_await verifiedOrder(reply.orderId);
    } catch (const std::exception&) {
        log("getOrderDetail after the order failed", std::current_exception());
    }
    if ((made.status && made.status != OrderStatus::pending) || !made.mayBeOf(scope.planId))
        co_return co_await resolve(scope, fence);
    PlanPurchase purchase{.stage = Stage::ordered,
                          .orderId = reply.orderId,
                          .amountDue = made.totalAmount ? *made.totalAmount / 100 : reply.fullPrice,
                          .balance = reply.balance ? reply.balance : choice.balance,
                          .needsRecharge = reply.needsRecharge,
                          .methods = reply.methods};
    if (!purchase.amountDue && reply.balance && reply.rechargeAmount.value_or(0) > 0)
        purchase.amountDue = *reply.balance + *reply.rechargeAmount;
    if (!purchase.amountDue) { // the page where it is paid tells, but nothing is taken from the balance
        purchase.amountDue = choice.price;
        purchase.balance.reset();
    }
    // The service may go on with an order of before.
    if (!made.mayBeFor(fence.period))
        co_return PlanPurchase{.stage = Stage::ordered};
    constexpr double halfACoin = 0.005;
    const double dearest = std::max(*purchase.amountDue, reply.fullPrice.value_or(0));
    const bool isAgreed = purchase.doesBalanceSuffice() && dearest < choice.price + halfACoin;
    if (isAgreed && scope.request.isCurrent()) {
        purchase.payment = co_await pay(purchase.orderId, scope.planId, balanceMethod);
        if (purchase.payment->isPaid == true)
            purchase.stage = Stage::paid;
    }
    co_return purchase;
}

Task<CheckoutReply> PlanPurchases::sendOrder(Scope scope, PlanOrderFence fence,
                                             std::optional<Orders> before) {
    scope.request.ensureCurrent();
    CheckoutReply reply = co_await m_services.commerce.createPlanOrder(
        orderRequest(scope.planId, fence), [this, scope, fence, before](const CheckoutReply& accepted) {
            return acceptOrder(scope, fence, before, accepted.orderId);
        });
    if (!reply.isPaid && reply.orderId.isEmpty())
        throw FormatError(QStringLiteral("plan.order returned no order"));
    co_return reply;
}

Task<> PlanPurchases::acceptOrder(Scope scope, PlanOrderFence fence, std::optional<Orders> before,
                                  QString orderId) {
    if (orderId.isEmpty())
        co_return;
    // Some services give an order of before that is still open; else it is the answer to another purchase.
    for (const OrderRecord& order : before.value_or(Orders())) {
        const bool isNew = fence.knownOrders && !order.isNamedIn(*fence.knownOrders);
        if (order.isNamed(orderId) && !((order.isOpen() || isNew) && order.mayBeOf(scope.planId)))
            throw FormatError(QStringLiteral("plan.order returned an earlier order"));
    }
    fence.orderId = orderId;
    co_await m_fences.update(scope.key, fence);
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

// --- Payments ---

Task<OrderPayment> PlanPurchases::pay(QString orderId, std::optional<std::int64_t> planId, Json methodId) {
    return m_payments[orderId].run([=, this] { return payNow(orderId, planId, methodId); });
}

Task<OrderPayment> PlanPurchases::payNow(QString orderId, std::optional<std::int64_t> planId, Json methodId) {
    const std::int64_t formerPayment = co_await notePayment(planId, now());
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
    if (payment.isPaid == false && isUncertainOutcome(payment.failure))
        payment.isPaid.reset();
    if (payment.isPaid == false && payment.failure)
        co_await notePayment(planId, formerPayment);
    co_return payment;
}

Task<std::optional<bool>> PlanPurchases::askPaid(QString orderId, std::optional<std::int64_t> planId) {
    OrderRecord order;
    try {
        order = co_await verifiedOrder(orderId);
        if (!order.mayBeOf(planId))
            throw FormatError(QStringLiteral("order.detail tells of another plan"));
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[V2BoardOrder] Payment verification failed: ") +
                       redactSensitiveText(std::current_exception()));
        co_return std::nullopt;
    }
    if (!planId)
        planId = order.planId;
    if (order.isSettled() && planId)
        co_await clearFenceOf(order, *planId);
    if (order.isPaid())
        tellPaid(orderId);
    const bool isSure = order.isSettled() || order.status == OrderStatus::pending;
    co_return isSure ? std::optional(order.isPaid()) : std::nullopt;
}

// An answer that does not say how this very order stands decides nothing.
Task<OrderRecord> PlanPurchases::verifiedOrder(QString orderId) {
    for (int asked = 1;; ++asked) {
        OrderRecord order = co_await m_services.commerce.fetchOrderDetail(orderId);
        if (order.numbers.isEmpty())
            order.numbers = {orderId};
        if (!order.status || !order.isNamed(orderId))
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
        co_return;
    }
    co_await forgetOperation(scope, fence);
}

Task<> PlanPurchases::forgetOperation(Scope scope, PlanOrderFence fence) {
    try {
        co_await m_services.forget(orderAction, orderRequest(scope.planId, fence));
    } catch (const std::exception&) {
        log("Order operation could not be forgotten", std::current_exception());
    }
}

Task<std::int64_t> PlanPurchases::notePayment(std::optional<std::int64_t> planId, std::int64_t time) {
    std::int64_t former = 0;
    try {
        const Scope scope = co_await scopeOf(planId.value_or(0));
        if (std::optional<PlanOrderFence> fence = co_await m_fences.read(scope.key)) {
            former = std::exchange(fence->paymentAtUnixMs, time);
            co_await m_fences.update(scope.key, *fence);
        }
    } catch (const std::exception&) {
        log("Payment could not be noted", std::current_exception());
    }
    co_return former;
}

Task<> PlanPurchases::clearFenceOf(OrderRecord order, std::int64_t planId) {
    try {
        const Scope scope = co_await scopeOf(planId);
        const std::optional<PlanOrderFence> fence = co_await m_fences.read(scope.key);
        const bool isOwn =
            fence && (fence->orderId.isEmpty() ? fence->knownOrders && !order.isNamedIn(*fence->knownOrders)
                                               : order.isNamed(fence->orderId));
        if (isOwn)
            co_await clearFence(scope, *fence, "Paid order fence clear failed");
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
