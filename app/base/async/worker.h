// Blocking work on threads of its own, with the result back on the event loop.
#pragma once

#include "base/async/task.h"

#include <memory>
#include <type_traits>
#include <utility>

namespace vossik {

class WorkerJob {
public:
    virtual ~WorkerJob() = default;
    virtual void work() = 0;    // on the worker
    virtual void deliver() = 0; // on the event loop
};

void startOnWorker(std::unique_ptr<WorkerJob> job);

// Calls the function on a worker. It captures by value and touches nothing that the event loop uses.
// So many run side by side, the rest waits for its turn. A call that never returns costs its thread, but
// stops neither other workers nor the exit.
template <class F>
Task<std::invoke_result_t<F>> onWorker(F function) {
    using T = std::invoke_result_t<F>;
    struct Job final : WorkerJob {
        Job(F function, std::shared_ptr<Outcome<T>> outcome)
            : m_function(std::move(function))
            , m_outcome(std::move(outcome)) {}

        void work() override {
            try {
                if constexpr (std::is_void_v<T>) {
                    m_function();
                    m_outcome->setValue();
                } else {
                    m_outcome->setValue(m_function());
                }
            } catch (...) {
                m_outcome->setFailure(std::current_exception());
            }
        }
        void deliver() override { m_outcome->finish(); }

        F m_function;
        std::shared_ptr<Outcome<T>> m_outcome;
    };
    const auto outcome = std::make_shared<Outcome<T>>();
    startOnWorker(std::make_unique<Job>(std::move(function), outcome));
    return Task<T>(outcome);
}

// Frees a large value where it holds up nobody.
template <class T>
void releaseOnWorker(T value) {
    onWorker([value = std::move(value)]() mutable { const T released = std::move(value); }).detach();
}

int workersOut();

// The last step of an orderly shutdown: results that come later are dropped. True when a worker is still out;
// then end the process with std::_Exit, since an ordinary exit frees what that worker uses.
[[nodiscard]] bool closeWorkers();

} // namespace vossik
