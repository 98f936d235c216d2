// What a list of 10,000 rows costs the event loop: nothing of it may take a frame (16 ms).
#include "ui/common/row_list.h"
#include "tests/benchmarks/application.h"

#include <QScrollBar>
#include <benchmark/benchmark.h>

using namespace vossik;

namespace {

// names holds all rows and shown those that pass the filter. The list knows only a count and asks
// for a row by its index in shown, so setCount has to follow each change of shown; an index past
// its end would be out of range. The row function holds this, so a page must not be moved.
struct ListPage {
    explicit ListPage(int count) {
        for (int i = 0; i < count; ++i)
            names += QStringLiteral("Tokyo %1").arg(i);
        shown = names;
        window.resize(900, 800);
        list = RowList::of<TextRow>(
            [this](TextRow& row, int index) {
                row.setIcon(Icon::server);
                row.setTexts(shown[index], QStringLiteral("VLESS"), QStringLiteral("87ms"));
            },
            &window);
        list->resize(window.size());
    }

    void open() {
        list->setCount(shown.size());
        window.show();
        // Paints at once, without waiting for the event loop, so that the time includes the
        // painting.
        window.grab();
    }

    QStringList names, shown;
    QWidget window;
    RowList* list;
};

void open(benchmark::State& state) {
    useClientStyle();
    for (auto _ : state) {
        ListPage page(10'000);
        page.open();
        // What opening left in the event queue is handled with the clock stopped and does not run
        // into the next iteration.
        state.PauseTiming();
        QCoreApplication::processEvents();
        state.ResumeTiming();
    }
}

void scrollByPages(benchmark::State& state) {
    useClientStyle();
    ListPage page(10'000);
    page.open();
    int position = 0;
    for (auto _ : state) {
        // Nearly one window of 800 pixels each time, so most rows are new. After 759 steps the
        // position is 599,610, and the next one wraps round to 400.
        position = (position + 790) % 600'000;
        page.list->verticalScrollBar()->setValue(position);
        page.window.grab();
    }
}

void filter(benchmark::State& state) {
    useClientStyle();
    ListPage page(10'000);
    page.open();
    bool wanted = false;
    for (auto _ : state) {
        page.shown.clear();
        // Filtered and full take turns, starting with the filter: 280 of the names contain "99",
        // then all 10,000 are back.
        wanted = !wanted;
        for (const QString& name : page.names)
            if (!wanted || name.contains(u"99", Qt::CaseInsensitive))
                page.shown += name;
        page.list->setCount(page.shown.size());
        page.window.grab();
    }
}

void changeTheme(benchmark::State& state) {
    useClientStyle();
    ListPage page(10'000);
    page.open();
    qputenv("VOSSIK_REDUCED_MOTION", "1"); // all at once, and not in steps between the timer's ticks
    auto* style = qobject_cast<AppStyle*>(QApplication::style());
    // Built before the loop, so that only applying a theme is timed.
    const std::shared_ptr<const AppTheme> themes[] = {themeOf(true), themeOf(false)};
    int turn = 0;
    for (auto _ : state) {
        // Starts with the second theme, since a new style begins with the first; setting the same
        // one again would measure nothing.
        style->setTheme(themes[++turn % 2]);
        page.window.grab();
    }
}

} // namespace

BENCHMARK(open)->Unit(benchmark::kMillisecond);
BENCHMARK(scrollByPages)->Unit(benchmark::kMillisecond);
BENCHMARK(filter)->Unit(benchmark::kMillisecond);
BENCHMARK(changeTheme)->Unit(benchmark::kMillisecond);
