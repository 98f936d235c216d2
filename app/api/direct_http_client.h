// Sends requests over the client's own connections, without a way through the core.
#pragma once

#include "api/connection_pool.h"
#include "foundation/http_client.h"

namespace vossik {

class DirectHttpClient final : public HttpClient {
public:
    DirectHttpClient(ConnectionPool& pool, Clock& clock, LogLine log);

    Task<HttpResponse> send(HttpRequest request) override;

private:
    Task<HttpResponse> exchange(HttpRequest request, RequestDeadline deadline);
    std::optional<HttpRequest> redirected(HttpRequest request, const HttpResponse& response) const;
    void log(const QString& line) const { m_log(QStringLiteral("[ApiHttpClient] ") + line); }

    ConnectionPool& m_pool;
    Clock& m_clock;
    const LogLine m_log;
};

// What every request says of the client, and then the request's own headers.
HttpHeaders withUserAgent(const HttpHeaders& headers);

} // namespace vossik
