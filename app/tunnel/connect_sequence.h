// The steps of one connect, from a free port to traffic that flows.
#pragma once

#include "tunnel/connect_configuration.h"
#include "tunnel/connect_request.h"
#include "tunnel/core_start.h"
#include "tunnel/egress/in_place_switch.h"
#include "tunnel/fast_tun_swap.h"
#include "tunnel/start_admission.h"
#include "tunnel/traffic_hold.h"
#include "tunnel/tun_start.h"

namespace vossik {

class ConnectSequence {
public:
    struct Services {
        const TunnelSurroundings& around;
        ConnectionControl& control;
        CoreRuntime& core;
        CoreStart& coreStart;
        ConnectionCleanup& cleanup;
        StartAdmission& admission;
        TrafficHold& hold;
        ConnectConfiguration& configuration;
        TunStart& tunStart;
        InPlaceSwitch& inPlaceSwitch;
        FastTunSwap& tunSwap;
        EgressRecovery& egressRecovery;
        ReadableRules& readableRules;
        // When the core takes connections, and when the connection is complete.
        std::function<void()> startWatching;
        std::function<void()> startSession;
    };
    explicit ConnectSequence(Services services);

    // The caller holds the connection's lock. Never fails: the state's last error tells why there is no
    // connection.
    Task<ConnectResult> run(ConnectRequest request);
    // Whether the running connection has the mode and all else that the user has chosen by now.
    bool followsSettings() const;

private:
    Task<ConnectResult> runIn(TunnelMode mode, ConnectRequest request);
    Task<RouteMode> resolveRouteMode(TunnelMode mode, RouteMode wanted);
    Task<std::optional<ConnectResult>> switchNode(TunnelMode mode, ConnectRequest request);
    Task<bool> holdTraffic(TunnelMode mode);
    Task<bool> endPresentConnection(TunnelMode mode);
    Task<ConnectResult> connect(TunnelMode mode, ConnectRequest request);
    bool runsUnseen();
    void subscribeKestrilFromSubscription();
    bool areNewPortsFree();
    Task<bool> lockPorts();
    // Else the state's last error tells it.
    bool areFree(const QList<int>& ports);
    QList<int> findOccupied(QList<int> ports) const;
    void tellOccupied(const QList<int>& ports);
    Task<std::optional<TunStart::Preparation>> prepareEffectiveNode(TunnelMode mode, ServerNode node);
    void commit(const ConnectRequest& request, const ServerNode& effectiveNode, TunnelMode mode);
    Task<ConnectResult> replaceTun(ConnectRequest request);
    Task<> setSystemProxy(TunnelMode mode);
    Task<> releaseSystemProxy(LocalPorts ports);
    void complete(const ConnectConfiguration::Result& configuration);
    Task<> undo(std::exception_ptr failure);

    // Whether a clean-up has undone everything within 5 s.
    Task<bool> cleanUp(QString start);
    void setError(const QString& text) { m_services.control.set(&ConnectionState::lastErrorMessage, text); }
    void log(const QString& line) const { m_services.around.log(QStringLiteral("[NativeCore] ") + line); }

    const Services m_services;
    ConnectConfiguration::Choices m_choices; // of the running core
};

} // namespace vossik
