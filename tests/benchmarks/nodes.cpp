// How long the event loop stands still while thousands of nodes come in, are stored, and are read again.
#include "base/async/worker.h"
#include "tests/benchmarks/stall_watch.h"
#include "tests/nodes/nodes_client.h"

#include <benchmark/benchmark.h>

namespace vossik {

namespace {

constexpr int nodeCount = 5'000;

// The round goes into the path of every node, so each refresh brings other content under the same
// names. For i = 3 in round 2 the node is "香港 3" on host-3 with the path /2; the first arg
// replaces both places of %1.
QString subscription(int round) {
    QString text = QStringLiteral("proxies:\n");
    for (int i = 0; i < nodeCount; ++i)
        text += QStringLiteral("  - name: \"香港 %1\"\n    type: vless\n    server: host-%1.example.com\n"
                               "    port: 443\n    uuid: 0f8fad5b-d9cb-469f-a165-70867728950e\n"
                               "    network: ws\n    tls: true\n    udp: true\n    servername: "
                               "www.example.com\n    client-fingerprint: chrome\n    ws-opts:\n"
                               "      path: /%2\n      headers:\n        Host: www.example.com\n")
                    .arg(i)
                    .arg(round);
    return text;
}

void refreshAndRestart(benchmark::State& state) {
    const QTemporaryDir folder;
    FakeClock clock;
    double refreshing = 0;
    double starting = 0;
    int round = 0;
    for (auto _ : state) {
        // A new client on the same folder is a restart: it finds what the one of the round before
        // has stored.
        NodesClient client(folder.path(), clock);
        {
            const StallWatch watch;
            const QList<ServerNode> stored = await(client.nodes.fastLoad()).nodes;
            // In the first round the folder is still empty, so there is nothing to compare.
            if (round > 0 && stored.size() != nodeCount)
                state.SkipWithError("stored nodes are missing");
            // The worst of all rounds counts, as a single long stall is what a user would notice.
            starting = std::max(starting, watch.longestMs());
        }
        client.raw = subscription(++round);
        const StallWatch watch;
        if (await(client.nodes.fetchNodes(true)).size() != nodeCount)
            state.SkipWithError("fetched nodes are missing");
        // Storing goes on after fetchNodes has returned. Without this wait the next client could
        // read the folder too early, and stalls at the end of storing would be missed by the
        // watch.
        runUntil([] { return workersOut() == 0; }); // they are stored
        refreshing = std::max(refreshing, watch.longestMs());
    }
    state.counters["longest_refresh_stall_ms"] = refreshing;
    state.counters["longest_start_stall_ms"] = starting;
}

BENCHMARK(refreshAndRestart)->Unit(benchmark::kMillisecond)->Iterations(5);

} // namespace

} // namespace vossik
