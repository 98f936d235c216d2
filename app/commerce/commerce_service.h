// What the shop asks of the service. All of it fails as ServiceCalls does, and nothing is asked twice by
// itself.
#pragma once

#include "commerce/order_record.h"
#include "commerce/payment_records.h"
#include "commerce/plan_record.h"
#include "identity/account_session.h"

namespace vossik {

struct Invitation {
    QString code; // empty when there is none
    std::int64_t count = 0;
    double commission = 0; // as the service counts it
};

class CommerceService {
public:
    CommerceService(ServiceCalls& calls, AccountSession& session);

    Task<std::vector<PlanRecord>> fetchPlans();
    // None when the answer has no list.
    Task<std::optional<std::vector<OrderRecord>>> fetchOrders();
    Task<OrderRecord> fetchOrderDetail(QString orderId);
    // `accept` gets the reply before the order counts as settled.
    Task<CheckoutReply> createPlanOrder(Json order, std::function<Task<>(CheckoutReply)> accept);
    // Gives the link to the page where to pay; empty when there is nothing to open.
    Task<QString> payOrder(QString orderId, Json methodId);
    Task<> cancelOrder(QString orderId);
    Task<std::vector<PaymentMethodRecord>> fetchPaymentMethods();
    Task<> checkCoupon(QString code, std::int64_t planId);
    // The user's own money, in currency units; none when the service does not tell.
    Task<std::optional<double>> fetchBalance();
    Task<Invitation> fetchInviteInfo();
    // Empty when the service made none.
    Task<QString> generateInviteCode();

    // Whether the account's panel can do something, as a sign-in told it or the service tells now. None when
    // the service cannot be asked.
    Task<std::optional<bool>> isPanelCapabilityOn(QString name);

private:
    ServiceCalls& m_calls;
    AccountSession& m_session;
};

} // namespace vossik
