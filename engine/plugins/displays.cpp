#include "engine/plugins/displays.h"

#include "engine/engine.h"
#include "engine/plugins/register_plugins.h"
#include "engine/registrar.h"
#include "engine/view.h"
#include <QPalette>
#include <QScreen>
#include <QWidget>

namespace vossik {

namespace {

class SystemDisplays final : public Displays {
public:
    explicit SystemDisplays(Registrar& registrar)
        : m_root(registrar.engine().view().root()) {
#ifdef _WIN32
        registrar.setTopLevelWindowDelegate(
            [this](HWND, UINT message, WPARAM, LPARAM) -> std::optional<LRESULT> {
                if (message == WM_SETTINGCHANGE)
                    QMetaObject::invokeMethod(this, &Displays::preferencesChanged, Qt::QueuedConnection);
                return std::nullopt;
            });
#endif
    }

    QSize resolution() const override {
        const QScreen& screen = *m_root.screen();
        return (QSizeF(screen.size()) * screen.devicePixelRatio()).toSize();
    }

#ifdef _WIN32
    bool prefersDarkTheme() const override {
        DWORD light = 1;
        DWORD size = sizeof light;
        RegGetValueW(HKEY_CURRENT_USER, L"Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize",
                     L"AppsUseLightTheme", RRF_RT_REG_DWORD, nullptr, &light, &size);
        return light == 0;
    }

    bool prefersReducedMotion() const override {
        BOOL animations = TRUE;
        SystemParametersInfoW(SPI_GETCLIENTAREAANIMATION, 0, &animations, 0);
        return !animations;
    }
#else
    bool prefersDarkTheme() const override { return m_dark; }
    bool prefersReducedMotion() const override { return false; }
#endif

private:
    QWidget& m_root;
#ifndef _WIN32
    // Read before the application sets a palette of its own.
    const bool m_dark = QPalette().color(QPalette::Window).lightness() < 128;
#endif
};

} // namespace

void registerDisplays(Registrar& registrar) {
    registrar.publish(std::make_unique<SystemDisplays>(registrar));
}

} // namespace vossik
