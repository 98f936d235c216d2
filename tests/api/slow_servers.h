// Servers that each take their time, reached without any network.
#pragma once

#include "base/async/clock.h"
#include "foundation/http_client.h"

namespace vossik {

class SlowServers final : public HttpClient {
public:
    explicit SlowServers(Clock& clock)
        : m_clock(clock) {}

    struct Server {
        std::chrono::milliseconds delay{};
        int status = 200; // 0 for one that cannot be reached
    };
    std::map<QString, Server> servers; // by their hosts
    QStringList asked;                 // the hosts, in their order

    Task<HttpResponse> send(HttpRequest request) override {
        asked += request.url.host();
        const Server server = servers[request.url.host()];
        if (server.delay.count() > 0)
            co_await m_clock.sleep(std::min(server.delay, request.timeLimit));
        if (server.delay >= request.timeLimit)
            throw TimeoutError(QStringLiteral("HTTP request timed out"));
        if (server.status == 0)
            throw RhttpNetworkException(request.method, request.url.toString(), 111, true,
                                        QStringLiteral("refused"));
        co_return HttpResponse{.status = server.status};
    }

private:
    Clock& m_clock;
};

} // namespace vossik
