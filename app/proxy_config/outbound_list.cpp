#include "proxy_config/outbound_list.h"

#include "base/error.h"
#include "base/text.h"
#include "proxy_config/node_settings.h"
#include "proxy_config/socket_options.h"
#include "proxy_config/stream_settings.h"

#include <QHostAddress>

namespace vossik {

namespace {

bool isAnyOf(QStringView text, std::initializer_list<QStringView> words) {
    return std::find(words.begin(), words.end(), text) != words.end();
}

bool hasAny(const Json& map, std::initializer_list<std::string_view> names) {
    return std::any_of(names.begin(), names.end(), [&](std::string_view name) { return member(map, name); });
}

QString plainWord(const QString& text) {
    return trimmed(text).toLower();
}

// A setting, else the node's own field; none when it has neither.
std::optional<QString> settingOr(const ServerNode& node, const char* name,
                                 const std::optional<QString>& field) {
    const auto stored = asText(member(node.settings(), name));
    return stored ? stored : field;
}

Json nodeOutbound(const ServerNode& node, const char* tag, const QString& failure) {
    Json outbound = node.toOutbound();
    if (outbound.empty())
        throw StateError(failure);
    outbound["t"] = tag;
    finishOutbound(node, outbound);
    return outbound;
}

bool isCanonicalAddress(const QString& text) {
    const QHostAddress address(text);
    return !address.isNull() && address.toString() == text;
}

} // namespace

Json buildOutboundList(const ServerNode& selected, const std::optional<ServerNode>& chainExit) {
    Json list = Json::array();
    list.push_back(nodeOutbound(chainExit.value_or(selected), "p0",
                                QStringLiteral("proxy node has no supported outbound configuration")));
    if (chainExit) {
        if (!isChainSafe(selected) || !isChainSafe(*chainExit))
            throw StateError(QStringLiteral("chain proxy requires two chain-safe TCP outbound handlers"));
        list.push_back(
            nodeOutbound(selected, "chain-entry",
                         QStringLiteral("chain proxy requires two valid outbound configurations")));
        list[0]["proxySettings"]["tag"] = "chain-entry";
    }
    Json direct;
    direct["c"] = "b3";
    direct["t"] = "d0";
    direct["s"]["ds"] = "ui";
    list.push_back(direct);
    Json block;
    block["c"] = "b4";
    block["t"] = "x0";
    list.push_back(block);
    return list;
}

bool isChainSafe(const ServerNode& node) {
    if (isAnyOf(plainWord(node.network().value_or(QString())), {u"udp", u"quic", u"kcp"}))
        return false;
    if (node.type() == u"morvane") {
        const QString security = settingOr(node, "security", node.method()).value_or(QString());
        return isAnyOf(plainWord(security), {u"none", u"reality"});
    }
    return isAnyOf(node.type(), {u"vmess", u"vless", u"trojan", u"shadowsocks", u"anytls"});
}

QString impliedServerName(const ServerNode& node, const QString& host) {
    const bool isNamedByHost = isAnyOf(node.type(), {u"trojan", u"vmess"}) ||
                               (node.type() == u"vless" && normalizedSecurity(node) == u"reality");
    const QString name = splitList(textOf(member(node.settings(), "host")).value_or(QString())).value(0);
    // Some transports have other things there.
    return isNamedByHost && name.contains(u'.') && !name.contains(u':') ? name : host;
}

ServerNode withDialAddress(ResolvedBypassRegistry& registry, const ServerNode& node,
                           const QString& resolvedAddress, const QStringList& bypassList) {
    const QString host = trimmed(node.server());
    if (host.isEmpty() || !isCanonicalAddress(resolvedAddress) || !bypassList.contains(resolvedAddress))
        throw ArgumentError(QStringLiteral("desktop TUN dial address must be a canonical resolved IP "
                                           "(resolvedAddress: \"%1\")")
                                .arg(resolvedAddress));

    ServerNodeFields changed = node.fields();
    Json& settings = changed.settings;
    const QString network = settingOr(node, "network", node.network()).value_or(QString()).toLower();
    const QString security = settingOr(node, "security", node.method()).value_or(QString()).toLower();
    const bool isTls =
        isAnyOf(security, {u"tls", u"reality"}) || isTlsWanted(settings) ||
        isAnyOf(node.type(), {u"trojan", u"vless", u"vmess", u"hysteria2", u"tuic", u"anytls"});
    if (isTls && isBlankValue(member(settings, "sni")) && isBlankValue(member(settings, "serverName")))
        settings["sni"] = impliedServerName(node, host);
    if (isAnyOf(network, {u"ws", u"h2", u"xhttp", u"splithttp"}) && isBlankValue(member(settings, "host")))
        settings["host"] = host;
    if (!firstMember(settings, {"originalServer"}))
        settings["originalServer"] = host;
    settings["_desktop_tun_resolved_bypass_ips"] = bypassList;
    // A tarrick outbound takes its address from here, not from the server.
    if (node.type() == u"tarrick") {
        const Json* endpoint = asStringMap(member(settings, "endpoint"));
        Json dialled = endpoint ? *endpoint : Json::object();
        dialled["ip"] = resolvedAddress;
        if (!firstMember(dialled, {"domain"}))
            dialled["domain"] = host;
        settings["endpoint"] = dialled;
    }
    changed.server = resolvedAddress;
    registry[resolvedAddress + u'|' + QString::number(node.port())] = bypassList;
    return node.withFields(std::move(changed));
}

QString outboundJsonForNode(ResolvedBypassRegistry& registry, const ServerNode& node,
                            const std::optional<QString>& resolvedAddress) {
    const ServerNode dialled =
        resolvedAddress ? withDialAddress(registry, node, *resolvedAddress, {*resolvedAddress}) : node;
    return jsonText(buildOutboundList(dialled, std::nullopt)[0]);
}

bool canSwitchEgressInPlace(const ServerNode& current, const ServerNode& target) {
    const QString type = plainWord(current.type());
    if (type != plainWord(target.type()))
        return false;
    if (type == u"wireguard")
        return isFlagTrue(current.settings(), "shareTunnel") && isFlagTrue(target.settings(), "shareTunnel");
    return type == u"morvane" && normalizedSecurity(current) != u"none" &&
           normalizedSecurity(target) != u"none";
}

void applyIpStrategy(const ServerNode& node, Json& outbound) {
    static const std::pair<QStringView, const char*> strategies[] = {{u"ipv4", "UseIPv4"},
                                                                     {u"ipv4-prefer", "PreferIPv4"},
                                                                     {u"ipv6", "UseIPv6"},
                                                                     {u"ipv6-prefer", "PreferIPv6"}};
    const QString version = readIpVersion(node).value_or(QString());
    const auto strategy = std::find_if(std::begin(strategies), std::end(strategies),
                                       [&](const auto& entry) { return entry.first == version; });
    if (strategy == std::end(strategies) ||
        !isAnyOf(plainWord(node.type()),
                 {u"vmess", u"vless", u"trojan", u"shadowsocks", u"hysteria2", u"anytls", u"morvane"}))
        return;
    Json& settings = outbound["s"];
    if (!member(settings, "ds"))
        settings["ds"] = strategy->second;
}

void fillBlanks(const ServerNode& node, Json& outbound) {
    const auto fill = [](Json& present, const QString& value) {
        if (isBlankValue(&present))
            present = value;
    };
    if (node.type() == u"vless")
        fill(outbound["s"]["vn"][0]["us"][0]["en"], QStringLiteral("none"));
    const QString name = impliedServerName(node, QString());
    if (!name.isEmpty() && textOf(member(outbound["ss"], "sc")) == u"tls")
        fill(outbound["ss"]["ts"]["sn"], name);
}

void finishOutbound(const ServerNode& node, Json& outbound) {
    applyIpStrategy(node, outbound);
    fillBlanks(node, outbound);
    if (node.type() == u"tarrick")
        return;
    Json& options = outbound["ss"]["so"];
    if (options.is_null())
        options = Json::object();
    // The morvane builder leaves no keep-alive interval in, and none is added.
    if (node.type() != u"morvane" &&
        !hasAny(options, {"ki", "tcpKeepAliveInterval", "tcp_keep_alive_interval"}))
        options["ki"] = 30;
    if (!hasAny(options, {"nd", "tcpNoDelay", "tcp_no_delay"}))
        options["nd"] = true;
}

QString normalizedSecurity(const ServerNode& node) {
    const QString security = plainWord(settingOr(node, "security", node.method()).value_or(QString()));
    return isAnyOf(security, {u"none", u"reality"}) ? security : QStringLiteral("tls");
}

} // namespace vossik
