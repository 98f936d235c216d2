#include "daemon.h"
#include <boost/beast.hpp>
#include <cstdlib>
#include <openssl/crypto.h>
#include <openssl/hmac.h>
#include <set>

namespace standin {

namespace beast = boost::beast;
namespace http = beast::http;
namespace websocket = beast::websocket;
using namespace std::chrono_literals;

struct Daemon::Service {
    tcp::acceptor acceptor;
    std::function<Json()> snapshot;
    std::string secret;
    bool stopped = false;
    std::set<asio::steady_timer*> streams;
};

namespace {
constexpr int64_t allowedClockDifference = 60; // seconds

bool isSigned(const std::string& secret, const http::request<http::empty_body>& request) {
    if (secret.empty()) {
        return true;
    }
    const std::string time(request["X-Cored-Timestamp"]);
    const std::string message = "v1\nGET\n" + std::string(request.target()) + "\n" + time;
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned int size = 0;
    HMAC(EVP_sha256(), secret.data(), static_cast<int>(secret.size()),
         reinterpret_cast<const unsigned char*>(message.data()), message.size(), digest, &size);
    const std::string expected = hexText(digest, size);
    const std::string given(request["X-Cored-Auth"]);
    return std::abs(std::atoll(time.c_str()) - unixMilliseconds() / 1000) <= allowedClockDifference &&
           given.size() == expected.size() && CRYPTO_memcmp(given.data(), expected.data(), given.size()) == 0;
}

// Reads on, so that pings and the peer's close are answered; ends the stream with the connection.
Async<> listen(std::shared_ptr<websocket::stream<beast::tcp_stream>> stream,
               std::shared_ptr<asio::steady_timer> tick) {
    error_code failed;
    while (!failed) {
        beast::flat_buffer buffer;
        co_await stream->async_read(buffer, into(failed));
    }
    tick->cancel();
}
} // namespace

int Daemon::start(uint16_t port) {
    return asio::post(*m_loop, asio::use_future([this, port] {
               if (m_service) {
                   return m_port.load();
               }
               const tcp::endpoint endpoint(asio::ip::address_v4::loopback(), port);
               const char* secret = std::getenv("TOLVENAR_CORED_HMAC_SECRET");
               const auto service = std::make_shared<Service>(tcp::acceptor(*m_loop, endpoint), m_snapshot,
                                                              secret ? secret : "");
               asio::co_spawn(*m_loop, accept(service), asio::detached);
               m_service = service;
               m_port = service->acceptor.local_endpoint().port();
               return m_port.load();
           }))
        .get();
}

void Daemon::stop() {
    asio::post(*m_loop, asio::use_future([this] {
        if (m_service) {
            m_service->stopped = true;
            m_service->acceptor.close();
            for (asio::steady_timer* tick : m_service->streams) {
                tick->cancel();
            }
            m_service.reset();
            m_port = -1;
        }
    })).get();
}

Async<> Daemon::accept(std::shared_ptr<Service> service) {
    while (!service->stopped) {
        error_code failed;
        tcp::socket socket = co_await service->acceptor.async_accept(into(failed));
        if (!failed) {
            asio::co_spawn(service->acceptor.get_executor(), serve(service, std::move(socket)),
                           asio::detached);
        } else if (!service->stopped) {
            asio::steady_timer pause(service->acceptor.get_executor(), 50ms);
            co_await pause.async_wait(into(failed));
        }
    }
}

// One request a connection: whoever wants more than one answer takes the stream.
Async<> Daemon::serve(std::shared_ptr<Service> service, tcp::socket socket) {
    beast::tcp_stream connection(std::move(socket));
    connection.expires_after(10s);
    beast::flat_buffer buffer;
    http::request<http::empty_body> request;
    co_await http::async_read(connection, buffer, request, awaited);

    const bool allowed = isSigned(service->secret, request);
    if (allowed && request.target() == "/api/v1/traffic/ws" && websocket::is_upgrade(request)) {
        connection.expires_never();
        const auto stream = std::make_shared<websocket::stream<beast::tcp_stream>>(std::move(connection));
        stream->set_option(websocket::stream_base::timeout::suggested(beast::role_type::server));
        co_await stream->async_accept(request, awaited);
        const auto tick = std::make_shared<asio::steady_timer>(stream->get_executor());
        service->streams.insert(tick.get());
        asio::co_spawn(stream->get_executor(), listen(stream, tick), asio::detached);
        error_code failed;
        while (!failed && !service->stopped && stream->is_open()) {
            const std::string text = encode(service->snapshot());
            co_await stream->async_write(asio::buffer(text), into(failed));
            tick->expires_after(1s);
            error_code woken;
            co_await tick->async_wait(into(woken));
        }
        service->streams.erase(tick.get());
        if (stream->is_open()) {
            co_await stream->async_close(websocket::close_code::normal, into(failed));
        }
        co_return;
    }

    http::response<http::string_body> response;
    response.version(11);
    response.set(http::field::content_type, "application/json");
    response.set(http::field::connection, "close");
    if (!allowed) {
        response.result(http::status::unauthorized);
        response.body() = R"({"error":"unauthorized"})";
    } else if (request.target() != "/api/v1/traffic") {
        response.result(http::status::not_found);
        response.body() = R"({"error":"not found"})";
    } else if (request.method() != http::verb::get) {
        response.result(http::status::method_not_allowed);
        response.body() = R"({"error":"method not allowed"})";
    } else {
        response.body() = encode(service->snapshot());
    }
    response.prepare_payload();
    co_await http::async_write(connection, response, awaited);
    error_code ignored;
    connection.socket().shutdown(tcp::socket::shutdown_send, ignored);
}

} // namespace standin
