#include "shell/tray_service.h"

#include <QFileInfo>

namespace vossik {

TrayService::TrayService(Tray& tray, BrandingStore& branding, QString assetFolder, Clock& clock)
    : m_tray(tray)
    , m_branding(branding)
    , m_assetFolder(std::move(assetFolder))
    , m_clock(clock) {}

void TrayService::initAtStart(Actions actions) {
    m_actions = std::move(actions);
    refresh();
}

void TrayService::init(Actions actions) {
    m_accountActions = std::move(actions);
    refresh();
}

void TrayService::leaveAccount() {
    m_accountActions.reset();
    m_isConnected = m_canDisconnect = false;
    if (m_isInitialized)
        refresh();
}

void TrayService::setConnection(bool isConnected, bool canDisconnect) {
    if (isConnected == m_isConnected && canDisconnect == m_canDisconnect)
        return; // an open menu would lose its entries
    m_isConnected = isConnected;
    m_canDisconnect = canDisconnect;
    if (m_isInitialized)
        refresh();
}

void TrayService::setLabels(Labels labels) {
    m_labels = std::move(labels);
    if (m_isInitialized)
        refresh();
}

void TrayService::refresh() {
    if (!m_isInitialized) {
        m_isInitialized = true;
        m_events = m_tray.events.listen([this](TrayEvent event) {
            if (event == TrayEvent::RightPress)
                m_tray.popUpMenu();
            else if (const auto show = actions().onShow)
                show();
        });
        m_brandChange = m_branding.observe([this] { refreshIcon(); });
        m_menuClicks = m_tray.menuClicks.listen([this](int id) { onMenuItemClick(id); });
    }
    refreshIcon();
    rebuildMenu();
}

// A desktop without a tray, or without the icon's file, is no reason to do without the menu.
void TrayService::refreshIcon() {
    const auto setIcon = [this] {
        try {
            m_tray.setIcon(m_iconPath);
        } catch (const std::exception&) {
        }
    };
    if (m_iconPath.isEmpty()) {
        m_iconPath = m_assetFolder + QStringLiteral("/icons/app_icon.ico");
        if (const QString picture = m_assetFolder + QStringLiteral("/icons/app_icon.png");
            !QFileInfo::exists(m_iconPath) && QFileInfo::exists(picture))
            m_iconPath = picture;
        // The system loses an icon that comes while its tray is still starting.
        m_iconAgain = m_clock.after(std::chrono::seconds(1), setIcon);
    }
    setIcon();
    m_tray.setToolTip(m_branding.displayName() + QStringLiteral(" - ") +
                      (m_isConnected ? m_labels.connected : m_labels.disconnected));
}

void TrayService::rebuildMenu() {
    m_menu.clear();
    const auto add = [this](const char* key, const QString& label) {
        m_menu += {++m_lastId, QString::fromLatin1(key), TrayMenuItemType::Normal, label};
    };
    const auto addSeparator = [this] { m_menu += {++m_lastId, {}, TrayMenuItemType::Separator, {}}; };
    add("show", m_labels.show);
    addSeparator();
    if (actions().onConnect) {
        if (!m_isConnected)
            add("connect", m_labels.connect);
        if (m_canDisconnect)
            add("disconnect", m_labels.disconnect);
        addSeparator();
    }
    add("quit", m_labels.quit);
    m_tray.setMenu(m_menu);
}

void TrayService::onMenuItemClick(int id) {
    const auto item = std::ranges::find(m_menu, id, &TrayMenuItem::id);
    if (item == m_menu.end())
        return;
    const std::pair<const char*, std::function<void()>> known[] = {{"show", actions().onShow},
                                                                   {"connect", actions().onConnect},
                                                                   {"disconnect", actions().onDisconnect},
                                                                   {"quit", actions().onQuit}};
    for (const auto& [key, action] : known)
        if (item->key == QLatin1StringView(key) && action)
            return action();
}

} // namespace vossik
