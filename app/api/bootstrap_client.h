// Asks the service's public addresses, one after the other, which configuration an airport has.
#pragma once

#include "base/async/clock.h"
#include "foundation/airport_profile.h"
#include "foundation/http_client.h"

namespace vossik {

class BootstrapClient {
public:
    struct Result {
        AirportProfile profile;
        QString origin; // the address that served it
    };

    // Addresses that are no HTTPS origin are left out.
    BootstrapClient(HttpClient& http, Clock& clock, const QStringList& addresses);

    const QStringList& trustedOrigins() const { return m_trustedOrigins; }

    // Fails with a ClientBootstrapException, after 20 s at the latest. Only when all addresses say that there
    // is no such airport, the failure says so. The next call goes on behind the last address that failed.
    Task<Result> bootstrap(QString airportId);
    // The address does not serve: the next call asks it last.
    void putLast(const QString& origin);
    // What the service lets this client do, an object; none when it does not tell.
    Task<std::optional<Json>> fetchContract(QString origin, QString airportId);

private:
    Task<Result> askOne(QString origin, QString airportId, std::chrono::milliseconds limit);
    Task<Json> fetch(QString origin, std::string_view path, QString airportId,
                     std::chrono::milliseconds limit);

    HttpClient& m_http;
    Clock& m_clock;
    QStringList m_trustedOrigins;
    qsizetype m_first = 0; // of them: the one that is asked first
};

// There is no such airport, or none any more.
bool isRefusal(ClientBootstrapFailure failure);

// The contract as the service may answer with it: bare, or as data. A failure of the service is none.
std::optional<Json> contractIn(const Json& answer);

// The addresses that the client was built with, the first one first.
QStringList builtInApiBaseUrls();

} // namespace vossik
