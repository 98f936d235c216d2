#include "tunnel/egress/in_place_switch.h"

#include "proxy_config/outbound_list.h"

namespace vossik {

namespace {

// None when the core says nothing of it.
const Json* switchCapability(const Json& capabilities) {
    return firstMember(capabilities, {"transactional_egress_switch"});
}

QString notSavedText(const SwitchResult& result) {
    return QStringLiteral("The new egress is active, but saving the selection is pending durable "
                          "reconciliation (operation=%1, generation=%2).")
        .arg(result.operationId)
        .arg(result.generationId);
}

} // namespace

QString switchNotPreparedText() {
    return QStringLiteral("The change of node could not be prepared, and the previous node remains "
                          "connected. Choose the new node again to reconnect through it.");
}

bool isTransactionalEgressSwitchSupported(const std::optional<Json>& capabilities) {
    const Json* const found = capabilities ? switchCapability(*capabilities) : nullptr;
    if (!found || !hasExactly(*found, {"schema_version", "preserves_existing_flows", "preflight",
                                       "ordered_endpoint_generation", "durable_reconciliation"}))
        return false;
    const auto isOn = [found](const char* key) { return boolOf(member(*found, key)).value_or(false); };
    return intOf(member(*found, "schema_version")) == 1 && isOn("preserves_existing_flows") &&
           isOn("preflight") && isOn("ordered_endpoint_generation") && isOn("durable_reconciliation");
}

InPlaceSwitch::InPlaceSwitch(Services services)
    : m_services(std::move(services)) {}

// --- Whether it can be ---

bool InPlaceSwitch::canEnqueueTransactionalSwitch(const ServerNode& node, RouteMode routeMode) const {
    const QString reason = obstacle(node, routeMode);
    m_services.around.print(
        reason.isEmpty() ? QStringLiteral("[OrmicCore] Transactional egress enqueue accepted")
                         : QStringLiteral("[OrmicCore] Transactional egress enqueue rejected: ") + reason);
    return reason.isEmpty();
}

QString InPlaceSwitch::obstacle(const ServerNode& node, RouteMode routeMode) const {
    const ConnectionState& state = m_services.control.state();
    const TunnelSurroundings& around = m_services.around;
    if (!state.isRunning)
        return QStringLiteral("engine_not_running");
    if (!m_services.coordinator.hasHostReplayAbi())
        return QStringLiteral("ffi_replay_abi_unavailable");
    if (!m_services.recovery.isConnectGateArmed())
        return QStringLiteral("startup_recovery_incomplete");
    if (state.tunnelMode == TunnelMode::tun && !(state.isTunActive && m_services.session.isCertain()))
        return QStringLiteral("native_tun_host_state_unavailable");
    if (around.settings.current().tunnelMode != state.tunnelMode)
        return QStringLiteral("tunnel_mode_changed");
    if (routeMode != state.effectiveRouteMode)
        return QStringLiteral("route_mode_changed");
    const std::optional<bool> hasChainExit = around.nodeRoutes.isChainExitActive();
    if (!hasChainExit)
        return QStringLiteral("subscription_state_uninitialized");
    if (*hasChainExit || state.hasChainExit)
        return QStringLiteral("chain_exit_is_host_owned");
    if (const QString reason = capabilityObstacle(); !reason.isEmpty())
        return reason;
    if (!state.effectiveNode || state.isCleanupPending) // the connection is on its way down
        return QStringLiteral("current_node_missing");
    if (!canSwitchEgressInPlace(*state.effectiveNode, node))
        return QStringLiteral("node_pair_has_no_proven_preflight");
    return {};
}

QString InPlaceSwitch::capabilityObstacle() const {
    std::optional<Json> capabilities;
    try {
        capabilities = m_services.around.capabilities.presentCapabilities();
    } catch (const std::exception&) {
        log(QStringLiteral("Transactional egress capability refresh failed: %1; using full reconnect")
                .arg(errorText(std::current_exception())));
        return QStringLiteral("capability_query_failed");
    }
    if (!capabilities)
        return QStringLiteral("capability_query_unavailable");
    if (!switchCapability(*capabilities))
        return QStringLiteral("runtime_capability_not_ready");
    return isTransactionalEgressSwitchSupported(capabilities)
               ? QString()
               : QStringLiteral("runtime_capability_malformed");
}

// --- The switch ---

Task<std::optional<ConnectResult>> InPlaceSwitch::run(ConnectRequest request) {
    std::optional<EgressScope> scope;
    std::optional<Target> target;
    try {
        if (obstacle(request.node, m_services.control.state().routeMode).isEmpty())
            scope = co_await m_services.around.egressScope();
        if (scope && scope->scopeId == m_services.recovery.scopeId())
            target = co_await prepare(request);
    } catch (const std::exception&) {
        log(QStringLiteral("In-place switch could not be prepared: ") +
            errorTypeName(std::current_exception()));
    }
    if (!target)
        co_return std::nullopt;
    if (isSame(*target, request)) {
        adopt(request, *target);
        co_return ConnectResult{.targetActivated = true};
    }
    co_return co_await publish(std::move(request), std::move(*target), std::move(*scope));
}

Task<std::optional<InPlaceSwitch::Target>> InPlaceSwitch::prepare(ConnectRequest request) {
    if (co_await m_services.hosts.isPoolInvolved(request.node)) {
        log(QStringLiteral("transactional in-place switch refused: entry-pool member is not durably pinned; "
                           "using full restart"));
        co_return std::nullopt;
    }
    Target target{.node = request.node, .plan = {}, .outbounds = {}};
    if (m_services.control.state().isTunActive) {
        target.plan = co_await m_services.hosts.prepare(request.node);
        if (!target.plan)
            co_return std::nullopt;
        target.node = target.plan->target;
        if (co_await m_services.hosts.isPoolInvolved(target.node)) {
            log(QStringLiteral("transactional switch refused: entry-pool mapping changed during target "
                               "preparation; using full restart"));
            co_return std::nullopt;
        }
    }
    target.outbounds = buildOutboundList(target.node, std::nullopt);
    co_return target;
}

bool InPlaceSwitch::isSame(const Target& target, const ConnectRequest& request) const {
    const ConnectionState& state = m_services.control.state();
    return request.connectionSessionId == state.connectionSessionId &&
           buildOutboundList(*state.effectiveNode, std::nullopt) == target.outbounds;
}

Task<std::optional<ConnectResult>> InPlaceSwitch::publish(ConnectRequest request, Target target,
                                                          EgressScope scope) {
    if (target.plan && !co_await m_services.hosts.open(*target.plan))
        co_return keepConnection();
    if (co_await m_services.hosts.isPoolInvolved(target.node)) {
        log(QStringLiteral(
            "transactional switch aborted: entry-pool mapping changed during host preparation; "
            "using full restart"));
        co_await giveUp(target, "transactional-entry-pool-mapping-changed");
        co_return std::nullopt;
    }

    std::optional<SwitchResult> switched;
    bool intentWritten = false;
    try {
        const QString dialled = target.node.server();
        switched = co_await m_services.coordinator.switchTo(
            {.scope = std::move(scope),
             .node = request.node,
             .outbounds = target.outbounds,
             .dialAddress = dialled != request.node.server() ? dialled : QString(),
             .operationId = request.traceId,
             .connectionSessionId = request.connectionSessionId});
    } catch (const HostReplayFailure& error) {
        log(QStringLiteral("Transactional egress host replay failed: %1; cause=%2")
                .arg(error.message(), error.causeName));
        intentWritten = error.intentWritten;
    }
    if (!switched && !intentWritten) {
        co_await giveUp(target, "transactional-switch-journal-failed");
        co_return keepConnection();
    }
    if (!switched || switched->status == EgressSwitchStatus::dataPlaneUnavailable) {
        log(QStringLiteral("Transactional switch was unavailable; retrying through a full reconnect"));
        m_services.recovery.disarmConnectGate();
        co_return std::nullopt;
    }

    const bool isSaved = switched->status == EgressSwitchStatus::committed;
    if (!isSaved && switched->status != EgressSwitchStatus::committedButNotPersisted) {
        co_await giveUp(target, "transactional-switch-not-committed");
        co_return ConnectResult{.keepsConnection = true, .switched = switched};
    }
    adopt(request, target);
    co_await m_services.recovery.acknowledgeAppliedSwitch(*switched);
    co_return ConnectResult{.targetActivated = true,
                            .switched = switched,
                            .message = isSaved ? std::nullopt : std::optional(notSavedText(*switched))};
}

// The next wish for another node gets a connection that begins anew.
ConnectResult InPlaceSwitch::keepConnection() {
    m_services.control.set(&ConnectionState::lastError, switchNotPreparedText());
    m_services.recovery.disarmConnectGate();
    return {.keepsConnection = true};
}

Task<> InPlaceSwitch::giveUp(Target target, const char* reason) {
    if (target.plan)
        co_await m_services.hosts.close(*target.plan, QString::fromLatin1(reason));
}

void InPlaceSwitch::adopt(const ConnectRequest& request, const Target& target) {
    if (target.plan)
        m_services.hosts.keep(*target.plan);
    m_services.control.change([&](ConnectionState& state) {
        state.node = target.plan ? target.node : request.node;
        state.effectiveNode = target.node;
        state.connectionSessionId = request.connectionSessionId;
        state.lastError.reset();
    });
}

} // namespace vossik
