// Opens connections to servers: finds their addresses, tries one after the other, and agrees on TLS.
#pragma once

#include "api/certificate_pinning.h"
#include "api/deadline.h"
#include "api/http_connection.h"
#include "api/secure_socket_context_provider.h"
#include "base/random.h"

#include <QUrl>

namespace vossik {

class ServerConnector {
public:
    // No addresses when the name is not known.
    using ResolveHost = std::function<Task<QStringList>(QString host)>;

    ServerConnector(ResolveHost resolve, SecureSocketContextProvider& trust, CertificatePinning& pinning,
                    Clock& clock, RandomSource& random, LogLine log);

    // Fails with an RhttpNetworkException, a TlsError or a TimeoutError.
    Task<std::shared_ptr<HttpConnection>> connect(QUrl url, Deadline deadline);

private:
    Task<std::shared_ptr<HttpConnection>> connectTo(QUrl url, QString address, Deadline deadline);
    void log(const QString& line) const { m_log(QStringLiteral("[ApiHttpClient] ") + line); }

    const ResolveHost m_resolve;
    SecureSocketContextProvider& m_trust;
    CertificatePinning& m_pinning;
    Clock& m_clock;
    RandomSource& m_random;
    const LogLine m_log;
};

// The URL as logs and errors may show it: what may hold a secret is left out.
QString publicPartOf(const QUrl& url);

} // namespace vossik
