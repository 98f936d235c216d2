// How long a connection waits for its configuration.
#include "proxy_config/proxy_config.h"

#include <benchmark/benchmark.h>

namespace vossik {

namespace {

// Even numbers go to the proxy and odd ones to the direct domains, so a count of 10,000 gives
// 5,000 of each, with no name twice.
ProxyConfigRequest requestWithRules(int count) {
    RoutingRulesPack pack;
    for (int i = 0; i < count; ++i)
        (i % 2 ? pack.directDomains : pack.proxyDomains)
            .push_back("domain:host-" + QByteArray::number(i) + ".example.com");
    ProxyConfigRequest request{.node = ServerNode({.name = QStringLiteral("N"),
                                                   .server = QStringLiteral("example.com"),
                                                   .port = 443,
                                                   .type = QStringLiteral("vless")})};
    request.routing.rulesPack = pack;
    request.connectionSessionId = QStringLiteral("session");
    request.h2ProfilesDocument = request.tlsClientHelloSpecsDocument = QStringLiteral("{}");
    return request;
}

// Ends in text and not in the JSON value, so writing it out is part of the cost. The log lines do
// nothing, which keeps output from slowing the measurement.
QString build(const ProxyConfigRequest& request) {
    const LogLine silent = [](const QString&) {};
    return jsonText(ProxyConfig::assemble(request, {.log = silent, .print = silent}));
}

void buildConfiguration(benchmark::State& state) {
    const ProxyConfigRequest request = requestWithRules(int(state.range(0)));
    for (auto _ : state)
        benchmark::DoNotOptimize(build(request));
}

// What the JSON library alone needs to read the same text.
void readConfiguration(benchmark::State& state) {
    // Built once before the loop, so only the parsing is timed, on the very text that
    // buildConfiguration produces for the same count.
    const QByteArray text = build(requestWithRules(int(state.range(0)))).toUtf8();
    for (auto _ : state)
        benchmark::DoNotOptimize(Json::parse(text.begin(), text.end()));
}

// Two sizes, ten times apart, show how the cost grows: about tenfold time means it is linear in
// the rules. Keep the sizes the same in both benchmarks, or they can't be compared.
BENCHMARK(buildConfiguration)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);
BENCHMARK(readConfiguration)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

} // namespace

} // namespace vossik
