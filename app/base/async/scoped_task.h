// The coroutines of screens: they end with their screen, so that the code after each co_await is written as
// if the screen lived for ever.
//
//   class PlanPage : public QWidget {
//       TaskScope& taskScope() { return m_scope; }
//       ScopedTask load() { m_list->show(co_await m_shop.plans()); }
//       ...
//       TaskScope m_scope;  // last member of the most derived class, or closed first thing in its destructor
//   };
//
// What must finish although the screen closes (a save, an order) is a plain Task of a service.
// Open dialogs with open() and await their end: exec() may come back to a screen that is gone.
#pragma once

#include "base/async/task.h"

#include <coroutine>
#include <memory>
#include <utility>

namespace vossik {

// Ends the coroutines of a screen when it is closed or destroyed.
class TaskScope {
public:
    TaskScope() = default;
    ~TaskScope() { close(); }

    void close();

private:
    friend class ScopedFrame;
    Link m_frames;
    bool m_isClosed = false;
};

// A coroutine of a screen, as its scope sees it.
class ScopedFrame : public Link {
public:
    explicit ScopedFrame(TaskScope& scope);

    bool isClosed() const { return !isLinked(); }
    void setWaiting(std::coroutine_handle<> coroutine) { m_waiting = coroutine; }

private:
    friend class TaskScope;
    std::coroutine_handle<> m_waiting; // none while it runs
};

// A coroutine that was running when its screen closed ends at its next co_await.
template <class Awaiter>
struct ScopedAwaiter {
    ScopedFrame& frame;
    Awaiter awaiter;

    bool await_ready() { return !frame.isClosed() && awaiter.await_ready(); }
    void await_suspend(std::coroutine_handle<> coroutine) {
        if (frame.isClosed()) {
            coroutine.destroy();
            return;
        }
        frame.setWaiting(coroutine);
        awaiter.await_suspend(coroutine);
    }
    decltype(auto) await_resume() {
        frame.setWaiting({});
        return awaiter.await_resume();
    }
};

// The scope is that of the screen whose member the coroutine is, or of the first argument that has one.
template <class First, class... Others>
TaskScope& taskScopeOf(First& first, Others&... others) {
    if constexpr (requires { first.taskScope(); })
        return first.taskScope();
    else if constexpr (requires { first->taskScope(); })
        return first->taskScope();
    else
        return taskScopeOf(others...);
}

template <class T>
class ScopedPromise : public TaskPromise<T>, public ScopedFrame {
public:
    template <class... Arguments>
    explicit ScopedPromise(Arguments&... arguments)
        : ScopedFrame(taskScopeOf(arguments...)) {}

    template <class A>
    auto await_transform(A&& awaitable) {
        if constexpr (requires { std::forward<A>(awaitable).operator co_await(); })
            return ScopedAwaiter<decltype(std::forward<A>(awaitable).operator co_await())>{
                *this, std::forward<A>(awaitable).operator co_await()};
        else
            return ScopedAwaiter<A&&>{*this, std::forward<A>(awaitable)};
    }
};

// Can be awaited like any task; who awaits it gets Ended when the screen closes first.
class ScopedTask : public Task<void> {
public:
    class promise_type : public ScopedPromise<void> {
    public:
        using ScopedPromise::ScopedPromise;
        ScopedTask get_return_object() { return ScopedTask(m_outcome); }
    };

private:
    using Task::Task;
};

// The same with a value.
template <class T>
class ScopedTaskOf : public Task<T> {
public:
    class promise_type : public ScopedPromise<T> {
    public:
        using ScopedPromise<T>::ScopedPromise;
        ScopedTaskOf get_return_object() { return ScopedTaskOf(this->m_outcome); }
    };

private:
    using Task<T>::Task;
};

} // namespace vossik
