/*
 * Fetches rule packs as raw bytes in two ways. The V3 downloads check their identifiers, build a
 * path and leave the rest to downloadV3Blob, which sends the signed-in device's headers, compares
 * the body with the expected SHA-256 and confirms before and after the request that the session is
 * still the one it began with. The download from a given address sends the token to listed https
 * hosts alone and leaves the digest to its caller. In both, a 304 arrives as an exception, not as
 * a result. Decoding is a separate step on a worker.
 */
#include "rule_subscriptions/rule_blob_downloads.h"

#include "base/async/worker.h"
#include "base/regex.h"
#include "base/text.h"
#include "foundation/crypto.h"

namespace vossik {

using namespace std::chrono_literals;

namespace {

constexpr qsizetype largestRoutingPack = 4'194'304;
constexpr qsizetype largestSubscription = 10'485'760;
constexpr qsizetype largestBody = 67'108'864; // from any address
const QString accepted = QStringLiteral("application/vnd.tolvenar.rules+bin, application/octet-stream");

// Capitals do not match, so callers pass the text through cleanDigest first.
bool isDigest(const QString& text) {
    static const QRegularExpression form = regex(u"^[0-9a-f]{64}$");
    return form.match(text).hasMatch();
}

// Of what a path of the service may have.
bool isPathSegment(const QString& text) {
    // The plus sign makes empty text fail, so an identifier that is blank after trimming is
    // refused before a request is built.
    static const QRegularExpression form = regex(u"^[A-Za-z0-9._~-]+$");
    return form.match(text).hasMatch();
}

QString cleanDigest(const QString& text) {
    return trimmed(text).toLower();
}

// Lower-casing lets a header in capitals equal the expected digest. A missing header stays none,
// which downloadV3Blob does not count as a mismatch.
std::optional<QString> digestHeader(const HttpResponse& response) {
    const std::optional<QString> header = response.header(QStringLiteral("x-rlrb-sha256"));
    return header ? std::optional(cleanDigest(*header)) : std::nullopt;
}

// An empty tag counts as none; the request then goes out without a condition.
void addEtag(HttpHeaders& headers, const std::optional<QString>& etag) {
    if (etag && !etag->isEmpty())
        headers += {QStringLiteral("If-None-Match"), *etag};
}

} // namespace

RuleBlobNotModified::RuleBlobNotModified()
    : Error(QStringLiteral("304 not modified — caller should reuse cache")) {}

RuleBlobDownloads::RuleBlobDownloads(Services services)
    : m_services(std::move(services)) {}

Task<RuleBlobBody> RuleBlobDownloads::routingRulesBlobRequest(QString airportId, std::optional<QString> etag,
                                                              QString sha256, QString version) {
    airportId = trimmed(airportId);
    version = trimmed(version);
    sha256 = cleanDigest(sha256);
    if (!isPathSegment(airportId) || !isPathSegment(version) || !isDigest(sha256))
        throw Error(QStringLiteral("invalid V3 routing blob identity"));
    // isDigest has proved 64 characters, so first(16) is within range. Version 7 with a digest
    // that starts with 0123456789abcdef gives the name 7.0123456789abcdef.rlrb. The full digest
    // still goes along for the check of the body.
    const QString name = version + u'.' + sha256.first(16) + QStringLiteral(".rlrb");
    co_return co_await downloadV3Blob(
        {{QStringLiteral("routing"), airportId, name}, airportId, etag, sha256, largestRoutingPack});
}

Task<RuleBlobBody> RuleBlobDownloads::fetchSubscriptionBlob(QString airportId, QString sha256) {
    sha256 = cleanDigest(sha256);
    if (!isDigest(sha256))
        throw Error(QStringLiteral("invalid V3 subscription blob identity"));
    airportId = trimmed(airportId);
    if (!isPathSegment(airportId))
        throw Error(QStringLiteral("invalid V3 subscription airport identity"));
    co_return co_await downloadV3Blob({{QStringLiteral("subscription"), sha256 + QStringLiteral(".rlrb")},
                                       airportId,
                                       {},
                                       sha256,
                                       largestSubscription});
}

QUrl RuleBlobDownloads::v3BlobUri(const QStringList& path) const {
    // Without an origin the URL is empty, so it has no https scheme and fails the next test.
    QUrl url(m_services.airport.serviceOrigin().value_or(QString()), QUrl::StrictMode);
    // setPath replaces the whole path, so an origin with a path of its own is refused rather than
    // silently cut. A lone slash passes, and a port is kept.
    if (url.scheme() != u"https" || url.host().isEmpty() || (!url.path().isEmpty() && url.path() != u"/") ||
        !url.userInfo().isEmpty() || url.hasQuery() || url.hasFragment())
        throw Error(QStringLiteral("V3 blob origin unavailable"));
    url.setPath(QStringLiteral("/api/v3/client/rules/") + path.join(u'/'));
    return url;
}

Task<RuleBlobBody> RuleBlobDownloads::downloadV3Blob(Blob blob) {
    const QUrl url = v3BlobUri(blob.path);
    // Taken before the first co_await, since the user may sign out or switch airports while the
    // identifiers and the token are fetched. The lambda below may capture it by reference because
    // both live in the coroutine's frame.
    const RequestScope scope(m_services.session, m_services.airport);
    const QString deviceId = co_await m_services.deviceId();
    const QString keyId = co_await m_services.keyId();
    const QString token = (co_await m_services.accessToken()).value_or(QString());
    const auto checkScope = [&] {
        if (!scope.isSameConfiguration() || trimmed(scope.airportId()) != blob.airportId)
            throw Error(QStringLiteral("V3 blob request scope superseded"));
    };
    // The three values were gathered across several waits and could belong to different sessions,
    // so this comes before they are put into a request.
    checkScope();
    if (deviceId.isEmpty() || keyId.isEmpty() || token.isEmpty())
        throw Error(QStringLiteral("V3 blob request scope superseded"));

    HttpRequest request =
        HttpRequest::get(url, {{QStringLiteral("Authorization"), QStringLiteral("Bearer ") + token},
                               {QStringLiteral("X-Airport-ID"), blob.airportId},
                               {QStringLiteral("X-Device-ID"), deviceId},
                               {QStringLiteral("X-Key-ID"), keyId},
                               {QStringLiteral("Accept"), accepted}});
    addEtag(request.headers, blob.etag);
    request.timeLimit = 30s;
    request.largestAnswer = blob.largestSize;
    request.followsRedirects = false;

    HttpResponse response;
    try {
        response = co_await m_services.http.send(std::move(request));
    } catch (const TimeoutError&) {
        throw TimeoutError(QStringLiteral("V3 rule blob request deadline exceeded"));
    } catch (const HttpAnswerTooLarge& failure) {
        // The body of an error answer can hit the size limit too. Only with status 200 is it the
        // pack itself that is too large.
        throw Error(failure.status == 200 ? QStringLiteral("V3 rule blob exceeds size limit")
                                          : QStringLiteral("V3 rule blob fetch failed"));
    }
    if (response.status == 304)
        throw RuleBlobNotModified();
    if (response.status != 200)
        throw Error(QStringLiteral("V3 rule blob fetch failed"));

    // Hashing up to 10 MiB here would hold up the caller's thread. The job has its own QByteArray,
    // which shares the data instead of copying it.
    const QString digest =
        co_await onWorker([bytes = response.body] { return CryptoService::sha256Text(bytes); });
    if (digest != blob.sha256)
        throw RuleBlobDigestMismatch(QStringLiteral("V3 rule blob digest mismatch"));
    // An absent header is accepted because the body has already matched. A header that names
    // another digest fails the download even so.
    const std::optional<QString> told = digestHeader(response);
    if (told && *told != blob.sha256)
        throw RuleBlobDigestMismatch(QStringLiteral("V3 rule blob response digest mismatch"));
    // The transfer and the hashing take time in which the account may have changed; the bytes must
    // not be handed to the new one.
    checkScope();
    co_return RuleBlobBody{response.body, told, response.header(QStringLiteral("etag"))};
}

bool RuleBlobDownloads::isMiddlewareAllowlisted(const QUrl& url) const {
    const QString host = url.host().toLower();
    // Without the test for an empty host, an address that has none would equal a listed entry that
    // has none either. Port and path play no part in the comparison.
    return !host.isEmpty() &&
           std::ranges::any_of(m_services.serviceAddresses(), [&host](const QString& address) {
               return QUrl(trimmed(address)).host().toLower() == host;
           });
}

Task<RuleBlobBody> RuleBlobDownloads::fetchRoutingRulesBinaryBody(QString address,
                                                                  std::optional<QString> etag) {
    const QString token = (co_await m_services.accessToken()).value_or(QString());
    const QUrl url(address);
    HttpRequest request = HttpRequest::get(url, {{QStringLiteral("Accept"), accepted}});
    if (url.scheme() == u"https" && isMiddlewareAllowlisted(url)) {
        if (!token.isEmpty())
            request.headers += {QStringLiteral("Authorization"), QStringLiteral("Bearer ") + token};
    } else if (!token.isEmpty()) {
        // Also reached for a listed host without https, where the token would travel unencrypted.
        // The request still goes out, just without it.
        m_services.log(QStringLiteral("[TolvV2Api] fetchRoutingRulesBinaryBody host %1 not in middleware "
                                      "allowlist; bearer suppressed")
                           .arg(url.host()));
    }
    addEtag(request.headers, etag);
    request.timeLimit = 60s;
    request.largestAnswer = largestBody;
    request.followsRedirects = false;

    HttpResponse response;
    try {
        // A timeout is not reworded here as in downloadV3Blob; it reaches the caller as it is.
        response = co_await m_services.http.send(std::move(request));
    } catch (const HttpAnswerTooLarge& failure) {
        throw Error(QStringLiteral("routing_rules binary body too large (%1, limit=%2)")
                        .arg(failure.message())
                        .arg(largestBody));
    }
    if (response.status == 304)
        throw RuleBlobNotModified();
    if (response.status < 200 || response.status > 299)
        throw Error(QStringLiteral("routing_rules binary fetch failed (HTTP %1)").arg(response.status));
    std::optional<QString> tag = response.header(QStringLiteral("etag"));
    if (tag)
        tag = trimmed(*tag);
    // The digest from the header is handed on without a comparison. RulePacks::download hashes the
    // bytes itself for that reason.
    co_return RuleBlobBody{response.body, digestHeader(response), tag};
}

Task<std::optional<RoutingRulesPack>> decodeRuleBlob(QByteArray bytes) {
    // Only Error turns into none. Other exceptions, such as std::bad_alloc, still fail the task.
    return onWorker([bytes = std::move(bytes)]() -> std::optional<RoutingRulesPack> {
        try {
            return RoutingRulesPack::decodeBinary(bytes);
        } catch (const Error&) {
            return std::nullopt;
        }
    });
}

} // namespace vossik
