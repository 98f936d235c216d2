/*
 * Feeds raw answers to the response reader and compares the status and body, or the text of the
 * failure, with what is expected. A helper hands over the bytes in pieces and turns the result
 * into one string; the test runs the table of answers through it, cut into single bytes and as a
 * whole. Bytes left over after a complete answer count against keeping the connection.
 */
#include "api/http_response_reader.h"

#include <gtest/gtest.h>

using namespace vossik;

namespace {

// The body of the answer or the text of the failure, always the same however the bytes are cut.
std::string readInPieces(const QByteArray& answer, qsizetype pieceSize, bool isClosed, bool* isKeptAlive) {
    ReceivedBytes received;
    // Bodies may have 1000 bytes, so 1001 is the first size that fails in the cases below.
    HttpResponseReader reader(1000);
    try {
        for (qsizetype start = 0; start < answer.size(); start += pieceSize) {
            received.add(answer.mid(start, pieceSize));
            if (reader.read(received))
                break;
        }
        // Tells the reader that nothing more will come. This completes a body without a stated
        // length and turns a body that is too short into an error.
        if (isClosed)
            received.end();
        // Asked again because the end of the stream may have changed the result. An answer that
        // was complete in the loop has to stay complete.
        if (!reader.read(received))
            return "waits";
        *isKeptAlive = reader.isKeptAlive() && received.size() == 0;
        return std::to_string(reader.response().status) + " " + reader.response().body.toStdString();
    } catch (const FormatError& error) {
        return error.text().toStdString();
    }
}

} // namespace

TEST(HttpResponseReader, ReadsWhatServersSend) {
    const QByteArray ok = "HTTP/1.1 200 OK\r\n";
    const QByteArray chunked = ok + "Transfer-Encoding: Chunked\r\n\r\n";
    // Some results need a second look. A line that begins with a space continues the header before
    // it, so the folded "Content-Length: 1" does not count. Equal lengths given twice pass, while
    // 3 and 1 are refused. Chunk sizes are hexadecimal: "A" is ten bytes, and "3e8" is 1000, which
    // with the 3 already there exceeds the cap.
    const struct {
        QByteArray answer;
        std::string expected;
        bool isKeptAlive = false;
        bool isClosed = false;
    } cases[] = {
        {ok + "Content-Length: 3\r\n\r\nabc", "200 abc", true},
        {ok + "content-length : 3\r\nConnection: Keep-Alive, Close\r\n\r\nabc", "200 abc"},
        {"HTTP/1.0 200 OK\r\nContent-Length: 0\r\n\r\n", "200 "},
        {"HTTP/1.0 200 OK\r\nContent-Length: 0\r\nConnection: keep-alive\r\n\r\n", "200 ", true},
        {ok + "Content-Length: 3\r\n\r\nab", "waits"},
        {ok + "Content-Length: 3\r\n\r\nab", "HTTP response framing: socket closed after 2/3 bytes", false,
         true},
        {ok + "\r\nto the end", "200 to the end", false, true},
        {ok + "\r\n" + QByteArray(1001, 'x'), "Body exceeded 1000 bytes (close-delimited)"},
        {ok + "Content-Length: 1001\r\n\r\n", "Content-Length 1001 exceeds cap 1000"},
        {ok + "Content-Length: -1\r\n\r\n", "Invalid Content-Length: -1"},
        {ok + "Content-Length: 1e3\r\n\r\n", "Invalid Content-Length: 1e3"},
        {"HTTP/1.1 204 No Content\r\nContent-Length: 9\r\n\r\n", "204 ", true},
        {"HTTP/1.1 304 Not Modified\r\n\r\n", "304 ", true},
        {"HTTP/1.1 100 Continue\r\n\r\n", "waits"},
        {"HTTP/1.1 103 Early Hints\r\nContent-Length: 9\r\n\r\n" + ok + "Content-Length: 3\r\n\r\nabc",
         "200 abc", true},
        {ok + "Content-Length: 3\r\nX-Folded: a\r\n Content-Length: 1\r\n\r\nabc", "200 abc", true},
        {ok + "Content-Length: 3\r\nContent-Length: 3\r\n\r\nabc", "200 abc", true},
        {ok + "Content-Length: 3\r\nContent-Length: 1\r\n\r\nabc", "Invalid Content-Length: 3, 1"},
        {chunked + "3;x=y\r\nabc\r\nA\r\n0123456789\r\n0\r\nTrailer: x\r\n\r\n", "200 abc0123456789", true},
        {chunked + "3\r\nabc--", "Chunked encoding: missing CRLF after chunk data"},
        {chunked + " \r\n", "Chunked encoding: empty size line"},
        {chunked + "-1\r\n", "Chunked encoding: bad chunk size \"-1\""},
        {chunked + "fffffffffffffffff\r\n", "Chunked encoding: bad chunk size \"fffffffffffffffff\""},
        {chunked + "3\r\nabc\r\n3e8\r\n", "Chunked body would exceed cap 1000 (have 3, +1000 requested)"},
        {ok + "Transfer-Encoding: chunked\r\nContent-Length: 3\r\n\r\n",
         "HTTP response has both Transfer-Encoding: chunked AND Content-Length — RFC 7230 §3.3.3 rule 3 "
         "(possible smuggling); refusing to parse"},
        {"SSH-2.0-server\r\n\r\n", "Invalid HTTP status line: SSH-2.0-server"},
        {"", "HTTP response framing: socket closed before delimiter", false, true},
        {QByteArray(65'540, 'x'), "HTTP response framing: readUntil exceeded 65536 bytes before delimiter "
                                  "(have 65540); refusing to grow"},
    };
    for (const auto& c : cases)
        for (const qsizetype pieceSize : {qsizetype(1), c.answer.size() + 1}) {
            // The message names the number of bytes held, which would be lower than 65540 when
            // they come one at a time.
            if (c.answer.size() > 60'000 && pieceSize == 1)
                continue; // fails a few bytes earlier
            bool isKeptAlive = false;
            EXPECT_EQ(readInPieces(c.answer, pieceSize, c.isClosed, &isKeptAlive), c.expected);
            // The helper sets the flag only for a complete answer, so failures and "waits" are
            // expected to leave it false.
            EXPECT_EQ(isKeptAlive, c.isKeptAlive) << c.expected;
        }
}
