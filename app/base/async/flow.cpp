#include "base/async/flow.h"

namespace vossik {

Task<bool> waitAtMost(Clock& clock, Task<void> task, std::chrono::milliseconds limit) {
    if (!co_await LimitedAwaiter(clock, task, limit))
        co_return false;
    co_await task;
    co_return true;
}

Lock::Guard& Lock::Guard::operator=(Guard&& other) noexcept {
    Guard previous(std::move(*this));
    m_state = std::move(other.m_state);
    return *this;
}

void Lock::Guard::release() {
    const auto state = std::move(m_state);
    if (!state)
        return;
    if (state->waiting.empty()) {
        state->isHeld = false;
        return;
    }
    const auto next = std::move(state->waiting.front());
    state->waiting.pop_front();
    next.complete(Guard(state));
}

Task<Lock::Guard> Lock::acquire() {
    const Completer<Guard> turn;
    if (m_state->isHeld)
        m_state->waiting.push_back(turn);
    else
        turn.complete(Guard(m_state));
    m_state->isHeld = true;
    return turn.task();
}

} // namespace vossik
