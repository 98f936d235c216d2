// A dashboard: figures side by side where there is room, what needs attention, and the way to more.
#include "trial_pages.h"
#include "ui/common/flow_layout.h"
#include "ui/common/notices.h"
#include "ui/common/page_column.h"
#include "ui/common/section_card.h"

#include <QVBoxLayout>

namespace vossik {

// Fills a page column from top to bottom with a warning banner, a group of figure cards and an
// account card. Each figure card comes from one helper, which stacks icon and label, value, and
// usage bar. All texts and shares are literals.
static QWidget* figure(Icon icon, const UiText& label, const UiText& value, double share) {
    auto* card = new Panel;
    auto* column = new QVBoxLayout(card);
    column->setContentsMargins(20, 18, 20, 20);
    column->setSpacing(6);
    auto* top = new QHBoxLayout;
    top->setSpacing(8);
    top->addWidget(new IconLabel(icon, 16));
    top->addWidget(new TextLabel(appTextTheme::labelMedium, label), 1);
    column->addLayout(top);
    column->addWidget(new TextLabel(appTextTheme::displayMedium, value));
    // The limit itself still counts as normal: 0.81 and 0.93 get the warning colour, 0.6 the
    // accent, and exactly 0.8 would too.
    auto* bar = new UsageBar(share > 0.8 ? &AppPalette::warning : &AppPalette::accent);
    bar->setShare(share);
    // Comes on top of the column's own spacing of 6, so the bar stands 12 below the value.
    column->addSpacing(6);
    column->addWidget(bar);
    return card;
}

QWidget* trialDashboardPage(QWidget* window) {
    auto* page = new PageColumn(window);

    auto* warning = new Banner(&AppPalette::warning, Icon::clock,
                               {u"请在到期前续订，以免中断。", u"Renew before it ends to stay connected."},
                               {u"订阅将在两天后到期", u"Your subscription ends in two days"});
    warning->addAction({u"续订", u"Renew"});
    page->add(warning);

    // A plain host widget, because the page is given widgets and the flow layout needs one to lay
    // out.
    auto* figures = new QWidget;
    auto* grid = new FlowLayout(16, figures);
    grid->setLeastColumnWidth(220);
    grid->addWidget(figure(Icon::activity, {u"已用流量", u"Traffic used"}, QStringLiteral("81.0 GB"), 0.81));
    grid->addWidget(figure(Icon::calendar, {u"剩余天数", u"Days left"}, QStringLiteral("2"), 0.93));
    // Text and share are passed separately and must be kept in step by hand: 3 of 5 is 0.6.
    grid->addWidget(figure(Icon::laptop, {u"设备", u"Devices"}, QStringLiteral("3 / 5"), 0.6));
    page->add(figures);

    auto* account = new SectionCard({u"账户", u"Account"});
    account->setTrailing(new StatusChip({u"有效", u"Active"}, &AppPalette::success));
    auto* plan = new SettingRow(Icon::plan, {u"套餐", u"Plan"});
    plan->setValue(QStringLiteral("Pro 100"));
    auto* orders = new SettingRow(Icon::orders, {u"订单记录", u"Order history"});
    auto* devices = new SettingRow(Icon::laptop, {u"设备管理", u"Devices"},
                                   {u"查看并移除已登录的设备", u"See and remove what is signed in"});
    for (SettingRow* row : {plan, orders, devices})
        account->addRow(row);
    page->add(account);
    return page;
}

} // namespace vossik
