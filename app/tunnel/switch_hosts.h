// Before the core goes over to another node while a tunnel stands: leads the traffic to that node past the
// tunnel.
#pragma once

#include "tunnel/connection_control.h"
#include "tunnel/core_changes.h"
#include "tunnel/tun_addresses.h"
#include "tunnel/tun_session.h"

namespace vossik {

struct SwitchHostPlan {
    ServerNode targetNode; // as it will be dialled
    QStringList targetAddresses;
    QStringList previousBaseline;
    QStringList plannedBaseline;
    QStringList additions() const { return without(plannedBaseline, previousBaseline); }
};

class SwitchHosts {
public:
    struct Services {
        ConnectionControl& control;
        RustFfiBindings& bindings;
        CoreChanges& changes;
        TunSession& session;
        TunAddresses& addresses;
        NodeRoutes& nodeRoutes;
        LogLine log;
    };
    explicit SwitchHosts(Services services);

    // None when the target has no address that could be led past the tunnel.
    Task<std::optional<SwitchHostPlan>> prepareSwitchHosts(ServerNode node);
    // False when the core refuses; then the session's routes are as they were.
    Task<bool> applyHostBypass(SwitchHostPlan plan);
    // Takes that back, as far as the core lets it.
    Task<> restoreHostBypass(SwitchHostPlan plan, QString reason);
    // The switch is done, or cannot be taken back.
    void keep(const SwitchHostPlan& plan);

    // The pool of a node may go over to another entry at any time, so its members are never switched in
    // place.
    Task<bool> entryPoolInvolved(ServerNode target);

private:
    Task<std::optional<int>> update(QStringList addresses, QString stage);
    void log(const QString& line) const { m_services.log(QStringLiteral("[NativeCore] ") + line); }

    const Services m_services;
};

} // namespace vossik
