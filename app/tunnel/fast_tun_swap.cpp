#include "tunnel/fast_tun_swap.h"

#include "proxy_config/outbound_list.h"
#include "tunnel/core_answer.h"

namespace vossik {

namespace {

// What must hold for a swap that nobody notices.
bool preservesConnections(const std::optional<Json>& capabilities) {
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
    // A core that keeps a journal of its ways out is switched through that alone.
    if (core.vlk_transactional_egress_switch && core.vlk_transactional_egress_build_capability_v1 &&
        core.vlk_transactional_egress_build_capability_v1() == 1)
        return false;
    return preservesConnections(m_services.capabilities.presentCapabilities()) &&
           !tunFailureText(m_services.capabilities.runtimeStatus());
}

bool FastTunSwap::isPossible() {
    const ConnectionState& state = m_services.control.state();
    return state.isRunning && state.isTunActive && state.tunnelMode == TunnelMode::tun &&
           !state.hasChainExit && state.node && !state.connectionSessionId.isEmpty() &&
           m_services.session.baseline && coreCanSwap();
}

Task<bool> FastTunSwap::isPoolInvolved(std::optional<ServerNode> target) {
    const ConnectionState state = m_services.control.state();
    for (const std::optional<ServerNode>& node : {state.node, state.effectiveNode, target})
        if (node && co_await m_services.nodeRoutes.isPoolMember(*node))
            co_return true;
    co_return false;
}

Task<bool> FastTunSwap::run(ConnectRequest request) {
    std::optional<Plan> plan;
    Json target;
    Json current;
    try {
        if (!isPossible() || co_await m_services.nodeRoutes.chainExit(outboundChainCapabilities(
                                 m_services.capabilities.runtimeCapabilities(false))))
            co_return false;
        if (co_await isPoolInvolved(request.node)) {
            log(QStringLiteral(
                "fast TUN swap refused: entry-pool member is not durably pinned; using full restart"));
            co_return false;
        }
        plan = co_await prepare(request.node);
        if (!plan)
            co_return false;
        target = outboundOf(plan->target);
        current = outboundOf(*m_services.control.state().node);
    } catch (const std::exception&) {
        log(QStringLiteral("fast TUN preparation failed: ") + errorTypeName(std::current_exception()));
        co_return false;
    }
    if (!m_services.epoch.isCurrent(request.epoch) || !co_await open(*plan))
        co_return false;
    if (!m_services.epoch.isCurrent(request.epoch)) {
        co_await close(*plan, QStringLiteral("fast-swap-epoch-changed"));
        co_return false;
    }
    if (co_await isPoolInvolved(plan->target)) {
        log(QStringLiteral(
            "fast TUN swap aborted: entry-pool mapping changed during host preparation; restoring "
            "routes and using full restart"));
        co_await close(*plan, QStringLiteral("fast-swap-entry-pool-mapping-changed"));
        co_return false;
    }
    m_services.session.nodeAddresses = together(m_services.session.nodeAddresses, plan->addresses);

    const QString session = request.connectionSessionId.isEmpty()
                                ? m_services.control.state().connectionSessionId
                                : request.connectionSessionId;
    if (!swap(target, session, current)) {
        log(QStringLiteral("fast TUN swap not confirmed; using owned full restart"));
        co_return false;
    }
    m_services.control.change([&](ConnectionState& state) {
        state.node = state.effectiveNode = plan->target;
        state.connectionSessionId = session;
        state.lastError.reset();
    });
    log(QStringLiteral("fast TUN swap committed; adapter/routes/rules preserved"));
    co_return true;
}

bool FastTunSwap::swap(const Json& target, const QString& targetSession, const Json& current) {
    const auto send = [this](Json outbound, const QString& session) {
        outbound["connection_session_id"] = session;
        return m_services.bindings.swapOutbound(jsonText(outbound));
    };
    if (send(target, targetSession) == 0)
        return true;
    send(current, m_services.control.state().connectionSessionId);
    return false;
}

Task<std::optional<FastTunSwap::Plan>> FastTunSwap::prepare(ServerNode node) {
    const ServerNode target =
        co_await m_services.addresses.resolveNode(co_await m_services.nodeRoutes.mapToEntry(node));
    const QStringList addresses = co_await m_services.addresses.ofNode(target);
    if (!m_services.session.baseline || addresses.isEmpty()) {
        m_services.control.set(&ConnectionState::lastError,
                               QStringLiteral("transactional_tun_target_unresolved"));
        log(QStringLiteral(
            "TUN in-place switch refused: target endpoint could not be resolved without releasing the "
            "current tunnel"));
        co_return std::nullopt;
    }
    const QStringList before = *m_services.session.baseline;
    co_return Plan{target, addresses, before, together(before, addresses)};
}

Task<std::optional<int>> FastTunSwap::update(QStringList addresses, QString stage) {
    addresses.sort();
    try {
        co_return co_await answerWithin(longestCoreChange, m_services.clock,
                                        m_services.bindings.updateNativeTunBypass(addresses));
    } catch (const std::exception&) {
        log(QStringLiteral("TUN in-place bypass %1 threw %2")
                .arg(stage, errorTypeName(std::current_exception())));
    }
    co_return std::nullopt;
}

Task<bool> FastTunSwap::open(Plan plan) {
    const qsizetype additions = plan.additions().size();
    if (additions == 0)
        co_return true;
    const std::optional<int> status = co_await update(plan.after, QStringLiteral("apply"));
    if (status != 0) {
        if (status)
            log(QStringLiteral("TUN in-place bypass apply returned %1 (may_have_mutated=%2)")
                    .arg(*status)
                    .arg(*status > 0 || *status < -3 ? QStringLiteral("true") : QStringLiteral("false")));
        log(QStringLiteral(
                "TUN in-place switch kept the current connection: host bypass apply failed; session-owned "
                "cleanup retains any partially-applied routes (additions=%1)")
                .arg(additions));
        co_return false;
    }
    m_services.session.baseline = std::make_shared<const QStringList>(plan.after);
    ++m_services.session.generation;
    log(QStringLiteral("TUN in-place switch prepared host bypass routes (additions=%1, total=%2)")
            .arg(additions)
            .arg(plan.after.size()));
    co_return true;
}

Task<> FastTunSwap::close(Plan plan, QString reason) {
    const qsizetype additions = plan.additions().size();
    if (additions == 0)
        co_return;
    if (co_await update(plan.before, QStringLiteral("restore (%1)").arg(reason)) != 0) {
        log(QStringLiteral(
                "TUN in-place bypass restore (%1) could not be confirmed; the data plane is no longer "
                "trusted")
                .arg(reason));
        co_return;
    }
    m_services.session.baseline = std::make_shared<const QStringList>(plan.before);
    ++m_services.session.generation;
    log(QStringLiteral("TUN in-place bypass restored after %1 (removed=%2, total=%3)")
            .arg(reason)
            .arg(additions)
            .arg(plan.before.size()));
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
