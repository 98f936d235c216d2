// Buys one plan: for how long, with which coupon, and how it is paid. What was begun here goes on without it;
// the next visit shows how that ended.
#pragma once

#include "base/async/scoped_task.h"
#include "commerce/plan_record.h"
#include "ui/shop/payment_dialogs.h"

class QBoxLayout;

namespace vossik {

class AppButton;
class BusyOverlay;
class ChoiceGroup;
class FormTextField;
class IconLabel;
class PageColumn;
class TextLabel;

struct CheckoutActions {
    std::function<void()> finish; // the plan is paid, and the user has seen that
    std::function<void()> openOrders;
};

class CheckoutPage : public QWidget {
    Q_OBJECT

public:
    CheckoutPage(ShopServices services, PlanRecord plan, CheckoutActions actions, QWidget* parent = nullptr);

    TaskScope& taskScope() { return m_scope; }

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    enum class Tone { info, success, error };

    void addPlan(PageColumn& column);
    void addPeriods(PageColumn& column);
    void addBalance(PageColumn& column);
    QWidget* makeBottomBar();

    ScopedTask loadBalance();
    ScopedTask offerCoupon();
    ScopedTask restore();
    ScopedTask submit();
    ScopedTask payWithMethod(PlanPurchase purchase);
    // None when the user thinks better of it.
    ScopedTaskOf<std::optional<Json>> chooseMethod(PlanPurchase purchase);
    // What follows from a payment that was made or begun.
    ScopedTask goOn(QString orderId, OrderPayment payment);
    void showStage(const PlanPurchase& purchase, const UiText& reason = {});
    UiText whyNotBought(const PlanPurchase& purchase) const;
    void setStatus(const UiText& text, Tone tone);
    void refresh();

    QString period() const;
    double amount() const;
    bool doesBalanceSuffice() const { return m_balance && amount() <= *m_balance; }
    bool isReady() const { return m_stage && (m_stage != PlanPurchase::Stage::none || m_isBalanceLoaded); }

    const ShopServices m_services;
    const PlanRecord m_plan;
    const CheckoutActions m_actions;
    std::optional<double> m_balance;
    bool m_isBalanceLoaded = false;
    std::optional<PlanPurchase::Stage> m_stage; // none while an earlier purchase is looked for

    ChoiceGroup* m_periods;
    FormTextField* m_coupon;
    IconLabel* m_balanceIcon;
    TextLabel* m_balanceAmount;
    TextLabel* m_balanceNote;
    QBoxLayout* m_bottomRow;
    QWidget* m_statusPlace;
    TextLabel* m_caption;
    TextLabel* m_figure;
    AppButton* m_submit;
    BusyOverlay* m_overlay;
    TaskScope m_scope;
};

// The same once it is known whose purchases are to be looked for.
QWidget* openCheckout(ShopServices services, PlanRecord plan, CheckoutActions actions,
                      QWidget* parent = nullptr);

} // namespace vossik
