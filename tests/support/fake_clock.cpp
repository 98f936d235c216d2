/*
 * Moves fake time from one due call to the next, letting the event loop rest in between, so that
 * calls scheduled by earlier ones still run within the same advance. What is due at once needs no
 * advance: a zero timer runs it.
 */
#include "tests/support/fake_clock.h"

#include "tests/support/async.h"

namespace vossik {

using namespace std::chrono;

FakeClock::FakeClock()
    : m_now(sys_days(2026y / January / 1) + 12h)
    , m_steady(1h) {
    m_dueNow.setSingleShot(true);
    QObject::connect(&m_dueNow, &QTimer::timeout, &m_dueNow, [this] { callNext(); });
}

void FakeClock::advance(milliseconds time) {
    const auto end = m_steady + time;
    settle();
    for (auto due = nextDue(); due && *due <= end; due = nextDue()) {
        // A due time already past must not turn the clock back.
        moveTo(std::max(*due, m_steady));
        callNext();
        settle();
    }
    moveTo(end);
}

void FakeClock::nextDueChanged() {
    const auto due = nextDue();
    if (due && *due <= m_steady)
        m_dueNow.start(0);
    else
        m_dueNow.stop();
}

void FakeClock::moveTo(nanoseconds steady) {
    m_now += duration_cast<system_clock::duration>(steady - m_steady);
    m_steady = steady;
}

} // namespace vossik
