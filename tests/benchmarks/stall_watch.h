// The longest that the event loop's thread works before it comes round again, however busy the machine is.
#pragma once

#include <QTimer>

namespace vossik {

class StallWatch {
public:
    StallWatch() {
        QObject::connect(&m_timer, &QTimer::timeout, &m_timer, [this] {
            const double now = workedMs();
            m_longest = std::max(m_longest, now - m_last);
            m_last = now;
        });
        m_timer.start(1);
    }
    double longestMs() const { return m_longest; }

private:
    static double workedMs() {
        timespec time{};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
        return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
    }

    QTimer m_timer;
    double m_last = workedMs();
    double m_longest = 0;
};

} // namespace vossik
