#include "runner/windows/engine_host_window.h"

#include "engine/engine.h"
#include "engine/method_channel.h"
#include "engine/plugins/register_plugins.h"
#include "engine/view.h"
#include "engine/view_controller.h"
#include "runner/windows/native_window_system.h"
#include "runner/windows/single_instance.h"

namespace vossik {

namespace {

constexpr UINT_PTR kShowFallbackTimerId = 0x52575801;
constexpr UINT ShowFallbackDelay = 8000;

} // namespace

EngineHostWindow::EngineHostWindow(const EngineProject& project)
    : m_project(project) {}

EngineHostWindow::~EngineHostWindow() {
    destroy();
}

bool EngineHostWindow::onCreated() {
    const RECT area = clientArea();
    m_controller =
        std::make_unique<ViewController>(area.right - area.left, area.bottom - area.top, m_project);
    Engine* engine = m_controller->engine();
    if (!engine || !m_controller->view())
        return false;
    registerRunnerPlugins(*engine);
    attachContent(m_controller->view()->nativeWindow());

    m_windowSystem = std::make_unique<NativeWindowSystem>(windowHandle());
    m_geometryChannel =
        std::make_unique<MethodChannel>(engine->messenger(), "com.tolvenarx.app/windows_window_geometry");
    m_geometryChannel->setMethodCallHandler([this](const MethodCall& call, MethodResult& result) {
        HandleWindowGeometryCall(*m_windowSystem, call, result);
    });

    ChangeWindowMessageFilterEx(windowHandle(), bringToFrontMessage(), MSGFLT_ALLOW, nullptr);
    // Computers that stay connected while they sleep tell of it only who asks.
    RegisterSuspendResumeNotification(windowHandle(), DEVICE_NOTIFY_WINDOW_HANDLE);

    // The application shows the window when it is ready; this is for the case that it never is.
    if (!SetTimer(windowHandle(), kShowFallbackTimerId, ShowFallbackDelay, nullptr))
        engine->afterNextFrame([this] { show(); });
    m_controller->forceRedraw();
    return true;
}

void EngineHostWindow::onDestroying() {
    if (windowHandle())
        KillTimer(windowHandle(), kShowFallbackTimerId);
    if (m_geometryChannel) {
        m_geometryChannel->setMethodCallHandler({});
        m_geometryChannel.reset();
    }
    m_controller.reset();
}

void EngineHostWindow::SendPowerEvent(const char* method) {
    if (m_controller && m_controller->engine())
        MethodChannel(m_controller->engine()->messenger(), "com.tolvenarx.app/desktop_power")
            .invokeMethod(method);
}

LRESULT EngineHostWindow::handleMessage(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
    if (message == WM_SHOWWINDOW && wparam)
        KillTimer(window, kShowFallbackTimerId);
    if (message == WM_TIMER && wparam == kShowFallbackTimerId) {
        KillTimer(window, kShowFallbackTimerId);
        if (!IsWindowVisible(window))
            show();
        return 0;
    }
    if (message == bringToFrontMessage()) {
        bringToFront(window);
        return 0;
    }
    if (m_controller) {
        if (const auto result = m_controller->handleTopLevelWindowProc(window, message, wparam, lparam))
            return *result;
    }
    if (message == WM_FONTCHANGE && m_controller && m_controller->engine())
        m_controller->engine()->reloadSystemFonts();
    if (message == WM_POWERBROADCAST) {
        if (wparam == PBT_APMSUSPEND)
            SendPowerEvent("systemWillSleep");
        else if (wparam == PBT_APMRESUMESUSPEND || wparam == PBT_APMRESUMEAUTOMATIC)
            SendPowerEvent("systemDidWake");
    }
    return Win32Window::handleMessage(window, message, wparam, lparam);
}

} // namespace vossik
