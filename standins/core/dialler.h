// Opens one TCP connection to a host, directly or through an upstream SOCKS5 proxy.
#pragma once

#include "asio.h"
#include "support.h"
#include <memory>
#include <optional>
#include <vector>

namespace standin {

using Address = asio::ip::address;
using Loop = std::shared_ptr<asio::io_context>; // run by one thread

struct Target {
    std::string host; // a name or an address
    uint16_t port = 0;
};

struct Upstream {
    std::string host;
    uint16_t port = 0;
    std::string user;
    std::string password;

    // From {"host", "port", "user"?, "password"?}; none for anything else.
    static std::optional<Upstream> read(const Json& setting);
};

// The server of a node in the core's form; none when it names none.
std::optional<Target> serverOf(const Json& node);
// The nodes of the stand-in service are SOCKS5 proxies on 127.0.0.2 and above, whatever their protocol is
// called.
std::optional<Upstream> standInNode(const Target& server);

// The address when the text is one.
std::optional<Address> parseAddress(const std::string& text);
// False for names that no resolver should see, such as those with blanks or control characters.
bool isHostName(const std::string& text);

// Everything that waits ends with an error once cancel was called.
class Dialler {
public:
    explicit Dialler(const Loop& loop);

    Async<std::vector<Address>> resolve(std::string name);
    Async<> connect(Target target, std::optional<Upstream> upstream);
    // The first exchange with a SOCKS5 server to which the connection is open.
    Async<> greet(Upstream upstream);
    void cancel();

    tcp::socket& socket() { return m_socket; }

private:
    Async<> connectDirectly(Target target);
    Async<> askUpstream(Target target, Upstream upstream);

    Loop m_loop;
    tcp::socket m_socket;
    std::shared_ptr<asio::steady_timer> m_resolved;
};

} // namespace standin
