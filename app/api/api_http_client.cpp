#include "api/api_http_client.h"

#include "api/api_reality_service.h"
#include "api/direct_http_client.h"
#include "api/encrypted_http_client.h"

namespace vossik {

using namespace std::chrono_literals;

constexpr std::chrono::milliseconds timeForDirectWay = 5s;
constexpr std::chrono::seconds mostForNothing = 1s;
constexpr std::chrono::seconds shortestRest = 1min;
constexpr std::chrono::seconds longestRest = 1h;

ApiHttpClient::ApiHttpClient(ApiRealityService& reality, HttpClient& direct, Clock& clock)
    : m_reality(reality)
    , m_direct(direct)
    , m_clock(clock) {}

Task<HttpResponse> ApiHttpClient::send(HttpRequest request) {
    const RequestDeadline deadline(m_clock, request.timeLimit);
    request.headers = withUserAgent(request.headers);
    if (const std::optional<HttpResponse> response = co_await sendByCore(request)) {
        if (response->body.size() > request.largestAnswer)
            throw HttpAnswerTooLarge(response->status,
                                     QStringLiteral("Body exceeded %1 bytes").arg(request.largestAnswer));
        co_return *response;
    }
    if (deadline.hasPassed())
        throw TimeoutError(QStringLiteral("API connection budget exhausted"));
    request.timeLimit = deadline.leftForTimer();
    const QUrl url = request.url;
    try {
        co_return co_await m_direct.send(std::move(request));
    } catch (const Error&) {
        if (isNetworkFailure(std::current_exception())) {
            m_rest = 0s; // the core's way may be the only one
            m_unreachable.emit(url);
        }
        throw;
    }
}

Task<std::optional<HttpResponse>> ApiHttpClient::sendByCore(HttpRequest request) {
    const bool isSentAgain = request.isRepeatable() || request.isMadeAnew;
    // After a rest, no change is the first to try it.
    const bool isResting = m_rest > 0s && (!isSentAgain || m_clock.steady() < m_restEnd);
    if (request.isDirect || isResting)
        co_return std::nullopt;
    const std::chrono::milliseconds routeLimit = request.timeLimit / 2;
    if (isSentAgain)
        request.timeLimit -= std::min(routeLimit, timeForDirectWay);
    const std::chrono::nanoseconds begin = m_clock.steady();
    try {
        const std::optional<HttpResponse> response = co_await m_reality.requestViaCore(request, routeLimit);
        if (response)
            m_rest = 0s;
        else if (m_clock.steady() - begin > mostForNothing)
            rest(); // none of its entries can be reached
        co_return response;
    } catch (const ApiRealityRequestUncertain&) {
        rest();
        if (!request.isRepeatable())
            throw;
    }
    co_return std::nullopt;
}

void ApiHttpClient::rest() {
    // Of the requests that fail together, one counts.
    if (m_rest > 0s && m_clock.steady() < m_restEnd)
        return;
    m_rest = std::clamp(m_rest * 2, shortestRest, longestRest);
    m_restEnd = m_clock.steady() + m_rest;
}

} // namespace vossik
