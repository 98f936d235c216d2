#include "nodes/subscription_backoff.h"

namespace vossik {

using namespace std::chrono_literals;

void SubscriptionBackoff::recordRateLimit() {
    record(Kind::rateLimited, {300s, 900s, 1800s, 3600s});
}

void SubscriptionBackoff::recordTransientFailure() {
    record(Kind::transient, {30s, 60s, 120s, 300s, 600s});
}

// Anywhere within the step, so that clients do not come back all at once.
void SubscriptionBackoff::record(Kind kind, std::initializer_list<std::chrono::seconds> ladder) {
    if (m_kind != kind)
        m_count = 0;
    m_kind = kind;
    const std::chrono::microseconds longest = *(ladder.begin() + std::min(m_count++, ladder.size() - 1));
    m_end = m_clock.steady() + std::chrono::microseconds(m_random.below(longest.count() + 1));
}

std::chrono::nanoseconds SubscriptionBackoff::remaining() const {
    return m_kind == Kind::none ? 0ns : std::max(m_end - m_clock.steady(), 0ns);
}

std::int64_t SubscriptionBackoff::remainingSeconds() const {
    return std::chrono::floor<std::chrono::seconds>(remaining()).count();
}

} // namespace vossik
