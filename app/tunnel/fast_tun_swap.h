// Goes over to another node while the tunnel stands: adapter, routes and rules stay, only the way out
// changes.
#pragma once

#include "tunnel/connect_request.h"
#include "tunnel/core_runtime.h"
#include "tunnel/tun_addresses.h"
#include "tunnel/tun_session.h"

namespace vossik {

class FastTunSwap {
public:
    struct Services {
        Clock& clock;
        ConnectionControl& control;
        RustFfiBindings& bindings;
        CoreCapabilities& capabilities;
        TunSession& session;
        const ConnectionEpoch& epoch;
        TunAddresses& addresses;
        NodeRoutes& nodeRoutes;
        LogLine log;
    };
    explicit FastTunSwap(Services services);

    // True when traffic goes through the new node. After false the caller connects anew; what was changed by
    // then is undone, or replaced by that. Never fails.
    Task<bool> run(ConnectRequest request);

private:
    struct Plan {
        ServerNode target;
        QStringList addresses;
        QStringList before;
        QStringList after;
        QStringList additions() const { return without(after, before); }
    };
    bool isPossible();
    bool coreCanSwap();
    Task<bool> isPoolInvolved(std::optional<ServerNode> target);
    Task<std::optional<Plan>> prepare(ServerNode node);
    Task<bool> open(Plan plan);
    Task<> close(Plan plan, QString reason);
    Task<std::optional<int>> update(QStringList addresses, QString stage);
    bool swap(const Json& target, const QString& targetSession, const Json& current);
    void log(const QString& line) const { m_services.log(QStringLiteral("[NativeCore] ") + line); }

    const Services m_services;
};

// Why the core's tunnel carries nothing, out of the core's status; none when it is sound or cannot be judged.
std::optional<QString> tunFailureText(const std::optional<Json>& runtimeStatus);

} // namespace vossik
