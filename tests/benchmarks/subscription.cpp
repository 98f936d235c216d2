// How long a subscription takes to read, beside what the libraries alone need for the same text.
#include "proxy_config/server_node.h"
#include "proxy_config/subscription_content.h"

#include <benchmark/benchmark.h>
#include <yaml-cpp/yaml.h>

namespace vossik {

namespace {

constexpr int nodeCount = 5'000;

// Puts the number into each line, so that no two nodes have the same host or name.
QString manyTimes(const QString& line) {
    QString text;
    for (int i = 0; i < nodeCount; ++i)
        text += line.arg(i);
    return text;
}

// The escapes `%99` and `%20` look like place markers too, but `arg` fills only the lowest number
// in the text. That is `%1`, which stands in the host and in the name, so the escapes stay as they
// are.
QString links() {
    return manyTimes(QStringLiteral("vless://0f8fad5b-d9cb-469f-a165-70867728950e@host-%1.example.com:443?"
                                    "encryption=none&security=reality&sni=www.example.com&fp=chrome&pbk="
                                    "SbVKOEMjK0sIlbwg4akyBg5mL5KZwwB-ed4eEAFvhGw&sid=6ba85179&type=grpc&"
                                    "serviceName=g&flow=#%E9%A6%99%E6%B8%AF%20%1\n"));
}

QString document() {
    return QStringLiteral("proxies:\n") +
           manyTimes(
               QStringLiteral("  - name: \"香港 %1\"\n    type: vless\n    server: host-%1.example.com\n"
                              "    port: 443\n    uuid: 0f8fad5b-d9cb-469f-a165-70867728950e\n"
                              "    network: ws\n    tls: true\n    udp: true\n    servername: "
                              "www.example.com\n    client-fingerprint: chrome\n    ws-opts:\n"
                              "      path: /p\n      headers:\n        Host: www.example.com\n"));
}

// The caller builds the text before the loop, so its making is not timed. The count guards against
// a parser that looks fast because it drops nodes.
void read(benchmark::State& state, const QString& text) {
    const LogLine silent = [](const QString&) {};
    for (auto _ : state) {
        const auto nodes = parseSubscriptionContentOnWorker(text, silent);
        if (nodes.size() != nodeCount)
            state.SkipWithError("nodes are missing");
    }
}

void readLinks(benchmark::State& state) {
    read(state, links());
}

void readDocument(benchmark::State& state) {
    read(state, document());
}

// The text is converted before the loop, because the library takes a `std::string`. What is timed
// is the building of the YAML tree, without turning it into nodes.
void readDocumentByLibraryAlone(benchmark::State& state) {
    const std::string text = document().toStdString();
    for (auto _ : state)
        benchmark::DoNotOptimize(YAML::Load(text));
}

BENCHMARK(readLinks)->Unit(benchmark::kMillisecond);
BENCHMARK(readDocument)->Unit(benchmark::kMillisecond);
BENCHMARK(readDocumentByLibraryAlone)->Unit(benchmark::kMillisecond);

} // namespace

} // namespace vossik
