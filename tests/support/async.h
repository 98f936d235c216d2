// Lets tests wait for tasks. #include "tests/support/async.h"
#pragma once

#include "base/async/task.h"

#include <functional>

namespace vossik {

// Runs the event loop until the condition holds. Throws a TimeoutError after `longestWait`.
void runUntil(const std::function<bool()>& condition);

// Runs the event loop until the task ends, then gives its value or throws its exception.
template <class T>
T await(Task<T> task) {
    runUntil([&task] { return task.isFinished(); });
    return std::move(task).result();
}

// Runs the event loop until nothing is ready and no worker is out but those that a test has declared stuck:
// see tests/support/patience.h.
void settle();

} // namespace vossik
