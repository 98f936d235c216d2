// Takes a switch to another node through its steps at the core and in the journal, one switch at a time. A
// client that dies between any two of them finds out at its next start which node the core went to.
#pragma once

#include "proxy_config/server_node.h"
#include "tunnel/egress/egress_core_client.h"
#include "tunnel/egress/egress_journal.h"
#include "tunnel/egress_identity.h"

namespace vossik {

// A switch that ended without an answer of the core to rely on.
class HostReplayFailure : public Error {
public:
    HostReplayFailure(const std::exception_ptr& cause, bool intentWritten)
        : Error(QStringLiteral("transactional_egress_host_replay_failed"))
        , causeName(errorTypeName(cause))
        , intentWritten(intentWritten) {}
    QString typeName() const override { return QStringLiteral("HostReplayFailure"); }

    const QString causeName;
    const bool intentWritten; // from then on the core may have switched
};

class TransactionalEgressCoordinator {
public:
    TransactionalEgressCoordinator(RustFfiBindings& core, Clock& clock, QString journalFolder, LogLine print);

    bool hasHostReplayAbi() const { return m_core.hasHostReplayAbi(); }
    // When no switch in it counts any more. A ledger that nobody can read loses nothing then, and is put
    // aside.
    Task<> clearLedger();

    struct Switch {
        EgressScope scope;
        ServerNode node; // as it was chosen
        Json outbounds;  // to it, as it will be dialled
        QString dialAddress;
        QString operationId;
        QString connectionSessionId;
    };
    // Fails with a HostReplayFailure.
    Task<SwitchResult> switchTo(Switch wanted);
    // The client works by the node that was switched to.
    Task<> acknowledgeApplied(SwitchResult result);
    // The node of a connection that began anew.
    Task<> writeSelectedNode(ServerNode node, EgressScope scope);
    Task<> forgetSelectedNode();

    struct Host {
        EgressScope scope;
        QList<ServerNode> nodes;
        // Makes the node the chosen one; false when that is not possible now.
        std::function<Task<bool>(ServerNode)> apply;
    };
    // Brings the core, the journal and the chosen node together again. False when that is not possible; then
    // the journal stays as it is.
    Task<bool> runStartupRecovery(Host host);
    // Whether the core itself had no switch open at the last recovery, however that ended.
    bool isCoreIdle() const { return m_isCoreIdle; }
    // The last part of it, for a core without these functions.
    Task<> replaySelectedNode(Host host);

private:
    Task<SwitchResult> run(Switch wanted);
    Task<SwitchResult> carryOut(EgressIntent intent, Switch wanted);
    Task<> acknowledgeAppliedNow(SwitchResult result);
    Task<> writeSelectedNodeNow(ServerNode node, EgressScope scope);
    Task<> acknowledge(EgressIntent intent, bool isApplied);
    Task<bool> recoverSafely(Host host);
    Task<bool> recoverNow(Host host);
    Task<std::optional<EgressIntent>> findIntent(QString operationId);
    struct Target {
        EgressIntent intent;
        ServerNode node;
    };
    Task<std::optional<Target>> findTarget(EgressCoreClient::RecoveryReport unfinished, Host host);
    Task<> settle(EgressCoreClient::RecoveryReport unfinished);
    Task<bool> replay(Target target, std::int64_t generation, Host host);
    Task<> replaySelectedNodeNow(Host host);
    Task<> forgetSelectedNodeNow();
    Task<> confirmClean();

    EgressCoreClient m_core;
    EgressJournal m_journal;
    const LogLine m_print;
    bool m_isCoreIdle = false;
    Serial m_steps;
};

} // namespace vossik
