// Buys plans so that each wish to buy leads to one order and one payment, whatever happens on the way: an
// answer that gets lost, the end of the client, a closed window, a second click. What was begun here goes on
// without the screen that asked for it.
#pragma once

#include "base/random.h"
#include "commerce/commerce_service.h"
#include "commerce/plan_order_fence.h"

#include <set>

namespace vossik {

// All amounts here are in currency units.
struct PlanChoice {
    std::int64_t planId = 0;
    QString period;
    QString coupon;
    double price = 0;
    std::optional<double> balance; // as far as it is known
};

// How a payment went: either there is a page where to go on, or it is told whether the order is paid.
struct OrderPayment {
    std::optional<QUrl> page;
    std::optional<bool> isPaid; // none when nobody can tell
    std::exception_ptr failure;
};

struct PlanPurchase {
    enum class Stage {
        none,    // the plan can be bought
        ordered, // there is an order that is not paid
        unknown, // nobody can tell whether there is one, or whether it is paid
        paid,
    };
    enum class Step { coupon, fence, order };

    Stage stage = Stage::none;
    std::exception_ptr failure; // why it went no further
    Step failedStep = Step::fence;

    // Of an order that can be paid right away; the user looks at any other one in his orders first.
    QString orderId;
    bool mayBePaid = false; // the money may be on its way
    std::optional<double> amountDue;
    std::optional<double> balance;
    bool needsRecharge = false;
    std::vector<PaymentMethodRecord> methods;
    std::optional<OrderPayment> payment; // from the balance

    bool doesBalanceSuffice() const {
        return !needsRecharge && balance && amountDue && *amountDue <= *balance;
    }
};

class PlanPurchases {
public:
    struct Services {
        CommerceService& commerce;
        SecureStorageService& storage;
        PreferencesStore& preferences;
        AccountSession& session;
        const SessionGeneration& generation;
        const AirportConfig& airport;
        Clock& clock;
        RandomSource& random;
        // Whether the outcome of this change is not known, and it can be sent again as the same operation.
        std::function<Task<bool>(QString action, Json parameters)> isUnresolved;
        // Nobody sends this change again.
        std::function<Task<>(QString action, Json parameters)> forget;
        LogLine log;
        bool isLegacy = false;
    };
    explicit PlanPurchases(Services services);

    // The name under which purchases of the account are remembered. Fails as ServiceCalls does: without it
    // nobody can tell what was bought before.
    Task<QString> accountScope();

    // None of these fails.

    // How an earlier purchase of the plan stands, after it was settled as far as that can be done; one that
    // is under way is waited for.
    Task<PlanPurchase> restore(std::int64_t planId);
    // Orders the plan, and pays it where the balance suffices and the price is the one that the user saw. Who
    // asks again meanwhile gets the same purchase.
    Task<PlanPurchase> buy(PlanChoice choice);
    // For orders of whatever origin; the plan may be unknown. Who asks again for the same order meanwhile
    // gets the same payment.
    Task<OrderPayment> pay(QString orderId, std::optional<std::int64_t> planId, Json methodId);
    // Whether the service says that the order is paid; none when it says nothing about that.
    Task<std::optional<bool>> askPaid(QString orderId, std::optional<std::int64_t> planId);

    // Told once of each order that is found to be paid.
    [[nodiscard]] Subscription observePaid(std::function<void(const QString& orderId)> observer) const {
        return m_paid.listen(std::move(observer));
    }

private:
    // One plan of one account.
    struct Scope {
        RequestScope request;
        std::int64_t planId;
        QString key;
    };

    using Orders = std::vector<OrderRecord>;

    Task<Scope> scopeOf(std::int64_t planId);
    std::int64_t now() const;

    // Which order belongs to a wish
    Task<PlanPurchase> restoreNow(Scope scope);
    Task<std::optional<PlanOrderFence>> readFence(Scope scope);
    Task<PlanPurchase> resolve(Scope scope, PlanOrderFence fence);
    Task<PlanPurchase> conclude(Scope scope, PlanOrderFence fence, OrderRecord order, bool isKnown);
    Task<bool> canRepeat(Scope scope, PlanOrderFence fence);
    Task<std::optional<bool>> canCancel();
    // None when the answer has no list, as that to somebody without orders may be.
    Task<std::optional<Orders>> listOrders(Scope scope);

    // A press on Buy
    Task<PlanPurchase> buyNow(Scope scope, PlanChoice choice, PlanOrderFence wish);
    Task<PlanPurchase> orderNew(Scope scope, PlanChoice choice, PlanOrderFence fence);
    Task<std::optional<Orders>> ordersBefore(Scope scope);
    PlanPurchase notBought(PlanPurchase::Step step, std::exception_ptr failure) const;
    Task<PlanPurchase> order(Scope scope, PlanChoice choice, PlanOrderFence fence,
                             std::optional<Orders> before);
    Task<CheckoutReply> sendOrder(Scope scope, PlanOrderFence fence, std::optional<Orders> before);
    Task<> acceptOrder(Scope scope, PlanOrderFence fence, std::optional<Orders> before, QString orderId);
    Task<bool> isRefused(Scope scope, PlanOrderFence fence, std::exception_ptr failure);

    Task<OrderRecord> verifiedOrder(QString orderId);
    Task<OrderPayment> payNow(QString orderId, std::optional<std::int64_t> planId, Json methodId);
    Task<> clearFence(Scope scope, PlanOrderFence fence, const char* failureText);
    Task<> clearFenceOf(OrderRecord order, std::int64_t planId);
    // When a payment for the plan began. Gives the time of the one before.
    Task<std::int64_t> notePayment(std::optional<std::int64_t> planId, std::int64_t time);
    // The same wish later is a new operation for the service.
    Task<> forgetOperation(Scope scope, PlanOrderFence fence);
    void tellPaid(const QString& orderId);
    void log(const char* text, const std::exception_ptr& failure) const;

    const Services m_services;
    PlanOrderFences m_fences;
    std::map<QString, SingleFlight<PlanPurchase>> m_purchases; // by the name of their fence
    std::map<QString, SingleFlight<OrderPayment>> m_payments;  // by order
    std::set<QString> m_told;
    Stream<QString> m_paid;
};

} // namespace vossik
