// The runner's main window: starts the engine with the application, its plugins and the runner's two
// channels, and sees to it that the window appears.
#pragma once

#include "engine/project.h"
#include "runner/windows/win32_window.h"
#include <memory>

namespace vossik {

class Engine;
class MethodChannel;
class ViewController;
class WindowSystem;

class EngineHostWindow final : public Win32Window {
public:
    explicit EngineHostWindow(const EngineProject& project);
    ~EngineHostWindow() override;

protected:
    LRESULT handleMessage(HWND window, UINT message, WPARAM wparam, LPARAM lparam) override;
    bool onCreated() override;
    void onDestroying() override;

private:
    void SendPowerEvent(const char* method);

    EngineProject m_project;
    std::unique_ptr<ViewController> m_controller;
    std::unique_ptr<WindowSystem> m_windowSystem;
    std::unique_ptr<MethodChannel> m_geometryChannel;
};

} // namespace vossik
