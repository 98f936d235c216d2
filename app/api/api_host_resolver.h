// Finds the addresses of the servers through which the core carries requests, also where DNS is tampered
// with.
#pragma once

#include "api/dns_over_https.h"
#include "api/server_connector.h"
#include "foundation/http_client.h"

namespace vossik {

class ApiHostResolver {
public:
    // Asks the resolver at `httpsAddress`, an IPv4 address, when `resolve` knows nothing.
    ApiHostResolver(ServerConnector::ResolveHost resolve, HttpClient& http, QString httpsAddress,
                    Clock& clock);

    // Empty when nothing is known within the time. Never fails.
    Task<QStringList> lookup(QString host, std::chrono::milliseconds limit);
    // As NameResolver::forget().
    void forget();

private:
    struct Known {
        QStringList addresses;
        std::chrono::nanoseconds end;
    };

    Task<QStringList> find(QString host);
    Task<DnsOverHttpsAnswer> askOverHttps(QString host);
    Task<DnsOverHttpsAnswer> askOverHttps(QString host, DnsType type);

    const ServerConnector::ResolveHost m_resolve;
    HttpClient& m_http;
    const QString m_httpsAddress;
    Clock& m_clock;
    std::map<QString, Known> m_known;
    std::map<QString, Task<QStringList>> m_running;
    int m_network = 0; // grows with each one
};

} // namespace vossik
