#include "core_bridge/latency_probe.h"

#include <chrono>
#include <thread>

namespace vossik {

namespace {

using namespace std::chrono_literals;

std::optional<std::int64_t> readMs(const Json* value) {
    const std::optional<std::int64_t> ms = asInt(value);
    return ms && *ms >= 0 ? ms : std::nullopt;
}

std::optional<ProbeResult> take(char* text, void (*release)(char*)) {
    const std::optional<QByteArray> bytes = takeBytes(text, release);
    return bytes ? ProbeResult::parse(*bytes) : std::nullopt;
}

} // namespace

std::optional<ProbeResult> ProbeResult::parse(QByteArrayView text) {
    const std::optional<Json> answer = parseJson(text);
    const std::optional<bool> ok = answer ? boolOf(member(*answer, "ok")) : std::nullopt;
    if (!ok)
        return std::nullopt;
    const auto value = [&answer](const char* name) { return member(*answer, name); };
    ProbeResult result;
    result.ok = *ok;
    if (!*ok) {
        const std::optional<QString> kind = asText(value("failure_kind"));
        if (kind == QStringLiteral("target_unreachable"))
            result.failureKind = LatencyFailureKind::targetUnreachable;
        else if (kind == QStringLiteral("transport_failed"))
            result.failureKind = LatencyFailureKind::transportFailed;
        result.degraded = coerceFlag(value("degraded"));
        result.error = asText(value("error"));
        result.failureStage = asText(value("failure_stage"));
        return result;
    }
    const std::optional<std::int64_t> returned = readMs(value("returned_ms"));
    const Json* const coldMs = firstMember(*answer, {"cold_ms"});
    const std::optional<std::int64_t> cold = coldMs ? readMs(coldMs) : returned;
    if (!returned || !cold)
        return std::nullopt;
    result.returnedMs = *returned;
    result.coldMs = *cold;
    result.warmMs = readMs(value("warm_ms"));
    result.target = asText(value("target"));
    result.targetLabel = asText(value("target_label"));
    result.usedFallbackTarget = coerceFlag(value("used_fallback_target"));
    result.usedColdFallback = coerceFlag(value("used_cold_fallback"));
    return result;
}

bool ProbeOutcome::provesFailure() const {
    static const QStringList stages = {QStringLiteral("build"), QStringLiteral("dial"),
                                       QStringLiteral("tls_handshake"), QStringLiteral("proxy_connect"),
                                       QStringLiteral("tunnel_closed")};
    return !success && !inconclusive && (!stage || stages.contains(*stage));
}

std::optional<ProbeResult> probeNode(const CoreLibrary& library, const QString& node, std::uint32_t timeoutMs,
                                     const std::function<bool()>& isCancelled) {
    const QByteArray nodeText = node.toUtf8();
    const auto release = library.find<void(char*)>("vlk_frs");

    const auto begin = library.find<std::int64_t(const char*, std::uint32_t)>("vlk_ping_ex_async");
    const auto poll = library.find<char*(std::int64_t)>("vlk_ping_ex_poll");
    const auto cancel = library.find<std::int32_t(std::int64_t)>("vlk_ping_ex_cancel");
    const auto forget = library.find<void(std::int64_t)>("vlk_ping_ex_forget");
    const std::int64_t handle =
        begin && poll && cancel && forget && release ? begin(nodeText.constData(), timeoutMs) : -1;
    if (handle >= 0) {
        const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeoutMs) + 1s;
        for (;;) {
            const bool isLast = std::chrono::steady_clock::now() >= end || (isCancelled && isCancelled());
            if (char* const text = poll(handle)) {
                // The core may free with the handle what it has handed out for it.
                const std::optional<ProbeResult> result = take(text, release);
                forget(handle);
                return result;
            }
            if (isLast) {
                cancel(handle);
                forget(handle);
                return std::nullopt;
            }
            std::this_thread::sleep_for(100ms);
        }
    }

    if (const auto probe = library.find<char*(const char*, std::uint32_t)>("vlk_ping_ex"); probe && release)
        if (const auto result = take(probe(nodeText.constData(), timeoutMs), release))
            return result;

    const auto ping = library.find<std::int64_t(const char*, std::uint32_t)>("vlk_ping");
    const std::int64_t ms = ping ? ping(nodeText.constData(), timeoutMs) : -1;
    if (ms < 0)
        return std::nullopt;
    ProbeResult result;
    result.ok = true;
    result.returnedMs = ms;
    result.coldMs = ms;
    result.usedColdFallback = true;
    return result;
}

} // namespace vossik
