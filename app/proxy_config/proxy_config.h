// Builds what the native core runs out of server nodes.
#pragma once

#include "base/async/clock.h"
#include "proxy_config/inbound_section.h"
#include "proxy_config/outbound_list.h"
#include "proxy_config/routing_section.h"

namespace vossik {

// All that one connection's configuration depends on, apart from the name servers.
struct ProxyConfigRequest {
    ServerNode node;
    std::optional<ServerNode> chainExitNode;
    RoutingSettings routing;
    InboundSettings inbounds;
    bool allowIntranetDns = false;
    QString connectionSessionId;
    // JSON texts that the service hands down to the core; left out when they cannot be read.
    std::optional<QString> h2ProfilesDocument;
    std::optional<QString> tlsClientHelloSpecsDocument;
};

class ProxyConfig {
public:
    struct Services {
        Clock& clock;
        // Both are also called on workers.
        LogLine log;
        LogLine print;
        std::function<QStringList()> customDnsServers;
        std::function<QStringList()> airportDnsServers;
    };
    explicit ProxyConfig(Services services);

    // The text that the core is started with, assembled on a worker. Fails with what the sections fail with.
    Task<QString> build(ProxyConfigRequest request) const;
    // The user's own name servers, else those of the airport.
    QStringList apiDnsServers() const;

    struct Surroundings {
        QStringList apiDnsServers;
        std::chrono::sys_seconds now;
        LogLine log;
        LogLine print;
    };
    static Json assemble(const ProxyConfigRequest& request, const Surroundings& surroundings);
    // A StateError when a routing rule names an outbound that is not there: the core would fail every
    // connection that the rule matches.
    static void checkOutboundTags(const Json& configuration);

private:
    Services m_services;
};

} // namespace vossik
