#include "tests/support/async.h"

#include "base/async/worker.h"
#include "base/error.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QEventLoop>
#include <QThread>
#include <QTimer>
#include <algorithm>
#include <gtest/gtest.h>

namespace vossik {

namespace {

// Only what hangs may reach it, however busy the machine is.
constexpr qint64 longestWait = 60'000;
constexpr qint64 longestWork = 5'000;

bool processEvents(QEventLoop::ProcessEventsFlags flags) {
    const bool hadEvents = QEventLoop().processEvents(flags);
    // Without a running event loop, Qt leaves these for later.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    return hadEvents;
}

} // namespace

void runUntil(const std::function<bool()>& condition) {
    const QDeadlineTimer deadline(longestWait);
    QTimer waking; // so that a loop without events looks at the time
    waking.start(50);
    while (!condition()) {
        if (deadline.hasExpired())
            throw TimeoutError(QStringLiteral("nothing came within a minute"));
        processEvents(QEventLoop::WaitForMoreEvents);
    }
}

void settle() {
    static int stuckWorkers = 0;
    const QDeadlineTimer deadline(longestWait);
    QDeadlineTimer patience(longestWork);
    for (int lastOut = 0;;) {
        const int out = workersOut();
        if (out < lastOut)
            patience.setRemainingTime(longestWork);
        lastOut = out;
        stuckWorkers = patience.hasExpired() ? out : std::min(stuckWorkers, out);

        const bool hadEvents = processEvents(QEventLoop::AllEvents);
        if (!hadEvents && out <= stuckWorkers)
            return;
        if (!hadEvents)
            QThread::usleep(100);
        if (deadline.hasExpired()) {
            ADD_FAILURE() << "The event loop does not come to rest";
            return;
        }
    }
}

} // namespace vossik
