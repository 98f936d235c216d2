#include "base/async/scoped_task.h"

#include "base/async/flow.h"
#include "base/async/worker.h"
#include "tests/support/async.h"
#include "tests/support/fake_clock.h"

#include <QPushButton>
#include <gtest/gtest.h>

namespace vossik {
namespace {

using namespace std::chrono_literals;

class Page : public QWidget {
public:
    explicit Page(int& loaded)
        : m_loaded(loaded) {}

    TaskScope& taskScope() { return m_scope; }

    template <class Start>
    ScopedTask load(Start start, std::shared_ptr<int> local) {
        co_await start();
        m_titles.push_back(QStringLiteral("loaded"));
        m_loaded += int(m_titles.size()) + *local;
    }
    ScopedTaskOf<int> titleCount() {
        co_await nextTurn();
        co_return int(m_titles.size());
    }
    ScopedTask save() {
        co_await nextTurn();
        m_loaded = 100 + co_await titleCount();
    }

private:
    int& m_loaded;
    std::vector<QString> m_titles;
    TaskScope m_scope;
};

struct Sources {
    FakeClock clock;
    Completer<void> completer;
    Lock lock;
    Serial serial;
    SingleFlight<void> flight;
};

// Deleted while its coroutine waits, or when that is ready and about to go on.
TEST(ScopedTask, EndsWithItsScreenAtEveryKindOfAwait) {
    const auto each = [](const char* name, auto start) {
        for (const bool isReady : {false, true}) {
            SCOPED_TRACE(testing::Message() << name << (isReady ? ", ready" : ", waiting"));
            Sources sources;
            auto held = std::make_optional(await(sources.lock.acquire()));
            const auto local = std::make_shared<int>(0);
            int loaded = 0;
            auto page = std::make_unique<Page>(loaded);
            const Task<void> task = page->load([&sources, start] { return start(sources); }, local);
            EXPECT_EQ(local.use_count(), 2);
            const auto let = [&] {
                sources.completer.complete();
                held.reset();
            };
            if (isReady)
                let();
            page.reset();
            EXPECT_EQ(local.use_count(), 1) << "the frame is still there";
            let();
            sources.clock.advance(10s);
            EXPECT_EQ(loaded, 0);
            EXPECT_THROW(await(task), Ended);
            EXPECT_FALSE(sources.lock.isHeld());

            // The same await goes on when the screen stays.
            Page staying(loaded);
            const Task<void> loading = staying.load([&sources, start] { return start(sources); }, local);
            sources.clock.advance(10s);
            await(loading);
            EXPECT_EQ(loaded, 1);
        }
    };
    each("task", [](Sources& s) { return s.completer.task(); });
    each("sleep", [](Sources& s) { return s.clock.sleep(1s); });
    each("next turn", [](Sources&) { return nextTurn(); });
    each("worker", [](Sources&) { return onWorker([] { return 1; }); });
    each("lock", [](Sources& s) { return s.lock.acquire(); });
    each("time limit", [](Sources& s) { return waitAtMost(s.clock, s.completer.task(), 1s); });
    each("serial", [](Sources& s) { return s.serial.add([&s] { return s.clock.sleep(1s); }); });
    each("flight", [](Sources& s) { return s.flight.run([&s] { return s.clock.sleep(1s); }); });
}

TEST(ScopedTask, StartsFromASignalAndAwaitsOthersOfItsScreen) {
    int saved = 0;
    Page page(saved);
    QPushButton button;
    QObject::connect(&button, &QPushButton::clicked, &page, &Page::save);
    button.click();
    settle();
    EXPECT_EQ(saved, 100);
}

TEST(ScopedTask, EndsAtItsNextAwaitWhenTheScreenClosedUnderIt) {
    TaskScope scope;
    struct Owner {
        TaskScope* scope;
        TaskScope& taskScope() const { return *scope; }
    };
    bool wentOn = false;
    const auto local = std::make_shared<int>(0);
    const auto closeAndWait = [](Owner owner, bool& wentOn, std::shared_ptr<int>,
                                 Task<void> next) -> ScopedTask {
        co_await nextTurn();
        owner.scope->close();
        co_await next;
        wentOn = true;
    };
    const Completer<void> finished;
    finished.complete();
    closeAndWait(Owner{&scope}, wentOn, local, finished.task()).detach();
    settle();
    closeAndWait(Owner{&scope}, wentOn, local, finished.task()).detach(); // the scope is closed already
    EXPECT_EQ(local.use_count(), 1);
    EXPECT_FALSE(wentOn);
}

} // namespace
} // namespace vossik
