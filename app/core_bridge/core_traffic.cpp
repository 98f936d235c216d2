#include "core_bridge/core_traffic.h"

#include <algorithm>

namespace vossik {

CoreTraffic::CoreTraffic(RustFfiBindings& bindings, Clock& clock, LogLine log)
    : m_bindings(bindings)
    , m_clock(clock)
    , m_log(std::move(log)) {}

TrafficRates CoreTraffic::queryTrafficRates(bool isRunning) {
    if (!isRunning || !m_bindings.isLoaded())
        return {};
    const CoreFunctions& core = m_bindings.functions();
    const Sample sample{core.vlk_qu(), core.vlk_qd(),
                        std::chrono::duration_cast<std::chrono::milliseconds>(m_clock.steady())};
    if (!m_baseline) {
        m_baseline = sample;
        return {};
    }
    const double seconds = double((sample.time - m_baseline->time).count()) / 1000;
    if (seconds <= 0)
        return {};
    const std::int64_t uploaded = sample.uploaded - m_baseline->uploaded;
    const std::int64_t downloaded = sample.downloaded - m_baseline->downloaded;
    m_baseline = sample;
    if (uploaded < 0 || downloaded < 0) {
        m_log(QStringLiteral("[NativeCore] traffic counter rollback detected (deltaUp=%1, deltaDown=%2) — "
                             "re-anchoring baseline")
                  .arg(uploaded)
                  .arg(downloaded));
        return {};
    }
    constexpr double mebibyte = 1024 * 1024;
    return {double(uploaded) / seconds / mebibyte, double(downloaded) / seconds / mebibyte};
}

std::optional<EgressTrafficCheckpoint> CoreTraffic::queryEgressTraffic(const QString& connectionSessionId,
                                                                       bool hasChainEntry) {
    if (!m_bindings.isLoaded() || hasChainEntry)
        return std::nullopt;
    const std::optional<Json> record =
        m_bindings.readJson("queryEgressTraffic", m_bindings.functions().vlk_egress_traffic, "p0");
    if (!record)
        return std::nullopt;
    const std::int64_t schema = intOf(member(*record, "schema_version")).value_or(0);
    const EgressTrafficCheckpoint traffic{
        textOf(member(*record, "scope_id")).value_or(QString()),
        textOf(member(*record, "outbound_tag")).value_or(QString()),
        textOf(member(*record, "connection_session_id")).value_or(QString()),
        intOf(member(*record, "download_bytes")).value_or(-1)};
    const auto isDigit = [](QChar c) { return c >= u'0' && c <= u'9'; };
    const QString& scope = traffic.scopeId;
    const bool isScope = !scope.isEmpty() && scope.size() <= 20 && scope.front() != u'0' &&
                         std::ranges::all_of(scope, isDigit);
    const bool isValid = (schema == 1 || schema == 2) && isScope &&
                         traffic.outboundTag == QStringLiteral("p0") && !connectionSessionId.isEmpty() &&
                         traffic.connectionSessionId == connectionSessionId && traffic.downloadBytes >= 0;
    return isValid ? std::optional(traffic) : std::nullopt;
}

LiveTraffic::LiveTraffic(Clock& clock, std::function<TrafficRates()> queryTrafficRates)
    : m_clock(clock)
    , m_queryTrafficRates(std::move(queryTrafficRates)) {}

void LiveTraffic::start(std::optional<std::chrono::system_clock::time_point> connectedSince,
                        LiveTrafficSample before) {
    m_last = before;
    m_sampledAt = m_clock.steady();
    // From here on the steady clock counts: the user or the network may correct the other one.
    std::optional<std::chrono::nanoseconds> connectedAt;
    if (connectedSince)
        connectedAt = m_sampledAt - std::max(m_clock.now() - *connectedSince, {});
    m_timer = m_clock.every(std::chrono::seconds(1), [this, connectedAt] {
        if (connectedAt)
            m_last.secondsConnected =
                std::chrono::floor<std::chrono::seconds>(m_clock.steady() - *connectedAt).count();
        m_last.rates = m_queryTrafficRates();
        // A computer that sleeps or is busy samples late.
        const auto now = m_clock.steady();
        const double seconds = std::chrono::duration<double>(now - std::exchange(m_sampledAt, now)).count();
        m_last.uploaded += m_last.rates.upload * seconds;
        m_last.downloaded += m_last.rates.download * seconds;
        m_samples.emit(m_last);
    });
}

} // namespace vossik
