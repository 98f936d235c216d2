// Keeps the client from asking for the subscription again and again after a refusal or a failure.
#pragma once

#include "base/async/clock.h"
#include "base/random.h"

namespace vossik {

class SubscriptionBackoff {
public:
    SubscriptionBackoff(Clock& clock, RandomSource& random)
        : m_clock(clock)
        , m_random(random) {}

    // Each in a row of the same kind waits longer.
    void recordRateLimit();
    void recordTransientFailure();
    void reset() { m_kind = Kind::none; }

    bool isActive() const { return remaining().count() > 0; }
    // In whole seconds.
    std::int64_t remainingSeconds() const;

private:
    enum class Kind { none, rateLimited, transient };

    void record(Kind kind, std::initializer_list<std::chrono::seconds> ladder);
    std::chrono::nanoseconds remaining() const;

    Clock& m_clock;
    RandomSource& m_random;
    Kind m_kind = Kind::none;
    std::size_t m_count = 0;
    std::chrono::nanoseconds m_end{};
};

} // namespace vossik
