// Everything behind the exported functions: one object for the process, as the library's interface has it.
#pragma once

#include "bundles.h"
#include "control.h"
#include "daemon.h"
#include "egress_switch.h"
#include "engine.h"
#include "probe.h"
#include "tun.h"

namespace standin {

class Core {
public:
    // Never destroyed, so that a late call finds it; its threads end with the process.
    static Core& instance();

    enum class State { Idle, Starting, Running, Stopping };

    // Held by a start or a stop from beginning to end: the next one waits for it, and the state tells of it.
    struct Passage {
        std::unique_lock<std::mutex> turn;
        std::atomic<State>& state;
        ~Passage() { state = State::Idle; }
    };
    Passage enter(State state);

    void setup(const std::string& folder);
    void begin(const std::string& configuration);
    void end();
    State state() const;
    // The engine, also one that has died; none before the first start and after an end.
    std::shared_ptr<Engine> engine() const;
    bool running() const;
    // Fails when no engine runs.
    std::shared_ptr<Engine> runningEngine() const;

    Json capabilities();
    Json runtimeStatus();
    Json trafficSnapshot() const;
    Json egressTraffic(const std::string& tag) const;
    std::optional<Upstream> upstream() { return Upstream::read(control.setting("upstream")); }

    Control control;
    Log log;
    FlowLog flows;
    Tun tun;
    Bundles bundles;
    EgressSwitch egressSwitch;
    const Loop services = std::make_shared<asio::io_context>(1); // of what runs beside the engine
    Prober prober{services};
    Daemon daemon{services, [this] { return trafficSnapshot(); }};
    std::atomic<bool> udpFailLoud = false;
    std::atomic<bool> kestrilSubscribed = false;

private:
    Core();

    std::thread m_thread; // runs the services
    std::mutex m_turn;
    std::atomic<State> m_passing = State::Idle;
    mutable std::mutex m_mutex;
    std::shared_ptr<Engine> m_engine;
    std::shared_ptr<const GeoData> m_geo = std::make_shared<GeoData>();
    std::filesystem::path m_folder;
    Json m_startFailure = Json::object(); // what the runtime status says of a failed start
};

std::filesystem::path pathOf(const std::string& utf8);

} // namespace standin
