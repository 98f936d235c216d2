// A value that belongs to an operation and to everything it starts: its child tasks, continuations and
// timers.
#pragma once

#include "base/async/run_queue.h"

#include <optional>
#include <utility>

namespace vossik {

// One object for each kind of value, owned like any other service. Operations side by side see only their
// own.
template <class T>
class TaskLocal {
public:
    std::optional<T> get() const {
        for (const LocalValue* local = currentLocalValues().get(); local; local = local->outer.get())
            if (local->key == m_key)
                return *static_cast<const T*>(local->value.get());
        return std::nullopt;
    }

    // Calls the function now. All that it starts sees the value, also after this call has returned.
    template <class F>
    decltype(auto) with(T value, F&& function) const {
        const LocalValuesScope scope(std::make_shared<LocalValue>(
            LocalValue{m_key, std::make_shared<T>(std::move(value)), currentLocalValues()}));
        return std::forward<F>(function)();
    }

private:
    // Kept by the values too, so that no later object can have the same key.
    std::shared_ptr<const void> m_key = std::make_shared<char>();
};

} // namespace vossik
