#include "proxy_config/clash_node.h"

#include "base/text.h"
#include "proxy_config/morvane_outbound.h"
#include "proxy_config/node_settings.h"
#include "proxy_config/stream_settings.h"
#include "proxy_config/uri.h"

namespace vossik {

namespace {

// The sub-maps in which subscription documents keep transport options; null when absent.
struct OptionMaps {
    explicit OptionMaps(const Json& map)
        : split(firstMap(map, {"splithttp-opts", "splithttpOpts", "split-http-opts", "splitHttpOpts"}))
        , xhttp(firstMap(map, {"xhttp-opts", "xhttpOpts"}))
        , ws(firstMap(map, {"ws-opts"}))
        , grpc(firstMap(map, {"grpc-opts", "grpcOpts"}))
        , h2(firstMap(map, {"h2-opts", "http-opts", "httpOpts"})) {
        if (!xhttp)
            xhttp = split;
    }
    const Json* split;
    const Json* xhttp;
    const Json* ws;
    const Json* grpc;
    const Json* h2;
};

const Json* realityOptions(const Json& map) {
    return firstMap(map, {"reality-opts", "realityOpts"});
}

const Json* in(const Json* map, std::initializer_list<std::string_view> names) {
    return map ? firstMember(*map, names) : nullptr;
}

// The first that is there.
const Json* either(const Json* first, const Json* second) {
    return first ? first : second;
}

std::optional<QString> text(const Json& map, std::initializer_list<std::string_view> names) {
    return asText(firstMember(map, names));
}

QString textOr(const Json& map, std::initializer_list<std::string_view> names, const QString& fallback) {
    return text(map, names).value_or(fallback);
}

void putAlpn(Json& settings, const Json& map) {
    const Json* alpn = firstMember(map, {"alpn"});
    if (!alpn || !alpn->is_array()) {
        putPresent(settings, "alpn", alpn);
        return;
    }
    QStringList names;
    for (const Json& element : *alpn)
        names += textForm(element);
    settings["alpn"] = names.join(u',');
}

void putFingerprint(Json& settings, const Json& map) {
    putGiven(settings, "fp", text(map, {"fp", "client-fingerprint"}));
}

void putTransportKeys(Json& settings, const Json& map) {
    const OptionMaps options(map);
    const Json* headers = options.ws ? asStringMap(member(*options.ws, "headers")) : nullptr;
    auto host = asText(in(headers, {"Host", "host"}));
    if (!host)
        host = joinHostValue(in(options.h2, {"host"}));
    if (!host)
        host = joinHostValue(in(options.xhttp, {"host"}));
    putFilled(settings, "host", host);
    putFilled(settings, "path",
              asText(either(either(in(options.ws, {"path"}), in(options.h2, {"path"})),
                            in(options.xhttp, {"path"}))));
    putFilled(settings, "serviceName", asText(in(options.grpc, {"grpc-service-name", "serviceName"})));
    putGiven(settings, "multiMode", parseTruthy(asText(in(options.grpc, {"multiMode", "multi_mode"}))));
    putFilled(settings, "mode", asText(in(options.xhttp, {"mode"})));
    const Json* xhttpHeaders = asStringMap(in(options.xhttp, {"headers"}));
    if (xhttpHeaders && !xhttpHeaders->empty())
        settings["headers"] = *xhttpHeaders;
    putFingerprint(settings, map);
    putAlpn(settings, map);
}

std::optional<QString> securityOf(const Json& map) {
    if (auto security = text(map, {"security"}))
        return security;
    if (realityOptions(map))
        return QStringLiteral("reality");
    if (isFlagTrue(map, "tls"))
        return QStringLiteral("tls");
    return std::nullopt;
}

void putRealityKeys(Json& settings, const Json& map) {
    const Json* reality = realityOptions(map);
    putPresent(settings, "pbk", in(reality, {"public-key"}));
    putPresent(settings, "sid", in(reality, {"short-id"}));
    putPresent(settings, "spx", in(reality, {"spider-x"}));
}

// For the protocols whose own keys win over the options.
void putRealityKeysAndOwn(Json& settings, const Json& map) {
    putRealityKeys(settings, map);
    for (const char* name : {"pbk", "sid", "spx"})
        putPresent(settings, name, member(map, name));
}

QString vmessNetwork(const Json& map) {
    if (auto network = text(map, {"network"}))
        return *network;
    if (firstMember(map, {"ws-opts"}))
        return QStringLiteral("ws");
    if (firstMember(map, {"grpc-opts", "grpcOpts"}))
        return QStringLiteral("grpc");
    if (firstMember(map, {"h2-opts", "http-opts", "httpOpts"}))
        return QStringLiteral("h2");
    const OptionMaps options(map);
    if (!options.xhttp)
        return QStringLiteral("tcp");
    return options.split ? QStringLiteral("splithttp") : QStringLiteral("xhttp");
}

QString streamNetwork(const Json& map) {
    const OptionMaps options(map);
    const QString implied = options.split   ? QStringLiteral("splithttp")
                            : options.xhttp ? QStringLiteral("xhttp")
                                            : QStringLiteral("tcp");
    return textOr(map, {"network"}, implied);
}

void readVmess(ServerNodeFields& node, const Json& map) {
    node.credential = text(map, {"uuid", "id"});
    node.method = textOr(map, {"cipher", "security"}, QStringLiteral("auto"));
    node.alterId = textOr(map, {"alterId", "aid"}, QStringLiteral("0"));
    node.network = vmessNetwork(map);
    putTransportKeys(node.settings, map);
    if (isTlsWanted(map))
        node.settings["tls"] = "tls";
    putPresent(node.settings, "sni", firstMember(map, {"sni", "servername"}));
}

// What trojan and vless entries share.
void readStream(ServerNodeFields& node, const Json& map) {
    node.network = streamNetwork(map);
    const Json* serverName = firstMember(map, {"sni", "servername"});
    node.settings["sni"] = serverName ? *serverName : Json(node.server);
    putGiven(node.settings, "security", securityOf(map));
    putFingerprint(node.settings, map);
    putRealityKeys(node.settings, map);
    putTransportKeys(node.settings, map);
}

void readTrojan(ServerNodeFields& node, const Json& map) {
    node.credential = text(map, {"password"});
    readStream(node, map);
}

void readVless(ServerNodeFields& node, const Json& map) {
    node.credential = text(map, {"uuid"});
    putGiven(node.settings, "uuid", node.credential);
    putGiven(node.settings, "encryption", text(map, {"encryption"}));
    readStream(node, map);
}

void readShadowsocks(ServerNodeFields& node, const Json& map) {
    node.type = QStringLiteral("shadowsocks");
    node.credential = text(map, {"password"});
    node.method = text(map, {"cipher"});
}

void readShadowsocks2022(ServerNodeFields& node, const Json& map) {
    readShadowsocks(node, map);
    node.method = text(map, {"cipher", "method"});
}

void readHysteria2(ServerNodeFields& node, const Json& map) {
    node.credential = text(map, {"password"});
    // One of digits alone comes as a number, which the outbound refuses.
    putGiven(node.settings, "password", node.credential);
    node.network = QStringLiteral("udp");
    const Json* serverName = firstMember(map, {"sni", "peer"});
    node.settings["sni"] = serverName ? *serverName : Json();
    if (node.port == 0)
        node.port = firstPort(textOr(map, {"ports"}, QString())).toUShort();
}

void readWireguard(ServerNodeFields& node, const Json& map) {
    Json& settings = node.settings;
    node.credential = textOr(map, {"private-key", "privateKey"}, QString());
    settings["privateKey"] = *node.credential;
    settings["secretKey"] = *node.credential;
    settings["publicKey"] = textOr(map, {"public-key", "publicKey"}, QString());
    settings["endpoint"] = node.server + u':' + QString::number(node.port);
    settings["address"] =
        joinHostValue(firstMember(map, {"ip", "address"})).value_or(QStringLiteral("10.0.0.1/32"));
    settings["mtu"] = asInt(member(map, "mtu")).value_or(1420);
    if (const Json* reserved = firstMember(map, {"reserved"}))
        settings["reserved"] = reserved->is_array() ? *reserved : Json();
    for (const char* name : {"allowed-ips", "allowed_ips", "allowedIPs"}) {
        if (const auto ranges = joinHostValue(member(map, name))) {
            settings["allowedIPs"] = *ranges;
            break;
        }
    }
}

void readTuic(ServerNodeFields& node, const Json& map) {
    Json& settings = node.settings;
    node.credential = textOr(map, {"uuid"}, QString());
    settings["uuid"] = *node.credential;
    settings["password"] = textOr(map, {"password", "token"}, QString());
    settings["congestion_control"] =
        textOr(map, {"congestion-controller", "congestion_control"}, QStringLiteral("cubic"));
    settings["udp_relay_mode"] = textOr(map, {"udp-relay-mode", "udp_relay_mode"}, QStringLiteral("native"));
    settings["sni"] = textOr(map, {"sni"}, node.server);
    putAlpn(settings, map);
}

void readMorvane(ServerNodeFields& node, const Json& map) {
    Json& settings = node.settings;
    node.credential = text(map, {"password"});
    node.network = textOr(map, {"network"}, QStringLiteral("tcp"));
    const Json persona = readPersonaFields(map);
    for (const auto& [name, value] : persona.items())
        settings[name] = value;
    settings["security"] = securityOf(map).value_or(QStringLiteral("tls"));
    putFilled(settings, "sni", textOr(map, {"sni", "servername"}, node.server));
    if (isFlagTrue(map, "skip-cert-verify") || isFlagTrue(map, "allowInsecure"))
        settings["allowInsecure"] = true;
    putFingerprint(settings, map);
    putRealityKeysAndOwn(settings, map);
    const Json* templateId = firstMember(map, {"template-id", "templateId", "tid"});
    putFilled(settings, "templateId", asText(either(templateId, member(persona, "templateId"))));
    putFilled(settings, "templateSource", text(map, {"template-source", "templateSource"}));
    putPresent(settings, "cnReachable", firstMember(map, {"cn-reachable", "cnReachable"}));
    putAlpn(settings, map);
}

void readTarrick(ServerNodeFields& node, const Json& map) {
    node.credential = QString();
    node.network = textOr(map, {"network"}, QStringLiteral("tcp"));
}

void readAnytls(ServerNodeFields& node, const Json& map) {
    node.credential = text(map, {"password"});
    node.network = textOr(map, {"network"}, QStringLiteral("tcp"));
    putGiven(node.settings, "security", securityOf(map));
    const Json* serverName = firstMember(map, {"sni", "servername"});
    node.settings["sni"] = serverName ? *serverName : Json(node.server);
    putFingerprint(node.settings, map);
    putRealityKeysAndOwn(node.settings, map);
    putAlpn(node.settings, map);
}

struct Reader {
    const char16_t* type;
    void (*read)(ServerNodeFields& node, const Json& map);
};

constexpr Reader readers[] = {
    {u"vmess", readVmess},
    {u"trojan", readTrojan},
    {u"vless", readVless},
    {u"ss", readShadowsocks},
    {u"shadowsocks2022", readShadowsocks2022},
    {u"hysteria2", readHysteria2},
    {u"wireguard", readWireguard},
    {u"tuic", readTuic},
    {u"morvane", readMorvane},
    {u"tarrick", readTarrick},
    {u"anytls", readAnytls},
};

// An entry without a type tells it by what else it holds.
QString inferredType(const Json& map) {
    if (firstMap(map, {"endpoint", "tarrick"}))
        return QStringLiteral("tarrick");
    if (firstMember(map, {"add"}) && firstMember(map, {"id", "uuid"}))
        return QStringLiteral("vmess");
    return {};
}

} // namespace

ServerNode fromClashConfig(const Json& map, const LogLine& print) {
    ServerNodeFields node;
    node.type = textOr(map, {"type", "protocol"}, QString());
    node.name = ServerNode::nameOf(map);
    node.server = textOr(map, {"server", "add"}, QString());
    node.port = asInt(member(map, "port")).value_or(0);
    node.settings = map;
    if (const Json* endpoint = asStringMap(member(map, "endpoint"))) {
        if (node.server.isEmpty())
            node.server = readOptionalText(member(*endpoint, "domain"))
                              .value_or(readOptionalText(member(*endpoint, "ip")).value_or(QString()));
        if (node.port == 0)
            node.port = asInt(member(*endpoint, "port")).value_or(0);
    }
    if (node.type.isEmpty())
        node.type = inferredType(map);

    for (const Reader& reader : readers) {
        if (node.type == QStringView(reader.type)) {
            reader.read(node, map);
            return ServerNode(std::move(node));
        }
    }
    print(
        QStringLiteral("[ServerNode] fromClashConfig: unrecognized proxy type \"%1\" for node \"%2\" - node "
                       "will be unusable")
            .arg(node.type, node.name));
    return ServerNode(std::move(node));
}

} // namespace vossik
