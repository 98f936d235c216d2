#include "base/async/task.h"

#include "base/async/notifier.h"
#include "base/async/task_local.h"
#include "base/async/worker.h"
#include "base/error.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"
#include "tests/support/patience.h"

#include <QCoreApplication>
#include <QDialog>
#include <QSemaphore>
#include <QTimer>
#include <atomic>
#include <gmock/gmock.h>
#include <mutex>
#include <set>
#include <thread>

namespace vossik {
namespace {

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;
using testing::ElementsAre;

class TaskTest : public testing::Test {
protected:
    TaskTest() {
        setUnobservedFailureHandler([unobserved = m_unobserved](std::exception_ptr failure) {
            unobserved->push_back(errorText(failure));
        });
    }

    // Shared, since what a test leaves behind ends after it.
    const std::shared_ptr<std::vector<QString>> m_unobserved = std::make_shared<std::vector<QString>>();
};

Task<void> append(std::vector<std::string>& log, Task<std::string> task) {
    std::string text;
    try {
        text = co_await task;
    } catch (const Error& error) {
        text = error.what();
    }
    log.push_back(text);
}

TEST_F(TaskTest, EveryAwaiterGetsTheOutcomeAlsoAfterTheEnd) {
    const Completer<std::string> good, bad;
    std::vector<std::string> log;
    for (int i = 0; i < 2; ++i) {
        append(log, good.task()).detach();
        append(log, bad.task()).detach();
    }
    good.complete("a text too long for the small buffer");
    good.complete("a later completion");
    bad.fail(std::make_exception_ptr(StateError(u"refused"_s)));
    EXPECT_TRUE(log.empty()) << "went on inside the completing call";
    settle();
    append(log, good.task()).detach();
    append(log, bad.task()).detach();
    const std::string text = "a text too long for the small buffer";
    EXPECT_THAT(log, ElementsAre(text, text, "refused", "refused", text, "refused"));
    EXPECT_TRUE(m_unobserved->empty());
}

Task<int> failLater(QString text) {
    co_await nextTurn();
    throw Error(text);
}

TEST_F(TaskTest, FailuresThatNobodyLookedAtReachTheHandlerOnce) {
    FakeClock clock;
    Stream<int> stream;
    const auto subscription = stream.listen([](int) { throw Error(u"observer"_s); });

    failLater(u"dropped"_s).detach();
    failLater(u"ignored"_s).ignoreFailure();
    EXPECT_THROW(await(failLater(u"seen"_s)), Error);
    settle();
    post([] { throw Error(u"posted"_s); });
    settle();
    const Timer timer = clock.after(1s, [] { throw Error(u"timer"_s); });
    clock.advance(1s);
    stream.emit(1);
    settle();
    EXPECT_THAT(*m_unobserved, ElementsAre(u"dropped", u"posted", u"timer", u"observer"));
}

Task<void> passOn(Task<void> task, std::shared_ptr<int> local) {
    co_await task;
    ++*local;
}

TEST_F(TaskTest, WhoAwaitsWhatNeverGetsAResultEndsSilently) {
    const auto local = std::make_shared<int>(0);
    std::optional<Completer<void>> completer(std::in_place);
    const Task<void> outer = passOn(passOn(completer->task(), local), local);
    EXPECT_EQ(local.use_count(), 3);
    completer.reset();
    EXPECT_THROW(await(outer), Ended);
    EXPECT_EQ(local.use_count(), 1);
    EXPECT_EQ(*local, 0);
    settle();
    EXPECT_TRUE(m_unobserved->empty());
}

TEST_F(TaskTest, AFailureCanBeAskedForInPlaceOfTheValue) {
    const auto failureOf = [](Task<std::string> task) -> Task<QString> {
        const std::exception_ptr failure = co_await task.failure();
        co_return failure ? errorText(failure) : QString::fromStdString(co_await task);
    };
    const Completer<std::string> good, bad;
    std::optional<Completer<std::string>> endless(std::in_place);
    const auto fromGood = failureOf(good.task()), fromBad = failureOf(bad.task()),
               fromEndless = failureOf(endless->task()),
               fromItsWaiter = failureOf(
                   [](auto task) -> Task<std::string> { co_return co_await task; }(endless->task()));
    good.complete("done");
    bad.fail(std::make_exception_ptr(StateError(u"refused"_s)));
    endless.reset();
    EXPECT_EQ(await(fromGood), u"done");
    EXPECT_EQ(await(fromBad), u"refused");
    EXPECT_THROW(await(fromEndless), Ended);
    EXPECT_THROW(await(fromItsWaiter), Ended);
    settle();
    EXPECT_TRUE(m_unobserved->empty());
}

struct Document {
    int* copies;
    explicit Document(int& counter)
        : copies(&counter) {}
    Document(const Document& other)
        : copies(other.copies) {
        ++*copies;
    }
    Document(Document&&) = default;
};

Task<Document> loadDocument(int& copies, int depth) {
    if (depth > 0)
        co_return co_await loadDocument(copies, depth - 1);
    co_await nextTurn();
    co_return Document(copies);
}

TEST_F(TaskTest, ValuesPassThroughTasksWithoutCopies) {
    int copies = 0;
    await(loadDocument(copies, 3));
    EXPECT_EQ(copies, 0);
    EXPECT_EQ(*await(onWorker([] { return std::make_unique<int>(5); })), 5);
}

Task<int> hopUntil(Task<void> end) {
    int hops = 0;
    for (; !end.isFinished(); ++hops)
        co_await afterOthers();
    co_return hops;
}

TEST_F(TaskTest, BusyTasksLeaveTheEventLoopItsTurns) {
    const Completer<void> end;
    QTimer::singleShot(20, [end] { end.complete(); }); // real time, since Qt's own events are the point
    EXPECT_GT(await(hopUntil(end.task())), 0);
}

TEST_F(TaskTest, BusyTasksTakeNoMoreOfATurnAfterTheReportsOfManyWorkers) {
    const Completer<void> end;
    int steps = 0; // each longer than tasks may go on in one turn
    const Task<void> working = [](Task<void> end, int& steps) -> Task<void> {
        for (; !end.isFinished(); ++steps) {
            std::this_thread::sleep_for(6ms);
            co_await afterOthers();
        }
    }(end.task(), steps);
    for (int i = 0; i < 20; ++i)
        await(onWorker([] {}));
    steps = 0;
    for (int turn = 0; turn < 5; ++turn)
        await(nextTurn());
    EXPECT_LE(steps, 10);
    end.complete();
    await(working);
}

// A dialog's own event loop runs inside a continuation; those behind it must go on all the same.
TEST_F(TaskTest, OthersGoOnWhileAContinuationShowsAModalDialog) {
    QDialog dialog;
    QTimer::singleShot(longestWait, &dialog, [&] { dialog.done(-1); });
    for (const bool waitsAlready : {true, false}) {
        const Completer<void> start, closing;
        [](Task<void> start, Completer<void> closing, QDialog& dialog, bool waitsAlready) -> Task<void> {
            co_await start;
            if (!waitsAlready)
                closing.complete();
            EXPECT_EQ(dialog.exec(), QDialog::Accepted) << waitsAlready;
        }(start.task(), closing, dialog, waitsAlready)
                                                                                                 .detach();
        [](Task<void> closing, QDialog& dialog) -> Task<void> {
            co_await closing;
            while (!dialog.isVisible())
                co_await nextTurn();
            dialog.accept();
        }(closing.task(), dialog)
                                                       .detach();
        start.complete();
        if (waitsAlready)
            closing.complete();
        settle();
    }
}

Task<void> useName(TaskLocal<QString> name, Clock& clock, Task<void> start, std::vector<QString>& seen) {
    const auto note = [&name, &seen] { seen.push_back(name.get().value_or(u"none"_s)); };
    co_await start;
    note();
    co_await clock.sleep(1s);
    note();
    EXPECT_FALSE(co_await onWorker([&name] { return name.get().has_value(); }));
    note();
    const Timer timer = clock.after(1s, note);
    post(note);
    co_await clock.sleep(2s);
    // The child sees the new value, also after this call; the parent keeps its own.
    const Task<void> child = name.with(u"inner "_s + name.get().value_or(u"none"_s), [&] {
        return [](auto note) -> Task<void> {
            co_await nextTurn();
            note();
        }(note);
    });
    co_await child;
    note();
}

TEST_F(TaskTest, ValuesBelongToAnOperationAndAllItStarts) {
    FakeClock clock;
    const TaskLocal<QString> name, other;
    const Completer<void> start;
    std::vector<QString> a, b, none;
    name.with(u"a"_s, [&] { useName(name, clock, start.task(), a).detach(); });
    name.with(u"b"_s, [&] { useName(name, clock, start.task(), b).detach(); });
    other.with(u"c"_s, [&] { useName(name, clock, start.task(), none).detach(); });
    name.with(u"d"_s, [&] { start.complete(); });
    clock.advance(10s);
    EXPECT_THAT(a, ElementsAre(u"a", u"a", u"a", u"a", u"a", u"inner a", u"a"));
    EXPECT_THAT(b, ElementsAre(u"b", u"b", u"b", u"b", u"b", u"inner b", u"b"));
    EXPECT_THAT(none, ElementsAre(u"none", u"none", u"none", u"none", u"none", u"inner none", u"none"));
    EXPECT_FALSE(name.get());
}

TEST_F(TaskTest, WorkersRunBesideTheEventLoopAndEachOther) {
    QSemaphore stuck(0);
    const Task<void> first = onWorker([&stuck] { stuck.acquire(); });
    EXPECT_NE(await(onWorker([] { return std::this_thread::get_id(); })), std::this_thread::get_id());
    EXPECT_THROW(await(onWorker([] { throw FormatError(u"bad"_s); })), FormatError);
    EXPECT_FALSE(first.isFinished());
    stuck.release();
    await(first);
}

TEST_F(TaskTest, ManyCallsShareFewThreadsAndStuckOnesAreReplaced) {
    QSemaphore stuck(0);
    std::vector<Task<void>> tasks;
    for (int call = 0; call < 40; ++call)
        tasks.push_back(onWorker([&stuck] { stuck.acquire(); }));
    std::set<std::thread::id> threads;
    std::mutex mutex;
    for (int call = 0; call < 1'000; ++call)
        tasks.push_back(onWorker([&] {
            const std::lock_guard lock(mutex);
            threads.insert(std::this_thread::get_id());
        }));
    await(tasks.back());
    EXPECT_LE(threads.size(), 100U);
    stuck.release(40);
    for (const Task<void>& task : tasks)
        await(task);
}

TEST_F(TaskTest, NextTurnLetsQtDoWhatWaits) {
    std::atomic<bool> wasCalled = false;
    int turns = 0;
    const Task<void> waiting = [](std::atomic<bool>& wasCalled, int& turns) -> Task<void> {
        for (; !wasCalled; ++turns)
            co_await nextTurn();
    }(wasCalled, turns);
    QMetaObject::invokeMethod(qApp, [&] { wasCalled = true; }, Qt::QueuedConnection);
    await(waiting);
    EXPECT_LE(turns, 2);
}

// In a process of its own, since it ends with a worker that never comes back.
TEST(WorkerDeathTest, NeitherLateNorStuckWorkersDisturbTheExit) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto endProcess = [] {
        // They outlive the worker that still waits when the process ends.
        static QSemaphore &late = *new QSemaphore, &never = *new QSemaphore;
        [](Task<void> task) -> Task<void> {
            co_await task;
            std::_Exit(1);
        }(onWorker([] {
                                   late.acquire();
                               })).detach();
        if (!closeWorkers())
            std::_Exit(2);
        late.release();
        while (workersOut() > 0)
            std::this_thread::sleep_for(1ms);
        settle();
        if (closeWorkers())
            std::_Exit(3);
        onWorker([] { never.acquire(); }).detach();
        std::exit(closeWorkers() ? 0 : 4);
    };
    EXPECT_EXIT(endProcess(), testing::ExitedWithCode(0), "");
}

} // namespace
} // namespace vossik
