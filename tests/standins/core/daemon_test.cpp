/*
 * Runs the daemon inside the core library and talks to it over loopback, once with signed requests
 * for a snapshot and once over a WebSocket. cored_start gives the port, and a Client connects to
 * it as soon as it is constructed. The secret comes from the environment and has to be there when
 * the daemon starts.
 */
#include "library.h"
#include "server.h"
#include <boost/beast.hpp>
#include <gmock/gmock.h>
#include <openssl/hmac.h>

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace http = beast::http;
namespace websocket = beast::websocket;

namespace {
constexpr const char* secretName = "TOLVENAR_CORED_HMAC_SECRET";

std::string signature(const std::string& secret, const std::string& path, const std::string& seconds) {
    // Four lines joined by line feeds, the last without one. The server must build the same bytes,
    // or the digests differ.
    const std::string message = "v1\nGET\n" + path + "\n" + seconds;
    unsigned char digest[32];
    HMAC(EVP_sha256(), secret.data(), secret.size(), reinterpret_cast<const unsigned char*>(message.data()),
         message.size(), digest, nullptr);
    // 32 bytes become 64 lowercase hex digits.
    return QByteArray(reinterpret_cast<const char*>(digest), 32).toHex().toStdString();
}

class Client {
public:
    explicit Client(int port) {
        m_socket.connect({asio::ip::address_v4::loopback(), static_cast<uint16_t>(port)});
    }

    // An empty secret leaves out both headers. The difference in seconds shifts the timestamp that
    // is signed as well as sent, so the signature itself stays right.
    std::pair<int, PlainJson> get(const std::string& secret, int64_t clockDifference = 0) {
        http::request<http::empty_body> request(http::verb::get, "/api/v1/traffic", 11);
        const std::string seconds = std::to_string(std::time(nullptr) + clockDifference);
        if (!secret.empty()) {
            request.set("X-Cored-Timestamp", seconds);
            request.set("X-Cored-Auth", signature(secret, "/api/v1/traffic", seconds));
        }
        http::write(m_socket, request);
        beast::flat_buffer buffer;
        http::response<http::string_body> response;
        http::read(m_socket, buffer, response);
        // Without exceptions, so that a refusal whose body is no JSON still yields its status.
        return {response.result_int(), PlainJson::parse(response.body(), nullptr, false)};
    }
    asio::ip::tcp::socket& socket() { return m_socket; }

private:
    // Must stand before the socket, which is built on it and has to be destroyed first.
    asio::io_context m_loop;
    asio::ip::tcp::socket m_socket{m_loop};
};
} // namespace

TEST(Daemon, GivesSnapshotsToWhoeverKnowsTheSecret) {
    qputenv(secretName, "s3cret");
    const Core core;
    const int port = core.VLK(cored_start)(0);
    // Removed at once, so that the other test starts without it; the requests below still need it,
    // so the daemon has kept it.
    qunsetenv(secretName);
    ASSERT_GT(port, 0);
    EXPECT_EQ(core.VLK(cored_listening_port)(), port);
    EXPECT_EQ(core.json(core.VLK(capabilities)())["cored"]["running"], true);
    EXPECT_EQ(Client(port).get("wrong").first, 401);
    EXPECT_EQ(Client(port).get("").first, 401);
    // Signed with the right secret, but an hour old.
    EXPECT_EQ(Client(port).get("s3cret", -3600).first, 401);
    core.begin();
    const auto [status, snapshot] = Client(port).get("s3cret");
    EXPECT_EQ(status, 200);
    EXPECT_TRUE(snapshot["snapshot_at_unix"].is_number());
    EXPECT_EQ(snapshot["per_tag"]["p0"], PlainJson({{"upload_bytes", 0}, {"download_bytes", 0}}));
}

TEST(Daemon, StreamsUntilItShutsDown) {
    const Core core;
    const int port = core.VLK(cored_start)(0);
    Client client(port);
    // Only refers to the client's socket, so the client must outlive it.
    websocket::stream<asio::ip::tcp::socket&> stream(client.socket());
    stream.handshake("127.0.0.1", "/api/v1/traffic/ws");
    // A second message shows that the stream goes on by itself after the first.
    for (int i = 0; i < 2; ++i) {
        beast::flat_buffer buffer;
        stream.read(buffer);
        EXPECT_TRUE(PlainJson::parse(beast::buffers_to_string(buffer.data())).contains("total_upload_bytes"));
    }
    EXPECT_EQ(core.VLK(cored_stop)(), 0);
    EXPECT_EQ(core.VLK(cored_listening_port)(), -1);
    beast::flat_buffer buffer;
    boost::system::error_code ended;
    stream.read(buffer, ended);
    // The daemon says goodbye with a close frame; a connection merely cut would give another
    // error.
    EXPECT_EQ(ended, websocket::error::closed);
    EXPECT_EQ(stream.reason().code, websocket::close_code::normal);
    EXPECT_EQ(core.VLK(cored_start)(port), port); // the port is free at once
}
