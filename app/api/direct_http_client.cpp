#include "api/direct_http_client.h"

#include "api/http_response_reader.h"
#include "api/server_connector.h"
#include "api/socket_failures.h"
#include "base/regex.h"
#include "foundation/product_settings.h"

#include <set>

namespace vossik {

namespace {

constexpr int mostRedirects = 5;

QString targetOf(const QUrl& url) {
    const QString path = url.path(QUrl::FullyEncoded);
    return path.isEmpty() ? QStringLiteral("/") : path;
}

QByteArray messageOf(const HttpRequest& request) {
    QString target = targetOf(request.url);
    if (request.url.hasQuery())
        target += u'?' + request.url.query(QUrl::FullyEncoded);
    QString host = request.url.host(QUrl::FullyEncoded);
    if (host.contains(u':'))
        host = u'[' + host + u']';
    if (portOf(request.url) != usualPortOf(request.url))
        host += u':' + QString::number(portOf(request.url));
    QString head = QStringLiteral("%1 %2 HTTP/1.1\r\nHost: %3\r\nConnection: keep-alive\r\n")
                       .arg(request.method, target, host);
    if (request.body)
        head += QStringLiteral("Content-Length: %1\r\n").arg(request.body->size());
    for (const auto& [name, value] : withUserAgent(request.headers)) {
        head += name + QStringLiteral(": ");
        // A line end would begin a header of its own.
        std::ranges::copy_if(value, std::back_inserter(head), [](QChar character) {
            return character.unicode() >= 0x20 && character.unicode() != 0x7F;
        });
        head += QStringLiteral("\r\n");
    }
    return head.toUtf8() + "\r\n" + request.body.value_or(QByteArray());
}

// A server may say when it closes a connection that rests. What meets that on its way is lost.
std::chrono::seconds longestIdleAfter(const HttpResponse& response) {
    static const QRegularExpression timeout = regex(u"timeout=([0-9]+)");
    const QString limits = response.header(QStringLiteral("keep-alive")).value_or(QString());
    const QRegularExpressionMatch match = timeout.match(limits);
    return match.hasMatch() ? std::chrono::seconds(match.captured(1).toInt() - 1)
                            : std::chrono::seconds::max();
}

void removeHeaders(HttpHeaders& headers, const std::function<bool(const QString& smallName)>& isRemoved) {
    headers.removeIf([&](const auto& header) { return isRemoved(header.first.toLower()); });
}

} // namespace

HttpHeaders withUserAgent(const HttpHeaders& headers) {
    HttpHeaders all{
        {QStringLiteral("User-Agent"), QStringLiteral("vossik/%1 (windows)").arg(product::version)}};
    for (const auto& own : headers) {
        const auto same = std::ranges::find_if(all, [&](const auto& header) {
            return header.first.compare(own.first, Qt::CaseInsensitive) == 0;
        });
        if (same == all.end())
            all.append(own);
        else
            *same = own;
    }
    return all;
}

DirectHttpClient::DirectHttpClient(ConnectionPool& pool, Clock& clock, LogLine log)
    : m_pool(pool)
    , m_clock(clock)
    , m_log(std::move(log)) {}

Task<HttpResponse> DirectHttpClient::send(HttpRequest request) {
    const RequestDeadline deadline(m_clock, request.timeLimit);
    std::set<QString> visited;
    for (int redirects = 0;; ++redirects) {
        if (!visited.insert(request.method + request.url.toString(QUrl::FullyEncoded | QUrl::RemoveFragment))
                 .second) {
            log(QStringLiteral("Redirect cycle detected at %1; aborting after %2 hops")
                    .arg(publicPartOf(request.url), QString::number(visited.size())));
            throw StateError(QStringLiteral("Redirect cycle detected"));
        }
        HttpResponse response = co_await exchange(request, deadline);
        std::optional<HttpRequest> next;
        if (request.followsRedirects && redirects < mostRedirects)
            next = redirected(request, response);
        if (!next) {
            response.url = request.url;
            co_return response;
        }
        request = *std::move(next);
    }
}

Task<HttpResponse> DirectHttpClient::exchange(HttpRequest request, RequestDeadline deadline) {
    const QByteArray message = messageOf(request);
    const auto expired =
        std::make_exception_ptr(TimeoutError(QStringLiteral("HTTP request deadline expired")));
    for (bool isSecondTry = false;; isSecondTry = true) {
        if (deadline.hasPassed())
            std::rethrow_exception(expired);
        bool wasSent = false;
        bool isStale = false;
        std::exception_ptr failure;
        try {
            ConnectionPool::Lease lease = co_await m_pool.checkout(request.url, deadline);
            HttpConnection& connection = lease.connection();
            const Timer limit =
                m_clock.after(deadline.leftForTimer(), [&connection, expired] { connection.fail(expired); });
            connection.send(message);
            wasSent = true;
            HttpResponseReader reader(request.largestAnswer);
            while (!reader.read(connection.received()))
                co_await connection.more();
            if (reader.isKeptAlive() && reader.response().status < 500)
                lease.release(longestIdleAfter(reader.response()));
            co_return reader.response();
        } catch (const SocketError& error) {
            isStale = true;
            failure = std::make_exception_ptr(RhttpNetworkException(request.method, publicPartOf(request.url),
                                                                    error.systemError, error.isTransient,
                                                                    error.text()));
        } catch (const ClosedBeforeAnswer&) {
            isStale = true;
            failure = std::make_exception_ptr(
                RhttpNetworkException(request.method, publicPartOf(request.url), std::nullopt, false,
                                      QStringLiteral("Connection reset by peer")));
        } catch (const Error&) {
            failure = std::current_exception();
        }
        // A network that was lost without a word takes the other connections with it.
        m_pool.closeIdle(request.url);
        if (wasSent && !request.isRepeatable()) {
            log(QStringLiteral("%1 %2 went out, but: %3")
                    .arg(request.method, publicPartOf(request.url), errorText(failure)));
            throw HttpOutcomeUnknown(failure);
        }
        if (!isStale || isSecondTry)
            std::rethrow_exception(failure);
        log(QStringLiteral("Stale-connection error, retrying with fresh: ") + errorText(failure));
    }
}

// The request that the answer sends the client on to; none when the answer is the last.
std::optional<HttpRequest> DirectHttpClient::redirected(HttpRequest request,
                                                        const HttpResponse& response) const {
    const std::optional<QString> location = response.header(QStringLiteral("location"));
    if (!location || response.status < 300 || response.status > 399)
        return std::nullopt;
    const QUrl from = request.url;
    const QUrl to = from.resolved(QUrl::fromEncoded(location->toLatin1()));
    const bool isHttp = to.scheme() == u"https" || to.scheme() == u"http";
    // What was sent under TLS never goes on in clear.
    const bool losesTls = from.scheme() == u"https" && to.scheme() != u"https";
    if (!to.isValid() || to.host().isEmpty() || !isHttp || losesTls)
        return std::nullopt;

    const QString method = request.method;
    if (serverOf(from) != serverOf(to)) {
        removeHeaders(request.headers, [](const QString& name) {
            return name == u"authorization" || name == u"cookie" || name.startsWith(u"x-");
        });
        log(QStringLiteral("Cross-origin redirect %1 -> %2: stripping Authorization/Cookie/X-* headers")
                .arg(from.host(), to.host()));
    }
    const bool isRead = method == u"GET" || method == u"HEAD";
    if (response.status == 303 || ((response.status == 301 || response.status == 302) && !isRead)) {
        request.method = QStringLiteral("GET");
        request.body.reset();
        removeHeaders(request.headers, [](const QString& name) {
            return name == u"content-length" || name == u"content-type" || name == u"transfer-encoding";
        });
    }
    log(QStringLiteral("Following redirect %1: %2 %3 -> %4 %5")
            .arg(QString::number(response.status), method, publicPartOf(from), request.method,
                 publicPartOf(to)));
    request.url = to;
    return request;
}

} // namespace vossik
