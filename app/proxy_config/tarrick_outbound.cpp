#include "proxy_config/tarrick_outbound.h"

#include "base/error.h"
#include "base/text.h"
#include "proxy_config/node_settings.h"

namespace vossik {

namespace {

bool isLowerHex(QStringView text) {
    return std::all_of(text.begin(), text.end(),
                       [](QChar c) { return (c >= u'0' && c <= u'9') || (c >= u'a' && c <= u'f'); });
}

FormatError failure(const QString& what) {
    return FormatError(QStringLiteral("tarrick outbound: ") + what);
}

QString typeName(const Json& value) {
    return QString::fromLatin1(value.type_name());
}

Json endpointOf(const ServerNode& node) {
    const Json& settings = node.settings();
    const Json* stored = asStringMap(member(settings, "endpoint"));
    const Json none = Json::object();
    const Json& endpoint = stored ? *stored : none;
    auto address = asText(member(endpoint, "ip"));
    if (!address)
        address = asText(member(settings, "ip"));
    const QString domain = asText(member(endpoint, "domain")).value_or(node.server());

    Json result;
    putFilled(result, "ip", address);
    if (domain != address)
        putFilled(result, "domain", domain);
    result["port"] = intOf(member(endpoint, "port")).value_or(node.port());
    return result;
}

} // namespace

Json buildTarrickOutbound(const ServerNode& node) {
    const Json none = Json::object();
    const Json* storedTls = asStringMap(member(node.settings(), "tls"));
    const Json& tls = storedTls ? *storedTls : none;
    const Json* storedSession = asStringMap(member(node.settings(), "tarrick"));
    const Json& session = storedSession ? *storedSession : none;
    const auto putList = [](Json& object, std::string_view name, const Json* value) {
        if (value && value->is_array())
            object[std::string(name)] = *value;
    };

    Json outbound;
    outbound["c"] = "tarrick";
    outbound["s"]["endpoint"] = endpointOf(node);

    Json& security = outbound["s"]["tls"];
    putPresent(security, "sni", member(tls, "sni"));
    putList(security, "alpn_tcp", member(tls, "alpn_tcp"));
    putList(security, "alpn_udp", member(tls, "alpn_udp"));
    security["publicKey"] = tarrickPublicKeyHex(tls);
    putGiven(security, "shortId", tarrickShortIdHex(tls));
    putPresent(security, "fingerprint", member(tls, "fingerprint"));
    putPresent(security, "spiderX", member(tls, "spiderX"));
    putGiven(security, "handshakeRace", asInt(member(tls, "handshakeRace")));
    putGiven(security, "poolSize", asInt(member(tls, "poolSize")));
    // The core tells a null from an absent size.
    if (const Json* size = member(tls, "h2InitialWindowSize"))
        security["h2InitialWindowSize"] = *size;

    Json& protocol = outbound["s"]["tarrick"];
    protocol["transport_pref"] = tarrickTransportPref(member(session, "transport_pref"));
    auto tokenVersion = asInt(member(session, "token_version"));
    if (!tokenVersion)
        tokenVersion = asInt(member(session, "tokenVersion"));
    putGiven(protocol, "token_version", tokenVersion);
    putGiven(protocol, "0rtt_enabled", boolOf(member(session, "0rtt_enabled")));
    for (const char* name : {"session_path", "key_handle", "master_key_hex"})
        putPresent(protocol, name, member(session, name));
    putGiven(protocol, "key_epoch", asInt(member(session, "key_epoch")));
    putPresent(protocol, "user_id_hex", member(session, "user_id_hex"));
    putGiven(protocol, "session_resume_window_secs", asInt(member(session, "session_resume_window_secs")));
    return outbound;
}

QString tarrickPublicKeyHex(const Json& tls) {
    QString hex = textOf(member(tls, "_tarrick_public_key_hex")).value_or(QString()).toLower();
    if (hex.isEmpty()) {
        const QString encoded = textOf(member(tls, "publicKey")).value_or(QString());
        if (encoded.isEmpty())
            throw failure(QStringLiteral("tls.publicKey missing — middleware must emit either publicKey "
                                         "(base64url) or _tarrick_public_key_hex (64 lowercase hex)"));
        hex = base64UrlToHex(encoded);
    }
    if (hex.size() != 64)
        throw failure(QStringLiteral("tls.publicKey must be 64 hex chars, got %1").arg(hex.size()));
    if (!isLowerHex(hex))
        throw failure(QStringLiteral("tls.publicKey must be lowercase hex (0-9, a-f)"));
    return hex;
}

std::optional<QString> tarrickShortIdHex(const Json& tls) {
    QString hex = textOf(member(tls, "_tarrick_short_id_hex")).value_or(QString()).toLower();
    if (hex.isEmpty()) {
        const Json* shortId = firstMember(tls, {"shortId"});
        if (!shortId)
            return std::nullopt;
        if (!shortId->is_string())
            throw failure(QStringLiteral("tls.shortId must be a string, got ") + typeName(*shortId));
        const QString text = textForm(*shortId);
        if (text.isEmpty())
            return std::nullopt;
        const QString lower = asciiLower(text);
        hex = lower.size() <= 16 && isLowerHex(lower) ? lower : base64UrlToHex(text);
    }
    if (hex.size() > 16)
        throw failure(QStringLiteral("tls.shortId must be ≤ 16 hex chars, got %1").arg(hex.size()));
    if (hex.isEmpty() || !isLowerHex(hex))
        throw failure(QStringLiteral("tls.shortId must be lowercase hex (0-9, a-f)"));
    return hex;
}

QStringList tarrickTransportPref(const Json* value) {
    if (value && !value->is_null() && !value->is_array())
        throw failure(QStringLiteral("transport_pref must be a JSON array, got ") + typeName(*value));
    if (!value || value->empty())
        return {QStringLiteral("udp"), QStringLiteral("tcp")};
    QStringList preference;
    for (const Json& element : *value)
        preference += textForm(element);
    return preference;
}

QString base64UrlToHex(const QString& text) {
    const auto bytes = decodeAnyBase64(text);
    // The text may be a secret, so the failure does not quote it.
    if (!bytes)
        throw failure(QStringLiteral("tls.publicKey base64url decode failed: not base64"));
    return QString::fromLatin1(bytes->toHex());
}

} // namespace vossik
