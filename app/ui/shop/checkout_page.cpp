/*
 * Sells one plan: the user picks a period, may enter a coupon, and pays from the balance or by
 * another method. The page's state is m_stage, m_balance and m_isBalanceLoaded; refresh() derives
 * the amounts, texts and button from them and has to be called after they change. submit() places
 * the order and passes the outcome to showStage(), then either to goOn() or, if a method has still
 * to be chosen, first to payWithMethod(). An order left from earlier enters the same path through
 * restore(). Once m_stage isn't none, the button opens the orders instead of buying again.
 */
#include "ui/shop/checkout_page.h"

#include "base/text.h"
#include "ui/common/busy_overlay.h"
#include "ui/common/choice_group.h"
#include "ui/common/dialogs.h"
#include "ui/common/error_display.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/layout.h"
#include "ui/common/loaded_page.h"
#include "ui/common/notices.h"
#include "ui/common/page_column.h"
#include "ui/common/section_card.h"
#include "ui/common/text_fields.h"
#include "ui/shop/shop_texts.h"

#include <QVBoxLayout>

namespace vossik {

using Stage = PlanPurchase::Stage;

static const UiText submittingOrder{u"正在提交订单…", u"Submitting your order…"};
static const UiText paymentNotArrived{
    u"付款尚未到账，可能需要几分钟。如果尚未付款，请前往账单记录完成支付。",
    u"Your payment has not arrived yet; this can take some minutes. If you have not paid, open Order History "
    u"to do so."};

QWidget* openCheckout(ShopServices services, PlanRecord plan, CheckoutActions actions, QWidget* parent) {
    auto* page = new LoadedPage(
        {.scenario = QStringLiteral("plan-order-recovery"), .key = QStringLiteral("checkout")}, parent);
    // The checkout is built only when the account scope has been obtained. The plan, services and
    // actions are captured by value, because the builder can run after this function has returned.
    page->load([&purchases = services.purchases] { return purchases.accountScope(); },
               [=](const QString&) { return new CheckoutPage(services, plan, actions); });
    return page;
}

CheckoutPage::CheckoutPage(ShopServices services, PlanRecord plan, CheckoutActions actions, QWidget* parent)
    : QWidget(parent)
    , m_services(std::move(services))
    , m_plan(std::move(plan))
    , m_actions(std::move(actions))
    , m_periods(new ChoiceGroup(ChoiceLook::chips, &AppLocalizations::subscriptionPeriod))
    , m_coupon(new FormTextField(Icon::coupon, &AppLocalizations::couponOptional))
    , m_balanceIcon(new IconLabel(Icon::wallet, 22))
    , m_balanceAmount(new TextLabel(appTextTheme::titleMedium))
    , m_balanceNote(new TextLabel(appTextTheme::dialogContent))
    , m_statusPlace(new QWidget)
    , m_caption(new TextLabel({13, 500, 1.3, &AppPalette::textSecondary}))
    , m_figure(new TextLabel({28, 800, 1.2}))
    , m_submit(new AppButton(ButtonKind::filled))
    , m_overlay(new BusyOverlay(this)) {
    // The page is usable in steps: refresh() first shows it with what is known, then three
    // coroutines fetch the balance, the coupon setting and a former order independently, and each
    // updates its own part when it is done. They come last because they change widgets made above.
    auto* page = new PageColumn;
    addPlan(*page);
    addPeriods(*page);
    m_coupon->setHint(&AppLocalizations::enterCouponCode);
    m_coupon->setInputAction(FormTextField::InputAction::done);
    m_coupon->setObjectName(QStringLiteral("checkout_coupon"));
    // Stays hidden unless offerCoupon() learns that coupons are supported; submit() sends an empty
    // coupon while it is hidden.
    m_coupon->hide();
    page->add(m_coupon);
    addBalance(*page);
    auto* column = new QVBoxLayout(this);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(page, 1);
    column->addWidget(makeBottomBar());
    connect(m_periods, &ChoiceGroup::chosen, this, &CheckoutPage::refresh);
    connect(m_submit, &QPushButton::clicked, this, &CheckoutPage::submit);
    refresh();
    loadBalance();
    offerCoupon();
    restore();
}

void CheckoutPage::addPlan(PageColumn& column) {
    auto* card = new Panel;
    auto* name = new TextLabel({18, 700, 1.3}, m_plan.name);
    name->setMaximumLines(3);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(2);
    texts->addWidget(name);
    texts->addWidget(new TextLabel(appTextTheme::dialogContent, formatAllowance(m_plan.transferEnable)));
    auto* row = new QHBoxLayout(card);
    row->setContentsMargins(16, 16, 16, 16);
    row->setSpacing(16);
    row->addWidget(new Badge(new IconLabel(Icon::plan, 24, &AppPalette::accent), &AppPalette::accent,
                             {.size = 48, .radius = 14}));
    row->addLayout(texts, 1);
    column.add(card);
}

void CheckoutPage::addPeriods(PageColumn& column) {
    QList<Choice> choices;
    // The choices keep the order of m_plan.periods, because period() uses the chosen index to look
    // up the key there. Prices are in hundredths, so 1999 is shown as 19.99.
    for (const PlanPeriod& period : m_plan.periods)
        choices += {.title = periodLabel(m_plan, period.key),
                    .description = formatPrice(double(period.price) / 100),
                    .key = QStringLiteral("checkout_period_") + period.key};
    m_periods->setChoices(choices);
    // Without periods the group gets no section. It is given to the page, so that it still has an
    // owner and doesn't appear as a window of its own; period() then falls back to monthPeriod.
    if (choices.isEmpty()) {
        m_periods->setParent(this);
        m_periods->hide();
        return;
    }
    auto* section = new SectionCard(&AppLocalizations::subscriptionPeriod);
    section->add(m_periods);
    column.add(section);
}

void CheckoutPage::addBalance(PageColumn& column) {
    auto* card = new Panel;
    m_balanceNote->setMaximumLines(0);
    auto* top = new QHBoxLayout;
    top->addWidget(
        new TextLabel({14, 500, 1.4, &AppPalette::textSecondary}, &AppLocalizations::accountBalance), 1);
    top->addWidget(m_balanceAmount);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(4);
    texts->addLayout(top);
    texts->addWidget(m_balanceNote);
    auto* row = new QHBoxLayout(card);
    row->setContentsMargins(16, 16, 16, 16);
    row->setSpacing(16);
    row->addWidget(m_balanceIcon);
    row->addLayout(texts, 1);
    column.add(card);
}

QWidget* CheckoutPage::makeBottomBar() {
    auto* bar = new Panel([](const AppPalette& palette) { return Surface{.background = palette.card}; });
    auto* edge = new Panel([](const AppPalette& palette) { return Surface{.background = palette.border}; });
    edge->setFixedHeight(1);
    m_submit->setObjectName(QStringLiteral("checkout_submit"));
    m_submit->setMinimumWidth(140);
    auto* texts = new QVBoxLayout;
    texts->setSpacing(0);
    texts->addWidget(m_caption);
    texts->addWidget(m_figure);
    auto* row = new QHBoxLayout;
    row->addLayout(texts, 1);
    row->addWidget(m_submit);
    (new QVBoxLayout(m_statusPlace))->setContentsMargins(0, 0, 0, 12);
    m_statusPlace->setObjectName(QStringLiteral("checkout_status"));
    // Hidden along with its bottom margin of 12, so the bar takes no extra height until
    // setStatus() has something to say.
    m_statusPlace->hide();
    auto* content = new QWidget; // as wide as the page above
    content->setMaximumWidth(900);
    auto* column = new QVBoxLayout(content);
    column->setContentsMargins({});
    column->setSpacing(0);
    column->addWidget(m_statusPlace);
    column->addLayout(row);
    m_bottomRow = new QHBoxLayout;
    m_bottomRow->addStretch(1);
    // The large stretch gives the content nearly all the width until it reaches its maximum of
    // 900; the two outer stretches then share the rest and keep it centred. Of 1200 available
    // pixels, 150 remain on each side.
    m_bottomRow->addWidget(content, 1000);
    m_bottomRow->addStretch(1);
    auto* all = new QVBoxLayout(bar);
    all->setContentsMargins({});
    all->setSpacing(0);
    all->addWidget(edge);
    all->addLayout(m_bottomRow);
    keepNoticesAbove(bar);
    return bar;
}

// The side margins follow the padding for the present width, so they are set on each resize and
// not once in makeBottomBar(), which has to have created m_bottomRow before.
void CheckoutPage::resizeEvent(QResizeEvent*) {
    const int side = pagePadding(this);
    m_bottomRow->setContentsMargins(side, 14, side, 14);
}

QString CheckoutPage::period() const {
    return m_plan.periods.empty() ? monthPeriod : m_plan.periods[std::size_t(m_periods->current())].key;
}

// The price for the chosen period, turned from hundredths into whole units; it changes with the
// choice, so it isn't stored.
double CheckoutPage::amount() const {
    return double(m_plan.priceOf(period())) / 100;
}

// Works only from the present state and fetches nothing, so it may be called at any time after
// construction. An amount of 30 with a balance of 12.50 leaves 17.50 missing, which appears both
// in the note and as the large figure.
void CheckoutPage::refresh() {
    const bool suffices = doesBalanceSuffice();
    // An unknown balance counts as zero here only to have a number; the texts below show "--" or a
    // message in that case, not this value.
    const double missing = amount() - m_balance.value_or(0);
    m_balanceIcon->setColor(suffices ? &AppPalette::success : &AppPalette::warning);
    m_balanceAmount->setText(m_balance ? formatAmount(*m_balance) : QStringLiteral("--"));
    // The order of the cases matters: m_balance is empty both before the answer and after a failed
    // one, and only m_isBalanceLoaded tells "loading" from "error".
    if (suffices)
        m_balanceNote->setText(&AppLocalizations::balanceSufficient);
    else if (!m_isBalanceLoaded)
        m_balanceNote->setText(&AppLocalizations::loading);
    else if (!m_balance)
        m_balanceNote->setText(&AppLocalizations::serverError);
    else
        m_balanceNote->setText([missing](const AppLocalizations& strings) {
            return strings.notEnoughBalancePayMore(fixedDecimals(missing, 2));
        });

    m_caption->setText(!m_isBalanceLoaded ? &AppLocalizations::loading
                       : suffices         ? &AppLocalizations::payWithBalanceShort
                                          : &AppLocalizations::stillNeedToPay);
    m_figure->setText(!m_balance ? QStringLiteral("--")
                      : suffices ? formatPrice(amount())
                                 : formatAmount(missing));
    // Once the plan is paid nothing is due, so the caption and figure disappear.
    for (TextLabel* due : {m_caption, m_figure})
        due->setHidden(m_stage == Stage::paid);
    // The label must match what submit() will do: with any stage but none it opens the orders.
    m_submit->setText(!isReady()               ? UiText(&AppLocalizations::loading)
                      : m_stage != Stage::none ? UiText(&AppLocalizations::orderHistoryTitle)
                      : suffices               ? UiText(&AppLocalizations::payWithBalance)
                                               : UiText(&AppLocalizations::pay));
    // A screen reader hears the sum along with the button only while pressing it would pay.
    m_submit->setAccessibleDescription(m_stage == Stage::none ? m_figure->text() : QString());
    m_submit->setEnabled(isReady());
}

void CheckoutPage::setStatus(const UiText& text, Tone tone) {
    // There is at most one banner, so the former one is deleted before the next is added. Only
    // direct children are searched: whatever is inside a banner is deleted with it, and deleting
    // it again would be an error.
    for (QWidget* banner : m_statusPlace->findChildren<QWidget*>(Qt::FindDirectChildrenOnly))
        delete banner;
    m_statusPlace->setHidden(text.isEmpty());
    if (text.isEmpty())
        return;
    const auto color = tone == Tone::error     ? &AppPalette::danger
                       : tone == Tone::success ? &AppPalette::success
                                               : &AppPalette::info;
    const Icon icon = tone == Tone::error ? Icon::error : tone == Tone::success ? Icon::success : Icon::info;
    m_statusPlace->layout()->addWidget(new Banner(color, icon, text));
}

ScopedTask CheckoutPage::loadBalance() {
    try {
        m_balance = co_await m_services.commerce.fetchBalance();
    } catch (const std::exception&) {
        // The page says that it is not known, and can be used without it.
    }
    // Also set after a failure, otherwise the page would say "loading" forever.
    m_isBalanceLoaded = true;
    refresh();
}

ScopedTask CheckoutPage::offerCoupon() {
    const std::optional<bool> isOn =
        co_await m_services.commerce.isPanelCapabilityOn(QStringLiteral("coupon_check"));
    // Without an answer about the capability the field stays hidden, just as when it is off.
    m_coupon->setVisible(isOn.value_or(false));
}

// Picks up an order for this plan from an earlier visit. If it turns out to be paid, goOn()
// announces the success and finishes, as after a fresh purchase; otherwise showStage() says how
// things stand and the button leads to the orders. With stage none the user can buy as usual.
ScopedTask CheckoutPage::restore() {
    const PlanPurchase former = co_await m_services.purchases.restore(m_plan.id);
    UiText reason;
    if (former.failure)
        reason = failureText(this, former.failure, u"plan-order-recovery");
    showStage(former, reason);
    if (former.stage == Stage::paid)
        co_await goOn(former.orderId, {.isPaid = true});
}

// Takes over the stage and explains it. An uncertain order comes before everything else, then one
// that may be paid already, then one that still waits for payment. The reason, if there is one,
// goes on a second line.
void CheckoutPage::showStage(const PlanPurchase& purchase, const UiText& reason) {
    m_stage = purchase.stage;
    const bool isUnknown = m_stage == Stage::unknown;
    const UiText text = isUnknown            ? UiText(&AppLocalizations::orderStatusUncertain)
                        : purchase.mayBePaid ? paymentNotArrived
                                             : UiText(&AppLocalizations::orderCreatedPayInHistory);
    const auto withReason = [text, reason](const AppLocalizations& strings) {
        const QString why = reason.in(strings);
        return text.in(strings) + (why.isEmpty() ? why : u'\n' + why);
    };
    // Without an order there is nothing to follow up, so only a failure is told, with its own
    // wording from whyNotBought(); the reason passed in isn't used then. No failure clears the
    // status.
    if (m_stage == Stage::none)
        setStatus(purchase.failure ? whyNotBought(purchase) : UiText(), Tone::error);
    else
        setStatus(withReason, isUnknown ? Tone::error : Tone::info);
    refresh();
}

UiText CheckoutPage::whyNotBought(const PlanPurchase& purchase) const {
    // A failure at another step is told by its own message, with the server error as the fallback.
    // One at the order step is introduced by "purchase failed", as the text below does.
    if (purchase.failedStep != PlanPurchase::Step::order) // nothing before it tells what it is about
        return [failure = purchase.failure](const AppLocalizations& strings) {
            const UiText why = classifyPurchaseError(failure, &AppLocalizations::serverError);
            return failureMessage(failure, why.in(strings)).in(strings);
        };
    // The empty fallback matters: for an error that isn't recognised the text stays empty, and the
    // message ends without a colon and reason.
    const UiText text = classifyPurchaseError(purchase.failure, {});
    return [text](const AppLocalizations& strings) {
        const QString why = text.in(strings);
        return strings.purchaseFailed() + (why.isEmpty() ? why : QStringLiteral(": ") + why);
    };
}

ScopedTask CheckoutPage::submit() {
    // A visible overlay means that an order or payment is under way, so a second press does
    // nothing.
    if (!m_overlay->isHidden() || !isReady())
        co_return;
    // An order already exists or may exist. Buying again could create a second one, so the user is
    // sent to the list.
    if (m_stage != Stage::none) {
        m_actions.openOrders();
        co_return;
    }
    // Declared outside the block, so that the overlay is released before any dialog of the
    // following steps opens.
    PlanPurchase purchase;
    {
        const Busy busy(m_overlay);
        m_overlay->setText(submittingOrder);
        setStatus({}, Tone::info);
        // The price and balance sent are those the user saw when pressing the button. The coupon
        // counts only while its field is visible.
        purchase = co_await tellWhoLeaves(
            this, m_services.purchases.buy({.planId = m_plan.id,
                                            .period = period(),
                                            .coupon = m_coupon->isHidden() ? QString() : m_coupon->text(),
                                            .price = amount(),
                                            .balance = m_balance}));
    }
    // The purchase may have brought a newer balance. It is stored before showStage(), whose
    // refresh() computes the missing amount from it.
    if (purchase.balance)
        m_balance = purchase.balance;
    showStage(purchase, purchase.failure ? classifyPurchaseError(purchase.failure, {}) : UiText());
    // The cases go from finished to open. A payment already begun is continued; a method is asked
    // for only when there is an order with a number that can't have been paid yet, so that nobody
    // pays twice. In the remaining cases the status set by showStage() stands.
    if (purchase.stage == Stage::paid)
        co_await goOn(purchase.orderId, {.isPaid = true});
    else if (purchase.payment)
        co_await goOn(purchase.orderId, *purchase.payment);
    else if (purchase.stage == Stage::ordered && !purchase.orderId.isEmpty() && !purchase.mayBePaid) {
        // Takes away the advice to pay from the history, since the user is about to pay here;
        // payWithMethod() brings it back if they cancel.
        setStatus({}, Tone::info);
        co_await payWithMethod(purchase);
    }
}

ScopedTask CheckoutPage::payWithMethod(PlanPurchase purchase) {
    const std::optional<Json> method = co_await chooseMethod(purchase);
    // Cancelling keeps the order. The status explains again where it can be paid, and the button
    // opens the orders.
    if (!method) {
        showStage(purchase);
        co_return;
    }
    OrderPayment payment;
    {
        const Busy busy(m_overlay);
        m_overlay->setText(&AppLocalizations::creatingPaymentOrder);
        payment =
            co_await tellWhoLeaves(this, m_services.purchases.pay(purchase.orderId, m_plan.id, *method));
    }
    co_await goOn(purchase.orderId, payment);
}

// Gives the identifier of the method, or none if the user cancels. The sum is that of the order
// where it is known, else the one of this page.
ScopedTaskOf<std::optional<Json>> CheckoutPage::chooseMethod(PlanPurchase purchase) {
    const double due = purchase.amountDue.value_or(amount());
    if (purchase.doesBalanceSuffice()) {
        // It was not paid at once because it costs more than this page said.
        const auto total = [due](const AppLocalizations& strings) {
            return strings.orderTotal(fixedDecimals(due, 2));
        };
        // If the page said 20 but the order comes to 25 and the balance is 30, the user is asked
        // to agree to 25 before it is taken from the balance.
        const bool isAgreed = co_await showConfirmDialog(this, {.icon = Icon::wallet,
                                                                .title = &AppLocalizations::payWithBalance,
                                                                .message = total,
                                                                .confirmLabel = &AppLocalizations::pay,
                                                                .cancelLabel = &AppLocalizations::cancel});
        co_return isAgreed ? std::optional(balanceMethod) : std::nullopt;
    }
    // With 30 due and a balance of 12 the last line says 18; the maximum keeps it from going below
    // zero. An unknown balance gives "--" in both places, and the last line is marked for it.
    const QList<AmountLine> amounts = {
        {&AppLocalizations::currentBalance,
         purchase.balance ? formatAmount(*purchase.balance) : QStringLiteral("--")},
        {&AppLocalizations::orderAmount, formatAmount(due)},
        {&AppLocalizations::stillNeedToPay,
         purchase.balance ? formatAmount(std::max(due - *purchase.balance, 0.0)) : QStringLiteral("--"),
         !purchase.balance}};
    const std::optional<PaymentMethodRecord> method =
        co_await choosePaymentMethod(this, m_services, amounts, purchase.methods);
    co_return method ? std::optional(method->id) : std::nullopt;
}

// Brings a payment to its end. One with a page is first opened and asked about, and the answer
// replaces the payment, so the cases below judge both kinds alike. isPaid has three states: yes,
// no and not known, which is why it is compared with true and false explicitly.
ScopedTask CheckoutPage::goOn(QString orderId, OrderPayment payment) {
    if (payment.page) {
        const QUrl page = *payment.page;
        // If the page can't be opened, the status shows the link for the user to open by hand. The
        // question whether they have paid follows either way.
        const bool isOpened = co_await m_services.openLink(page);
        if (isOpened)
            setStatus(&AppLocalizations::paymentPageOpenedCompleteThere, Tone::info);
        else
            setStatus([link = QString::fromUtf8(page.toEncoded())](
                          const AppLocalizations& strings) { return strings.paymentLinkOpenFailed(link); },
                      Tone::error);
        if (!co_await askWhetherPaid(this, page, isOpened))
            co_return;
        // Covers only the request for the payment's state and ends with this block, so the overlay
        // isn't in the way of the success notice.
        const Busy busy(m_overlay);
        m_overlay->setText({});
        payment = {.isPaid = co_await tellWhoLeaves(this, m_services.purchases.askPaid(orderId, m_plan.id))};
    }
    if (payment.isPaid == true) {
        // The page shows the paid state before the notice is awaited, and finish() comes last,
        // when the notice is done.
        m_stage = Stage::paid;
        refresh();
        setStatus(&AppLocalizations::paymentSuccessful, Tone::success);
        co_await tellPaymentSuccessful(this);
        m_actions.finish();
    } else if (payment.isPaid == false) {
        // The stage stays as it was, so no refresh is needed; only the status tells whether the
        // payment failed or just hasn't arrived.
        if (payment.failure)
            setStatus(paymentErrorText(payment.failure), Tone::error);
        else
            setStatus(paymentNotArrived, Tone::info);
    } else {
        // The payment may or may not have gone through. The stage becomes unknown, so that the
        // button leads to the orders and not to another purchase.
        m_stage = Stage::unknown;
        setStatus(&AppLocalizations::orderStatusUncertain, Tone::error);
        refresh();
    }
}

} // namespace vossik
