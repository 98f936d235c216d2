#include "connection.h"
#include "engine.h"

namespace standin {

namespace {
using namespace std::chrono_literals;

constexpr auto requestLimit = 10s;
constexpr auto dialLimit = 20s;
constexpr auto idleLimit = 300s;
constexpr auto halfClosedLimit = 60s;
constexpr size_t smallestPiece = 8 * 1024; // a connection holds two, each as large as its traffic asks for
constexpr size_t largestPiece = 128 * 1024;

Outcome outcomeOf(const error_code& error) {
    return error == asio::error::connection_refused ? Outcome::Refused : Outcome::Unreachable;
}
} // namespace

Connection::Connection(Engine& engine, const Inbound& inbound, tcp::socket client)
    : m_engine(engine)
    , m_inbound(inbound)
    , m_client(std::move(client))
    , m_dialler(engine.loop())
    , m_deadline(m_started + requestLimit)
    , m_patience(idleLimit) {
    m_engine.enlist(this);
    note("started");
}

Connection::~Connection() {
    m_engine.dismiss(this);
    const Engine::Surroundings& around = m_engine.surroundings();
    if (!m_outbound) {
        // Such as a port probe, which connects and asks for nothing.
        around.log.write(Log::Level::Debug, "no request on " + m_inbound.tag + ": " + m_error);
        return;
    }
    --m_outbound->open;
    note("closed");
    const std::string reason = m_closeReason.empty() ? "completed" : m_closeReason;
    Json record = {{"flow_id", randomHex(16)},
                   {"record_revision", 1},
                   {"close_unix_ms", unixMilliseconds()},
                   {"duration_ms", elapsed()},
                   {"bytes_up", m_up},
                   {"bytes_down", m_down},
                   {"close_reason", reason},
                   {"route_reason", m_routeReason},
                   {"outbound_tag", m_outbound->tag},
                   {"timeline", std::move(m_timeline)}};
    const auto add = [&](const char* key, const auto& value, bool known) {
        if (known) {
            record[key] = value;
        }
    };
    add("connect_ms", m_connectedAfter, m_connectedAfter >= 0);
    add("first_byte_down_ms", m_firstByteAfter, m_firstByteAfter >= 0);
    add("close_reason_raw", m_error, !m_error.empty());
    add("connection_session_id", m_egress->connectionSession, !m_egress->connectionSession.empty());
    if (m_outbound->isProxy() && m_egress->generation > 0) {
        record["egress_generation_id"] = m_egress->generation;
        record["switch_operation_id"] = m_egress->operation;
    }
    const bool failed = reason != "completed" && reason != "blocked";
    around.log.write(failed ? Log::Level::Warning : Log::Level::Info,
                     m_request.target.host + ":" + std::to_string(m_request.target.port) + " by " +
                         m_outbound->tag + " (" + m_routeReason + "): " + reason +
                         (m_error.empty() ? "" : ", " + m_error) + ", " + std::to_string(m_up) +
                         " bytes up, " + std::to_string(m_down) + " down");
    around.flows.add(record);
}

Async<> Connection::serve(std::shared_ptr<Connection> self) {
    try {
        co_await self->open();
    } catch (const std::exception& failure) {
        self->m_error = failure.what();
        self->close("failed");
        co_return;
    }
    if (self->m_closeReason.empty()) {
        asio::co_spawn(*self->m_engine.loop(), carry(self, Direction::Up), asio::detached);
        co_await carry(self, Direction::Down);
    }
}

Async<> Connection::open() {
    m_request = co_await readRequest(m_client, m_buffer, m_inbound);
    const Outcome outcome = co_await reach();
    const std::string answer = answerTo(m_request, outcome);
    co_await asio::async_write(m_client, asio::buffer(answer), awaited);
    if (outcome != Outcome::Connected) {
        close("failed");
        co_return;
    }
    m_deadline = Clock::now() + m_patience;
    co_await sendHead();
}

// Finds the outbound and opens the connection to the server.
Async<Outcome> Connection::reach() {
    m_deadline = Clock::now() + dialLimit;
    m_dialling = true;
    Outcome outcome = Outcome::Connected;
    try {
        co_await choose();
        if (m_outbound->blocks()) {
            m_closeReason = "blocked";
            outcome = Outcome::Blocked;
        } else {
            // What is to go directly does so whatever lies upstream.
            const auto& set = m_engine.surroundings().upstream;
            const auto& upstream = set ? set : m_egress->node;
            co_await m_dialler.connect(m_request.target, m_outbound->isProxy() ? upstream : std::nullopt);
            m_connectedAfter = elapsed();
            note("transport_opened");
        }
    } catch (const boost::system::system_error& failure) {
        m_error = failure.what();
        m_closeReason = m_closeReason.empty() ? "dial_failed" : m_closeReason;
        note("error_observed");
        outcome = outcomeOf(failure.code());
    }
    m_dialling = false;
    co_return outcome;
}

Async<> Connection::choose() {
    const Engine::Table table = m_engine.table();
    std::string domain = lowerCase(m_request.target.host);
    std::vector<Address> addresses;
    if (const auto address = parseAddress(domain)) {
        addresses.push_back(*address);
        domain.clear();
    } else if (domain.ends_with('.')) {
        domain.pop_back();
    }
    auto route = table.router->match(domain, addresses);
    if (!route && !domain.empty() && table.router->resolvesUnmatched()) {
        try {
            route = table.router->match(domain, co_await m_dialler.resolve(domain));
        } catch (const boost::system::system_error&) {
            // The way out may know a name that this machine does not.
        }
    }
    m_routeReason = route ? route->reason : "unmatched";
    m_outbound = &m_engine.outbound(route ? route->tag : table.unmatched);
    ++m_outbound->open;
    m_egress = table.egress;
    note("route_selected");
}

// What the client sent along with its request goes out first.
Async<> Connection::sendHead() {
    size_t first = m_buffer.size();
    if (m_request.bodyLength) {
        first = std::min<uint64_t>(first, *m_request.bodyLength);
        *m_request.bodyLength -= first;
    }
    const std::string bytes =
        m_request.head + std::string(static_cast<const char*>(m_buffer.data().data()), first);
    m_buffer = beast::flat_buffer();
    co_await asio::async_write(m_dialler.socket(), asio::buffer(bytes), awaited);
    count(Direction::Up, bytes.size());
}

Async<> Connection::carry(std::shared_ptr<Connection> self, Direction direction) {
    const bool up = direction == Direction::Up;
    tcp::socket& from = up ? self->m_client : self->m_dialler.socket();
    tcp::socket& to = up ? self->m_dialler.socket() : self->m_client;
    std::vector<char> piece(smallestPiece);
    error_code error;
    bool clientFailed = up; // else the server
    for (;;) {
        size_t size = co_await from.async_read_some(asio::buffer(piece), into(error));
        if (error) {
            break;
        }
        if (up && self->m_request.bodyLength) {
            // Nothing beyond the one request may reach this server.
            size = std::min<uint64_t>(size, *self->m_request.bodyLength);
            *self->m_request.bodyLength -= size;
        }
        co_await asio::async_write(to, asio::buffer(piece, size), into(error));
        if (error) {
            clientFailed = !up;
            break;
        }
        self->count(direction, size);
        if (size == piece.size() && size < largestPiece) {
            piece.resize(size * 2);
        }
    }
    if (error == asio::error::eof) {
        error_code ignored;
        to.shutdown(tcp::socket::shutdown_send, ignored);
        self->m_patience = halfClosedLimit;
        self->m_deadline = Clock::now() + self->m_patience;
    } else {
        if (self->m_error.empty() && self->m_closeReason.empty()) {
            self->m_error = error.message();
        }
        self->reset(clientFailed ? "client_reset" : "server_reset");
    }
}

void Connection::count(Direction direction, size_t bytes) {
    m_deadline = Clock::now() + m_patience;
    if (direction == Direction::Up) {
        m_up += bytes;
        m_outbound->up += bytes;
        return;
    }
    if (m_down == 0) {
        m_firstByteAfter = elapsed();
        note("first_byte_down");
    }
    m_down += bytes;
    m_outbound->down += bytes;
    if (m_outbound->isProxy()) {
        m_egress->down += bytes;
    }
}

void Connection::close(const std::string& reason) {
    if (m_closeReason.empty()) {
        m_closeReason = reason;
    }
    error_code ignored;
    m_client.close(ignored);
    m_dialler.cancel();
}

void Connection::reset(const std::string& reason) {
    error_code ignored;
    for (tcp::socket* socket : {&m_client, &m_dialler.socket()}) {
        socket->set_option(asio::socket_base::linger(true, 0), ignored);
    }
    close(reason);
}

void Connection::checkTime(Clock::time_point now) {
    if (now < m_deadline) {
        return;
    }
    if (m_dialling) {
        // The client still gets its answer.
        m_closeReason = "dial_timeout";
        m_dialler.cancel();
    } else {
        reset("idle");
    }
}

void Connection::note(const char* event) {
    m_timeline.push_back({{"sequence", m_timeline.size()}, {"elapsed_ms", elapsed()}, {"kind", event}});
}

int64_t Connection::elapsed() const {
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - m_started).count();
}

} // namespace standin
