// The running proxy: listeners, routing table, outbounds and the thread that serves their connections.
#pragma once

#include "connection.h"
#include "flows.h"
#include "log.h"
#include <atomic>
#include <thread>
#include <unordered_set>

namespace standin {

// A way out by its tag, with what went through it.
struct Outbound {
    std::string tag;
    std::string code; // "b3" direct, "b4" block, else a proxy protocol
    std::atomic<int64_t> up = 0;
    std::atomic<int64_t> down = 0;
    std::atomic<int> open = 0;

    bool blocks() const { return code == "b4"; }
    bool isProxy() const { return code != "b3" && !blocks(); }
};

// What the proxy outbound stands for from one start or swap to the next.
struct Egress {
    std::string connectionSession;
    int64_t generation = 0;
    std::string operation;
    std::optional<Upstream> node; // of the stand-in service
    const std::string scope = std::to_string(Clock::now().time_since_epoch().count());
    std::atomic<int64_t> down = 0;
};

class Engine {
public:
    struct Surroundings {
        Log& log;
        FlowLog& flows;
        std::shared_ptr<const GeoData> geo;
        std::optional<Upstream> upstream;
        std::chrono::milliseconds life{0}; // for tests: it dies by itself after that time; 0: never
    };

    // Fails with a text for a configuration that can't run.
    Engine(const Json& configuration, const Surroundings& surroundings);
    ~Engine() { stop(); }

    // Opens the ports and serves them. Fails when one can't be opened.
    void start();
    // Ends every connection and waits for the thread.
    void stop();
    bool running() const { return m_running; }

    void reloadRouting(const Json& section);
    void swap(const Json& outbound, const std::string& connectionSession, int64_t generation = 0,
              const std::string& operation = {});
    bool activate(const std::optional<std::string>& tag);
    // Gives the number of connections ended; no tag means all.
    int terminate(const std::optional<std::string>& tag);

    int64_t uploaded() const;
    int64_t downloaded() const;
    const std::map<std::string, Outbound>& outbounds() const { return m_outbounds; }
    std::shared_ptr<Egress> egress() const;
    Json listeners() const;

    // What a connection needs, on the engine's thread.
    struct Table {
        std::shared_ptr<const Router> router;
        std::shared_ptr<Egress> egress;
        std::string unmatched; // the outbound of what no rule matches
    };
    Table table() const;
    Outbound& outbound(const std::string& tag) { return m_outbounds.at(tag); }
    const Surroundings& surroundings() const { return m_surroundings; }
    const Loop& loop() const { return m_loop; }
    void enlist(Connection* connection) { m_connections.insert(connection); }
    void dismiss(Connection* connection) { m_connections.erase(connection); }

private:
    std::set<std::string> tags() const;
    Async<> accept(size_t index);
    Async<> watch();

    const Surroundings m_surroundings;
    const Loop m_loop = std::make_shared<asio::io_context>(1);
    asio::steady_timer m_tick{*m_loop};
    std::vector<Inbound> m_inbounds;
    std::vector<tcp::acceptor> m_acceptors;
    std::map<std::string, Outbound> m_outbounds; // fixed once constructed
    std::string m_proxyTag;
    std::unordered_set<Connection*> m_connections; // on the engine's thread alone
    bool m_stopping = false;                       // likewise
    std::atomic<bool> m_running = false;
    std::thread m_thread;

    mutable std::mutex m_mutex;
    Table m_table;
};

} // namespace standin
