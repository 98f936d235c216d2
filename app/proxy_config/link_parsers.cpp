#include "proxy_config/link_parsers.h"

#include "base/error.h"
#include "base/text.h"
#include "proxy_config/node_settings.h"
#include "proxy_config/own_link_parsers.h"
#include "proxy_config/share_link.h"
#include "proxy_config/stream_settings.h"
#include "proxy_config/subscription_url.h"

namespace vossik {

namespace {

// The core speaks HTTP/2 where links say "http".
QString streamNetwork(const QString& network) {
    return network.toLower() == u"http" ? QStringLiteral("h2") : network;
}

// What vless and trojan links share at their end.
void putStream(ShareLink& link) {
    link.putFilled("headerType", {"headerType", "header_type", "header"});
    link.putFilled({"host", "path", "alpn"});
    link.putFilled("serviceName", {"serviceName", "service_name"});
    link.putFlag("multiMode", {"multiMode", "multi_mode"});
    link.putFilled({"mode"});
    link.putDialling();
}

struct Account {
    QString method;
    QString password;
};

std::optional<Account> readAccount(const QString& text) {
    const qsizetype colon = text.indexOf(u':');
    if (colon < 0)
        return std::nullopt;
    return Account{text.first(colon), text.mid(colon + 1)};
}

ServerNode shadowsocksNode(ServerNodeFields fields, const Account& account) {
    fields.credential = account.password;
    fields.method = account.method;
    fields.settings["password"] = account.password;
    fields.settings["method"] = account.method;
    return ServerNode(std::move(fields));
}

// The older form: all but the name in one base64 text.
std::optional<ServerNode> readLegacyShadowsocks(const ShareLink& link, const QString& text) {
    QString body = text.section(u'#', 0, 0);
    if (link.find({"tvCaps"}))
        body = body.section(u'?', 0, 0);
    const QString decoded = base64Text(body).value_or(QString());
    const qsizetype at = decoded.lastIndexOf(u'@');
    const qsizetype colon = decoded.lastIndexOf(u':');
    const auto account = readAccount(decoded.left(std::max<qsizetype>(at, 0)));
    if (colon < at || !account)
        return std::nullopt;
    ServerNodeFields fields = link.fields(QStringLiteral("shadowsocks"));
    fields.server = decoded.mid(at + 1, colon - at - 1);
    if (fields.server.startsWith(u'[') && fields.server.endsWith(u']'))
        fields.server = fields.server.sliced(1, fields.server.size() - 2);
    fields.port = parseInteger(QStringView(decoded).sliced(colon + 1)).value_or(0);
    return shadowsocksNode(std::move(fields), *account);
}

Json integerList(const QString& text) {
    Json list = Json::array();
    for (const QStringView piece : QStringView(text).split(u','))
        list.push_back(parseInteger(piece).value_or(0));
    return list;
}

using LinkParser = std::optional<ServerNode> (*)(const QString& link, const LogLine& print);

template <auto parse>
std::optional<ServerNode> quietly(const QString& link, const LogLine&) {
    try {
        return parse(link);
    } catch (const FormatError&) {
        return std::nullopt;
    }
}

constexpr struct {
    QStringView prefix;
    LinkParser parse;
} shareLinkPrefixes[] = {
    {u"vmess://", quietly<fromLinkVmess>},         {u"vless://", quietly<fromLinkVless>},
    {u"trojan://", quietly<fromLinkTrojan>},       {u"ss://", quietly<fromLinkShadowsocks>},
    {u"hysteria2://", quietly<fromLinkHysteria2>}, {u"hy2://", quietly<fromLinkHysteria2>},
    {u"wireguard://", quietly<fromLinkWireGuard>}, {u"wg://", quietly<fromLinkWireGuard>},
    {u"tuic://", quietly<fromLinkTuic>},           {u"anytls://", quietly<fromLinkAnyTls>},
    {u"morvane://", quietly<fromLinkMorvane>},     {u"tarrick://", fromLinkTarrick},
};

} // namespace

QString plainLinkList(const QString& text) {
    if (text.contains(u"://"))
        return text;
    QString body = text;
    body.removeIf([](QChar c) { return c.isSpace() || c == QChar::ByteOrderMark; });
    const auto decoded = base64Text(body);
    return decoded && (decoded->contains(u"://") || decoded->contains(u'\n')) ? *decoded : text;
}

bool isShareLink(QStringView text) {
    return std::any_of(std::begin(shareLinkPrefixes), std::end(shareLinkPrefixes), [&](const auto& scheme) {
        return text.startsWith(scheme.prefix, Qt::CaseInsensitive);
    });
}

QList<ServerNode> parseLinkList(const QString& text, const LogLine& print) {
    QList<ServerNode> nodes;
    const QString list = plainLinkList(text);
    for (const QStringView part : QStringView(list).split(u'\n')) {
        for (const QStringView line : part.split(u'\r')) {
            const QString link = trimmed(line);
            const auto scheme =
                std::find_if(std::begin(shareLinkPrefixes), std::end(shareLinkPrefixes),
                             [&](const auto& entry) { return link.startsWith(entry.prefix); });
            auto node = scheme == std::end(shareLinkPrefixes) ? std::nullopt : scheme->parse(link, print);
            if (node)
                nodes += std::move(*node);
        }
    }
    return nodes;
}

std::optional<ServerNode> fromLinkVless(const QString& text) {
    auto link = ShareLink::parse(text, u"vless://", 443);
    if (!link)
        return std::nullopt;
    link->settings["uuid"] = link->user();
    link->putServer();
    link->putAny({"encryption", "flow", "security", "sni", "fp", "pbk", "sid", "spx"});
    link->putFlag("allowInsecure", {"insecure", "allowInsecure", "allow_insecure"});
    putStream(*link);
    ServerNodeFields fields = link->fields(QStringLiteral("vless"));
    fields.network = streamNetwork(link->textOr({"type", "network"}, QStringLiteral("tcp")));
    return ServerNode(std::move(fields));
}

std::optional<ServerNode> fromLinkTrojan(const QString& text) {
    auto link = ShareLink::parse(text, u"trojan://", 443);
    if (!link)
        return std::nullopt;
    link->settings["password"] = link->user();
    link->putServer();
    link->putAny({"security"});
    link->putAny("sni", {"sni", "peer", "host"});
    link->putAny({"fp", "pbk", "sid", "spx"});
    link->putFlag("allowInsecure", {"allowInsecure", "allowinsecure", "insecure"});
    putStream(*link);
    ServerNodeFields fields = link->fields(QStringLiteral("trojan"));
    fields.network = streamNetwork(link->textOr({"type", "network"}, QStringLiteral("tcp")));
    return ServerNode(std::move(fields));
}

std::optional<ServerNode> fromLinkAnyTls(const QString& text) {
    auto link = ShareLink::parse(text, u"anytls://", 443);
    if (!link)
        return std::nullopt;
    link->settings["password"] = link->user();
    link->putServer();
    link->settings["security"] = link->textOr({"security"}, QStringLiteral("tls"));
    putFilled(link->settings, "sni", link->textOr({"sni", "peer", "host"}, link->host()));
    link->putFilled({"alpn"});
    link->putFilled("fp", {"fp", "fingerprint"});
    link->putAny({"pbk", "sid", "spx"});
    link->putFlag("allowInsecure", {"insecure", "allowInsecure", "allow_insecure"});
    link->putDialling();
    ServerNodeFields fields = link->fields(QStringLiteral("anytls"));
    fields.network = link->textOr({"type", "network"}, QStringLiteral("tcp"));
    return ServerNode(std::move(fields));
}

std::optional<ServerNode> fromLinkTuic(const QString& text) {
    auto link = ShareLink::parse(text, u"tuic://", 443);
    if (!link)
        return std::nullopt;
    const QString uuid = link->user().section(u':', 0, 0);
    Json& settings = link->settings;
    settings["uuid"] = uuid;
    settings["password"] = link->user().section(u':', 1);
    link->putServer();
    settings["congestion_control"] = link->textOr({"congestion_control", "cc"}, QStringLiteral("cubic"));
    settings["alpn"] = link->textOr({"alpn"}, QStringLiteral("h3"));
    settings["sni"] = link->textOr({"sni", "peer"}, link->host());
    settings["udp_relay_mode"] = link->textOr({"udp_relay_mode", "udp"}, QStringLiteral("native"));
    link->putFlag("allowInsecure", {"allow_insecure", "insecure", "allowInsecure"});
    link->putFlag("disable_sni", {"disable_sni"});
    ServerNodeFields fields = link->fields(QStringLiteral("tuic"));
    fields.credential = uuid;
    return ServerNode(std::move(fields));
}

std::optional<ServerNode> fromLinkHysteria2(const QString& text) {
    auto link = ShareLink::parse(text, text.startsWith(u"hy2") ? u"hy2://" : u"hysteria2://", 443);
    if (!link)
        return std::nullopt;
    link->settings["password"] = link->user();
    link->settings["auth"] = link->user();
    link->putServer();
    link->putAny("sni", {"peer", "sni"});
    link->putFlag("allowInsecure", {"insecure", "allowInsecure"});
    link->putAny({"obfs", "obfs-password"});
    ServerNodeFields fields = link->fields(QStringLiteral("hysteria2"));
    fields.network = QStringLiteral("udp");
    return ServerNode(std::move(fields));
}

std::optional<ServerNode> fromLinkWireGuard(const QString& text) {
    auto link = ShareLink::parse(text, text.startsWith(u"wg") ? u"wg://" : u"wireguard://", 51820);
    if (!link)
        return std::nullopt;
    Json& settings = link->settings;
    settings["privateKey"] = link->user();
    settings["secretKey"] = link->user();
    settings["publicKey"] = Json();
    if (const auto publicKey = link->text({"publicKey", "public_key", "publickey", "peer"}))
        settings["publicKey"] = QString(*publicKey).replace(u' ', u'+'); // base64, where a "+" is no blank
    settings["endpoint"] = link->host() + u':' + QString::number(link->port());
    settings["address"] = link->textOr({"address", "ip"}, QStringLiteral("10.0.0.1/32"));
    settings["mtu"] = asInt(link->find({"mtu"})).value_or(1420);
    if (const auto reserved = link->text({"reserved"}); reserved && !reserved->isEmpty())
        settings["reserved"] = integerList(*reserved);
    link->putAny("allowedIPs", {"allowedIPs", "allowed_ips"});
    if (const Json* keepAlive = link->find({"keepAlive"}))
        settings["keepAlive"] = asInt(keepAlive).value_or(0);
    return ServerNode(link->fields(QStringLiteral("wireguard")));
}

std::optional<ServerNode> fromLinkShadowsocks(const QString& text) {
    const QString scheme = QStringLiteral("ss://");
    const auto link = ShareLink::parse(text, scheme);
    if (!link)
        return std::nullopt;
    if (link->user().isEmpty() && !link->host().isEmpty() && !text.section(u'#', 0, 0).contains(u'@'))
        return readLegacyShadowsocks(*link, text.mid(scheme.size()));
    auto account = readAccount(link->user());
    if (!account)
        account = readAccount(base64Text(link->user()).value_or(QString()));
    if (!account || link->port() == 0)
        return std::nullopt;
    return shadowsocksNode(link->fields(QStringLiteral("shadowsocks")), *account);
}

ServerNode fromLinkVmess(const QString& link) {
    const auto failure = [](const QString& cause) {
        return FormatError(QStringLiteral("Failed to parse link: ") + cause);
    };
    const QString prefix = QStringLiteral("vmess://");
    if (!link.startsWith(prefix))
        throw failure(QStringLiteral("Invalid link format"));
    Json body;
    try {
        body = parseJsonOrThrow(decodeBase64Text(QStringView(link).sliced(prefix.size())).toUtf8(),
                                nodeJsonLimits);
    } catch (const FormatError& error) {
        throw failure(error.message());
    }
    if (!body.is_object())
        throw failure(QStringLiteral("Invalid JSON format"));

    const auto text = [&body](std::initializer_list<std::string_view> names) {
        return asText(firstMember(body, names));
    };
    const QString network = streamNetwork(text({"net"}).value_or(QStringLiteral("tcp")));
    const auto path = text({"path"});
    auto serviceName = text({"serviceName", "service_name"});
    if (!serviceName && network == u"grpc")
        serviceName = path;

    Json settings = body;
    if (const auto host = joinHostValue(member(body, "host")))
        settings["host"] = *host;
    else
        settings.erase("host"); // an empty list, which no outbound takes
    putFilled(settings, "path", path);
    putFilled(settings, "serviceName", serviceName);
    putFilled(settings, "mode", text({"mode"}));
    putGiven(settings, "multiMode", parseTruthy(text({"multiMode", "multi_mode"})));
    putGiven(settings, "sni", text({"sni"}));
    putGiven(settings, "fp", text({"fp"}));
    if (isTlsWanted(body))
        settings["tls"] = "tls";
    // The outbound takes a list as it is.
    if (const Json* alpn = firstMember(body, {"alpn"}); alpn && !alpn->is_array())
        settings["alpn"] = textForm(*alpn);
    return ServerNode({.name = text({"ps"}).value_or(QStringLiteral("Unknown")),
                       .server = text({"add"}).value_or(QString()),
                       .port = asInt(member(body, "port")).value_or(0),
                       .type = QStringLiteral("vmess"),
                       .credential = text({"id"}),
                       .alterId = text({"aid"}),
                       .network = network,
                       .method = text({"scy"}).value_or(QStringLiteral("auto")),
                       .settings = std::move(settings)});
}

} // namespace vossik
