// The exported functions: each counts itself, follows the script of a test, and turns failures into the
// status and the last error of the calling thread.
#include "core.h"
#include "provider.h"
#include "vlkcore.h"
#include <csignal>
#include <cstring>
#include <fstream>
#include <sstream>

using namespace standin;

namespace {
thread_local std::string lastError;

struct Books {
    std::mutex mutex;
    std::map<std::string, int64_t, std::less<>> calls;
    std::set<const char*> openTexts;
    int64_t wronglyReleased = 0;
};

Books& books() {
    static auto* books = new Books;
    return *books;
}

char* give(const std::string& text) {
    char* copy = new char[text.size() + 1];
    std::memcpy(copy, text.c_str(), text.size() + 1);
    const std::scoped_lock lock(books().mutex);
    books().openTexts.insert(copy);
    return copy;
}

std::string argument(const char* text) {
    if (!text) {
        throw Failure("a text argument is null");
    }
    return text;
}

std::string argument(const uint8_t* bytes, size_t length) {
    return {reinterpret_cast<const char*>(bytes), length};
}

std::string contentOf(const char* path) {
    std::ifstream file(pathOf(argument(path)), std::ios::binary);
    if (!file) {
        throw Failure("the file can't be read");
    }
    std::ostringstream content;
    content << file.rdbuf();
    return content.str();
}

void endProcess() {
    std::_Exit(86);
}

// Runs the call, or answers what the test has scripted: its result is null unless there is one.
template <class Function>
Json follow(const char* name, Function function) {
    {
        const std::scoped_lock lock(books().mutex);
        ++books().calls[name];
    }
    Core& core = Core::instance();
    const Control::Step step = core.control.next(name);
    if (step.end == "before") {
        endProcess();
    }
    std::this_thread::sleep_for(step.delay);
    while (core.control.isHeld(name)) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    if (step.result.is_null()) {
        function(core);
    }
    if (!step.error.empty()) {
        lastError = step.error;
    }
    if (step.end == "after") {
        endProcess();
    }
    return step.result;
}

template <class Result = int32_t, class Function>
Result number(const char* name, Function function) {
    try {
        Result result = 0;
        const Json scripted = follow(name, [&](Core& core) {
            if constexpr (std::is_void_v<decltype(function(core))>) {
                function(core);
            } else {
                result = static_cast<Result>(function(core));
            }
        });
        return scripted.is_null() ? result : scripted.get<Result>();
    } catch (const Failure& failure) {
        lastError = failure.what();
        return static_cast<Result>(failure.status());
    } catch (const std::exception& failure) {
        lastError = failure.what();
        return static_cast<Result>(-1);
    }
}

std::string written(const std::string& text) {
    return text;
}
std::string written(const Json& value) {
    return encode(value);
}

// A function that gives an empty optional, or fails, has no result; only a status has a last error to it. A
// scripted text goes out as it is, "false" as null.
template <class Function>
char* text(const char* name, Function function) {
    try {
        std::optional<std::string> result;
        const Json scripted = follow(name, [&](Core& core) {
            if (const std::optional answer = function(core)) {
                result = written(*answer);
            }
        });
        if (scripted == false) {
            return nullptr;
        }
        if (!scripted.is_null()) {
            result = scripted.is_string() ? scripted.get<std::string>() : encode(scripted);
        }
        return result ? give(*result) : nullptr;
    } catch (const std::exception& failure) {
        Core::instance().log.write(Log::Level::Warning, std::string(name) + ": " + failure.what());
        return nullptr;
    }
}

std::filesystem::path crashFolder;
std::mutex crashFolderMutex;

// Ends the process as a crash of the core does: with a file that tells of it.
void crash(const char* name, const char* kind, int signal) {
    number(name, [&](Core&) {
        const std::scoped_lock lock(crashFolderMutex);
        const std::string file = std::string(kind) + "-" + std::to_string(unixMilliseconds()) + ".txt";
        std::ofstream(crashFolder / file) << "vlkcore " << version << "\n" << name << " was called\n";
    });
    std::signal(signal, SIG_DFL);
    std::raise(signal);
}

// Of the two forms of an argument a test may leave one.
void demandForm(Core& core, const char* function, const char* given) {
    const std::string only = textOf(core.control.setting("only_form"), function);
    if (!only.empty() && only != given) {
        throw Failure("expected the " + only + " form, and this is the " + given);
    }
}

Failure unavailable(const char* what) {
    return Failure(std::string(what) + " is not available in the stand-in");
}
} // namespace

extern "C" {

// --- Life ---

int32_t vlk_setup(const char* data_dir) {
    return number("vlk_setup", [&](Core& core) { core.setup(argument(data_dir)); });
}
int32_t vlk_begin(const char* config_json) {
    const auto passage = Core::instance().enter(Core::State::Starting);
    return number("vlk_begin", [&](Core& core) { core.begin(argument(config_json)); });
}
int32_t vlk_begin_file(const char* path) {
    const auto passage = Core::instance().enter(Core::State::Starting);
    return number("vlk_begin_file", [&](Core& core) { core.begin(contentOf(path)); });
}
int32_t vlk_end(void) {
    const auto passage = Core::instance().enter(Core::State::Stopping);
    return number("vlk_end", [](Core& core) { core.end(); });
}
int32_t vlk_state(void) {
    return number("vlk_state", [](Core& core) { return core.running(); });
}
int32_t vlk_lifecycle_state(void) {
    return number("vlk_lifecycle_state", [](Core& core) { return static_cast<int>(core.state()); });
}
char* vlk_ver(void) {
    return text("vlk_ver", [](Core&) { return std::optional<std::string>(version); });
}
char* vlk_last_error(void) {
    return text("vlk_last_error", [](Core&) {
        const std::string error = std::exchange(lastError, {});
        return error.empty() ? std::nullopt : std::optional(error);
    });
}
char* vlk_qlog(void) {
    return text("vlk_qlog", [](Core&) { return std::optional<std::string>(); });
}
void vlk_frs(char* text) {
    const std::scoped_lock lock(books().mutex);
    if (text && books().openTexts.erase(text) == 0) {
        ++books().wronglyReleased;
        return;
    }
    delete[] text;
}
int32_t vlk_set_file_log_enabled(int32_t on) {
    return number("vlk_set_file_log_enabled", [&](Core& core) { core.log.setEnabled(on != 0); });
}
int32_t vlk_set_crash_dir(const char* dir) {
    return number("vlk_set_crash_dir", [&](Core&) {
        const std::filesystem::path folder = pathOf(argument(dir));
        if (!std::filesystem::is_directory(folder)) {
            throw Failure("the crash folder does not exist");
        }
        const std::scoped_lock lock(crashFolderMutex);
        crashFolder = folder;
    });
}
void vlk_debug_panic(void) {
    crash("vlk_debug_panic", "rust-panic", SIGABRT);
}
void vlk_debug_segfault(void) {
    crash("vlk_debug_segfault", "signal-crash", SIGSEGV);
}
void vlk_debug_divzero(void) {
    crash("vlk_debug_divzero", "signal-crash", SIGFPE);
}

// --- Reports ---

char* vlk_capabilities(void) {
    return text("vlk_capabilities", [](Core& core) { return std::optional(core.capabilities()); });
}
char* vlk_runtime_status(void) {
    return text("vlk_runtime_status", [](Core& core) { return std::optional(core.runtimeStatus()); });
}
int64_t vlk_qu(void) {
    return number<int64_t>("vlk_qu", [](Core& core) {
        const auto engine = core.engine();
        return engine ? engine->uploaded() : 0;
    });
}
int64_t vlk_qd(void) {
    return number<int64_t>("vlk_qd", [](Core& core) {
        const auto engine = core.engine();
        return engine ? engine->downloaded() : 0;
    });
}
char* vlk_egress_traffic(const char* outbound_tag) {
    return text("vlk_egress_traffic",
                [&](Core& core) { return std::optional(core.egressTraffic(argument(outbound_tag))); });
}
char* vlk_query_recent_flows(uint32_t limit) {
    return text("vlk_query_recent_flows",
                [&](Core& core) { return std::optional(core.flows.recent(limit)); });
}
char* vlk_query_pending_flows(uint32_t limit) {
    return text("vlk_query_pending_flows",
                [&](Core& core) { return std::optional(core.flows.pending(limit)); });
}
int32_t vlk_acknowledge_uploaded_flows(const char* json) {
    return number("vlk_acknowledge_uploaded_flows",
                  [&](Core& core) { return core.flows.acknowledge(decode(argument(json))); });
}

// --- Probes ---

int64_t vlk_ping(const char* node_json, uint32_t timeout_ms) {
    return number<int64_t>("vlk_ping", [&](Core& core) {
        const Json result =
            core.prober.probe(argument(node_json), std::chrono::milliseconds(timeout_ms), core.upstream());
        if (!flagOf(result, "ok")) {
            throw Failure(textOf(result, "error"));
        }
        return numberOf(result, "returned_ms");
    });
}
char* vlk_ping_ex(const char* node_json, uint32_t timeout_ms) {
    return text("vlk_ping_ex", [&](Core& core) {
        return std::optional(
            core.prober.probe(argument(node_json), std::chrono::milliseconds(timeout_ms), core.upstream()));
    });
}
int64_t vlk_ping_ex_async(const char* node_json, uint32_t timeout_ms) {
    return number<int64_t>("vlk_ping_ex_async", [&](Core& core) {
        return core.prober.start(argument(node_json), std::chrono::milliseconds(timeout_ms), core.upstream());
    });
}
char* vlk_ping_ex_poll(int64_t handle) {
    return text("vlk_ping_ex_poll", [&](Core& core) { return core.prober.poll(handle); });
}
int32_t vlk_ping_ex_cancel(int64_t handle) {
    return number("vlk_ping_ex_cancel", [&](Core& core) { return core.prober.cancel(handle) ? 0 : -1; });
}
void vlk_ping_ex_forget(int64_t handle) {
    number("vlk_ping_ex_forget", [&](Core& core) { core.prober.forget(handle); });
}

// --- Routing and outbounds ---

int32_t vlk_reload_routing(const char* routing_json) {
    return number("vlk_reload_routing", [&](Core& core) {
        const Json candidate = decode(argument(routing_json));
        if (textOf(core.control.setting("only_form"), "vlk_reload_routing") == "section") {
            demandForm(core, "vlk_reload_routing", candidate.contains("rl") ? "section" : "whole");
            core.runningEngine()->reloadRouting(candidate);
        } else { // which passes over all else, and where it finds no rules, there are none
            core.runningEngine()->reloadRouting(candidate.value("R", Json::object()));
        }
    });
}
int32_t vlk_reload_routing_file(const char* path) {
    return number("vlk_reload_routing_file", [&](Core& core) {
        const Json candidate = decode(contentOf(path));
        core.runningEngine()->reloadRouting(candidate.is_object() ? candidate.value("R", Json()) : Json());
    });
}
int32_t vlk_set_active_outbound(const char* tag_or_null) {
    return number("vlk_set_active_outbound", [&](Core& core) {
        const auto engine = core.engine();
        const auto tag = tag_or_null ? std::optional<std::string>(tag_or_null) : std::nullopt;
        if (engine ? !engine->activate(tag) : tag.has_value()) {
            throw Failure("OutboundManager: outbound \"" + *tag + "\" not found");
        }
    });
}
int32_t vlk_swap_outbound(const char* outbound_json) {
    return number("vlk_swap_outbound", [&](Core& core) {
        const Json outbound = decode(argument(outbound_json));
        core.runningEngine()->swap(outbound, textOf(outbound, "connection_session_id"));
    });
}
int32_t vlk_terminate_outbound_sessions(const char* outbound_tag) {
    return number("vlk_terminate_outbound_sessions", [&](Core& core) {
        return core.running() ? core.runningEngine()->terminate(argument(outbound_tag)) : -1;
    });
}
int32_t vlk_terminate_all_sessions(void) {
    return number("vlk_terminate_all_sessions", [](Core& core) {
        return core.running() ? core.runningEngine()->terminate(std::nullopt) : -1;
    });
}
int32_t vlk_set_udp_fail_loud(int32_t on) {
    return number("vlk_set_udp_fail_loud", [&](Core& core) {
        // The running engine keeps its policy.
        return core.running() ? -1 : (core.udpFailLoud = on != 0, 0);
    });
}
int32_t vlk_get_udp_fail_loud(void) {
    return number("vlk_get_udp_fail_loud", [](Core& core) { return core.udpFailLoud.load(); });
}
int32_t vlk_kestril_subscribe(const char* json) {
    return number("vlk_kestril_subscribe", [&](Core& core) {
        decode(argument(json));
        core.kestrilSubscribed = true;
    });
}
char* vlk_kestril_status(void) {
    // There is one way out here, hence nothing to choose from and no arms.
    return text("vlk_kestril_status", [](Core& core) {
        return std::optional(Json{{"subscribed", core.kestrilSubscribed.load()}, {"arms", Json::array()}});
    });
}
int32_t vlk_kestril_switch(void) {
    return number("vlk_kestril_switch", [](Core&) { throw unavailable("node selection"); });
}

// --- Transactional egress ---

int32_t vlk_transactional_egress_build_capability_v1(void) {
    return number("vlk_transactional_egress_build_capability_v1",
                  [](Core& core) { return flagOf(core.control.setting("transactional_egress"), "enabled"); });
}
int32_t vlk_transactional_egress_connection_session_v1(void) {
    return number("vlk_transactional_egress_connection_session_v1", [](Core&) { return 1; });
}
char* vlk_transactional_egress_identity(const char* outbound_json) {
    return text("vlk_transactional_egress_identity", [&](Core& core) {
        core.egressSwitch.knowOnly(textOf(core.control.setting("only_form"), "outbound"));
        return std::optional(core.egressSwitch.identity(argument(outbound_json)));
    });
}
char* vlk_transactional_egress_configure(const char* json) {
    return text("vlk_transactional_egress_configure",
                [&](Core& core) { return std::optional(core.egressSwitch.configure(argument(json))); });
}
char* vlk_transactional_egress_arm(const char* json) {
    return text("vlk_transactional_egress_arm",
                [&](Core& core) { return std::optional(core.egressSwitch.arm(argument(json))); });
}
char* vlk_transactional_egress_switch(const char* json) {
    return text("vlk_transactional_egress_switch", [&](Core& core) {
        const auto apply = [&](const Json& outbound, const std::string& session, int64_t generation,
                               const std::string& operation) {
            core.runningEngine()->swap(outbound, session, generation, operation);
        };
        const std::string scripted = textOf(core.control.setting("transactional_egress"), "switch_status");
        return std::optional(core.egressSwitch.perform(argument(json), scripted, apply));
    });
}
char* vlk_transactional_egress_recovery(void) {
    return text("vlk_transactional_egress_recovery",
                [](Core& core) { return std::optional(core.egressSwitch.recovery()); });
}
char* vlk_transactional_egress_ack(const char* json) {
    return text("vlk_transactional_egress_ack",
                [&](Core& core) { return std::optional(core.egressSwitch.acknowledge(argument(json))); });
}

// --- Native TUN ---

int32_t vlk_tun_native_start(const char* bypass_json) {
    return number("vlk_tun_native_start", [&](Core& core) { core.tun.start(argument(bypass_json)); });
}
int32_t vlk_native_tun_start(const char* bypass_json) {
    return number("vlk_native_tun_start", [&](Core& core) { core.tun.start(argument(bypass_json)); });
}
void vlk_tun_native_stop(void) {
    number("vlk_tun_native_stop", [](Core& core) { core.tun.stop(); });
}
int32_t vlk_update_bypass_ips(const char* bypass_json) {
    return number("vlk_update_bypass_ips", [&](Core& core) {
        const std::string bypass = argument(bypass_json);
        demandForm(core, "vlk_update_bypass_ips", bypass.starts_with('[') ? "list" : "changes");
        core.tun.updateBypass(bypass);
    });
}
int32_t vlk_tun_native_recover_orphans(void) {
    return number("vlk_tun_native_recover_orphans", [](Core&) { return 0; }); // it never sets a route
}
char* vlk_tun_probe(void) {
    return text("vlk_tun_probe",
                [](Core&) { return std::optional(Json{{"can_start", true}, {"errors", Json::array()}}); });
}
int64_t vlk_tun_native_start_async(const char* bypass_json) {
    return number<int64_t>("vlk_tun_native_start_async",
                           [&](Core& core) { return core.tun.startTask(argument(bypass_json)); });
}
int32_t vlk_tun_native_start_status(int64_t task_id) {
    return number("vlk_tun_native_start_status", [&](Core& core) { return core.tun.taskStatus(task_id); });
}
void vlk_tun_native_start_forget(int64_t task_id) {
    number("vlk_tun_native_start_forget", [&](Core& core) { core.tun.forgetTask(task_id); });
}
uint64_t vlk_tun_health_wait(uint64_t last_generation, uint32_t wait_ms) {
    return number<uint64_t>("vlk_tun_health_wait", [&](Core& core) {
        return Tun::waitForFault(last_generation, std::chrono::milliseconds(wait_ms), [&] {
            const Json faults = core.control.setting("tun_faults");
            return faults.is_number_unsigned() ? faults.get<uint64_t>() : 0;
        });
    });
}
int32_t vlk_tun_start_with_fd(int32_t) {
    return number("vlk_tun_start_with_fd", [](Core&) { throw unavailable("a TUN by file handle"); });
}
int32_t vlk_tun_prepare_direct_egress(void) {
    return number("vlk_tun_prepare_direct_egress", [](Core&) { throw unavailable("direct egress"); });
}
void vlk_tun_clear_direct_egress(void) {
    number("vlk_tun_clear_direct_egress", [](Core&) {});
}
int32_t vlk_dns_server_start(uint16_t) {
    return number("vlk_dns_server_start", [](Core&) { throw unavailable("the local DNS server"); });
}
void vlk_dns_server_stop(void) {
    number("vlk_dns_server_stop", [](Core&) {});
}

// --- Local daemon ---

int32_t vlk_cored_start(uint16_t port_or_0) {
    return number("vlk_cored_start", [&](Core& core) { return core.daemon.start(port_or_0); });
}
int32_t vlk_cored_stop(void) {
    return number("vlk_cored_stop", [](Core& core) { core.daemon.stop(); });
}
int32_t vlk_cored_listening_port(void) {
    return number("vlk_cored_listening_port", [](Core& core) { return core.daemon.port(); });
}

// --- Policy bundles ---

int32_t vlk_bundle_load_many(const char* envelopes_json) {
    return number("vlk_bundle_load_many",
                  [&](Core& core) { return core.bundles.loadMany(argument(envelopes_json)); });
}
int32_t vlk_bundle_activate(const char* bundle_id) {
    return number("vlk_bundle_activate", [&](Core& core) { core.bundles.activate(argument(bundle_id)); });
}
char* vlk_bundle_status(void) {
    return text("vlk_bundle_status",
                [](Core& core) { return std::optional(core.bundles.status(core.running())); });
}
int32_t vlk_bundle_set_kill_switch(void) {
    return number("vlk_bundle_set_kill_switch", [](Core& core) { core.bundles.setKillSwitch(true); });
}
int32_t vlk_bundle_clear_kill_switch(void) {
    return number("vlk_bundle_clear_kill_switch", [](Core& core) { core.bundles.setKillSwitch(false); });
}
char* vlk_bundle_get_capability(void) {
    return text("vlk_bundle_get_capability", [](Core&) { return std::optional(Bundles::capability()); });
}
int32_t vlk_bundle_set_client_identity(const char* json) {
    return number("vlk_bundle_set_client_identity",
                  [&](Core& core) { core.bundles.setIdentity(argument(json)); });
}
int32_t vlk_bundle_set_session_key(const char* hex) {
    return number("vlk_bundle_set_session_key",
                  [&](Core& core) { core.bundles.setSessionKey(argument(hex)); });
}
int32_t vlk_bundle_clear_remote_kill_switch(const char* switch_id, uint64_t sequence) {
    return number("vlk_bundle_clear_remote_kill_switch",
                  [&](Core& core) { core.bundles.clearRemoteKillSwitch(argument(switch_id), sequence); });
}

// --- The service's API ---

char* vlk_provider_v3_select_v2(const char* contract_json, int32_t, uint64_t) {
    return text("vlk_provider_v3_select_v2",
                [&](Core&) { return std::optional(selectContract(argument(contract_json))); });
}
char* vlk_provider_v3_validate_response_v1(const char*, int32_t http_status, const char* body,
                                           int32_t fallback_allowed) {
    return text("vlk_provider_v3_validate_response_v1", [&](Core&) {
        return std::optional(validateResponse(http_status, argument(body), fallback_allowed != 0));
    });
}
char* vlk_provider_v3_select_mutation_v1(const char* action, const char* manifest_json) {
    return text("vlk_provider_v3_select_mutation_v1", [&](Core&) {
        return std::optional(selectMutation(argument(action), argument(manifest_json)));
    });
}
int32_t vlk_api_transport_verify(const uint8_t* utf8_json, size_t length) {
    return number("vlk_api_transport_verify",
                  [&](Core&) { return verifySignature(argument(utf8_json, length)); });
}
char* vlk_api_reality_request_v2(const uint8_t*, size_t) {
    return text("vlk_api_reality_request_v2", [](Core&) {
        return std::optional(Json{{"error", {{"code", "unsupported"}, {"may_have_sent", false}}}});
    });
}

// --- Tests ---

char* vlk_standin_report(void) {
    Json report;
    {
        const std::scoped_lock lock(books().mutex);
        report = {
            {"texts", {{"open", books().openTexts.size()}, {"released_wrongly", books().wronglyReleased}}},
            {"calls", books().calls}};
    }
    return give(encode(report));
}

} // extern "C"
