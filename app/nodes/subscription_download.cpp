#include "nodes/subscription_download.h"

#include "base/async/worker.h"
#include "base/text.h"
#include "foundation/redaction.h"
#include "nodes/subscription_failures.h"
#include "proxy_config/subscription_url.h"

namespace vossik {

HttpRequest subscriptionRequest(const QString& address, HttpHeaders headers) {
    HttpRequest request = HttpRequest::get(QUrl(address), std::move(headers));
    request.largestAnswer = 64 * 1024 * 1024;
    return request;
}

Task<QString> subscriptionText(QByteArray body) {
    const std::optional<QString> text = co_await onWorker([body] { return decodeUtf8(body); });
    if (!text)
        throw FormatError(QStringLiteral("the subscription is no UTF-8 text"));
    co_return *text;
}

SubscriptionDownload::SubscriptionDownload(HttpClient& http, SecureStorageService& storage, LogLine log)
    : m_http(http)
    , m_storage(storage)
    , m_log(std::move(log)) {}

Task<DirectDownloadResult> SubscriptionDownload::downloadDirect(FetchScope scope, QString source,
                                                                std::optional<QString> entityTag) {
    log(QStringLiteral("downloading directly: %1%2")
            .arg(redactSubscriptionUrl(source),
                 entityTag ? QStringLiteral(" (If-None-Match present)") : QString()));
    try {
        co_return co_await request(scope, source, entityTag);
    } catch (const std::exception&) {
        if (!scope.isCurrent())
            throw;
        log(QStringLiteral("direct download error: ") + redactSensitiveText(std::current_exception()));
    }
    co_return DirectDownloadResult();
}

Task<DirectDownloadResult> SubscriptionDownload::request(FetchScope scope, QString source,
                                                         std::optional<QString> entityTag) {
    const QString cookie = (co_await readCookie()).value_or(QString());
    scope.ensureCurrent();
    const HttpResponse response = co_await m_http.send(subscriptionRequest(
        source, directDownloadHeaders(source, source, cookie, entityTag.value_or(QString()))));
    scope.ensureCurrent();
    // Only the panel itself may set its cookie.
    const bool isPanel = response.url.host() == QUrl(source).host();
    if (const auto next = rotatedPanelCookie(
            isPanel ? response.header(QStringLiteral("set-cookie")).value_or(QString()) : QString(), cookie))
        co_await keepCookie(scope, *next);
    const QString text = response.status == 200 ? co_await subscriptionText(response.body) : QString();
    scope.ensureCurrent();
    co_return readDirectDownload({response.status, text, response.header(QStringLiteral("etag"))}, entityTag,
                                 [this](const QString& line) { log(line); });
}

Task<> SubscriptionDownload::keepCookie(FetchScope scope, QString cookie) {
    try {
        co_await m_writes.update<std::optional<QString>>(
            scope, [this] { return readCookie(); }, [cookie](const auto&) { return std::optional(cookie); },
            [this](std::optional<QString> cookie) { return writeCookie(std::move(cookie)); });
        log(QStringLiteral("Set-Cookie rotated by server, persisted new value"));
    } catch (const std::exception&) {
        log(QStringLiteral("failed to persist rotated cookie: ") +
            redactSensitiveText(std::current_exception()));
    }
    scope.ensureCurrent();
}

Task<std::optional<QString>> SubscriptionDownload::readCookie() {
    return m_storage.read(storedNames::authPanelCookie);
}

Task<> SubscriptionDownload::writeCookie(std::optional<QString> cookie) {
    if (cookie)
        return m_storage.write(storedNames::authPanelCookie, *std::move(cookie));
    return m_storage.remove(storedNames::authPanelCookie);
}

} // namespace vossik
