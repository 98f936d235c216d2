// Calls into the core that others wait for: one that never returns must not hold the connection for ever.
#pragma once

#include "base/async/flow.h"
#include "base/error.h"

namespace vossik {

// What the call gives, or a TimeoutError. Nothing ends the call itself: it may still have its effect.
template <class T>
Task<T> answerWithin(std::chrono::seconds limit, Clock& clock, Task<T> call) {
    call.ignoreFailure(); // after the limit
    if (!co_await LimitedAwaiter(clock, call, limit))
        throw TimeoutError(QStringLiteral("The core did not answer within %1s").arg(limit.count()));
    co_return co_await std::move(call);
}

// For changes of a running connection.
constexpr std::chrono::seconds longestCoreChange(15);

} // namespace vossik
