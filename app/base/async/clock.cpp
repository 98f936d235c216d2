#include "base/async/clock.h"

#include <algorithm>

namespace vossik {

using namespace std::chrono;

Timer Clock::after(milliseconds time, std::function<void()> function) {
    Timer timer(std::make_shared<Timer::Alarm>(Timer::Alarm{std::move(function)}));
    add(steady() + time, {timer.m_alarm, {}});
    return timer;
}

Timer Clock::every(milliseconds interval, std::function<void()> function) {
    interval = std::max(interval, 1ms);
    Timer timer(std::make_shared<Timer::Alarm>(Timer::Alarm{std::move(function), interval}));
    add(steady() + interval, {timer.m_alarm, {}});
    return timer;
}

Task<void> Clock::sleep(milliseconds time) {
    const Completer<void> waking;
    const auto alarm = std::make_shared<Timer::Alarm>(Timer::Alarm{[waking] { waking.complete(); }});
    add(steady() + time, {alarm, alarm});
    return waking.task();
}

std::optional<nanoseconds> Clock::nextDue() {
    while (!m_entries.empty() && m_entries.begin()->second.alarm.expired())
        m_entries.erase(m_entries.begin());
    if (m_entries.empty())
        return std::nullopt;
    return m_entries.begin()->first;
}

void Clock::callNext() {
    const auto due = nextDue();
    if (!due || *due > steady()) {
        nextDueChanged();
        return;
    }
    const auto alarm = m_entries.begin()->second.alarm.lock();
    m_entries.erase(m_entries.begin());
    // The call may run an event loop of its own, in which the other timers must go on.
    nextDueChanged();

    const LocalValuesScope scope(alarm->values);
    if (alarm->interval == 0ns) {
        callGuarded(std::exchange(alarm->function, nullptr));
        return;
    }
    callGuarded(alarm->function);
    const bool isHeldByTimer = alarm.use_count() > 1;
    if (isHeldByTimer) {
        const auto next = *due + alarm->interval;
        add(next > steady() ? next : steady() + alarm->interval, {alarm, {}});
    }
}

void Clock::add(nanoseconds due, Entry entry) {
    const auto added = m_entries.emplace(due, std::move(entry));
    if (added == m_entries.begin())
        nextDueChanged();
}

SystemClock::SystemClock() {
    m_timer.setSingleShot(true);
    m_timer.setTimerType(Qt::PreciseTimer); // others fire early
    QObject::connect(&m_timer, &QTimer::timeout, &m_timer, [this] { callNext(); });
}

std::int64_t unixSeconds(std::chrono::system_clock::time_point time) {
    return std::chrono::floor<std::chrono::seconds>(time.time_since_epoch()).count();
}

QDateTime utcDateTime(system_clock::time_point time) {
    return QDateTime::fromMSecsSinceEpoch(floor<milliseconds>(time.time_since_epoch()).count(), Qt::UTC);
}

system_clock::time_point SystemClock::now() const {
    return floor<microseconds>(system_clock::now());
}

nanoseconds SystemClock::steady() const {
    return steady_clock::now().time_since_epoch();
}

void SystemClock::nextDueChanged() {
    const auto due = nextDue();
    if (!due)
        m_timer.stop();
    else
        m_timer.start(std::clamp<milliseconds>(ceil<milliseconds>(*due - steady()), 0ms, 24h));
}

} // namespace vossik
