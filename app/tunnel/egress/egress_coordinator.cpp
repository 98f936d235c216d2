#include "tunnel/egress/egress_coordinator.h"

#include "foundation/redaction.h"
#include "proxy_config/outbound_list.h"

namespace vossik {

namespace {

using enum EgressIntentPhase;

SelectedNode selectionOf(const EgressIntent& intent) {
    return {intent.stableNodeId, intent.accountScope, intent.airportScope, intent.scopeId};
}

QList<ServerNode> nodesNamed(const QString& stableId, const EgressCoordinator::Host& host) {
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
bool fits(const EgressIntent& intent, const EgressCore::Unfinished& unfinished, const EgressScope& scope) {
    return intent.accountScope == scope.accountScope && intent.airportScope == scope.airportScope &&
           intent.scopeId == unfinished.scopeId && intent.configFingerprint == unfinished.configFingerprint &&
           intent.generation.value_or(unfinished.generation) == unfinished.generation;
}

} // namespace

EgressCoordinator::EgressCoordinator(RustFfiBindings& core, Clock& clock, QString journalFolder,
                                     LogLine print)
    : m_core(core, clock)
    , m_journal(std::move(journalFolder))
    , m_print(std::move(print)) {}

// --- A switch ---

Task<EgressCore::Switched> EgressCoordinator::switchTo(Switch wanted) {
    return m_steps.add([this, wanted = std::move(wanted)] { return run(wanted); });
}

Task<EgressCore::Switched> EgressCoordinator::run(Switch wanted) {
    std::exception_ptr cause;
    bool isWritten = false;
    try {
        const EgressIntent intent{.phase = pending,
                                  .operationId = wanted.operationId,
                                  .stableNodeId = stableNodeId(wanted.node, wanted.scope),
                                  .accountScope = wanted.scope.accountScope,
                                  .airportScope = wanted.scope.airportScope,
                                  .scopeId = wanted.scope.scopeId,
                                  .configFingerprint = co_await m_core.identify(wanted.outbounds),
                                  .dialAddress = wanted.dialAddress,
                                  .generation = {}};
        co_await m_journal.append(intent);
        isWritten = true;
        co_return co_await carryOut(intent, wanted);
    } catch (const std::exception&) {
        cause = std::current_exception();
    }
    throw EgressSwitchInterrupted(cause, isWritten);
}

Task<EgressCore::Switched> EgressCoordinator::carryOut(EgressIntent intent, Switch wanted) {
    const EgressCore::Armed ready = co_await m_core.arm(intent);
    intent = intent.at(armed, ready.generation);
    co_await m_journal.advance(intent);
    EgressCore::Switched result{EgressSwitchStatus::committed, ready.generation};
    if (!ready.isCommitted)
        result = co_await m_core.switchTo(wanted.operationId, wanted.outbounds, wanted.connectionSessionId);
    if (result.generation != ready.generation)
        throw StateError(QStringLiteral("egress switch generation mismatch"));
    switch (result.status) {
    case EgressSwitchStatus::committed:
    case EgressSwitchStatus::committedButNotPersisted:
        co_await m_journal.advance(intent.at(committed, result.generation));
        break;
    case EgressSwitchStatus::failed:
    case EgressSwitchStatus::superseded:
        co_await close(intent, false);
        break;
    case EgressSwitchStatus::dataPlaneUnavailable: // the next recovery finds out
        break;
    }
    co_return result;
}

// The chosen node is on the disk before the core forgets the switch, which could tell it again.
Task<> EgressCoordinator::close(EgressIntent intent, bool isApplied) {
    if (isApplied)
        co_await m_journal.select(selectionOf(intent));
    co_await m_core.acknowledge(intent, isApplied);
    co_await m_journal.remove(intent);
}

Task<> EgressCoordinator::acknowledge(QString operationId, std::int64_t generation) {
    return m_steps.add([this, operationId, generation] { return acknowledgeNow(operationId, generation); });
}

Task<> EgressCoordinator::acknowledgeNow(QString operationId, std::int64_t generation) {
    const std::optional<EgressIntent> intent = co_await m_journal.find(operationId);
    if (!intent || intent->phase != committed || intent->generation != generation)
        throw StateError(QStringLiteral("committed host intent is missing or mismatched"));
    const EgressIntent done = intent->at(applied, generation);
    co_await m_journal.advance(done);
    co_await close(done, true);
}

Task<> EgressCoordinator::select(ServerNode node, EgressScope scope) {
    return m_steps.add([this, node, scope] {
        return m_journal.select(
            {stableNodeId(node, scope), scope.accountScope, scope.airportScope, scope.scopeId});
    });
}

// --- Recovery ---

Task<bool> EgressCoordinator::recover(Host host) {
    return m_steps.add([this, host = std::move(host)] { return recoverSafely(host); });
}

Task<bool> EgressCoordinator::recoverSafely(Host host) {
    try {
        co_return co_await recoverNow(host);
    } catch (const std::exception&) {
        m_print(
            QStringLiteral("[TransactionalEgressRecovery] startup recovery blocked: %1: %2")
                .arg(errorTypeName(std::current_exception()), redactSensitiveText(std::current_exception())));
    }
    co_return false;
}

Task<bool> EgressCoordinator::recoverNow(Host host) {
    m_isCoreIdle = false;
    co_await m_core.configure(host.scope.scopeId);
    const std::optional<EgressCore::Unfinished> unfinished = co_await m_core.recovery();
    m_isCoreIdle = !unfinished;
    if (!unfinished) {
        co_await restoreSelectionNow(host);
        co_await clearLedger();
        co_return true;
    }
    if (unfinished->scopeId != host.scope.scopeId)
        co_return false;
    const std::optional<EgressIntent> intent = co_await findIntent(unfinished->operationId);
    if (!intent && !unfinished->isCommitted) {
        co_await discardUnknown(*unfinished);
        co_await restoreSelectionNow(host);
        co_return true;
    }
    if (!intent || !fits(*intent, *unfinished, host.scope))
        co_return false;
    if (unfinished->isCommitted)
        co_return co_await replay(*intent, *unfinished, host);
    if (!co_await discard(*intent, unfinished->generation))
        co_return false;
    co_await restoreSelectionNow(host); // of the switch before
    co_return true;
}

// None also when nobody can read the ledger any more.
Task<std::optional<EgressIntent>> EgressCoordinator::findIntent(QString operationId) {
    try {
        co_return co_await m_journal.find(operationId);
    } catch (const FormatError&) {
        co_return std::nullopt;
    }
}

// The core was only ready for it, so it can be given up without knowing to which node it should have led.
Task<> EgressCoordinator::discardUnknown(EgressCore::Unfinished unfinished) {
    const EgressIntent intent{.phase = armed,
                              .operationId = unfinished.operationId,
                              .stableNodeId = {},
                              .accountScope = {},
                              .airportScope = {},
                              .scopeId = unfinished.scopeId,
                              .configFingerprint = unfinished.configFingerprint,
                              .dialAddress = {},
                              .generation = unfinished.generation};
    co_await m_core.acknowledge(intent, false);
    co_await confirmClean();
}

Task<bool> EgressCoordinator::discard(EgressIntent intent, std::int64_t generation) {
    if (intent.phase != pending && intent.phase != armed)
        co_return false;
    if (intent.phase == pending) {
        intent = intent.at(armed, generation);
        co_await m_journal.advance(intent);
    }
    co_await close(intent, false);
    co_await confirmClean();
    co_return true;
}

Task<bool> EgressCoordinator::replay(EgressIntent intent, EgressCore::Unfinished unfinished, Host host) {
    const QList<ServerNode> nodes = nodesNamed(intent.stableNodeId, host);
    if (nodes.size() != 1 ||
        co_await m_core.identify(outboundsOf(nodes[0], intent.dialAddress)) != unfinished.configFingerprint ||
        !co_await host.apply(nodes[0]))
        co_return false;
    for (const EgressIntentPhase phase : {armed, committed, applied}) {
        if (phase <= intent.phase)
            continue;
        intent = intent.at(phase, unfinished.generation);
        co_await m_journal.advance(intent);
    }
    co_await close(intent, true);
    co_await confirmClean();
    co_return true;
}

Task<> EgressCoordinator::restoreSelection(Host host) {
    return m_steps.add([this, host = std::move(host)] { return restoreSelectionNow(host); });
}

Task<> EgressCoordinator::restoreSelectionNow(Host host) {
    const std::optional<SelectedNode> selected = co_await m_journal.selectedNode();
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
    co_await m_journal.unselect(*selected);
}

Task<> EgressCoordinator::confirmClean() {
    if (co_await m_core.recovery())
        throw StateError(QStringLiteral("Core did not become clean after recovery ack"));
    co_await clearLedger();
}

Task<> EgressCoordinator::clearLedger() {
    for (const EgressIntent& intent : co_await intentsOfIdleCore())
        co_await m_journal.remove(intent);
}

Task<std::vector<EgressIntent>> EgressCoordinator::intentsOfIdleCore() {
    try {
        co_return co_await m_journal.intents();
    } catch (const FormatError&) {
        // See below.
    }
    co_await m_journal.putLedgerAside();
    co_return std::vector<EgressIntent>();
}

} // namespace vossik
