/*
 * Opens a client WebSocket over plain TCP and hands its messages over one at a time. The socket's
 * signals drive it: `open` sends the HTTP request, `read` first collects the response, and once
 * that is accepted it feeds the bytes to wslay, whose callbacks fill the queue of messages.
 * `deliver` joins that queue, or the end of the connection, with a waiting `receive`. Failures and
 * closes of either kind pass through `end`, which takes effect once.
 */
#include "base/web_socket.h"

#include "base/error.h"

#include <QCryptographicHash>
#include <QNetworkProxy>
#include <QRandomGenerator>
#include <QTcpSocket>
#include <wslay/wslay.h>

namespace vossik {

namespace {

// Bounds what is gathered while the response still lacks its closing blank line.
constexpr qsizetype largestResponse = 64 * 1024;
constexpr std::uint64_t largestMessage = 16 * 1024 * 1024;

// Takes the low byte of a fresh number from the system's generator for each byte; the handshake
// key and the frame masks both come from here.
QByteArray randomBytes(qsizetype count) {
    QByteArray bytes(count, Qt::Uninitialized);
    for (char& byte : bytes)
        byte = static_cast<char>(QRandomGenerator::system()->generate());
    return bytes;
}

// The value of a header in an HTTP response, or nothing.
QByteArray headerOf(const QByteArray& response, const QByteArray& name) {
    // Splitting at the line feed leaves a carriage return on each line, which `trimmed` removes
    // with the blank after the colon. The first header of that name wins, and lines without a
    // colon are passed over.
    for (const QByteArray& line : response.split('\n')) {
        const qsizetype colon = line.indexOf(':');
        if (colon > 0 && line.first(colon).compare(name, Qt::CaseInsensitive) == 0)
            return line.sliced(colon + 1).trimmed();
    }
    return {};
}

} // namespace

// Ties a wslay client context to the socket. wslay keeps the address of this object as its user
// data, so the object must not move; the unique_ptr in WebSocket sees to that.
struct WebSocket::Framing {
    explicit Framing(WebSocket& owner)
        : owner(owner) {
        wslay_event_callbacks callbacks{};
        callbacks.recv_callback = [](wslay_event_context_ptr context, std::uint8_t* buffer, std::size_t size,
                                     int, void* self) -> ssize_t {
            const qint64 count = socketOf(self).read(reinterpret_cast<char*>(buffer), qint64(size));
            // A read of 0 bytes means that nothing more is buffered: "would block" lets wslay stop
            // without an error and go on at the next readyRead. A negative count is a real
            // failure.
            if (count <= 0)
                wslay_event_set_error(context, count < 0 ? WSLAY_ERR_CALLBACK_FAILURE : WSLAY_ERR_WOULDBLOCK);
            return count > 0 ? ssize_t(count) : -1;
        };
        callbacks.send_callback = [](wslay_event_context_ptr context, const std::uint8_t* data,
                                     std::size_t size, int, void* self) -> ssize_t {
            const qint64 count = socketOf(self).write(reinterpret_cast<const char*>(data), qint64(size));
            if (count < 0)
                wslay_event_set_error(context, WSLAY_ERR_CALLBACK_FAILURE);
            return ssize_t(count);
        };
        // The protocol demands that a client masks its frames with unpredictable bytes.
        callbacks.genmask_callback = [](wslay_event_context_ptr, std::uint8_t* buffer, std::size_t size,
                                        void*) {
            std::ranges::copy(randomBytes(qsizetype(size)), reinterpret_cast<char*>(buffer));
            return 0;
        };
        callbacks.on_msg_recv_callback = [](wslay_event_context_ptr,
                                            const wslay_event_on_msg_recv_arg* message, void* self) {
            // wslay reports pings and closes here too, but a receiver gets data messages alone.
            // The bytes are copied, because wslay's buffer does not outlive the callback.
            if (!wslay_is_ctrl_frame(message->opcode))
                static_cast<Framing*>(self)->owner.m_messages.push_back(
                    {QByteArray(reinterpret_cast<const char*>(message->msg), qsizetype(message->msg_length)),
                     message->opcode == WSLAY_TEXT_FRAME});
        };
        if (wslay_event_context_client_init(&context, &callbacks, this) != 0)
            throw std::bad_alloc();
        wslay_event_config_set_max_recv_msg_length(context, largestMessage);
    }
    ~Framing() { wslay_event_context_free(context); }

    static QTcpSocket& socketOf(void* self) { return *static_cast<Framing*>(self)->owner.m_socket; }

    WebSocket& owner;
    wslay_event_context_ptr context = nullptr;
};

WebSocket::WebSocket()
    : m_socket(new QTcpSocket) {
    // Without this a proxy set for the whole application would apply to this connection too.
    m_socket->setProxy(QNetworkProxy::NoProxy);
    QObject::connect(m_socket, &QTcpSocket::readyRead, &m_context, [this] { read(); });
    QObject::connect(m_socket, &QTcpSocket::disconnected, &m_context, [this] { end({}); });
    QObject::connect(m_socket, &QTcpSocket::errorOccurred, &m_context, [this](QTcpSocket::SocketError error) {
        // When the server hangs up, Qt reports this error and then `disconnected`; the latter ends
        // the connection without a failure, so the error must not come first with its text.
        if (error != QTcpSocket::RemoteHostClosedError)
            end(m_socket->errorString());
    });
}

WebSocket::~WebSocket() {
    // The handlers go first, so that closing the socket below does not call back into an object
    // that is being destroyed.
    m_socket->disconnect(&m_context);
    if (m_framing && !m_hasEnded) {
        wslay_event_queue_close(m_framing->context, WSLAY_CODE_NORMAL_CLOSURE, nullptr, 0);
        wslay_event_send(m_framing->context);
    }
    m_socket->flush(); // deleting the socket drops what it has not written
    m_socket->disconnectFromHost();
    // Deferred, since this destructor may run inside a signal of the same socket.
    m_socket->deleteLater();
}

Task<> WebSocket::open(QUrl url, Headers headers) {
    const QByteArray key = randomBytes(16).toBase64();
    // The server proves that it speaks the protocol by returning this value: the base64 of the
    // SHA-1 of our key, in its base64 form, joined with the protocol's fixed text.
    m_expectedAccept =
        QCryptographicHash::hash(key + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11", QCryptographicHash::Sha1)
            .toBase64();
    QByteArray request = "GET " + url.path(QUrl::FullyEncoded).toLatin1() +
                         " HTTP/1.1\r\n"
                         "Host: " +
                         url.authority(QUrl::FullyEncoded).toLatin1() +
                         "\r\n"
                         "Upgrade: websocket\r\n"
                         "Connection: Upgrade\r\n"
                         "Sec-WebSocket-Version: 13\r\n"
                         "Sec-WebSocket-Key: " +
                         key + "\r\n";
    for (const auto& [name, value] : headers)
        request += name + ": " + value + "\r\n";
    QObject::connect(m_socket, &QTcpSocket::connected, &m_context,
                     [this, request = request + "\r\n"] { m_socket->write(request); });
    // Must exist before the connection is attempted, because `end` and `readResponse` report the
    // outcome through it.
    m_opening.emplace();
    m_socket->connectToHost(url.host(), quint16(url.port(80)));
    return m_opening->task();
}

Task<std::optional<WebSocket::Message>> WebSocket::receive() {
    // Replaces the earlier completer, so one call should be waiting at a time. The task is taken
    // before `deliver`, which may complete it at once from the queue.
    m_receiving.emplace();
    const auto next = m_receiving->task();
    deliver();
    return next;
}

void WebSocket::read() {
    // The response and the first frames may arrive together, and then no further readyRead need
    // come for them; so the same call goes on to the frames once the framing exists.
    if (!m_framing)
        readResponse();
    if (!m_framing || m_hasEnded)
        return;
    const int result = wslay_event_recv(m_framing->context);
    wslay_event_send(m_framing->context); // answers to pings and to the close
    deliver();
    // Looked at before the result, so that a proper close with its code counts as an end and not
    // as a broken protocol.
    if (wslay_event_get_close_received(m_framing->context)) {
        m_closeCode = wslay_event_get_status_code_received(m_framing->context);
        end({});
    } else if (result != 0 || !wslay_event_get_read_enabled(m_framing->context)) {
        end(QStringLiteral("the server broke the WebSocket protocol"));
    }
}

void WebSocket::readResponse() {
    // No byte of the frames behind the response is taken.
    while (!m_response.endsWith("\r\n\r\n") && m_socket->canReadLine())
        m_response += m_socket->readLine();
    if (!m_response.endsWith("\r\n\r\n")) {
        // Counts the lines already taken and also the unfinished line that still waits in the
        // socket.
        if (m_response.size() + m_socket->bytesAvailable() > largestResponse)
            end(QStringLiteral("the response is too long"));
        return;
    }
    // "HTTP/1.1 101 Switching Protocols" gives "101" as its second word; a line without a second
    // word gives an empty one and is refused too.
    const QByteArray status = m_response.first(m_response.indexOf("\r\n"));
    if (status.split(' ').value(1) != "101")
        return end(QStringLiteral("the server answered ") + QString::fromLatin1(status));
    if (headerOf(m_response, "Sec-WebSocket-Accept") != m_expectedAccept)
        return end(QStringLiteral("the server does not speak WebSocket"));
    m_framing = std::make_unique<Framing>(*this);
    m_opening->complete();
}

// The first call decides how the connection ended. `disconnectFromHost` leads to another call
// through `disconnected`, which the flag turns away.
void WebSocket::end(const QString& failure) {
    if (m_hasEnded)
        return;
    m_hasEnded = true;
    m_failure = failure;
    if (m_opening && !m_opening->isCompleted())
        m_opening->fail(std::make_exception_ptr(
            SystemError(failure.isEmpty() ? QStringLiteral("the server closed the connection") : failure)));
    deliver();
    m_socket->disconnectFromHost();
}

void WebSocket::deliver() {
    if (!m_receiving || m_receiving->isCompleted())
        return;
    // Queued messages go before the end, so what arrived ahead of a close is still received. Once
    // the queue is empty, further calls get the same failure, or none, again.
    if (!m_messages.empty()) {
        m_receiving->complete(std::move(m_messages.front()));
        m_messages.pop_front();
    } else if (m_hasEnded && !m_failure.isEmpty()) {
        m_receiving->fail(std::make_exception_ptr(SystemError(m_failure)));
    } else if (m_hasEnded) {
        m_receiving->complete(std::nullopt);
    }
}

} // namespace vossik
