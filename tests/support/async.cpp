#include "tests/support/async.h"

#include "base/async/worker.h"
#include "base/error.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QEventLoop>
#include <QTimer>
#include <algorithm>

namespace vossik {

void runUntil(const std::function<bool()>& condition) {
    const QDeadlineTimer deadline(10'000);
    QTimer waking; // so that a loop without events looks at the time
    waking.start(50);
    while (!condition()) {
        if (deadline.hasExpired())
            throw TimeoutError(QStringLiteral("nothing came within 10 s"));
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
    }
}

void settle() {
    static int stuckWorkers = 0;
    QDeadlineTimer patience(1'000);
    int lastOut = workersOut();
    QEventLoop loop;
    for (;;) {
        const int out = workersOut();
        stuckWorkers = std::min(stuckWorkers, out);
        if (out < lastOut)
            patience.setRemainingTime(1'000);
        lastOut = out;
        if (patience.hasExpired())
            stuckWorkers = out;
        const bool didSomething = loop.processEvents();
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        if (!didSomething && out <= stuckWorkers)
            return;
    }
}

} // namespace vossik
