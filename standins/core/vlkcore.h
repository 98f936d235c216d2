/* The functions of the native core library as the client knows them, and one of the stand-in's own. */
#pragma once

#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Text arguments are NUL-terminated UTF-8 and stay the caller's. A text result belongs to the core until
   vlk_frs gets it back; null means "no result". An int32_t status of 0 is success; the detail of a failure
   waits in vlk_last_error, for the calling thread, until it is read once. */

int32_t vlk_setup(const char* data_dir);
int32_t vlk_begin(const char* config_json);
int32_t vlk_end(void);
int32_t vlk_state(void); /* 1: the engine runs */
int64_t vlk_qu(void);
int64_t vlk_qd(void);
int64_t vlk_ping(const char* node_json, uint32_t timeout_ms);
char* vlk_ver(void);
char* vlk_last_error(void);
char* vlk_qlog(void);
void vlk_frs(char* text);

int32_t vlk_lifecycle_state(void); /* 0 idle, 1 starting, 2 running, 3 stopping */
char* vlk_ping_ex(const char* node_json, uint32_t timeout_ms);
char* vlk_capabilities(void);
char* vlk_runtime_status(void);
char* vlk_query_recent_flows(uint32_t limit);
char* vlk_query_pending_flows(uint32_t limit);
int32_t vlk_acknowledge_uploaded_flows(const char* json);
char* vlk_egress_traffic(const char* outbound_tag);
uint64_t vlk_tun_health_wait(uint64_t last_generation, uint32_t wait_ms);
int32_t vlk_set_file_log_enabled(int32_t on);

char* vlk_provider_v3_select_v2(const char* contract_json, int32_t one, uint64_t now_unix_s);
char* vlk_provider_v3_validate_response_v1(const char* operation, int32_t http_status, const char* body,
                                           int32_t fallback_allowed);
char* vlk_provider_v3_select_mutation_v1(const char* action, const char* manifest_json);

int32_t vlk_kestril_subscribe(const char* json);
char* vlk_kestril_status(void);
int32_t vlk_kestril_switch(void);

int32_t vlk_tun_native_start(const char* bypass_json);
int32_t vlk_native_tun_start(const char* bypass_json); /* the older name */
void vlk_tun_native_stop(void);
int32_t vlk_update_bypass_ips(const char* bypass_json);
int32_t vlk_tun_native_recover_orphans(void);
char* vlk_tun_probe(void);
int64_t vlk_tun_native_start_async(const char* bypass_json);
int32_t vlk_tun_native_start_status(int64_t task_id); /* 0 pending, 1 done, -1 failed, -2 unknown */
void vlk_tun_native_start_forget(int64_t task_id);
int32_t vlk_tun_start_with_fd(int32_t fd);
int32_t vlk_tun_prepare_direct_egress(void);
void vlk_tun_clear_direct_egress(void);
int32_t vlk_dns_server_start(uint16_t port);
void vlk_dns_server_stop(void);

int32_t vlk_set_crash_dir(const char* dir);
int32_t vlk_begin_file(const char* path);
int32_t vlk_reload_routing(const char* routing_json);
int32_t vlk_reload_routing_file(const char* path);
void vlk_debug_panic(void);
void vlk_debug_segfault(void);
void vlk_debug_divzero(void);

int32_t vlk_set_active_outbound(const char* tag_or_null);
int32_t vlk_swap_outbound(const char* outbound_json);
int32_t vlk_transactional_egress_build_capability_v1(void);
int32_t vlk_transactional_egress_connection_session_v1(void);
char* vlk_transactional_egress_identity(const char* outbound_json);
char* vlk_transactional_egress_configure(const char* json);
char* vlk_transactional_egress_arm(const char* json);
char* vlk_transactional_egress_switch(const char* json);
char* vlk_transactional_egress_recovery(void);
char* vlk_transactional_egress_ack(const char* json);
int32_t vlk_terminate_outbound_sessions(const char* outbound_tag);
int32_t vlk_terminate_all_sessions(void);

int32_t vlk_cored_start(uint16_t port_or_0);
int32_t vlk_cored_stop(void);
int32_t vlk_cored_listening_port(void); /* -1: not running */
int32_t vlk_set_udp_fail_loud(int32_t on);
int32_t vlk_get_udp_fail_loud(void);

int32_t vlk_bundle_load_many(const char* envelopes_json);
int32_t vlk_bundle_activate(const char* bundle_id);
char* vlk_bundle_status(void);
int32_t vlk_bundle_set_kill_switch(void);
int32_t vlk_bundle_clear_kill_switch(void);
char* vlk_bundle_get_capability(void);
int32_t vlk_bundle_set_client_identity(const char* json);
int32_t vlk_bundle_set_session_key(const char* hex);
int32_t vlk_bundle_clear_remote_kill_switch(const char* switch_id, uint64_t sequence);

int64_t vlk_ping_ex_async(const char* node_json, uint32_t timeout_ms);
char* vlk_ping_ex_poll(int64_t handle); /* null while pending */
int32_t vlk_ping_ex_cancel(int64_t handle);
void vlk_ping_ex_forget(int64_t handle);

int32_t vlk_api_transport_verify(const uint8_t* utf8_json, size_t length);
char* vlk_api_reality_request_v2(const uint8_t* utf8_json, size_t length);

/* For tests: {"texts": {"open", "released_wrongly"}, "calls": {name: count}}, without this call itself. */
char* vlk_standin_report(void);

#ifdef __cplusplus
}
#endif
