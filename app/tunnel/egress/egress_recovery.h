// Whether client and core agree on the chosen node. Until they do, no connection is switched in place and
// none is made by itself.
#pragma once

#include "tunnel/core_runtime.h"
#include "tunnel/egress/transactional_egress_coordinator.h"
#include "tunnel/surroundings.h"

namespace vossik {

class EgressRecovery {
public:
    struct Services {
        const TunnelSurroundings& around;
        ConnectionControl& control;
        CoreRuntime& core;
        TransactionalEgressCoordinator& coordinator;
    };
    explicit EgressRecovery(Services services);

    // For the present account and airport.
    bool isConnectGateArmed() const;
    // Whose switches the core was set up for last.
    const std::optional<QString>& scopeId() const { return m_scopeId; }

    // Brings to an end what an interrupted switch has left; true when nothing is left that speaks against a
    // connection. The nodes are those of the account. Several callers share one run.
    Task<bool> recover(QList<ServerNode> nodes);
    // The same before a connect, with the nodes that are known. Never fails: without it, the connection just
    // cannot be switched in place.
    Task<> prepareConnect();

    // The core may have gone to another node than the client believes.
    void disarmConnectGate() { m_armedFor.reset(); }
    // Takes over the node that the core has switched to. Its failure is logged; then the next recovery does
    // it.
    Task<> acknowledgeAppliedSwitch(SwitchResult result);
    // Notes the node of a connection that began anew. Never fails.
    Task<> writeDurableSelection(ServerNode node);

private:
    struct Place {
        std::uint64_t session;
        QString airportId;
        bool operator==(const Place&) const = default;
    };
    Place present() const;
    // Does nothing for an account or an airport that is no longer the present one.
    void armConnectGate(const Place& place);

    Task<bool> openConnectGate();
    Task<bool> recoverNow(QList<ServerNode> nodes);
    Task<> replaySelectedNode(QList<ServerNode> nodes, std::uint64_t session);
    TransactionalEgressCoordinator::Host hostFor(EgressScope scope, QList<ServerNode> nodes,
                                                 std::uint64_t session);
    Task<bool> apply(ServerNode node, std::uint64_t session);
    void log(const QString& line) const { m_services.around.log(QStringLiteral("[NativeCore] ") + line); }

    const Services m_services;
    SingleFlight<bool> m_run;
    std::optional<Place> m_armedFor;
    std::optional<QString> m_scopeId;
};

} // namespace vossik
