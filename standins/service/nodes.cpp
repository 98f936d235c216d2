#include "nodes.h"
#include "crypto.h"
#include "handshake.h"

namespace standin {

namespace {
Async<> pass(std::shared_ptr<tcp::socket> from, std::shared_ptr<tcp::socket> to) {
    std::vector<char> piece(64 * 1024);
    error_code error;
    while (!error) {
        const size_t size = co_await from->async_read_some(asio::buffer(piece), into(error));
        if (!error) {
            co_await asio::async_write(*to, asio::buffer(piece, size), into(error));
        }
    }
    if (error == asio::error::eof) {
        to->shutdown(tcp::socket::shutdown_send, error);
    } else {
        // Ends both sides with a reset, so that nobody takes half of a file for the whole.
        for (const auto& socket : {from, to}) {
            socket->set_option(asio::socket_base::linger(true, 0), error);
            socket->close(error);
        }
    }
}

// A site on this computer sees by its visitor's address which node he came through.
Async<> connectTo(tcp::socket& server, tcp::endpoint target, asio::ip::address node, error_code& failed) {
    server.close(failed);
    server.open(target.protocol(), failed);
    if (target.address().is_loopback() && target.address().is_v4()) {
        server.bind({node, 0}, failed);
    }
    co_await server.async_connect(target, into(failed));
}

Async<> serve(tcp::socket accepted, std::chrono::milliseconds delay) {
    const auto executor = co_await asio::this_coro::executor;
    const auto client = std::make_shared<tcp::socket>(std::move(accepted));
    client->set_option(tcp::no_delay(true));
    asio::steady_timer way(executor, delay);
    co_await way.async_wait(awaited);
    beast::flat_buffer buffer;
    Inbound socks;
    socks.protocol = "socks";
    const Request request = co_await readRequest(*client, buffer, socks);
    const auto server = std::make_shared<tcp::socket>(executor);
    tcp::resolver resolver(executor);
    error_code failed;
    const auto addresses = co_await resolver.async_resolve(request.target.host,
                                                           std::to_string(request.target.port), into(failed));
    for (const auto& entry : addresses) {
        co_await connectTo(*server, entry.endpoint(), client->local_endpoint().address(), failed);
        if (!failed) {
            break;
        }
    }
    const Outcome outcome = !failed                                     ? Outcome::Connected
                            : failed == asio::error::connection_refused ? Outcome::Refused
                                                                        : Outcome::Unreachable;
    const std::string answer = answerTo(request, outcome);
    co_await asio::async_write(*client, asio::buffer(answer), awaited);
    if (!failed) {
        co_await asio::async_write(*server, buffer.data(), awaited);
        asio::co_spawn(executor, pass(client, server), asio::detached);
        co_await pass(server, client);
    }
}

Async<> accept(tcp::acceptor acceptor, std::chrono::milliseconds delay) {
    for (;;) {
        error_code failed;
        tcp::socket client = co_await acceptor.async_accept(into(failed));
        if (!failed) {
            asio::co_spawn(acceptor.get_executor(), serve(std::move(client), delay), asio::detached);
        }
    }
}
} // namespace

Json demoNodes() {
    const std::string id = "5f0c7f1e-3a52-4c0b-9d2e-0a4b7c9d1e2f";
    const std::string key = toBase64(sha256("demo"));
    const auto node = [](const char* name, int host, int delay, const std::string& link) {
        return Json{{"name", name},
                    {"address", "127.0.0." + std::to_string(host)},
                    {"delay_ms", delay},
                    {"down", false},
                    {"link", link}};
    };
    // What a vmess link is made of has its name inside.
    return {
        node("🇭🇰 Hong Kong 01", 11, 25,
             "vless://" + id + "@{server}?security=tls&sni=hk.example.com&type=tcp"),
        node("🇯🇵 Tokyo 01", 12, 45, "trojan://demo@{server}?sni=jp.example.com"),
        node("🇯🇵 Tokyo 02", 13, 60, "ss://" + toBase64("aes-256-gcm:demo") + "@{server}"),
        node("🇸🇬 Singapore 01", 14, 75, "hysteria2://demo@{server}?sni=sg.example.com"),
        node("🇺🇸 Los Angeles 01", 15, 150, "tuic://" + id + ":demo@{server}?sni=us.example.com"),
        node("🇺🇸 New York 01", 16, 210, "anytls://demo@{server}?sni=ny.example.com"),
        node("🇩🇪 Frankfurt 01", 17, 180, "morvane://demo@{server}?sni=de.example.com"),
        node("🇩🇪 Frankfurt 02", 19, 190, "morvane://demo@{server}?sni=de.example.com"),
        node("🇬🇧 London 01", 18, 165,
             R"(vmess://{"v":"2","ps":"{name}","add":"{address}","port":"{port}","id":")" + id +
                 R"(","aid":"0","scy":"auto","net":"ws","path":"/","host":"uk.example.com","tls":"tls"})"),
    };
}

std::string shareLink(const Json& node, uint16_t port) {
    std::string link = textOf(node, "link");
    const std::string address = textOf(node, "address");
    const std::string name = textOf(node, "name");
    const auto put = [&link](const std::string& mark, const std::string& value) {
        if (const size_t place = link.find(mark); place != std::string::npos) {
            link.replace(place, mark.size(), value);
        }
    };
    put("{server}", address + ":" + std::to_string(port));
    put("{address}", address);
    put("{port}", std::to_string(port));
    put("{name}", name);
    if (const std::string scheme = "vmess://"; link.starts_with(scheme)) {
        return scheme + toBase64(link.substr(scheme.size()));
    }
    link += '#';
    for (const char unit : name) {
        link += "%" + toHex({unit});
    }
    return link;
}

tcp::acceptor listenAt(asio::io_context& loop, const asio::ip::address& address, uint16_t port) {
#ifdef _WIN32 // where the option would let two programs share the port
    constexpr bool reuse = false;
#else
    constexpr bool reuse = true;
#endif
    return {loop, {address, port}, reuse};
}

Nodes::Nodes(const Json& nodes, uint16_t port) {
    for (const Json& node : nodes) {
        if (!flagOf(node, "down")) {
            tcp::acceptor acceptor = listenAt(m_loop, asio::ip::make_address(textOf(node, "address")), port);
            const std::chrono::milliseconds delay(numberOf(node, "delay_ms"));
            asio::co_spawn(m_loop, accept(std::move(acceptor), delay), asio::detached);
        }
    }
    m_thread = std::thread([this] { m_loop.run(); });
}

Nodes::~Nodes() {
    m_loop.stop();
    m_thread.join();
}

} // namespace standin
