#include "engine.h"
#include "outbound_form.h"

namespace standin {

namespace {
using namespace std::chrono_literals;

std::string tagOf(const Json& outbound) {
    const std::string tag = textOf(outbound, "t");
    return tag.empty() ? textOf(outbound, "c") : tag;
}

Json listOf(const Json& configuration, const char* key) {
    const Json list = configuration.is_object() ? configuration.value(key, Json()) : Json();
    if (!list.is_array()) {
        throw Failure(std::string("the section \"") + key + "\" is no list");
    }
    return list;
}
} // namespace

Engine::Engine(const Json& configuration, const Surroundings& surroundings)
    : m_surroundings(surroundings) {
    const Json outbounds = listOf(configuration, "O");
    for (const Json& entry : outbounds) {
        checkOutbound(entry);
        const std::string tag = tagOf(entry);
        if (tag.empty() || m_outbounds.contains(tag)) {
            throw Failure("two outbounds share the tag \"" + tag + "\", or it is empty");
        }
        Outbound& outbound = m_outbounds[tag];
        outbound.tag = tag;
        outbound.code = textOf(entry, "c");
        m_proxyTag = m_proxyTag.empty() ? tag : m_proxyTag;
    }
    if (m_proxyTag.empty()) {
        throw Failure("there is no outbound");
    }
    for (const Json& entry : outbounds) {
        const std::string through = textOf(entry.value("proxySettings", Json()), "tag");
        if (!through.empty() && !m_outbounds.contains(through)) {
            throw Failure("outbound \"" + tagOf(entry) + "\" goes through the unknown \"" + through + "\"");
        }
    }
    for (const Json& entry : listOf(configuration, "I")) {
        m_inbounds.push_back(Inbound::read(entry));
    }
    reloadRouting(configuration.value("R", Json()));
    swap(outbounds.front(), textOf(configuration.value("observability", Json()), "connection_session_id"));
    m_table.unmatched = m_proxyTag;
    m_surroundings.log.setLevel(textOf(configuration.value("L", Json()), "lv"));
}

void Engine::stop() {
    if (m_thread.joinable()) {
        asio::post(*m_loop, [this] {
            m_stopping = true;
            m_tick.cancel();
        });
        m_thread.join();
    }
}

void Engine::start() {
    for (Inbound& inbound : m_inbounds) {
        tcp::acceptor acceptor(*m_loop, inbound.endpoint.protocol());
        error_code failed;
#ifndef _WIN32 // where the option would let two programs share the port
        acceptor.set_option(asio::socket_base::reuse_address(true));
#endif
        acceptor.bind(inbound.endpoint, failed);
        if (!failed) {
            acceptor.listen(asio::socket_base::max_listen_connections, failed);
        }
        if (failed) {
            const std::string why =
                failed == asio::error::address_in_use ? "address already in use" : failed.message();
            throw Failure("inbound listener " + inbound.tag + " failed to start on port " +
                          std::to_string(inbound.endpoint.port()) + ": " + why);
        }
        inbound.endpoint = acceptor.local_endpoint();
        m_acceptors.push_back(std::move(acceptor));
    }
    for (size_t i = 0; i < m_acceptors.size(); ++i) {
        asio::co_spawn(*m_loop, accept(i), asio::detached);
    }
    asio::co_spawn(*m_loop, watch(), asio::detached);
    m_running = true;
    m_thread = std::thread([loop = m_loop] { loop->run(); });
}

Async<> Engine::accept(size_t index) {
    while (!m_stopping) {
        error_code failed;
        tcp::socket client = co_await m_acceptors[index].async_accept(into(failed));
        if (m_stopping) {
            break;
        }
        if (failed) {
            // Out of file handles, most likely: wait for some to come back.
            asio::steady_timer pause(*m_loop, 50ms);
            co_await pause.async_wait(into(failed));
            continue;
        }
        client.set_option(tcp::no_delay(true), failed);
        const auto connection = std::make_shared<Connection>(*this, m_inbounds[index], std::move(client));
        asio::co_spawn(*m_loop, Connection::serve(connection), asio::detached);
    }
}

Async<> Engine::watch() {
    const auto end =
        m_surroundings.life > 0ms ? Clock::now() + m_surroundings.life : Clock::time_point::max();
    while (!m_stopping) {
        m_tick.expires_at(std::min(end, Clock::now() + 1s));
        error_code cancelled;
        co_await m_tick.async_wait(into(cancelled));
        const auto now = Clock::now();
        m_stopping = m_stopping || now >= end;
        for (Connection* connection : m_connections) {
            connection->checkTime(now);
        }
    }
    m_running = false;
    for (tcp::acceptor& acceptor : m_acceptors) {
        error_code ignored;
        acceptor.close(ignored);
    }
    // A connection may be between two waits and start another one: close until none is left.
    while (!m_connections.empty()) {
        for (Connection* connection : m_connections) {
            connection->reset("stopped");
        }
        m_tick.expires_after(10ms);
        error_code cancelled;
        co_await m_tick.async_wait(into(cancelled));
    }
}

std::set<std::string> Engine::tags() const {
    std::set<std::string> tags;
    for (const auto& [tag, outbound] : m_outbounds) {
        tags.insert(tag);
    }
    return tags;
}

void Engine::reloadRouting(const Json& section) {
    auto router = std::make_shared<const Router>(section, tags(), *m_surroundings.geo);
    const std::scoped_lock lock(m_mutex);
    m_table.router = std::move(router);
}

void Engine::swap(const Json& outbound, const std::string& connectionSession, int64_t generation,
                  const std::string& operation) {
    checkOutbound(outbound);
    if (tagOf(outbound) != m_proxyTag) {
        throw Failure("expected an outbound with the tag \"" + m_proxyTag + "\"");
    }
    auto egress = std::make_shared<Egress>();
    egress->connectionSession = connectionSession;
    egress->generation = generation;
    egress->operation = operation;
    if (const auto server = serverOf(outbound)) {
        egress->node = standInNode(*server);
    }
    const std::scoped_lock lock(m_mutex);
    m_table.egress = std::move(egress);
}

bool Engine::activate(const std::optional<std::string>& tag) {
    if (tag && !m_outbounds.contains(*tag)) {
        return false;
    }
    const std::scoped_lock lock(m_mutex);
    m_table.unmatched = tag.value_or(m_proxyTag);
    return true;
}

int Engine::terminate(const std::optional<std::string>& tag) {
    int count = 0;
    for (const auto& [name, outbound] : m_outbounds) {
        count += !tag || name == *tag ? outbound.open.load() : 0;
    }
    asio::post(*m_loop, [this, tag] {
        for (Connection* connection : m_connections) {
            if (connection->outbound() && (!tag || connection->outbound()->tag == *tag)) {
                connection->reset("terminated");
            }
        }
    });
    return count;
}

int64_t Engine::uploaded() const {
    int64_t total = 0;
    for (const auto& [tag, outbound] : m_outbounds) {
        total += outbound.up;
    }
    return total;
}

int64_t Engine::downloaded() const {
    int64_t total = 0;
    for (const auto& [tag, outbound] : m_outbounds) {
        total += outbound.down;
    }
    return total;
}

Engine::Table Engine::table() const {
    const std::scoped_lock lock(m_mutex);
    return m_table;
}

std::shared_ptr<Egress> Engine::egress() const {
    return table().egress;
}

Json Engine::listeners() const {
    Json list = Json::array();
    for (size_t i = 0; m_running && i < m_acceptors.size(); ++i) {
        const Inbound& inbound = m_inbounds[i];
        list.push_back({{"tag", inbound.tag},
                        {"protocol", inbound.protocol},
                        {"addr", inbound.endpoint.address().to_string()},
                        {"port", inbound.endpoint.port()},
                        {"udp", false},
                        {"security", "none"}});
    }
    return list;
}

} // namespace standin
