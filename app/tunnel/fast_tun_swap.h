// Goes over to another node while the tunnel stands: adapter, routes and rules stay, only the way out
// changes.
#pragma once

#include "tunnel/connect_request.h"
#include "tunnel/core_changes.h"
#include "tunnel/core_runtime.h"
#include "tunnel/egress/egress_recovery.h"
#include "tunnel/switch_hosts.h"

namespace vossik {

class FastTunSwap {
public:
    struct Services {
        ConnectionControl& control;
        RustFfiBindings& bindings;
        CoreChanges& changes;
        CoreCapabilities& capabilities;
        TunSession& session;
        SwitchHosts& hosts;
        NodeRoutes& nodeRoutes;
        EgressRecovery& recovery;
        LogLine log;
    };
    explicit FastTunSwap(Services services);

    // True when traffic goes through the new node. After false the caller connects anew; what was changed by
    // then is undone, or replaced by that. Never fails.
    Task<bool> run(ConnectRequest request);

private:
    bool isPossible();
    bool coreCanSwap();
    Task<bool> swapWithRollback(Json target, QString targetSession, Json current);
    Task<int> send(Json outbound, QString session);
    void log(const QString& line) const { m_services.log(QStringLiteral("[NativeCore] ") + line); }

    const Services m_services;
};

// Why the core's tunnel carries nothing, out of the core's status; none when it is sound or cannot be judged.
std::optional<QString> tunFailureText(const std::optional<Json>& runtimeStatus);

} // namespace vossik
