/*
 * Drives the Qt event loop by hand, so a test on the main thread can wait for work that ends
 * through events. Both waits turn the loop through the same helper and measure real time against
 * `longestWait`. They share the count of stuck workers, which StuckWorkers objects raise and lower
 * and settle() subtracts from its wait.
 */
#include "tests/support/async.h"

#include "base/async/worker.h"
#include "base/error.h"
#include "tests/support/patience.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QEventLoop>
#include <QThread>
#include <QTimer>
#include <gtest/gtest.h>

namespace vossik {

namespace {

int stuckWorkers = 0;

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
            throw TimeoutError(QStringLiteral("nothing came for minutes"));
        processEvents(QEventLoop::WaitForMoreEvents);
    }
}

void settle() {
    const QDeadlineTimer deadline(longestWait);
    for (;;) {
        // Counted before the events run: a worker that comes back during them gets one more round,
        // which handles what it posted.
        const bool areWorkersBack = workersOut() <= stuckWorkers;
        const bool hadEvents = processEvents(QEventLoop::AllEvents);
        if (!hadEvents && areWorkersBack)
            return;
        if (!hadEvents)
            QThread::usleep(100);
        if (deadline.hasExpired()) {
            // Reports instead of throwing, since the listener in main.cpp also calls this between
            // tests.
            ADD_FAILURE() << "The event loop does not come to rest";
            return;
        }
    }
}

StuckWorkers::StuckWorkers(int count)
    : m_count(count) {
    stuckWorkers += count;
}

StuckWorkers::~StuckWorkers() {
    stuckWorkers -= m_count;
}

} // namespace vossik
