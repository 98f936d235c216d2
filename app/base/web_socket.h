// A WebSocket connection with headers of its own in the request, for servers on this machine.
#pragma once

#include "base/async/task.h"

#include <QList>
#include <QObject>
#include <QPair>
#include <QUrl>
#include <deque>
#include <memory>
#include <optional>

class QTcpSocket;

namespace vossik {

// Dropping it closes the connection with the code 1000; whoever waits for it then gets Ended.
class WebSocket {
public:
    struct Message {
        QByteArray content;
        bool isText;
    };
    using Headers = QList<QPair<QByteArray, QByteArray>>;

    WebSocket();
    ~WebSocket();

    // To be called once, with a "ws:" address. Fails with a SystemError when the server cannot be reached or
    // refuses.
    Task<> open(QUrl url, Headers headers);
    // The next message, or none when the server has closed the connection. Fails with a SystemError when it
    // broke.
    Task<std::optional<Message>> receive();
    // What the server gave when it closed; none when the connection ended without a word.
    std::optional<int> closeCode() const { return m_closeCode; }

private:
    struct Framing;

    void read();
    void readResponse();
    void end(const QString& failure);
    void deliver();

    QTcpSocket* const m_socket;
    QObject m_context; // what the socket tells ends with it
    std::unique_ptr<Framing> m_framing;
    QByteArray m_expectedAccept;
    QByteArray m_response;
    std::optional<Completer<>> m_opening;
    std::optional<Completer<std::optional<Message>>> m_receiving;
    std::deque<Message> m_messages;
    bool m_hasEnded = false;
    QString m_failure;
    std::optional<int> m_closeCode;
};

} // namespace vossik
