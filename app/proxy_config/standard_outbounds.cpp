#include "proxy_config/standard_outbounds.h"

#include "base/error.h"
#include "base/text.h"
#include "proxy_config/node_settings.h"
#include "proxy_config/socket_options.h"
#include "proxy_config/stream_settings.h"

namespace vossik {

namespace {

Json valueOr(const Json& settings, std::string_view name, const QString& fallback) {
    const Json* value = firstMember(settings, {name});
    return value ? *value : Json(fallback);
}

Json outboundOf(const char* code, const char* listName, Json server) {
    Json outbound;
    outbound["c"] = code;
    outbound["s"][listName] = Json::array({std::move(server)});
    return outbound;
}

Json serverAt(const ServerNode& node) {
    Json server;
    server["a"] = node.server();
    server["p"] = node.port();
    return server;
}

Json serverWithPassword(const ServerNode& node) {
    Json server = serverAt(node);
    server["pw"] = node.credential().value_or(QString());
    return server;
}

// Under REALITY, these two protocols write the list whenever the setting is there, also an empty one.
std::optional<QStringList> realityAlpn(const Json& settings) {
    const auto alpn = textSetting(settings, "alpn");
    if (!alpn)
        return std::nullopt;
    return splitList(*alpn);
}

// VLESS and VMess do not honour the wish to leave the certificate unchecked.
std::optional<Json> checkedTls(const Json& settings) {
    return tlsSettings({.handshakeRace = readHandshakeRace(settings),
                        .serverName = textSetting(settings, "sni"),
                        .alpn = alpnList(member(settings, "alpn")),
                        .fingerprint = textSetting(settings, "fp")});
}

Json httpHeader(const TransportSettings& transport) {
    Json request = Json::object();
    if (transport.host && !transport.host->isEmpty())
        request["hd"]["h"] = splitList(*transport.host);
    if (transport.path && !transport.path->isEmpty())
        request["pa"] = splitList(*transport.path);
    Json header;
    header["tp"] = "http";
    header["rq"] = request;
    return header;
}

QString trojanServerName(const ServerNode& node, const TransportSettings& transport) {
    const auto name = textOf(member(node.settings(), "sni"));
    if (name && !name->isEmpty())
        return *name;
    const QString host = trimmed(transport.host.value_or(QString()).section(u',', 0, 0));
    return host.isEmpty() ? node.server() : host;
}

} // namespace

Json buildVmessOutbound(const ServerNode& node) {
    const Json& settings = node.settings();
    Json user;
    user["i"] = node.credential().value_or(QString());
    user["ai"] = parseInteger(node.alterId().value_or(QString())).value_or(0);
    user["sc"] = node.method().value_or(QStringLiteral("auto"));
    Json server = serverAt(node);
    server["us"] = Json::array({user});

    const QString network = networkOf(node);
    Json stream;
    stream["n"] = network;
    putTransport(stream, network, TransportSettings(settings));
    if (textOf(member(settings, "tls")) == u"tls") {
        stream["sc"] = "tls";
        putGiven(stream, "ts", checkedTls(settings));
    }
    putGiven(stream, "so", readSocketOptions(settings));

    Json outbound = outboundOf("a1", "vn", server);
    outbound["ss"] = stream;
    return outbound;
}

Json buildVlessOutbound(const ServerNode& node) {
    const Json& settings = node.settings();
    Json user;
    user["i"] = node.credential().value_or(QString());
    user["en"] = valueOr(settings, "encryption", QStringLiteral("none"));
    putPresent(user, "fl", member(settings, "flow"));
    Json server = serverAt(node);
    server["us"] = Json::array({user});

    const TransportSettings transport(settings);
    const auto headerType = textSetting(settings, "headerType");
    const QString security = wantedSecurity(settings);
    const QString network = networkOf(node);
    Json stream;
    stream["n"] = network;
    if (network == u"tcp") {
        stream["tc"]["hdr"] = headerType == u"http" ? httpHeader(transport) : Json{{"tp", "none"}};
    } else {
        putTransport(stream, network, transport);
    }
    if (security == u"reality") {
        requireRealityPublicKey(node, QStringLiteral("vless"));
        const auto name = textOf(member(settings, "sni"));
        stream["sc"] = "reality";
        stream["rs"] = realitySettings(settings, name && !name->isEmpty() ? name : transport.host,
                                       realityAlpn(settings));
    } else if (security == u"tls" || isTlsWanted(settings)) {
        stream["sc"] = "tls";
        putGiven(stream, "ts", checkedTls(settings));
    }
    putGiven(stream, "so", readSocketOptions(settings));

    Json outbound = outboundOf("a2", "vn", server);
    outbound["ss"] = stream;
    return outbound;
}

Json buildTrojanOutbound(const ServerNode& node) {
    const Json& settings = node.settings();
    const TransportSettings transport(settings);
    const auto headerType = textSetting(settings, "headerType");
    const bool isReality = wantedSecurity(settings) == u"reality";
    const QString network = networkOf(node);
    Json stream;
    stream["n"] = network;
    stream["sc"] = isReality ? "reality" : "tls";
    if (network != u"tcp")
        putTransport(stream, network, transport);
    else if (headerType)
        stream["tc"]["hdr"]["tp"] = *headerType;
    if (isReality) {
        requireRealityPublicKey(node, QStringLiteral("trojan"));
        stream["rs"] = realitySettings(settings, trojanServerName(node, transport), realityAlpn(settings));
    } else {
        putGiven(stream, "ts",
                 tlsSettings({.handshakeRace = readHandshakeRace(settings),
                              .serverName = trojanServerName(node, transport),
                              .insecure = isInsecure(settings),
                              .alpn = alpnList(member(settings, "alpn")),
                              .fingerprint = textSetting(settings, "fp")}));
    }
    putGiven(stream, "so", readSocketOptions(settings));

    Json outbound = outboundOf("a3", "sv", serverWithPassword(node));
    outbound["ss"] = stream;
    return outbound;
}

Json buildShadowsocksOutbound(const ServerNode& node) {
    const QString method = node.method().value_or(QStringLiteral("aes-128-gcm"));
    Json server = serverWithPassword(node);
    server["m"] = method;
    server["ut"] = true;
    Json outbound;
    outbound["c"] = "a4";
    outbound["s"]["m"] = method;
    outbound["s"]["sv"] = Json::array({server});
    return outbound;
}

Json buildHysteria2Outbound(const ServerNode& node) {
    const Json& settings = node.settings();
    auto password = textSetting(settings, "password");
    if (!password)
        password = textSetting(settings, "auth");
    if (!password)
        password = node.credential();
    if (!password || password->isEmpty())
        throw FormatError(QStringLiteral("hysteria2 outbound: auth missing for node \"%1\" - no "
                                         "password/auth/uuid source resolved")
                              .arg(node.name()));

    Json outbound;
    outbound["c"] = "a5";
    Json& server = outbound["s"];
    server["v"] = 2;
    server["a"] = node.server();
    server["p"] = node.port();
    server["pw"] = *password;

    Json transport;
    transport["v"] = 2;
    transport["au"] = *password;
    transport["cg"] = textSetting(settings, "congestion").value_or(QStringLiteral("bbr"));
    putFilled(transport, "up", asText(member(settings, "up")));
    putFilled(transport, "down", asText(member(settings, "down")));
    Json stream;
    stream["n"] = "hysteria";
    stream["sc"] = "tls";
    stream["hy"] = transport;
    putGiven(stream, "ts",
             tlsSettings({.handshakeRace = readHandshakeRace(settings),
                          .serverName = textSetting(settings, "sni"),
                          .insecure = isInsecure(settings)}));
    putGiven(stream, "so", readSocketOptions(settings));
    outbound["ss"] = stream;
    return outbound;
}

Json buildWireguardOutbound(const ServerNode& node) {
    const Json& settings = node.settings();
    const Json* storedKey = firstMember(settings, {"secretKey", "privateKey"});
    const QString privateKey = (storedKey ? textOf(storedKey) : node.credential()).value_or(QString());
    if (privateKey.isEmpty())
        throw FormatError(QStringLiteral("wireguard outbound: secretKey missing for node \"%1\" - no "
                                         "secretKey/privateKey/uuid source resolved")
                              .arg(node.name()));
    const QString publicKey = textOf(member(settings, "publicKey")).value_or(QString());
    if (publicKey.isEmpty())
        throw FormatError(
            QStringLiteral("wireguard outbound: publicKey missing for node \"%1\"").arg(node.name()));

    Json peer;
    peer["ep"] = node.server() + u':' + QString::number(node.port());
    peer["pk"] = publicKey;
    if (const auto keepAlive = integerSetting(settings, "keepAlive"); keepAlive > 0)
        peer["ka"] = *keepAlive;
    putGiven(peer, "aip", listedTexts(member(settings, "allowedIPs")));

    Json outbound;
    outbound["c"] = "a6";
    Json& tunnel = outbound["s"];
    tunnel["sk"] = privateKey;
    tunnel["a"] =
        listedTexts(member(settings, "address")).value_or(QStringList(QStringLiteral("10.0.0.1/32")));
    tunnel["pr"] = Json::array({peer});
    tunnel["mt"] = integerSetting(settings, "mtu").value_or(1420);
    if (isFlagTrue(settings, "shareTunnel"))
        tunnel["shareTunnel"] = true;
    if (const Json* reserved = member(settings, "reserved"); reserved && reserved->is_array())
        tunnel["rv"] = *reserved;
    return outbound;
}

Json buildTuicOutbound(const ServerNode& node) {
    const Json& settings = node.settings();
    Json server = serverAt(node);
    server["ui"] = valueOr(settings, "uuid", node.credential().value_or(QString()));
    server["pw"] = valueOr(settings, "password", QString());
    server["cc"] = valueOr(settings, "congestion_control", QStringLiteral("cubic"));
    server["ur"] = valueOr(settings, "udp_relay_mode", QStringLiteral("native"));

    Json tls;
    tls["sn"] = textSetting(settings, "sni").value_or(node.server());
    tls["al"] = splitList(textSetting(settings, "alpn").value_or(QStringLiteral("h3")));
    if (isInsecure(settings))
        tls["ais"] = true;
    putGiven(tls, "handshakeRace", readHandshakeRace(settings));
    Json stream;
    stream["sc"] = "tls";
    stream["ts"] = tls;
    putGiven(stream, "so", readSocketOptions(settings));

    Json outbound = outboundOf("a7", "sv", server);
    outbound["ss"] = stream;
    return outbound;
}

Json buildAnytlsOutbound(const ServerNode& node) {
    Json stream;
    stream["n"] = networkOf(node);
    putSecurity(stream, node, QStringLiteral("anytls"));
    putGiven(stream, "so", readSocketOptions(node.settings()));

    Json outbound = outboundOf("anytls", "sv", serverWithPassword(node));
    outbound["ss"] = stream;
    return outbound;
}

} // namespace vossik
