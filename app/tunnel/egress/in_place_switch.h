// Goes over to another node in a running connection, so that downloads run on, where the core can do that and
// survive it.
#pragma once

#include "tunnel/connect_request.h"
#include "tunnel/egress/egress_recovery.h"
#include "tunnel/switch_hosts.h"

namespace vossik {

class InPlaceSwitch {
public:
    struct Services {
        const TunnelSurroundings& around;
        ConnectionControl& control;
        TunSession& session;
        SwitchHosts& hosts;
        TransactionalEgressCoordinator& coordinator;
        EgressRecovery& recovery;
    };
    explicit InPlaceSwitch(Services services);

    // As far as can be told without waiting.
    bool canEnqueueTransactionalSwitch(const ServerNode& node, RouteMode routeMode) const;
    // None when the connection has to begin anew. Never fails.
    Task<std::optional<ConnectResult>> run(ConnectRequest request);

private:
    // Empty when nothing speaks against it.
    QString obstacle(const ServerNode& node, RouteMode routeMode) const;
    QString capabilityObstacle() const;
    struct Target {
        ServerNode node;                       // as it will be dialled
        std::optional<SwitchHosts::Plan> plan; // in TUN mode
        Json outbounds;
    };
    Task<std::optional<Target>> prepare(ConnectRequest request);
    bool isSame(const Target& target, const ConnectRequest& request) const;
    Task<std::optional<ConnectResult>> publish(ConnectRequest request, Target target, EgressScope scope);
    Task<> giveUp(Target target, const char* reason);
    ConnectResult keepConnection();
    void adopt(const ConnectRequest& request, const Target& target);
    void log(const QString& line) const { m_services.around.log(QStringLiteral("[NativeCore] ") + line); }

    const Services m_services;
};

// The last error when a switch came to nothing before the core was asked for it.
QString switchNotPreparedText();

// Whether the core can switch so that neither a crash of its own nor of the client loses the outcome.
bool isTransactionalEgressSwitchSupported(const std::optional<Json>& capabilities);

} // namespace vossik
