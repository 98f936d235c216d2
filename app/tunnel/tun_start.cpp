#include "tunnel/tun_start.h"

#include "foundation/redaction.h"

namespace vossik {

namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr seconds startLimit(30);

} // namespace

TunStart::TunStart(Services services)
    : m_services(std::move(services)) {}

Task<TunStart::Preparation> TunStart::prepare(ServerNode node) {
    const auto begin = m_services.clock.steady();
    const QString fingerprint = m_services.addresses.controlPlaneFingerprint();
    const Task<ServerNode> resolving = m_services.addresses.resolveNode(node);
    const QStringList serviceAddresses = co_await m_services.addresses.initialControlPlaneBypass();
    co_return Preparation{co_await resolving, serviceAddresses, fingerprint, begin};
}

std::optional<QString> TunStart::refusal(const ServerNode& wanted, const Preparation& preparation) const {
    if (!TunBypass::isAddress(wanted.server()) && !TunBypass::isAddress(preparation.node.server())) {
        log(QStringLiteral(
                "Desktop TUN refused unresolved proxy node \"%1\"; avoiding kernel startup DNS stall")
                .arg(wanted.name()));
        return QStringLiteral(
                   "Cannot start TUN: failed to resolve node \"%1\" to an IP address. Try another node or "
                   "check DNS.")
            .arg(wanted.name());
    }
    if (!TunBypass::isIpv4(preparation.node.server()))
        return QStringLiteral("Cannot start Windows TUN: node \"%1\" has no IPv4 address for a bypass route.")
            .arg(wanted.name());
    return std::nullopt;
}

void TunStart::fail(const QString& error, const QString& line) {
    m_services.control.set(&ConnectionState::lastErrorMessage, error);
    log(redactSensitiveText(line)); // the core may quote what it was given
}

Task<QStringList> TunStart::serviceAddresses(Preparation preparation) {
    const bool isFresh = m_services.clock.steady() - preparation.begin <= seconds(5) &&
                         m_services.addresses.controlPlaneFingerprint() == preparation.fingerprint;
    co_return isFresh ? preparation.serviceAddresses
                      : co_await m_services.addresses.initialControlPlaneBypass();
}

Task<bool> TunStart::startNativeDesktopTun(Preparation preparation, std::uint64_t epoch) {
    const CoreFunctions& core = m_services.bindings.functions();
    if (!core.vlk_tun_native_start || !core.vlk_tun_native_stop) {
        fail(
            QStringLiteral("Desktop TUN is not available in this app version. Update the app and try again."),
            QStringLiteral("Native desktop TUN requested, but current core has no TUN FFI"));
        co_return false;
    }
    const ServerNode node = preparation.node;
    const Task<QStringList> findingNode = m_services.addresses.ofNode(node);
    const QStringList ofService = co_await serviceAddresses(std::move(preparation));
    const QStringList ofNode = co_await findingNode;
    const QStringList dns = m_services.bypass.dnsBypassAddresses();
    const QStringList list =
        m_services.bypass.filterForCore(ofNode + ofService + dns, QStringLiteral("native desktop TUN start"));
    log(QStringLiteral("Starting native desktop TUN with bypass IPs: %1 (node=%2, control_plane=%3, dns=%4)")
            .arg(shownList(list))
            .arg(ofNode.size())
            .arg(ofService.size())
            .arg(dns.size()));

    const QString target =
        QStringLiteral("%1://%2:%3").arg(node.type(), node.server(), QString::number(node.port()));
    const Outcome outcome = co_await startNativeTunWithTimeout(list, target);
    if (outcome.status == 0) {
        m_services.session.begin(list, ofNode, ofService, epoch);
        m_services.control.set(&ConnectionState::isTunActive, true);
        log(QStringLiteral("Native desktop TUN started successfully"));
        co_return true;
    }
    const std::optional<QString> error = outcome.coreError ? outcome.coreError : m_services.core.lastError();
    fail(error ? QStringLiteral("Failed to start desktop TUN mode: ") + *error
               : QStringLiteral("Failed to start desktop TUN mode (code: %1)").arg(outcome.status),
         QStringLiteral("Native desktop TUN start failed: %1").arg(outcome.status) +
             (error ? QStringLiteral(" | core_error=") + *error : QString()));
    co_return false;
}

Task<TunStart::Outcome> TunStart::startNativeTunWithTimeout(QStringList addresses, QString target) {
    const CoreFunctions& core = m_services.bindings.functions();
    const bool canPoll = core.vlk_tun_probe && core.vlk_tun_native_start_async &&
                         core.vlk_tun_native_start_status && core.vlk_tun_native_start_forget;
    if (!canPoll)
        return startBlocking(std::move(addresses), std::move(target));
    return startPolled(std::move(addresses), std::move(target));
}

Task<TunStart::Outcome> TunStart::startBlocking(QStringList addresses, QString target) {
    const Task<int> starting = m_services.bindings.startNativeTun(addresses);
    starting.ignoreFailure(); // after the limit
    if (const std::optional<int> status = co_await waitAtMost(m_services.clock, starting, startLimit))
        co_return Outcome{*status, {}};
    fail(QStringLiteral(
             "TUN startup timed out after 30s. The Wintun driver install may be waiting on a Windows "
             "confirmation prompt hidden behind another window. Please disable then re-enable TUN mode and "
             "try again, or switch to System Proxy mode."),
         QStringLiteral(
             "Native desktop TUN start timed out after 30s (sync fallback path; consider upgrading vlkcore "
             "to v2.8.11+ for the non-blocking async API)"));
    m_services.reports.coreFailure(
        QStringLiteral("native_tun_start_timeout"),
        QStringLiteral("startNativeTun did not return within 30s for %1 (bypass=%2 IPs, sync path)")
            .arg(target)
            .arg(addresses.size()));
    co_return Outcome{};
}

bool TunStart::isBlockedByProbe(const QString& target) {
    const std::optional<Json> probe = m_services.bindings.probeTun();
    if (!probe)
        return false;
    if (boolOf(member(*probe, "can_start")).value_or(true)) {
        log(QStringLiteral("vlk_tun_probe ok; proceeding with async start"));
        return false;
    }
    QStringList errors;
    if (const Json* list = member(*probe, "errors"); list && list->is_array())
        for (const Json& error : *list)
            errors += textForm(error);
    const QString all = errors.join(QStringLiteral("; "));
    const QString message =
        errors.isEmpty()
            ? QStringLiteral("TUN pre-flight failed (probe reported can_start=false with no errors)")
            : QStringLiteral("TUN pre-flight failed: ") + all;
    fail(message, QStringLiteral("vlk_tun_probe reported can_start=false: ") + message);
    m_services.reports.coreFailure(QStringLiteral("native_tun_probe_blocked"),
                                   QStringLiteral("probe denied start for %1: %2").arg(target, all));
    return true;
}

Task<TunStart::Outcome> TunStart::startPolled(QStringList addresses, QString target) {
    if (isBlockedByProbe(target))
        co_return Outcome{};
    const std::int64_t task = m_services.bindings.startNativeTunAsync(addresses);
    if (task <= 0) {
        fail(QStringLiteral("TUN async start refused (task_id=%1; check bypass JSON or core version)")
                 .arg(task),
             QStringLiteral("startNativeTunAsync refused: task_id=%1").arg(task));
        co_return Outcome{};
    }
    const auto begin = m_services.clock.steady();
    const Task<int> polling = poll(task);
    co_await polling.end();
    const auto duration = m_services.clock.steady() - begin;
    // The error of the core is read before anything else is asked of it.
    std::exception_ptr failure;
    Outcome outcome;
    try {
        outcome = judge(task, co_await polling, duration, target);
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    m_services.bindings.forgetNativeTunStart(task);
    if (failure)
        std::rethrow_exception(failure);
    co_return outcome;
}

// 0 when the core has not come to an end within the time.
Task<int> TunStart::poll(std::int64_t task) {
    const auto end = m_services.clock.steady() + startLimit;
    for (milliseconds pause(20);; pause = std::min(pause * 2, milliseconds(200))) {
        if (const int status = m_services.bindings.nativeTunStartStatus(task))
            co_return status;
        const auto left = std::chrono::duration_cast<milliseconds>(end - m_services.clock.steady());
        if (left <= milliseconds(0))
            co_return 0;
        co_await m_services.clock.sleep(std::min(pause, left));
    }
}

TunStart::Outcome TunStart::judge(std::int64_t task, int status, std::chrono::nanoseconds duration,
                                  const QString& target) {
    if (status == 1) {
        log(QStringLiteral("startNativeTunAsync(task=%1) succeeded after %2ms")
                .arg(task)
                .arg(duration / milliseconds(1)));
        return Outcome{0, {}};
    }
    if (status == 0) {
        fail(QStringLiteral("TUN startup polling timed out after 30s (async path; cleanup requested)"),
             QStringLiteral(
                 "startNativeTunAsync polling timed out after 30s for task=%1; full Core stop required")
                 .arg(task));
        m_services.reports.coreFailure(
            QStringLiteral("native_tun_start_timeout"),
            QStringLiteral("async TUN status never reached terminal within 30s for ") + target);
        return Outcome{};
    }
    const std::optional<QString> error = status == -1 ? m_services.core.lastError() : std::nullopt;
    const QString detail = status == -2 ? QStringLiteral("invalid task_id (forgotten or never accepted)")
                                        : error.value_or(QString());
    fail(detail.isEmpty() ? QStringLiteral("TUN async start failed (status=%1)").arg(status)
                          : QStringLiteral("TUN async start failed: ") + detail,
         QStringLiteral("startNativeTunAsync(task=%1) terminal status=%2, last_error=%3")
             .arg(task)
             .arg(status)
             .arg(detail));
    return Outcome{-1, error};
}

} // namespace vossik
