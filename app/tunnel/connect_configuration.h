// Gathers what the core's configuration depends on: rules, settings, and what the loaded core can do.
#pragma once

#include "tunnel/connection_control.h"
#include "tunnel/lan_proxy_creds.h"
#include "tunnel/surroundings.h"

namespace vossik {

class ConnectConfiguration {
public:
    struct Services {
        ConnectionControl& control;
        CoreCapabilities& capabilities;
        SettingsService& settings;
        LanProxyCreds& lanCredentials;
        ConnectionRules& rules;
        NodeRoutes& nodeRoutes;
        const ProxyConfig& proxyConfig;
        std::function<Json()> serviceConfiguration;
        LogLine log;
    };
    explicit ConnectConfiguration(Services services);

    // What the core takes over of the user's settings. It follows others only when it starts anew.
    struct Choices {
        QList<int> ports;
        std::optional<std::uint64_t> exposure; // to the local network, under which edition of the credentials
        QStringList dnsServers;
        bool allowIntranetDns = false;
        bool isUdpStrict = false;
        bool operator==(const Choices&) const = default;
    };
    Choices choices() const;

    struct Result {
        bool hasChainExit = false;
        bool hasSocks = false;
        QString text;
        QList<UserRuleGroup> userGroups; // whose rules it has
    };
    // For the ports and the route mode in the connection's state. Fails with a ConnectError when the node
    // cannot carry the user's own exit, else with what the rules or the sections fail with.
    Task<Result> buildConnectConfiguration(ServerNode node, QString connectionSessionId,
                                           std::optional<RoutingRulesPack> rules);

    // The part that decides which traffic goes where, out of the airport's rules and those of the user.
    RoutingSettings routing(std::optional<RoutingRulesPack> rules, QList<UserRuleGroup> groups,
                            const std::optional<Json>& capabilities) const;
    Task<QList<UserRuleGroup>> activeRuleSubscriptions();

private:
    Task<std::optional<LanCredentials>> lanCredentials();

    const Services m_services;
};

} // namespace vossik
