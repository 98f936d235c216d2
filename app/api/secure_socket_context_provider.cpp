#include "api/secure_socket_context_provider.h"

#include "base/async/worker.h"

#include <QSslCertificate>

namespace vossik {

SecureSocketContextProvider::SecureSocketContextProvider(LogLine log)
    : m_log(std::move(log)) {}

Task<QSslConfiguration> SecureSocketContextProvider::configuration() {
    if (!m_configuration)
        m_configuration = load();
    return *m_configuration;
}

Task<QSslConfiguration> SecureSocketContextProvider::load() {
    // The first use of TLS reads the system's roots, on Windows those of its "ROOT" store.
    const auto system = co_await onWorker([] {
        return std::pair(QSslConfiguration::defaultConfiguration(),
                         QSslConfiguration::systemCaCertificates().size());
    });
    m_log(QStringLiteral("[SecureSocketContextProvider] %1 root certificates of the system are trusted")
              .arg(system.second));
    co_return system.first;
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
