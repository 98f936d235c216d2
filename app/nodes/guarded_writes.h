// Changes what is stored for an account, so that a change overtaken by another account leaves no trace.
#pragma once

#include "base/async/flow.h"
#include "nodes/fetch_scope.h"

namespace vossik {

class GuardedWrites {
public:
    // Writes what `change` makes of the stored value. When the write fails, or the scope is no longer current
    // after it, the former value is written back and the failure passed on. Changes run one after the other.
    template <class T>
    Task<> update(FetchScope scope, std::function<Task<T>()> read, std::function<T(const T&)> change,
                  std::function<Task<>(T)> write) {
        return m_steps.add([scope, read = std::move(read), change = std::move(change),
                            write = std::move(write)] { return step<T>(scope, read, change, write); });
    }

    // A change that holds whatever has happened since.
    Task<> add(std::function<Task<>()> step) { return m_steps.add(std::move(step)); }

private:
    template <class T>
    static Task<> step(FetchScope scope, std::function<Task<T>()> read, std::function<T(const T&)> change,
                       std::function<Task<>(T)> write) {
        scope.ensureCurrent();
        const T former = co_await read();
        scope.ensureCurrent();
        const T next = change(former);
        if (next == former)
            co_return;
        std::exception_ptr failure;
        try {
            co_await write(next);
            scope.ensureCurrent();
            co_return;
        } catch (const std::exception&) {
            failure = std::current_exception();
        }
        co_await write(former);
        std::rethrow_exception(failure);
    }

    Serial m_steps;
};

} // namespace vossik
