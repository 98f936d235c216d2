// A clock that stands still until a test moves it. #include "tests/support/fake_clock.h"
#pragma once

#include "base/async/clock.h"

namespace vossik {

class FakeClock final : public Clock {
public:
    FakeClock();

    std::chrono::system_clock::time_point now() const override { return m_now; }
    std::chrono::nanoseconds steady() const override { return m_steady; }

    // Runs all that falls due in this time, in its order, and whatever follows from it in between.
    void advance(std::chrono::milliseconds time);
    // Sets the wall clock alone, as a user may.
    void setNow(std::chrono::system_clock::time_point now) { m_now = now; }

private:
    void nextDueChanged() override;
    void moveTo(std::chrono::nanoseconds steady);

    std::chrono::system_clock::time_point m_now;
    std::chrono::nanoseconds m_steady;
    QTimer m_dueNow;
};

} // namespace vossik
