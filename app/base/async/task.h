// Asynchronous operations as coroutines on the event loop.
//
//   Task<Json> Service::load(QString path) {
//       const QByteArray bytes = co_await onWorker([path] { return readFile(path); });
//       co_return Json::parse(bytes);
//   }
//
// Parameters go by value. A lambda that is a coroutine captures nothing, it takes parameters instead.
// No co_await inside a catch block. A service outlives its tasks. Screens return ScopedTask (scoped_task.h).
#pragma once

#include "base/async/run_queue.h"

#include <concepts>
#include <coroutine>
#include <optional>
#include <type_traits>
#include <utility>
#include <variant>

namespace vossik {

// Thrown at who awaits something that ended without a result, such as the work of a screen that was closed.
// No std::exception, so that no handler takes it for a failure; it ends the awaiting task silently.
struct Ended {};

// How a task ended, shared by all that hold it or wait for it.
class OutcomeBase {
public:
    OutcomeBase() = default;
    OutcomeBase(const OutcomeBase&) = delete;
    OutcomeBase& operator=(const OutcomeBase&) = delete;

    bool isFinished() const { return m_isFinished; }
    void setFailure(std::exception_ptr failure) { m_failure = std::move(failure); }
    void addWaiting(Continuation& continuation) { continuation.moveBefore(m_waiting); }
    // What was not set by now is Ended for those who wait.
    void finish();

protected:
    ~OutcomeBase();
    void throwFailure();

private:
    std::exception_ptr m_failure;
    bool m_isFinished = false;
    bool m_wasLookedAt = false;
    Link m_waiting;

    template <class T>
    friend class Task;
};

template <class T>
class Outcome final : public OutcomeBase {
public:
    using Value = std::conditional_t<std::is_void_v<T>, std::monostate, T>;

    template <class... V>
    void setValue(V&&... value) {
        m_value.emplace(std::forward<V>(value)...);
    }

    // A copy for each, except that the last holder gets the value itself.
    T take(bool isLastHolder) {
        throwFailure();
        if (!m_value)
            throw Ended();
        if constexpr (!std::is_void_v<T>) {
            if constexpr (std::copy_constructible<T>) {
                if (!isLastHolder)
                    return *m_value;
            }
            return *std::exchange(m_value, std::nullopt);
        }
    }

    std::exception_ptr failure() {
        try {
            throwFailure();
        } catch (const std::exception&) {
            return std::current_exception();
        }
        if (!m_value)
            throw Ended();
        return nullptr;
    }

private:
    std::optional<Value> m_value;
};

// Waits for the end of a task, not looking at how it ended.
class EndAwaiter : public Continuation {
public:
    explicit EndAwaiter(std::shared_ptr<OutcomeBase> outcome)
        : m_outcome(std::move(outcome)) {}

    bool await_ready() const { return m_outcome->isFinished(); }
    void await_suspend(std::coroutine_handle<> coroutine) {
        m_coroutine = coroutine;
        m_outcome->addWaiting(*this);
    }
    void await_resume() const {}

protected:
    std::shared_ptr<OutcomeBase> m_outcome;

private:
    void goOn() override { m_coroutine.resume(); }

    std::coroutine_handle<> m_coroutine;
};

template <class T>
class TaskAwaiter : public EndAwaiter {
public:
    using EndAwaiter::EndAwaiter;

    T await_resume() { return static_cast<Outcome<T>&>(*m_outcome).take(m_outcome.use_count() == 1); }
};

template <class T>
class FailureAwaiter : public EndAwaiter {
public:
    using EndAwaiter::EndAwaiter;

    std::exception_ptr await_resume() { return static_cast<Outcome<T>&>(*m_outcome).failure(); }
};

// A running or finished operation. It starts at once and runs on when it is dropped. Any number may
// await it, also after its end: each gets a copy of the value, or the exception. A value that cannot be
// copied goes to the one who awaits `std::move(task)`.
template <class T = void>
class [[nodiscard]] Task {
public:
    class promise_type;

    explicit Task(std::shared_ptr<Outcome<T>> outcome)
        : m_outcome(std::move(outcome)) {}

    bool isFinished() const { return m_outcome->isFinished(); }

    TaskAwaiter<T> operator co_await() const&
        requires(std::is_void_v<T> || std::copy_constructible<T>)
    {
        return TaskAwaiter<T>(m_outcome);
    }
    TaskAwaiter<T> operator co_await() && { return TaskAwaiter<T>(std::move(m_outcome)); }

    // `co_await task.end()` waits without taking the value or throwing the failure.
    EndAwaiter end() const { return EndAwaiter(m_outcome); }

    // `co_await task.failure()` gives the failure, or null when there is none: the value can then be awaited.
    FailureAwaiter<T> failure() const { return FailureAwaiter<T>(m_outcome); }

    // The value of a finished task, or its exception thrown.
    T result() && { return m_outcome->take(m_outcome.use_count() == 1); }

    // For a task that nobody waits for: it runs on, and a failure reaches the handler of unobserved ones.
    void detach() const {}

    // A failure from here on is nobody's business: the handler of unobserved failures does not get it.
    void ignoreFailure() const { m_outcome->m_wasLookedAt = true; }

private:
    std::shared_ptr<Outcome<T>> m_outcome;
};

// The part of a coroutine that tells its outcome. The frame is gone before anybody who waited goes on.
template <class T>
class TaskPromiseBase {
public:
    // Declared, because compilers otherwise may build the promise from the coroutine's arguments.
    TaskPromiseBase() {}
    ~TaskPromiseBase() { m_outcome->finish(); }
    TaskPromiseBase(const TaskPromiseBase&) = delete;
    TaskPromiseBase& operator=(const TaskPromiseBase&) = delete;

    std::suspend_never initial_suspend() const noexcept { return {}; }
    std::suspend_never final_suspend() const noexcept { return {}; }
    void unhandled_exception() { m_outcome->setFailure(std::current_exception()); }

protected:
    const std::shared_ptr<Outcome<T>> m_outcome = std::make_shared<Outcome<T>>();
};

template <class T>
class TaskPromise : public TaskPromiseBase<T> {
public:
    template <std::convertible_to<T> V = T>
    void return_value(V&& value) {
        this->m_outcome->setValue(std::forward<V>(value));
    }
};

template <>
class TaskPromise<void> : public TaskPromiseBase<void> {
public:
    void return_void() { m_outcome->setValue(); }
};

template <class T>
class Task<T>::promise_type : public TaskPromise<T> {
public:
    promise_type() {}
    Task get_return_object() { return Task(this->m_outcome); }
};

// A task that is completed by hand. Who awaits it gets Ended when the last copy goes before that.
template <class T = void>
class Completer {
public:
    Task<T> task() const { return Task<T>(m_source->outcome); }
    bool isCompleted() const { return m_source->outcome->isFinished(); }

    // The first completion counts, later ones are ignored.
    template <std::convertible_to<T> V = T>
    void complete(V&& value) const
        requires(!std::is_void_v<T>)
    {
        if (isCompleted())
            return;
        m_source->outcome->setValue(std::forward<V>(value));
        m_source->outcome->finish();
    }
    void complete() const
        requires std::is_void_v<T>
    {
        if (isCompleted())
            return;
        m_source->outcome->setValue();
        m_source->outcome->finish();
    }
    void fail(std::exception_ptr failure) const {
        if (isCompleted())
            return;
        m_source->outcome->setFailure(std::move(failure));
        m_source->outcome->finish();
    }

private:
    struct Source {
        ~Source() { outcome->finish(); }
        const std::shared_ptr<Outcome<T>> outcome = std::make_shared<Outcome<T>>();
    };
    std::shared_ptr<Source> m_source = std::make_shared<Source>();
};

// Goes on after all that is ready by now: for the order of tasks among themselves.
Task<void> afterOthers();

// Goes on in the next turn of Qt's event loop, when layouts and other events that wait by now are done.
// For screens; on Windows such a turn may take some milliseconds.
Task<void> nextTurn();

} // namespace vossik
