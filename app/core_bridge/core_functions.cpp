/*
 * Fills the table of pointers through which the client calls the core, and logs which optional
 * features the library exports. A missing required function throws, so no table is returned then.
 * Optional ones are bound in groups that end up complete or entirely null, so testing one pointer
 * of a group answers for the whole group. Some exports are merely probed for, without a pointer
 * being stored.
 */
#include "core_bridge/core_functions.h"

#include <algorithm>

namespace vossik {

namespace {

// Refers to a field of the table, so binding a slot writes straight into it, even though slots are
// passed by value. The signature is deduced from that field, which keeps the cast in `find` in
// step with the type that callers use.
template <class Signature>
struct Slot {
    Signature*& function;
    const char* name;
};

// Binds all of them or none.
template <class... Signatures>
bool bindGroup(const CoreLibrary& library, Slot<Signatures>... slots) {
    ((slots.function = library.find<Signatures>(slots.name)), ...);
    // All names have been looked up by now. If a start function was found but its stop function
    // was not, the first is set back to null too.
    const bool isComplete = (slots.function && ...);
    if (!isComplete)
        ((slots.function = nullptr), ...);
    return isComplete;
}

// `get` accepts alternative names but receives one for each slot, so the first missing function
// throws and the slots after it are not tried.
template <class... Signatures>
void bindRequired(const CoreLibrary& library, Slot<Signatures>... slots) {
    ((slots.function = library.get<Signatures>({slots.name})), ...);
}

} // namespace

CoreFunctions bindNativeFunctions(const CoreLibrary& library, const QString& libraryName,
                                  const LogLine& log) {
    CoreFunctions core;
    // A null text for the outcome means that no line is logged.
    const auto tell = [&log](bool isBound, const char* bound, const char* missing) {
        if (const char* line = isBound ? bound : missing)
            log(QStringLiteral("[VlkCore] ") + QString::fromUtf8(line));
    };
    // Tests for presence alone. The type `void()` serves the look-up and says nothing of the real
    // signature, so the pointer must not be called through it.
    const auto exports = [&library](std::initializer_list<const char*> names) {
        return std::ranges::all_of(names, [&](const char* name) { return library.find<void()>(name); });
    };
// One word gives both the field and the exported name, so a field of CoreFunctions has to be spelt
// exactly as the core exports it.
#define SLOT_OF(name)                                                                                        \
    Slot {                                                                                                   \
        core.name, #name                                                                                     \
    }

    // A core without one of these four fails here, before a line is logged.
    bindRequired(library, SLOT_OF(vlk_setup), SLOT_OF(vlk_begin), SLOT_OF(vlk_end), SLOT_OF(vlk_state));
    tell(bindGroup(library, SLOT_OF(vlk_lifecycle_state)), "Lifecycle state API available",
         "Older core without vlk_lifecycle_state; retained native-stop Future remains authoritative");
    bindRequired(library, SLOT_OF(vlk_qu), SLOT_OF(vlk_qd), SLOT_OF(vlk_ping));
    tell(bindGroup(library, SLOT_OF(vlk_ping_ex)), "Optional structured latency probe FFI function bound",
         "Optional structured latency probe FFI function not exported");
    bindRequired(library, SLOT_OF(vlk_ver), SLOT_OF(vlk_last_error));

    // The flow functions are sought only when both of these are there. Otherwise their pointers
    // stay null even if the library exports them, and CoreFlows::canAcknowledge answers false.
    const bool hasContract = bindGroup(library, SLOT_OF(vlk_capabilities), SLOT_OF(vlk_runtime_status));
    if (hasContract) {
        bindGroup(library, SLOT_OF(vlk_query_recent_flows));
        // Has to stay one group: CoreFlows tests the acknowledging function alone before it calls
        // either. The recent query stands apart, so a core without this pair keeps it.
        bindGroup(library, SLOT_OF(vlk_query_pending_flows), SLOT_OF(vlk_acknowledge_uploaded_flows));
    }
    tell(hasContract, "Optional runtime contract FFI functions bound",
         "Optional runtime contract FFI functions not exported");
    // Nothing is logged for this one; its null pointer is the only sign that it is missing.
    bindGroup(library, SLOT_OF(vlk_egress_traffic));
    core.hasTunHealthWait = exports({"vlk_tun_health_wait"});

    tell(bindGroup(library, SLOT_OF(vlk_set_file_log_enabled)), "Optional core file log FFI function bound",
         "Optional core file log FFI function not exported");
    // Required as well, so binding can still fail after lines about optional features have been
    // logged.
    bindRequired(library, SLOT_OF(vlk_qlog), SLOT_OF(vlk_frs));

    // This and the next two are groups of one, so each may be bound without the others. The
    // results are kept for the summary line below.
    const bool hasSelector = bindGroup(library, SLOT_OF(vlk_provider_v3_select_v2));
    tell(hasSelector, "Optional Provider V3 contract selector bound",
         "Provider V3 selector not exported; V3 remains disabled");
    const bool hasValidator = bindGroup(library, SLOT_OF(vlk_provider_v3_validate_response_v1));
    tell(hasValidator, "Optional Provider V3 response validator bound",
         "Provider V3 response validator not exported");
    const bool hasMutations = bindGroup(library, SLOT_OF(vlk_provider_v3_select_mutation_v1));
    tell(hasMutations, "Provider V3 mutation selector bound", "Provider V3 mutation selector not exported");
    const auto word = [](bool value) { return value ? QStringLiteral("true") : QStringLiteral("false"); };
    // The validator comes before the selector here, unlike in the binding above. A single arg()
    // call fills all places in one pass, so a "%2" within the library's name would stay as it is.
    log(QStringLiteral("[VlkCore] Provider V3 capability (library=%1 response_validator_exported=%2 "
                       "selector_exported=%3 mutation_selector_exported=%4)")
            .arg(libraryName, word(hasValidator), word(hasSelector), word(hasMutations)));

    tell(bindGroup(library, SLOT_OF(vlk_kestril_subscribe), SLOT_OF(vlk_kestril_status),
                   SLOT_OF(vlk_kestril_switch)),
         "Optional Kestril FFI functions bound", "Optional Kestril FFI functions not exported");

    bool hasTun = bindGroup(library, SLOT_OF(vlk_tun_native_start), SLOT_OF(vlk_tun_native_stop));
    // The failed attempt has set both pointers to null, so a second one starts afresh. A core that
    // exports vlk_native_tun_start and vlk_tun_native_stop is bound here, and callers use the same
    // field for either name. Without the stop function both attempts fail.
    if (!hasTun)
        hasTun = bindGroup(library, Slot{core.vlk_tun_native_start, "vlk_native_tun_start"}, // its older name
                           SLOT_OF(vlk_tun_native_stop));
    tell(hasTun, "Optional native desktop TUN FFI functions bound",
         "Optional native desktop TUN FFI functions not exported");
    tell(bindGroup(library, SLOT_OF(vlk_update_bypass_ips)),
         "Optional vlk_update_bypass_ips bound (live bypass update available)",
         "vlk_update_bypass_ips not exported (older core; live bypass updates defer until the next "
         "connection)");
    tell(bindGroup(library, SLOT_OF(vlk_tun_native_recover_orphans)),
         "Optional vlk_tun_native_recover_orphans bound (boot-time orphaned split-route recovery available)",
         "vlk_tun_native_recover_orphans not exported (core built without native-tun, or pre-recovery build) "
         "— "
         "an orphaned takeover stays until the next successful TUN start sweeps it");

    tell(bindGroup(library, SLOT_OF(vlk_set_crash_dir)), "Crash handler available (vlk_set_crash_dir)",
         "Older core without crash handler (vlk_set_crash_dir absent)");
    // Goes to the log alone, since the table has no field for this function.
    tell(exports({"vlk_begin_file"}), "File-based start available (vlk_begin_file)",
         "Older core without vlk_begin_file — falling back to in-memory vlk_begin for start()");
    // A core that exports just one of the two forms, in memory or by file, gets neither.
    tell(bindGroup(library, SLOT_OF(vlk_reload_routing), SLOT_OF(vlk_reload_routing_file)),
         "Routing-only hot reload APIs available", "Older core without routing-only hot reload APIs");
    tell(
        bindGroup(library, SLOT_OF(vlk_debug_panic), SLOT_OF(vlk_debug_segfault), SLOT_OF(vlk_debug_divzero)),
        "Debug crash triggers available (vlk_debug_{panic,segfault,divzero}) — QA / internal build", nullptr);

    // The probe belongs to this group too, so a core that lacks only vlk_tun_probe has no
    // asynchronous start either.
    tell(bindGroup(library, SLOT_OF(vlk_tun_probe), SLOT_OF(vlk_tun_native_start_async),
                   SLOT_OF(vlk_tun_native_start_status), SLOT_OF(vlk_tun_native_start_forget)),
         "Async TUN start API available (vlk_tun_probe / _async / _status / _forget) — v2.8.11+ core",
         nullptr);
    // This probe and the next two leave no trace in the table, and they run on every system,
    // whatever their texts name.
    tell(exports({"vlk_tun_start_with_fd"}), "macOS TUN fd-pass API available (vlk_tun_start_with_fd)",
         nullptr);
    tell(exports({"vlk_tun_prepare_direct_egress", "vlk_tun_clear_direct_egress"}),
         "macOS TUN direct-egress preparation API available", nullptr);
    tell(exports({"vlk_dns_server_start", "vlk_dns_server_stop"}),
         "Local DNS server API available (vlk_dns_server_start/stop)", nullptr);

    tell(bindGroup(library, SLOT_OF(vlk_set_active_outbound), SLOT_OF(vlk_swap_outbound)),
         "In-place outbound swap available (vlk_set_active_outbound / vlk_swap_outbound) — v2.9.1+ core",
         nullptr);
    tell(bindGroup(library, SLOT_OF(vlk_transactional_egress_build_capability_v1),
                   SLOT_OF(vlk_transactional_egress_identity), SLOT_OF(vlk_transactional_egress_configure),
                   SLOT_OF(vlk_transactional_egress_arm), SLOT_OF(vlk_transactional_egress_switch),
                   SLOT_OF(vlk_transactional_egress_recovery), SLOT_OF(vlk_transactional_egress_ack)),
         "Transactional egress host-replay ABI available", nullptr);
    // Bound apart from the seven above, so either may be there without the other, and this pointer
    // needs its own null test.
    bindGroup(library, SLOT_OF(vlk_transactional_egress_connection_session_v1));
    tell(bindGroup(library, SLOT_OF(vlk_terminate_outbound_sessions), SLOT_OF(vlk_terminate_all_sessions)),
         "Session termination available (vlk_terminate_outbound_sessions / vlk_terminate_all_sessions) — "
         "v2.9.2+ "
         "core",
         nullptr);
    tell(bindGroup(library, SLOT_OF(vlk_cored_start), SLOT_OF(vlk_cored_stop),
                   SLOT_OF(vlk_cored_listening_port)),
         "Embedded cored available (vlk_cored_start / _stop / _listening_port) — v2.10.1+ core", nullptr);
    tell(bindGroup(library, SLOT_OF(vlk_set_udp_fail_loud), SLOT_OF(vlk_get_udp_fail_loud)),
         "UDP fail-loud runtime API available",
         "Older core without UDP fail-loud API (vlk_set_udp_fail_loud absent — pre-v2.14.0)");

    // Six of these seven count as none: all are set back to null, and the line for an older core
    // is logged.
    tell(bindGroup(library, SLOT_OF(vlk_bundle_load_many), SLOT_OF(vlk_bundle_activate),
                   SLOT_OF(vlk_bundle_status), SLOT_OF(vlk_bundle_set_kill_switch),
                   SLOT_OF(vlk_bundle_clear_kill_switch), SLOT_OF(vlk_bundle_get_capability),
                   SLOT_OF(vlk_bundle_set_client_identity)),
         "Bundle Runtime v2.18 (+kill_switch@1) available (vlk_bundle_load_many / _activate / _status / "
         "_set_kill_switch / _clear_kill_switch / _get_capability / _set_client_identity)",
         "Older core without complete Bundle Runtime FFI (vlk_bundle_* absent or partial — pre-v2.18 / "
         "pre-kill_switch@1)");
    // This function and the next are groups of their own, so a core without them keeps the seven
    // above.
    tell(bindGroup(library, SLOT_OF(vlk_bundle_set_session_key)),
         "Bundle LKG device-key IKM available (vlk_bundle_set_session_key)",
         "Core without vlk_bundle_set_session_key — LKG persistence disabled (device key never installed)");
    tell(bindGroup(library, SLOT_OF(vlk_bundle_clear_remote_kill_switch)),
         "Ownership-checked remote kill-switch clear available",
         "Core without ownership-checked remote kill-switch clear; authoritative server clear remains "
         "fail-closed");

#undef SLOT_OF
    // The copy holds bare addresses within the library, which stay valid because it is never
    // unloaded.
    return core;
}

} // namespace vossik
