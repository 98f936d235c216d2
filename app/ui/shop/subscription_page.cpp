#include "ui/shop/subscription_page.h"

#include "ui/common/layout.h"
#include "ui/common/notices.h"
#include "ui/common/page_column.h"
#include "ui/shop/plan_store.h"
#include "ui/shop/shop_texts.h"

#include <QVBoxLayout>

namespace vossik {

namespace {

// The plan beside its traffic, or above it where the page is narrow.
class CurrentPlanCard : public Panel {
public:
    CurrentPlanCard()
        : m_parts(new QBoxLayout(QBoxLayout::LeftToRight, this))
        , m_name(new TextLabel(appTextTheme::displayMedium))
        , m_state(new StatusChip)
        , m_expiry(new TextLabel(appTextTheme::dialogContent))
        , m_total(new TextLabel(appTextTheme::titleMedium))
        , m_used(new TextLabel(appTextTheme::titleMedium))
        , m_remaining(new TextLabel(appTextTheme::titleMedium))
        , m_bar(new UsageBar) {
        setObjectName(QStringLiteral("subscription_current_card"));
        m_state->setObjectName(QStringLiteral("subscription_status_badge"));
        m_name->setMaximumLines(2);
        auto* plan = new QVBoxLayout;
        plan->setSpacing(8);
        auto* top = new QHBoxLayout;
        top->setSpacing(12);
        top->addWidget(m_name, 1);
        top->addWidget(m_state);
        plan->addLayout(top);
        plan->addWidget(m_expiry);
        auto* figures = new QHBoxLayout;
        figures->setSpacing(16);
        for (const auto& [label, value] : {std::pair(&AppLocalizations::totalTraffic, m_total),
                                           {&AppLocalizations::usedTraffic, m_used},
                                           {&AppLocalizations::remainingTraffic, m_remaining}}) {
            auto* figure = new QVBoxLayout;
            figure->setSpacing(2);
            figure->addWidget(new TextLabel(appTextTheme::labelSmall, label));
            figure->addWidget(value);
            figures->addLayout(figure, 1);
        }
        auto* traffic = new QVBoxLayout;
        traffic->setSpacing(12);
        traffic->addLayout(figures);
        traffic->addWidget(m_bar);
        m_parts->setContentsMargins(20, 20, 20, 20);
        m_parts->setSpacing(24);
        m_parts->addLayout(plan);
        m_parts->addLayout(traffic);
    }

    void show(const UserUsageSummary& usage, std::chrono::system_clock::time_point now) {
        const bool hasPlan = usage.planId != 0, isExpired = usage.isPlanExpired(now);
        const UiText none = &AppLocalizations::noSubscription;
        m_name->setText(usage.planName.isEmpty() ? none : UiText(usage.planName));
        if (!hasPlan)
            m_state->setState(none, &AppPalette::warning, Icon::info);
        else if (isExpired)
            m_state->setState(&AppLocalizations::expiredLabel, &AppPalette::danger, Icon::info);
        else
            m_state->setState(&AppLocalizations::active, &AppPalette::success, Icon::success);
        m_expiry->setText([hasPlan, end = usage.expiryText()](const AppLocalizations& strings) {
            return labelledValue(strings.expireDate(), !hasPlan        ? strings.noSubscription()
                                                       : end.isEmpty() ? strings.permanent()
                                                                       : end);
        });
        m_total->setText(formatTrafficGb(usage.totalGiB));
        m_used->setText(formatTrafficGb(usage.usedGiB));
        m_remaining->setText(formatTrafficGb(usage.remainingGiB()));
        m_bar->setTone(isExpired ? &AppPalette::danger : &AppPalette::accent);
        m_bar->setShare(usage.totalGiB > 0 ? usage.usedGiB / usage.totalGiB : 0);
    }

protected:
    void resizeEvent(QResizeEvent*) override {
        const bool isWide = width() >= 820;
        m_parts->setDirection(isWide ? QBoxLayout::LeftToRight : QBoxLayout::TopToBottom);
        for (int part = 0; part < m_parts->count(); ++part)
            m_parts->setStretch(part, isWide); // below each other they would take the page's free height
    }

private:
    QBoxLayout* m_parts;
    TextLabel* m_name;
    StatusChip* m_state;
    TextLabel* m_expiry;
    TextLabel* m_total;
    TextLabel* m_used;
    TextLabel* m_remaining;
    UsageBar* m_bar;
};

} // namespace

SubscriptionPage::SubscriptionPage(CommerceService& commerce, Clock& clock, Actions actions, QWidget* parent)
    : LoadedPage({.scenario = QStringLiteral("subscription"), .key = QStringLiteral("subscription")}, parent)
    , m_commerce(commerce)
    , m_clock(clock)
    , m_actions(std::move(actions)) {
    load(m_actions.loadUsage, [this](const UserUsageSummary& usage) { return makeContent(usage); });
}

QWidget* SubscriptionPage::makeContent(const UserUsageSummary& usage) {
    auto* page = new PageColumn;
    page->setGreatestWidth(1180);
    auto* card = new CurrentPlanCard;
    page->add(card);
    auto* orders = new AppButton(ButtonKind::outlined, &AppLocalizations::orderHistoryTitle);
    orders->setIcon(Icon::orders, 18);
    orders->setObjectName(QStringLiteral("subscription_view_orders"));
    connect(orders, &QPushButton::clicked, this, m_actions.openOrders);
    page->add(orders);
    auto* store = new PlanStore(m_commerce);
    store->setObjectName(QStringLiteral("subscription_inline_plans"));
    connect(store, &PlanStore::chosen, this, m_actions.buy);
    page->add(store);
    card->show(usage, m_clock.now());
    store->setCurrentPlan(usage.planId);
    m_content = page;
    m_orders = orders;
    resizeEvent(nullptr);
    return page;
}

void SubscriptionPage::resizeEvent(QResizeEvent*) {
    if (m_content)
        m_content->content().setAlignment(m_orders, width() < 620 ? Qt::Alignment() : Qt::AlignRight);
}

void SubscriptionPage::setUsage(const UserUsageSummary& usage) {
    if (auto* card = findChild<QWidget*>(QStringLiteral("subscription_current_card")))
        static_cast<CurrentPlanCard*>(card)->show(usage, m_clock.now());
    if (auto* store = findChild<PlanStore*>())
        store->setCurrentPlan(usage.planId);
}

} // namespace vossik
