// Carries one local client's connection: request, route, dial, both directions, and the record at its end.
#pragma once

#include "handshake.h"
#include "routing.h"

namespace standin {

class Engine;
struct Egress;
struct Outbound;

class Connection {
public:
    Connection(Engine& engine, const Inbound& inbound, tcp::socket client);
    ~Connection(); // files the record
    Connection(const Connection&) = delete;

    static Async<> serve(std::shared_ptr<Connection> self);

    // What still waits ends with an error. The first reason given is the one recorded.
    void close(const std::string& reason);
    // The same, so that neither side takes what it has for the whole.
    void reset(const std::string& reason);
    // Ends what takes too long; called once a second.
    void checkTime(Clock::time_point now);
    const Outbound* outbound() const { return m_outbound; }

private:
    enum class Direction { Up, Down };

    Async<> open();
    Async<Outcome> reach();
    Async<> choose();
    Async<> sendHead();
    static Async<> carry(std::shared_ptr<Connection> self, Direction direction);
    void count(Direction direction, size_t bytes);
    void note(const char* event);
    int64_t elapsed() const;

    Engine& m_engine;
    const Inbound& m_inbound;
    tcp::socket m_client;
    Dialler m_dialler;
    beast::flat_buffer m_buffer;
    Request m_request;
    Outbound* m_outbound = nullptr;
    std::shared_ptr<Egress> m_egress;

    const Clock::time_point m_started = Clock::now();
    Clock::time_point m_deadline;
    std::chrono::seconds m_patience;
    bool m_dialling = false;
    int64_t m_up = 0;
    int64_t m_down = 0;
    int64_t m_connectedAfter = -1;
    int64_t m_firstByteAfter = -1;
    std::string m_routeReason;
    std::string m_closeReason;
    std::string m_error;
    Json m_timeline = Json::array();
};

} // namespace standin
