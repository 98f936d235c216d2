// Runs an operation again when it was asked for while it ran: any number of requests cost one more run.
#pragma once

#include "base/async/task.h"

#include <functional>

namespace vossik {

class CoalescingRunner {
public:
    explicit CoalescingRunner(std::function<Task<>()> operation)
        : m_operation(std::move(operation)) {}

    // Ends when a run that began after this call has ended, with its failure if it failed.
    Task<> request() {
        m_isDue = true;
        return m_running ? *m_running : start();
    }

private:
    Task<> start() {
        const Completer<> done;
        m_running = done.task();
        run(done).detach();
        return done.task();
    }

    Task<> run(Completer<> done) {
        std::exception_ptr failure;
        while (!failure && std::exchange(m_isDue, false))
            failure = co_await m_operation().failure();
        m_running.reset();
        if (m_isDue)
            start().detach();
        if (failure)
            done.fail(failure);
        else
            done.complete();
    }

    const std::function<Task<>()> m_operation;
    std::optional<Task<>> m_running;
    bool m_isDue = false;
};

} // namespace vossik
