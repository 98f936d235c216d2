#include "shell/desktop_window.h"

#include "base/error.h"

namespace vossik {

using namespace std::chrono_literals;

DesktopWindow::DesktopWindow(WindowManager& manager, Messenger& messenger, PreferencesStore& preferences,
                             QString iconPath, Clock& clock, LogLine log)
    : m_manager(manager)
    , m_iconPath(std::move(iconPath))
    , m_clock(clock)
    , m_log(log)
    , m_bounds(messenger, preferences, clock, std::move(log)) {}

void DesktopWindow::prepareDesktopFrame() {
    if (m_isPrepared)
        return;
    m_manager.ensureInitialized();
    m_manager.setTitleBarStyle(TitleBarStyle::Hidden);
    m_isPrepared = true;
}

ScopedTask DesktopWindow::open(QString title, std::function<void()> shown) {
    prepareDesktopFrame();
    const std::optional<QRectF> target = co_await m_bounds.restoreTarget();
    const Task<> ready = m_manager.waitUntilReadyToShow({.size = {1000, 720},
                                                         .minimumSize = {800, 600},
                                                         .center = !target,
                                                         .title = std::move(title),
                                                         .titleBarStyle = TitleBarStyle::Hidden});
    if (target && !co_await m_bounds.restorePhysicalBounds(*target) && !m_manager.isVisible() &&
        !m_manager.isMinimized())
        m_manager.center();
    if (!co_await LimitedAwaiter(m_clock, ready, 5s))
        m_log(QStringLiteral("[Main] the window is not ready after 5s and is shown all the same"));
    showAndFocusWindow();
    m_events = m_manager.events.listen([this](WindowEvent event) {
        if (event != WindowEvent::Close)
            m_bounds.scheduleBoundsSave();
        else if (m_closed)
            m_closed();
    });
    shown();
    co_await nextTurn(); // the user sees the page before anybody reads icons
    try {
        m_manager.setIcon(m_iconPath);
    } catch (const std::exception&) {
        m_log(QStringLiteral("[Main] Error setting icon: ") + errorText(std::current_exception()));
    }
}

void DesktopWindow::showAndFocusWindow() {
    if (m_manager.isMinimized())
        m_manager.restore();
    m_manager.show();
    m_manager.focus();
}

ScopedTask DesktopWindow::hide() {
    co_await m_bounds.finishSaving(); // a hidden window has no place that could be stored
    m_manager.hide();
}

void DesktopWindow::onClose(std::function<void()> closed) {
    m_closed = std::move(closed);
    m_manager.setPreventClose(true);
}

void DesktopWindow::closeForGood() {
    m_manager.setPreventClose(false);
    m_manager.close();
}

} // namespace vossik
