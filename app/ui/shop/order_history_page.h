// The user's orders; those that wait for their payment can be paid or cancelled.
#pragma once

#include "base/async/scoped_task.h"
#include "ui/shop/payment_dialogs.h"

#include <set>

namespace vossik {

class BusyOverlay;
class LoadedPage;

class OrderHistoryPage : public QWidget {
    Q_OBJECT

public:
    explicit OrderHistoryPage(ShopServices services, QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

private:
    struct Orders {
        std::vector<OrderRecord> list;
        bool canCancel = false;
    };
    class Mark;

    static Task<Orders> load(CommerceService* commerce);
    QWidget* makeList(Orders orders);
    QWidget* makeCard(const OrderRecord& order, bool canCancel);
    ScopedTask startOrderPayment(OrderRecord order);
    ScopedTask payOrderWithMethod(OrderRecord order, PaymentMethodRecord method);
    ScopedTask startOrderCancellation(QString tradeNo);
    void tellPayment(const OrderPayment& payment);

    const ShopServices m_services;
    std::set<QString> m_busyTradeNumbers; // of orders that are being paid or cancelled
    LoadedPage* m_page;
    BusyOverlay* m_overlay;
    TaskScope m_scope;
};

} // namespace vossik
