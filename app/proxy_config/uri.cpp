#include "proxy_config/uri.h"

#include "base/text.h"

#include <QHostAddress>

namespace vossik {

namespace {

bool isScheme(QStringView text) {
    const auto isLetter = [](QChar c) { return (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z'); };
    return !text.isEmpty() && isLetter(text.front()) && std::all_of(text.begin(), text.end(), [&](QChar c) {
        return isLetter(c) || (c >= u'0' && c <= u'9') || c == u'+' || c == u'-' || c == u'.';
    });
}

bool isHost(QStringView text) {
    return std::none_of(text.begin(), text.end(),
                        [](QChar c) { return c <= u' ' || QStringView(u"\"<>:[\\]^`{|}\x7F").contains(c); });
}

std::optional<QString> decode(QStringView text, bool isQuery) {
    const QByteArray bytes = text.toUtf8();
    QByteArray decoded;
    decoded.reserve(bytes.size());
    for (qsizetype i = 0; i < bytes.size(); ++i) {
        if (bytes[i] != '%') {
            decoded += isQuery && bytes[i] == '+' ? ' ' : bytes[i];
            continue;
        }
        const auto byte =
            i + 2 < bytes.size() ? decodeHex(QByteArrayView(bytes).sliced(i + 1, 2)) : std::nullopt;
        if (!byte && !isQuery)
            return std::nullopt;
        decoded += byte ? byte->front() : '%';
        i += byte ? 2 : 0;
    }
    return decodeUtf8(decoded);
}

} // namespace

std::optional<Uri> Uri::parse(QStringView text, bool isLink) {
    const qsizetype schemeEnd = text.indexOf(u"://");
    if (schemeEnd < 0 || !isScheme(text.first(schemeEnd)))
        return std::nullopt;
    Uri uri{.scheme = text.first(schemeEnd).toString().toLower()};
    QStringView rest = text.sliced(schemeEnd + 3);
    // Takes what follows the mark off the end of the rest, and the mark with it.
    const auto takeAfter = [&rest](QChar mark) {
        const qsizetype at = rest.indexOf(mark);
        const QStringView part = at < 0 ? QStringView() : rest.sliced(at + 1);
        rest = at < 0 ? rest : rest.first(at);
        return part.toString();
    };
    uri.fragment = takeAfter(u'#');
    uri.query = takeAfter(u'?');
    const qsizetype slash = rest.indexOf(u'/');
    qsizetype at = rest.first(slash < 0 ? rest.size() : slash).lastIndexOf(u'@');
    if (at < 0 && isLink)
        at = rest.indexOf(u'@');
    if (at >= 0) {
        uri.userInfo = rest.first(at).toString();
        rest = rest.sliced(at + 1);
    }
    if (const qsizetype pathStart = rest.indexOf(u'/'); pathStart >= 0) {
        uri.path = rest.sliced(pathStart).toString();
        rest = rest.first(pathStart);
    }

    const qsizetype bracket = rest.startsWith(u'[') ? rest.indexOf(u']') : -1;
    const qsizetype colon = rest.indexOf(u':', std::max<qsizetype>(bracket, 0));
    const QString ports = colon < 0 ? QString() : rest.sliced(colon + 1).toString();
    const QString port = isLink ? firstPort(ports) : ports;
    const QString host = (colon < 0 ? rest : rest.first(colon)).toString().toLower();
    if (bracket >= 0) {
        uri.host = host.mid(1, host.size() - 2);
        if (host.size() != bracket + 1 || QHostAddress(uri.host).protocol() != QAbstractSocket::IPv6Protocol)
            return std::nullopt;
    } else if (isHost(host)) {
        uri.host = host;
    } else {
        return std::nullopt;
    }
    if (!port.isEmpty()) {
        bool isPort = false;
        uri.port = port.toUShort(&isPort);
        if (!isPort)
            return std::nullopt;
    }
    return uri;
}

QString firstPort(const QString& ports) {
    const auto end = std::ranges::find_if(ports, [](QChar c) { return c == u',' || c == u'-'; });
    return end == ports.begin() ? ports : ports.first(end - ports.begin());
}

QString Uri::toText() const {
    QString text = scheme + QStringLiteral("://");
    if (!userInfo.isEmpty())
        text += userInfo + u'@';
    text += host.contains(u':') ? u'[' + host + u']' : host;
    if (port)
        text += u':' + QString::number(*port);
    text += path;
    if (!query.isEmpty())
        text += u'?' + query;
    if (!fragment.isEmpty())
        text += u'#' + fragment;
    return text;
}

std::optional<QString> decodePercent(QStringView text) {
    return decode(text, false);
}

std::optional<std::pair<QString, QString>> decodeQueryPair(QStringView pair) {
    const qsizetype equals = pair.indexOf(u'=');
    const auto key = decode(equals < 0 ? pair : pair.first(equals), true);
    const auto value = equals < 0 ? QString() : decode(pair.sliced(equals + 1), true);
    if (!key || !value)
        return std::nullopt;
    return std::pair(*key, *value);
}

} // namespace vossik
