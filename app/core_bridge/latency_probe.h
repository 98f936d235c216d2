// Measures through the core how long a node takes to answer.
#pragma once

#include "base/json.h"
#include "core_bridge/core_library.h"
#include "foundation/enumerations.h"

#include <functional>

namespace vossik {

struct ProbeResult {
    bool ok = false;

    // Of a success
    std::int64_t returnedMs = 0;
    std::int64_t coldMs = 0;
    std::optional<std::int64_t> warmMs;
    std::optional<QString> target;
    std::optional<QString> targetLabel;
    bool usedFallbackTarget = false;
    bool usedColdFallback = false;

    // Of a failure
    LatencyFailureKind failureKind = LatencyFailureKind::unknown;
    bool degraded = false;
    std::optional<QString> error;
    std::optional<QString> failureStage;

    // None when the core's answer tells neither a success nor a failure.
    static std::optional<ProbeResult> parse(QByteArrayView text);
};

// Whether a single node works.
struct ProbeOutcome {
    bool success = false;
    bool inconclusive = true; // says nothing about the node
    std::optional<QString> reason = QStringLiteral("probe_inconclusive");
    std::optional<std::int64_t> rttMs = {};
    std::optional<QString> stage = {};

    // The node itself failed, and not the probe or what lies behind the node.
    bool provesFailure() const;
};

// For a worker: blocks until the core has answered, a second after the time limit at the latest, or soon
// after `isCancelled` says so. None when there is no answer.
std::optional<ProbeResult> probeNode(const CoreLibrary& library, const QString& node, std::uint32_t timeoutMs,
                                     const std::function<bool()>& isCancelled = {});

} // namespace vossik
