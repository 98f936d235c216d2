// Measures through the core how fast nodes answer, and writes what it finds into their probe results.
#pragma once

#include "core_bridge/latency_probe.h"
#include "foundation/airport_config.h"
#include "nodes/node_addresses.h"
#include "proxy_config/server_node.h"

#include <memory>

namespace vossik {

class LatencyTest {
public:
    // For a worker: may block as long as it likes.
    using Probe = std::function<std::optional<ProbeResult>(
        QString libraryPath, QString node, std::uint32_t timeoutMs, std::function<bool()> isCancelled)>;

    struct Services {
        // Loads the core and sets it up; false when that fails.
        std::function<Task<bool>()> prepareCore;
        std::function<QString()> coreLibraryPath;
        // The node at the entry of its pool that works; the node itself when it has none.
        std::function<Task<ServerNode>(ServerNode)> rewriteForProbe;
        // Lets these hosts be reached beside a running tunnel for as long as the result is held.
        std::function<Task<std::shared_ptr<const void>>(QStringList hosts)> openTunnel;
        // Whether they are by now: the core may refuse, and never does it by IPv6.
        std::function<bool(const QString& address)> isPastTunnel = [](const QString&) { return true; };
        NodeAddresses& addresses;
        const AirportConfig& airport;
        Clock& clock;
        LogLine print;
        Probe probe = probeWithLibrary;
    };

    explicit LatencyTest(Services services);

    // Tests all nodes and tells each that has a result, until all have one or the time is over; the others
    // keep the latency they had. While a test runs, a second one does nothing. Fails with a StateError when
    // the core cannot be used.
    Task<> runBatch(QList<ServerNode> nodes, std::function<void(const ServerNode&)> onResult = {});
    const Notifier<bool>& isRunning() const { return m_isRunning; }
    // Ends a running test, of which nothing more is heard. Its nodes may belong to nobody any more.
    void cancel();
    // Whether the results are fresh enough to choose a node by them.
    bool hasRecentResults() const;

    // The fastest by the latency that is shown, else one that answered badly; none when no node did.
    std::optional<ServerNode> pickBestNode(const QList<ServerNode>& nodes) const;

    // Never fails.
    Task<ProbeOutcome> probeLiveness(ServerNode node, std::map<QString, QString> addresses = {});
    // The same beside a running tunnel, through which even a node that is blocked here would answer.
    Task<ProbeOutcome> probeBesideTunnel(ServerNode node);

    // Writes into the node what a probe gave; none is a failure too.
    static void applyResult(const ServerNode& node, const std::optional<ProbeResult>& result,
                            const LogLine& print);
    static std::optional<ProbeResult> probeWithLibrary(QString libraryPath, QString node,
                                                       std::uint32_t timeoutMs,
                                                       std::function<bool()> isCancelled);

private:
    using OnResult = std::function<void(const ServerNode&)>;
    struct Batch;

    Task<> testAll(QList<ServerNode> nodes, OnResult onResult, int run);
    Task<QList<ServerNode>> rewriteAll(QList<ServerNode> nodes);
    Task<> runWorkers(std::shared_ptr<Batch> batch);
    void take(const Batch& batch, qsizetype index, const std::optional<ProbeResult>& result) const;
    void tellHangingWorkers(const Batch& batch) const;
    QStringList dnsServerAddresses() const;
    void print(const QString& line) const { m_services.print(QStringLiteral("[LatencyTest] ") + line); }

    const Services m_services;
    Notifier<bool> m_isRunning{false};
    int m_run = 0;
    std::shared_ptr<Batch> m_batch; // while its workers test
    std::optional<std::chrono::nanoseconds> m_finishedAt;
};

// The latency to show for a measured one: the airport may scale it. A failure stays as it is.
std::optional<std::int64_t> displayLatencyMs(std::optional<std::int64_t> latencyMs,
                                             const AirportConfig& airport);

} // namespace vossik
