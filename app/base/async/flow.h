// How tasks wait for each other: with a time limit, in one flight, in a row, or under a lock.
#pragma once

#include "base/async/clock.h"
#include "base/async/task.h"

#include <concepts>
#include <deque>
#include <functional>
#include <memory>
#include <optional>

namespace vossik {

// Waits for the end of a task or of the time, whichever comes first. Gives whether the task has ended.
class LimitedAwaiter {
public:
    template <class T>
    LimitedAwaiter(Clock& clock, const Task<T>& task, std::chrono::milliseconds limit)
        : m_clock(clock)
        , m_end(task.end())
        , m_limit(limit) {}

    bool await_ready() const { return m_end.await_ready(); }
    void await_suspend(std::coroutine_handle<> coroutine) {
        m_end.await_suspend(coroutine);
        m_timer = m_clock.after(m_limit, [this] { m_end.schedule(); });
    }
    bool await_resume() const { return m_end.await_ready(); }

private:
    Clock& m_clock;
    EndAwaiter m_end;
    std::chrono::milliseconds m_limit;
    Timer m_timer;
};

// Waits for the task at most so long, then gives none. The task runs on, and its result can still be awaited.
// A failure of the task within the time is thrown.
template <class T>
Task<std::optional<T>> waitAtMost(Clock& clock, Task<T> task, std::chrono::milliseconds limit) {
    if (!co_await LimitedAwaiter(clock, task, limit))
        co_return std::nullopt;
    co_return co_await std::move(task);
}

// The same for a task without a value: true when it has ended in time.
Task<bool> waitAtMost(Clock& clock, Task<void> task, std::chrono::milliseconds limit);

// Lets a second caller share the run that is under way.
template <class T = void>
class SingleFlight {
public:
    Task<T> run(std::function<Task<T>()> start) {
        if (*m_slot)
            return **m_slot;
        const Completer<T> flight;
        *m_slot = flight.task();
        fly(m_slot, flight, std::move(start)).detach();
        return flight.task();
    }

    std::optional<Task<T>> running() const { return *m_slot; }
    // The next caller starts anew; the present run goes on for those who wait for it.
    void forget() { m_slot->reset(); }

private:
    using Slot = std::optional<Task<T>>;

    static Task<void> fly(std::shared_ptr<Slot> slot, Completer<T> flight, std::function<Task<T>()> start) {
        try {
            if constexpr (std::is_void_v<T>) {
                co_await start();
                flight.complete();
            } else {
                flight.complete(co_await start());
            }
        } catch (...) {
            flight.fail(std::current_exception());
        }
        // A task that is not finished belongs to a later run.
        if (*slot && (*slot)->isFinished())
            slot->reset();
    }

    std::shared_ptr<Slot> m_slot = std::make_shared<Slot>();
};

// Held by one at a time, first come first served. Who holds it must not acquire it again: that waits for
// ever.
class Lock {
    struct State;

public:
    // Releases the lock when it goes.
    class Guard {
    public:
        Guard(Guard&&) noexcept = default;
        Guard& operator=(Guard&& other) noexcept;
        ~Guard() { release(); }
        void release();

    private:
        friend class Lock;
        explicit Guard(std::shared_ptr<State> state)
            : m_state(std::move(state)) {}

        std::shared_ptr<State> m_state;
    };

    Task<Guard> acquire();
    bool isHeld() const { return m_state->isHeld; }

private:
    struct State {
        bool isHeld = false;
        std::deque<Completer<Guard>> waiting;
    };

    std::shared_ptr<State> m_state = std::make_shared<State>();
};

// Runs steps one after the other. A failed step does not stop the next.
class Serial {
public:
    // Takes a function that gives a task. It is called later, never inside this call.
    template <std::invocable Step>
    std::invoke_result_t<Step> add(Step step) {
        const Lock::Guard guard = co_await m_lock.acquire();
        // Neither inside this call nor before those who waited for the previous step.
        co_await afterOthers();
        co_return co_await step();
    }
    template <class T>
    Task<T> add(std::function<Task<T>()> step) {
        return add<std::function<Task<T>()>>(std::move(step));
    }

private:
    Lock m_lock;
};

} // namespace vossik
