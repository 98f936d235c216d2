// Runs one application in one window of the runner, for as long as the controller lives.
#pragma once

#ifdef _WIN32
#include <windows.h>
#endif
#include <memory>
#include <optional>

namespace vossik {

struct EngineProject;
class Engine;
class View;

class ViewController {
public:
    // The size is in physical pixels. The application itself starts on the next turn of the event loop,
    // when the runner has registered the plugins.
    ViewController(int width, int height, const EngineProject& project);
    ~ViewController();

    // Null when the application could not be loaded.
    Engine* engine() const;
    View* view() const;

    void forceRedraw();

#ifdef _WIN32
    // Offers a message of the runner's window. A result means that the message has been dealt with.
    std::optional<LRESULT> handleTopLevelWindowProc(HWND window, UINT message, WPARAM wparam, LPARAM lparam);
#endif

private:
    struct Private;
    std::unique_ptr<Private> m;
};

} // namespace vossik
