#include "proxy_config/subscription_url.h"

#include "base/regex.h"
#include "base/text.h"
#include "proxy_config/direct_download.h"
#include "proxy_config/uri.h"

#include <QCryptographicHash>
#include <QMap>
#include <QUrl>

namespace vossik {

namespace {

const QString mask = QStringLiteral("***");

bool isOneOf(QStringView key, std::initializer_list<const char16_t*> names) {
    return std::any_of(names.begin(), names.end(),
                       [key](const char16_t* name) { return key == QStringView(name); });
}

bool isSecretKey(const QString& key) {
    return isOneOf(key.toLower(), {u"token", u"access_token", u"key", u"auth", u"authorization", u"password",
                                   u"secret", u"apikey", u"api_key", u"sid"});
}

bool isCacheBustingKey(const QString& key) {
    return isOneOf(key, {u"_", u"_t", u"_ts", u"_dc", u"timestamp", u"nonce", u"cb", u"cache_bust", u"r",
                         u"v", u"rand", u"random"});
}

QString hexDigest(const QString& text) {
    return QString::fromLatin1(QCryptographicHash::hash(text.toUtf8(), QCryptographicHash::Sha256).toHex());
}

// 16 or more letters and digits, both of them, or the same in the groups of a UUID.
bool looksLikeToken(const QString& segment) {
    static const QRegularExpression token = regex(u"^(?=.*[0-9])(?=.*[A-Za-z])(?:[0-9A-Za-z]{16,}|[0-9A-Fa-f]"
                                                  u"{8}(?:-[0-9A-Fa-f]{4}){3}-[0-9A-Fa-f]{12})$");
    return token.match(segment).hasMatch();
}

struct MaskedUrl {
    QString text;
    bool hasSecret;
};

// None when the address cannot be read to its end.
std::optional<MaskedUrl> maskUrl(const QString& url) {
    auto uri = Uri::parse(url);
    if (!uri)
        return std::nullopt;
    bool hasSecret = !uri->userInfo.isEmpty();
    if (hasSecret)
        uri->userInfo = mask;

    QStringList segments = uri->path.split(u'/');
    bool isAfterLink = false;
    for (QString& segment : segments) {
        const auto decoded = decodePercent(segment);
        if (!decoded)
            return std::nullopt;
        if (isAfterLink || looksLikeToken(*decoded)) {
            segment = mask;
            hasSecret = true;
        }
        isAfterLink = *decoded == u"link";
    }
    uri->path = segments.join(u'/');

    QStringList pairs = uri->query.split(u'&');
    for (QString& text : pairs) {
        const auto pair = decodeQueryPair(text);
        if (!pair)
            return std::nullopt;
        if (isSecretKey(pair->first)) {
            text = text.section(u'=', 0, 0) + u'=' + mask;
            hasSecret = true;
        }
    }
    uri->query = pairs.join(u'&');
    return MaskedUrl{hasSecret ? uri->toText() : url, hasSecret};
}

// The decoded pairs sorted by their keys; none when the source is no address or a pair cannot be decoded.
std::optional<QMap<QString, QString>> queryOf(const QString& source) {
    const auto uri = Uri::parse(source);
    if (!uri)
        return std::nullopt;
    QMap<QString, QString> query;
    for (const QStringView piece : QStringView(uri->query).split(u'&', Qt::SkipEmptyParts)) {
        const auto pair = decodeQueryPair(piece);
        if (!pair)
            return std::nullopt;
        query.insert(pair->first, pair->second);
    }
    return query;
}

QString formEncoded(const QString& text) {
    return QString::fromLatin1(QUrl::toPercentEncoding(text).replace("%20", "+"));
}

// The address without what differs from one request for the same content to the next.
QString canonicalUrl(const QString& source, const QMap<QString, QString>& query) {
    Uri uri = *Uri::parse(source);
    uri.userInfo.clear();
    uri.fragment.clear();
    QStringList pairs;
    for (auto pair = query.begin(); pair != query.end(); ++pair) {
        if (!isCacheBustingKey(pair.key()))
            pairs += formEncoded(pair.key()) + u'=' + formEncoded(pair.value());
    }
    uri.query = pairs.join(u'&');
    return uri.toText();
}

} // namespace

bool urlCarriesSecret(const QString& url) {
    const auto masked = maskUrl(url);
    return !masked || masked->hasSecret;
}

bool isPersistableSubscriptionUrl(const QString& source) {
    const auto uri = isShareLink(source) ? std::nullopt : Uri::parse(source);
    return uri && uri->scheme == u"https" && !uri->host.isEmpty() && !urlCarriesSecret(source);
}

QString redactSubscriptionUrl(const QString& source) {
    if (source.startsWith(rawContentPrefix) || isShareLink(source))
        return source.section(u':', 0, 0) + QStringLiteral("://") + mask;
    const auto masked = maskUrl(source);
    return masked ? masked->text : mask;
}

QString subscriptionIdentity(const QString& source, const QString& airportId) {
    const auto query = queryOf(source);
    QString kind = QStringLiteral("url");
    QString secret = source;
    if (source.startsWith(rawContentPrefix)) {
        kind = QStringLiteral("raw");
    } else if (isShareLink(source)) {
        kind = QStringLiteral("protocol");
    } else if (query && query->contains(QStringLiteral("token"))) {
        kind = QStringLiteral("token");
        secret = query->value(QStringLiteral("token"));
    } else if (query) {
        secret = canonicalUrl(source, *query);
    }
    const QString format = query ? query->value(QStringLiteral("format")).toLower() : QString();
    return hexDigest(QStringList{trimmed(airportId), kind, hexDigest(secret).first(32),
                                 format.isEmpty() ? QStringLiteral("auto") : format,
                                 clientKindOf(subscriptionUserAgent)}
                         .join(u'|'));
}

void SubscriptionUrlSlot::rememberSubscriptionUrl(const QString& source) {
    m_entry = {source, m_clock.now()};
}

std::optional<QString> SubscriptionUrlSlot::recentSubscriptionUrl() {
    if (m_entry && m_clock.now() - m_entry->storedAt > std::chrono::hours(12))
        clearSubscriptionUrl();
    return m_entry ? std::optional(m_entry->source) : std::nullopt;
}

} // namespace vossik
