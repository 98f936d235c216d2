// What a connect costs beyond the waits for the core and the network, and how long it holds the event loop.
#include "tests/tunnel/tunnel_bench.h"

#include <benchmark/benchmark.h>
#include <thread>

namespace vossik {

namespace {

using Moment = std::chrono::steady_clock::time_point;

double millisecondsSince(Moment begin) {
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin).count();
}

class ConnectBench final : public TunnelBench {
public:
    void TestBody() override {}

    // While others ask for their turn all the time.
    void connectOnce() {
        const std::jthread others([this](const std::stop_token& stop) {
            while (!stop.stop_requested()) {
                post([this, begin = std::chrono::steady_clock::now()] {
                    longest = std::max(longest, millisecondsSince(begin));
                });
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
        });
        await(service->connect(request()));
    }
    double longest = 0; // that they had to wait
    void end() { finish(service->disconnect()); }
};

void connectAndDisconnect(benchmark::State& state) {
    ConnectBench bench;
    for (auto _ : state) {
        bench.connectOnce();
        state.PauseTiming();
        bench.end();
        state.ResumeTiming();
    }
    state.counters["longest_hold_ms"] = bench.longest;
}

BENCHMARK(connectAndDisconnect)->Iterations(50)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace

} // namespace vossik
