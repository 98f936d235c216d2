#include "api/http_connection.h"

#include "api/socket_failures.h"
#include "foundation/failures.h"

#include <QNetworkProxy>
#include <QSslSocket>

namespace vossik {

HttpConnection::HttpConnection()
    : m_socket(new QSslSocket) {
    // The system's proxy may be the core itself.
    m_socket->setProxy(QNetworkProxy::NoProxy);
    QObject::connect(m_socket, &QSslSocket::connected, &m_context, [this] { goOn(); });
    QObject::connect(m_socket, &QSslSocket::encrypted, &m_context, [this] { goOn(); });
    QObject::connect(m_socket, &QSslSocket::readyRead, &m_context, [this] { takeBytes(); });
    const auto goOnSending = [this] { sendMore(); };
    QObject::connect(m_socket, &QSslSocket::bytesWritten, &m_context, goOnSending, Qt::QueuedConnection);
    QObject::connect(m_socket, &QSslSocket::encryptedBytesWritten, &m_context, goOnSending,
                     Qt::QueuedConnection);
    QObject::connect(m_socket, &QSslSocket::errorOccurred, &m_context, [this] { takeError(); });
    QObject::connect(m_socket, &QSslSocket::disconnected, &m_context, [this] {
        if (m_failure)
            return;
        takeBytes();
        m_received.end();
        goOn();
    });
}

HttpConnection::~HttpConnection() {
    m_socket->disconnect(&m_context);
    m_socket->abort();
    m_socket->deleteLater();
}

Task<> HttpConnection::open(QString address, quint16 port) {
    m_host = address;
    m_socket->connectToHost(address, port);
    co_await wait();
    m_socket->setSocketOption(QAbstractSocket::LowDelayOption, 1);
    m_phase = isOpen;
}

Task<> HttpConnection::startTls(QSslConfiguration configuration, QString host, AcceptCertificate accept) {
    if (m_received.hasEnded())
        throw TlsError(QStringLiteral("Connection terminated during handshake"));
    m_phase = handshaking;
    QObject::connect(m_socket, &QSslSocket::sslErrors, &m_context, [this, accept] {
        if (accept(m_socket->peerCertificate()))
            m_socket->ignoreSslErrors();
    });
    m_socket->setSslConfiguration(configuration);
    m_socket->setPeerVerifyName(host);
    m_socket->startClientEncryption();
    co_await wait();
    m_phase = isOpen;
}

QSslCertificate HttpConnection::peerCertificate() const {
    return m_socket->peerCertificate();
}

void HttpConnection::send(const QByteArray& bytes) {
    if (m_failure)
        std::rethrow_exception(m_failure);
    if (m_received.hasEnded())
        throw SocketError(QStringLiteral("Connection reset by peer"), std::nullopt, false);
    m_isAsked = true;
    m_message = bytes;
    m_sent = 0;
    sendMore();
}

// A long message goes out piece by piece: encrypting it in one go would hold up the event loop.
void HttpConnection::sendMore() {
    constexpr qsizetype longestPiece = 256 * 1024;
    const qsizetype piece = std::min(m_message.size() - m_sent, longestPiece);
    if (piece == 0 || m_socket->encryptedBytesToWrite() + m_socket->bytesToWrite() > longestPiece)
        return;
    m_socket->write(m_message.constData() + m_sent, piece);
    m_sent += piece;
    if (m_sent == m_message.size()) { // the connection may stay open for long
        m_message.clear();
        m_sent = 0;
    }
    m_socket->flush();
}

Task<> HttpConnection::wait() {
    m_waiting.emplace();
    const Task<> ended = m_waiting->task();
    if (m_failure)
        m_waiting->fail(m_failure);
    else if (m_received.hasEnded())
        m_waiting->complete();
    return ended;
}

void HttpConnection::goOn() {
    if (m_waiting)
        m_waiting->complete();
}

void HttpConnection::takeBytes() {
    const QByteArray bytes = m_socket->readAll();
    if (bytes.isEmpty())
        return;
    if (!m_isAsked)
        return fail(std::make_exception_ptr(FormatError(QStringLiteral("The server answers unasked"))));
    m_received.add(bytes);
    goOn();
}

void HttpConnection::takeError() {
    if (m_socket->error() != QAbstractSocket::RemoteHostClosedError || m_phase == connecting)
        fail(failureOf(*m_socket, m_host));
    else if (m_phase == handshaking)
        fail(std::make_exception_ptr(TlsError(QStringLiteral("Connection terminated during handshake"))));
    else // It ends its answer, which may be whole. Under TLS it may wait until the client closes, too.
        QMetaObject::invokeMethod(
            &m_context, [this] { m_socket->disconnectFromHost(); }, Qt::QueuedConnection);
}

void HttpConnection::fail(std::exception_ptr failure) {
    if (m_failure)
        return;
    m_failure = failure;
    if (m_waiting)
        m_waiting->fail(m_failure);
    m_socket->abort();
}

bool HttpConnection::isReusable() const {
    return !m_failure && !m_received.hasEnded() && m_sent == m_message.size() && m_received.size() == 0 &&
           m_socket->bytesToWrite() == 0 && m_socket->encryptedBytesToWrite() == 0;
}

} // namespace vossik
