/*
 * Turns a failure into a kind, a support code and a log key by searching its text for known
 * phrases. recognisableText and describeCoreStartFailure prepare such text, one from an exception,
 * the other from the core's status record. diagnoseConnectFailure puts it into small letters,
 * appends the rules' own words for phrases found in `meanings`, and takes the first entry of
 * `rules` that fits; only when none fits does it try the tarrick table. The stages are joined by
 * nothing but wording, so a phrase changed in one place has to be changed in the tables too.
 */
#include "tunnel/connect_diagnosis.h"

#include "base/error.h"
#include "base/text.h"
#include "foundation/failures.h"
#include "foundation/redaction.h"

#include <QRegularExpression>
#include <set>

namespace vossik {

namespace {

using enum ConnectionFailureKind;

// Holds only pointers and views, so the text that a rule is built from must live as long as the
// table, as literals do. A narrow rule has to stand above a broad one: "windows proxy settings
// could not be restored" also contains a fragment of systemProxyRestoreFailed and reaches its own
// rule only because that comes first.
struct Rule {
    // Not unique in the table: nodeConfiguration has one rule with the key config_error and
    // another with build_failed. The code is coarser still, as three handshake kinds share
    // TV-C307.
    ConnectionFailureKind kind;
    const char16_t* code;
    const char16_t* key;
    std::initializer_list<QStringView> fragments; // in small letters; any of them
};

// The first that fits counts: many texts hold the words of several.
const std::initializer_list<Rule> rules = {
    {macTunCleanupUnconfirmed,
     u"TV-C102",
     u"tun_helper_cleanup_unconfirmed",
     {u"stale macos tun route/dns cleanup", u"macos tun route/dns cleanup was not confirmed",
      u"macos tun cleanup was not confirmed", u"macos tun rollback stop failed",
      u"helper did not confirm daemon-start rollback", u"helper did not confirm no-fd rollback",
      u"dns failure rollback was not confirmed", u"connectivity probe rollback was not confirmed"}},
    {macTunHelperUnavailable,
     u"TV-C103",
     u"tun_helper_unavailable",
     {u"macos tun helper is ", u"macos tun daemon start failed", u"macos tun daemon did not return a utun fd",
      u"macostundaemonnotreadyexception", u"installedoutdated", u"installednotrunning", u"backendnotwired"}},
    {localPortInUse,
     u"TV-C104",
     u"port_in_use",
     {u"local proxy port already in use", u"address already in use", u"port_in_use"}},
    {ruleMetadataUnavailable,
     u"TV-C206",
     u"rule_metadata_unavailable",
     {u"providerv3contractincompatibility", u"rulesubscriptionexception",
      u"rulesubscriptionunavailableexception", u"rule subscription operation discarded", u"规则元数据",
      u"规则订阅", u"拦截规则"}},
    {tunRouteFailure,
     u"TV-C403",
     u"tun_route_failed",
     {u"transactional_tun_target_unresolved", u"transactional_tun_bypass_preparation_failed"}},
    {tunDataPlaneFailure,
     u"TV-C405",
     u"tun_data_plane_failed",
     {u"transactional_egress_data_plane_unavailable"}},
    {startupRecoveryRequired,
     u"TV-C105",
     u"startup_recovery_required",
     {u"transactional_egress_", u"transactional_tun_", u"selected_node_persistence_failed",
      u"tun_bypass_rollback_unconfirmed"}},
    {cleanupPending,
     u"TV-C101",
     u"cleanup_pending",
     {u"still shutting down", u"could not be confirmed stopped", u"cleanup incomplete", u"refusing new start",
      u"cleanup_pending", u"core_teardown_pending", u"cleanup did not finish safely",
      u"cleanup raised an unexpected error", u"invalid lifecycle state",
      u"tunnel disconnect did not complete"}},
    {windowsSystemProxyRestoreFailed,
     u"TV-C106",
     u"system_proxy_restore_failed",
     {u"windows proxy settings could not be restored", u"windows proxy setting could not be reset"}},
    {systemProxyRestoreFailed,
     u"TV-C106",
     u"system_proxy_restore_failed",
     {u"proxy settings could not be restored", u"proxy setting could not be reset",
      u"disable system proxy manually", u"networksetup disable failed"}},
    {tunResourceGuard,
     u"TV-C406",
     u"tun_resource_guard",
     {u"tun memory usage exceeded", u"tun fake-ip allocator assigned reserved address", u"routing loop"}},
    {openWrtTunUnavailable, u"TV-C407", u"openwrt_tun_unavailable", {u"kmod-tun", u"/dev/net/tun"}},
    {openWrtDataPlaneFailure,
     u"TV-C408",
     u"openwrt_data_plane_failed",
     {u"tun data plane unavailable", u"the tun data plane is permanently unavailable", u"host resolver"}},
    {chainCoreUnsupported, u"TV-C601", u"chain_core_unsupported", {u"chain_core_unsupported"}},
    {chainExitUnavailable, u"TV-C602", u"chain_exit_unavailable", {u"chain_exit_unavailable"}},
    {chainEntryProtocolUnsupported,
     u"TV-C603",
     u"chain_entry_protocol_unsupported",
     {u"chain_entry_protocol_unsupported"}},
    {chainExitProtocolUnsupported,
     u"TV-C604",
     u"chain_exit_protocol_unsupported",
     {u"chain_exit_protocol_unsupported"}},
    {routingRegexUnsupported, u"TV-C605", u"routing_regex_unsupported", {u"routing_regex_unsupported"}},
    {vpnEstablishmentTimeout,
     u"TV-C406",
     u"vpn_establishment_timeout",
     {u"vpn_not_established_after_core_start"}},
    {vpnPermissionDenied, u"TV-C401", u"vpn_permission_denied", {u"vpn_permission_denied"}},
    {tunDnsFailure,
     u"TV-C404",
     u"tun_dns_failed",
     {u"local dns server failed to start", u"vlk_dns_server_start", u"core fake-dns resolver",
      u"fake-dns (:15353)", u"system dns was redirected to loopback"}},
    {tunRouteFailure,
     u"TV-C403",
     u"tun_route_failed",
     {u"failed to capture the macos physical network interface", u"direct-egress preparation api",
      u"failed to resolve node", u"has no ipv4 address for a bypass route", u"tun_target_unresolved",
      u"without it the encrypted tunnel would loop"}},
    {tunDataPlaneFailure,
     u"TV-C405",
     u"tun_data_plane_failed",
     {u"failed to start tun data plane", u"vlk_tun_start_with_fd", u"tun data plane",
      u"data_plane_unavailable", u"tunnel connectivity verification failed", u"tun started but"}},
    {tunUnavailable,
     u"TV-C402",
     u"tun_unavailable",
     {u"desktop tun is not available", u"desktop tun mode is not yet available", u"tun pre-flight failed",
      u"tun startup timed out", u"tun startup polling timed out", u"tun async start failed",
      u"tun async start refused", u"failed to start desktop tun mode", u"wintun"}},
    {nodeConfiguration,
     u"TV-C202",
     u"config_error",
     {u"node_config_generation_failed", u"fatal_config", u"failed to parse config", u"config_json",
      u"not valid utf-8", u"reality outbound: pbk missing", u"reality outbound: publickey missing",
      u"auth missing", u"secretkey missing", u"proxy node has no supported outbound configuration"}},
    {nodeConfiguration, u"TV-C202", u"build_failed", {u"failed to build instance"}},
    {corePanic, u"TV-C201", u"core_panic", {u"panic"}},
    {engineState,
     u"TV-C201",
     u"engine_state",
     {u"runtime not initialized", u"engine already running", u"engine_state"}},
    {hostPreparationFailed, u"TV-C205", u"host_preparation_failed", {u"host_connect_preparation_failed"}},
    {coreUnavailable,
     u"TV-C201",
     u"core_unavailable",
     {u"failed to load ormic core library", u"failed to load rust core library",
      u"ormic runtime initialization failed", u"rust runtime initialization failed",
      u"core connection failed", u"core_unavailable"}},
    {capabilityMissing,
     u"TV-C203",
     u"capability_missing",
     {u"capability_missing", u"capability that is not available", u"core build does not expose"}},
    {listenerFailed,
     u"TV-C204",
     u"listener_failed",
     {u"inbound listener", u"listener failed to start", u"listener_failed"}},
    {authOrPolicy,
     u"TV-C306",
     u"auth_failed",
     {u"auth_or_policy", u"blocked by account", u"proxy authentication", u"auth fail",
      u"authentication failed", u"unauthorized", u"status 407", u"status 401", u"status 403"}},
    {realityHandshake, u"TV-C307", u"reality_handshake", {u"reality"}},
    {tlsHandshake, u"TV-C307", u"tls_handshake", {u"tls"}}, // and "handshake"
    {handshake, u"TV-C307", u"handshake_failed", {u"handshake"}},
    {warmupTimeout,
     u"TV-C308",
     u"warmup_timeout",
     {u"core warmup", u"warmup timed out", u"retryable_warmup"}},
    {noNetwork, u"TV-C303", u"no_network", {u"连接路由器失败"}},
    {connectTimeout,
     u"TV-C301",
     u"connect_timeout",
     {u"connection timed out", u"connect timeout", u"timed out after", u"timeoutexception",
      u"connection_preparation_timeout", u"timed out"}},
    {connectionRefused, u"TV-C304", u"connection_refused", {u"connection refused", u"actively refused"}},
    {connectionReset, u"TV-C305", u"connection_reset", {u"connection reset", u"reset by peer"}},
    {dnsFailure,
     u"TV-C302",
     u"dns_fail",
     {u"dns", u"failed to resolve", u"name resolution", u"no such host"}},
    {noNetwork,
     u"TV-C303",
     u"no_network",
     {u"network is unreachable", u"no route to host", u"offline", u"no network", u"network error",
      u"网络错误", u"subscription_fetch_timeout"}},
    {routeFailed, u"TV-C501", u"route_failed", {u"route_fallback_recommended", u"this route failed"}},
};

// Expects the text in small letters. Fragments are found anywhere, even inside a longer word, so
// short ones such as "dns" catch much and depend on the order of the table.
bool fits(const Rule& rule, const QString& text) {
    // The word boundaries keep longer numbers out: "proxy answered 407" counts as a refusal, "port
    // 4070" does not.
    static const QRegularExpression refusedStatus(QStringLiteral("\\b(?:401|403|407)\\b"));
    const bool hasFragment =
        std::ranges::any_of(rule.fragments, [&text](QStringView part) { return text.contains(part); });
    // "tls" alone says only which layer spoke. "tls: connection refused" therefore passes this
    // rule by and ends as connectionRefused, TV-C304, whereas "tls handshake timed out" stops here
    // and does not reach the timeout rule.
    if (rule.kind == tlsHandshake)
        return hasFragment && text.contains(u"handshake");
    return hasFragment || (rule.kind == authOrPolicy && refusedStatus.match(text).hasMatch());
}

// What our own sentences and failures mean in the words of the rules, where they say it in others.
constexpr std::pair<QStringView, QStringView> meanings[] = {
    {u"bundle runtime state could not be restored", u"host_connect_preparation_failed"},
    {u"cannot be used as a tcp chain entry", u"chain_entry_protocol_unsupported"},
    {u"chain_storage_unavailable", u"chain_exit_unavailable"},
    {u"core stopped without a reported error", u"core_unavailable"},
    {u"failed host lookup", u"no such host"},
    {u"network changed", u"no network"},
    {u"change of node could not be prepared", u"host_connect_preparation_failed"},
    {u"请求时间戳", u"handshake"}, // the service's clock and ours differ
};

// Each phrase given back is a fragment of some rule, so that the number leads to a kind: 111 gives
// "connection refused" and with it TV-C304. A number not listed, and the 0 that stands for none,
// give empty text, which adds nothing.
QStringView meaningOf(int systemError) {
    switch (systemError) {
    case 104: // Linux, then Windows
    case 10054:
        return u"connection reset";
    case 110:
    case 10060:
        return u"timed out";
    case 111:
    case 10061:
        return u"connection refused";
    case 100:
    case 101:
    case 112:
    case 113:
    case 10050:
    case 10051:
    case 10064:
    case 10065:
        return u"network is unreachable";
    default:
        return {};
    }
}

// Rethrows the failure to learn its type, so `failure` must not be null. The first handler that
// fits wins; a type derived from another one listed here would have to stand above it. The words
// given back are again fragments of the rules, and a type not listed leaves recognition to the
// text alone.
QStringView meaningOf(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const RhttpNetworkException& error) {
        return meaningOf(error.systemError.value_or(0));
    } catch (const EncryptedHttpException& error) {
        // A clock failure ends as handshake, TV-C307, like the timestamp entry in `meanings`. A
        // status of 500 or more counts as noNetwork; a lower one, such as 404, adds nothing.
        return error.isClockFailure ? u"handshake" : error.httpStatus >= 500 ? u"network error" : u"";
    } catch (const HttpOutcomeUnknown&) {
        return u"network error";
    } catch (const TlsError&) {
        return u"tls handshake";
    } catch (const TimeoutError&) {
        return u"timed out";
    } catch (const DeviceLimitReached&) {
        return u"auth_or_policy";
    } catch (const DeviceRefused&) {
        return u"auth_or_policy";
    } catch (...) {
        return {};
    }
}

// Of the maker's own protocol: what a node's settings lack.
constexpr std::pair<QStringView, QStringView> tarrickFaults[] = {
    {u"tarrick outbound: tls.publicKey", u"tarrick_publickey_invalid"},
    {u"tarrick outbound: tls.shortId required when publicKey set", u"tarrick_reality_missing_shortid"},
    {u"tarrick outbound: tls.sni required", u"tarrick_missing_sni"},
    {u"tarrick outbound: master_key_hex", u"tarrick_masterkey_invalid"},
    {u"tarrick outbound: user_id_hex", u"tarrick_userid_invalid"},
    {u"tarrick outbound: tls.h2InitialWindowSize=", u"tarrick_h2_window_oob"},
    {u"tarrick outbound: unknown transport_pref entry", u"tarrick_unknown_transport"},
    {u"tarrick outbound: no transports available", u"tarrick_no_transports"},
};

// Reads the ports back out of the sentence that ConnectSequence::tellOccupied writes. From "Local
// proxy port already in use: 7890, 7891. Close" the capture takes "7890, 7891" and stops at the
// full stop. Letter case is ignored because the text arrives as it was, not in small letters.
QList<int> parseInUsePorts(const QString& text) {
    static const QRegularExpression list(QStringLiteral("local proxy port already in use:\\s*([\\d,\\s]+)"),
                                         QRegularExpression::CaseInsensitiveOption);
    // The set drops repeats and sorts, which gives the ascending order that ConnectDiagnosis
    // promises. Numbers outside 1 to 65535, such as 70000, are left out.
    std::set<int> ports;
    for (const QString& part : list.match(text).captured(1).split(u','))
        if (const auto port = parseInteger(part); port && *port >= 1 && *port <= 65535)
            ports.insert(int(*port));
    return {ports.begin(), ports.end()};
}

// A member without text and one whose text is the word "null" both come out empty, so callers need
// only isEmpty(). Anything else is redacted, since it goes into a sentence for the user.
QString redactedMember(const Json& record, std::string_view name) {
    const QString text = readOptionalText(member(record, name)).value_or(QString());
    return text == QStringLiteral("null") ? QString() : redactSensitiveText(text);
}

} // namespace

ConnectDiagnosis diagnoseConnectFailure(const QString& text) {
    // Only this copy is in small letters. `text` stays as it came, because the tarrick table is
    // compared with its capitals, as in "tls.shortId".
    QString searched = text.toLower();
    // The meaning is added and the text kept, so the words of an earlier rule still win. "Failed
    // host lookup: x" becomes "failed host lookup: x no such host" and ends as dnsFailure,
    // TV-C302.
    for (const auto& [said, meant] : meanings)
        if (searched.contains(said))
            searched.append(u' ').append(meant);
    // Order decides here: "transactional_tun_target_unresolved" stops at tunRouteFailure, TV-C403,
    // whereas the bare prefix "transactional_tun_" is met only further down, at
    // startupRecoveryRequired, TV-C105.
    for (const Rule& rule : rules)
        if (fits(rule, searched))
            return {.kind = rule.kind,
                    .code = QString::fromUtf16(rule.code),
                    .key = QString::fromUtf16(rule.key),
                    .ports = rule.kind == localPortInUse ? parseInUsePorts(text) : QList<int>()};
    // Comes last, so a tarrick message that also has the words of a rule gets that rule's kind.
    // "tarrick outbound: tls.sni required" contains "tls" but no "handshake", passes all rules and
    // gets the key tarrick_missing_sni.
    if (const std::optional<QString> key = tarrickErrorKey(text))
        return {.kind = nodeConfiguration, .code = QStringLiteral("TV-C202"), .key = *key};
    return {};
}

// Compares with letter case, so it must get the error as the core wrote it. The entries need not
// be whole sentences: "tls.h2InitialWindowSize=" fits whatever value follows.
std::optional<QString> tarrickErrorKey(const QString& error) {
    for (const auto& [said, key] : tarrickFaults)
        if (error.contains(said))
            return key.toString();
    return std::nullopt;
}

// The meaning goes behind the text after " | "; without one the text stays unchanged. An
// RhttpNetworkException with system error 111 thus ends in " | connection refused", which
// diagnoseConnectFailure knows even if the text itself is in another language.
QString recognisableText(const std::exception_ptr& failure) {
    const QString text = errorText(failure);
    const QString meaning = meaningOf(failure).toString();
    return meaning.isEmpty() ? text : text + QStringLiteral(" | ") + meaning;
}

// A `last_error_class` known here gives a set sentence or the detail; anything else gives
// `fallback` with all that is known behind it. The set sentences carry fragments of the rules,
// such as "core warmup" for warmupTimeout or "blocked by account" for authOrPolicy, so rewording
// them can change the diagnosis.
QString describeCoreStartFailure(const std::optional<QString>& error, const QString& fallback,
                                 const std::optional<Json>& runtimeStatus) {
    const Json status = runtimeStatus.value_or(Json());
    const QString failureClass = readOptionalText(member(status, "last_error_class")).value_or(QString());
    const QString message = redactedMember(status, "last_error_message");
    const QString errorText = redactSensitiveText(trimmed(error.value_or(QString())));
    // The status record goes before the error passed in, which stands in only when the record has
    // no message.
    const QString detail = message.isEmpty() ? errorText : message;
    const auto withDetails = [&detail](const QString& sentence) {
        return detail.isEmpty() ? sentence : sentence + QStringLiteral(" Details: ") + detail;
    };
    const auto detailOr = [&detail](const QString& sentence) { return detail.isEmpty() ? sentence : detail; };

    if (failureClass == QStringLiteral("retryable_warmup"))
        return withDetails(QStringLiteral("Core warmup timed out. Retry this node once."));
    if (failureClass == QStringLiteral("capability_missing"))
        return detailOr(
            QStringLiteral("This node requires a capability that is not available in this app version."));
    if (failureClass == QStringLiteral("route_fallback_recommended"))
        return withDetails(QStringLiteral("This route failed. Try another node or route mode."));
    if (failureClass == QStringLiteral("auth_or_policy"))
        return detailOr(QStringLiteral("Connection blocked by account, device, or policy state."));
    if (failureClass == QStringLiteral("fatal_config"))
        return detailOr(fallback);

    // With `fallback` "Connection failed", the message "dial failed", the same text as error, and
    // the stage "listen" with the detail "bind", the result is "Connection failed. dial failed |
    // stage=listen (bind)".
    QStringList parts{message};
    if (errorText != message)
        parts += errorText;
    if (const Json* snapshot = member(status, "last_startup_snapshot"); snapshot && snapshot->is_object()) {
        const QString stage = readOptionalText(member(*snapshot, "stage")).value_or(QString());
        const QString stageDetail = redactedMember(*snapshot, "detail");
        if (!stage.isEmpty())
            parts += QStringLiteral("stage=") + stage +
                     (stageDetail.isEmpty() ? QString() : QStringLiteral(" (%1)").arg(stageDetail));
    }
    // Takes out an empty message or error put in above, so that no bare " | " appears and an empty
    // list still means that only `fallback` is known.
    parts.removeAll(QString());
    return parts.isEmpty() ? fallback : fallback + QStringLiteral(". ") + parts.join(QStringLiteral(" | "));
}

} // namespace vossik
