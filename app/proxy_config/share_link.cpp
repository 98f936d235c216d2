#include "proxy_config/share_link.h"

#include "base/error.h"
#include "base/text.h"
#include "proxy_config/node_settings.h"
#include "proxy_config/socket_options.h"

namespace vossik {

std::optional<ShareLink> ShareLink::parse(const QString& link, QStringView scheme, std::int64_t defaultPort) {
    auto uri = link.startsWith(scheme) ? Uri::parseLink(link) : std::nullopt;
    if (!uri)
        return std::nullopt;
    ShareLink result;
    result.m_uri = std::move(*uri);
    result.m_port = result.m_uri.port.value_or(0);
    if (result.m_port == 0)
        result.m_port = defaultPort;
    result.m_query = readLinkQuery(result.m_uri.query);
    // Keys and passwords in base64 cannot stand there otherwise. The service writes its own links plainly.
    if (scheme != u"morvane://")
        result.m_uri.userInfo = decodePercent(result.m_uri.userInfo).value_or(result.m_uri.userInfo);
    return result;
}

std::optional<Json> ShareLink::json(Names names) const {
    return decodeJsonOption(text(names));
}

void ShareLink::putAny(std::string_view setting, Names names) {
    putPresent(settings, setting, find(names));
}

void ShareLink::putFilled(std::string_view setting, Names names) {
    vossik::putFilled(settings, setting, text(names));
}

void ShareLink::putFlag(std::string_view setting, Names names) {
    putGiven(settings, setting, parseTruthy(text(names)));
}

void ShareLink::putAny(Names settingNames) {
    for (const std::string_view name : settingNames)
        putAny(name, {name});
}

void ShareLink::putFilled(Names settingNames) {
    for (const std::string_view name : settingNames)
        putFilled(name, {name});
}

void ShareLink::putServer() {
    settings["server"] = host();
    settings["port"] = port();
}

void ShareLink::putDialling() {
    putGiven(settings, "handshakeRace", readHandshakeRace(m_query));
    putGiven(settings, "sockopt", readSocketOptions(m_query));
}

ServerNodeFields ShareLink::fields(const QString& type) const {
    const auto capabilities = json({"tvCaps"});
    return {.name = nameFromFragment(m_uri.fragment, type),
            .server = host(),
            .port = port(),
            .type = type,
            .credential = user(),
            .settings = settings,
            .tvCaps = ServerNode::normaliseTvCaps(capabilities ? &*capabilities : nullptr)};
}

Json readLinkQuery(QStringView query) {
    JsonMembers pairs;
    for (const QStringView piece : query.split(u'&', Qt::SkipEmptyParts)) {
        if (const auto pair = decodeQueryPair(piece); pair && !pair->first.isEmpty())
            pairs.put(key(pair->first), pair->second);
    }
    return pairs.take();
}

QString nameFromFragment(const QString& fragment, const QString& defaultName) {
    return fragment.isEmpty() ? defaultName : decodePercent(fragment).value_or(fragment);
}

std::optional<QString> base64Text(QStringView text) {
    const auto bytes = decodeAnyBase64(text);
    return bytes ? decodeUtf8(*bytes) : std::nullopt;
}

QString decodeBase64Text(QStringView text) {
    if (auto decoded = base64Text(text))
        return std::move(*decoded);
    const auto wrong = std::find_if_not(text.begin(), text.end(), [](QChar c) {
        return c.unicode() < 128 && (c.isLetterOrNumber() || QStringView(u"+/-_").contains(c));
    });
    throw FormatError(wrong == text.end()
                          ? QStringLiteral("base64 of no UTF-8 text")
                          : QStringLiteral("invalid base64 at character %1").arg(wrong - text.begin()));
}

std::optional<Json> decodeJsonOption(const std::optional<QString>& text) {
    return text ? parseJson(QStringView(*text), nodeJsonLimits) : std::nullopt;
}

} // namespace vossik
