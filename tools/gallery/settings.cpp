// Choices, settings, notices of a page and what leads from one page to another.
#include "page.h"
#include "sheets.h"
#include "ui/common/choice_group.h"
#include "ui/common/expandable_card.h"
#include "ui/common/notices.h"
#include "ui/common/section_card.h"
#include "ui/common/value_slider.h"

namespace vossik {

static ChoiceGroup* group(ChoiceLook look, const QList<Choice>& choices, int current = 0) {
    auto* result = new ChoiceGroup(look, &AppLocalizations::settings);
    result->setChoices(choices);
    result->setCurrent(current);
    return result;
}

QWidget* choicesSheet(QWidget* window) {
    auto* page = new Page(window);
    const QList<Choice> modes{{.title = &AppLocalizations::globalMode},
                              {.title = &AppLocalizations::ruleMode}};
    QList<Choice> oneDisabled = modes;
    oneDisabled.last().isEnabled = false;
    QVBoxLayout& segments = page->section(QStringLiteral("ChoiceLook::segments"));
    segments.addWidget(group(ChoiceLook::segments, modes));
    segments.addWidget(group(ChoiceLook::segments, oneDisabled));

    QVBoxLayout& chips = page->section(QStringLiteral("ChoiceLook::chips"));
    chips.addWidget(group(ChoiceLook::chips,
                          {{.title = {u"跟随系统", u"Follow the system"}},
                           {.title = QStringLiteral("English")},
                           {.title = QStringLiteral("简体中文")},
                           {.title = QStringLiteral("繁體中文")},
                           {.title = QStringLiteral("العربية")}},
                          2));
    chips.addWidget(group(ChoiceLook::chips,
                          {{.title = {u"月付", u"Monthly"}, .description = QStringLiteral("¥15")},
                           {.title = {u"季付", u"Quarterly"}, .description = QStringLiteral("¥42")},
                           {.title = {u"年付", u"Yearly"}, .description = QStringLiteral("¥158.50")}}));

    page->section(QStringLiteral("ChoiceLook::cards"))
        .addWidget(
            group(ChoiceLook::cards,
                  {{.title = {u"系统代理", u"System proxy"},
                    .description = {u"浏览器与多数应用会使用它", u"Browsers and most programs use it"},
                    .icon = Icon::globe},
                   {.title = {u"仅代理", u"Proxy only"},
                    .description = {u"不更改系统设置", u"Leaves the system's settings alone"},
                    .icon = Icon::plug},
                   {.title = QStringLiteral("TUN"),
                    .description = {u"通过原生 TUN 接管系统流量", u"Route system traffic through native TUN"},
                    .icon = Icon::network,
                    .isEnabled = false}}));

    const QList<Choice> pages{{.title = {u"首页", u"Home"}, .icon = Icon::home},
                              {.title = {u"订阅", u"Subscription"}, .icon = Icon::plan},
                              {.title = {u"邀请", u"Invite"}, .icon = Icon::gift},
                              {.title = {u"公告", u"News"}, .icon = Icon::announcement},
                              {.title = {u"我的", u"Profile"}, .icon = Icon::user}};
    QList<Choice> names = pages;
    for (Choice& choice : names)
        choice.icon = Icon::none;
    page->section(QStringLiteral("ChoiceLook::tabs")).addWidget(group(ChoiceLook::tabs, names, 1));
    page->section(QStringLiteral("ChoiceLook::bottomBar")).addWidget(group(ChoiceLook::bottomBar, pages));
    QVBoxLayout& side = page->section(QStringLiteral("ChoiceLook::sideBar, AppButton::setChosen"));
    ChoiceGroup* bar = group(ChoiceLook::sideBar, pages, 2);
    bar->setMaximumWidth(220);
    side.addWidget(bar);
    auto* chosen = new AppButton(Icon::settings, &AppLocalizations::settings);
    chosen->setChosen(true);
    side.addWidget(row({new AppButton(Icon::history, &AppLocalizations::connectionHistoryTitle), chosen}));
    return page;
}

QWidget* settingRowsSheet(QWidget* window) {
    auto* page = new Page(window);
    auto* card = new SectionCard({u"行为", u"Behaviour"}, {u"立即生效", u"Takes effect at once"});
    const auto add = [card](Icon icon, const UiText& title, const UiText& subtitle) {
        auto* setting = new SettingRow(icon, title, subtitle);
        card->addRow(setting);
        return setting;
    };
    add(Icon::connect, {u"自动连接", u"Auto-Connect"},
        {u"应用启动时自动连接上次使用的节点", u"Connect to the last-used node when the app starts"})
        ->setSwitch(true);
    add(Icon::shield, QStringLiteral("Kill Switch"),
        {u"连接意外断开时阻止网络流量", u"Block network traffic if the connection drops"})
        ->setSwitch(false);
    SettingRow* off =
        add(Icon::route, {u"QUIC 严格分流(高级)", u"Strict UDP routing (advanced)"},
            {u"当前客户端版本不支持此功能，请更新客户端", u"This feature requires a newer app version"});
    off->setSwitch(false);
    off->setEnabled(false);
    add(Icon::globe, {u"自定义 DNS 服务器", u"Custom DNS servers"}, QStringLiteral("1.1.1.1, 8.8.8.8"));
    add(Icon::language, {u"语言", u"Language"}, {})->setValue(QStringLiteral("English"));
    add(Icon::none, {u"配置端口", u"Configure ports"}, {});
    page->add(card);

    auto* rules = new ExpandableCard(Icon::rules, {u"机场默认规则", u"Airport default rules"},
                                     {u"3 类 · 1,204 条", u"3 groups · 1,204 rules"});
    rules->setTrailing(new StatusChip(QStringLiteral("3")));
    page->add(rules);
    auto* open = new ExpandableCard(Icon::palette, {u"主题颜色", u"Theme colours"});
    auto* sliders = new QWidget;
    auto* column = new QVBoxLayout(sliders);
    column->setContentsMargins({});
    for (const auto& [name, value] : {std::pair(u"R", 91), std::pair(u"G", 0), std::pair(u"B", 255)}) {
        auto* slider = new ValueSlider(QString::fromUtf16(name), 0, 255);
        slider->setValue(value);
        column->addWidget(slider);
    }
    open->setContent(sliders);
    open->setExpanded(true);
    page->add(open);
    return page;
}

} // namespace vossik
