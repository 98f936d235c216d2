// The icon in the system's tray: it shows the window, connects, disconnects and quits.
#pragma once

#include "base/async/clock.h"
#include "engine/plugins/tray.h"
#include "ui/common/branding.h"

namespace vossik {

class TrayService {
public:
    struct Actions {
        std::function<void()> onShow;
        std::function<void()> onQuit;
        std::function<void()> onConnect = {}; // without these two the menu offers no connection
        std::function<void()> onDisconnect = {};
    };
    struct Labels {
        QString show = QStringLiteral("Show Window");
        QString connect = QStringLiteral("Connect");
        QString disconnect = QStringLiteral("Disconnect");
        QString quit = QStringLiteral("Quit");
        QString connected = QStringLiteral("Connected");
        QString disconnected = QStringLiteral("Disconnected");
    };

    // `assetFolder` holds the icons that the product ships.
    TrayService(Tray& tray, BrandingStore& branding, QString assetFolder, Clock& clock);

    // What the icon does while nobody is signed in. The icon appears with the first call of either.
    void initAtStart(Actions actions);
    // What it does while somebody is, until `leaveAccount`.
    void init(Actions actions);
    void leaveAccount();

    // A connection that is lost can be given up too.
    void setConnection(bool isConnected, bool canDisconnect);
    void setLabels(Labels labels);

private:
    const Actions& actions() const { return m_accountActions ? *m_accountActions : m_actions; }
    void refresh();
    void refreshIcon();
    void rebuildMenu();
    void onMenuItemClick(int id);

    Tray& m_tray;
    BrandingStore& m_branding;
    const QString m_assetFolder;
    Clock& m_clock;
    Actions m_actions;
    std::optional<Actions> m_accountActions;
    Labels m_labels;
    bool m_isConnected = false;
    bool m_canDisconnect = false;
    bool m_isInitialized = false;
    QString m_iconPath;
    Timer m_iconAgain;
    QList<TrayMenuItem> m_menu;
    int m_lastId = 0;
    Subscription m_events;
    Subscription m_brandChange;
    Subscription m_menuClicks;
};

} // namespace vossik
