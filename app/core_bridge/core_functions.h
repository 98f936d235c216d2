// The functions of the core's library that the client calls, by the names under which the core exports them.
#pragma once

#include "base/log_line.h"
#include "core_bridge/core_library.h"

#include <cstdint>

namespace vossik {

// Texts are NUL-terminated UTF-8: arguments stay the caller's, results go through takeBytes() or takeText().
// An int32_t status of 0 is success. An optional function is null where the core lacks it or its group.
// For the event loop alone; a worker opens the library itself.
struct CoreFunctions {
    // Required
    std::int32_t (*vlk_setup)(const char* dataFolder) = nullptr;
    std::int32_t (*vlk_begin)(const char* configuration) = nullptr;
    std::int32_t (*vlk_end)() = nullptr;
    std::int32_t (*vlk_state)() = nullptr; // 1: the engine runs
    std::int64_t (*vlk_qu)() = nullptr;    // bytes uploaded
    std::int64_t (*vlk_qd)() = nullptr;    // bytes downloaded
    std::int64_t (*vlk_ping)(const char* node, std::uint32_t timeoutMs) = nullptr;
    char* (*vlk_ver)() = nullptr;
    char* (*vlk_last_error)() = nullptr;
    char* (*vlk_qlog)() = nullptr;
    void (*vlk_frs)(char* text) = nullptr;

    std::int32_t (*vlk_lifecycle_state)() = nullptr; // 0 idle, 1 starting, 2 running, 3 stopping
    char* (*vlk_ping_ex)(const char* node, std::uint32_t timeoutMs) = nullptr;

    char* (*vlk_capabilities)() = nullptr;
    char* (*vlk_runtime_status)() = nullptr;
    char* (*vlk_query_recent_flows)(std::uint32_t limit) = nullptr;
    char* (*vlk_query_pending_flows)(std::uint32_t limit) = nullptr;
    std::int32_t (*vlk_acknowledge_uploaded_flows)(const char* flows) = nullptr;
    char* (*vlk_egress_traffic)(const char* outboundTag) = nullptr;
    bool hasTunHealthWait = false; // vlk_tun_health_wait blocks, so only a worker calls it

    std::int32_t (*vlk_set_file_log_enabled)(std::int32_t on) = nullptr;

    char* (*vlk_provider_v3_select_v2)(const char* contract, std::int32_t one, std::uint64_t now) = nullptr;
    char* (*vlk_provider_v3_validate_response_v1)(const char* operation, std::int32_t httpStatus,
                                                  const char* body, std::int32_t fallbackAllowed) = nullptr;
    char* (*vlk_provider_v3_select_mutation_v1)(const char* action, const char* manifest) = nullptr;

    std::int32_t (*vlk_kestril_subscribe)(const char* configuration) = nullptr;
    char* (*vlk_kestril_status)() = nullptr;
    std::int32_t (*vlk_kestril_switch)() = nullptr;

    std::int32_t (*vlk_tun_native_start)(const char* bypassAddresses) = nullptr;
    void (*vlk_tun_native_stop)() = nullptr;
    std::int32_t (*vlk_update_bypass_ips)(const char* bypassAddresses) = nullptr;
    std::int32_t (*vlk_tun_native_recover_orphans)() = nullptr;
    char* (*vlk_tun_probe)() = nullptr;
    std::int64_t (*vlk_tun_native_start_async)(const char* bypassAddresses) = nullptr;
    std::int32_t (*vlk_tun_native_start_status)(std::int64_t taskId) = nullptr;
    void (*vlk_tun_native_start_forget)(std::int64_t taskId) = nullptr;

    std::int32_t (*vlk_set_crash_dir)(const char* folder) = nullptr;
    std::int32_t (*vlk_reload_routing)(const char* routing) = nullptr;
    std::int32_t (*vlk_reload_routing_file)(const char* path) = nullptr;

    void (*vlk_debug_panic)() = nullptr;
    void (*vlk_debug_segfault)() = nullptr;
    void (*vlk_debug_divzero)() = nullptr;

    std::int32_t (*vlk_set_active_outbound)(const char* tag) = nullptr;
    std::int32_t (*vlk_swap_outbound)(const char* outbound) = nullptr;

    std::int32_t (*vlk_transactional_egress_build_capability_v1)() = nullptr;
    char* (*vlk_transactional_egress_identity)(const char* request) = nullptr;
    char* (*vlk_transactional_egress_configure)(const char* request) = nullptr;
    char* (*vlk_transactional_egress_arm)(const char* request) = nullptr;
    char* (*vlk_transactional_egress_switch)(const char* request) = nullptr;
    char* (*vlk_transactional_egress_recovery)() = nullptr;
    char* (*vlk_transactional_egress_ack)(const char* request) = nullptr;
    std::int32_t (*vlk_transactional_egress_connection_session_v1)() = nullptr;

    std::int32_t (*vlk_terminate_outbound_sessions)(const char* outboundTag) = nullptr;
    std::int32_t (*vlk_terminate_all_sessions)() = nullptr;

    std::int32_t (*vlk_cored_start)(std::uint16_t port) = nullptr;
    std::int32_t (*vlk_cored_stop)() = nullptr;
    std::int32_t (*vlk_cored_listening_port)() = nullptr; // -1: not running

    std::int32_t (*vlk_set_udp_fail_loud)(std::int32_t on) = nullptr;
    std::int32_t (*vlk_get_udp_fail_loud)() = nullptr;

    std::int32_t (*vlk_bundle_load_many)(const char* envelopes) = nullptr;
    std::int32_t (*vlk_bundle_activate)(const char* bundleId) = nullptr;
    char* (*vlk_bundle_status)() = nullptr;
    std::int32_t (*vlk_bundle_set_kill_switch)() = nullptr;
    std::int32_t (*vlk_bundle_clear_kill_switch)() = nullptr;
    char* (*vlk_bundle_get_capability)() = nullptr;
    std::int32_t (*vlk_bundle_set_client_identity)(const char* identity) = nullptr;
    std::int32_t (*vlk_bundle_set_session_key)(const char* hex) = nullptr;
    std::int32_t (*vlk_bundle_clear_remote_kill_switch)(const char* switchId,
                                                        std::uint64_t sequence) = nullptr;
};

// Fails with a StateError when a required function is missing. An optional one that is missing leaves its
// group unbound.
CoreFunctions bindNativeFunctions(const CoreLibrary& library, const QString& libraryName, const LogLine& log);

} // namespace vossik
