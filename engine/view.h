// The application's picture inside the runner's window.
#pragma once

#ifdef _WIN32
#include <windows.h>
#endif
#include <memory>

class QWidget;

namespace vossik {

class View {
public:
    View(int width, int height);
    ~View();

    // Everything that the application shows lies in this widget.
    QWidget& root() const;

#ifdef _WIN32
    // Has no parent until the runner gives it one. The picture follows its size and its focus.
    HWND nativeWindow() const;
#endif

private:
    struct Private;
    std::unique_ptr<Private> m;
};

} // namespace vossik
