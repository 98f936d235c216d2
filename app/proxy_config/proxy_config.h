// Builds what the native core runs out of server nodes.
#pragma once

#include "base/async/clock.h"
#include "base/error.h"
#include "foundation/enumerations.h"
#include "proxy_config/server_node.h"
#include "routing_rules/routing_rules_pack.h"

#include <QHash>

namespace vossik {

// For each address and port that a node is dialled at ("<address>|<port>"), the addresses to route around
// the tunnel.
using ResolvedBypassRegistry = QHash<QString, QStringList>;

// The compiled rules of one rule subscription of the user.
struct UserRuleGroup {
    QString subscriptionId;
    RoutingRulesPack pack;
};

struct RoutingSettings {
    RouteMode routeMode = RouteMode::rule;
    // What the loaded core can do.
    bool ipIfNonMatchSupported = false;
    bool regexSupported = false;
    std::optional<RoutingRulesPack> rulesPack;
    QList<UserRuleGroup> userRuleGroups;
};

// The account that other machines need.
struct LanCredentials {
    QString user;
    QString password;
};

struct InboundSettings {
    bool socksEnabled = true;
    int socksPort = 0;
    int httpPort = 0;
    // When given, the listeners are open to other machines.
    std::optional<LanCredentials> lanCredentials;
    bool mixedInboundSupported = false;
};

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

// A listener that the core reports as open.
struct ListenerSummary {
    QString tag;
    QString protocol;
    QString addr;
    int port;
    bool udp;
    QString security;
};

// Rules with regular expressions for a core that takes none.
class RoutingRegexUnsupported : public Error {
public:
    explicit RoutingRegexUnsupported(qsizetype ruleCount);
    QString typeName() const override { return QStringLiteral("RoutingRegexUnsupported"); }
    static QString code() { return QStringLiteral("routing_regex_unsupported"); }
    qsizetype ruleCount() const { return m_ruleCount; }

private:
    qsizetype m_ruleCount;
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

    static Json buildDns(bool allowIntranetDns, const QStringList& apiDnsServers,
                         const RoutingSettings& routing, const LogLine& print);
    // A StateError for an account without user or password.
    static Json buildInbounds(const InboundSettings& settings);
    static std::optional<ListenerSummary> parseListenerSummary(const Json& value);
    // `chainActive`: traffic leaves through a chain, which carries TCP alone.
    static Json buildRouting(const RoutingSettings& settings, bool chainActive, const LogLine& log);
    static qsizetype countRegexpRules(const Json& ruleList);

    // The outbounds "p0" (the way out), "d0" (direct) and "x0" (block). With a chain exit, that node is "p0"
    // and is dialled through the selected one, "chain-entry". A StateError when they cannot carry it.
    static Json buildOutboundList(const ServerNode& selected, const std::optional<ServerNode>& chainExit);
    // Whether the node can be a hop of a chain.
    static bool isChainSafe(const ServerNode& node);

    // The node dialled at an address resolved beforehand, so that the tunnel never resolves its own server.
    // Registers the bypass list; an ArgumentError when the address is not one of it in canonical form.
    static ServerNode withDialAddress(ResolvedBypassRegistry& registry, const ServerNode& node,
                                      const QString& resolvedAddress, const QStringList& bypassList);
    // Text of the node's "p0" outbound, by which two of them are compared.
    static QString outboundJsonForNode(ResolvedBypassRegistry& registry, const ServerNode& node,
                                       const std::optional<QString>& resolvedAddress);
    // Whether the core can go over from one node to the other without a new connection.
    static bool canSwitchEgressInPlace(const ServerNode& current, const ServerNode& target);

    // Writes the IP version that the node prefers into its outbound.
    static void applyIpStrategy(const ServerNode& node, Json& outbound);
    // The same, and the socket options that every outbound has unless the node sets its own.
    static void finishOutbound(const ServerNode& node, Json& outbound);

private:
    Services m_services;
};

// Domains that always go direct in rule mode and are resolved by domestic name servers.
const RuleTextList& builtinDomesticDomains();

// "none", "reality" or "tls".
QString normalizedSecurity(const ServerNode& node);

} // namespace vossik
