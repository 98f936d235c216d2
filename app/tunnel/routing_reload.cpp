/*
 * Replaces the routing rules of a running core, one update at a time. `request` marks an update as
 * due and joins the flight in `m_updates`; `runAll` repeats `update` as long as the mark has been
 * set again, and `update` turns an exception from `reload` into a logged false. `reload` fetches
 * the rules first, then takes the connection lock, checks what may have changed meanwhile, builds
 * the section on a worker and hands it to the core.
 */
#include "tunnel/routing_reload.h"

#include "base/async/worker.h"
#include "foundation/redaction.h"
#include "identity/request_scope.h"
#include "proxy_config/rule_expressions.h"

namespace vossik {

RoutingReload::RoutingReload(const TunnelSurroundings& around, ConnectionControl& control,
                             ConnectConfiguration& configuration, CoreChanges& changes,
                             const ReadableRules& readableRules)
    : m_around(around)
    , m_control(control)
    , m_configuration(configuration)
    , m_changes(changes)
    , m_readableRules(readableRules) {}

Task<bool> RoutingReload::request() {
    // Set before joining, so that a run already under way finds the mark at its next turn.
    m_isDue = true;
    return m_updates.run([this] { return runAll(); });
}

Task<bool> RoutingReload::runAll() {
    bool isCurrent = true;
    // The mark is cleared before the update, not after it, or a request made during the update
    // would be lost. Three requests during one update cause one more, and the last result counts
    // for all.
    while (std::exchange(m_isDue, false))
        isCurrent = co_await update();
    m_updates.forget(); // who asks from now on needs another
    co_return isCurrent;
}

Task<bool> RoutingReload::update() {
    // A connection that is being made may have the former rules.
    if (!m_control.state().isRunning && !m_control.lock.isHeld())
        co_return true;
    try {
        co_return co_await reload();
    } catch (const std::exception&) {
        log(QStringLiteral("Routing-only hot reload failed; live tunnel preserved: ") +
            redactSensitiveText(std::current_exception()));
    }
    co_return false;
}

Task<bool> RoutingReload::reload() {
    // The rules may have to be fetched, and nobody who disconnects meanwhile may wait for that.
    const RequestScope scope(m_around.session, m_around.airport);
    std::optional<RoutingRulesPack> rules = co_await m_around.rules.load();
    QList<UserRuleGroup> groups = co_await m_configuration.activeRuleSubscriptions();
    const Lock::Guard guard = co_await m_control.lock.acquire();
    // The connection may have ended during the fetch or the wait for the lock; then no core needs
    // the rules.
    if (!m_control.state().isRunning)
        co_return true;
    if (!scope.isCurrent()) {
        log(QStringLiteral("Routing hot reload fenced by account/airport change"));
        co_return false;
    }
    const std::optional<Json> capabilities = m_around.capabilities.runtimeCapabilities(false);
    if (!m_around.core.functions().vlk_reload_routing || !routingCapabilities(capabilities).hotReload) {
        log(QStringLiteral(
            "Routing update deferred: loaded core does not advertise routing-only hot reload; active "
            "tunnel is preserved"));
        co_return false;
    }
    const RoutingSettings settings =
        m_configuration.routing(std::move(rules), std::move(groups), capabilities);
    const bool hasChainExit = m_control.state().chainExitActive;
    const QStringList unreadable = m_readableRules.unreadable();
    const QString routing = co_await onWorker([settings, hasChainExit, unreadable] {
        Json section = buildRouting(settings, hasChainExit, [](const QString&) {});
        // Nothing that the user blocks is let through unseen: with it, the core refuses them all.
        if (!blockingAmong(unreadable, settings.userRuleGroups))
            removeExpressions(section, unreadable);
        return jsonText({{"R", std::move(section)}});
    });
    // The lambda may refer to locals because this coroutine stays suspended, with its frame alive,
    // until `apply` has finished.
    if (co_await m_changes.apply(
            [&](std::stop_token stop) { return m_around.core.reloadRouting(routing, stop); }) != 0) {
        log(QStringLiteral("Routing candidate rejected; live table preserved: ") +
            redactSensitiveText(m_around.core.lastError().value_or(QStringLiteral("unknown core error"))));
        co_return false;
    }
    // Asked a second time, since the account can also change while the section is built and
    // applied.
    if (scope.isCurrent())
        co_return true;
    log(QStringLiteral(
        "Routing reload completed across an account/airport boundary; caller must not publish success"));
    co_return false;
}

} // namespace vossik
