// Gets back a connection that ended without anybody asking for it.
#pragma once

#include "tunnel/connect_request.h"
#include "tunnel/connection_cleanup.h"
#include "tunnel/traffic_hold.h"

namespace vossik {

class CoreRecovery {
public:
    struct Services {
        const TunnelSurroundings& around;
        ConnectionControl& control;
        CoreRuntime& core;
        ConnectionCleanup& cleanup;
        TrafficHold& hold;
        std::function<Task<ConnectResult>(ConnectRequest)> connect;
        std::function<std::optional<QString>()> coreVersion;
    };
    explicit CoreRecovery(Services services);

    // Tries after 2, 4 and 8 s and then gives up, unless the computer has no network. With the user's kill
    // switch on it holds traffic back meanwhile, and goes on after another 15 s. A connect or disconnect of
    // the user ends it without a word.
    void recoverCore(QString trigger, std::optional<QString> error);
    // The same when the core runs on but its node does not answer.
    void beginForSilentNode(QString error, ProbeOutcome probe);
    // To another entry of the node, at once. When that fails, the connection is got back like a lost one.
    void goToOtherEntry();
    // The same when the entry has not answered at all, but only to one that was not tried since a connection
    // last worked. Does nothing for a node without entries.
    Task<> leaveSilentEntry(ProbeOutcome probe, std::function<bool()> isCurrent);
    bool isActive() const { return m_isActive; }
    // While a lost connection is got back, if the user's kill switch is on. Nothing else may be connecting.
    void holdTraffic();
    // A connection stands: its end is news again.
    void connectionMade();

private:
    struct Wanted {
        ConnectRequest request;
        TunnelMode lostMode;
    };
    void recordUnexpectedStop(const QString& trigger, const std::optional<QString>& error);
    void blame(const QString& trigger, const std::optional<QString>& error,
               const std::optional<ProbeOutcome>& probe);
    // Whether the next connect dials an address for the first time.
    Task<bool> goesElsewhere(ServerNode node);
    void start(QString trigger, std::optional<QString> error, std::optional<ProbeOutcome> probe);
    Wanted presentConnection() const;
    ServerNode newestOf(ServerNode node);
    Task<> run(Wanted wanted, QString trigger, bool isLost);
    bool hasKillSwitch() const { return m_services.around.settings.current().killSwitch; }
    Task<bool> awaitNetwork(Wanted wanted);
    Task<bool> retry(Wanted wanted, std::chrono::seconds delay);
    Task<bool> joinCleanup();
    Task<> giveUp(Wanted wanted);
    void log(const QString& line) const { m_services.around.log(QStringLiteral("[NativeCore] ") + line); }

    const Services m_services;
    bool m_isActive = false;
    std::optional<TunnelMode> m_lostMode; // of the connection that is got back
    bool m_isStopRecorded = false;
    QString m_reason;                   // of the last loss
    std::optional<ServerNode> m_listed; // the connection's node, as the account's list had it last
};

} // namespace vossik
