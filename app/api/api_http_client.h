// The client's own HTTP for all that it asks of the service and its neighbours.
#pragma once

#include "base/async/clock.h"
#include "base/async/notifier.h"
#include "base/log_line.h"
#include "foundation/http_client.h"

namespace vossik {

class ApiRealityService;

// Offers each request to the core first, which may have a better way to the service, and else sends it
// itself.
class ApiHttpClient final : public HttpClient {
public:
    ApiHttpClient(ApiRealityService& reality, HttpClient& direct, Clock& clock);

    // What may be repeated is sent once more when the core's way has failed on it.
    Task<HttpResponse> send(HttpRequest request) override;
    // Told of each address to which there was no way.
    [[nodiscard]] Subscription listenForUnreachable(std::function<void(const QUrl&)> listener) {
        return m_unreachable.listen(std::move(listener));
    }

private:
    Task<std::optional<HttpResponse>> sendByCore(HttpRequest request);

    ApiRealityService& m_reality;
    HttpClient& m_direct;
    Clock& m_clock;
    Stream<QUrl> m_unreachable;
};

} // namespace vossik
