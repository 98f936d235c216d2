// Where the client's window was when it was last open, in physical pixels, and where it goes today.
#pragma once

#include "base/async/clock.h"
#include "base/async/scoped_task.h"
#include "engine/method_channel.h"
#include "foundation/preferences_store.h"

#include <QList>
#include <QRectF>

namespace vossik {

struct DisplayArea {
    QRectF workArea;
    bool isPrimary = false;
};

// The rectangle inside the display that it overlaps most, else inside the primary one; none without a
// display.
std::optional<QRectF> fitBoundsToDisplays(const QRectF& saved, const QList<DisplayArea>& displays);

class WindowBounds {
public:
    struct State {
        QRectF bounds;
        bool isMinimized = false;
        bool isVisible = false;
    };

    // The runner places the window; where it has no channel for that, bounds are neither kept nor put back.
    WindowBounds(Messenger& messenger, PreferencesStore& preferences, Clock& clock, LogLine log);

    // Where the window belongs; none when nothing usable is stored.
    Task<std::optional<QRectF>> restoreTarget();
    // Moves the window there unless it can be seen already; false when it could not be moved.
    Task<bool> restorePhysicalBounds(QRectF target);

    // The user has moved the window or changed its size. Stored once that has ended.
    void scheduleBoundsSave();
    // Ends when nothing is waiting to be stored any more; for whoever hides or closes the window.
    ScopedTask finishSaving();

    TaskScope& taskScope() { return m_scope; }

private:
    std::optional<QRectF> readSavedPhysicalBounds() const;
    Task<QList<DisplayArea>> readDisplayWorkAreas();
    Task<std::optional<State>> readPhysicalWindowBounds();
    ScopedTask savePhysicalBounds();
    Task<Value> call(std::string method, Value arguments = {});

    MethodChannel m_channel;
    PreferencesStore& m_preferences;
    Clock& m_clock;
    const LogLine m_log;
    Timer m_saving;
    TaskScope m_scope;
};

} // namespace vossik
