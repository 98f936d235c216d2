// The client's window: prepared while it is hidden, shown where it was last time once it has a picture, and
// kept in the tray when the user closes it.
#pragma once

#include "base/async/flow.h"
#include "engine/plugins/window_manager.h"
#include "shell/window_bounds.h"

namespace vossik {

class DesktopWindow {
public:
    DesktopWindow(WindowManager& manager, Messenger& messenger, PreferencesStore& preferences,
                  QString iconPath, Clock& clock, LogLine log);

    // Takes the system's title bar away, once.
    void prepareDesktopFrame();
    // Ends when the window is on the screen, after 5 s at the latest, and `shown` has run.
    ScopedTask open(QString title, std::function<void()> shown);
    void showAndFocusWindow();
    ScopedTask hide();
    // The user closes the window: told instead of ending the program.
    void onClose(std::function<void()> closed);
    Task<> finishSaving() { return m_bounds.finishSaving(); }
    // Ends the program, since the runner goes with its window.
    void closeForGood();

    TaskScope& taskScope() { return m_scope; }

private:
    WindowManager& m_manager;
    const QString m_iconPath;
    Clock& m_clock;
    const LogLine m_log;
    WindowBounds m_bounds;
    bool m_isPrepared = false;
    std::function<void()> m_closed;
    Subscription m_events;
    TaskScope m_scope;
};

} // namespace vossik
