/*
 * Plays a WebSocket against a local server object whose bytes are written by hand, so that
 * reading, closing and failing are checked against what goes over the wire. Both ends run in the
 * test's own thread. That is why an opening is started and kept as a task, then the server writes
 * its answer, and only after that is the task awaited.
 */
#include "base/web_socket.h"

#include "base/error.h"
#include "tests/support/web_socket_server.h"

#include <QEventLoop>
#include <gtest/gtest.h>

using namespace vossik;

TEST(WebSocket, ReadsMessagesUntilTheServerClosesIt) {
    WebSocketServer server;
    WebSocket socket;
    const Task<> opening = socket.open(server.url(), {{"X-Token", "abc"}});
    EXPECT_TRUE(server.request().startsWith("GET /stream HTTP/1.1\r\n"));
    EXPECT_TRUE(server.request().contains("\r\nX-Token: abc\r\n"));
    // All at once: a text in two parts with a ping between them, a binary message, and the close.
    server.peer().write(server.response() +
                        QByteArray::fromHex("01036162 63 8900 8002 6465 8201ff 88020fa1"));
    await(opening);
    std::optional<WebSocket::Message> message = await(socket.receive());
    ASSERT_TRUE(message);
    // Joined from "abc" in the first frame and "de" in the continuation; the ping between them
    // must neither end the message nor show up as one.
    EXPECT_EQ(message->content, "abcde");
    EXPECT_TRUE(message->isText);
    message = await(socket.receive());
    ASSERT_TRUE(message);
    EXPECT_EQ(message->content, "\xff");
    EXPECT_FALSE(message->isText);
    // The close frame ends the stream with an empty optional, not with an exception.
    EXPECT_FALSE(await(socket.receive()));
    // The code is sent with the high byte first: 0x0fa1 is 15 * 256 + 161 = 4001.
    EXPECT_EQ(socket.closeCode(), 4001);
}

TEST(WebSocket, ClosesWithACodeWhenItIsDropped) {
    WebSocketServer server;
    auto socket = std::make_unique<WebSocket>();
    const Task<> opening = socket->open(server.url(), {});
    server.peer().write(server.response());
    await(opening);
    // In a running event loop, which deletes at once what was left for later.
    QEventLoop loop;
    QObject::connect(&server.peer(), &QTcpSocket::disconnected, &loop, &QEventLoop::quit);
    // Posted, so that the socket is destroyed once the loop runs and the loop is there to be quit
    // by the disconnect.
    post([&] { socket.reset(); });
    loop.exec();
    const QByteArray bytes = server.peer().readAll();
    ASSERT_EQ(bytes.size(), 8); // head, mask, code
    EXPECT_EQ(bytes.first(2), QByteArray::fromHex("8882"));
    // A client masks what it sends: the code's bytes 6 and 7 are XORed with the mask's bytes 2 and
    // 3. QByteArray holds chars, which may be negative, hence the & 0xFF before the sum 3 * 256 +
    // 232.
    EXPECT_EQ(((bytes[6] ^ bytes[2]) & 0xFF) * 256 + ((bytes[7] ^ bytes[3]) & 0xFF), 1000);
}

TEST(WebSocket, TellsRefusalsAndBrokenConnections) {
    const char* const refusals[] = {"HTTP/1.1 401 Unauthorized\r\n\r\n",
                                    "HTTP/1.1 101 Switching Protocols\r\nSec-WebSocket-Accept: x\r\n\r\n",
                                    ""};
    // In turn: a status other than 101, a 101 whose accept key does not fit the request, and a
    // connection that ends without an answer.
    for (const char* refusal : refusals) {
        WebSocketServer server;
        WebSocket socket;
        const Task<> opening = socket.open(server.url(), {});
        server.request();
        server.peer().write(refusal);
        server.peer().disconnectFromHost();
        EXPECT_THROW(await(opening), SystemError) << refusal;
    }
    WebSocketServer server;
    WebSocket socket;
    const Task<> opening = socket.open(server.url(), {});
    server.peer().write(server.response());
    await(opening);
    server.peer().write(QByteArray::fromHex("830100")); // no such kind of frame
    EXPECT_THROW(await(socket.receive()), SystemError);
}
