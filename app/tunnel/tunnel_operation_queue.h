// Runs connects, reconnects and the recovery at start one after the other, so that they never overlap.
#pragma once

#include "base/async/flow.h"

namespace vossik {

class TunnelOperationQueue {
public:
    // Takes a function that gives a task. It is called later, never inside this call; its failure reaches the
    // caller alone.
    template <std::invocable Operation>
    std::invoke_result_t<Operation> enqueue(bool isTransactional, Operation operation) {
        return m_steps.add(
            [operation = std::move(operation), mark = isTransactional ? m_mark : nullptr]() mutable {
                return run(std::move(operation), std::move(mark));
            });
    }

    // A reconnect is transactional when the switch was accepted, and always behind a transactional operation.
    // The function is told which it is.
    template <std::invocable<bool> Reconnect>
    std::invoke_result_t<Reconnect, bool> queueReconnect(bool isSwitchAccepted, Reconnect reconnect) {
        const bool isTransactional = isSwitchAccepted || transactionalCount() > 0;
        return enqueue(isTransactional, [reconnect = std::move(reconnect), isTransactional]() mutable {
            return reconnect(isTransactional);
        });
    }

    // Transactional operations that wait or run.
    long transactionalCount() const { return m_mark.use_count() - 1; }

private:
    template <class Operation>
    static std::invoke_result_t<Operation> run(Operation operation, std::shared_ptr<const void> mark) {
        // Given back before the next operation starts.
        const std::shared_ptr<const void> held = std::move(mark);
        co_return co_await operation();
    }

    Serial m_steps;
    std::shared_ptr<const void> m_mark = std::make_shared<char>();
};

} // namespace vossik
