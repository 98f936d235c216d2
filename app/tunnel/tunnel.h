// The one road by which the client connects: what each connect needs before the core takes it on, and what is
// noted when it stands.
#pragma once

#include "tunnel/connection_sessions.h"
#include "tunnel/rust_core_service.h"
#include "tunnel/windows_tun_preflight.h"

namespace vossik {

struct ConnectOutcome {
    bool succeeded = false;
    bool isFinal = false; // the connection before it stays up
    std::optional<SwitchResult> switched;
    bool isSuperseded = false; // by another connect, a disconnect or a sign-out
};

class Tunnel {
public:
    struct Services {
        RustCoreService& core;
        WindowsTunPreflight& preflight;
        SettingsService& settings;
        RandomSource& random;
        LogLine log;
        // Fails when the rules of the airport cannot be had.
        std::function<Task<>()> ensureRulesReady;
        // A node as the account's list has it now, and itself when it is not there.
        std::function<ServerNode(const ServerNode&)> newestOf = std::identity();
    };
    explicit Tunnel(Services services);

    // What TUN mode needs, which may take a minute when the driver has to be installed. Gives whether the
    // connect is still wanted. Fails as WindowsTunPreflight::run does, but for the missing rights where the
    // system's proxy may stand in for the TUN, or does so already.
    Task<bool> prepare(ConnectWish wish, bool canStandIn = false);
    struct Request {
        ServerNode node;
        QString sessionId;
        RouteMode routeMode = RouteMode::rule;
        ConnectWish wish;
    };
    Task<ConnectOutcome> connect(Request request);

    // True when the system's settings are the user's again.
    Task<bool> teardown() { return m_services.core.disconnect(); }
    bool isConnected() const { return m_services.core.state().isRunning; }
    // Of the last connect that ended well.
    const std::optional<ServerNode>& lastConnectedNode() const { return m_lastConnectedNode; }
    // What the user has to know of it, once.
    std::optional<QString> takeNotice() { return std::exchange(m_notice, std::nullopt); }
    // A connect to this node may take its time: it waits for others, or changes a connection that works.
    bool isUnlimited(const ServerNode& node, RouteMode routeMode) const;

    // Before any automatic connect: whether nothing is left of an interrupted switch.
    Task<bool> recoverEgressForConnect(QList<ServerNode> nodes);

private:
    Task<> noteNode(ServerNode node, bool isNewConnection);
    void log(const QString& line) const { m_services.log(QStringLiteral("[Tunnel] ") + line); }

    const Services m_services;
    // Held by what takes its time: whoever waits for that may take his too.
    const std::shared_ptr<const void> m_patience = std::make_shared<char>();
    std::optional<ServerNode> m_lastConnectedNode;
    std::optional<QString> m_notice;
    bool m_lacksRights = false; // for the TUN that the user has chosen; the last connect went on without
};

} // namespace vossik
