/*
 * Runs the backend and its listeners on one event loop in a thread of its own. Network requests
 * reach the backend on that thread, and calls from other threads that touch its changing state are
 * posted there and waited for, which spares it any lock. The constructor builds everything before
 * the thread starts; the destructor ends the thread before anything is destroyed.
 */
#include "server.h"
#include <thread>

namespace standin {

struct Service::Parts {
    Certificates certificates;
    std::optional<Backend> backend; // outlives the connections, which end with the loop
    asio::io_context loop{1};
    std::thread thread;

    // Waits for the action and passes on its result or its exception. It must not be called on the
    // loop's thread, which would wait for itself.
    template <class Action>
    auto run(Action action) {
        return asio::post(loop, asio::use_future(std::move(action))).get();
    }
};

Service::Service(const ServiceOptions& options)
    : m_parts(std::make_unique<Parts>()) {
    const auto listen = [this](uint16_t port) {
        return listenAt(m_parts->loop, asio::ip::address_v4::loopback(), port);
    };
    if (!options.folder.empty()) {
        std::filesystem::create_directories(options.folder);
    }
    m_parts->certificates = makeCertificates(options.folder);
    tcp::acceptor clients = listen(options.port);
    // Port 0 lets the system choose, so the backend learns the real port from the open listener.
    // It has to exist before the coroutines take a reference to it.
    m_parts->backend.emplace(options, clients.local_endpoint().port());
    asio::co_spawn(m_parts->loop, serveClients(*m_parts->backend, std::move(clients), m_parts->certificates),
                   asio::detached);
    if (options.controlPort) {
        asio::co_spawn(m_parts->loop, serveControl(*m_parts->backend, listen(*options.controlPort)),
                       asio::detached);
    }
    // Comes last: the waiting listeners already give the loop work, without which run would return
    // at once.
    m_parts->thread = std::thread([this] { m_parts->loop.run(); });
}

Service::~Service() {
    m_parts->loop.stop();
    m_parts->thread.join();
}

std::string Service::origin() const {
    return m_parts->backend->origin;
}

bool Service::isLegacy() const {
    return m_parts->backend->isLegacy;
}

std::string Service::rootCertificate() const {
    return m_parts->certificates.root;
}

nlohmann::json Service::control(const nlohmann::json& command) {
    return m_parts->run([&] { return m_parts->backend->control(command); });
}

std::vector<std::string> Service::complaints() {
    // The lambda returns a copy, made on the loop's thread, so the caller can read it while
    // requests go on.
    return m_parts->run([&] { return m_parts->backend->complaints; });
}

} // namespace standin
