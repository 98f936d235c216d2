/*
 * Runs a client against small HTTP servers in the same process and compares both sides: the
 * requests and connections a server saw, and the outcome the caller got. The helpers get and post
 * turn an outcome into one string, either status and body such as "200 ok" or the kind of error
 * and its text. Network events are awaited with runUntil or settle, while time limits follow a
 * clock that the tests move with clock.advance, so an event has to be awaited before the clock
 * passes it. Pooled connections outlast a request, so the size of server.peers tells reuse from a
 * new connection.
 */
#include "tests/api/direct_http.h"

#include <gmock/gmock.h>

using namespace vossik;
using namespace std::chrono_literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

// Joins the DirectHttp helpers to a GoogleTest fixture, so that test bodies can use client, pool,
// clock, addresses, log and root as their own members. GoogleTest builds a new object for each
// test.
struct DirectHttpClientTest : testing::Test, DirectHttp {};

const QByteArray ok = HttpServer::answer("ok");

} // namespace

TEST_F(DirectHttpClientTest, SendsOverOneConnection) {
    HttpServer server(ok, makeTestCertificate(&root));
    // The fragment "#part" stays with the client and the space goes out as %20, as the request
    // line below shows.
    EXPECT_EQ(get(server.url(QStringLiteral("/a b?q=1#part"))), "200 ok");
    // A line break inside a header value would let the rest of it pass for another header, so it
    // is taken out: "a\r\nb" arrives as "ab". A caller's header replaces the default of the same
    // name whatever its case, hence a single user-agent line in the POST.
    EXPECT_EQ(post(server.url(), {{QStringLiteral("X-Name"), QStringLiteral("a\r\nb")},
                                  {QStringLiteral("user-agent"), QStringLiteral("own")}}),
              "200 ok");
    // One peer for two requests means that the POST went over the TLS connection that the GET had
    // left in the pool.
    EXPECT_EQ(server.peers.size(), 1);
    const std::string host = "Host: 127.0.0.1:" + std::to_string(server.serverPort()) + "\r\n";
    EXPECT_EQ(server.requests.value(0).toStdString(), "GET /a%20b?q=1 HTTP/1.1\r\n" + host +
                                                          "Connection: keep-alive\r\n"
                                                          "User-Agent: vossik/2.0.0 (windows)\r\n"
                                                          "\r\n");
    // Content-Length counts the seven bytes of {"a":1}. As the whole request is compared, an extra
    // or doubled header would fail here too.
    EXPECT_EQ(server.requests.value(1).toStdString(), "POST / HTTP/1.1\r\n" + host +
                                                          "Connection: keep-alive\r\n"
                                                          "Content-Length: 7\r\n"
                                                          "user-agent: own\r\n"
                                                          "Content-Type: application/json\r\n"
                                                          "X-Name: ab\r\n"
                                                          "\r\n"
                                                          "{\"a\":1}");
}

TEST_F(DirectHttpClientTest, TellsWhyItDoesNotTrustAServer) {
    const TestCertificate otherRoot = makeTestCertificate(nullptr);
    // Each certificate has one fault: an issuer that the client does not know, no issuer but
    // itself, a validity that ended a day ago, one that begins tomorrow, or a name that is not the
    // host's. The reason has to name that fault, as it is what the caller gets to see.
    const struct {
        TestCertificate certificate;
        const char* reason;
    } cases[] = {
        {makeTestCertificate(&otherRoot), "unable to get local issuer certificate"},
        {makeTestCertificate(nullptr), "self signed certificate"},
        {makeTestCertificate(&root, {.firstDay = -9, .lastDay = -1}), "cert has expired"},
        {makeTestCertificate(&root, {.firstDay = 1}), "cert is not yet valid"},
        {makeTestCertificate(&root, {.names = "DNS:other.example"}), "cert is for another host name"}};
    for (const auto& c : cases) {
        HttpServer server(ok, c.certificate);
        EXPECT_EQ(get(server.url()), std::string("TlsError: CERTIFICATE_VERIFY_FAILED: ") + c.reason);
        // The check comes before the request is written, so a refused server learns neither path
        // nor headers.
        EXPECT_TRUE(server.requests.isEmpty());
    }
    // Speaks no TLS and answers nothing. With the scheme changed to https the client connects and
    // begins a handshake that can only end when the test aborts the socket.
    HttpServer plain([](QSslSocket&, const QByteArray&) {});
    QUrl url = plain.url();
    url.setScheme(QStringLiteral("https"));
    const Task<HttpResponse> sending = client.send(HttpRequest::get(url));
    runUntil([&] { return !plain.peers.isEmpty(); });
    plain.peers.first()->abort();
    EXPECT_EQ(result(sending), "TlsError: Connection terminated during handshake");
    // Also when the server goes before the handshake begins: nothing was sent then.
    HttpConnection connection;
    // Opens just the TCP connection, without the client and its pool, so that the test decides
    // when TLS starts.
    await(connection.open(QStringLiteral("127.0.0.1"), quint16(plain.url().port())));
    // The first peer is the one aborted above; this connection is the second.
    runUntil([&] { return plain.peers.size() == 2; });
    plain.peers.last()->abort();
    // The abort takes a while to arrive. Without this wait startTls could still find the
    // connection open and the test would check the earlier case again.
    runUntil([&] { return !connection.isReusable(); });
    // The check passed in accepts everything, so the error can come only from the closed
    // connection.
    EXPECT_THROW(await(connection.startTls({}, {}, [](const auto&) { return true; })), TlsError);
    EXPECT_THROW(connection.send("x"), Error);
}

TEST_F(DirectHttpClientTest, TriesEachAddressAndTheNetworkTwice) {
    HttpServer server(ok);
    const QUrl url = server.url();
    // The server answers at the second address only. The first refuses at once, and the log line
    // shows that this alone moved the client on.
    addresses = {QStringLiteral("127.0.0.2"), QStringLiteral("127.0.0.1")};
    EXPECT_EQ(get(url), "200 ok");
    EXPECT_EQ(log.last(), QStringLiteral("[ApiHttpClient] Connect retry via next IP after 127.0.0.2 failed: "
                                         "Connection refused"));

    // This only stops listening; connections already accepted live on. Hence the pool is emptied
    // further down, or the next request would go out over the kept connection and succeed.
    server.close();
#ifdef Q_OS_WIN
    // The error text carries the system's own number for a refused connection, which differs
    // between platforms.
    const std::string refused = "10061";
#else
    const std::string refused = "111";
#endif
    addresses = {};
    QUrl secret = url.resolved(QUrl(QStringLiteral("/s/secret")));
    secret.setUserInfo(QStringLiteral("user:secret"));
    secret.setQuery(QStringLiteral("token=secret"));
    pool.closeIdle(url);
    EXPECT_EQ(get(secret), "RhttpNetworkException: RhttpNetworkException(CONNECT " +
                               url.resolved(QUrl(QStringLiteral("/***"))).toString().toStdString() +
                               ", errno=" + refused + ", transient=false): Connection refused");

    // No route leads to this address.
    addresses = {QStringLiteral("255.255.255.255")};
    const Task<HttpResponse> sending = client.send(HttpRequest::get(url));
    // The retry is announced first and then waits on the fake clock. Advancing before the
    // announcement could move the time before the wait has begun, and the request would hang.
    runUntil([&] { return log.last().contains(u"retrying same IP"); });
    clock.advance(600ms);
    // A missing route counts as transient and a refused connection, as above, does not.
    EXPECT_THAT(result(sending), HasSubstr("transient=true"));
}

TEST_F(DirectHttpClientTest, LeavesTimeForTheNextAddressBehindASilentOne) {
    HttpServer server(ok, makeTestCertificate(&root));
    // Accepts TCP connections but says nothing, so the client gets stuck in the TLS handshake and
    // not in connecting. It needs the server's port, since the client tries both addresses with
    // the port of the one URL.
    QTcpServer silent;
    ASSERT_TRUE(silent.listen(QHostAddress(QStringLiteral("127.0.0.2")), server.serverPort()));
    addresses = {QStringLiteral("127.0.0.2"), QStringLiteral("127.0.0.1")};
    // The first address must not use up the whole limit. Of 8 s it gets half, 4 s; of 5 s it gets
    // 3 s, more than half, which leaves 2 s for the second address.
    for (const auto& [whole, share] : {std::pair(8s, 4s), std::pair(5s, 3s)}) {
        HttpRequest request = HttpRequest::get(server.url());
        request.timeLimit = whole;
        const Task<HttpResponse> sending = client.send(request);
        // Taking the connection out of the queue makes the next round wait for a new one instead
        // of finding this one again.
        runUntil([&] { return silent.nextPendingConnection() != nullptr; });
        // Lets the client go on to the handshake before the clock moves.
        settle();
        // One millisecond short of the share the second address is still untouched; the next
        // millisecond brings the change.
        clock.advance(share - 1ms);
        EXPECT_TRUE(server.peers.isEmpty());
        clock.advance(1ms);
        EXPECT_EQ(result(sending), "200 ok");
        // A connection left in the pool would serve the next round without trying any address, and
        // a peer left in the list would fail its isEmpty check.
        pool.closeIdle();
        server.peers.clear();
    }
}

TEST_F(DirectHttpClientTest, FollowsRedirects) {
    HttpServer other(ok);
    int hop = 0;
    HttpServer server([&](QSslSocket& peer, const QByteArray& request) {
        // "GET /302/far/3 HTTP/1.1" gives "", "302", "far", "3": the part before the first slash
        // is empty, so the status is at 1 and the case at 2. The method value returns an empty
        // array for a missing part, so short paths such as "/" do no harm.
        const QList<QByteArray> path = request.split(' ').value(1).split('/'); // "/STATUS/WHERE"
        if (path.value(1) == "done")
            peer.write(ok);
        else if (path.value(2) == "cycle")
            peer.write(HttpServer::redirect(path.value(1), path.value(1) == "301"
                                                               ? QStringLiteral("/302/cycle")
                                                               : QStringLiteral("/301/cycle")));
        else if (path.value(2) == "same?a=1")
            peer.write(HttpServer::redirect("302 Found", QStringLiteral("/302/same?a=1&b=2")));
        else if (path.value(2) == "chinese")
            peer.write(HttpServer::redirect("302 Found", QStringLiteral("/done/节点")));
        else if (path.value(2) == "far")
            peer.write(HttpServer::redirect("302 Found", QStringLiteral("/302/far/%1").arg(++hop)));
        else
            peer.write(HttpServer::redirect(
                path.value(1), path.value(2) == "other" ? other.url().toString() : QStringLiteral("/done")));
    });
    const auto url = [&](const char* path) { return server.url(QString::fromLatin1(path)); };
    // Two headers that identify the caller and one that does not. Both of the former have the
    // value "secret", so a single search finds either of them.
    const HttpHeaders headers{{QStringLiteral("Authorization"), QStringLiteral("secret")},
                              {QStringLiteral("X-Key-ID"), QStringLiteral("secret")},
                              {QStringLiteral("Accept"), QStringLiteral("all")}};
    // The blank line in front makes endsWith check that the JSON is the whole body, directly
    // behind the headers.
    const QByteArray body = "\r\n\r\n{\"a\":1}";

    // After 301, 302 and 303 a POST goes on as a GET: the body is gone and so are the headers that
    // describe it. X-Key-ID stays, as the target is the same server.
    for (const char* const path : {"/301/done", "/302/done", "/303/done"}) {
        EXPECT_EQ(post(url(path), headers), "200 ok");
        const std::string last = server.requests.last().toStdString();
        EXPECT_THAT(last, testing::AllOf(StartsWith("GET /done "), HasSubstr("X-Key-ID: secret"),
                                         EndsWith("\r\n\r\n"), testing::Not(HasSubstr("Content-"))));
    }
    // 307 and 308 keep method and body.
    EXPECT_EQ(post(url("/307/done"), headers), "200 ok");
    EXPECT_TRUE(server.requests.last().startsWith("POST /done ") && server.requests.last().endsWith(body));

    // The other server differs from the first by its port, which is enough to make it a stranger:
    // the body still goes there, but both secret headers are left out.
    EXPECT_EQ(post(url("/308/other"), headers), "200 ok");
    EXPECT_TRUE(other.requests.last().startsWith("POST / ") && other.requests.last().endsWith(body));
    EXPECT_TRUE(other.requests.last().contains("Accept: all"));
    EXPECT_FALSE(other.requests.last().contains("secret"));

    // /301/cycle leads to /302/cycle and that back to /301/cycle, which was visited before.
    EXPECT_EQ(get(url("/301/cycle")), "StateError: Redirect cycle detected");
    // The first redirect changes only the query, to "a=1&b=2". That is a different URL and so no
    // cycle; it matches no special case in the server, which sends it on to /done.
    EXPECT_EQ(get(url("/302/same?a=1")), "200 ok");
    EXPECT_EQ(get(url("/302/chinese")), "200 ok");
    // The characters of the Location header are sent as percent-encoded UTF-8, three bytes each.
    EXPECT_THAT(server.requests.last().toStdString(), StartsWith("GET /done/%E8%8A%82%E7%82%B9 "));
    EXPECT_EQ(get(url("/302/far")), "302 ");
    // Each answer raises hop by one: the first request and five followed redirects make six. The
    // sixth redirect is handed to the caller as it came.
    EXPECT_EQ(hop, 6);
    HttpRequest request = HttpRequest::get(url("/302/done"));
    request.followsRedirects = false;
    EXPECT_EQ(result(client.send(request)), "302 ");
}

TEST_F(DirectHttpClientTest, NeverGoesOnInClear) {
    HttpServer plain(ok);
    HttpServer server(HttpServer::redirect("307 Temporary Redirect", plain.url().toString()),
                      makeTestCertificate(&root));
    // The target of this redirect has no TLS. The 307 would repeat the POST with its body in
    // clear, so the caller gets the redirect itself and no connection to the target is even
    // opened.
    EXPECT_EQ(post(server.url()), "307 ");
    EXPECT_TRUE(plain.peers.isEmpty());
}

TEST_F(DirectHttpClientTest, SendsAgainOnlyWhatDoesNoHarm) {
    bool isSilent = false;
    // Aborts only after the request has arrived, so the client cannot tell whether it was carried
    // out. The cast to void gives both branches one type.
    HttpServer server(
        [&](QSslSocket& peer, const QByteArray&) { isSilent ? peer.abort() : void(peer.write(ok)); });
    // The first GET leaves a connection in the pool, so that the request under test goes over a
    // reused one. Once that request has arrived the server answers again; a repeated request would
    // therefore succeed.
    const auto closeNextUnanswered = [&](auto send) {
        EXPECT_EQ(get(server.url()), "200 ok");
        isSilent = true;
        const Task<HttpResponse> sending = send();
        runUntil([&, before = server.requests.size()] { return server.requests.size() > before; });
        isSilent = false;
        return result(sending);
    };
    EXPECT_EQ(closeNextUnanswered([&] { return client.send(HttpRequest::get(server.url())); }), "200 ok");
    // The GET that filled the pool, the one lost and its repetition.
    EXPECT_EQ(server.requests.size(), 3);
    // A POST may have taken effect before the connection broke, so it is not repeated and the
    // caller is told that the outcome is open.
    EXPECT_EQ(closeNextUnanswered([&] { return client.send(HttpRequest::postJson(server.url(), {})); }),
              "HttpOutcomeUnknown: HTTP request may have been sent; its outcome is unknown");
    // Two more than before: the GET that filled the pool and a single POST.
    EXPECT_EQ(server.requests.size(), 5);
}

TEST_F(DirectHttpClientTest, LosesNoSecondRequestToANetworkThatIsGone) {
    bool isSilent = false;
    HttpServer server([&](QSslSocket& peer, const QByteArray&) {
        if (!isSilent)
            peer.write(ok);
    });
    // Two requests under way at once need two connections, and both rest in the pool afterwards.
    const auto sendTwo = [&] {
        return std::pair(client.send(HttpRequest::postJson(server.url(), {})),
                         client.send(HttpRequest::postJson(server.url(), {})));
    };
    const auto idle = sendTwo();
    await(idle.first);
    await(idle.second);
    ASSERT_EQ(server.peers.size(), 2);
    isSilent = true;
    const Task<HttpResponse> lost = client.send(HttpRequest::postJson(server.url(), {}));
    runUntil([&] { return server.requests.size() == 3; });
    // Reaches the time limit of the lost request, which went over one of the two resting
    // connections.
    clock.advance(20s);
    EXPECT_THROW(await(lost), HttpOutcomeUnknown);
    isSilent = false;
    EXPECT_EQ(post(server.url()), "200 ok");
    // The other resting connection leads over the same network and may be just as dead. A third
    // peer shows that the next POST got a new connection instead.
    EXPECT_EQ(server.peers.size(), 3);
}

TEST_F(DirectHttpClientTest, TakesNoAnswerThatNobodyAskedFor) {
    HttpServer server([&](QSslSocket& peer, const QByteArray& request) {
        // A second answer behind the first, or a first one of two.
        if (request.contains("/twice"))
            peer.write(ok + HttpServer::answer("wrong"));
        else if (request.contains("/early"))
            peer.write("HTTP/1.1 103 Early Hints\r\n\r\n" + HttpServer::answer("late"));
        else
            peer.write(ok);
    });
    // The bytes behind the first answer belong to no request. The connection is given up with
    // them, or the next request would read "wrong" as its answer.
    EXPECT_EQ(get(server.url(QStringLiteral("/twice"))), "200 ok");
    EXPECT_EQ(get(server.url()), "200 ok");
    // An interim answer is skipped and the final one behind it is taken; this is no second answer,
    // so the connection stays in use.
    EXPECT_EQ(get(server.url(QStringLiteral("/early"))), "200 late");
    EXPECT_EQ(get(server.url()), "200 ok");

    // Arrives while the connection rests. The client has to hang up instead of keeping it as the
    // answer to its next request.
    server.peers.last()->write(HttpServer::answer("wrong", "408 Request Timeout"));
    runUntil([&] { return server.peers.last()->state() == QAbstractSocket::UnconnectedState; });
    EXPECT_EQ(get(server.url()), "200 ok");
    // The first connection ended with "/twice", the second with the unasked 408, and the third
    // served the last request.
    EXPECT_EQ(server.peers.size(), 3);
}

TEST_F(DirectHttpClientTest, LeavesAConnectionBeforeTheServerDoes) {
    HttpServer server(HttpServer::answer("ok", "200 OK", "Keep-Alive: timeout=5, max=100\r\n"));
    // The server announces that it closes after 5 s of rest. A pause of 4 s still reuses the
    // connection, and each use starts the count anew; after 5 s a new one is opened. Otherwise a
    // POST could meet the closing connection and end with an unknown outcome.
    for (const auto& [pause, connections] : {std::pair(0s, 1), std::pair(4s, 1), std::pair(5s, 2)}) {
        clock.advance(pause);
        EXPECT_EQ(post(server.url()), "200 ok");
        EXPECT_EQ(server.peers.size(), connections);
    }
}

TEST_F(DirectHttpClientTest, LeavesAConnectionThatOnlyTlsHasClosed) {
    HttpServer server(ok, makeTestCertificate(&root));
    QTcpServer relay; // keeps the end of the connection below TLS to itself
    ASSERT_TRUE(relay.listen(QHostAddress::LocalHost));
    // Hides the client of the fixture in this test: here it is the relay's end of the connection.
    QTcpSocket* client = nullptr;
    QObject::connect(&relay, &QTcpServer::newConnection, &relay, [&] {
        client = relay.nextPendingConnection();
        auto* const toServer = new QTcpSocket(client);
        toServer->connectToHost(QHostAddress::LocalHost, server.serverPort());
        // The pointer is copied into the lambda, since the second connection overwrites the
        // variable client.
        QObject::connect(client, &QTcpSocket::readyRead, toServer,
                         [from = client, toServer] { toServer->write(from->readAll()); });
        QObject::connect(toServer, &QTcpSocket::readyRead, client,
                         [to = client, toServer] { to->write(toServer->readAll()); });
    });
    QUrl url = server.url();
    url.setPort(relay.serverPort());
    EXPECT_EQ(get(url), "200 ok");
    // The server's TLS goodbye passes through the relay, but the relay does not close its own
    // socket towards the client. So when that socket becomes unconnected, it was the client that
    // hung up.
    server.peers.last()->disconnectFromHost();
    runUntil([&] { return client->state() == QAbstractSocket::UnconnectedState; });
    EXPECT_EQ(post(url), "200 ok");
}

TEST_F(DirectHttpClientTest, LendsFourConnectionsToOneServer) {
    HttpServer server([](QSslSocket&, const QByteArray&) {});
    QList<Task<HttpResponse>> sending;
    for (int i = 0; i < 6; ++i) {
        HttpRequest request = HttpRequest::get(server.url());
        // The fifth request, at index 4, has a shorter limit, so it runs out of time while it
        // still waits for a connection.
        request.timeLimit = i == 4 ? 5s : 20s;
        sending += client.send(request);
    }
    // Four requests are out on four connections; the other two wait in line.
    runUntil([&] { return server.requests.size() == 4; });
    clock.advance(5s);
    EXPECT_EQ(result(sending[4]), "TimeoutError: Connection checkout deadline expired");
    // Frees one connection. The fifth request has left the line by then, so the sixth gets it, and
    // the same peer answers "5".
    server.peers[2]->write(HttpServer::answer("2"));
    runUntil([&] { return server.requests.size() == 5; });
    server.peers[2]->write(HttpServer::answer("5"));
    EXPECT_EQ(result(sending[5]), "200 5");
    EXPECT_EQ(server.peers.size(), 4);
    for (const int i : {0, 1, 3})
        server.peers[i]->write(ok);
    settle();

    // Connections rest for half a minute.
    clock.advance(31s);
    server.requests.clear();
    const Task<HttpResponse> last = client.send(HttpRequest::get(server.url()));
    runUntil([&] { return server.requests.size() == 1; });
    // The four rested connections were too old after 31 s, so this request opened a fifth.
    EXPECT_EQ(server.peers.size(), 5);
    server.peers[4]->write(ok);
    EXPECT_EQ(result(last), "200 ok");
}

TEST_F(DirectHttpClientTest, KeepsOneTimeLimitForAllSteps) {
    HttpServer silent([](QSslSocket&, const QByteArray&) {}, makeTestCertificate(&root));
    HttpServer server(HttpServer::redirect("302 Found", silent.url().toString()), makeTestCertificate(&root));
    const Task<HttpResponse> sending = client.send(HttpRequest::get(server.url()));
    runUntil([&] { return !server.peers.isEmpty(); });
    // The limit of 20 s covers both servers: 12 s pass at the first and 7.999 s at the second, and
    // the next millisecond ends it. A limit that began anew with the redirect would leave the
    // request running.
    clock.advance(12s);
    runUntil([&] { return !silent.requests.isEmpty(); });
    clock.advance(7999ms);
    settle();
    EXPECT_FALSE(sending.isFinished());
    clock.advance(1ms);
    EXPECT_EQ(result(sending), "TimeoutError: HTTP request deadline expired");
}

TEST_F(DirectHttpClientTest, StandsAFloodOfBrokenAnswers) {
    const QByteArray head = "HTTP/1.1 200 OK\r\n";
    // The server sends start once and then repeated without end, until the client hangs up.
    // Endless trailers do not spoil an answer whose chunks are complete, and a huge Content-Length
    // is refused before the body is read.
    const struct {
        QByteArray start;
        QByteArray repeated;
        const char* expected;
    } cases[] = {
        {random.bytes(70'000), {}, "FormatError: HTTP response framing: readUntil exceeded 65536 bytes"},
        {head, "X-Name: value\r\n", "FormatError: HTTP response framing: readUntil exceeded 65536 bytes"},
        {head + "\r\n", QByteArray(10'000, 'x'), "HttpAnswerTooLarge: Body exceeded 10485760 bytes"},
        {head + "Transfer-Encoding: chunked\r\n\r\n", "3e8\r\n" + QByteArray(1000, 'x') + "\r\n",
         "HttpAnswerTooLarge: Chunked body would exceed cap 10485760"},
        {head + "Transfer-Encoding: chunked\r\n\r\n0\r\n", "X-Name: value\r\n", "200 "},
        {head + "Content-Length: 99999999999\r\n\r\n", "x", "HttpAnswerTooLarge: Content-Length"},
    };
    for (const auto& c : cases) {
        // Stands before the server, as the server's callbacks write to it by reference.
        qint64 written = 0;
        HttpServer server(
            [&](QSslSocket& peer, const QByteArray&) {
                // Makes blocks of about 100,000 bytes: the 15 bytes of the header line fit 6,666
                // times. The lower bound of 1 avoids a division by zero in the case that repeats
                // nothing.
                const QByteArray more =
                    c.repeated.repeated(100'000 / std::max<qsizetype>(1, c.repeated.size()));
                // Writes the next block only when the last has left the socket, so the flood goes
                // no faster than the client reads and does not pile up in the server.
                QObject::connect(&peer, &QSslSocket::encryptedBytesWritten, &peer, [&, more](qint64 count) {
                    written += count;
                    if (peer.encryptedBytesToWrite() == 0)
                        peer.write(more);
                });
                peer.write(c.start + more);
            },
            makeTestCertificate(&root));
        EXPECT_THAT(get(server.url()), StartsWith(c.expected));
        // The largest cap is 10 MiB; 64 MiB leaves room for buffers on the way but not for a
        // client that goes on reading.
        EXPECT_LT(written, 64 << 20) << c.expected;
    }

    // One byte a second
    HttpServer slow([](QSslSocket&, const QByteArray&) {});
    const Task<HttpResponse> sending = client.send(HttpRequest::get(slow.url()));
    runUntil([&] { return !slow.requests.isEmpty(); });
    // Bytes that trickle in do not extend the limit: the request still runs after 19 s, and the
    // twentieth step ends it.
    for (int seconds = 0; seconds < 20; ++seconds) {
        slow.peers[0]->write("x");
        slow.peers[0]->flush();
        settle();
        EXPECT_FALSE(sending.isFinished());
        clock.advance(1s);
    }
    EXPECT_EQ(result(sending), "TimeoutError: HTTP request deadline expired");
}

TEST_F(DirectHttpClientTest, HoldsAServerToItsCertificates) {
    const TestCertificate known = makeTestCertificate(nullptr), other = makeTestCertificate(&root);
    // The digest is taken over the whole certificate and not only its key, so a renewed
    // certificate needs a new fingerprint.
    const QString fingerprint =
        QStringLiteral("sha256/") +
        QString::fromLatin1(known.certificate.digest(QCryptographicHash::Sha256).toBase64());
    std::vector<Json> reports;
    // Keeps the sending of a report unfinished until the test completes it.
    Completer<> sent;
    CertificatePinning pins(
        {QStringLiteral("0.0.1"), QStringLiteral("api.example")}, {fingerprint},
        [&](Json details) {
            reports.push_back(std::move(details));
            return sent.task();
        },
        logLine);
    EXPECT_TRUE(pins.isPinned(QStringLiteral("eu.api.example")));
    EXPECT_FALSE(pins.isPinned(QStringLiteral("myapi.example")));
    ServerConnector strict([](QString) -> Task<QStringList> { co_return QStringList(); }, trust, pins, clock,
                           random, logLine);
    const auto connect = [&](const TestCertificate& certificate) {
        HttpServer server(ok, certificate);
        return await(strict.connect(server.url(), RequestDeadline(clock, 20s)));
    };
    EXPECT_TRUE(connect(known)); // although no root vouches for it
    // Signed by the trusted root and still refused: for a pinned host only the fingerprint counts.
    EXPECT_THROW(connect(other), TlsError);
    EXPECT_THROW(connect(makeTestCertificate(nullptr)), TlsError);
    EXPECT_EQ(reports.size(), 1u) << "the report may go to that very server";
    sent.complete();
    settle();
    // The second failure came while the first report was under way and caused none of its own, but
    // it was counted. This third one is reported with a count of 3.
    EXPECT_THROW(connect(other), TlsError);
    ASSERT_EQ(reports.size(), 2u);
    EXPECT_EQ(reports[1]["host"], "127.0.0.1");
    EXPECT_EQ(reports[1]["failure_count"], 3);
}
