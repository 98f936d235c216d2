/*
 * Lists the user's orders and lets a pending one be paid or cancelled. The list comes through
 * LoadedPage and is rebuilt by a reload after a payment attempt or a cancellation, so the cards
 * themselves are not updated in place. Payment and cancellation run as coroutines that can overlap
 * with each other and with a reload. What ties them together is m_busyTradeNumbers: a Mark enters
 * the order's trade number there, and makeCard reads it, so that an order in use has its buttons
 * disabled even on a card built meanwhile.
 */
#include "ui/shop/order_history_page.h"

#include "foundation/refusals.h"
#include "ui/common/busy_overlay.h"
#include "ui/common/card_column.h"
#include "ui/common/dialogs.h"
#include "ui/common/error_display.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/layout.h"
#include "ui/common/loaded_page.h"
#include "ui/common/notices.h"
#include "ui/common/page_column.h"
#include "ui/shop/shop_texts.h"

#include <QVBoxLayout>

namespace vossik {

namespace {

struct StatusLook {
    UiText name;
    PaletteColor tone;
    Icon icon;
};

// An order without a status is treated like one with an unknown status. The return after the
// switch is reached just for a value that matches none of the enumerators.
StatusLook lookOf(const OrderRecord& order) {
    switch (order.status.value_or(OrderStatus::other)) {
    case OrderStatus::pending:
        return {&AppLocalizations::pendingPayment, &AppPalette::warning, Icon::clock};
    case OrderStatus::processing:
        return {&AppLocalizations::activating, &AppPalette::accent, Icon::waiting};
    case OrderStatus::cancelled:
        return {&AppLocalizations::cancelledLabel, &AppPalette::danger, Icon::failed};
    case OrderStatus::completed:
        return {&AppLocalizations::completed, &AppPalette::success, Icon::success};
    case OrderStatus::discounted:
        return {&AppLocalizations::discounted, &AppPalette::accent, Icon::tag};
    case OrderStatus::other:
        return {{u"未知", u"Unknown"}, &AppPalette::textSecondary, Icon::help};
    }
    return {};
}

// Gives back a function of the strings, so the title is worked out for the language asked for, and
// captures copies because it outlives the order. Empty parts are removed before joining: "Pro"
// without a period stays "Pro" with no dangling dot, and if both are missing the status name
// stands in.
UiText titleOf(const OrderRecord& order, const UiText& status) {
    return
        [plan = order.planName, period = periodLabel(order.period), status](const AppLocalizations& strings) {
            QStringList parts{plan, period.in(strings)};
            parts.removeAll({});
            return parts.isEmpty() ? status.in(strings) : parts.join(QStringLiteral(" · "));
        };
}

} // namespace

// Holds an order for as long as something is done with it, also when the page goes before that.
class OrderHistoryPage::Mark {
public:
    // insert reports whether the trade number was new, and that decides who owns the order. The
    // focused widget has to be noted before the buttons are disabled, since disabling takes the
    // focus away; the initialisers run before the body, which keeps that order.
    Mark(OrderHistoryPage& page, const QString& tradeNo)
        : m_page(page)
        , m_tradeNo(tradeNo)
        , m_isOurs(page.m_busyTradeNumbers.insert(tradeNo).second)
        , m_focusBefore(page.window()->focusWidget()) {
        showButtons(false);
    }
    // A Mark that found the order taken releases nothing, otherwise it would free the order under
    // the one still working on it. If a reload has destroyed the widget that had the focus, the
    // QPointer is null, isAncestorOf says false and no focus is set.
    ~Mark() {
        if (m_isOurs) {
            m_page.m_busyTradeNumbers.erase(m_tradeNo);
            showButtons(true);
            // A button that was disabled has lost the keyboard, without which no key leads back.
            if (m_page.isAncestorOf(m_focusBefore) && !m_page.window()->focusWidget())
                m_focusBefore->setFocus();
        }
    }
    Q_DISABLE_COPY_MOVE(Mark)

    // False when something is done with it already.
    explicit operator bool() const { return m_isOurs; }

private:
    void showButtons(bool isEnabled) {
        // Looks the buttons up by name at each call, because a reload may have replaced the card
        // in between. If the order no longer has buttons, nothing happens.
        if (auto* buttons = m_page.findChild<QWidget*>(QStringLiteral("order_buttons_") + m_tradeNo))
            buttons->setEnabled(isEnabled);
    }

    OrderHistoryPage& m_page;
    const QString m_tradeNo;
    const bool m_isOurs;
    const QPointer<QWidget> m_focusBefore;
};

OrderHistoryPage::OrderHistoryPage(ShopServices services, QWidget* parent)
    : QWidget(parent)
    , m_services(std::move(services))
    , m_page(new LoadedPage({.scenario = QStringLiteral("order-list"),
                             .emptyIcon = Icon::orders,
                             .emptyMessage = &AppLocalizations::noOrderHistory,
                             .key = QStringLiteral("order_list")}))
    , m_overlay(new BusyOverlay(this)) {
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->addWidget(m_page);
    // The fetch captures the service and not the page. An order list that is empty yields no
    // widget, the case for which the icon and message above were given.
    m_page->load(
        [commerce = &m_services.commerce] { return load(commerce); },
        [this](Orders orders) { return orders.list.empty() ? nullptr : makeList(std::move(orders)); });
}

// A missing list counts as no orders. An unknown cancel capability counts as off, so the cancel
// button appears only when the panel is known to allow it.
Task<OrderHistoryPage::Orders> OrderHistoryPage::load(CommerceService* commerce) {
    const Task<std::optional<bool>> canCancel = commerce->isPanelCapabilityOn(QStringLiteral("order_cancel"));
    const std::optional<std::vector<OrderRecord>> orders = co_await commerce->fetchOrders();
    co_return Orders{orders.value_or(std::vector<OrderRecord>()), (co_await canCancel).value_or(false)};
}

QWidget* OrderHistoryPage::makeList(Orders orders) {
    auto* refresh = new AppButton(Icon::refresh, &AppLocalizations::refresh);
    refresh->setObjectName(QStringLiteral("order_list_refresh"));
    connect(refresh, &QPushButton::clicked, m_page, &LoadedPage::reload);
    connect(m_page, &LoadedPage::loadingChanged, refresh, &AppButton::setBusy);
    // Must be read before the next statement moves the list into the lambda, which then keeps the
    // orders for building cards by index.
    const auto count = qsizetype(orders.list.size());
    auto* cards = new CardColumn(count, [this, orders = std::move(orders)](qsizetype index) {
        return makeCard(orders.list[index], orders.canCancel);
    });
    auto* list = new QWidget;
    auto* column = new QVBoxLayout(list);
    column->setContentsMargins({});
    column->setSpacing(12);
    column->addWidget(refresh, 0, Qt::AlignRight);
    column->addWidget(cards);
    auto* page = new PageColumn;
    page->add(list);
    return page;
}

QWidget* OrderHistoryPage::makeCard(const OrderRecord& order, bool canCancel) {
    const StatusLook look = lookOf(order);
    auto* card = new Panel;
    auto* title = new TextLabel(appTextTheme::titleMedium, titleOf(order, look.name));
    title->setMaximumLines(2);
    auto* head = new QHBoxLayout;
    head->setSpacing(14);
    head->addWidget(title, 1);
    head->addWidget(new TextLabel({18, 700, 1.3}, formatOrderAmount(order.totalAmount)), 0, Qt::AlignTop);
    auto* about = new QHBoxLayout;
    about->setSpacing(10);
    about->addWidget(new StatusChip(look.name, look.tone));
    about->addWidget(new TextLabel(appTextTheme::labelMedium, formatOrderDate(order)), 1);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(6);
    texts->addLayout(head);
    texts->addLayout(about);
    auto* row = new QHBoxLayout;
    row->setSpacing(14);
    row->addWidget(new Badge(new IconLabel(look.icon, 20, look.tone), look.tone, {.size = 42, .radius = 12}));
    row->addLayout(texts, 1);
    auto* column = new QVBoxLayout(card);
    column->setContentsMargins(16, 16, 16, 16);
    column->setSpacing(14);
    column->addLayout(row);
    // The trade number names the buttons and is the key for Mark, so without one an order can be
    // neither paid nor cancelled from here, even if it is pending.
    if (order.status != OrderStatus::pending || order.tradeNo.isEmpty())
        return card;

    auto* buttons = new QWidget;
    buttons->setObjectName(QStringLiteral("order_buttons_") + order.tradeNo);
    // A card built while the order is in use starts out disabled. The Mark finds it by its name
    // and enables it when the work ends.
    buttons->setEnabled(!m_busyTradeNumbers.contains(order.tradeNo));
    auto* actions = new QHBoxLayout(buttons);
    actions->setContentsMargins({});
    actions->setSpacing(10);
    actions->addStretch();
    if (canCancel) {
        auto* cancelButton = new AppButton(ButtonKind::outlined, &AppLocalizations::cancelOrderShort);
        cancelButton->setObjectName(QStringLiteral("order_cancel_") + order.tradeNo);
        connect(cancelButton, &QPushButton::clicked, this,
                [this, order] { startOrderCancellation(order.tradeNo); });
        actions->addWidget(cancelButton);
    }
    auto* payButton = new AppButton(ButtonKind::filled, &AppLocalizations::pay);
    payButton->setObjectName(QStringLiteral("order_pay_") + order.tradeNo);
    connect(payButton, &QPushButton::clicked, this, [this, order] { startOrderPayment(order); });
    actions->addWidget(payButton);
    // Who only hears them must know which order they are about.
    for (auto* button : buttons->findChildren<AppButton*>())
        button->setAccessibleDescription(order.planName + u' ' + formatOrderAmount(order.totalAmount));
    column->addWidget(buttons);
    return card;
}

ScopedTask OrderHistoryPage::startOrderPayment(OrderRecord order) {
    if (!order.totalAmount) {
        showAppSnackBar(this,
                        {u"订单金额未知，暂时无法支付",
                         u"The amount of this order is not known, so it cannot be paid now."},
                        SnackBarKind::error);
        co_return;
    }
    std::vector<PaymentMethodRecord> methods;
    {
        // The block ends this Mark before a method is chosen. It must not last longer:
        // payOrderWithMethod takes its own Mark for the same trade number, would find it taken and
        // would return without a word.
        const Mark mark(*this, order.tradeNo);
        if (!mark)
            co_return;
        const Busy busy(m_overlay);
        // The overlay is shared with payOrderWithMethod, so a text left from an earlier payment is
        // cleared here.
        m_overlay->setText({});
        try {
            methods = co_await m_services.commerce.fetchPaymentMethods();
        } catch (const std::exception&) {
            showFailure(this, std::current_exception(), u"payment-methods",
                        &AppLocalizations::paymentMethodsLoadFailed);
            co_return;
        }
    }
    if (methods.empty()) {
        showAppSnackBar(this, &AppLocalizations::noPaymentMethods, SnackBarKind::warning);
        co_return;
    }
    const std::optional<PaymentMethodRecord> method = co_await choosePaymentMethod(
        this, m_services, {{&AppLocalizations::orderAmount, formatOrderAmount(order.totalAmount)}}, methods);
    if (method)
        co_await payOrderWithMethod(order, *method);
}

ScopedTask OrderHistoryPage::payOrderWithMethod(OrderRecord order, PaymentMethodRecord method) {
    OrderPayment payment;
    {
        // The order was free while the user chose a method, so something else may have taken it
        // since; then this attempt ends quietly.
        const Mark mark(*this, order.tradeNo);
        if (!mark)
            co_return;
        const Busy busy(m_overlay);
        m_overlay->setText([name = method.name](const AppLocalizations& strings) {
            return strings.startingPaymentVia(name.isEmpty() ? strings.paymentMethod() : name);
        });
        payment =
            co_await tellWhoLeaves(this, m_services.purchases.pay(order.tradeNo, order.planId, method.id));
    }
    // By now the Mark and the overlay are released, so the page is not covered while the user pays
    // elsewhere. If the user does not confirm having paid, the method ends without a message or a
    // reload.
    if (payment.page) {
        const bool isOpened = co_await m_services.openLink(*payment.page);
        if (!co_await askWhetherPaid(this, *payment.page, isOpened))
            co_return;
        const Busy busy(m_overlay);
        m_overlay->setText({});
        // Replaces the whole payment, so page and failure are empty again. If the answer is then
        // false, tellPayment finds no failure and says that the payment is not confirmed yet, not
        // that it failed.
        payment = {.isPaid = co_await tellWhoLeaves(
                       this, m_services.purchases.askPaid(order.tradeNo, order.planId))};
    }
    tellPayment(payment);
    m_page->reload();
}

// isPaid has three states. Only false together with a failure is shown as an error; false alone
// and an empty value both mean that the outcome is still open.
void OrderHistoryPage::tellPayment(const OrderPayment& payment) {
    if (payment.isPaid == true)
        showAppSnackBar(this, &AppLocalizations::paymentSuccessfulPlanActive, SnackBarKind::success);
    else if (payment.isPaid == false && payment.failure)
        showAppSnackBar(this, paymentErrorText(payment.failure), SnackBarKind::error);
    else
        showAppSnackBar(this,
                        {u"支付尚未确认，请稍后刷新订单",
                         u"The payment is not confirmed yet. Refresh your orders in a moment."},
                        SnackBarKind::info);
}

ScopedTask OrderHistoryPage::startOrderCancellation(QString tradeNo) {
    if (!co_await showConfirmDialog(this, {.icon = Icon::warning,
                                           .title = &AppLocalizations::cancelOrderShort,
                                           .message = &AppLocalizations::confirmCancelOrder,
                                           .confirmLabel = &AppLocalizations::cancelOrder,
                                           .cancelLabel = &AppLocalizations::cancel,
                                           .isDestructive = true}))
        co_return;
    // Taken after the question, so the buttons stay usable if the user declines. If the order was
    // taken while the question was open, no request is sent.
    const Mark mark(*this, tradeNo);
    if (!mark)
        co_return;
    try {
        co_await m_services.commerce.cancelOrder(tradeNo);
        showAppSnackBar(this, &AppLocalizations::orderCancelled, SnackBarKind::success);
        m_page->reload();
    } catch (const std::exception&) {
        const UiText doubt(
            u"请求结果尚未确认，请先刷新核对操作结果，避免重复提交",
            u"The service has not confirmed this. Check whether it was done before you try again.");
        // When the outcome is uncertain, the order may have been cancelled although an exception
        // arrived, so the text asks the user to check before trying again. Other failures pass an
        // empty text. In both cases the list is not reloaded.
        const bool isDoubtful = isUncertainOutcome(std::current_exception());
        showFailure(this, std::current_exception(), u"order-cancel", isDoubtful ? doubt : UiText());
    }
}

} // namespace vossik
