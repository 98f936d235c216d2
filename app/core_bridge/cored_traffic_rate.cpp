#include "core_bridge/cored_traffic_rate.h"

#include <algorithm>

namespace vossik {

CoredTrafficRate::CoredTrafficRate(CoredClient& client, std::function<QString()> connectedNodeTag,
                                   LogLine log)
    : m_client(client)
    , m_connectedNodeTag(std::move(connectedNodeTag))
    , m_log(std::move(log)) {}

void CoredTrafficRate::start() {
    if (m_stream || m_isDisabled)
        return;
    if (!m_client.isEmbeddedSupported()) {
        log(QStringLiteral("capability missing — staying idle"));
        return;
    }
    try {
        m_client.start();
    } catch (const CoredFailure& failure) {
        m_isDisabled = true;
        log(QStringLiteral(
                "cored start failed: %1 — disabling for the rest of this session (will retry on next app "
                "launch in case kernel fixes the underlying issue)")
                .arg(failure.text()));
        return;
    }
    m_stream = std::make_unique<TrafficStream>(
        m_client,
        TrafficStream::Observer{
            [this](const TrafficSnapshot& snapshot) { take(snapshot); },
            [this](std::exception_ptr failure) {
                log(QStringLiteral(
                        "stream error: %1 — resetting state so a future start() can bring it back up")
                        .arg(errorText(failure)));
                reset();
            }});
    log(QStringLiteral("started"));
}

void CoredTrafficRate::stop(bool stopsDaemon) {
    if (!m_stream)
        return;
    reset();
    if (stopsDaemon)
        m_client.stop();
    log(QStringLiteral("stopped"));
}

void CoredTrafficRate::take(const TrafficSnapshot& snapshot) {
    const std::optional<TrafficSnapshot> previous = std::exchange(m_last, snapshot);
    const double seconds = previous ? snapshot.snapshotAtUnix - previous->snapshotAtUnix : 0;
    if (seconds <= 0)
        return;
    const auto rate = [seconds](std::int64_t now, std::int64_t before) {
        return std::max(0.0, double(now) - double(before)) / seconds; // a counter may have begun anew
    };
    Rates rates;
    for (const auto& [tag, bytes] : snapshot.perTag) {
        const auto before = previous->perTag.find(tag);
        rates[tag] = before == previous->perTag.end()
                         ? Rate()
                         : Rate{rate(bytes.uploaded, before->second.uploaded),
                                rate(bytes.downloaded, before->second.downloaded)};
    }
    const auto node = rates.find(QStringLiteral("p0"));
    if (const QString tag = m_connectedNodeTag(); !tag.isEmpty() && node != rates.end())
        rates[tag] = node->second;
    m_rates.set(std::move(rates));
}

void CoredTrafficRate::reset() {
    m_stream.reset();
    m_last.reset();
    m_rates.set({});
}

} // namespace vossik
