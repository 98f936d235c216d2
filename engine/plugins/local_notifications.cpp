/*
 * Shows notices through the tray icon found among the root widget's children. The icon is looked
 * up on each call and not kept, so it may be created after this plugin.
 */
#include "engine/plugins/local_notifications.h"

#include "engine/engine.h"
#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"
#include "engine/view.h"
#include <QSystemTrayIcon>
#include <QWidget>

namespace vossik {

namespace {

class TrayNotifications final : public LocalNotifications {
public:
    explicit TrayNotifications(const QWidget& root)
        : m_root(root) {}

    void setUp(const QString& applicationName) override {
        // Without an icon the name is dropped, not kept for later, so the icon must exist first.
        if (auto* icon = trayIcon())
            icon->setToolTip(applicationName);
    }

    bool notify(const QString& title, const QString& body) override {
        auto* icon = trayIcon();
        // The tray shows its icon only with the first picture, so notices before that return
        // false.
        if (!icon || !icon->isVisible() || !QSystemTrayIcon::supportsMessages())
            return false;
        icon->showMessage(title, body);
        return true;
    }

private:
    QSystemTrayIcon* trayIcon() const { return m_root.findChild<QSystemTrayIcon*>(); }

    const QWidget& m_root;
};

} // namespace

void registerLocalNotifications(Registrar& registrar) {
    registrar.publish(std::make_unique<TrayNotifications>(registrar.engine().view().root()));
}

} // namespace vossik
