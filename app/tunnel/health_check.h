// Decides after a start whether the core really takes connections.
#pragma once

#include "core_bridge/core_capabilities.h"
#include "tunnel/core_runtime.h"

namespace vossik {

class HealthCheck {
public:
    HealthCheck(Clock& clock, CoreRuntime& core, CoreCapabilities& capabilities, LogLine log);

    struct Result {
        bool isHealthy = false;
        std::optional<QString> coreError; // why the core has given up
    };
    // Waits up to 10 s until all required ports answer, or one of the others when none is required.
    Task<Result> run(QList<int> requiredPorts, QList<int> optionalPorts);

private:
    // What answers, for the log; none when that is not enough.
    Task<std::optional<QString>> findOpen(QList<int> required, QList<int> optional);
    std::optional<Result> giveUp() const;

    Clock& m_clock;
    CoreRuntime& m_core;
    CoreCapabilities& m_capabilities;
    const LogLine m_log;
};

} // namespace vossik
