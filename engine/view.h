// The application's picture, which the runner puts into its window.
#pragma once

#ifdef _WIN32
#include <windows.h>
#endif
#include <memory>

class QWidget;

namespace vossik {

class View {
public:
    // The size is in physical pixels.
    View(int width, int height);
    ~View();

    // Everything that the application shows lies in this widget.
    QWidget& root() const;
    // The root stays hidden until then.
    void showPicture();

#ifdef _WIN32
    // Has no parent until the runner gives it one. The picture follows its size and its focus.
    HWND nativeWindow() const;
    // The runner's window, once it has taken the view in.
    HWND topLevelWindow() const;
#endif

private:
    struct Private;
    std::unique_ptr<Private> m;
};

} // namespace vossik
