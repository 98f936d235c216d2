/*
 * An outcome schedules those who wait when it finishes, and reports a failure that nobody looked
 * at when its last holder goes.
 */
#include "base/async/task.h"

namespace vossik {

OutcomeBase::~OutcomeBase() {
    if (m_failure && !m_wasLookedAt)
        reportUnobservedFailure(std::move(m_failure));
}

void OutcomeBase::finish() {
    m_isFinished = true;
    // schedule() moves each link into the run queue's ring, which empties this one.
    while (m_waiting.isLinked())
        static_cast<Continuation&>(m_waiting.next()).schedule();
}

void OutcomeBase::throwFailure() {
    m_wasLookedAt = true;
    if (m_failure)
        std::rethrow_exception(m_failure);
}

Task<void> afterOthers() {
    const Completer<void> turn;
    post([turn] { turn.complete(); });
    return turn.task();
}

Task<void> nextTurn() {
    const Completer<void> turn;
    postBehindQtEvents([turn] { turn.complete(); });
    return turn.task();
}

} // namespace vossik
