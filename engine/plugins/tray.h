// The client's icon in the system tray, with its menu.
#pragma once

#include "base/async/notifier.h"
#include "engine/plugins/plugin.h"
#include <QList>
#include <QString>

namespace vossik {

enum class TrayMenuItemType { Normal, Separator };

struct TrayMenuItem {
    int id = 0;
    QString key;
    TrayMenuItemType type = TrayMenuItemType::Normal;
    QString label;
};

enum class TrayEvent { LeftPress, RightPress };

class Tray : public Plugin {
public:
    // Some desktops have none, and a window that hides there is lost.
    virtual bool isAvailable() const = 0;
    // The icon appears with its first picture. Throws when the file holds none.
    virtual void setIcon(const QString& path) = 0;
    virtual void setToolTip(const QString& text) = 0;
    virtual void setMenu(const QList<TrayMenuItem>& items) = 0;
    virtual void popUpMenu() = 0;

    Stream<TrayEvent> events;
    // The clicked item's id.
    Stream<int> menuClicks;
};

} // namespace vossik
