#include "api/api_http_client.h"

#include "api/api_reality_service.h"
#include "api/direct_http_client.h"
#include "api/encrypted_http_client.h"

namespace vossik {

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
        if (isNetworkFailure(std::current_exception()))
            m_unreachable.emit(url);
        throw;
    }
}

Task<std::optional<HttpResponse>> ApiHttpClient::sendByCore(HttpRequest request) {
    if (request.isDirect)
        co_return std::nullopt;
    try {
        co_return co_await m_reality.requestViaCore(request, request.timeLimit / 2);
    } catch (const ApiRealityRequestUncertain&) {
        if (!request.isRepeatable())
            throw;
    }
    co_return std::nullopt;
}

} // namespace vossik
