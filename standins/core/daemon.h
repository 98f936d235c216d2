// The local daemon: traffic snapshots over HTTP and WebSocket on 127.0.0.1.
#pragma once

#include "dialler.h"
#include <functional>

namespace standin {

class Daemon {
public:
    Daemon(const Loop& loop, std::function<Json()> snapshot)
        : m_loop(loop)
        , m_snapshot(std::move(snapshot)) {}

    // Gives the port; a daemon that runs already keeps the one it has. 0 takes any free one.
    int start(uint16_t port);
    void stop();
    int port() const { return m_port; } // -1: not running

private:
    struct Service;
    static Async<> accept(std::shared_ptr<Service> service);
    static Async<> serve(std::shared_ptr<Service> service, tcp::socket socket);

    const Loop m_loop;
    const std::function<Json()> m_snapshot;
    std::atomic<int> m_port = -1;
    std::shared_ptr<Service> m_service; // on the loop's thread alone
};

} // namespace standin
