/*
 * Closing a scope empties its ring of frames and destroys the coroutines that wait.
 */
#include "base/async/ui_task.h"

namespace vossik {

void UiScope::close() {
    m_isClosed = true;
    while (m_frames.isLinked()) {
        auto& frame = static_cast<UiFrame&>(m_frames.next());
        // Without this, a frame with no waiting coroutine would keep the loop going for ever.
        frame.unlink();
        if (frame.m_waiting)
            frame.m_waiting.destroy();
    }
}

UiFrame::UiFrame(UiScope& scope) {
    if (!scope.m_isClosed)
        moveBefore(scope.m_frames);
}

} // namespace vossik
