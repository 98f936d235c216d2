// How fast traffic runs through the native core, out of its byte counters.
#pragma once

#include "base/async/clock.h"
#include "base/async/notifier.h"
#include "core_bridge/rust_ffi_bindings.h"

namespace vossik {

// MiB per second
struct TrafficRates {
    double upload = 0;
    double download = 0;

    bool operator==(const TrafficRates&) const = default;
};

struct EgressTrafficCheckpoint {
    QString scopeId;
    QString outboundTag;
    QString connectionSessionId;
    std::int64_t downloadBytes = 0;

    bool operator==(const EgressTrafficCheckpoint&) const = default;
};

class CoreTraffic {
public:
    CoreTraffic(RustFfiBindings& bindings, Clock& clock, LogLine log);

    // With each connection's start and end, successful or not: the next sample only sets the baseline.
    void reset() { m_baseline.reset(); }
    // Since the previous call; zeros unless the core runs.
    TrafficRates queryTrafficRates(bool isRunning);
    // What came in through the node since the connection began. None when the core does not tell it for this
    // very session, or when a chain entry stands in front of the node.
    std::optional<EgressTrafficCheckpoint> queryEgressTraffic(const QString& connectionSessionId,
                                                              bool hasChainEntry);

private:
    struct Sample {
        std::int64_t uploaded;
        std::int64_t downloaded;
        std::chrono::milliseconds time;
    };

    RustFfiBindings& m_bindings;
    Clock& m_clock;
    const LogLine m_log;
    std::optional<Sample> m_baseline;
};

struct LiveTrafficSample {
    std::int64_t secondsConnected = 0;
    TrafficRates rates;
    double uploaded = 0; // MiB since the start
    double downloaded = 0;
};

// Samples the rates once a second while a screen shows a connection.
class LiveTraffic {
public:
    LiveTraffic(Clock& clock, std::function<TrafficRates()> queryTrafficRates);

    // `before` is what the connection had carried when it was lost.
    void start(std::optional<std::chrono::system_clock::time_point> connectedSince,
               LiveTrafficSample before = {});
    void stop() { m_timer.cancel(); }
    const Stream<LiveTrafficSample>& samples() const { return m_samples; }

private:
    Clock& m_clock;
    const std::function<TrafficRates()> m_queryTrafficRates;
    LiveTrafficSample m_last;
    std::chrono::nanoseconds m_sampledAt{};
    Stream<LiveTrafficSample> m_samples;
    Timer m_timer;
};

} // namespace vossik
