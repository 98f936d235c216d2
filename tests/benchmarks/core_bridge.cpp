// What the bridge to the core adds to the core's own work.
#include "core_bridge/cored_client.h"
#include "tests/support/async.h"
#include "tests/support/fake_command_runner.h"

#include <QEventLoop>
#include <QTemporaryDir>
#include <QTimer>
#include <benchmark/benchmark.h>

using namespace vossik;

namespace {

// The constructor's body runs when all members exist, so the bindings can be awaited there. The
// folder, the runner and the log stand above the bindings because these take them, and the client
// comes last as it needs all the others but the folder and the runner.
struct LoadedCore {
    LoadedCore() {
        await(bindings.initialize());
        await(bindings.init(folder.path()));
    }

    const LogLine log = [](const QString&) {};
    QTemporaryDir folder;
    FakeCommandRunner runner;
    SystemClock clock;
    RustFfiBindings bindings{{QFileInfo(QString::fromUtf8(VLKCORE_full)).path(), {}, {}}, runner, log};
    CoreCapabilities capabilities{bindings, log};
    CoredClient client{bindings, capabilities, clock, log};
};

// One core for all benchmarks here, loaded by whichever calls first.
LoadedCore& core() {
    static LoadedCore core;
    return core;
}

// The native call alone, to compare with
void capabilitiesFromTheCore(benchmark::State& state) {
    const CoreFunctions& functions = core().bindings.functions();
    // Each answer is handed to vlk_frs within the loop, so the time is that of both calls.
    for (auto _ : state)
        functions.vlk_frs(functions.vlk_capabilities());
}
BENCHMARK(capabilitiesFromTheCore);

void capabilitiesThroughTheBridge(benchmark::State& state) {
    // Loads the core before the clock starts; otherwise the first iteration would pay for it when
    // this benchmark runs alone.
    core();
    for (auto _ : state)
        benchmark::DoNotOptimize(core().bindings.queryCapabilities());
}
BENCHMARK(capabilitiesThroughTheBridge);

void trafficSnapshot(benchmark::State& state) {
    core().client.start();
    for (auto _ : state)
        benchmark::DoNotOptimize(await(core().client.fetchSnapshot()));
}
BENCHMARK(trafficSnapshot)->UseRealTime();

// Client and daemon together: the share of one processor is CPU by Time.
void trafficStreamForTenSeconds(benchmark::State& state) {
    core();
    for (auto _ : state) {
        int snapshots = 0;
        const TrafficStream stream(core().client, {[&](const TrafficSnapshot&) { ++snapshots; }, {}});
        QEventLoop loop;
        QTimer::singleShot(10000, &loop, &QEventLoop::quit);
        loop.exec();
        // One snapshot a second makes about ten; nine still pass, so one may fall outside the ten
        // seconds.
        if (snapshots < 9)
            state.SkipWithError("the stream is too slow");
    }
}
// One iteration already lasts ten seconds. As an example of the share, 500 ms of CPU in that time
// is 5 percent.
BENCHMARK(trafficStreamForTenSeconds)->Iterations(1)->MeasureProcessCPUTime()->UseRealTime();

} // namespace
