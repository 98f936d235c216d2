// A settings page: choices, switches, and rows that lead on.
#include "trial_pages.h"
#include "ui/common/choice_group.h"
#include "ui/common/feedback_toast.h"
#include "ui/common/page_column.h"
#include "ui/common/section_card.h"

namespace vossik {

// Stacks three cards in a page column: connection mode, language and behaviour. Each choice group
// is filled and put in a card of its own, while the behaviour card takes setting rows. The values
// are starting states written here, and only the DNS row has a handler connected.
QWidget* trialSettingsPage(QWidget* window) {
    auto* page = new PageColumn(window);

    auto* modes = new ChoiceGroup(ChoiceLook::cards, {u"连接模式", u"Connection mode"});
    modes->setChoices({{.title = {u"系统代理", u"System proxy"},
                        .description = {u"浏览器与多数应用会使用它", u"Browsers and most programs use it"},
                        .icon = Icon::globe},
                       {.title = {u"仅代理", u"Proxy only"},
                        .description = {u"不更改系统设置", u"Leaves the system's settings alone"},
                        .icon = Icon::plug},
                       {.title = QStringLiteral("TUN"),
                        .description = {u"接管系统流量", u"Takes all of the system's traffic"},
                        .icon = Icon::network}});
    auto* mode = new SectionCard({u"连接模式", u"Connection mode"});
    mode->add(modes);

    auto* languages = new ChoiceGroup(ChoiceLook::chips, {u"语言", u"Language"});
    // Language names are plain strings in their own script, the same whatever language the app
    // runs in, so that readers can find their own. Only the first choice has a text per language.
    languages->setChoices({{.title = {u"跟随系统", u"Follow the system"}},
                           {.title = QStringLiteral("English")},
                           {.title = QStringLiteral("简体中文")},
                           {.title = QStringLiteral("繁體中文")},
                           {.title = QStringLiteral("العربية")}});
    auto* preferences = new SectionCard({u"语言", u"Language"});
    preferences->add(languages);

    auto* behaviour = new SectionCard({u"行为", u"Behaviour"});
    auto* autoConnect = new SettingRow(
        Icon::connect, {u"自动连接", u"Auto-Connect"},
        {u"应用启动时自动连接上次使用的节点", u"Connect to the last-used node when the app starts"});
    // Sets the starting position only; nothing here listens to the switch, so flipping it starts
    // no connection.
    autoConnect->setSwitch(true);
    auto* killSwitch =
        new SettingRow(Icon::shield, QStringLiteral("Kill Switch"),
                       {u"连接意外断开时阻止网络流量", u"Block network traffic if the connection drops"});
    killSwitch->setSwitch(false);
    auto* dns = new SettingRow(Icon::globe, {u"自定义 DNS 服务器", u"Custom DNS servers"},
                               {u"未设置，使用机场默认", u"Not set — using airport default"});
    for (SettingRow* row : {autoConnect, killSwitch, dns})
        behaviour->addRow(row);
    // With the page as context the connection ends when the page is destroyed, so the lambda never
    // runs with a dangling pointer. The click only shows the message; no server is entered or
    // saved.
    QObject::connect(dns, &SettingRow::clicked, page,
                     [page] { showAppSnackBar(page, {u"已保存", u"Saved"}, SnackBarKind::success); });

    // The order in the braces is the order the cards are added to the page, whatever order they
    // were built in above.
    for (QWidget* section : {mode, preferences, behaviour})
        page->add(section);
    return page;
}

} // namespace vossik
