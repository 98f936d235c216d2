// The one queue from which all that waited goes on: from the event loop, never inside the caller.
#pragma once

#include <exception>
#include <functional>
#include <memory>

namespace vossik {

// One value of a TaskLocal together with those set around it.
struct LocalValue {
    std::shared_ptr<const void> key;
    std::shared_ptr<const void> value;
    std::shared_ptr<const LocalValue> outer;
};
using LocalValues = std::shared_ptr<const LocalValue>;

// The values that the running code sees. Threads other than the event loop's own see none, and neither does
// what an inner event loop runs: the code that waits for that loop did not start it.
const LocalValues& currentLocalValues();

class LocalValuesScope {
public:
    explicit LocalValuesScope(LocalValues values);
    ~LocalValuesScope();
    LocalValuesScope(const LocalValuesScope&) = delete;
    LocalValuesScope& operator=(const LocalValuesScope&) = delete;

private:
    LocalValues m_previous;
    int m_previousLevel;
};

// Member of at most one ring, which it leaves when it is destroyed. A ring's head is such a link too.
class Link {
public:
    Link() = default;
    ~Link() { unlink(); }
    Link(const Link&) = delete;
    Link& operator=(const Link&) = delete;

    bool isLinked() const { return m_next != this; }
    Link& next() const { return *m_next; }
    void moveBefore(Link& other);
    void unlink();

private:
    Link* m_previous = this;
    Link* m_next = this;
};

// Something that waits, in the list of what it waits for and later in the run queue.
class Continuation : public Link {
public:
    // Goes on from the event loop, after all that is ready already. For the event loop's thread only.
    void schedule();

protected:
    Continuation() = default;
    ~Continuation() = default;

private:
    friend class RunQueue;
    virtual void goOn() = 0;

    LocalValues m_values = currentLocalValues();
};

// Calls the function from the event loop, never inside this call. Any thread may post.
void post(std::function<void()> function);
// The same when all that waits in Qt's own queue by now, such as changes of a layout, has had its turn. For
// the event loop's thread only.
void postBehindQtEvents(std::function<void()> function);

// Gets the failures of tasks that nobody looked at, and what escapes from posted functions, timers and
// observers.
void setUnobservedFailureHandler(std::function<void(std::exception_ptr)> handler);
void reportUnobservedFailure(std::exception_ptr failure);
// Calls the function; what it throws goes to that handler.
void callGuarded(const std::function<void()>& function);

// Whether this thread runs the event loop: the first thread that uses tasks is taken for it.
bool isEventLoopThread();

// From here on, what other threads post is kept but no longer called.
void closeRunQueueToOtherThreads();

} // namespace vossik
