// How long the event loop stands still while thousands of nodes come in, are stored, and are read again.
#include "tests/nodes/nodes_client.h"

#include <benchmark/benchmark.h>

namespace vossik {

namespace {

constexpr int nodeCount = 5'000;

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
    return QString::fromLatin1(text.toUtf8().toBase64());
}

// Looks at the clock each time that the event loop comes round.
class StallWatch {
public:
    StallWatch() {
        QObject::connect(&m_timer, &QTimer::timeout, &m_timer, [this] {
            const auto now = std::chrono::steady_clock::now();
            m_longest = std::max(m_longest, now - m_last);
            m_last = now;
        });
        m_timer.start(0);
    }
    double longestMs() const { return std::chrono::duration<double, std::milli>(m_longest).count(); }

private:
    QTimer m_timer;
    std::chrono::steady_clock::time_point m_last = std::chrono::steady_clock::now();
    std::chrono::steady_clock::duration m_longest{};
};

void refreshNodes(benchmark::State& state) {
    const QTemporaryDir folder;
    FakeClock clock;
    NodesClient client(folder.path(), clock);
    QList<ServerNode> shown;
    const Subscription screen = client.nodes.observeNodes([&](const auto& nodes) { shown = nodes; });
    await(client.nodes.fetchNodes());
    settle();
    double longest = 0;
    int round = 0;
    for (auto _ : state) {
        state.PauseTiming();
        client.raw = subscription(++round);
        state.ResumeTiming();
        const StallWatch watch;
        await(client.nodes.fetchNodes(true));
        clock.advance(std::chrono::seconds(10)); // the former list goes
        settle();
        longest = std::max(longest, watch.longestMs());
    }
    if (shown.size() != nodeCount)
        state.SkipWithError("nodes are missing");
    state.counters["longest_stall_ms"] = longest;
}

void readStoredNodes(benchmark::State& state) {
    const QTemporaryDir folder;
    FakeClock clock;
    {
        NodesClient client(folder.path(), clock);
        client.raw = subscription(0);
        await(client.nodes.fetchNodes());
        settle();
    }
    double longest = 0;
    for (auto _ : state) {
        NodesClient client(folder.path(), clock);
        const StallWatch watch;
        if (await(client.nodes.fastLoad()).nodes.size() != nodeCount)
            state.SkipWithError("nodes are missing");
        longest = std::max(longest, watch.longestMs());
    }
    state.counters["longest_stall_ms"] = longest;
}

BENCHMARK(refreshNodes)->Unit(benchmark::kMillisecond)->Iterations(5);
BENCHMARK(readStoredNodes)->Unit(benchmark::kMillisecond)->Iterations(5);

} // namespace

} // namespace vossik
