// The nodes of the demo subscription: SOCKS5 servers on addresses of this machine, each with a delay of its
// own.
#pragma once

#include "asio.h"
#include "support.h"
#include <thread>

namespace standin {

// Each is {"name", "address", "delay_ms", "down", "link"}; the link holds "{server}" where address and port
// belong.
Json demoNodes();
std::string shareLink(const Json& node, uint16_t port);

// Takes a port again at once after a restart.
tcp::acceptor listenAt(asio::io_context& loop, const asio::ip::address& address, uint16_t port);

class Nodes {
public:
    // Each listens at its address on this port, which the service has to itself on this machine.
    Nodes(const Json& nodes, uint16_t port);
    ~Nodes();

private:
    asio::io_context m_loop{1};
    std::thread m_thread;
};

} // namespace standin
