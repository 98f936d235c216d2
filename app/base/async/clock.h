// Wall clock, steady clock and timers behind one interface, so that tests run long rules in virtual time.
#pragma once

#include "base/async/task.h"

#include <QDateTime>
#include <QTimer>
#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>

namespace vossik {

// A call that is to come. Dropping or cancelling it takes it back, also from inside the call.
class Timer {
public:
    Timer() = default;
    Timer(Timer&&) noexcept = default;
    Timer& operator=(Timer&&) noexcept = default;

    void cancel() { m_alarm.reset(); }
    bool isActive() const { return m_alarm && m_alarm->function; }

private:
    friend class Clock;
    struct Alarm {
        std::function<void()> function;
        std::chrono::nanoseconds interval{}; // 0 for a single call
        LocalValues values = currentLocalValues();
    };
    explicit Timer(std::shared_ptr<Alarm> alarm)
        : m_alarm(std::move(alarm)) {}

    std::shared_ptr<Alarm> m_alarm;
};

class Clock {
public:
    Clock() = default;
    virtual ~Clock() = default;
    Clock(const Clock&) = delete;
    Clock& operator=(const Clock&) = delete;

    virtual std::chrono::system_clock::time_point now() const = 0; // UTC, in microseconds
    virtual std::chrono::nanoseconds steady() const = 0;

    [[nodiscard]] Timer after(std::chrono::milliseconds time, std::function<void()> function);
    // Calls that were missed, because the machine slept or the event loop was busy, are not made up for.
    [[nodiscard]] Timer every(std::chrono::milliseconds interval, std::function<void()> function);
    Task<void> sleep(std::chrono::milliseconds time);

protected:
    // When the next call is due, on the steady clock.
    std::optional<std::chrono::nanoseconds> nextDue();
    // Makes the next call if it is due.
    void callNext();
    virtual void nextDueChanged() = 0;

private:
    struct Entry {
        std::weak_ptr<Timer::Alarm> alarm;
        std::shared_ptr<Timer::Alarm> keptAlarm; // of those that no Timer holds
    };
    void add(std::chrono::nanoseconds due, Entry entry);

    std::multimap<std::chrono::nanoseconds, Entry> m_entries;
};

// The same moment for texts and screens, in UTC and whole milliseconds.
QDateTime utcDateTime(std::chrono::system_clock::time_point time);
// The same in whole seconds since 1970, as the service counts.
std::int64_t unixSeconds(std::chrono::system_clock::time_point time);

class SystemClock final : public Clock {
public:
    SystemClock();

    std::chrono::system_clock::time_point now() const override;
    std::chrono::nanoseconds steady() const override;

private:
    void nextDueChanged() override;

    QTimer m_timer;
};

} // namespace vossik
