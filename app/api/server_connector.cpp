#include "api/server_connector.h"

#include "api/action_catalogue.h"
#include "api/connection_pool.h"
#include "api/socket_failures.h"
#include "base/async/flow.h"
#include "foundation/failures.h"

namespace vossik {

namespace {

using namespace std::chrono_literals;

constexpr auto shortestTry = 3s; // of one address while others wait
constexpr auto connectLimit = 15s;
constexpr auto handshakeLimit = 15s;

} // namespace

ServerConnector::ServerConnector(ResolveHost resolve, SecureSocketContextProvider& trust,
                                 CertificatePinning& pinning, Clock& clock, RandomSource& random, LogLine log)
    : m_resolve(std::move(resolve))
    , m_trust(trust)
    , m_pinning(pinning)
    , m_clock(clock)
    , m_random(random)
    , m_log(std::move(log)) {}

Task<std::shared_ptr<HttpConnection>> ServerConnector::connect(QUrl url, RequestDeadline deadline) {
    const QString host = url.host();
    QStringList addresses =
        (co_await waitAtMost(m_clock, m_resolve(host), deadline.leftForTimer())).value_or(QStringList());
    if (addresses.isEmpty())
        addresses = {host};

    std::exception_ptr lastFailure = std::make_exception_ptr(
        StateError(QStringLiteral("Connection establishment failed without a specific error")));
    for (qsizetype i = 0; i < addresses.size(); ++i) {
        const QString& address = addresses[i];
        for (bool isSecondTry = false; !deadline.hasPassed(); isSecondTry = true) {
            std::optional<int> transientError; // its number, 0 when it has none
            try {
                // Each gets its share, so that a silent one leaves time for the next.
                const RequestDeadline share = deadline.within(std::max<std::chrono::nanoseconds>(
                    deadline.left() / (addresses.size() - i), shortestTry));
                auto connection = co_await connectTo(url, address, share);
                if (address != host)
                    log(QStringLiteral("Established socket via %1 for %2").arg(address, host));
                co_return connection;
            } catch (const SocketError& error) {
                if (error.isTransient && !isSecondTry)
                    transientError = error.systemError.value_or(0);
                lastFailure = std::make_exception_ptr(
                    RhttpNetworkException(QStringLiteral("CONNECT"), publicPartOf(url), error.systemError,
                                          error.isTransient, error.text()));
                if (!transientError && i + 1 < addresses.size())
                    log(QStringLiteral("Connect retry via next IP after %1 failed: %2")
                            .arg(address, error.text()));
            } catch (const Error& error) {
                lastFailure = std::current_exception();
                if (i + 1 < addresses.size())
                    log(QStringLiteral("TLS/connect retry via next IP after %1 failed: %2")
                            .arg(address, error.text()));
            }
            if (!transientError)
                break;
            const auto pause = 200ms + std::chrono::milliseconds(m_random.below(400));
            log(QStringLiteral("Transient socket error from %1 (errno=%2); retrying same IP after %3ms")
                    .arg(address, QString::number(*transientError), QString::number(pause.count())));
            co_await m_clock.sleep(pause);
        }
    }
    std::rethrow_exception(lastFailure);
}

Task<std::shared_ptr<HttpConnection>> ServerConnector::connectTo(QUrl url, QString address,
                                                                 RequestDeadline deadline) {
    const auto connection = std::make_shared<HttpConnection>();
    const auto failWhenLate = [&](std::chrono::milliseconds limit, std::exception_ptr failure) {
        return m_clock.after(deadline.within(limit).leftForTimer(),
                             [connection, failure] { connection->fail(failure); });
    };
    Timer limit = failWhenLate(connectLimit, std::make_exception_ptr(connectTimeout()));
    co_await connection->open(address, portOf(url));
    if (url.scheme() != u"https")
        co_return connection;

    const QString host = url.host();
    const QSslConfiguration trust = co_await m_trust.securityContext();
    limit = failWhenLate(handshakeLimit,
                         std::make_exception_ptr(TimeoutError(QStringLiteral("TLS handshake timed out"))));
    co_await connection->startTls(trust, host, [this, host](const QSslCertificate& certificate) {
        return m_pinning.isPinned(host) && m_pinning.accepts(host, certificate);
    });
    if (m_pinning.isPinned(host) && !m_pinning.accepts(host, connection->peerCertificate()))
        throw TlsError(QStringLiteral("Certificate pinning failed for ") + host);
    co_return connection;
}

QString publicPartOf(const QUrl& url) {
    QUrl shown = url;
    // Elsewhere the path may be the secret, as in many links to subscriptions.
    const QString path = url.path();
    if (path.size() > 1 && !path.startsWith(QLatin1StringView(apiPath::clientFolder)) &&
        !path.startsWith(QLatin1StringView(apiPath::legacyFolder)))
        shown.setPath(QStringLiteral("/***"));
    return shown.toString(QUrl::RemoveUserInfo | QUrl::RemoveQuery | QUrl::RemoveFragment |
                          QUrl::FullyEncoded);
}

} // namespace vossik
