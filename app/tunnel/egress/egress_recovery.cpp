#include "tunnel/egress/egress_recovery.h"

#include "foundation/redaction.h"
#include "tunnel/egress/guarded_folder.h"

namespace vossik {

EgressRecovery::EgressRecovery(Services services)
    : m_services(std::move(services)) {}

EgressRecovery::Place EgressRecovery::present() const {
    return {m_services.around.session.current(), m_services.around.airport.effectiveAirportId()};
}

bool EgressRecovery::isConnectGateArmed() const {
    return m_armedFor == present();
}

void EgressRecovery::armConnectGate(const Place& place) {
    if (place == present())
        m_armedFor = place;
}

Task<bool> EgressRecovery::recover(QList<ServerNode> nodes) {
    return m_run.run([this, nodes] { return recoverNow(nodes); });
}

Task<> EgressRecovery::prepareConnect() {
    if (isConnectGateArmed())
        co_return;
    bool isReady = false;
    try {
        isReady = co_await openConnectGate();
        if (!isReady) {
            const QList<ServerNode> nodes = co_await m_services.around.cachedNodes();
            if (nodes.isEmpty())
                log(QStringLiteral(
                    "Transactional egress recovery has debt but no cached nodes to resolve it against"));
            else
                isReady = co_await recover(nodes);
        }
    } catch (const std::exception&) {
        log(QStringLiteral("Transactional egress recovery at connect time failed: ") +
            errorTypeName(std::current_exception()));
    }
    if (!isReady)
        log(QStringLiteral(
            "Transactional egress recovery is not ready; continuing with an ordered full reconnect"));
}

// A core that keeps no journal of its own has nothing open, whatever ours tells of the one before it.
Task<bool> EgressRecovery::openConnectGate() {
    const Place place = present();
    if (!co_await m_services.core.ensureInitialized())
        co_return false;
    if (m_services.coordinator.hasHostReplayAbi()) {
        log(QStringLiteral("Connect gate not armed by the fast path: the core has the replay ABI, so only a "
                           "real recovery can prove it is clean"));
        co_return false;
    }
    try {
        co_await m_services.coordinator.clearLedger();
    } catch (const FileSystemError& error) {
        log(QStringLiteral("Transactional egress journal out of reach, which this core does not need: ") +
            error.message());
    } catch (const std::exception&) {
        log(QStringLiteral("Connect gate stays closed: transactional egress journal unreadable (%1)")
                .arg(errorTypeName(std::current_exception())));
        co_return false;
    }
    armConnectGate(place);
    co_return isConnectGateArmed();
}

Task<bool> EgressRecovery::recoverNow(QList<ServerNode> nodes) {
    if (isConnectGateArmed())
        co_return true;
    if (m_services.control.state().isRunning)
        co_return false;
    disarmConnectGate();
    const Place place = present();
    if (!co_await m_services.core.ensureInitialized())
        co_return false;
    if (!m_services.coordinator.hasHostReplayAbi()) {
        if (!co_await openConnectGate())
            co_return false;
        co_await replaySelectedNode(std::move(nodes), place.session);
        co_return isConnectGateArmed();
    }
    const std::optional<EgressScope> scope = co_await m_services.around.egressScope();
    if (!scope)
        co_return false;
    // Where only the journal is out of reach, such as behind a link, connections begin anew each time.
    if (!co_await m_services.coordinator.runStartupRecovery(hostFor(*scope, std::move(nodes), place.session)))
        co_return m_services.coordinator.isCoreIdle() && place == present();
    armConnectGate(place);
    m_scopeId = scope->scopeId;
    co_return isConnectGateArmed();
}

TransactionalEgressCoordinator::Host EgressRecovery::hostFor(EgressScope scope, QList<ServerNode> nodes,
                                                             std::uint64_t session) {
    return {.scope = std::move(scope), .nodes = std::move(nodes), .apply = [this, session](ServerNode node) {
                return apply(std::move(node), session);
            }};
}

Task<bool> EgressRecovery::apply(ServerNode node, std::uint64_t session) {
    if (session != m_services.around.session.current())
        co_return false;
    co_return co_await m_services.around.settings.setLastUsedNode(m_services.around.newestOf(node).name());
}

Task<> EgressRecovery::replaySelectedNode(QList<ServerNode> nodes, std::uint64_t session) {
    auto step = QStringLiteral("selection metadata read");
    try {
        const std::optional<EgressScope> scope = co_await m_services.around.egressScope();
        step = QStringLiteral("selected-node restoration");
        if (scope)
            co_await m_services.coordinator.replaySelectedNode(hostFor(*scope, std::move(nodes), session));
        else
            log(QStringLiteral(
                "Legacy core has no transactional state; skipping selected-node metadata restoration because "
                "the account/device scope is unavailable"));
    } catch (const std::exception&) {
        log(QStringLiteral("Legacy-core %1 failed (non-fatal): %2")
                .arg(step, errorTypeName(std::current_exception())));
    }
}

Task<> EgressRecovery::acknowledgeAppliedSwitch(SwitchResult result) {
    disarmConnectGate();
    const Place place = present();
    try {
        co_await m_services.coordinator.acknowledgeApplied(std::move(result));
        armConnectGate(place);
    } catch (const std::exception&) {
        log(QStringLiteral("Transactional egress ACK failed: ") +
            redactSensitiveText(std::current_exception()));
    }
}

Task<> EgressRecovery::writeDurableSelection(ServerNode node) {
    try {
        if (const std::optional<EgressScope> scope = co_await m_services.around.egressScope())
            co_await m_services.coordinator.writeSelectedNode(node, *scope);
        else
            log(QStringLiteral("Durable selection has no account/device scope; continuing best-effort"));
    } catch (const std::exception&) {
        log(QStringLiteral("Durable selection write failed: ") + errorTypeName(std::current_exception()));
    }
}

} // namespace vossik
