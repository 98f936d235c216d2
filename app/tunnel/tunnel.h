// The one road by which the client connects: requests wait for their turn, the newest counts, and what a
// sign-out or a disconnect has overtaken comes to nothing.
#pragma once

#include "tunnel/connection_sessions.h"
#include "tunnel/rust_core_service.h"
#include "tunnel/tun_preflight.h"
#include "tunnel/tunnel_operation_queue.h"

namespace vossik {

struct ConnectOutcome {
    bool succeeded = false;
    bool isFinal = false; // the connection before it stays up
    std::optional<SwitchResult> switched;
    std::optional<QString> message;
    bool isSuperseded = false; // by a newer request, a disconnect or a sign-out
};

class Tunnel {
public:
    struct Services {
        RustCoreService& core;
        ConnectionEpoch& epoch;
        TunPreflight& preflight;
        SettingsService& settings;
        RandomSource& random;
        LogLine log;
        // Fails when the rules of the airport cannot be had.
        std::function<Task<>()> ensureRulesReady;
    };
    explicit Tunnel(Services services);

    struct Request {
        ServerNode node;
        QString sessionId;
        RouteMode routeMode = RouteMode::rule;
        bool isExplicit = false; // the user asks for it, which takes the place of what still waits
    };
    // A request whose preparations are done.
    struct Prepared {
        Request request;
        std::uint64_t number = 0;
        std::uint64_t epoch = 0;
        std::uint64_t ticket = 0;
    };
    // What TUN mode needs, which may take a minute when the driver has to be installed. None when the
    // connection's life has changed meanwhile. Fails as TunPreflight::run does.
    Task<std::optional<Prepared>> prepare(Request request);
    Task<ConnectOutcome> connect(Prepared prepared);

    // True when the system's settings are the user's again.
    Task<bool> teardown() { return m_services.core.disconnect(); }
    bool isConnected() const { return m_services.core.state().isRunning; }
    // Of the last connect that ended well.
    const std::optional<ServerNode>& lastConnectedNode() const { return m_lastConnectedNode; }
    // A connect to this node may take its time: it waits for others, or changes a connection that works.
    bool isUnlimited(const ServerNode& node, RouteMode routeMode) const;

    // Before any automatic connect: whether nothing is left of an interrupted switch.
    Task<bool> recoverEgressForConnect(QList<ServerNode> nodes);
    // Runs what must not meet a connect, such as the recovery of the system's network at the start.
    template <std::invocable Operation>
    std::invoke_result_t<Operation> runSerialized(Operation operation) {
        return m_queue.enqueue(true, std::move(operation));
    }

private:
    Task<ConnectOutcome> run(Prepared prepared);
    Task<bool> confirm(std::uint64_t epoch, QString changed, QString failed);
    Task<> noteNode(ServerNode node, bool isNewConnection);
    void log(const QString& line) const { m_services.log(QStringLiteral("[Tunnel] ") + line); }

    const Services m_services;
    TunnelOperationQueue m_queue;
    std::uint64_t m_requests = 0;
    std::optional<ServerNode> m_lastConnectedNode;
};

} // namespace vossik
