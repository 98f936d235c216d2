// How long rule files and packs of 200,000 entries take, beside a plain pass over the same bytes.
#include "routing_rules/local_rule_changes.h"
#include "routing_rules/rule_file_parse.h"

#include <benchmark/benchmark.h>
#include <malloc.h>

using namespace vossik;

namespace {

constexpr int entryCount = 200'000;

// Four ways of writing a rule take turns, so a file has 50,000 lines of each and the parser can't
// settle into one form.
QString ruleFile() {
    QString content;
    for (int i = 0; i < entryCount; ++i) {
        switch (i % 4) {
        case 0:
            content += QStringLiteral("DOMAIN-SUFFIX,d%1.test,DIRECT\n").arg(i);
            break;
        case 1:
            content += QStringLiteral("- '+.e%1.test'\n").arg(i);
            break;
        case 2:
            content += QStringLiteral("IP-CIDR,10.%1.%2.0/24\n").arg(i >> 10).arg(i >> 2 & 255);
            break;
        default:
            content += QStringLiteral("domain:n%1.test\n").arg(i);
        }
    }
    return content;
}

// Adds the entries to an empty pack, the way a user's own changes are folded in, so nothing else
// is in the result.
RoutingRulesPack packOf(const QList<RuleEntry>& entries) {
    return applyLocalChanges({}, {.add = entries}, std::chrono::system_clock::now()).rules;
}

// What a file is worth at the least: every byte looked at once.
void plainPass(benchmark::State& state) {
    const QByteArray bytes = ruleFile().toUtf8();
    for (auto _ : state) {
        std::uint64_t lines = 0;
        for (const char c : bytes) {
            lines += c == '\n';
            // Done for every byte, it keeps the compiler from folding the loop into something that
            // does not look at the bytes one after another.
            benchmark::DoNotOptimize(lines);
        }
    }
    // Reports bytes per second, so the runs can be compared although the text of a file and an
    // encoded pack differ in size.
    state.SetBytesProcessed(state.iterations() * bytes.size());
}

void parseFile(benchmark::State& state) {
    const QByteArray bytes = ruleFile().toUtf8();
    for (auto _ : state)
        benchmark::DoNotOptimize(parseRuleFileBytes(bytes, RuleAction::proxy));
    state.SetBytesProcessed(state.iterations() * bytes.size());
}

void parseFoldAndEncodeFile(benchmark::State& state) {
    const QByteArray bytes = ruleFile().toUtf8();
    for (auto _ : state) {
        // Lives inside the loop, so freeing the parsed entries is part of the time.
        const auto file = parseRuleFileBytes(bytes, RuleAction::proxy);
        benchmark::DoNotOptimize(packOf(file.entries).encodeBinary());
    }
    state.SetBytesProcessed(state.iterations() * bytes.size());
}

void decodePack(benchmark::State& state) {
    const QByteArray bytes = packOf(parseRuleFileText(ruleFile(), RuleAction::proxy).entries).encodeBinary();
    // What is allocated before and after decoding gives the size of a pack in memory. The pack has
    // to be alive at the second reading, and the first has to come after the encoded bytes are
    // made. A result of 2.5 means two and a half times the encoded size.
    const std::size_t before = mallinfo2().uordblks;
    const RoutingRulesPack pack = RoutingRulesPack::decodeBinary(bytes);
    state.counters["memory/bytes"] = double(mallinfo2().uordblks - before) / bytes.size();
    for (auto _ : state)
        benchmark::DoNotOptimize(RoutingRulesPack::decodeBinary(bytes));
    state.SetBytesProcessed(state.iterations() * bytes.size());
}

void parseDecodedPack(benchmark::State& state) {
    const RoutingRulesPack pack = packOf(parseRuleFileText(ruleFile(), RuleAction::proxy).entries);
    for (auto _ : state) {
        // Two passes, first the direct rules and then the proxied ones, each with domains and
        // addresses in one list. Joining them happens inside the loop and is timed too.
        for (const RuleTextList& list :
             {pack.directDomains + pack.directIps, pack.proxyDomains + pack.proxyIps})
            benchmark::DoNotOptimize(RoutingRulesParse::parseRules(list, QString(), [](const QString&) {}));
    }
}

} // namespace

// Long enough for the first touch of the memory not to count.
BENCHMARK(plainPass)->Unit(benchmark::kMillisecond);
BENCHMARK(parseFile)->Unit(benchmark::kMillisecond)->MinTime(3);
BENCHMARK(parseFoldAndEncodeFile)->Unit(benchmark::kMillisecond)->MinTime(3);
BENCHMARK(decodePack)->Unit(benchmark::kMillisecond);
BENCHMARK(parseDecodedPack)->Unit(benchmark::kMillisecond);
