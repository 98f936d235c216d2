// Changes of the running core. One that is given up may still have its effect, and must not have it on the
// next connection.
#pragma once

#include "tunnel/core_answer.h"

#include <functional>
#include <stop_token>
#include <vector>

namespace vossik {

class CoreChanges {
public:
    explicit CoreChanges(Clock& clock)
        : m_clock(clock) {}

    // What the call gives, or a TimeoutError. The call learns when it is given up.
    Task<int> apply(std::function<Task<int>(std::stop_token stop)> change) {
        std::erase_if(m_calls, [](const Task<int>& earlier) { return earlier.isFinished(); });
        std::stop_source givenUp;
        const Task<int> call = change(givenUp.get_token());
        m_calls.push_back(call);
        try {
            co_return co_await answerWithin(longestCoreChange, m_clock, call);
        } catch (const TimeoutError&) {
            givenUp.request_stop();
            throw;
        }
    }

    // Waits for those that were given up, as long as for a new one.
    Task<> settle() {
        const Task<> all = endOf(std::exchange(m_calls, {}));
        co_await LimitedAwaiter(m_clock, all, longestCoreChange);
    }

private:
    static Task<> endOf(std::vector<Task<int>> calls) {
        for (const Task<int>& call : calls)
            co_await call.end();
    }

    Clock& m_clock;
    std::vector<Task<int>> m_calls;
};

} // namespace vossik
