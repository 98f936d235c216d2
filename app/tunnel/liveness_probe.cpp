#include "tunnel/liveness_probe.h"

#include <QScopeGuard>

namespace vossik {

namespace {

using std::chrono::milliseconds;

// Failures in a row: the user may choose another node before the client begins anew.
constexpr int untold = 1;
constexpr int tolerated = 3;

// Whether the two counts belong together. A core that cannot tell its traffic always agrees with itself.
bool sameScope(const std::optional<EgressTrafficCheckpoint>& before,
               const std::optional<EgressTrafficCheckpoint>& now) {
    return before.has_value() == now.has_value() &&
           (!before ||
            (before->scopeId == now->scopeId && before->connectionSessionId == now->connectionSessionId &&
             before->downloadBytes <= now->downloadBytes));
}

bool advancedSince(const std::optional<EgressTrafficCheckpoint>& before,
                   const std::optional<EgressTrafficCheckpoint>& now) {
    return before && sameScope(before, now) && before->downloadBytes < now->downloadBytes;
}

} // namespace

LivenessProbe::LivenessProbe(Services services)
    : m_services(std::move(services)) {
    reset();
}

void LivenessProbe::reset() {
    m_run = std::make_shared<Run>();
}

void LivenessProbe::askFirst() {
    if (!std::exchange(m_run->hasAskedFirst, true))
        askFirst(m_run).detach();
}

// The user sees it at once, and a node with other entries is dialled at the next. All else that the client
// does about a dead node begins with the ticks.
Task<> LivenessProbe::askFirst(std::shared_ptr<Run> run) {
    constexpr std::chrono::seconds longSilence{10}; // else a single failure is nothing
    const TunnelSurroundings& around = m_services.around;
    const std::uint64_t epoch = around.epoch.current();
    const std::optional<EgressTrafficCheckpoint> before = traffic();
    const auto begin = around.clock.steady();
    ProbeOutcome result;
    for (int failures = 0; failures < 2 && around.clock.steady() - begin < longSilence; ++failures) {
        result = co_await around.probeNode(*m_services.control.state().effectiveNode);
        if (!isCurrent(run, epoch))
            co_return;
        if (result.success)
            m_services.control.set(&ConnectionState::isNodeSilent, false);
        if (!result.provesFailure() || !around.isOnline() || advancedSince(before, traffic()))
            co_return;
    }
    log(QStringLiteral("The node does not answer after the connect"));
    m_services.control.set(&ConnectionState::isNodeSilent, true);
    co_await m_services.recovery.leaveSilentEntry(result,
                                                  [this, run, epoch] { return isCurrent(run, epoch); });
}

void LivenessProbe::tick() {
    ++m_run->ticks;
    ++m_run->ticksSinceProbe;
    const bool isDoubtful = m_run->failures > 0 || m_run->silences > 0;
    if (m_run->isProbing || (m_run->ticks > 2 && m_run->ticksSinceProbe <= 3 && !isDoubtful))
        return;
    m_run->ticksSinceProbe = 0;
    probe(m_run).detach();
}

void LivenessProbe::expedite(QString reason) {
    if (!m_services.control.state().isRunning)
        return;
    log(QStringLiteral("expedited liveness probe requested (%1)").arg(reason));
    m_run->wakeReason = std::move(reason);
    m_run->ticksSinceProbe = 4;
}

bool LivenessProbe::isCurrent(const std::shared_ptr<Run>& run, std::uint64_t epoch) const {
    return run == m_run && m_services.around.epoch.isCurrent(epoch) && m_services.control.state().isRunning &&
           !m_services.control.lock.isHeld() && !m_services.recovery.isActive();
}

std::optional<EgressTrafficCheckpoint> LivenessProbe::traffic() const {
    const ConnectionState& state = m_services.control.state();
    return m_services.around.traffic.queryEgressTraffic(state.connectionSessionId, state.chainExitActive);
}

Task<> LivenessProbe::probe(std::shared_ptr<Run> run) {
    const TunnelSurroundings& around = m_services.around;
    run->isProbing = true;
    const auto end = qScopeGuard([run] { run->isProbing = false; });
    const QString wakeReason = std::exchange(run->wakeReason, {});

    const std::optional<EgressTrafficCheckpoint> before = std::exchange(run->traffic, traffic());
    if (!sameScope(before, run->traffic))
        run->failures = 0;
    if (advancedSince(before, run->traffic)) {
        log(QStringLiteral("Liveness probe skipped — tunnel carried traffic since the last checkpoint "
                           "(held at %1/3)")
                .arg(run->failures));
        noteAlive();
        co_return;
    }

    const std::uint64_t epoch = around.epoch.current();
    const bool wasOnline = around.isOnline();
    const auto begin = around.clock.steady();
    const ProbeOutcome result = co_await around.probeNode(*m_services.control.state().effectiveNode);
    if (!isCurrent(run, epoch))
        co_return;
    const auto time = std::chrono::duration_cast<milliseconds>(around.clock.steady() - begin);
    const std::optional<EgressTrafficCheckpoint> start = std::exchange(run->traffic, traffic());
    if (!sameScope(start, run->traffic)) {
        run->failures = 0;
        co_return;
    }
    if (result.success) {
        if (run->failures > 0)
            log(QStringLiteral("Liveness probe recovered after %1 consecutive failure(s) (%2ms)")
                    .arg(run->failures)
                    .arg(time.count()));
        run->failures = 0;
        noteAlive();
        co_await goBack(run, epoch);
    } else if (advancedSince(start, run->traffic)) {
        log(QStringLiteral("Liveness probe FAILED node_unreachable but the tunnel carried traffic during the "
                           "probe — NOT counting toward reconnect (held at %1/3)")
                .arg(run->failures));
        noteAlive();
    } else if (result.provesFailure() && wasOnline && around.isOnline()) {
        noteFailure(*run, result, wakeReason, time);
    } else {
        log(QStringLiteral("Liveness probe inconclusive (failure_kind=%1, node reachable) — NOT counting "
                           "toward reconnect (held at %2/3)")
                .arg(result.reason.value_or(QStringLiteral("n/a")))
                .arg(run->failures));
        // It takes connections, and nothing ever comes back.
        if (result.stage == QStringLiteral("timeout") && wasOnline && around.isOnline() &&
            ++run->silences > untold)
            m_services.control.set(&ConnectionState::isNodeSilent, true);
    }
}

void LivenessProbe::noteAlive() {
    ConnectionControl& control = m_services.control;
    if (const int used = std::exchange(control.reconnectAttempts, 0); used > 0)
        log(QStringLiteral("Node answered — refunding recovery budget (was %1/3)").arg(used));
    control.triedAddresses.clear();
    m_run->silences = 0;
    control.set(&ConnectionState::isNodeSilent, false);
    m_services.around.nodeRoutes.noteHealthy(*control.state().activeNode, *control.state().effectiveNode);
}

Task<> LivenessProbe::goBack(std::shared_ptr<Run> run, std::uint64_t epoch) {
    const ServerNode node = *m_services.control.state().activeNode;
    std::optional<QString> entry;
    try {
        entry = co_await m_services.around.nodeRoutes.failBack(node);
    } catch (const std::exception&) {
        log(QStringLiteral("entry pool probe failed: ") + errorTypeName(std::current_exception()));
    }
    if (!entry)
        co_return;
    // The way past the tunnel, by which the entry was asked, may be closing just now.
    co_await m_services.control.lock.acquire();
    // Only without a chain does the core tell whether a download would be cut off.
    if (!isCurrent(run, epoch) || m_services.control.state().chainExitActive) {
        log(QStringLiteral("entry pool failback deferred (connection busy); the next connect will dial ") +
            *entry);
        co_return;
    }
    log(QStringLiteral("entry pool failed back to %1 — reconnecting").arg(*entry));
    m_services.recovery.goToOtherEntry();
}

void LivenessProbe::noteFailure(Run& run, const ProbeOutcome& result, const QString& wakeReason,
                                milliseconds time) {
    const TunnelSurroundings& around = m_services.around;
    const ConnectionState state = m_services.control.state();
    ++run.failures;
    log(QStringLiteral("Liveness probe FAILED node_unreachable (%1/3) node=%2:%3")
            .arg(run.failures)
            .arg(state.effectiveNode->server())
            .arg(state.effectiveNode->port()));
    if (run.failures > untold)
        m_services.control.set(&ConnectionState::isNodeSilent, true);
    if (run.failures < tolerated)
        return;
    log(QStringLiteral("Tunnel appears stale (vlk_state=running but node unreachable across 3 probes) — "
                       "triggering backoff reconnect"));
    run.failures = 0;

    const QString kind = result.reason.value_or(QStringLiteral("unclassified"));
    Json facts = {{"trigger", "liveness_probe_failed"},
                  {"platform", "windows"},
                  {"route_mode", name(state.routeMode)},
                  {"tunnel_mode", storedText(state.activeTunnelMode)},
                  {"protocol", state.activeNode->type()},
                  {"probe_failure_kind", kind},
                  {"probe_returned_ms", time.count()},
                  {"probe_wake_armed", !wakeReason.isEmpty()},
                  {"consecutive_probe_failures", tolerated},
                  {"native_tun_active", state.isTunActive},
                  {"recovery_attempt_before", m_services.control.reconnectAttempts}};
    if (!wakeReason.isEmpty())
        facts["probe_wake_arm_reason"] = wakeReason;
    around.breadcrumbs.error(QStringLiteral("tunnel_stale_recovery:") + kind);
    around.reports.recoveryEvent(
        QStringLiteral("tunnel_stale_liveness_recovery"),
        QStringLiteral("node unreachable across 3 consecutive liveness probes (failure_kind=%1)").arg(kind),
        std::move(facts));
    m_services.recovery.beginForSilentNode(
        QStringLiteral("Connection timed out: the node \"%1\" does not answer any more")
            .arg(state.activeNode->name()),
        result);
}

} // namespace vossik
