#include "tunnel/egress/transactional_egress_coordinator.h"

#include "foundation/redaction.h"
#include "proxy_config/outbound_list.h"

namespace vossik {

namespace {

using enum EgressIntentPhase;

SelectedNodeRecord selectionOf(const EgressIntent& intent) {
    return {intent.stableNodeId, intent.accountScope, intent.airportScope, intent.scopeId};
}

QList<ServerNode> nodesNamed(const QString& stableId, const TransactionalEgressCoordinator::Host& host) {
    QList<ServerNode> found;
    for (const ServerNode& node : host.nodes)
        if (stableNodeId(node, host.scope) == stableId)
            found += node;
    return found;
}

Json outboundsOf(const ServerNode& node, const QString& dialAddress) {
    ResolvedBypassRegistry unused;
    return buildOutboundList(
        dialAddress.isEmpty() ? node : withDialAddress(unused, node, dialAddress, {dialAddress}),
        std::nullopt);
}

// Whether the journal tells of the same switch as the core.
bool fits(const EgressIntent& intent, const EgressCoreClient::RecoveryReport& unfinished,
          const EgressScope& scope) {
    return intent.accountScope == scope.accountScope && intent.airportScope == scope.airportScope &&
           intent.scopeId == unfinished.scopeId && intent.configFingerprint == unfinished.configFingerprint &&
           intent.generation.value_or(unfinished.generation) == unfinished.generation;
}

} // namespace

TransactionalEgressCoordinator::TransactionalEgressCoordinator(RustFfiBindings& core, Clock& clock,
                                                               QString journalFolder, LogLine print)
    : m_core(core, clock)
    , m_journal(std::move(journalFolder))
    , m_print(std::move(print)) {}

// --- A switch ---

Task<SwitchResult> TransactionalEgressCoordinator::switchTo(Switch wanted) {
    return m_steps.add([this, wanted = std::move(wanted)] { return run(wanted); });
}

Task<SwitchResult> TransactionalEgressCoordinator::run(Switch wanted) {
    std::exception_ptr cause;
    bool isWritten = false;
    try {
        const EgressIntent intent{.phase = pending,
                                  .operationId = wanted.operationId,
                                  .stableNodeId = stableNodeId(wanted.node, wanted.scope),
                                  .accountScope = wanted.scope.accountScope,
                                  .airportScope = wanted.scope.airportScope,
                                  .scopeId = wanted.scope.scopeId,
                                  .configFingerprint = co_await m_core.identity(wanted.outbounds),
                                  .dialAddress = wanted.dialAddress,
                                  .generation = {}};
        co_await m_journal.queueAppend(intent);
        isWritten = true;
        co_return co_await carryOut(intent, wanted);
    } catch (const std::exception&) {
        cause = std::current_exception();
    }
    throw HostReplayFailure(cause, isWritten);
}

Task<SwitchResult> TransactionalEgressCoordinator::carryOut(EgressIntent intent, Switch wanted) {
    const EgressCoreClient::ArmResult ready = co_await m_core.arm(intent);
    intent = intent.at(armed, ready.generation);
    co_await m_journal.queueReplace(intent);
    SwitchResult result{EgressSwitchStatus::committed, wanted.operationId, ready.generation};
    if (!ready.isCommitted)
        result =
            co_await m_core.switchEgress(wanted.operationId, wanted.outbounds, wanted.connectionSessionId);
    if (result.generationId != ready.generation)
        throw StateError(QStringLiteral("egress switch generation mismatch"));
    switch (result.status) {
    case EgressSwitchStatus::committed:
    case EgressSwitchStatus::committedButNotPersisted:
        co_await m_journal.queueReplace(intent.at(committed, result.generationId));
        break;
    case EgressSwitchStatus::failed:
    case EgressSwitchStatus::superseded:
        co_await acknowledge(intent, false);
        break;
    case EgressSwitchStatus::dataPlaneUnavailable: // the next recovery finds out
        break;
    }
    co_return result;
}

// The chosen node is on the disk before the core forgets the switch, which could tell it again.
Task<> TransactionalEgressCoordinator::acknowledge(EgressIntent intent, bool isApplied) {
    if (isApplied)
        co_await m_journal.storeSelectedNode(selectionOf(intent));
    co_await m_core.acknowledge(intent, isApplied);
    co_await m_journal.queueRemove(intent);
}

Task<> TransactionalEgressCoordinator::acknowledgeApplied(SwitchResult result) {
    return m_steps.add([this, result = std::move(result)] { return acknowledgeAppliedNow(result); });
}

Task<> TransactionalEgressCoordinator::acknowledgeAppliedNow(SwitchResult result) {
    const std::optional<EgressIntent> intent = co_await m_journal.findIntent(result.operationId);
    if (!intent || intent->phase != committed || intent->generation != result.generationId)
        throw StateError(QStringLiteral("committed host intent is missing or mismatched"));
    const EgressIntent done = intent->at(applied, result.generationId);
    co_await m_journal.queueReplace(done);
    co_await acknowledge(done, true);
}

Task<> TransactionalEgressCoordinator::writeSelectedNode(ServerNode node, EgressScope scope) {
    return m_steps.add([this, node, scope] { return writeSelectedNodeNow(node, scope); });
}

// A switch that could not be settled before has not led to this node, so no later start follows it.
Task<> TransactionalEgressCoordinator::writeSelectedNodeNow(ServerNode node, EgressScope scope) {
    co_await m_journal.storeSelectedNode(
        {stableNodeId(node, scope), scope.accountScope, scope.airportScope, scope.scopeId});
    co_await clearLedger();
}

Task<> TransactionalEgressCoordinator::forgetSelectedNode() {
    return m_steps.add([this] { return forgetSelectedNodeNow(); });
}

// --- Recovery ---

Task<bool> TransactionalEgressCoordinator::runStartupRecovery(Host host) {
    return m_steps.add([this, host = std::move(host)] { return recoverSafely(host); });
}

Task<bool> TransactionalEgressCoordinator::recoverSafely(Host host) {
    try {
        co_return co_await recoverNow(host);
    } catch (const std::exception&) {
        m_print(
            QStringLiteral("[TransactionalEgressRecovery] startup recovery blocked: %1: %2")
                .arg(errorTypeName(std::current_exception()), redactSensitiveText(std::current_exception())));
    }
    co_return false;
}

Task<bool> TransactionalEgressCoordinator::recoverNow(Host host) {
    m_isCoreIdle = false;
    co_await m_core.configure(host.scope.scopeId);
    const std::optional<EgressCoreClient::RecoveryReport> unfinished = co_await m_core.recovery();
    m_isCoreIdle = !unfinished;
    if (!unfinished) {
        co_await replaySelectedNodeNow(host);
        co_await clearLedger();
        co_return true;
    }
    const bool isOthers = unfinished->scopeId != host.scope.scopeId;
    if (isOthers) {
        co_await m_core.configure(unfinished->scopeId);
    } else if (unfinished->isCommitted) {
        if (host.nodes.isEmpty())
            co_return false; // they may still come
        if (const std::optional<Target> target = co_await findTarget(*unfinished, host))
            co_return co_await replay(*target, unfinished->generation, host);
    }
    co_await settle(*unfinished);
    if (isOthers)
        co_await m_core.configure(host.scope.scopeId);
    else if (unfinished->isCommitted)
        co_await forgetSelectedNodeNow(); // it is not the last one
    else
        co_await replaySelectedNodeNow(host); // of the switch before
    co_return true;
}

// None also when nobody can read the ledger any more.
Task<std::optional<EgressIntent>> TransactionalEgressCoordinator::findIntent(QString operationId) {
    try {
        co_return co_await m_journal.findIntent(operationId);
    } catch (const FormatError&) {
        co_return std::nullopt;
    }
}

// No core runs now, so it can forget a switch of which nobody knows any more where it has led.
Task<> TransactionalEgressCoordinator::settle(EgressCoreClient::RecoveryReport unfinished) {
    const EgressIntent intent{.phase = unfinished.isCommitted ? applied : armed,
                              .operationId = unfinished.operationId,
                              .stableNodeId = {},
                              .accountScope = {},
                              .airportScope = {},
                              .scopeId = unfinished.scopeId,
                              .configFingerprint = unfinished.configFingerprint,
                              .dialAddress = {},
                              .generation = unfinished.generation};
    co_await m_core.acknowledge(intent, unfinished.isCommitted);
    co_await confirmClean();
}

// None when the node is gone, or when the core would do something else with it by now.
Task<std::optional<TransactionalEgressCoordinator::Target>>
TransactionalEgressCoordinator::findTarget(EgressCoreClient::RecoveryReport unfinished, Host host) {
    const std::optional<EgressIntent> intent = co_await findIntent(unfinished.operationId);
    if (!intent || !fits(*intent, unfinished, host.scope))
        co_return std::nullopt;
    const QList<ServerNode> nodes = nodesNamed(intent->stableNodeId, host);
    if (nodes.size() != 1 ||
        co_await m_core.identity(outboundsOf(nodes[0], intent->dialAddress)) != unfinished.configFingerprint)
        co_return std::nullopt;
    co_return Target{*intent, nodes[0]};
}

Task<bool> TransactionalEgressCoordinator::replay(Target target, std::int64_t generation, Host host) {
    if (!co_await host.apply(target.node))
        co_return false;
    EgressIntent intent = target.intent;
    for (const EgressIntentPhase phase : {armed, committed, applied}) {
        if (phase <= intent.phase)
            continue;
        intent = intent.at(phase, generation);
        co_await m_journal.queueReplace(intent);
    }
    co_await acknowledge(intent, true);
    co_await confirmClean();
    co_return true;
}

Task<> TransactionalEgressCoordinator::replaySelectedNode(Host host) {
    return m_steps.add([this, host = std::move(host)] { return replaySelectedNodeNow(host); });
}

Task<> TransactionalEgressCoordinator::replaySelectedNodeNow(Host host) {
    const std::optional<SelectedNodeRecord> selected = co_await m_journal.fetchSelectedNode();
    if (!selected)
        co_return;
    if (selected->scopeId == host.scope.scopeId && selected->accountScope == host.scope.accountScope &&
        selected->airportScope == host.scope.airportScope) {
        const QList<ServerNode> nodes = nodesNamed(selected->stableNodeId, host);
        if (nodes.size() == 1 && co_await host.apply(nodes[0]))
            co_return;
        if (!nodes.isEmpty())
            throw StateError(QStringLiteral("authoritative selected-node replay failed"));
    }
    co_await m_journal.dropSelectedNode(*selected);
}

Task<> TransactionalEgressCoordinator::forgetSelectedNodeNow() {
    if (const std::optional<SelectedNodeRecord> selected = co_await m_journal.fetchSelectedNode())
        co_await m_journal.dropSelectedNode(*selected);
}

Task<> TransactionalEgressCoordinator::confirmClean() {
    if (co_await m_core.recovery())
        throw StateError(QStringLiteral("Core did not become clean after recovery ack"));
    co_await clearLedger();
}

Task<> TransactionalEgressCoordinator::clearLedger() {
    try {
        for (const EgressIntent& intent : co_await m_journal.readIntents())
            co_await m_journal.queueRemove(intent);
        co_return;
    } catch (const FormatError&) {
        // See below.
    }
    co_await m_journal.putLedgerAside();
}

} // namespace vossik
