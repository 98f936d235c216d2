#include "core.h"
#include <cstdlib>
#include <openssl/crypto.h>
#ifdef _WIN32
#include <windows.h>
#endif

namespace standin {

extern const char* const builtInControl;

namespace {
// What a test wants reported otherwise.
void patch(Json& value, const Json& changes) {
    if (changes.is_object()) {
        value.merge_patch(changes);
    }
}
} // namespace

std::filesystem::path pathOf(const std::string& utf8) {
    return std::filesystem::path(std::u8string(utf8.begin(), utf8.end()));
}

Core& Core::instance() {
    static Core* core = new Core;
    return *core;
}

Core::Core()
    : control(builtInControl) {
    m_thread = std::thread([loop = services] {
        const auto work = asio::make_work_guard(*loop);
        loop->run();
    });
#ifdef _WIN32
    // The library must stay for its threads, which the system ends before anything else at the end.
    HMODULE library = nullptr;
    GetModuleHandleExA(GET_MODULE_HANDLE_EX_FLAG_PIN | GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS,
                       reinterpret_cast<const char*>(&Core::instance), &library);
#else
    // What is set up first is cleaned up last: the threads must end before what they use.
    OPENSSL_init_crypto(OPENSSL_INIT_LOAD_CRYPTO_STRINGS, nullptr);
    std::atexit([] {
        if (const auto engine = instance().engine()) {
            engine->stop();
        }
        instance().services->stop();
        instance().m_thread.join();
    });
#endif
}

Core::Passage Core::enter(State state) {
    std::unique_lock turn(m_turn);
    m_passing = state;
    return {std::move(turn), m_passing};
}

void Core::setup(const std::string& name) {
    const std::filesystem::path folder = pathOf(name);
    const auto isSetUp = [&] {
        const std::scoped_lock lock(m_mutex);
        return folder == m_folder;
    };
    if (isSetUp()) {
        return; // at once, even while a start hangs
    }
    const std::scoped_lock turn(m_turn);
    if (running()) {
        throw Failure("engine already running");
    }
    if (!std::filesystem::is_directory(folder)) {
        throw Failure("the data folder does not exist");
    }
    log.setFolder(folder);
    control.setFolder(folder);
    egressSwitch.setFolder(folder);
    const auto geo = std::make_shared<GeoData>();
    geo->sites = GeoFile::read(folder / "rs.bin");
    geo->networks = GeoFile::read(folder / "rd.bin");
    const std::scoped_lock lock(m_mutex);
    m_geo = geo;
    m_folder = folder;
}

void Core::begin(const std::string& configuration) {
    if (m_folder.empty()) {
        throw Failure("runtime not initialized");
    }
    if (running()) {
        throw Failure("engine already running");
    }
    if (const auto dead = engine()) {
        dead->stop();
    }
    const Json life = control.setting("engine_dies_after_ms");
    const char* stage = "config";
    try {
        const auto engine = std::make_shared<Engine>(
            decode(configuration),
            Engine::Surroundings{
                log, flows, m_geo, upstream(),
                std::chrono::milliseconds(life.is_number_integer() ? life.get<int64_t>() : 0)});
        stage = "listen";
        engine->start();
        const std::scoped_lock lock(m_mutex);
        m_engine = engine;
        m_startFailure = Json::object();
    } catch (const std::exception& failure) {
        const bool parsed = std::string(stage) == "listen";
        const std::string text = (parsed ? "" : "failed to parse config: ") + std::string(failure.what());
        log.write(Log::Level::Notice, "the engine did not start: " + text);
        const std::scoped_lock lock(m_mutex);
        m_engine.reset();
        m_startFailure = {{"last_error_class", parsed ? "listener_failed" : "fatal_config"},
                          {"last_error_message", text},
                          {"last_startup_snapshot", {{"stage", stage}, {"detail", failure.what()}}}};
        throw Failure(text, parsed ? 2 : 1);
    }
    log.write(Log::Level::Notice, std::string("the stand-in's engine runs, ") +
                                      (upstream() ? "through its upstream proxy" : "and dials directly"));
}

void Core::end() {
    tun.stop();
    if (const auto engine = this->engine()) {
        engine->stop();
        log.write(Log::Level::Notice, "the stand-in's engine stopped");
        const std::scoped_lock lock(m_mutex);
        m_engine.reset();
    }
}

std::shared_ptr<Engine> Core::engine() const {
    const std::scoped_lock lock(m_mutex);
    return m_engine;
}

bool Core::running() const {
    const auto engine = this->engine();
    return engine && engine->running();
}

std::shared_ptr<Engine> Core::runningEngine() const {
    auto engine = this->engine();
    if (!engine || !engine->running()) {
        throw Failure("engine not running");
    }
    return engine;
}

Core::State Core::state() const {
    const State passing = m_passing;
    return passing != State::Idle ? passing : running() ? State::Running : State::Idle;
}

Json Core::capabilities() {
    std::shared_ptr<const GeoData> geo;
    {
        const std::scoped_lock lock(m_mutex);
        geo = m_geo;
    }
    const auto engine = this->engine();
    Json byTag = Json::array();
    int proxies = 0;
    if (engine && engine->running()) {
        for (const auto& [tag, outbound] : engine->outbounds()) {
            proxies += outbound.isProxy();
            byTag.push_back({{"tag", tag},
                             {"supports_udp", !outbound.blocks()},
                             {"kind", outbound.isProxy()  ? "proxy"
                                      : outbound.blocks() ? "block"
                                                          : "direct"}});
        }
    }
    const int others = static_cast<int>(byTag.size()) - proxies;
    const int port = daemon.port();
    Json result = {
        {"contract_version", 3},
        {"minimum_client_contract_version", 3},
        {"core_version", version},
        {"routing",
         {{"schema_version", 1},
          {"ip_if_non_match_supported", true},
          {"regex_supported", true},
          {"tun_rule_routing_supported", true},
          {"hot_reload_supported", true},
          {"hot_reload_file_supported", true}}},
        {"outbound_chain",
         {{"schema_version", "1.0"},
          {"supported", true},
          {"config_field", "proxySettings.tag"},
          {"max_hops", 2},
          {"tcp", true},
          {"udp", false},
          {"fail_closed", true}}},
        {"mixed_inbound_supported", true},
        {"inbound_family", {{"active_listeners", engine ? engine->listeners() : Json::array()}}},
        {"outbound_family", {{"tcp", proxies}, {"udp", proxies}, {"meta", others}, {"by_tag", byTag}}},
        {"geo", geo->capability()},
        {"rule_preserving_outbound_swap",
         {{"schema_version", 1},
          {"preserves_routing", true},
          {"preserves_existing_flows", true},
          {"connection_session_id", true}}},
        {"cored", {{"embedded_supported", true}, {"running", port > 0}, {"listening_port", port}}},
        {"bundle_runtime", Bundles::capability()}};
    if (flagOf(control.setting("transactional_egress"), "enabled")) {
        result["transactional_egress_switch"] = {{"schema_version", 1},
                                                 {"preserves_existing_flows", true},
                                                 {"preflight", true},
                                                 {"ordered_endpoint_generation", true},
                                                 {"durable_reconciliation", true}};
    }
    patch(result, control.setting("capabilities"));
    return result;
}

Json Core::runtimeStatus() {
    static constexpr const char* phases[] = {"idle", "starting", "running", "stopping"};
    const int state = static_cast<int>(this->state());
    Json result = {{"contract_version", 3},        {"minimum_client_contract_version", 3},
                   {"core_version", version},      {"shutdown_phase", phases[state]},
                   {"shutdown_phase_code", state}, {"tun_data_plane", tun.status()},
                   {"embedded_supported", true}};
    {
        const std::scoped_lock lock(m_mutex);
        result.update(m_startFailure);
    }
    patch(result, control.setting("runtime_status"));
    return result;
}

Json Core::trafficSnapshot() const {
    Json tags = Json::object();
    int64_t up = 0;
    int64_t down = 0;
    if (const auto engine = this->engine()) {
        for (const auto& [tag, outbound] : engine->outbounds()) {
            tags[tag] = {{"upload_bytes", outbound.up.load()}, {"download_bytes", outbound.down.load()}};
        }
        up = engine->uploaded();
        down = engine->downloaded();
    }
    return {{"snapshot_at_unix", static_cast<double>(unixMilliseconds()) / 1000},
            {"total_upload_bytes", up},
            {"total_download_bytes", down},
            {"per_tag", tags}};
}

Json Core::egressTraffic(const std::string& tag) const {
    const auto egress = runningEngine()->egress();
    if (tag != "p0") {
        throw Failure("outbound \"" + tag + "\" not found");
    }
    return {{"schema_version", 2},
            {"scope_id", egress->scope},
            {"outbound_tag", tag},
            {"connection_session_id", egress->connectionSession},
            {"download_bytes", egress->down.load()}};
}

} // namespace standin
