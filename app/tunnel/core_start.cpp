/*
 * Takes one connection through the start of the core, the question whether the service allows it,
 * and the health check of its local ports. Failures are logged, reported and put into the state,
 * and the core is stopped through stopCore, which picks a full cleanup in TUN mode and a plain
 * stop otherwise. The wish is asked again after waits, because the connection may have been given
 * up meanwhile, and then no error is set. queryInboundListeners has to run before checkHealth,
 * which reads the ports it stored.
 */
#include "tunnel/core_start.h"

#include "foundation/redaction.h"
#include "proxy_config/inbound_section.h"
#include "tunnel/connect_diagnosis.h"
#include "tunnel/connect_error.h"

namespace vossik {

namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

} // namespace

CoreStart::CoreStart(Services services)
    : m_services(std::move(services)) {}

// The library has to be loaded before its capabilities can be asked for; one that does not load
// counts as not supporting the rules.
Task<bool> CoreStart::supportsTunRules(bool isVerbose) {
    if (!co_await m_services.around.core.initialize())
        co_return false;
    co_return routingCapabilities(m_services.around.capabilities.runtimeCapabilities(isVerbose))
        .tunRuleRouting;
}

// Has to run before the core starts, since a running one may refuse the change. A refusal is only
// logged, and the start goes on. A setting that was never made counts as false.
void CoreStart::setUdpPolicy() {
    const TunnelSurroundings& around = m_services.around;
    const CoreFunctions& core = around.core.functions();
    if (!core.vlk_set_udp_fail_loud || !core.vlk_get_udp_fail_loud)
        return;
    const bool isLoud = around.settings.current().udpFailLoud.value_or(false);
    if (const int result = around.core.setUdpFailLoud(isLoud))
        log(QStringLiteral("setUdpFailLoud(%1) returned %2 — engine may already be running; continuing with "
                           "previous kernel policy")
                .arg(isLoud ? QStringLiteral("true") : QStringLiteral("false"))
                .arg(result));
}

Task<bool> CoreStart::start(ServerNode node, ConnectConfiguration::Result configuration, ConnectWish wish) {
    ReadableRules& rules = m_services.readableRules;
    co_await m_services.changes.settle();
    QString text = co_await rules.of(configuration.text, configuration.userGroups);
    // Nothing has been started yet, so there is nothing to stop.
    if (!wish.isWanted())
        co_return false;
    m_services.logBridge.startLogBridge(CoreLogBridge::From::lastCopied);
    setUdpPolicy();
    const auto begin = m_services.around.clock.steady();
    std::optional<int> status = co_await m_services.core.start(text);
    // One more try, and only if the rules have changed since the text was made. No status counts
    // as 0 here, so a start that timed out is not repeated while it still runs: a status of 5 with
    // changed rules starts again, none goes on to reportTimeout.
    if (status.value_or(0) != 0 && co_await rules.haveChanged(text, wish)) {
        text = co_await rules.of(text, configuration.userGroups);
        if (wish.isWanted())
            status = co_await m_services.core.start(text);
    }
    // A timeout does not leave here even when nobody wants the connection, because its start still
    // runs and reportTimeout has to stop the core.
    if (status.value_or(0) != 0 && !wish.isWanted())
        co_return false;
    if (!status) {
        co_await reportTimeout(node, wish);
        co_return false;
    }
    // After a second try this covers both starts and the look at the rules between them.
    m_services.around.log(QStringLiteral("[NativeCore.bench] vlk_begin duration_ms=%1 result=%2 protocol=%3")
                              .arg((m_services.around.clock.steady() - begin) / milliseconds(1))
                              .arg(*status)
                              .arg(node.type()));
    if (*status != 0)
        co_await reportStatus(*status, node);
    co_return *status == 0;
}

Task<> CoreStart::reportTimeout(ServerNode node, ConnectWish wish) {
    log(QStringLiteral("vlk_begin timed out after 30s — core may be stuck in REALITY handshake retry against "
                       "unreachable node"));
    report("core_start_timeout",
           QStringLiteral(
               "Rust core start() hung past 30s for %1 (likely server-side REALITY rejection or network "
               "blackhole)")
               .arg(addressOf(node)));
    // Comes before the question about the wish: the start that was given up could still bring the
    // core up.
    co_await stopCore();
    if (!wish.isWanted())
        co_return; // the disconnect tells what is left
    setError(QStringLiteral(
        "Connection timed out after 30s. The selected node may be unreachable — try another node."));
}

Task<> CoreStart::reportStatus(int status, ServerNode node) {
    const std::optional<Json> runtimeStatus = m_services.around.capabilities.runtimeStatus();
    // Taken once and kept, because lastError hands out the text of a failed start only the first
    // time. The log, the report and the state's error below all need it.
    const std::optional<QString> error = m_services.core.lastError();
    // The log and the report get the redacted text, while the bucket is looked up in the text as
    // the core gave it.
    const QString suffix = error ? QStringLiteral(" | core_error=") + redactSensitiveText(*error) : QString();
    const std::optional<QString> bucket = error ? tarrickErrorKey(*error) : std::nullopt;
    log(QStringLiteral("Rust core start() returned %1").arg(status) + suffix +
        (bucket ? QStringLiteral(" | bucket=") + *bucket : QString()));
    // A failed status does not prove that nothing runs, so the core itself is asked.
    if (m_services.core.reportsRunning())
        co_await stopCore();
    // Needed here as well, since stopCore is skipped when nothing runs, and in TUN mode it does
    // not end the bridge itself.
    m_services.logBridge.stopLogBridge();
    report("core_start_failed",
           QStringLiteral("Rust core start() returned %1 for %2").arg(status).arg(addressOf(node)) + suffix);
    setError(m_services.around.reports.describeStartFailure(
        error, QStringLiteral("Rust core start failed (code: %1)").arg(status), runtimeStatus));
}

Task<bool> CoreStart::obeyService(ServerNode node) {
    ServiceKillSwitch& killSwitch = m_services.around.serviceKillSwitch;
    // Held across the recovery, and let go only after isEngaged was read, so that the answer still
    // holds when it is used.
    std::shared_ptr<const void> heldBack = killSwitch.holdBack();
    identify(node, u"bundle identity recovery failed: ");
    // Stays empty when the recovery throws or takes too long; false means that it ended without
    // restoring the state.
    std::optional<bool> isRestored;
    // Set beforehand for the timeout, which throws nothing; a real exception replaces it.
    std::exception_ptr failure = std::make_exception_ptr(TimeoutError(QStringLiteral("no answer within 8s")));
    try {
        const Task<bool> recovery = killSwitch.recover();
        recovery.ignoreFailure();
        isRestored = co_await waitAtMost(m_services.around.clock, recovery, seconds(8));
    } catch (const std::exception&) {
        failure = std::current_exception();
    }
    if (!isRestored)
        log(QStringLiteral("bundle recovery timed out or failed: ") + errorText(failure));
    const bool isEngaged = killSwitch.isEngaged();
    heldBack.reset(); // without a wait since then, in which it could engage unseen
    // Only a plain false refuses here. With the kill switch not engaged, a recovery without an
    // answer lets the connection go on, while false stops the core and is reported. An engaged
    // kill switch refuses whatever the recovery gave.
    if (!isEngaged && isRestored.value_or(true))
        co_return true;

    co_await stopCore();
    if (isEngaged) {
        m_services.control.set(&ConnectionState::isPausedByService, true);
        setError(pausedByServiceText(killSwitch.reason()));
    } else {
        const QString text = QStringLiteral("Bundle runtime state could not be restored before connection");
        setError(text);
        report("bundle_recovery_failed", text);
    }
    co_return false;
}

// A standard exception ends in the log, so a failure to identify does not end the connection.
void CoreStart::identify(const ServerNode& node, QStringView failure) {
    try {
        m_services.around.serviceKillSwitch.identify(node, m_services.around.airport.effectiveAirportId());
    } catch (const std::exception&) {
        log(failure.toString() + errorText(std::current_exception()));
    }
}

// Reads the cached capabilities. A missing block, a list that is no array and entries that cannot
// be parsed all end in fewer ports or none, not in a failure.
void CoreStart::queryInboundListeners() {
    QStringList shown;
    QList<int> ports;
    const std::optional<Json> capabilities = m_services.around.capabilities.cachedCapabilities();
    const Json* family = capabilities ? member(*capabilities, "inbound_family") : nullptr;
    const Json* listeners = family ? member(*family, "active_listeners") : nullptr;
    if (listeners && listeners->is_array())
        for (const Json& element : *listeners)
            if (const std::optional<ListenerSummary> listener = parseListenerSummary(element)) {
                ports += listener->port;
                shown += QStringLiteral("%1@%2:%3(%4)")
                             .arg(listener->tag, listener->addr, QString::number(listener->port),
                                  listener->protocol);
            }
    // Replaced even by an empty list, so that checkHealth does not look at ports of an earlier
    // core.
    m_listenerPorts = ports;
    const ConnectionState& state = m_services.control.state();
    if (ports.isEmpty())
        log(QStringLiteral(
                "No inbound_family block from kernel (pre-v2.17.18 or empty active_listeners) - falling "
                "back to hardcoded [SOCKS=%1, HTTP=%2] for health check")
                .arg(state.socksPort)
                .arg(state.httpPort));
    else
        log(QStringLiteral("Discovered %1 active inbound listener(s): %2")
                .arg(ports.size())
                .arg(shown.join(QStringLiteral(", "))));
}

Task<CoreStart::Health> CoreStart::checkHealth(bool hasSocks) {
    const ConnectionState& state = m_services.control.state();
    // HTTP is always required, SOCKS only if the connection has it: with HTTP on 21081 and SOCKS
    // on 21080 that is {21081, 21080}, or just {21081}.
    Health health{.required =
                      hasSocks ? QList<int>{state.httpPort, state.socksPort} : QList<int>{state.httpPort},
                  .candidates = localListenerPorts(m_listenerPorts, state.socksPort, state.httpPort)};
    health.result = co_await m_services.healthCheck.run(health.required, health.candidates);
    co_return health;
}

Task<> CoreStart::giveUp(Health health, ServerNode node, ConnectWish wish) {
    // Read before the stop, after which it would no longer describe the core that failed the
    // check.
    const std::optional<Json> runtimeStatus = m_services.around.capabilities.runtimeStatus();
    log(QStringLiteral("Health check failed, stopping core"));
    co_await stopCore();
    if (!wish.isWanted())
        co_return; // a disconnect has stopped it
    report("health_check_failed",
           QStringLiteral("Core health check failed on required ports %1 (optional candidates %2) after 10s. "
                          "Protocol: %3, Address: %4:%5")
               .arg(joined(health.required), joined(health.candidates), node.type(), node.server())
               .arg(node.port()));
    setError(m_services.around.reports.describeStartFailure(
        health.result.coreError, QStringLiteral("Core health check failed or startup timed out"),
        runtimeStatus));
}

// In TUN mode the caller waits up to 5 s for the cleanup and then goes on, whether or not that has
// finished. Otherwise a cleanup is scheduled only if the stop is not confirmed, for example at -1
// while the core still says 2.
Task<> CoreStart::stopCore() {
    if (m_services.control.state().isTunActive) {
        // More than the core has to go.
        const Task<StopOutcome> cleanup = m_services.cleanup.startCleanup();
        cleanup.ignoreFailure();
        co_await LimitedAwaiter(m_services.around.clock, cleanup, seconds(5));
        co_return;
    }
    const int status = co_await m_services.core.stopWithinLimit();
    m_services.logBridge.stopLogBridge();
    if (!m_services.core.confirmsStop(status))
        m_services.cleanup.schedule();
}

QString addressOf(const ServerNode& node) {
    return QStringLiteral("%1://%2:%3").arg(node.type(), node.server(), QString::number(node.port()));
}

QString joined(const QList<int>& ports) {
    QStringList texts;
    for (const int port : ports)
        texts += QString::number(port);
    return texts.join(QStringLiteral(", "));
}

} // namespace vossik
