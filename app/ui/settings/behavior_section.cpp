/*
 * Fills a card with switches for how the client behaves. addSwitch ties a row to a member of
 * Settings for reading and to a method of SettingsService for writing, and showSettings later goes
 * through these pairs to bring the rows up to date. Two rows are kept apart because they also
 * depend on what the core can do; setCoreFeatures adjusts them and then refreshes all switches.
 */
#include "ui/settings/behavior_section.h"

namespace vossik {

BehaviorSection::BehaviorSection(SettingsService& settings, QWidget* parent)
    : SectionCard({u"行为", u"Behavior"}, {}, parent)
    , m_settings(settings) {
    setObjectName(QStringLiteral("settings_behavior_toggles"));
    addSwitch("settings_toggle_auto_connect", Icon::connect, {u"自动连接", u"Auto-Connect"},
              {u"应用启动时自动连接上次使用的节点", u"Connect to the last-used node when the app starts"},
              &Settings::autoConnect, &SettingsService::setAutoConnect);
    addSwitch("settings_toggle_kill_switch", Icon::shield, QStringLiteral("Kill Switch"),
              {u"连接意外断开时阻止网络流量", u"Block network traffic if the connection drops"},
              &Settings::killSwitch, &SettingsService::setKillSwitch);
    addSwitch("settings_toggle_notifications", Icon::bell, {u"通知", u"Notifications"},
              {u"接收系统公告提醒", u"Receive announcement notifications"}, &Settings::notifications,
              &SettingsService::setNotifications);
    addSwitch("settings_toggle_intranet_dns", Icon::network, &AppLocalizations::allowIntranetDns,
              &AppLocalizations::intranetDnsDescription, &Settings::allowIntranetDns,
              &SettingsService::setAllowIntranetDns);
    m_switchNodes = addSwitch(
        "settings_toggle_hard_cutover", Icon::lightning, {u"切节点立即生效", u"Switch nodes immediately"},
        {u"默认开:切节点立即断开已有连接,刷新页面即可使用新节点。关:切节点后浏览器已打开的页面继续走原节点("
         u"因为复用 keep-alive 连接),最多 5 分钟后才会自然切换 — 适合正在下载大文件 / "
         u"看长视频不想被打断的场景。",
         u"On (default): switching nodes immediately resets existing connections; refreshing your browser "
         u"tab uses the new node right away. Off: open browser tabs keep using the old node until their "
         u"keep-alive expires (up to ~5 minutes) — useful if you have a large download or video in "
         u"progress that you don't want interrupted."});
    m_switchNodes->setEnabled(false);
    // No setting is given here, because udpFailLoud is an optional and does not fit a pointer to a
    // bool member. showSettings sets this row by itself.
    m_strictUdp = addSwitch("settings_toggle_quic_strict", Icon::rules,
                            {u"QUIC 严格分流(高级)", u"Strict UDP routing (advanced)"}, {}, nullptr,
                            &SettingsService::setUdpFailLoud);
    m_change = settings.observe([this](const Settings& now) { showSettings(now); });
    // Has to come last, as it uses both kept rows. It ends in showSettings, so it also gives the
    // switches their first values.
    setCoreFeatures({});
}

// setting and set may each be null. Without the first, the loop in showSettings passes the row
// over; without the second, a click stores nothing.
SettingRow* BehaviorSection::addSwitch(const char* key, Icon icon, const UiText& title,
                                       const UiText& subtitle, bool Settings::* setting, Setter set) {
    auto* row = new SettingRow(icon, title, subtitle);
    row->setObjectName(QString::fromLatin1(key));
    row->setSwitch(false);
    if (setting)
        m_switches.emplace_back(row, setting);
    if (set)
        connect(row, &SettingRow::clicked, this,
                [this, set](bool isOn) { (m_settings.*set)(isOn).detach(); });
    addRow(row);
    return row;
}

void BehaviorSection::setCoreFeatures(const CoreFeatures& features) {
    // Stored before the call to showSettings below, which reads it for the strict UDP row.
    m_core = features;
    m_switchNodes->setVisible(features.switchesNodes);
    m_strictUdp->setEnabled(features.refusesUdp);
    m_strictUdp->setSubtitle(
        features.refusesUdp
            ? UiText(
                  u"开启后,QUIC / HTTP/3 等 UDP 流量遇到只支持 TCP "
                  u"的代理节点会被拒绝(reject),浏览器自动降级回 "
                  u"TCP。默认关:UDP 走直连(不经过代理)。当前机场没有 UDP 节点(如 Hysteria2 / "
                  u"WireGuard)时开启会让 QUIC 完全不通。",
                  u"On: UDP traffic (QUIC / HTTP/3) is rejected at dispatch when the chosen proxy outbound "
                  u"only supports TCP, forcing browsers to fall back to TCP. Off (default): UDP falls "
                  u"through "
                  u"to the direct path (not via proxy). If your airport has no UDP-capable outbound (e.g. "
                  u"Hysteria2 / WireGuard), turning this on blocks all QUIC traffic.")
            : UiText(u"当前客户端版本不支持此功能，请更新客户端",
                     u"This feature requires a newer app version"));
    showSettings(m_settings.current());
}

void BehaviorSection::showSettings(const Settings& settings) {
    for (const auto& [row, setting] : m_switches)
        row->setSwitch(settings.*setting);
    // On only if the core can refuse UDP and the user has asked for it; a value never set counts
    // as off. A stored true shows as off while the core lacks the feature, but it is not
    // overwritten and shows again once setCoreFeatures reports it.
    m_strictUdp->setSwitch(m_core.refusesUdp && settings.udpFailLoud.value_or(false));
}

} // namespace vossik
