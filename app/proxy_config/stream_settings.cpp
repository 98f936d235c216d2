#include "proxy_config/stream_settings.h"

#include "base/error.h"
#include "base/text.h"
#include "proxy_config/node_settings.h"
#include "proxy_config/socket_options.h"

namespace vossik {

namespace {

QString pathOrRoot(const std::optional<QString>& path) {
    return path && !path->isEmpty() ? *path : QStringLiteral("/");
}

} // namespace

TransportSettings::TransportSettings(const Json& settings)
    : host(textSetting(settings, "host"))
    , path(textSetting(settings, "path"))
    , serviceName(textSetting(settings, "serviceName"))
    , mode(textSetting(settings, "mode"))
    , headers(asStringMap(member(settings, "headers"))) {
    if (firstMember(settings, {"multiMode"}))
        multiMode = isFlagTrue(settings, "multiMode");
}

QString networkOf(const ServerNode& node) {
    return node.network().value_or(QStringLiteral("tcp"));
}

void putTransport(Json& stream, const QString& network, const TransportSettings& transport) {
    Json block = Json::object();
    if (network == u"ws") {
        block["pa"] = pathOrRoot(transport.path);
        putFilled(block, "host", transport.host);
        stream["ws"] = block;
    } else if (network == u"grpc") {
        putFilled(block, "svn", transport.serviceName);
        putGiven(block, "mm", transport.multiMode);
        stream["gr"] = block;
    } else if (network == u"h2") {
        putFilled(block, "pa", transport.path);
        if (transport.host && !transport.host->isEmpty())
            block["host"] = splitList(*transport.host);
        stream["ht"] = block;
    } else if (network == u"xhttp" || network == u"splithttp") {
        block["path"] = pathOrRoot(transport.path);
        putFilled(block, "host", transport.host);
        if (transport.headers && !transport.headers->empty())
            block["headers"] = *transport.headers;
        putFilled(block, "mode", transport.mode);
        stream["xhttpSettings"] = block;
    }
}

QString wantedSecurity(const Json& settings) {
    const QString security = trimmed(textSetting(settings, "security").value_or(QString())).toLower();
    return security == u"xtls" ? QStringLiteral("tls") : security;
}

bool isTlsWanted(const Json& settings) {
    const QString tls = trimmed(asText(member(settings, "tls")).value_or(QString())).toLower();
    return tls == u"tls" || parseTruthy(tls).value_or(false);
}

bool isInsecure(const Json& settings) {
    return isFlagTrue(settings, "allowInsecure") || isFlagTrue(settings, "skip-cert-verify");
}

std::optional<Json> tlsSettings(const TlsInputs& inputs) {
    Json block = Json::object();
    putGiven(block, "sn", inputs.serverName);
    if (inputs.insecure)
        block["ais"] = true;
    putGiven(block, "al", inputs.alpn);
    putGiven(block, "fp", inputs.fingerprint);
    putGiven(block, "handshakeRace", inputs.handshakeRace);
    if (block.empty())
        return std::nullopt;
    return block;
}

void requireRealityPublicKey(const ServerNode& node, const QString& protocol) {
    const Json* key = member(node.settings(), "pbk");
    if (!key || !key->is_string() || isBlankValue(key))
        throw FormatError(
            QStringLiteral("reality outbound: pbk missing for %1 node \"%2\" - REALITY requires "
                           "a non-empty public key")
                .arg(protocol, node.name()));
}

Json realitySettings(const Json& settings, const std::optional<QString>& serverName,
                     const std::optional<QStringList>& alpn) {
    Json block = Json::object();
    putFilled(block, "sn", serverName);
    putPresent(block, "fp", member(settings, "fp"));
    putPresent(block, "pk", member(settings, "pbk"));
    putPresent(block, "si", member(settings, "sid"));
    putPresent(block, "sx", member(settings, "spx"));
    putGiven(block, "handshakeRace", readHandshakeRace(settings));
    block["ais"] = isInsecure(settings);
    block["sh"] = false;
    putGiven(block, "al", alpn);
    return block;
}

void putSecurity(Json& stream, const ServerNode& node, const QString& protocol) {
    const Json& settings = node.settings();
    const bool isReality = wantedSecurity(settings) == u"reality";
    if (isReality)
        requireRealityPublicKey(node, protocol);
    const auto serverName = textSetting(settings, "sni");
    const auto fingerprint = textSetting(settings, "fp");
    const auto alpn = alpnList(member(settings, "alpn"));
    stream["sc"] = isReality ? "reality" : "tls";
    if (isReality) {
        stream["rs"] = realitySettings(settings, serverName, alpn);
    } else {
        putGiven(stream, "ts",
                 tlsSettings({.handshakeRace = readHandshakeRace(settings),
                              .serverName = serverName,
                              .insecure = isInsecure(settings),
                              .alpn = alpn,
                              .fingerprint = fingerprint}));
    }
}

} // namespace vossik
