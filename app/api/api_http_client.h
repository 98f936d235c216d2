// The client's own HTTP for all that it asks of the service and its neighbours.
#pragma once

#include "base/async/clock.h"
#include "base/async/notifier.h"
#include "base/log_line.h"
#include "foundation/http_client.h"

namespace vossik {

class ApiRealityService;

// Offers each request to the core first, which may have a better way to the service, and else sends it
// itself. A core's way that fails on requests or stays silent rests for ever longer, as long as the direct
// one works.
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
    void rest();

    ApiRealityService& m_reality;
    HttpClient& m_direct;
    Clock& m_clock;
    Stream<QUrl> m_unreachable;
    std::chrono::seconds m_rest{}; // of the core's way, zero while it works
    std::chrono::nanoseconds m_restEnd{};
};

} // namespace vossik
