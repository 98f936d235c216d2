#include "proxy_config/direct_download.h"

#include "base/text.h"
#include "proxy_config/uri.h"

namespace vossik {

QString clientKindOf(QStringView userAgent) {
    // "v2rayng" comes before the shorter "v2rayn".
    for (const char16_t* kind :
         {u"clash", u"stash", u"shadowrocket", u"quantumult", u"surge", u"v2rayng", u"v2rayn"}) {
        if (userAgent.startsWith(QStringView(kind), Qt::CaseInsensitive))
            return QString::fromUtf16(kind);
    }
    return userAgent.startsWith(u"sing-box", Qt::CaseInsensitive) ? QStringLiteral("singbox")
                                                                  : QStringLiteral("default");
}

QList<std::pair<QString, QString>> directDownloadHeaders(const QString& source, const QString& url,
                                                         const QString& panelCookie,
                                                         const QString& entityTag) {
    const auto from = Uri::parse(source);
    const auto to = Uri::parse(url);
    const bool isSameServer =
        from && to && from->scheme == to->scheme && from->host == to->host && from->port == to->port;
    QList<std::pair<QString, QString>> headers = {
        {QStringLiteral("User-Agent"), subscriptionUserAgent.toString()}};
    if (!panelCookie.isEmpty() && isSameServer)
        headers += {QStringLiteral("Cookie"), panelCookie};
    if (!entityTag.isEmpty())
        headers += {QStringLiteral("If-None-Match"), entityTag};
    return headers;
}

std::optional<QString> rotatedPanelCookie(const QString& setCookie, const QString& sentCookie) {
    QString cookie = trimmed(setCookie.section(u';', 0, 0));
    if (cookie.isEmpty() || cookie == sentCookie)
        return std::nullopt;
    return cookie;
}

DirectDownloadResult readDirectDownload(const DirectDownloadAnswer& answer,
                                        const std::optional<QString>& sentEntityTag, const LogLine& log) {
    if (answer.status == 304) {
        log(QStringLiteral("direct download 304 not modified (etag echoed)"));
        return {.entityTag = answer.entityTag ? answer.entityTag : sentEntityTag, .isNotModified = true};
    }
    if (answer.status == 429) {
        log(QStringLiteral("direct download rate-limited (429)"));
        return {.isRateLimited = true};
    }
    if (answer.status == 200 && !answer.body.isEmpty()) {
        log(QStringLiteral("direct download success: %1 bytes%2")
                .arg(answer.body.toUtf8().size())
                .arg(answer.entityTag ? QStringLiteral(" etag=present") : QString()));
        return {.body = answer.body, .entityTag = answer.entityTag};
    }
    log(QStringLiteral("direct download failed: status=%1").arg(answer.status));
    return {};
}

} // namespace vossik
