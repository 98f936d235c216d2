// How a request fared on its way over the service's addresses when it failed, for the texts that tell of it.
#pragma once

#include <chrono>

namespace vossik {

struct FailoverSummary {
    int candidates = 0;
    int dnsFailures = 0;
    int failedAttempts = 0;
    std::chrono::system_clock::time_point recordedAt;
};

} // namespace vossik
