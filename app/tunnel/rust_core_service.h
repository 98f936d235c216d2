// Connects through the native core, watches the connection, gets it back when it is lost, and ends it. It
// only conducts: each step is a class of its own beside this one.
#pragma once

#include "tunnel/connect_request.h"
#include "tunnel/connection_state.h"
#include "tunnel/surroundings.h"

namespace vossik {

class LanProxyCreds;
class OutboundFamily;

class RustCoreService {
public:
    explicit RustCoreService(TunnelSurroundings surroundings);
    ~RustCoreService();

    const ConnectionState& state() const;
    [[nodiscard]] Subscription observe(std::function<void(const ConnectionState&)> observer);

    // Never fails. Ends a running connection first. One connects at a time, the others wait for as long as
    // they are wanted.
    Task<ConnectResult> connect(ConnectRequest request);
    // Whether the running connection can go over to the node without ending, as far as that is known by now.
    bool canEnqueueTransactionalSwitch(const ServerNode& node, RouteMode routeMode) const;
    // Brings to an end what an interrupted switch has left; true when nothing is left. The nodes are those of
    // the account.
    Task<bool> recoverTransactionalEgress(QList<ServerNode> nodes);
    // Keeps the node of a connection that has begun anew for the next start. Never fails.
    Task<> writeDurableSelection(ServerNode node);
    // For a node with a new name: by the former one, the next start could take a neighbour for it.
    Task<> forgetDurableSelection();
    // True when the core has stopped and the system's settings are the user's again. After 5 s it gives false
    // and goes on; `ConnectionState::isCleanupPending` tells when it is done.
    Task<bool> disconnect();
    // Whether nothing of a former connection is left, waiting for it at most so long.
    Task<bool> awaitCleanupConfirmed(std::chrono::milliseconds limit);

    // Whether the running connection has the mode and all else that the user has chosen by now.
    bool followsSettings() const;
    // Lets the running core take over changed rules; true when it works by the present ones. Never fails.
    Task<bool> requestRoutingUpdate();
    // After the computer has slept: looks after a running connection at once, and soon whether its node
    // answers.
    void requestExpeditedLivenessProbe();

    // In TUN mode a latency test must reach its nodes past the tunnel: they do while it holds the result.
    Task<std::shared_ptr<const void>> openForLatencyBatch(QStringList hosts);
    bool isPastTunnel(const QString& address) const;

    // --- At the start of the client ---

    // Undoes what a former run left in the system, before any connect. After a failure, which it throws,
    // connects are refused until a clean-up has mended it.
    Task<> recoverDesktopNetwork();
    // What was to be connected when the client restarted as administrator, once: "name", "protocol",
    // "address", "port", "tunnelMode", "routeMode". It stays stored while `isWelcome` says that nobody can
    // use it now.
    Task<std::optional<Json>> takePendingTunReconnect(std::function<bool()> isWelcome);

    // --- Parts with their own readers ---

    OutboundFamily& outboundFamily();
    LanProxyCreds& lanProxyCreds();
    CoreLogBridge& logBridge();

    // Loads the core's library and sets the core up, once; false when that fails.
    Task<bool> ensureInitialized();
    std::optional<QString> coreBinaryVersion();
    // Whether route mode "rule" works in TUN mode.
    Task<bool> tunRuleRoutingSupported();

private:
    struct Parts;
    std::unique_ptr<Parts> m_parts;
};

} // namespace vossik
