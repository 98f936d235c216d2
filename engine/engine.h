// What the runner, the plugins and the application reach each other through: messages, plugins and frames.
#pragma once

#include "engine/project.h"
#include <exception>
#include <functional>
#include <memory>
#include <string>
#ifdef _WIN32
#include <optional>
#include <windows.h>
#endif

namespace vossik {

template <class T>
class Task;
class Messenger;
class Registrar;
class View;
struct Plugins;

class Engine {
public:
    Engine(View& view, EngineProject project);
    ~Engine();

    Messenger& messenger();
    // For the register function of the plugin with this name.
    Registrar& registrarForPlugin(const std::string& name);
    // Calls back once, when the next frame is done: also while the application holds its first frame back.
    void afterNextFrame(std::function<void()> callback);
    void reloadSystemFonts();

    View& view() const;
    const EngineProject& project() const;
    // Throws while one of the ten is not registered.
    Plugins plugins() const;

    // Frames begin when the application has started. From then on nothing of it is visible until its first
    // frame is released.
    void beginFrames();
    void scheduleFrame();
    void holdFirstFrame();
    void releaseFirstFrame();
    // Ends when the application's picture is there to be shown.
    Task<void> firstFrameShown() const;

    // Takes what an event handler of the application throws. Without it, the error ends the program.
    void setUncaughtErrorHandler(std::function<void(std::exception_ptr)> handler);
    const std::function<void(std::exception_ptr)>& uncaughtErrorHandler() const;

#ifdef _WIN32
    std::optional<LRESULT> offerWindowMessage(HWND window, UINT message, WPARAM wparam, LPARAM lparam);
#endif

private:
    struct Private;
    std::unique_ptr<Private> m;
};

} // namespace vossik
