#include "api/secure_socket_context_provider.h"

#include "base/async/worker.h"

#include <QSslCertificate>

namespace vossik {

SecureSocketContextProvider::SecureSocketContextProvider(LogLine log)
    : m_log(std::move(log)) {}

Task<QSslConfiguration> SecureSocketContextProvider::securityContext() {
    if (!m_configuration)
        m_configuration = load();
    return *m_configuration;
}

Task<QSslConfiguration> SecureSocketContextProvider::load() {
    // The first use of TLS reads the system's roots, on Windows those of its "ROOT" store. Linux has a folder
    // in which each is looked up when a server shows a certificate that stands on it.
    const QSslConfiguration system =
        co_await onWorker([] { return QSslConfiguration::defaultConfiguration(); });
    m_log(QStringLiteral(
              "[SecureSocketContextProvider] The system's root certificates are trusted, %1 are read")
              .arg(system.caCertificates().size()));
    co_return system;
}

#ifdef VOSSIK_DEVELOPMENT
SecureSocketContextProvider::SecureSocketContextProvider(LogLine log, QByteArray additionalRoot)
    : SecureSocketContextProvider(std::move(log)) {
    m_configuration = onWorker([additionalRoot] {
        QSslConfiguration configuration = QSslConfiguration::defaultConfiguration();
        configuration.setCaCertificates(QSslConfiguration::systemCaCertificates() +
                                        QSslCertificate::fromData(additionalRoot, QSsl::Pem));
        return configuration;
    });
}
#endif

} // namespace vossik
