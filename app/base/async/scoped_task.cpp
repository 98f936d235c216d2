/*
 * Closing a scope destroys the coroutines that wait and leaves a running one to end at its next
 * co_await.
 */
#include "base/async/scoped_task.h"

namespace vossik {

void TaskScope::close() {
    m_isClosed = true;
    while (m_frames.isLinked()) {
        auto& frame = static_cast<ScopedFrame&>(m_frames.next());
        frame.unlink();
        if (frame.m_waiting)
            frame.m_waiting.destroy();
    }
}

// With a closed scope the frame stays unlinked, and so isClosed() from the start.
ScopedFrame::ScopedFrame(TaskScope& scope) {
    if (!scope.m_isClosed)
        moveBefore(scope.m_frames);
}

} // namespace vossik
