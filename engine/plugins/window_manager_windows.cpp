#include "base/error.h"
#include "engine/engine.h"
#include "engine/plugins/register_plugins.h"
#include "engine/plugins/window_manager.h"
#include "engine/registrar.h"
#include "engine/system.h"
#include "engine/view.h"
#include <QApplication>
#include <QDeadlineTimer>
#include <QDir>
#include <QEventLoop>
#include <QScopedValueRollback>
#include <QTimer>
#include <QWidget>
#include <shellapi.h>

namespace vossik {

namespace {

class WindowsWindowManager final : public QObject, public WindowManager {
public:
    explicit WindowsWindowManager(Registrar& registrar)
        : m_engine(registrar.engine()) {
        registrar.setTopLevelWindowDelegate([this](HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
            return handleMessage(window, message, wparam, lparam);
        });
        connect(qGuiApp, &QGuiApplication::applicationStateChanged, this, [this] { updateLifecycleState(); });
    }

    ~WindowsWindowManager() override { dropIcons(); }

    void ensureInitialized() override { m_window = m_engine.view().topLevelWindow(); }

    void setTitleBarStyle(TitleBarStyle style) override {
        m_titleBarStyle = style;
        SetWindowPos(m_window, nullptr, 0, 0, 0, 0,
                     SWP_NOMOVE | SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE | SWP_FRAMECHANGED);
    }

    Task<> waitUntilReadyToShow(WindowOptions options) override {
        SetWindowTextW(m_window, reinterpret_cast<const wchar_t*>(options.title.utf16()));
        m_minimumSize = options.minimumSize;
        setTitleBarStyle(options.titleBarStyle);
        const QSize size = physical(m_window, options.size).boundedTo(workAreaSize());
        SetWindowPos(m_window, nullptr, 0, 0, size.width(), size.height(),
                     SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
        if (options.center)
            center();
        return m_engine.firstFrameShown();
    }

    bool isVisible() const override { return IsWindowVisible(m_window); }
    bool isMinimized() const override { return IsIconic(m_window); }
    bool isMaximized() const override { return IsZoomed(m_window); }

    bool isFullScreen() const override {
        RECT window{};
        GetWindowRect(m_window, &window);
        const RECT whole = monitor().rcMonitor;
        return !isMaximized() && EqualRect(&window, &whole);
    }

    void setTitle(const QString& title) override {
        SetWindowTextW(m_window, reinterpret_cast<const wchar_t*>(title.utf16()));
    }

    void show() override {
        // The screen that it was on may have gone while it was hidden.
        if (!isMinimized() && !MonitorFromWindow(m_window, MONITOR_DEFAULTTONULL))
            center();
        ShowWindow(m_window, SW_SHOW);
    }
    void hide() override { ShowWindow(m_window, SW_HIDE); }
    void focus() override { SetForegroundWindow(m_window); }
    void minimize() override { ShowWindow(m_window, SW_MINIMIZE); }
    void restore() override { ShowWindow(m_window, SW_RESTORE); }
    void maximize() override { ShowWindow(m_window, SW_MAXIMIZE); }
    void unmaximize() override { ShowWindow(m_window, SW_RESTORE); }

    void center() override {
        RECT window{};
        GetWindowRect(m_window, &window);
        const RECT area = monitor().rcWork;
        // One that cannot be small enough still shows the bar by which it is moved.
        const LONG width = std::min(window.right - window.left, area.right - area.left);
        const LONG height = std::min(window.bottom - window.top, area.bottom - area.top);
        SetWindowPos(m_window, nullptr, (area.left + area.right - width) / 2,
                     (area.top + area.bottom - height) / 2, width, height, SWP_NOZORDER | SWP_NOACTIVATE);
    }

    void startDragging() override {
        // Without a pressed button the window would follow the mouse until the next click.
        if (GetKeyState(VK_LBUTTON) >= 0)
            return;
        ReleaseCapture();
        PostMessageW(m_window, WM_SYSCOMMAND, SC_MOVE | HTCAPTION, 0);
    }

    void showMenu() override {
        constexpr UINT popUpSystemMenu = 0x313; // has no name; the taskbar sends it too
        POINT mouse{};
        GetCursorPos(&mouse);
        PostMessageW(m_window, popUpSystemMenu, 0, MAKELPARAM(mouse.x, mouse.y));
    }

    void setIcon(const QString& path) override {
        const std::wstring file = QDir::toNativeSeparators(path).toStdWString();
        auto load = [&file](int width, int height) {
            return HICON(LoadImageW(nullptr, file.c_str(), IMAGE_ICON, GetSystemMetrics(width),
                                    GetSystemMetrics(height), LR_LOADFROMFILE));
        };
        const HICON large = load(SM_CXICON, SM_CYICON);
        const HICON small = load(SM_CXSMICON, SM_CYSMICON);
        if (!large || !small)
            throw Error(QStringLiteral("No icon in %1").arg(path));
        SendMessageW(m_window, WM_SETICON, ICON_BIG, reinterpret_cast<LPARAM>(large));
        SendMessageW(m_window, WM_SETICON, ICON_SMALL, reinterpret_cast<LPARAM>(small));
        dropIcons();
        m_icons = {large, small};
    }

    void close() override {
        if (QWidget* dialog = QApplication::activeModalWidget())
            dialog->close();
        PostMessageW(m_window, WM_CLOSE, 0, 0);
    }
    void setPreventClose(bool prevent) override { m_preventClose = prevent; }
    bool isPreventClose() const override { return m_preventClose; }

private:
    static QSize physical(HWND window, QSize logical) {
        const unsigned dpi = dpiForMonitor(MonitorFromWindow(window, MONITOR_DEFAULTTONEAREST));
        return (QSizeF(logical) * (dpi ? dpi : 96) / 96.0).toSize();
    }

    MONITORINFO monitor() const {
        MONITORINFO monitor{};
        monitor.cbSize = sizeof monitor;
        GetMonitorInfoW(MonitorFromWindow(m_window, MONITOR_DEFAULTTONEAREST), &monitor);
        return monitor;
    }

    void dropIcons() {
        for (const HICON icon : m_icons)
            DestroyIcon(icon);
        m_icons.clear();
    }

    std::optional<LRESULT> handleMessage(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
        switch (message) {
        case WM_CLOSE:
            if (m_isWaiting)
                return 0; // the application is needed until then, and asks again
            if (!m_preventClose)
                break;
            tellLater(WindowEvent::Close);
            return 0;
        case WM_ENDSESSION:
            if (!wparam)
                return 0;
            endSession(lparam);
            return 0;
        case WM_MOVE:
            tellLater(WindowEvent::Move);
            break;
        case WM_SIZE:
            tellLater(WindowEvent::Resize);
            break;
        case WM_WINDOWPOSCHANGED:
            QMetaObject::invokeMethod(this, [this] { updateLifecycleState(); }, Qt::QueuedConnection);
            break;
        case WM_EXITSIZEMOVE:
            // The system kept the mouse's release to itself, and the window may be on another screen now.
            SendMessageW(HWND(m_engine.view().root().winId()), WM_EXITSIZEMOVE, 0, 0);
            break;
        case WM_GETMINMAXINFO: {
            if (m_minimumSize.isEmpty())
                break;
            const QSize size = physical(window, m_minimumSize).boundedTo(workAreaSize());
            reinterpret_cast<MINMAXINFO*>(lparam)->ptMinTrackSize = {size.width(), size.height()};
            return 0;
        }
        case WM_NCCALCSIZE:
            if (m_titleBarStyle == TitleBarStyle::Hidden && wparam)
                return takeTitleBarAway(window, *reinterpret_cast<NCCALCSIZE_PARAMS*>(lparam));
            break;
        case WM_NCHITTEST:
            if (m_titleBarStyle == TitleBarStyle::Hidden)
                return hitTest(window, lparam);
            break;
        }
        return std::nullopt;
    }

    // No window may be larger than what the screen shows.
    QSize workAreaSize() const {
        const RECT area = monitor().rcWork;
        return {int(area.right - area.left), int(area.bottom - area.top)};
    }

    // The other three borders stay with the system, which resizes the window by them and draws its shadow.
    LRESULT takeTitleBarAway(HWND window, NCCALCSIZE_PARAMS& sizes) {
        RECT& client = sizes.rgrc[0];
        const RECT whole = client;
        DefWindowProcW(window, WM_NCCALCSIZE, TRUE, reinterpret_cast<LPARAM>(&sizes));
        m_border = client.left - whole.left;
        // A maximized window reaches over the screen's edge by its border.
        client.top = whole.top + (IsZoomed(window) ? m_border : 0);
        if (IsZoomed(window))
            leaveHiddenTaskbars(client);
        return 0;
    }

    // Of all programs, or of this one alone. The process may be gone as soon as this returns.
    void endSession(LPARAM reason) {
        const bool isAlone = (reason & ENDSESSION_CLOSEAPP) && !(reason & LPARAM(ENDSESSION_LOGOFF));
        if (const auto& end = isAlone ? quit : beforeSessionEnds)
            waitFor(end());
        else if (isAlone)
            close();
    }

    // One that hides itself comes back when the mouse touches its edge of the screen, and a window that fills
    // the screen would keep the mouse.
    static void leaveHiddenTaskbars(RECT& client) {
        const std::tuple<UINT, LONG RECT::*, LONG> edges[] = {{ABE_LEFT, &RECT::left, 2},
                                                              {ABE_TOP, &RECT::top, 2},
                                                              {ABE_RIGHT, &RECT::right, -2},
                                                              {ABE_BOTTOM, &RECT::bottom, -2}};
        MONITORINFO screen{}; // on which it will be
        screen.cbSize = sizeof screen;
        GetMonitorInfoW(MonitorFromRect(&client, MONITOR_DEFAULTTONEAREST), &screen);
        for (const auto& [edge, side, room] : edges) {
            APPBARDATA taskbar{};
            taskbar.cbSize = sizeof taskbar;
            taskbar.uEdge = edge;
            taskbar.rc = screen.rcMonitor;
            if (SHAppBarMessage(ABM_GETAUTOHIDEBAREX, &taskbar))
                client.*side += room;
        }
    }

    LRESULT hitTest(HWND window, LPARAM position) const {
        const LRESULT hit = DefWindowProcW(window, WM_NCHITTEST, 0, position);
        RECT whole{};
        GetWindowRect(window, &whole);
        if (hit != HTCLIENT || IsZoomed(window) || short(HIWORD(position)) >= whole.top + m_border)
            return hit;
        const int x = short(LOWORD(position));
        return x < whole.left + 2 * m_border     ? HTTOPLEFT
               : x >= whole.right - 2 * m_border ? HTTOPRIGHT
                                                 : HTTOP;
    }

    // At most as long as Windows waits before it offers the user to end the program by force.
    void waitFor(Task<> task) {
        const QScopedValueRollback waiting(m_isWaiting, true);
        const QDeadlineTimer deadline(4000);
        QEventLoop loop;
        QTimer waking; // so that a loop without events looks at the time
        waking.start(50);
        while (!task.isFinished() && !deadline.hasExpired())
            loop.processEvents(QEventLoop::WaitForMoreEvents);
        task.ignoreFailure();
    }

    // Not within the message: the application may do anything to the window then, even end it.
    void tellLater(WindowEvent event) {
        QMetaObject::invokeMethod(this, [this, event] { events.emit(event); }, Qt::QueuedConnection);
    }

    Engine& m_engine;
    HWND m_window = nullptr;
    std::vector<HICON> m_icons;
    QSize m_minimumSize;
    TitleBarStyle m_titleBarStyle = TitleBarStyle::Normal;
    LONG m_border = 0;
    bool m_preventClose = false;
    bool m_isWaiting = false;
};

} // namespace

void registerWindowManager(Registrar& registrar) {
    registrar.publish(std::make_unique<WindowsWindowManager>(registrar));
}

} // namespace vossik
