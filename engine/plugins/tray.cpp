/*
 * Publishes a tray icon whose presses become events and whose menu clicks become ids in
 * menuClicks. The menu is not tied to the icon: a right press only emits RightPress, and what
 * setMenu last built opens through popUpMenu.
 */
#include "engine/plugins/tray.h"

#include "engine/engine.h"
#include "engine/plugins/icon_file.h"
#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"
#include "engine/view.h"
#include <QMenu>
#include <QSystemTrayIcon>
#include <QWidget>

namespace vossik {

namespace {

class SystemTray final : public Tray {
public:
    // Notices of the desktop speak from this icon, too: they find it as a child of the root.
    explicit SystemTray(QWidget& root)
        : m_icon(&root) {
        QObject::connect(&m_icon, &QSystemTrayIcon::activated,
                         [this](QSystemTrayIcon::ActivationReason reason) {
                             // Other reasons, such as a double or middle click, emit nothing.
                             if (reason == QSystemTrayIcon::Trigger)
                                 events.emit(TrayEvent::LeftPress);
                             else if (reason == QSystemTrayIcon::Context)
                                 events.emit(TrayEvent::RightPress);
                         });
    }

    bool isAvailable() const override { return QSystemTrayIcon::isSystemTrayAvailable(); }

    void setIcon(const QString& path) override {
        // readIcon throws before anything changes, so a bad file leaves the former icon in place.
        m_icon.setIcon(readIcon(path));
        m_icon.show();
    }

    void setToolTip(const QString& text) override { m_icon.setToolTip(text); }

    void setMenu(const QList<TrayMenuItem>& items) override {
        // Also deletes the former actions, which the menu owns, and their click handlers with
        // them.
        m_menu.clear();
        for (const TrayMenuItem& item : items) {
            if (item.type == TrayMenuItemType::Separator)
                m_menu.addSeparator();
            else
                m_menu.addAction(item.label, [this, id = item.id] { menuClicks.emit(id); });
        }
    }

    void popUpMenu() override {
        m_menu.popup(QCursor::pos());
        // Only the menu of an active program closes when the user clicks elsewhere.
        m_menu.activateWindow();
    }

private:
    // A child of the root yet held here by value: it must be destroyed before the root, which
    // would otherwise delete a member.
    QSystemTrayIcon m_icon;
    QMenu m_menu;
};

} // namespace

void registerTray(Registrar& registrar) {
    registrar.publish(std::make_unique<SystemTray>(registrar.engine().view().root()));
}

} // namespace vossik
