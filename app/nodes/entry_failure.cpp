#include "nodes/entry_failure.h"

#include <algorithm>

namespace vossik {

static EntryFailureClass classifyConnectFailure(const QString& error) {
    const QString text = error.toLower();
    const auto has = [&text](std::initializer_list<QStringView> parts) {
        return std::ranges::any_of(parts, [&text](QStringView part) { return text.contains(part); });
    };
    const auto local = [](const char16_t* stage, const char16_t* reason) {
        return EntryFailureClass{QString::fromUtf16(stage), QString::fromUtf16(reason),
                                 QStringLiteral("local")};
    };
    const auto path = [](const char16_t* stage, const char16_t* reason, const char16_t* scope = u"path") {
        return EntryFailureClass{QString::fromUtf16(stage), QString::fromUtf16(reason),
                                 QString::fromUtf16(scope)};
    };
    if (has({u"vpn_not_established_after_core_start"}))
        return local(u"local_setup", u"vpn_establishment_timeout");
    if (has({u"vpn_permission_denied", u"requires administrator", u"administrator privileges"}))
        return local(u"local_setup", u"permission_denied");
    if (has({u"local proxy port already in use", u"address already in use"}))
        return local(u"local_setup", u"port_in_use");
    if (has({u"failed to load ormic core", u"failed to load rust core", u"runtime initialization failed",
             u"macos tun helper is", u"macos tun daemon start failed",
             u"macos tun daemon did not return a utun fd", u"local dns server failed to start",
             u"core build does not expose vlk_"}) ||
        (has({u"wintun"}) && has({u"failed"})))
        return local(u"local_setup", u"runtime_unavailable");
    if (has({u"config_invalid", u"invalid config", u"node_config_generation_failed"}))
        return local(u"build", u"config_invalid");
    if (has({u"failed to resolve", u"dns resolution failed"}))
        return path(u"resolve", u"dns_failed", u"unknown");
    if (has({u"connection refused"}))
        return path(u"dial", u"connection_refused");
    if (has({u"network is unreachable", u"no route to host"}))
        return path(u"dial", u"network_unreachable");
    if (has({u"certificate"}) && has({u"invalid", u"expired", u"verify"}))
        return path(u"tls_handshake", u"certificate_rejected");
    if (has({u"handshake"}) && has({u"failed", u"error"}))
        return path(u"handshake", u"handshake_failed");
    return path(u"connect", has({u"timed out", u"timeout"}) ? u"timeout" : u"unclassified", u"unknown");
}

EntryFailureClass classify(const EntryFailure& failure) {
    const QString local = QStringLiteral("local");
    if (failure.kind == QStringLiteral("connect_failed"))
        return classifyConnectFailure(failure.error.value_or(QString()));
    if (failure.kind != QStringLiteral("liveness_probe_failed")) // the core itself, or its tunnel
        return {QStringLiteral("local_runtime"), failure.kind, local};
    if (!failure.probe)
        return {QStringLiteral("liveness"), failure.kind, QStringLiteral("unknown")};
    const QString stage = failure.probe->stage.value_or(QStringLiteral("unknown"));
    return {stage, failure.probe->reason.value_or(failure.kind),
            stage == QStringLiteral("build") ? local : QStringLiteral("path")};
}

} // namespace vossik
