// One connection to a server, plain or with TLS.
#pragma once

#include "api/received_bytes.h"
#include "base/async/task.h"

#include <QObject>
#include <QSslConfiguration>
#include <functional>
#include <optional>

class QSslSocket;

namespace vossik {

// One call waits at a time. Dropping the connection closes it.
class HttpConnection {
public:
    // Decides on a certificate that no trusted root vouches for.
    using AcceptCertificate = std::function<bool(const QSslCertificate&)>;

    HttpConnection();
    ~HttpConnection();

    // These fail with a SocketError or TlsError. `address` may be a host name.
    Task<> open(QString address, quint16 port);
    Task<> startTls(QSslConfiguration configuration, QString host, AcceptCertificate accept);
    QSslCertificate peerCertificate() const;

    // Fails when the connection has ended already: nothing went out then.
    void send(const QByteArray& bytes);
    ReceivedBytes& received() { return m_received; }
    // Ends when more bytes have come or the server has closed the connection.
    Task<> more() { return wait(); }

    // No answer is to come. A server that sends something all the same, or before it was asked, is broken
    // off: the next request would take that for its own answer.
    void rest() { m_isAsked = false; }

    // Breaks the connection off: whoever waits for it now or later gets the failure.
    void fail(std::exception_ptr failure);

    // Nothing is left over from the last request, and the server still listens.
    bool isReusable() const;

private:
    Task<> wait();
    void goOn();
    void takeBytes();
    void takeError();

    QSslSocket* const m_socket;
    QObject m_context; // what the socket tells ends with it
    QString m_host;
    enum { connecting, handshaking, isOpen } m_phase = connecting;
    bool m_isAsked = false;
    ReceivedBytes m_received;
    std::exception_ptr m_failure;
    std::optional<Completer<>> m_waiting;
};

} // namespace vossik
