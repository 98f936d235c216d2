// A top-level window that scales with its monitor and keeps one content window filling its client area.
#pragma once

#include <string>
#include <windows.h>

namespace vossik {

class Win32Window {
public:
    static const wchar_t* const ClassName;

    Win32Window();
    Win32Window(const Win32Window&) = delete;
    Win32Window& operator=(const Win32Window&) = delete;
    // A derived class calls destroy() in its own destructor, so that its onDestroying still runs.
    virtual ~Win32Window();

    // Origin and size in logical pixels. The window is made invisible.
    bool create(const std::wstring& title, POINT origin, SIZE size);
    void destroy();

    // Whether the window was visible before.
    bool show();
    void attachContent(HWND content);
    void setQuitWhenClosed(bool quit) { m_quitWhenClosed = quit; }

    HWND windowHandle() const { return m_window; }
    RECT clientArea() const;

protected:
    virtual LRESULT handleMessage(HWND window, UINT message, WPARAM wparam, LPARAM lparam);
    virtual bool onCreated() { return true; }
    virtual void onDestroying() {}

private:
    static LRESULT CALLBACK RunnerWndProc(HWND window, UINT message, WPARAM wparam, LPARAM lparam);

    bool m_quitWhenClosed = false;
    HWND m_window = nullptr;
    HWND m_content = nullptr;
};

// Which part of a window without system frame lies under a point, both in screen pixels.
LRESULT FramelessHitTest(const RECT& window, POINT point);

} // namespace vossik
