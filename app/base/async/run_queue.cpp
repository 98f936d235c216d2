/*
 * Continuations wait in linked rings, and one Qt object on the event loop's thread lets them go on
 * in order. What that thread schedules joins the ready ring directly, while other threads fill an
 * inbox under a mutex, which an event empties into the ready ring. Each continuation goes on with
 * the local values it took when it was made, kept meanwhile in thread-local variables. What a
 * posted function throws comes back as another posted call, which reports it.
 */
#include "base/async/run_queue.h"

#include "base/async/task.h"
#include "base/async/task_life.h"
#include "base/error.h"

#include <QCoreApplication>
#include <QDebug>
#include <QEvent>
#include <QThread>
#include <chrono>
#include <mutex>
#include <thread>

namespace vossik {

namespace {

// The values, and how many event loops ran within each other when they were set.
thread_local LocalValues t_localValues;
thread_local int t_loopLevel = 0;

// The outermost value, without a key, of all that the event loop starts while a TaskLife lasts.
thread_local LocalValues t_life;
// Not thread-local, unlike t_life, so every TaskLife has to begin and end on the event loop's
// thread.
int livesUnderWay = 0;

// A value without a key at the end of the chain names the life in which the continuation was made.
// With a chain of x, then life A, it is outlived once t_life is empty or holds life B. Without
// values, or with a key on the outermost one, it belongs to no life and still runs.
bool isOutlived(const LocalValues& values) {
    const LocalValue* outermost = values.get();
    while (outermost && outermost->outer)
        outermost = outermost->outer.get();
    return outermost && !outermost->key && outermost != t_life.get();
}

class PostedCall final : public Continuation {
public:
    explicit PostedCall(std::function<void()> function)
        : m_function(std::move(function)) {}

private:
    void goOn() override {
        // Moved to the stack, because the next line frees the member that held it.
        const std::function<void()> function = std::move(m_function);
        delete this;
        callGuarded(function);
    }

    std::function<void()> m_function;
};

} // namespace

class RunQueue final : public QObject {
public:
    // Never destroyed, because workers and static objects may outlive the application object.
    static RunQueue& instance() {
        static RunQueue& queue = *new RunQueue;
        return queue;
    }

    void add(Continuation& continuation) {
        Q_ASSERT(isOwnThread());
        continuation.moveBefore(m_ready);
        wake();
    }

    void addFromOtherThread(Continuation& continuation) {
        const std::lock_guard lock(m_inboxMutex);
        // One event is enough for a filled inbox, since takeInbox() empties it whole: three calls
        // added before it arrives cost one event.
        const bool isFirst = !m_inbox.isLinked();
        continuation.moveBefore(m_inbox);
        if (isFirst && m_inboxOpen)
            QCoreApplication::postEvent(this, new QEvent(inboxFilled));
    }

    bool isOwnThread() const { return std::this_thread::get_id() == m_thread; }

    void closeInbox() {
        const std::lock_guard lock(m_inboxMutex);
        m_inboxOpen = false;
    }

    std::function<void(std::exception_ptr)> failureHandler;

private:
    static constexpr auto nextRun = QEvent::User, inboxFilled = QEvent::Type(QEvent::User + 1);

    RunQueue() {
        Q_ASSERT(!qApp || QThread::currentThread() == qApp->thread());
        // Qt calls this when the application object goes, and from then on no other thread posts
        // events here.
        qAddPostRoutine(closeRunQueueToOtherThreads);
    }

    void wake() {
        if (!m_isWoken)
            QCoreApplication::postEvent(this, new QEvent(nextRun));
        // Keeps at most one nextRun event under way, however many continuations are added before
        // it arrives.
        m_isWoken = true;
    }

    bool event(QEvent* event) override {
        if (event->type() == nextRun)
            m_isWoken = false;
        else if (event->type() != inboxFilled)
            return QObject::event(event);
        takeInbox();
        // Two runs would each call for another, and so share no turn with Qt but take ever more of it.
        if (!m_isWoken)
            runReady();
        return true;
    }

    void takeInbox() {
        const std::lock_guard lock(m_inboxMutex);
        // Once closed, the inbox keeps what it holds, and nothing more reaches the ready ring from
        // it.
        while (m_inboxOpen && m_inbox.isLinked())
            m_inbox.next().moveBefore(m_ready);
    }

    void runReady() {
        using Steady = std::chrono::steady_clock;
        // Longer than this, and input and painting would wait noticeably.
        const auto pause = Steady::now() + std::chrono::milliseconds(5);
        while (m_ready.isLinked()) {
            auto& continuation = static_cast<Continuation&>(m_ready.next());
            if (isOutlived(continuation.m_values)) {
                // It must leave the ready ring, or the loop would meet it again at once. It is not
                // destroyed, since that would run destructors of what it holds.
                continuation.moveBefore(m_outlived);
                continue;
            }
            // Out of the ring before it goes on: it may delete itself, and an inner event loop
            // must not run it a second time.
            continuation.unlink();
            // What goes on may run an event loop of its own, in which the others must go on too.
            if (m_ready.isLinked())
                wake();
            // Taken out of the continuation, which may no longer exist when goOn() returns.
            const LocalValuesScope scope(std::move(continuation.m_values));
            continuation.goOn();
            // Checked after the call, so each run makes progress. With three calls of 3 ms, the
            // second ends at 6 ms and the third waits for the next event.
            if (m_ready.isLinked() && Steady::now() >= pause) {
                wake();
                return;
            }
        }
    }

    const std::thread::id m_thread = std::this_thread::get_id();
    Link m_ready;
    Link m_outlived; // they stay for ever
    bool m_isWoken = false;
    // Guards m_inbox and m_inboxOpen; the other members belong to the event loop's thread.
    std::mutex m_inboxMutex;
    Link m_inbox;
    bool m_inboxOpen = true;
};

const LocalValues& currentLocalValues() {
    // Values set at loop level 1 are hidden while an inner loop runs at level 2, where only the
    // life is seen.
    const bool isOurs = t_localValues && QThread::currentThread()->loopLevel() == t_loopLevel;
    return isOurs ? t_localValues : t_life;
}

TaskLife::TaskLife() {
    // Only the first of several makes a value. Continuations that still hold an older one keep its
    // address taken, so two lives cannot be confused.
    if (livesUnderWay++ == 0)
        t_life = std::make_shared<LocalValue>();
}

TaskLife::~TaskLife() {
    if (--livesUnderWay == 0)
        t_life.reset();
}

LocalValuesScope::LocalValuesScope(LocalValues values)
    : m_previous(std::exchange(t_localValues, std::move(values)))
    , m_previousLevel(t_loopLevel) {
    if (t_localValues)
        t_loopLevel = QThread::currentThread()->loopLevel();
}

// Scopes must end in the reverse order of their beginning, on the same thread.
LocalValuesScope::~LocalValuesScope() {
    t_localValues = std::move(m_previous);
    t_loopLevel = m_previousLevel;
}

// Before a ring's head means last in the ring: with a and b behind the head, the new link goes
// between b and the head.
void Link::moveBefore(Link& other) {
    unlink();
    m_previous = other.m_previous;
    m_next = &other;
    m_previous->m_next = this;
    other.m_previous = this;
}

// Harmless for a link on its own, whose pointers lead to itself.
void Link::unlink() {
    m_previous->m_next = m_next;
    m_next->m_previous = m_previous;
    m_previous = m_next = this;
}

void Continuation::schedule() {
    RunQueue::instance().add(*this);
}

void post(std::function<void()> function) {
    // Owned by nobody but itself until goOn() deletes it.
    auto& call = *new PostedCall(std::move(function));
    if (isEventLoopThread())
        call.schedule();
    else
        RunQueue::instance().addFromOtherThread(call);
}

void postBehindQtEvents(std::function<void()> function) {
    QMetaObject::invokeMethod(
        &RunQueue::instance(), [function = std::move(function)] { callGuarded(function); },
        Qt::QueuedConnection);
}

void setUnobservedFailureHandler(std::function<void(std::exception_ptr)> handler) {
    RunQueue::instance().failureHandler = std::move(handler);
}

void reportUnobservedFailure(std::exception_ptr failure) {
    // Posted, because the last handle to a failed task may go in the middle of anything.
    post([failure = std::move(failure)] {
        try {
            std::rethrow_exception(failure);
        } catch (const Ended&) {
            return;
        } catch (...) {
        }
        // A copy, so that a handler that sets another one does not destroy itself while it runs.
        const auto handler = RunQueue::instance().failureHandler;
        if (!handler) {
            qWarning().noquote() << "Nobody looked at this failure:" << errorText(failure);
            return;
        }
        // Caught here, because callGuarded() would report it to the same handler, which could then
        // fail without end.
        try {
            handler(failure);
        } catch (...) {
            qWarning().noquote() << "The failure handler failed:" << errorText(std::current_exception());
        }
    });
}

void callGuarded(const std::function<void()>& function) {
    try {
        function();
    } catch (...) {
        reportUnobservedFailure(std::current_exception());
    }
}

bool isEventLoopThread() {
    return RunQueue::instance().isOwnThread();
}

void closeRunQueueToOtherThreads() {
    RunQueue::instance().closeInbox();
}

} // namespace vossik
