// What the node picker costs the event loop with 10,000 nodes.
#include "ui/home/node_picker.h"
#include "foundation/airport_config.h"
#include "tests/support/async.h"
#include "ui/common/text_fields.h"

#include <QApplication>
#include <QScrollBar>
#include <benchmark/benchmark.h>

using namespace vossik;

namespace {

// The picker is made inside the window and the list is found inside the picker, so both are plain
// pointers that nothing here deletes. The window stands below the state, the airport and the
// speeds and thus goes before them, while the picker may still refer to them.
struct Fixture {
    Fixture() {
        state.setOpen(true);
        state.change([](NodeListContent& content) {
            for (int i = 0; i < 10'000; ++i)
                content.nodes.nodes += ServerNode({.name = QStringLiteral("Tokyo %1 · 2x").arg(i),
                                                   .server = QStringLiteral("node.example"),
                                                   .port = 443,
                                                   .type = QStringLiteral("vless"),
                                                   .credential = QStringLiteral("a")});
            // Every seventh node from 0 to 343. The names have to be spelled exactly like those of
            // the nodes above to mean the same ones.
            for (int i = 0; i < 50; ++i)
                content.favorites += QStringLiteral("Tokyo %1 · 2x").arg(i * 7);
        });
        picker = new NodePicker({.state = state, .airport = airport, .speeds = speeds}, false, &window);
        window.resize(420, 720);
        picker->resize(window.size());
        window.show();
        settle();
        list = picker->findChild<RowList*>();
    }

    NodeListState state;
    AirportConfig airport;
    Notifier<LiveSpeeds> speeds;
    QWidget window;
    NodePicker* picker;
    RowList* list;
};

// The fixture is made and destroyed within the loop, so the time also holds the making of 10,000
// nodes and the taking down of the window.
void openNodes(benchmark::State& state) {
    for (auto _ : state)
        const Fixture fixture;
}
BENCHMARK(openNodes)->Unit(benchmark::kMillisecond);

// A page further each time, also through nodes that were never shown.
void scrollNodes(benchmark::State& state) {
    Fixture fixture;
    QScrollBar* bar = fixture.list->verticalScrollBar();
    for (auto _ : state) {
        // The scroll bar cuts a value off at its maximum, so the last page is reached exactly and
        // the next step starts again from the top.
        bar->setValue(bar->value() >= bar->maximum() ? 0 : bar->value() + bar->pageStep());
        QCoreApplication::processEvents();
    }
}
BENCHMARK(scrollNodes)->Unit(benchmark::kMillisecond);

void searchNodes(benchmark::State& state) {
    Fixture fixture;
    auto* search = fixture.picker->findChild<SearchField*>();
    bool isOdd = false;
    for (auto _ : state) {
        isOdd = !isOdd;
        // Emitted by hand, which leaves typing out of the time. The two texts take turns so that
        // the result changes each time: 299 of the names contain "19", while all 10,000 contain
        // "tokyo" if case is ignored.
        Q_EMIT search->searched(isOdd ? QStringLiteral("19") : QStringLiteral("tokyo"));
        QCoreApplication::processEvents();
    }
}
BENCHMARK(searchNodes)->Unit(benchmark::kMillisecond);

// As it happens five times a second during a latency test.
void showLatencies(benchmark::State& state) {
    Fixture fixture;
    std::int64_t latency = 0;
    for (auto _ : state) {
        // The counter runs on through all rounds, so no node keeps its value: the first one gets
        // 1, then 10,001, then 20,001.
        for (const ServerNode& node : fixture.state.content().nodes.nodes)
            node.probeResults().latencyMs = ++latency;
        // The latencies were written into the nodes past the state; a change that alters nothing
        // is what passes them on.
        fixture.state.change([](NodeListContent&) {});
        QCoreApplication::processEvents();
    }
}
BENCHMARK(showLatencies)->Unit(benchmark::kMillisecond);

} // namespace
