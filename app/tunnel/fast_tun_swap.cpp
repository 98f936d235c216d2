#include "tunnel/fast_tun_swap.h"

#include "proxy_config/outbound_list.h"
#include "tunnel/egress/in_place_switch.h"

namespace vossik {

namespace {

// What must hold for a swap that nobody notices.
bool supportsRulePreservingSwap(const std::optional<Json>& capabilities) {
    const Json* swap = capabilities ? member(*capabilities, "rule_preserving_outbound_swap") : nullptr;
    return swap && intOf(member(*swap, "schema_version")) == 1 &&
           boolOf(member(*swap, "preserves_routing")).value_or(false) &&
           boolOf(member(*swap, "preserves_existing_flows")).value_or(false) &&
           boolOf(member(*swap, "connection_session_id")).value_or(false);
}

Json outboundOf(const ServerNode& node) {
    Json outbound = buildOutboundList(node, std::nullopt)[0];
    if (textOf(member(outbound, "t")) != QStringLiteral("p0") || outbound.contains("proxySettings"))
        throw StateError(QStringLiteral("the node has no plain outbound"));
    return outbound;
}

} // namespace

FastTunSwap::FastTunSwap(Services services)
    : m_services(std::move(services)) {}

bool FastTunSwap::coreCanSwap() {
    const CoreFunctions& core = m_services.bindings.functions();
    if (!core.vlk_set_active_outbound || !core.vlk_swap_outbound)
        return false;
    const std::optional<Json> capabilities = m_services.capabilities.presentCapabilities();
    // A core that keeps a journal of its switches must have none open.
    const auto keepsJournal = core.vlk_transactional_egress_build_capability_v1;
    if (keepsJournal && keepsJournal() == 1 &&
        !(m_services.recovery.isConnectGateArmed() && isTransactionalEgressSwitchSupported(capabilities)))
        return false;
    return supportsRulePreservingSwap(capabilities) &&
           !tunFailureText(m_services.capabilities.runtimeStatus());
}

bool FastTunSwap::isPossible() {
    const ConnectionState& state = m_services.control.state();
    return state.isRunning && state.isTunActive && state.activeTunnelMode == TunnelMode::tun &&
           !state.chainExitActive && state.activeNode && !state.connectionSessionId.isEmpty() &&
           m_services.session.isCertain() && coreCanSwap();
}

Task<bool> FastTunSwap::run(ConnectRequest request) {
    std::optional<SwitchHostPlan> plan;
    Json target;
    Json current;
    try {
        if (!isPossible())
            co_return false;
        current = outboundOf(*m_services.control.state().activeNode); // gone when a disconnect comes between
        if (co_await m_services.nodeRoutes.chainExit(
                outboundChainCapabilities(m_services.capabilities.runtimeCapabilities(false))))
            co_return false;
        if (co_await m_services.hosts.entryPoolInvolved(request.node)) {
            log(QStringLiteral(
                "fast TUN swap refused: entry-pool member is not durably pinned; using full restart"));
            co_return false;
        }
        plan = co_await m_services.hosts.prepareSwitchHosts(request.node);
        if (!plan)
            co_return false;
        target = outboundOf(plan->targetNode);
    } catch (const std::exception&) {
        log(QStringLiteral("fast TUN preparation failed: ") + errorTypeName(std::current_exception()));
        co_return false;
    }
    if (!co_await m_services.hosts.applyHostBypass(*plan))
        co_return false;
    if (co_await m_services.hosts.entryPoolInvolved(plan->targetNode)) {
        log(QStringLiteral(
            "fast TUN swap aborted: entry-pool mapping changed during host preparation; restoring "
            "routes and using full restart"));
        co_await m_services.hosts.restoreHostBypass(*plan,
                                                    QStringLiteral("fast-swap-entry-pool-mapping-changed"));
        co_return false;
    }
    m_services.hosts.keep(*plan);

    const QString session = request.connectionSessionId.isEmpty()
                                ? m_services.control.state().connectionSessionId
                                : request.connectionSessionId;
    if (!co_await swapWithRollback(target, session, current)) {
        log(QStringLiteral("fast TUN swap not confirmed; using owned full restart"));
        co_return false;
    }
    m_services.control.change([&](ConnectionState& state) {
        state.activeNode = state.effectiveNode = plan->targetNode;
        state.connectionSessionId = session;
        state.lastErrorMessage.reset();
    });
    log(QStringLiteral("fast TUN swap committed; adapter/routes/rules preserved"));
    co_return true;
}

Task<bool> FastTunSwap::swapWithRollback(Json target, QString targetSession, Json current) {
    try {
        if (co_await send(std::move(target), std::move(targetSession)) == 0)
            co_return true;
        co_await send(std::move(current), m_services.control.state().connectionSessionId);
    } catch (const std::exception&) {
        log(QStringLiteral("fast TUN swap failed: ") + errorText(std::current_exception()));
    }
    co_return false;
}

Task<int> FastTunSwap::send(Json outbound, QString session) {
    outbound["connection_session_id"] = std::move(session);
    return m_services.changes.apply(
        [&](std::stop_token) { return m_services.bindings.swapOutbound(jsonText(outbound)); });
}

std::optional<QString> tunFailureText(const std::optional<Json>& runtimeStatus) {
    const Json* plane = runtimeStatus ? member(*runtimeStatus, "tun_data_plane") : nullptr;
    if (!plane || intOf(member(*plane, "schema_version")) != 1)
        return std::nullopt;
    const std::optional<QString> state = textOf(member(*plane, "state"));
    if (state == QStringLiteral("inactive"))
        return QStringLiteral("Core has no active TUN data plane");
    if (state != QStringLiteral("failed"))
        return std::nullopt;
    const QString error = textOf(member(*plane, "error")).value_or(QString());
    return error.trimmed().isEmpty() ? QStringLiteral("Core TUN data-plane task exited unexpectedly") : error;
}

} // namespace vossik
