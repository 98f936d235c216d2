/*
 * Publishes a plugin that works out the screen's size anew on each call and keeps
 * prefersDarkTheme. The theme is read once in the constructor; on Windows, the window's message
 * delegate has it read again when settings change.
 */
#include "engine/plugins/displays.h"

#include "engine/engine.h"
#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"
#include "engine/view.h"
#include <QPalette>
#include <QScreen>
#include <QWidget>

namespace vossik {

#ifdef _WIN32
static bool appsAreDark() {
    // Stays 1 when the registry has no such value, which then counts as light.
    DWORD light = 1;
    DWORD size = sizeof light;
    RegGetValueW(HKEY_CURRENT_USER, L"Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize",
                 L"AppsUseLightTheme", RRF_RT_REG_DWORD, nullptr, &light, &size);
    return light == 0;
}
#endif

namespace {

class SystemDisplays final : public Displays {
public:
    explicit SystemDisplays(Registrar& registrar)
        : m_root(registrar.engine().view().root()) {
#ifdef _WIN32
        prefersDarkTheme.set(appsAreDark());
        registrar.setTopLevelWindowDelegate(
            [this](HWND, UINT message, WPARAM, LPARAM) -> std::optional<LRESULT> {
                // Queued, so the message is answered before the registry is read. m_deliveries is
                // the context: once it is destroyed with the plugin, waiting calls are dropped.
                if (message == WM_SETTINGCHANGE)
                    QMetaObject::invokeMethod(
                        &m_deliveries, [this] { prefersDarkTheme.set(appsAreDark()); }, Qt::QueuedConnection);
                return std::nullopt;
            });
#else
        // Before the application sets a palette of its own.
        prefersDarkTheme.set(QPalette().color(QPalette::Window).lightness() < 128);
#endif
    }

    QSize resolution() const override {
        const QScreen& screen = *m_root.screen();
        // 1280 by 720 at a ratio of 1.5 gives 1920 by 1080.
        return (QSizeF(screen.size()) * screen.devicePixelRatio()).toSize();
    }

private:
    QWidget& m_root;
    QObject m_deliveries;
};

} // namespace

void registerDisplays(Registrar& registrar) {
    registrar.publish(std::make_unique<SystemDisplays>(registrar));
}

} // namespace vossik
