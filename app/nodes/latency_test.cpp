#include "nodes/latency_test.h"

#include "base/async/flow.h"
#include "base/async/worker.h"
#include "base/text.h"
#include "foundation/redaction.h"

#include <atomic>
#include <cmath>

namespace vossik {

using namespace std::chrono_literals;

namespace {

constexpr std::size_t mostWorkers = 4;
constexpr std::uint32_t probeLimitMs = 5000;
constexpr std::uint32_t livenessLimitMs = 16000;

struct Job {
    qsizetype index; // of the node
    QString node;    // its configuration
};

struct Jobs {
    std::vector<std::vector<Job>> ofWorkers;
    qsizetype swapped = 0;
};

// On a worker.
Jobs makeJobs(const QList<ServerNode>& nodes, const std::map<QString, QString>& addresses,
              const LogLine& print) {
    Jobs jobs{std::vector<std::vector<Job>>(std::min<std::size_t>(nodes.size(), mostWorkers))};
    for (qsizetype i = 0; i < nodes.size(); ++i) {
        try {
            const Json configuration = nodes[i].toProxyConfig();
            const Json substituted = substituteAddresses(configuration, addresses);
            jobs.swapped += configuration != substituted;
            jobs.ofWorkers[i % jobs.ofWorkers.size()].push_back({i, jsonText(substituted)});
        } catch (const std::exception&) {
            print(QStringLiteral("[LatencyTest] skip node \"%1\" (index %2): toProxyConfig failed: %3")
                      .arg(nodes[i].name())
                      .arg(i)
                      .arg(errorText(std::current_exception())));
        }
    }
    std::erase_if(jobs.ofWorkers, [](const auto& chunk) { return chunk.empty(); });
    return jobs;
}

// Whether they have ended within the time.
Task<bool> areAllFinished(Clock& clock, std::vector<Task<>> tasks, std::chrono::milliseconds limit) {
    const std::chrono::nanoseconds end = clock.steady() + limit;
    for (const Task<>& task : tasks)
        if (const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - clock.steady());
            !co_await LimitedAwaiter(clock, task, std::max(left, 0ms)))
            co_return false;
    co_return true;
}

QString yesNo(bool value) {
    return value ? QStringLiteral("true") : QStringLiteral("false");
}

QString msText(std::int64_t value) {
    return QStringLiteral("%1ms").arg(value);
}

} // namespace

// Shared with the workers, one of which may hang in the core for ever.
struct LatencyTest::Batch {
    struct Worker {
        std::vector<Job> jobs;
        std::atomic<std::size_t> current = 0; // which of them
    };
    std::vector<std::unique_ptr<Worker>> workers;
    std::atomic<bool> isOver = false;

    // For the event loop alone.
    QList<ServerNode> nodes;
    OnResult onResult;
};

LatencyTest::LatencyTest(Services services)
    : m_services(std::move(services)) {}

std::optional<ProbeResult> LatencyTest::probeWithLibrary(QString libraryPath, QString node,
                                                         std::uint32_t timeoutMs,
                                                         std::function<bool()> isCancelled) {
    return probeNode(CoreLibrary(libraryPath), node, timeoutMs, isCancelled);
}

bool LatencyTest::hasRecentResults() const {
    return m_finishedAt && m_services.clock.steady() - *m_finishedAt <= 90s;
}

Task<> LatencyTest::runBatch(QList<ServerNode> nodes, OnResult onResult) {
    if (nodes.isEmpty() || m_isRunning.value())
        co_return;
    const int run = ++m_run;
    m_isRunning.set(true);
    const Task<> testing = testAll(std::move(nodes), std::move(onResult), run);
    co_await testing.end();
    if (run == m_run) {
        m_isRunning.set(false);
        co_await testing;
        m_finishedAt = m_services.clock.steady();
    }
    testing.ignoreFailure();
}

void LatencyTest::cancel() {
    ++m_run;
    if (const auto batch = std::exchange(m_batch, nullptr))
        batch->isOver = true;
    m_isRunning.set(false);
}

Task<> LatencyTest::testAll(QList<ServerNode> nodes, OnResult onResult, int run) {
    if (!co_await m_services.prepareCore()) {
        print(QStringLiteral("Ormic FFI initialization failed, cannot batch test"));
        throw StateError(QStringLiteral("Ormic FFI initialization failed for latency test"));
    }
    print(QStringLiteral("Starting batch test for %1 nodes via Ormic core").arg(nodes.size()));
    const QList<ServerNode> dialled = co_await rewriteAll(nodes);

    std::map<QString, QString> addresses;
    {
        const std::shared_ptr<const void> dnsIsOpen = co_await m_services.openTunnel(dnsServerAddresses());
        addresses = co_await m_services.addresses.resolveCandidates(dialled);
    }
    QStringList hosts;
    for (const auto& [host, address] : addresses)
        hosts += address;
    hosts.removeDuplicates();
    const std::shared_ptr<const void> nodesAreOpen = co_await m_services.openTunnel(hosts);

    const Jobs jobs = co_await onWorker(
        [dialled, addresses, print = m_services.print] { return makeJobs(dialled, addresses, print); });
    if (jobs.swapped > 0)
        print(
            QStringLiteral("swapped hostname → IP in %1/%2 probe configs (avoids kernel DNS lookup in probe "
                           "context)")
                .arg(jobs.swapped)
                .arg(nodes.size()));
    const auto batch = std::make_shared<Batch>();
    for (const std::vector<Job>& chunk : jobs.ofWorkers)
        batch->workers.push_back(std::make_unique<Batch::Worker>(chunk));
    batch->nodes = nodes;
    batch->onResult = std::move(onResult);
    if (run != m_run)
        co_return;
    m_batch = batch;
    co_await runWorkers(batch);
    if (run != m_run)
        co_return;
    m_batch.reset();
    print(QStringLiteral("Batch test completed. Tested %1 nodes").arg(nodes.size()));
}

// Several at a time, each of which may have to ask for the state of its pool.
Task<QList<ServerNode>> LatencyTest::rewriteAll(QList<ServerNode> nodes) {
    std::vector<Task<ServerNode>> mapping;
    mapping.reserve(nodes.size());
    for (const ServerNode& node : nodes)
        mapping.push_back(m_services.rewriteForProbe(node));
    QList<ServerNode> dialled;
    for (const Task<ServerNode>& node : mapping)
        dialled += co_await node;
    co_return dialled;
}

Task<> LatencyTest::runWorkers(std::shared_ptr<Batch> batch) {
    std::vector<Task<>> ends;
    std::size_t longest = 0;
    for (const auto& worker : batch->workers) {
        longest = std::max(longest, worker->jobs.size());
        ends.push_back(onWorker([this, batch, worker = worker.get(), path = m_services.coreLibraryPath(),
                                 probe = m_services.probe] {
            for (; worker->current < worker->jobs.size() && !batch->isOver; ++worker->current) {
                const Job& job = worker->jobs[worker->current];
                std::optional<ProbeResult> result;
                try {
                    result = probe(path, job.node, probeLimitMs, [batch] { return batch->isOver.load(); });
                } catch (const std::exception&) {
                    // No result says as much.
                }
                post([this, batch, index = job.index, result] {
                    if (!batch->isOver)
                        take(*batch, index, result);
                });
            }
        }));
    }

    const std::chrono::milliseconds budget = longest * 7500ms + 2s;
    if (!co_await areAllFinished(m_services.clock, ends, budget)) {
        batch->isOver = true;
        print(QStringLiteral("Batch timed out after %1s (concurrency=%2, maxChunk=%3), killing workers")
                  .arg(std::chrono::floor<std::chrono::seconds>(budget).count())
                  .arg(batch->workers.size())
                  .arg(longest));
        // Most probes end soon when they are told to; one that does not is left behind with what it uses.
        if (!co_await areAllFinished(m_services.clock, ends, 300ms))
            tellHangingWorkers(*batch);
    }
    batch->isOver = true;
    batch->onResult = {};
}

void LatencyTest::tellHangingWorkers(const Batch& batch) const {
    for (std::size_t i = 0; i < batch.workers.size(); ++i) {
        const Batch::Worker& worker = *batch.workers[i];
        if (const std::size_t current = worker.current; current < worker.jobs.size())
            print(QStringLiteral("Aborting worker %1 (probing \"%2\") — FFI probe may leak a UDP socket in "
                                 "Ormic core until cancellable vlk_ping_ex lands.")
                      .arg(i)
                      .arg(batch.nodes[worker.jobs[current].index].name()));
    }
}

void LatencyTest::take(const Batch& batch, qsizetype index, const std::optional<ProbeResult>& result) const {
    const ServerNode& node = batch.nodes[index];
    applyResult(node, result, m_services.print);
    const std::int64_t latency = node.probeResults().latencyMs.value_or(-1);
    print(QStringLiteral("[%1/%2] %3: %4")
              .arg(index + 1)
              .arg(batch.nodes.size())
              .arg(node.name(), latency < 0 ? QStringLiteral("failed") : msText(latency)));
    if (batch.onResult)
        callGuarded([&] { batch.onResult(node); });
}

// The airport's own, which its host names may be known to alone.
QStringList LatencyTest::dnsServerAddresses() const {
    const std::optional<AirportProfile>& profile = m_services.airport.current();
    QStringList addresses = profile ? profile->dnsList : QStringList();
    addresses.removeIf([](const QString& text) { return QHostAddress(text).isNull(); });
    return addresses;
}

std::optional<ServerNode> LatencyTest::pickBestNode(const QList<ServerNode>& nodes) const {
    const auto shown = [this](const ServerNode& node) {
        const auto latency = displayLatencyMs(node.probeResults().latencyMs, m_services.airport);
        return latency && *latency >= 0 ? *latency : std::numeric_limits<std::int64_t>::max();
    };
    const auto best = std::ranges::min_element(nodes, {}, shown);
    if (best != nodes.end() && shown(*best) != std::numeric_limits<std::int64_t>::max())
        return *best;
    const auto degraded =
        std::ranges::find_if(nodes, [](const ServerNode& node) { return node.probeResults().probeDegraded; });
    return degraded == nodes.end() ? std::nullopt : std::optional(*degraded);
}

Task<ProbeOutcome> LatencyTest::probeBesideTunnel(ServerNode node) {
    const std::map<QString, QString> addresses = co_await m_services.addresses.resolveCandidates({node});
    if (addresses.empty())
        co_return ProbeOutcome();
    const QString address = addresses.begin()->second;
    const std::shared_ptr<const void> isOpen = co_await m_services.openTunnel({address});
    if (!m_services.isPastTunnel(address))
        co_return ProbeOutcome();
    co_return co_await probeLiveness(node, addresses);
}

Task<ProbeOutcome> LatencyTest::probeLiveness(ServerNode node, std::map<QString, QString> addresses) {
    std::optional<ProbeResult> result;
    try {
        const QString configuration = jsonText(substituteAddresses(node.toProxyConfig(), addresses));
        if (!co_await m_services.prepareCore())
            co_return ProbeOutcome();
        result =
            co_await onWorker([path = m_services.coreLibraryPath(), probe = m_services.probe, configuration] {
                return probe(path, configuration, livenessLimitMs, {});
            });
    } catch (const std::exception&) {
        print(QStringLiteral("probeLiveness desktop error: ") +
              redactSensitiveText(std::current_exception()));
    }
    if (!result)
        co_return ProbeOutcome();
    if (result->ok)
        co_return ProbeOutcome{true, false, std::nullopt, result->returnedMs};
    static const std::map<LatencyFailureKind, QString> reasons = {
        {LatencyFailureKind::targetUnreachable, QStringLiteral("target_unreachable")},
        {LatencyFailureKind::transportFailed, QStringLiteral("transport_failed")},
        {LatencyFailureKind::unknown, QStringLiteral("unknown")}};
    co_return ProbeOutcome{.inconclusive = result->degraded ||
                                           result->failureKind == LatencyFailureKind::targetUnreachable,
                           .reason = reasons.at(result->failureKind),
                           .stage = unlessEmpty(trimmed(result->failureStage.value_or(QString())))};
}

std::optional<std::int64_t> displayLatencyMs(std::optional<std::int64_t> latencyMs,
                                             const AirportConfig& airport) {
    if (!latencyMs || *latencyMs < 0)
        return latencyMs;
    const double factor = airport.current() ? airport.current()->features.latencyMultiplier : 1;
    const bool isUsable = std::isfinite(factor) && factor > 0;
    return std::max<std::int64_t>(std::llround(double(*latencyMs) * (isUsable ? factor : 1)), 1);
}

void LatencyTest::applyResult(const ServerNode& node, const std::optional<ProbeResult>& result,
                              const LogLine& print) {
    const auto tell = [&](const QString& line) {
        print(QStringLiteral("[LatencyTest:apply] %1: %2").arg(node.name(), line));
    };
    if (result && result->ok) {
        node.probeResults() = {.latencyMs = result->warmMs.value_or(result->returnedMs),
                               .coldLatencyMs = result->coldMs,
                               .warmLatencyMs = result->warmMs,
                               .usedColdFallback = result->usedColdFallback,
                               .usedFallbackTarget = result->usedFallbackTarget,
                               .probeTarget = result->target,
                               .probeTargetLabel = result->targetLabel};
        tell(QStringLiteral("display=%1 (returned=%2 cold=%3 warm=%4 fallback_cold=%5 fallback_target=%6)")
                 .arg(msText(*node.probeResults().latencyMs), msText(result->returnedMs),
                      msText(result->coldMs),
                      result->warmMs ? msText(*result->warmMs) : QStringLiteral("n/a"),
                      yesNo(result->usedColdFallback), yesNo(result->usedFallbackTarget)));
        return;
    }
    const QString stage = result ? result->failureStage.value_or(QString()) : QString();
    node.probeResults() = {.latencyMs = -1,
                           .probeDegraded = result && result->degraded,
                           .targetSideFailure = stage == u"timeout" || stage == u"target_handshake" ||
                                                stage == u"target_http"};
    if (result)
        tell(QStringLiteral("probe failed kind=%1 degraded=%2 (%3)")
                 .arg(name(result->failureKind), yesNo(result->degraded),
                      result->error.value_or(QStringLiteral("no message"))));
}

} // namespace vossik
