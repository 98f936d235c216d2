#include "api/socket_failures.h"

#include "foundation/failures.h"

namespace vossik {

namespace {

struct KnownError {
    QAbstractSocket::SocketError error;
    int linuxNumber;
    int windowsNumber;
    const char* text;
    bool isTransient = false;
};

// Qt keeps the system's number to itself.
constexpr KnownError timeout{QAbstractSocket::SocketTimeoutError, 110, 10060, "Connection timed out"};
constexpr KnownError knownErrors[] = {
    timeout,
    {QAbstractSocket::ConnectionRefusedError, 111, 10061, "Connection refused"},
    {QAbstractSocket::RemoteHostClosedError, 104, 10054, "Connection reset by peer"},
    {QAbstractSocket::NetworkError, 101, 10051, "Network is unreachable", true},
    {QAbstractSocket::SocketAccessError, 1, 10013, "Operation not permitted", true},
    {QAbstractSocket::SocketResourceError, 24, 10024, "Too many open files"},
};

SocketError socketError(const KnownError& known) {
#ifdef Q_OS_WIN
    const int number = known.windowsNumber;
#else
    const int number = known.linuxNumber;
#endif
    return SocketError(QString::fromLatin1(known.text), number, known.isTransient);
}

QString reasonOf(const QSslError& error) {
    switch (error.error()) {
    case QSslError::UnableToGetLocalIssuerCertificate:
    case QSslError::UnableToVerifyFirstCertificate:
        return QStringLiteral("unable to get local issuer certificate");
    case QSslError::SelfSignedCertificate:
    case QSslError::SelfSignedCertificateInChain:
        return QStringLiteral("self signed certificate");
    case QSslError::CertificateExpired:
        return QStringLiteral("cert has expired");
    case QSslError::CertificateNotYetValid:
        return QStringLiteral("cert is not yet valid");
    case QSslError::HostNameMismatch:
        return QStringLiteral("cert is for another host name");
    default:
        return error.errorString();
    }
}

} // namespace

SocketError::SocketError(QString message, std::optional<int> systemError, bool isTransient)
    : Error(std::move(message))
    , systemError(systemError)
    , isTransient(isTransient) {}

SocketError connectTimeout() {
    return socketError(timeout);
}

std::exception_ptr failureOf(const QSslSocket& socket, const QString& host) {
    const QAbstractSocket::SocketError error = socket.error();
    if (error == QAbstractSocket::SslHandshakeFailedError) {
        const QList<QSslError> reasons = socket.sslHandshakeErrors();
        return std::make_exception_ptr(TlsError(
            reasons.isEmpty() ? QStringLiteral("TLS handshake failed: ") + socket.errorString()
                              : QStringLiteral("CERTIFICATE_VERIFY_FAILED: ") + reasonOf(reasons.first())));
    }
    if (error == QAbstractSocket::HostNotFoundError)
        return std::make_exception_ptr(
            SocketError(QStringLiteral("Failed host lookup: '%1'").arg(host), std::nullopt, false));
    for (const KnownError& known : knownErrors)
        if (known.error == error)
            return std::make_exception_ptr(socketError(known));
    return std::make_exception_ptr(SocketError(socket.errorString(), std::nullopt, false));
}

} // namespace vossik
