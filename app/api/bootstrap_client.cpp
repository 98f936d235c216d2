#include "api/bootstrap_client.h"

#include "api/action_catalogue.h"
#include "api/bootstrap_document.h"
#include "base/async/flow.h"
#include "base/text.h"
#include "foundation/product_settings.h"

namespace vossik {

namespace {

using namespace std::chrono_literals;

constexpr std::chrono::milliseconds wholeBudget = 20s;
constexpr std::chrono::milliseconds longestAttempt = 8s;
constexpr qsizetype largestDocument = 65'536;
constexpr qsizetype mostAddresses = 64;

using Failure = ClientBootstrapFailure;

// `isOfService` tells that the answer may be the service's own, which alone knows whether there is such an
// airport.
void checkStatus(int status, bool isOfService) {
    if (status == 200)
        return;
    if (status >= 300 && status < 400)
        throw ClientBootstrapException(Failure::redirectRefused);
    if (status == 404 && isOfService)
        throw ClientBootstrapException(Failure::airportNotFound);
    if (status == 403 && isOfService)
        throw ClientBootstrapException(Failure::airportInactive);
    throw ClientBootstrapException(status == 429 || status >= 500 ? Failure::unavailable
                                                                  : Failure::requestRejected,
                                   QStringLiteral("http_%1").arg(status));
}

bool isJsonInUtf8(const QString& contentType) {
    const QStringList parts = asciiLower(contentType).split(u';');
    return trimmed(parts.front()) == u"application/json" &&
           std::ranges::all_of(parts, [](const QString& part) {
               const QString text = trimmed(part);
               return !text.startsWith(u"charset=") || text == u"charset=utf-8";
           });
}

} // namespace

BootstrapClient::BootstrapClient(HttpClient& http, Clock& clock, const QStringList& addresses)
    : m_http(http)
    , m_clock(clock) {
    for (const QString& address : addresses.first(std::min(addresses.size(), mostAddresses)))
        if (const std::optional<QString> origin = httpsOrigin(address))
            m_trustedOrigins += *origin;
    m_trustedOrigins.removeDuplicates();
}

Task<BootstrapClient::Result> BootstrapClient::bootstrap(QString airportId) {
    if (!isAirportScope(airportId))
        throw ClientBootstrapException(Failure::invalidScope);
    if (m_trustedOrigins.isEmpty())
        throw ClientBootstrapException(Failure::noTrustedOrigin);
    const std::chrono::nanoseconds end = m_clock.steady() + wholeBudget;
    const QStringList origins = m_trustedOrigins.sliced(m_first) + m_trustedOrigins.first(m_first);
    std::exception_ptr refusal;
    std::exception_ptr lastFailure;
    for (const QString& origin : origins) {
        const auto left = std::chrono::floor<std::chrono::milliseconds>(end - m_clock.steady());
        if (left <= 0ms)
            throw ClientBootstrapException(Failure::timeout);
        try {
            co_return co_await askOne(origin, airportId, std::min(left, longestAttempt));
        } catch (const ClientBootstrapException& failure) {
            // A gateway that has lost its way to the service speaks like this too.
            (isRefusal(failure.failure()) ? refusal : lastFailure) = std::current_exception();
        }
        putLast(origin);
    }
    std::rethrow_exception(lastFailure ? lastFailure : refusal);
}

void BootstrapClient::putLast(const QString& origin) {
    m_first = (m_trustedOrigins.indexOf(origin) + 1) % m_trustedOrigins.size();
}

Task<BootstrapClient::Result> BootstrapClient::askOne(QString origin, QString airportId,
                                                      std::chrono::milliseconds limit) {
    const Json document = co_await fetch(origin, apiPath::bootstrap, airportId, limit);
    co_return Result{readBootstrapDocument(document, airportId), origin};
}

Task<std::optional<Json>> BootstrapClient::fetchContract(QString origin, QString airportId) {
    if (!isAirportScope(airportId) || !m_trustedOrigins.contains(origin))
        co_return std::nullopt;
    try {
        co_return contractIn(co_await fetch(origin, apiPath::contract, airportId, longestAttempt));
    } catch (const ClientBootstrapException&) {
        // Then the client goes on without a contract.
    }
    co_return std::nullopt;
}

// Every failure is a ClientBootstrapException.
Task<Json> BootstrapClient::fetch(QString origin, std::string_view path, QString airportId,
                                  std::chrono::milliseconds limit) {
    HttpRequest request = HttpRequest::get(QUrl(origin + QLatin1StringView(path)),
                                           {{QStringLiteral("X-Airport-ID"), airportId}});
    request.timeLimit = limit;
    request.largestAnswer = largestDocument;
    request.followsRedirects = false;
    const Task<HttpResponse> sending = m_http.send(std::move(request));
    sending.ignoreFailure(); // after the limit
    std::optional<HttpResponse> response;
    try {
        response = co_await waitAtMost(m_clock, sending, limit);
    } catch (const HttpAnswerTooLarge& failure) {
        checkStatus(failure.status, false);
        throw ClientBootstrapException(Failure::responseTooLarge);
    } catch (const TimeoutError&) {
        // As if it had not answered.
    } catch (const Error& failure) {
        throw ClientBootstrapException(Failure::transport, failure.typeName());
    }
    if (!response)
        throw ClientBootstrapException(Failure::timeout);
    const bool isJson = isJsonInUtf8(response->header(QStringLiteral("content-type")).value_or(QString()));
    std::optional<Json> body = isJson ? parseJson(response->body) : std::nullopt;
    // A firewall on the way answers with a page.
    checkStatus(response->status, body && body->is_object());
    if (response->body.size() > largestDocument)
        throw ClientBootstrapException(Failure::responseTooLarge);
    if (!isJson)
        throw ClientBootstrapException(Failure::malformedBody, QStringLiteral("content-type"));
    if (!body)
        throw ClientBootstrapException(Failure::malformedBody);
    co_return *std::move(body);
}

bool isRefusal(ClientBootstrapFailure failure) {
    return failure == Failure::airportNotFound || failure == Failure::airportInactive;
}

std::optional<Json> contractIn(const Json& answer) {
    const std::optional<std::int64_t> code = intOf(member(answer, "code"));
    const Json* data = member(answer, "data");
    if (code == 0 && data && data->is_object())
        return *data;
    return answer.is_object() && code.value_or(0) == 0 ? std::optional(answer) : std::nullopt;
}

QStringList builtInApiBaseUrls() {
    QStringList urls = {product::apiOrigin.toString()};
    for (const QStringView url : product::furtherApiOrigins.split(u','))
        if (const QString text = trimmed(url); !text.isEmpty())
            urls += text;
    return urls;
}

} // namespace vossik
