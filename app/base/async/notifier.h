// Tells observers of events, and of values when they change.
#pragma once

#include "base/async/run_queue.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <utility>
#include <vector>

namespace vossik {

// Dropping it ends the subscription, also from inside the observer's own call.
class Subscription {
public:
    Subscription() = default;
    Subscription(Subscription&&) noexcept = default;
    Subscription& operator=(Subscription&&) noexcept = default;

private:
    template <class T>
    friend class Stream;
    explicit Subscription(std::shared_ptr<const void> observer)
        : m_observer(std::move(observer)) {}

    std::shared_ptr<const void> m_observer;
};

// Events for any number of observers, each called inside emit() but with the local values of when it began to
// listen. Who gets a const Stream can only listen.
template <class T>
class Stream {
public:
    using Observer = std::function<void(const T&)>;

    Stream() = default;
    Stream(const Stream&) = delete;
    Stream& operator=(const Stream&) = delete;

    [[nodiscard]] Subscription listen(Observer observer) const {
        std::erase_if(m_observers, [](const auto& known) { return known.expired(); });
        auto shared = std::make_shared<const Known>(std::move(observer), currentLocalValues());
        m_observers.push_back(shared);
        return Subscription(std::move(shared));
    }

    void emit(const T& event) {
        const auto observers = m_observers; // an observer may add or remove others, or end this stream
        for (const auto& known : observers)
            if (const auto observer = known.lock()) {
                const LocalValuesScope scope(observer->values);
                callGuarded([&] { observer->function(event); });
            }
    }

private:
    struct Known {
        Observer function;
        LocalValues values;
    };
    mutable std::vector<std::weak_ptr<const Known>> m_observers;
};

// A value that tells its changes, and nothing when it is set to what it is. Services hand it out as a const
// one, which others can only observe.
template <class T>
class Notifier {
public:
    explicit Notifier(T value = {})
        : m_value(std::make_shared<T>(std::move(value))) {}

    const T& value() const { return *m_value; }

    void set(T value) {
        if (value == *m_value)
            return;
        *m_value = value;
        m_changes.emit(value);
    }

    [[nodiscard]] Subscription observe(std::function<void(const T&)> observer) const {
        // An observer before this one may have set another value, which everybody knows by now, or may have
        // ended the notifier.
        return m_changes.listen(
            [current = std::shared_ptr<const T>(m_value), observer = std::move(observer)](const T& told) {
                if (told == *current)
                    observer(told);
            });
    }

private:
    const std::shared_ptr<T> m_value;
    Stream<T> m_changes;
};

} // namespace vossik
