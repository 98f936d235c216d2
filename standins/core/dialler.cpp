#include "dialler.h"
#include <algorithm>

namespace standin {

namespace {
// The system's resolver blocks, for many seconds when a name server is silent. Its threads are never waited
// for: their results find the loop alive and are dropped there when nobody waits any more.
asio::thread_pool& resolvers() {
    static auto* pool = new asio::thread_pool(8);
    return *pool;
}
[[noreturn]] void refuse(const char* why) {
    throw boost::system::system_error(asio::error::connection_refused, why);
}

std::string counted(const std::string& text) {
    return char(text.size()) + text.substr(0, 255);
}
} // namespace

std::optional<Upstream> Upstream::read(const Json& setting) {
    const int64_t port = numberOf(setting, "port");
    if (textOf(setting, "host").empty() || port < 1 || port > 65535) {
        return std::nullopt;
    }
    return Upstream{textOf(setting, "host"), static_cast<uint16_t>(port), textOf(setting, "user"),
                    textOf(setting, "password")};
}

// The server's address stands in another place for each family of protocols.
std::optional<Target> serverOf(const Json& node) {
    const Json settings = node.is_object() ? node.value("s", Json::object()) : Json::object();
    Json server = settings;
    for (const char* key : {"vn", "sv", "pr"}) {
        if (settings.contains(key) && settings[key].is_array() && !settings[key].empty()) {
            server = settings[key][0];
        }
    }
    server = settings.value("endpoint", server);
    Target target;
    for (const char* key : {"a", "address", "domain", "ip"}) {
        target.host = textOf(server, key).empty() ? target.host : textOf(server, key);
    }
    int64_t port = numberOf(server, "p", numberOf(server, "port"));
    if (const std::string endpoint = textOf(server, "ep"); !endpoint.empty()) {
        const size_t colon = endpoint.rfind(':');
        target.host = endpoint.substr(0, colon);
        port = colon == std::string::npos ? 0 : std::atoi(endpoint.c_str() + colon + 1);
    }
    if (!isHostName(target.host) || port < 1 || port > 65535) {
        return std::nullopt;
    }
    target.port = static_cast<uint16_t>(port);
    return target;
}

std::optional<Upstream> standInNode(const Target& server) {
    const auto address = parseAddress(server.host);
    return address && address->is_v4() && address->is_loopback() &&
                   *address != asio::ip::address_v4::loopback()
               ? std::optional(Upstream{server.host, server.port, {}, {}})
               : std::nullopt;
}

std::optional<Address> parseAddress(const std::string& text) {
    error_code failed;
    const Address address = asio::ip::make_address(text, failed);
    return failed ? std::nullopt : std::optional(address);
}

bool isHostName(const std::string& text) {
    return !text.empty() && text.size() <= 253 &&
           std::ranges::all_of(text, [](unsigned char unit) { return unit > ' ' && unit != 127; });
}

Dialler::Dialler(const Loop& loop)
    : m_loop(loop)
    , m_socket(*loop) {}

Async<std::vector<Address>> Dialler::resolve(std::string name) {
    if (const auto address = parseAddress(name)) {
        co_return std::vector{*address};
    }
    struct Answer {
        std::vector<Address> addresses;
        error_code error = asio::error::operation_aborted;
    };
    const auto answer = std::make_shared<Answer>();
    m_resolved = std::make_shared<asio::steady_timer>(*m_loop, asio::steady_timer::time_point::max());
    asio::post(resolvers(), [loop = m_loop, name, answer, waiting = std::weak_ptr(m_resolved)] {
        Answer found;
        for (const auto& entry : tcp::resolver(resolvers()).resolve(name, "", found.error)) {
            found.addresses.push_back(entry.endpoint().address());
        }
        asio::post(*loop, [answer, found = std::move(found), waiting] {
            *answer = found;
            if (const auto timer = waiting.lock()) {
                timer->cancel();
            }
        });
    });
    error_code woken;
    co_await m_resolved->async_wait(into(woken));
    m_resolved.reset();
    if (answer->error) {
        throw boost::system::system_error(answer->error, "failed to resolve " + name);
    }
    // A machine without a route to IPv6 still gets such addresses, and may wait long for them.
    std::ranges::partition(answer->addresses, [](const Address& address) { return address.is_v4(); });
    co_return answer->addresses;
}

Async<> Dialler::connect(Target target, std::optional<Upstream> upstream) {
    if (upstream) {
        co_await connectDirectly({upstream->host, upstream->port});
        co_await askUpstream(target, *upstream);
    } else {
        co_await connectDirectly(target);
    }
}

Async<> Dialler::connectDirectly(Target target) {
    const std::vector<Address> addresses = co_await resolve(target.host);
    error_code failed = asio::error::host_not_found;
    for (const Address& address : addresses) {
        error_code ignored;
        m_socket.close(ignored);
        co_await m_socket.async_connect({address, target.port}, into(failed));
        if (!failed) {
            m_socket.set_option(tcp::no_delay(true), ignored);
            co_return;
        }
        if (failed == asio::error::operation_aborted) {
            break;
        }
    }
    throw boost::system::system_error(failed);
}

Async<> Dialler::greet(Upstream upstream) {
    const std::string hello = upstream.user.empty() ? std::string("\5\1\0", 3) : std::string("\5\1\2", 3);
    co_await asio::async_write(m_socket, asio::buffer(hello), awaited);
    std::array<unsigned char, 2> choice;
    co_await asio::async_read(m_socket, asio::buffer(choice), awaited);
    if (choice[1] == 2) {
        const std::string account = "\1" + counted(upstream.user) + counted(upstream.password);
        co_await asio::async_write(m_socket, asio::buffer(account), awaited);
        co_await asio::async_read(m_socket, asio::buffer(choice), awaited);
        if (choice[1] != 0) {
            refuse("the upstream proxy refused the account");
        }
    } else if (choice[1] != 0) {
        refuse("the upstream proxy wants another authentication");
    }
}

Async<> Dialler::askUpstream(Target target, Upstream upstream) {
    co_await greet(upstream);
    // The name goes out as it is, so that the upstream resolves it.
    std::string request("\5\1\0", 3);
    if (const auto address = parseAddress(target.host); address && address->is_v4()) {
        const auto bytes = address->to_v4().to_bytes();
        request += '\1' + std::string(bytes.begin(), bytes.end());
    } else if (address) {
        const auto bytes = address->to_v6().to_bytes();
        request += '\4' + std::string(bytes.begin(), bytes.end());
    } else {
        request += '\3' + counted(target.host);
    }
    request += {char(target.port >> 8), char(target.port & 255)};
    co_await asio::async_write(m_socket, asio::buffer(request), awaited);
    std::array<unsigned char, 5> reply;
    co_await asio::async_read(m_socket, asio::buffer(reply), awaited);
    if (reply[1] != 0) {
        refuse("the upstream proxy could not connect");
    }
    // One byte of the bound address is read already; the port follows it.
    const size_t rest = reply[3] == 1 ? 3 : reply[3] == 4 ? 15 : reply[4];
    std::vector<char> bound(rest + 2);
    co_await asio::async_read(m_socket, asio::buffer(bound), awaited);
}

void Dialler::cancel() {
    error_code ignored;
    m_socket.close(ignored);
    if (m_resolved) {
        m_resolved->cancel();
    }
}

} // namespace standin
