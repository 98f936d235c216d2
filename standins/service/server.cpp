/*
 * Speaks HTTP on accepted connections, through TLS with clients and in clear with controllers.
 * Each connection gets a coroutine of its own, which reads a request, awaits the answer, writes it
 * and begins again until the other side wants no further request. Both kinds share this loop and
 * differ in the stream below it and in who answers. The backend is held by reference throughout,
 * so it has to outlive the connections.
 */
#include "server.h"
#include <boost/asio/ssl.hpp>
#include <boost/beast.hpp>
#include <boost/beast/ssl.hpp>

namespace standin {

namespace beast = boost::beast;
namespace http = beast::http;
namespace ssl = asio::ssl;
using namespace std::chrono_literals;

namespace {
constexpr auto idleLimit = 300s;
constexpr uint64_t largestBody = 32 * 1024 * 1024;

// Header names become lower case, so the backend looks them up in that form; of two fields with
// one name the later stays.
WebRequest read(const http::request<http::string_body>& message) {
    const std::string target(message.target());
    // Without a question mark find gives npos, and min turns it into the size, so the whole target
    // is the path. "/a?b=1" has its mark at 2 and gives "/a" and "b=1".
    const size_t mark = std::min(target.find('?'), target.size());
    WebRequest request{std::string(message.method_string()),
                       target.substr(0, mark),
                       mark < target.size() ? target.substr(mark + 1) : std::string(),
                       {},
                       message.body()};
    for (const auto& field : message) {
        request.headers[lowerCase(std::string(field.name_string()))] = std::string(field.value());
    }
    return request;
}

http::response<http::string_body> write(const WebReply& reply, bool keepAlive) {
    http::response<http::string_body> message(http::status(reply.status), 11, reply.body);
    message.set(http::field::content_type, reply.type);
    for (const auto& [name, value] : reply.headers) {
        message.set(name, value);
    }
    // Has to come before prepare_payload, which sets the length from the finished body.
    message.keep_alive(keepAlive);
    message.prepare_payload();
    return message;
}

// For TLS the socket is the layer under the stream, for a controller it is the same object: the
// deadline and the hard close belong to the lowest layer.
template <class Stream, class Answer>
Async<> converse(Stream& stream, beast::tcp_stream& socket, Answer answer) {
    // Outlives the single request, since a read may already take in the beginning of the next one.
    beast::flat_buffer buffer;
    bool goesOn = true;
    while (goesOn) {
        // One deadline for the whole round: the request, the wait for its answer and the writing.
        // A long poll counts against it too.
        socket.expires_after(idleLimit);
        // A parser holds one message, so each round needs a new one.
        http::request_parser<http::string_body> parser;
        parser.body_limit(largestBody);
        co_await http::async_read(stream, buffer, parser, awaited);
        goesOn = parser.get().keep_alive();
        const WebReply reply = co_await answer(read(parser.get()));
        // A scripted cut: the connection ends without a byte of an answer.
        if (reply.cut) {
            error_code ignored;
            socket.socket().close(ignored);
            co_return;
        }
        const auto message = write(reply, goesOn);
        co_await http::async_write(stream, message, awaited);
    }
}

// Holds a share of the context, which thereby lives as long as its last connection. The 10 seconds
// are for the handshake; converse then sets its own limit.
Async<> serveClient(Backend& backend, std::shared_ptr<ssl::context> context, tcp::socket socket) {
    beast::ssl_stream<beast::tcp_stream> stream(beast::tcp_stream(std::move(socket)), *context);
    beast::tcp_stream& lowest = beast::get_lowest_layer(stream);
    lowest.socket().set_option(tcp::no_delay(true));
    lowest.expires_after(10s);
    co_await stream.async_handshake(ssl::stream_base::server, awaited);
    co_await converse(stream, lowest,
                      [&backend](WebRequest request) { return backend.answer(std::move(request)); });
    co_await stream.async_shutdown(awaited);
}

// A command that cannot be decoded or carried out becomes a 400 with its text, and the connection
// goes on.
Async<WebReply> obey(Backend& backend, WebRequest request) {
    WebReply reply;
    try {
        reply.body = encode(backend.control(decode(request.body)));
    } catch (const std::exception& failure) {
        reply = {encode({{"error", failure.what()}}), 400};
    }
    co_return reply;
}

Async<> serveController(Backend& backend, tcp::socket socket) {
    beast::tcp_stream stream(std::move(socket));
    co_await converse(stream, stream,
                      [&backend](WebRequest request) { return obey(backend, std::move(request)); });
}

template <class Serve>
Async<> accept(tcp::acceptor& acceptor, Serve serve) {
    while (acceptor.is_open()) {
        error_code failed;
        tcp::socket socket = co_await acceptor.async_accept(into(failed));
        if (!failed) {
            // Detached, so a slow client does not hold up the next one, and an exception ends its
            // own connection alone. The call copies what it needs out of the lambda before the
            // coroutine is spawned.
            asio::co_spawn(acceptor.get_executor(), serve(std::move(socket)), asio::detached);
        }
    }
}
} // namespace

Async<> serveClients(Backend& backend, tcp::acceptor acceptor, Certificates certificates) {
    const auto context = std::make_shared<ssl::context>(ssl::context::tls_server);
    context->use_certificate_chain(asio::buffer(certificates.certificate));
    context->use_private_key(asio::buffer(certificates.key), ssl::context::pem);
    co_await accept(acceptor,
                    [&](tcp::socket socket) { return serveClient(backend, context, std::move(socket)); });
}

Async<> serveControl(Backend& backend, tcp::acceptor acceptor) {
    co_await accept(acceptor,
                    [&](tcp::socket socket) { return serveController(backend, std::move(socket)); });
}

} // namespace standin
