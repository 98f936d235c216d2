// Takes key operations to the service of the present airport.
#pragma once

#include "foundation/http_client.h"
#include "identity/client_identity.h"

namespace vossik {

class AirportKeyServer final : public KeyServer {
public:
    // `noteFailure` is told of an address that does not answer as the service does.
    AirportKeyServer(
        HttpClient& http, const AirportConfig& airport,
        std::function<void(const QString& address)> noteFailure = [](const QString&) {});

    Task<Answer> post(QString path, Headers headers, QByteArray body) override;

private:
    HttpClient& m_http;
    const AirportConfig& m_airport;
    const std::function<void(const QString&)> m_noteFailure;
};

} // namespace vossik
