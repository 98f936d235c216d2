#include "tunnel/bypass_reconcile.h"

#include <array>

namespace vossik {

namespace {

using std::chrono::seconds;

constexpr std::array retryDelays = {seconds(30), seconds(60), seconds(120), seconds(240), seconds(300)};

} // namespace

BypassReconcile::BypassReconcile(Services services)
    : m_services(std::move(services)) {}

void BypassReconcile::start() {
    m_changes =
        m_services.hosts.observe([this](const QString& source) { scheduleBypassRetry(source, false); });
    m_first = m_services.clock.after(
        seconds(2), [this] { reconcileBypass(QStringLiteral("initial_full_control_plane")).detach(); });
}

void BypassReconcile::stop() {
    m_changes = {};
    m_first.cancel();
    m_retry.cancel();
    m_retries = 0;
}

void BypassReconcile::scheduleBypassRetry(QString reason, bool escalates) {
    if (!m_services.control.state().isRunning)
        return;
    const seconds delay = escalates ? retryDelays[std::min(m_retries, retryDelays.size() - 1)] : seconds(30);
    m_retries = escalates ? m_retries + 1 : 0;
    if (escalates)
        m_services.log(
            QStringLiteral("[NativeCore] Bypass reconcile (%1): scheduling zero-disruption retry in %2s")
                .arg(reason)
                .arg(delay.count()));
    m_retry = m_services.clock.after(delay, [this, reason] { reconcileBypass(reason).detach(); });
}

bool BypassReconcile::isStale(const Run& run, const char* stage) {
    const TunSession& session = m_services.session;
    const bool isRunning = m_services.control.state().isRunning;
    const bool isSameBaseline = session.baseline == run.baseline;
    const bool isCurrent = m_services.epoch.isCurrent(run.epoch);
    if (isRunning && isSameBaseline && session.generation == run.generation && isCurrent)
        return false;
    log(run,
        QStringLiteral("stale result at %1; ignoring without reconnect (running=%2, baseline_current=%3, "
                       "session_generation=%4->%5, connection_epoch_current=%6)")
            .arg(QString::fromLatin1(stage), jsonText(isRunning), jsonText(isSameBaseline))
            .arg(run.generation)
            .arg(session.generation)
            .arg(jsonText(isCurrent)));
    if (isRunning && isCurrent)
        scheduleBypassRetry(run.reason, false);
    return true;
}

Task<> BypassReconcile::reconcileBypass(QString reason) {
    return m_runs.add([this, reason] { return reconcileNow(reason); });
}

Task<> BypassReconcile::reconcileNow(QString reason) {
    const TunSession& session = m_services.session;
    const ConnectionState& state = m_services.control.state();
    if (!state.isRunning || !state.effectiveNode || !session.baseline)
        co_return;
    const Run run{reason, session.baseline, session.generation, session.epoch};
    try {
        co_await reconcileRun(run);
        co_return;
    } catch (const std::exception&) {
        m_services.log(QStringLiteral("[NativeCore] Bypass reconcile threw: ") +
                       errorText(std::current_exception()));
    }
    if (!isStale(run, "exception handling"))
        scheduleBypassRetry(reason, true);
}

Task<> BypassReconcile::reconcileRun(Run run) {
    if (isStale(run, "start"))
        co_return;
    const QStringList node = co_await m_services.addresses.ofNode(*m_services.control.state().effectiveNode);
    if (isStale(run, "node-IP resolve"))
        co_return;
    const TunAddresses::Result service = co_await m_services.addresses.ofService();
    if (isStale(run, "control-plane resolve"))
        co_return;

    Lists lists = merge(run, node, service);
    const QStringList added = without(lists.all, *run.baseline);
    const QStringList removed = without(*run.baseline, lists.all);
    if (added.isEmpty() && removed.isEmpty() && !m_services.session.isInDoubt) {
        log(run, QStringLiteral("no bypass changes (baseline=%1, new=%2, diff=0)")
                     .arg(run.baseline->size())
                     .arg(lists.all.size()));
        settle(std::move(lists));
        co_return;
    }
    log(run, QStringLiteral("%1 add / %2 remove detected — add=%3 remove=%4")
                 .arg(added.size())
                 .arg(removed.size())
                 .arg(shownList(added), shownList(removed)));
    co_await apply(run, std::move(lists));
}

BypassReconcile::Lists BypassReconcile::merge(const Run& run, const QStringList& node,
                                              const TunAddresses::Result& service) {
    const TunSession& session = m_services.session;
    Lists lists;
    lists.node = together(node, session.nodeAddresses);
    lists.service = service.addresses;
    if (!service.isComplete) {
        log(run, QStringLiteral(
                     "control-plane DNS was incomplete; retaining the last applied control-plane routes"));
        lists.service = together(lists.service, session.serviceAddresses);
    }
    lists.all = m_services.bypass.filterForCore(
        lists.node + lists.service + m_services.bypass.dnsBypassAddresses() + session.batchExtras,
        QStringLiteral("bypass reconcile (%1)").arg(run.reason));
    return lists;
}

Task<> BypassReconcile::apply(Run run, Lists lists) {
    const Lock::Guard guard = co_await m_services.control.lock.acquire();
    if (isStale(run, "connection-lock acquisition"))
        co_return;
    const qsizetype added = without(lists.all, *run.baseline).size();
    const qsizetype removed = without(*run.baseline, lists.all).size();
    if (co_await update(run.reason, lists.all)) {
        if (isStale(run, "live update"))
            co_return;
        m_services.session.baseline = std::make_shared<const QStringList>(lists.all);
        settle(std::move(lists));
        log(run, QStringLiteral("live update applied add=%1 remove=%2; no reconnect needed")
                     .arg(added)
                     .arg(removed));
        co_return;
    }
    if (isStale(run, "live update failure"))
        co_return;
    m_services.reports.recoveryEvent(QStringLiteral("tun_bypass_rollback_unconfirmed"), run.reason,
                                     connectionFacts(m_services.control.state(), m_services.core));
    log(run,
        QStringLiteral("live update failed, keeping the last confirmed bypass set (active tunnel preserved); "
                       "scheduling a bounded zero-disruption retry"));
    scheduleBypassRetry(run.reason, true);
}

Task<bool> BypassReconcile::update(QString reason, QStringList addresses) {
    addresses.sort();
    const QString start = QStringLiteral("[NativeCore] Bypass reconcile (%1): ").arg(reason);
    std::optional<int> status;
    try {
        status = co_await m_services.changes.apply(
            [&](std::stop_token stop) { return m_services.bindings.updateNativeTunBypass(addresses, stop); });
        if (status != 0)
            m_services.log(start + QStringLiteral("live FFI apply returned %1 (may_have_mutated=%2)")
                                       .arg(*status)
                                       .arg(jsonText(TunSession::mayHaveMutated(*status))));
    } catch (const std::exception&) {
        m_services.log(start + QStringLiteral("apply threw ") + errorTypeName(std::current_exception()));
    }
    m_services.session.noteAnswer(status);
    co_return status == 0;
}

void BypassReconcile::settle(Lists lists) {
    m_services.session.nodeAddresses = std::move(lists.node);
    m_services.session.serviceAddresses = std::move(lists.service);
    m_retries = 0;
}

Task<std::shared_ptr<const void>> BypassReconcile::openForBatch(QStringList hosts) {
    co_await m_runs.add(afterOthers); // what another batch has opened may be closing
    TunSession& session = m_services.session;
    // Also without a tunnel: one may begin meanwhile.
    const QStringList baseline = session.baseline ? *session.baseline : QStringList();
    const QStringList added = m_services.bypass.filterForCore(hosts, QStringLiteral("latency-batch"));
    // What another batch has opened closes with that one, so it counts again here.
    if (without(added, without(baseline, session.batchExtras)).isEmpty())
        co_return nullptr;
    session.batchExtras += added;
    m_services.log(QStringLiteral("[NativeCore] latency-batch bypass extension: +%1 IPs (total extras=%2, "
                                  "baseline=%3)")
                       .arg(added.size())
                       .arg(session.batchExtras.size())
                       .arg(baseline.size()));
    std::shared_ptr<const void> opening(this, [this, added](const void*) { closeBatch(added); });
    co_await reconcileBypass(QStringLiteral("latency-batch-enter"));
    co_return opening;
}

bool BypassReconcile::isPastTunnel(const QString& address) const {
    const std::shared_ptr<const QStringList>& baseline = m_services.session.baseline;
    return !baseline || baseline->contains(address) || TunBypass::isPrivateRangeEntry(address);
}

void BypassReconcile::closeBatch(const QStringList& addresses) {
    TunSession& session = m_services.session;
    for (const QString& address : addresses)
        session.batchExtras.removeOne(address);
    m_services.log(
        QStringLiteral("[NativeCore] latency-batch bypass extension exit: -%1 IPs (remaining extras=%2)")
            .arg(addresses.size())
            .arg(session.batchExtras.size()));
    reconcileBypass(QStringLiteral("latency-batch-exit")).detach();
}

} // namespace vossik
