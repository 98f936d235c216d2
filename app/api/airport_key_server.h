// Takes key operations to the service of the present airport.
#pragma once

#include "foundation/http_client.h"
#include "identity/client_identity.h"

namespace vossik {

class AirportKeyServer final : public KeyServer {
public:
    AirportKeyServer(HttpClient& http, const AirportConfig& airport);

    Task<Answer> post(QString path, Headers headers, QByteArray body) override;

private:
    HttpClient& m_http;
    const AirportConfig& m_airport;
};

} // namespace vossik
