// Finds the addresses that traffic must reach beside the tunnel: those of the node and of the service.
#pragma once

#include "tunnel/surroundings.h"
#include "tunnel/tun_bypass.h"

namespace vossik {

// None of these fails: what cannot be resolved is logged and left out.
class TunAddresses {
public:
    TunAddresses(Clock& clock, ServiceHosts& hosts, const TunBypass& bypass, LogLine log);

    struct Result {
        QStringList addresses;
        bool isComplete = true;
    };

    // As they were resolved before the tunnel stood, if they were.
    Task<QStringList> ofNode(ServerNode node);
    // The node as the core dials it: at an address, because the core cannot ask for names beside its own
    // tunnel. Unchanged when it is one already, or when none is found.
    Task<ServerNode> resolveNode(ServerNode node);

    // All that the client may talk to.
    Task<Result> ofService();
    // What it talks to right now, which is found sooner.
    Task<QStringList> initialControlPlaneBypass();
    // Changes with all that these depend on.
    QString controlPlaneFingerprint() const;

private:
    using Resolve = Task<QStringList> (ServiceHosts::*)(QString host);
    Task<QStringList> resolve(Resolve how, QString host, std::chrono::milliseconds limit);
    Task<QStringList> resolveForNode(QString host);
    Task<QStringList> resolveForService(QString host);
    Task<QStringList> lookUpInUse(QString host);
    Task<Result> entries();
    QStringList serviceHosts() const;

    Clock& m_clock;
    ServiceHosts& m_hosts;
    const TunBypass& m_bypass;
    const LogLine m_log;
    ResolvedBypassRegistry m_resolvedNodes;
};

} // namespace vossik
