#include "tunnel/connect_configuration.h"

#include "proxy_config/outbound_list.h"
#include "proxy_config/service_documents.h"
#include "tunnel/connect_error.h"

namespace vossik {

ConnectConfiguration::ConnectConfiguration(Services services)
    : m_services(std::move(services)) {}

ConnectConfiguration::Choices ConnectConfiguration::choices() const {
    const Settings& settings = m_services.settings.current();
    return {.ports = settings.localProxyPorts(),
            .exposure =
                settings.lanProxyEnabled ? std::optional(m_services.lanCredentials.edition()) : std::nullopt,
            .dnsServers = settings.customDnsServers,
            .allowIntranetDns = settings.allowIntranetDns,
            .isUdpStrict = settings.udpFailLoud.value_or(false)};
}

Task<ConnectConfiguration::Result>
ConnectConfiguration::buildConnectConfiguration(ServerNode node, QString connectionSessionId,
                                                std::optional<RoutingRulesPack> rules) {
    const std::optional<LanCredentials> lan = co_await lanCredentials();
    const std::optional<Json> capabilities = m_services.capabilities.runtimeCapabilities(false);
    const QList<UserRuleGroup> groups = co_await activeRuleSubscriptions();
    RoutingSettings routingSettings = routing(std::move(rules), groups, capabilities);

    const std::optional<ServerNode> exit =
        co_await m_services.nodeRoutes.chainExit(outboundChainCapabilities(capabilities));
    if (exit && !isChainSafe(node))
        throw ConnectError(QStringLiteral("chain_entry_protocol_unsupported"),
                           QStringLiteral("The selected airport node cannot be used as a TCP chain entry."));

    const Settings& settings = m_services.settings.current();
    const ConnectionState& state = m_services.control.state();
    const Json service = m_services.serviceConfiguration();
    ProxyConfigRequest request{
        .node = node,
        .chainExitNode = exit,
        .routing = std::move(routingSettings),
        .inbounds = {.socksEnabled = settings.enableSocksProxy,
                     .socksPort = state.socksPort,
                     .httpPort = state.httpPort,
                     .lanCredentials = lan,
                     .mixedInboundSupported = m_services.capabilities.mixedInboundSupported()},
        .allowIntranetDns = settings.allowIntranetDns,
        .connectionSessionId = connectionSessionId,
        .h2ProfilesDocument = h2Profiles(service),
        .tlsClientHelloSpecsDocument = tlsClientHelloSpecs(service),
    };
    const bool hasSocks = request.inbounds.socksEnabled;
    co_return Result{exit.has_value(), hasSocks, co_await m_services.proxyConfig.build(std::move(request)),
                     groups};
}

RoutingSettings ConnectConfiguration::routing(std::optional<RoutingRulesPack> rules,
                                              QList<UserRuleGroup> groups,
                                              const std::optional<Json>& capabilities) const {
    const RoutingCapabilities supported = routingCapabilities(capabilities);
    return {.routeMode = m_services.control.state().routeMode,
            .ipIfNonMatchSupported = supported.ipIfNonMatch,
            .regexSupported = supported.regex,
            .rulesPack = std::move(rules),
            .userRuleGroups = std::move(groups)};
}

Task<std::optional<LanCredentials>> ConnectConfiguration::lanCredentials() {
    if (!m_services.settings.current().lanProxyEnabled)
        co_return std::nullopt;
    const std::optional<LanCredentials> credentials = co_await m_services.lanCredentials.read();
    if (!credentials)
        m_services.log(QStringLiteral(
            "[NativeCore] LAN proxy toggle is ON but credentials are missing — falling back to "
            "loopback-only. User needs to set credentials in Settings → LAN Proxy."));
    co_return credentials;
}

Task<QList<UserRuleGroup>> ConnectConfiguration::activeRuleSubscriptions() {
    const Task<QList<UserRuleGroup>> groups = m_services.rules.userGroups();
    if (const std::exception_ptr failure = co_await groups.failure())
        m_services.log(QStringLiteral("[NativeCore] user subscription snapshot failed: ") +
                       errorText(failure));
    co_return co_await groups;
}

} // namespace vossik
