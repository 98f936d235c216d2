// A WebSocket server that takes one connection and writes bytes as its test tells.
#pragma once

#include "tests/support/async.h"

#include <QCryptographicHash>
#include <QTcpServer>
#include <QTcpSocket>
#include <QUrl>

namespace vossik {

// Listens on a free local port and leaves each step to the test. request() waits for the client's
// handshake and response() derives the answer from its key, but the test itself writes that
// answer, and any frame(), to peer().
class WebSocketServer {
public:
    WebSocketServer() { m_server.listen(QHostAddress::LocalHost); }

    QUrl url() const { return QUrl(QStringLiteral("ws://127.0.0.1:%1/stream").arg(m_server.serverPort())); }
    QTcpSocket& peer() {
        // Taken once and then kept; the socket belongs to m_server.
        runUntil([this] { return m_peer || (m_peer = m_server.nextPendingConnection()); });
        return *m_peer;
    }
    QByteArray request() {
        // The header may come in pieces. Once it is complete, later calls return it without
        // waiting.
        while (!m_request.endsWith("\r\n\r\n"))
            runUntil([this, before = m_request.size()] {
                m_request += peer().readAll();
                return m_request.size() > before;
            });
        return m_request;
    }
    QByteArray response() {
        const QByteArray name = "Sec-WebSocket-Key: ";
        const qsizetype start = request().indexOf(name) + name.size();
        const QByteArray key = m_request.mid(start, m_request.indexOf('\r', start) - start);
        return "HTTP/1.1 101 Switching Protocols\r\nsec-websocket-accept: " +
               QCryptographicHash::hash(key + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11",
                                        QCryptographicHash::Sha1)
                   .toBase64() +
               "\r\n\r\n";
    }

    // One frame of fewer than 126 bytes: 0x81 is a text, 0x88 a close.
    static QByteArray frame(char kind, const QByteArray& content) {
        // The inner parentheses keep the two chars from being added as numbers: 0x81 with "hi"
        // gives 81 02 68 69.
        return kind + (char(content.size()) + content);
    }

private:
    QTcpServer m_server;
    QTcpSocket* m_peer = nullptr;
    QByteArray m_request;
};

} // namespace vossik
