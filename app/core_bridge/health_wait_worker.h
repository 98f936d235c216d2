// Waits on a worker for faults that the core notices in its own TUN.
#pragma once

#include "base/async/task.h"

#include <QString>
#include <functional>
#include <stop_token>

namespace vossik {

// Calls `fault` on the event loop for each fault, until a stop is requested; the task then ends within 5 s.
// The task fails when the core cannot tell faults. After the request `fault` is not called again.
Task<> runHealthWaitWorker(QString libraryPath, std::stop_token stop, std::function<void()> fault);

} // namespace vossik
