// The one end of time that all steps of a request share.
#pragma once

#include "base/async/clock.h"

namespace vossik {

class RequestDeadline {
public:
    RequestDeadline(Clock& clock, std::chrono::nanoseconds budget)
        : m_clock(&clock)
        , m_end(clock.steady() + budget) {}

    // Zero or less when it has passed.
    std::chrono::nanoseconds left() const { return m_end - m_clock->steady(); }
    bool hasPassed() const { return left() <= std::chrono::nanoseconds::zero(); }
    // For timers, which know whole milliseconds; never less than zero.
    std::chrono::milliseconds leftForTimer() const {
        return std::max(std::chrono::ceil<std::chrono::milliseconds>(left()), std::chrono::milliseconds(0));
    }
    // The earlier of this and the given time from now.
    RequestDeadline within(std::chrono::nanoseconds budget) const {
        return RequestDeadline(*m_clock, std::min(left(), budget));
    }

private:
    Clock* m_clock;
    std::chrono::nanoseconds m_end;
};

} // namespace vossik
