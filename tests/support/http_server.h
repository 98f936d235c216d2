// An HTTP server that writes what its test tells, with or without TLS. #include "tests/support/http_server.h"
#pragma once

#include "tests/support/test_certificates.h"

#include <QSslSocket>
#include <QTcpServer>
#include <QUrl>
#include <functional>
#include <optional>

namespace vossik {

// Runs on the event loop of the test's thread, so a test must keep that loop turning while its
// client waits. Each connection collects its bytes until a request is whole, notes it in
// `requests` and hands it to the answer function.
class HttpServer : public QTcpServer {
public:
    // Gets each whole request, and answers it over its peer.
    using Answer = std::function<void(QSslSocket& peer, const QByteArray& request)>;

    explicit HttpServer(Answer answer, std::optional<TestCertificate> certificate = {})
        : m_answer(std::move(answer))
        , m_certificate(std::move(certificate)) {
        // Without a port given, the system picks a free one, so servers can run side by side;
        // url() reads it back.
        listen(QHostAddress::LocalHost);
    }
    // One answer for all.
    explicit HttpServer(const QByteArray& answer, std::optional<TestCertificate> certificate = {})
        : HttpServer([answer](QSslSocket& peer, const QByteArray&) { peer.write(answer); },
                     std::move(certificate)) {}

    QUrl url(const QString& path = QStringLiteral("/")) const {
        return QUrl(QStringLiteral("%1://127.0.0.1:%2%3")
                        .arg(m_certificate ? QStringLiteral("https") : QStringLiteral("http"))
                        .arg(serverPort())
                        .arg(path));
    }

    static QByteArray answer(const QByteArray& body, const QByteArray& status = "200 OK",
                             const QByteArray& headers = {}) {
        // `headers` must be empty or end each line with its own "\r\n", as redirect() does.
        return "HTTP/1.1 " + status + "\r\n" + headers +
               "Content-Length: " + QByteArray::number(body.size()) + "\r\n\r\n" + body;
    }
    static QByteArray redirect(const QByteArray& status, const QString& location) {
        return answer({}, status, "Location: " + location.toUtf8() + "\r\n");
    }

    // The server is their parent and deletes them with itself.
    QList<QSslSocket*> peers; // one for each connection, also after its end
    QByteArrayList requests;

private:
    void incomingConnection(qintptr descriptor) override {
        auto* const peer = new QSslSocket(this);
        peer->setSocketDescriptor(descriptor);
        peer->setSocketOption(QAbstractSocket::LowDelayOption, 1);
        // Each connection has its own `received`, kept between signals. A request may arrive in
        // pieces, or several at once, hence the loop.
        connect(peer, &QSslSocket::readyRead, this, [this, peer, received = QByteArray()]() mutable {
            received += peer->readAll();
            while (const qsizetype size = sizeOfFirst(received)) {
                requests += received.first(size);
                received.remove(0, size);
                m_answer(*peer, requests.last());
            }
        });
        // From here on the socket does the handshake, and readyRead brings decrypted bytes.
        if (m_certificate) {
            peer->setSslConfiguration(m_certificate->serverConfiguration());
            peer->startServerEncryption();
        }
        peers += peer;
    }

    // Zero while it is not whole.
    static qsizetype sizeOfFirst(const QByteArray& received) {
        const qsizetype end = received.indexOf("\r\n\r\n");
        if (end < 0)
            return 0;
        const QByteArray name = "Content-Length: ";
        // Found only in this spelling; a request without it counts as having no body.
        const qsizetype length = received.first(end).indexOf(name);
        const qsizetype size =
            end + 4 +
            (length < 0 ? 0 : received.mid(length + name.size(), 20).split('\r').first().toLongLong());
        // With the headers ending at 40 and a length of 5, the request is whole at 40 + 4 + 5 = 49
        // bytes. Bytes beyond that belong to the next one.
        return received.size() < size ? 0 : size;
    }

    const Answer m_answer;
    const std::optional<TestCertificate> m_certificate;
};

} // namespace vossik
