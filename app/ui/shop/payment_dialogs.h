// The steps of a payment that stand above the page: how to pay, whether it was done, and that it was.
#pragma once

#include "commerce/commerce_service.h"
#include "commerce/plan_purchases.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/service_image.h"
#include "ui/common/ui_text.h"

namespace vossik {

// What the pages of the shop work with.
struct ShopServices {
    CommerceService& commerce;
    PlanPurchases& purchases;
    const AirportConfig& airport;
    FetchImage fetchImage;
    std::function<Task<bool>(QUrl)> openLink; // in the user's browser; gives whether the system took it
};

struct AmountLine {
    UiText label;
    QString amount;
    bool isWarning = false;
};

// None when the user thinks better of it. Without any known methods the dialog loads them.
Task<std::optional<PaymentMethodRecord>> choosePaymentMethod(const QWidget* context, ShopServices services,
                                                             QList<AmountLine> amounts,
                                                             std::vector<PaymentMethodRecord> known);

// While the user pays in his browser, or is to open the page himself: whether he may have paid. Only he can
// say that he pays later.
Task<bool> askWhetherPaid(const QWidget* context, QUrl page, bool isOpened);

Task<> tellPaymentSuccessful(const QWidget* context);

inline bool isPaid(const PlanPurchase& purchase) {
    return purchase.stage == PlanPurchase::Stage::paid;
}
inline bool isPaid(const OrderPayment& payment) {
    return payment.isPaid == true;
}

inline bool isPaid(const std::optional<bool>& answer) {
    return answer == true;
}

// Gives what `paying` gives. The user may leave the page meanwhile, and must know that his money is gone.
template <class Outcome>
Task<Outcome> tellWhoLeaves(QPointer<const QWidget> page, Task<Outcome> paying) {
    const QPointer<const QWidget> window = page->window();
    const Outcome outcome = co_await paying;
    if (!page && window && isPaid(outcome))
        showAppSnackBar(window, &AppLocalizations::paymentSuccessfulPlanActive, SnackBarKind::success);
    co_return outcome;
}

} // namespace vossik
