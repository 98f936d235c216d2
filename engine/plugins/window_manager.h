// The client's window as the application sees it: its state, its frame and what happens to it.
#pragma once

#include "base/async/notifier.h"
#include "base/async/task.h"
#include "engine/plugins/plugin.h"
#include <QGuiApplication>
#include <QSize>
#include <QString>
#include <functional>

namespace vossik {

enum class TitleBarStyle { Normal, Hidden };

// Resumed: the user works with it. Inactive: visible beside other windows. Hidden: minimized or in the tray.
enum class LifecycleState { Resumed, Inactive, Hidden };

// A prevented close only tells of the user's wish.
enum class WindowEvent { Move, Resize, Close };

struct WindowOptions {
    QSize size;
    QSize minimumSize;
    bool center = false;
    QString title;
    TitleBarStyle titleBarStyle = TitleBarStyle::Normal;
};

// Sizes are in logical pixels.
class WindowManager : public Plugin {
public:
    // Comes before everything else: only then has the runner taken the view into its window.
    virtual void ensureInitialized() = 0;

    virtual void setTitleBarStyle(TitleBarStyle style) = 0;
    // Ends when the application's first frame is there to be shown.
    virtual Task<> waitUntilReadyToShow(WindowOptions options) = 0;

    virtual bool isVisible() const = 0;
    virtual bool isMinimized() const = 0;
    virtual bool isMaximized() const = 0;
    virtual bool isFullScreen() const = 0;

    virtual void setTitle(const QString& title) = 0;
    virtual void show() = 0;
    virtual void hide() = 0;
    virtual void focus() = 0;
    virtual void minimize() = 0;
    virtual void restore() = 0;
    virtual void maximize() = 0;
    virtual void unmaximize() = 0;
    // On its screen, and no larger than that.
    virtual void center() = 0;
    // The window follows the pressed mouse until it is let go.
    virtual void startDragging() = 0;
    // The system's menu to move, size and close the window, where the mouse is. Elsewhere than on Windows it
    // comes by the desktop's own keys.
    virtual void showMenu() {}
    // Throws when the file holds no icon.
    virtual void setIcon(const QString& path) = 0;

    // The same as when the user closes the window, and what dialog stands before it.
    virtual void close() = 0;
    virtual void setPreventClose(bool prevent) = 0;
    virtual bool isPreventClose() const = 0;

    Stream<WindowEvent> events;
    Notifier<LifecycleState> lifecycleState{LifecycleState::Hidden};
    // What must be done when the user logs off or shuts the computer down. Windows waits for it for a few
    // seconds and then ends the process; other systems do not tell.
    std::function<Task<>()> beforeSessionEnds;
    // Ends the program alone: an installer needs one of its files, or the console that has started it goes.
    // Windows waits no longer than before the end of a session.
    std::function<Task<>()> quit;

protected:
    void updateLifecycleState() {
        const bool isActive = QGuiApplication::applicationState() == Qt::ApplicationActive;
        lifecycleState.set(!isVisible() || isMinimized() ? LifecycleState::Hidden
                           : isActive                    ? LifecycleState::Resumed
                                                         : LifecycleState::Inactive);
    }
};

} // namespace vossik
