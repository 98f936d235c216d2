#include "proxy_config/dns_section.h"

#include "proxy_config/domestic_domains.h"

namespace vossik {

namespace {

// A name server that answers for domestic domains alone.
Json domesticServer(const char* address, std::optional<int> port) {
    static const RuleTextList domains =
        RuleTextList{QStringLiteral("geosite:cn"), QStringLiteral("geosite:apple-cn"),
                     QStringLiteral("geosite:google-cn"), QStringLiteral("geosite:tld-cn")} +
        builtinDomesticDomains();
    Json server;
    server["a"] = address;
    if (port)
        server["p"] = *port;
    server["dm"] = domains;
    server["skipFallback"] = false;
    return server;
}

} // namespace

Json buildDns(bool allowIntranetDns, const QStringList& apiDnsServers, const RoutingSettings& routing,
              const LogLine& print) {
    print(apiDnsServers.isEmpty() ? QStringLiteral("[ProxyConfig] API DNS empty, using fallback")
                                  : QStringLiteral("[ProxyConfig] Using API DNS: [%1]")
                                        .arg(apiDnsServers.join(QStringLiteral(", "))));
    Json servers = Json::array();
    if (allowIntranetDns)
        servers.push_back("system");
    QStringList general = apiDnsServers;
    if (general.isEmpty())
        general = {QStringLiteral("8.8.8.8"), QStringLiteral("1.1.1.1")};
    if (routing.routeMode == RouteMode::rule) {
        servers.push_back(domesticServer("223.5.5.5", 53));
        servers.push_back(domesticServer("system", {}));
        if (!routing.rulesPack || !routing.rulesPack->hasAnyEntries())
            general = general.first(1);
    }
    general += QStringLiteral("localhost");
    for (const QString& server : general)
        servers.push_back(server);
    Json section;
    section["sv"] = servers;
    return section;
}

} // namespace vossik
