// The client's icon in the system tray, with its menu.
#pragma once

#include <QList>
#include <QObject>

namespace vossik {

enum class TrayMenuItemType { Normal, Separator };

struct TrayMenuItem {
    int id = 0;
    QString key;
    TrayMenuItemType type = TrayMenuItemType::Normal;
    QString label;
};

class Tray : public QObject {
    Q_OBJECT

public:
    // The icon appears with its first picture. Throws when the file holds none.
    virtual void setIcon(const QString& path) = 0;
    virtual void setToolTip(const QString& text) = 0;
    virtual void setMenu(const QList<TrayMenuItem>& items) = 0;
    virtual void popUpMenu() = 0;

Q_SIGNALS:
    void leftPressed();
    void rightPressed();
    void menuItemClicked(int id);
};

} // namespace vossik
