/*
 * Puts the sections of the settings page together and keeps the connection mode and the DNS row in
 * step with the stored settings. A choice by the user does not write to these widgets: it goes to
 * a service or a dialog, and the observer of the settings brings the new state back through
 * showSettings(). The other sections are handed the services they need.
 */
#include "ui/settings/settings_page.h"

#include "ui/settings/custom_dns_dialog.h"

namespace vossik {

// In the order in which they are shown.
static const QList<TunnelMode> modes{TunnelMode::systemProxy, TunnelMode::proxyOnly, TunnelMode::tun};

SettingsPage::SettingsPage(Services services, QWidget* parent)
    : PageColumn(parent)
    , m_services(std::move(services))
    , m_modes(new ChoiceGroup(ChoiceLook::cards, &AppLocalizations::connectionMode))
    , m_dns(new SettingRow(Icon::globe, {u"自定义 DNS 服务器", u"Custom DNS servers"}))
    , m_behavior(new BehaviorSection(m_services.settings))
    , m_chain(new ChainProxySection(m_services.personalNodes))
    , m_change(m_services.settings.observe([this](const Settings& now) { showSettings(now); })) {
    // The order of this list is the order on the page.
    for (QWidget* section : std::initializer_list<QWidget*>{
             makeModes(), new AppearanceSection(m_services.settings, m_services.branding), m_behavior,
             makeDns(), new LocalProxySection(m_services.localProxy), m_chain})
        add(section);
    // The first state is shown by hand, and only now, since the mode cards have to exist before
    // one of them can be marked.
    showSettings(m_services.settings.current());
}

QWidget* SettingsPage::makeModes() {
    const auto key = [](TunnelMode mode) { return QStringLiteral("settings_tunnel_mode_") + name(mode); };
    m_modes->setObjectName(QStringLiteral("settings_connection_modes"));
    // The cards must stand in the same order as `modes`, because a card is known only by its
    // index: card 2 is TUN, and choosing it passes modes[2] on.
    m_modes->setChoices(
        {{.title = &AppLocalizations::systemProxyLabel,
          .description = &AppLocalizations::desktopTrafficViaSystemProxy,
          .icon = Icon::globe,
          .key = key(modes[0])},
         {.title = &AppLocalizations::proxyOnlyLabel,
          .description = &AppLocalizations::localListenerOnly,
          .icon = Icon::plug,
          .key = key(modes[1])},
         {.title = QStringLiteral("TUN"),
          .description = {u"通过原生 TUN 接管系统流量", u"Route system traffic through native TUN"},
          .icon = Icon::network,
          .key = key(modes[2])}});
    connect(m_modes, &ChoiceGroup::chosen, this,
            [this](int index) { m_services.changeTunnelMode(modes[index]); });
    auto* section = new SectionCard(&AppLocalizations::connectionMode);
    section->add(m_modes);
    return section;
}

QWidget* SettingsPage::makeDns() {
    m_dns->setObjectName(QStringLiteral("settings_custom_dns"));
    connect(m_dns, &SettingRow::clicked, this, &SettingsPage::editCustomDnsServers);
    auto* section = new SectionCard({u"自定义 DNS", u"Custom DNS"});
    section->addRow(m_dns);
    return section;
}

// Only these two sections get the features; the others are left as they are.
void SettingsPage::setCoreFeatures(const CoreFeatures& features) {
    m_behavior->setCoreFeatures(features);
    m_chain->setCoreFeatures(features);
}

void SettingsPage::showSettings(const Settings& settings) {
    // The reverse of the lookup made on a choice: the position in `modes` is the index of the
    // card. A mode missing from that list would give -1.
    m_modes->setCurrent(int(modes.indexOf(settings.tunnelMode)));
    m_dns->setSubtitle(settings.customDnsServers.isEmpty()
                           ? UiText(u"未设置，使用机场默认", u"Not set — using airport default")
                           : UiText(settings.customDnsServers.join(QStringLiteral(", "))));
}

// The dialog gets the settings service itself, so its answer is not used here. The DNS row follows
// through the observer once the settings change.
ScopedTask SettingsPage::editCustomDnsServers() {
    co_await showAppDialog<bool>(this, [this](std::function<void(bool)> close) {
        return new CustomDnsDialog(m_services.settings, std::move(close));
    });
}

} // namespace vossik
