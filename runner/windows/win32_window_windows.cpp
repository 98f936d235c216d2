#include "runner/windows/win32_window.h"

#include "engine/system.h"
#include <commctrl.h>
#include <dwmapi.h>

namespace vossik {

const wchar_t* const Win32Window::ClassName = L"VOSSIK_RUNNER_WINDOW";

namespace {

constexpr WORD ProgramIcon = 101;
constexpr UINT_PTR FramelessSubclass = 247;
constexpr LONG FramelessBorder = 8;
constexpr DWORD ImmersiveDarkMode = 20; // DWMWA_USE_IMMERSIVE_DARK_MODE, which older headers lack

int liveWindows = 0;
bool classRegistered = false;

HINSTANCE programModule() {
    return GetModuleHandleW(nullptr);
}

void registerWindowClass(WNDPROC procedure) {
    WNDCLASSW windowClass{};
    windowClass.style = CS_HREDRAW | CS_VREDRAW;
    windowClass.lpfnWndProc = procedure;
    windowClass.hInstance = programModule();
    windowClass.hIcon = LoadIconW(programModule(), MAKEINTRESOURCEW(ProgramIcon));
    windowClass.hCursor = LoadCursorW(nullptr, IDC_ARROW);
    windowClass.lpszClassName = Win32Window::ClassName;
    RegisterClassW(&windowClass);
    classRegistered = true;
}

// Lets Windows 10 before version 1703 scale the frame too; later versions do so by themselves.
void enableFrameScaling(HWND window) {
    const HMODULE user32 = LoadLibraryW(L"User32.dll");
    if (!user32)
        return;
    using EnableNonClientDpiScaling = BOOL(WINAPI*)(HWND);
    const auto enable = reinterpret_cast<EnableNonClientDpiScaling>(
        reinterpret_cast<void*>(GetProcAddress(user32, "EnableNonClientDpiScaling")));
    if (enable)
        enable(window);
    FreeLibrary(user32);
}

LRESULT CALLBACK FramelessHitTestProc(HWND window, UINT message, WPARAM wparam, LPARAM lparam, UINT_PTR,
                                      DWORD_PTR) {
    if (message == WM_NCHITTEST) {
        RECT bounds{};
        GetWindowRect(window, &bounds);
        return FramelessHitTest(bounds,
                                {static_cast<short>(LOWORD(lparam)), static_cast<short>(HIWORD(lparam))});
    }
    return DefSubclassProc(window, message, wparam, lparam);
}

bool IsWindowsVersionAtLeast(WORD major, WORD minor, WORD servicePackMajor) {
    OSVERSIONINFOEXW version{};
    version.dwOSVersionInfoSize = sizeof(version);
    version.dwMajorVersion = major;
    version.dwMinorVersion = minor;
    version.wServicePackMajor = servicePackMajor;
    DWORDLONG conditions = 0;
    for (const DWORD field : {VER_MAJORVERSION, VER_MINORVERSION, VER_SERVICEPACKMAJOR})
        conditions = VerSetConditionMask(conditions, field, VER_GREATER_EQUAL);
    return VerifyVersionInfoW(&version, VER_MAJORVERSION | VER_MINORVERSION | VER_SERVICEPACKMAJOR,
                              conditions);
}

bool IsWindows7() {
    static const bool windows7 = IsWindowsVersionAtLeast(6, 1, 0) && !IsWindowsVersionAtLeast(6, 2, 0);
    return windows7;
}

void ApplySystemThemeToWindow(HWND window) {
    DWORD light = 0;
    DWORD size = sizeof(light);
    if (RegGetValueW(HKEY_CURRENT_USER, L"Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize",
                     L"AppsUseLightTheme", RRF_RT_REG_DWORD, nullptr, &light, &size) != ERROR_SUCCESS)
        return;
    const BOOL dark = light == 0;
    DwmSetWindowAttribute(window, ImmersiveDarkMode, &dark, sizeof(dark));
}

} // namespace

LRESULT FramelessHitTest(const RECT& window, POINT point) {
    const bool top = point.y < window.top + FramelessBorder;
    const bool left = point.x < window.left + FramelessBorder;
    const bool right = point.x >= window.right - FramelessBorder;
    const bool bottom = point.y >= window.bottom - FramelessBorder;
    if (left)
        return top ? HTTOPLEFT : bottom ? HTBOTTOMLEFT : HTLEFT;
    if (right)
        return top ? HTTOPRIGHT : bottom ? HTBOTTOMRIGHT : HTRIGHT;
    return top ? HTTOP : bottom ? HTBOTTOM : HTCLIENT;
}

Win32Window::Win32Window() {
    ++liveWindows;
}

Win32Window::~Win32Window() {
    --liveWindows;
    destroy();
}

bool Win32Window::create(const std::wstring& title, POINT origin, SIZE size) {
    destroy();
    if (!classRegistered)
        registerWindowClass(RunnerWndProc);

    const double scale = dpiForMonitor(MonitorFromPoint(origin, MONITOR_DEFAULTTONEAREST)) / 96.0;
    const auto scaled = [scale](LONG length) { return static_cast<int>(length * scale); };
    // Windows 7 cannot hide the title bar and keep the frame, so there the frame is ours.
    const DWORD extendedStyle = IsWindows7() ? WS_EX_APPWINDOW : 0;
    const DWORD style = IsWindows7()
                            ? WS_POPUP | WS_CLIPCHILDREN | WS_THICKFRAME | WS_MINIMIZEBOX | WS_MAXIMIZEBOX
                            : WS_OVERLAPPEDWINDOW;
    const HWND window =
        CreateWindowExW(extendedStyle, ClassName, title.c_str(), style, scaled(origin.x), scaled(origin.y),
                        scaled(size.cx), scaled(size.cy), nullptr, nullptr, programModule(), this);
    if (!window)
        return false;

    ApplySystemThemeToWindow(window);
    if (!onCreated())
        return false;
    if (IsWindows7()) {
        SetWindowSubclass(window, FramelessHitTestProc, FramelessSubclass, 0);
        SetWindowPos(window, nullptr, 0, 0, 0, 0,
                     SWP_NOSIZE | SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE | SWP_FRAMECHANGED);
    }
    return true;
}

void Win32Window::destroy() {
    onDestroying();
    m_content = nullptr;
    if (m_window) {
        DestroyWindow(m_window);
        m_window = nullptr;
    }
    if (liveWindows == 0 && classRegistered) {
        UnregisterClassW(ClassName, programModule());
        classRegistered = false;
    }
}

bool Win32Window::show() {
    return ShowWindow(m_window, SW_SHOWNORMAL);
}

void Win32Window::attachContent(HWND content) {
    m_content = content;
    SetParent(content, m_window);
    const RECT area = clientArea();
    MoveWindow(content, area.left, area.top, area.right - area.left, area.bottom - area.top, TRUE);
    SetFocus(content);
}

RECT Win32Window::clientArea() const {
    RECT area{};
    GetClientRect(m_window, &area);
    return area;
}

LRESULT CALLBACK Win32Window::RunnerWndProc(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
    if (message == WM_NCCREATE) {
        const auto* creation = reinterpret_cast<const CREATESTRUCTW*>(lparam);
        auto* object = static_cast<Win32Window*>(creation->lpCreateParams);
        SetWindowLongPtrW(window, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(object));
        enableFrameScaling(window);
        object->m_window = window;
    } else if (auto* object = reinterpret_cast<Win32Window*>(GetWindowLongPtrW(window, GWLP_USERDATA))) {
        return object->handleMessage(window, message, wparam, lparam);
    }
    return DefWindowProcW(window, message, wparam, lparam);
}

LRESULT Win32Window::handleMessage(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
    switch (message) {
    case WM_DESTROY:
        m_window = nullptr;
        destroy();
        if (m_quitWhenClosed)
            PostQuitMessage(0);
        return 0;
    case WM_DPICHANGED: {
        const auto* suggested = reinterpret_cast<const RECT*>(lparam);
        SetWindowPos(window, nullptr, suggested->left, suggested->top, suggested->right - suggested->left,
                     suggested->bottom - suggested->top, SWP_NOZORDER | SWP_NOACTIVATE);
        return 0;
    }
    case WM_SIZE:
        if (m_content) {
            const RECT area = clientArea();
            MoveWindow(m_content, area.left, area.top, area.right - area.left, area.bottom - area.top, TRUE);
        }
        return 0;
    case WM_ACTIVATE:
        // Taking the focus while another window becomes active would take the activation back from it.
        if (m_content && LOWORD(wparam) != WA_INACTIVE)
            SetFocus(m_content);
        return 0;
    case WM_DWMCOLORIZATIONCOLORCHANGED:
        ApplySystemThemeToWindow(window);
        return 0;
    case WM_NCCALCSIZE:
        if (!wparam || !IsWindows7())
            break;
        if (IsZoomed(window)) {
            MONITORINFO monitor{};
            monitor.cbSize = sizeof(monitor);
            if (GetMonitorInfoW(MonitorFromWindow(window, MONITOR_DEFAULTTONEAREST), &monitor))
                reinterpret_cast<NCCALCSIZE_PARAMS*>(lparam)->rgrc[0] = monitor.rcWork;
        }
        return 0;
    }
    return DefWindowProcW(window, message, wparam, lparam);
}

} // namespace vossik
