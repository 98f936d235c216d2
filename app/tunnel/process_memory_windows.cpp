/*
 * Asks the system for this process's memory counters and returns the working set, or none when the
 * call fails.
 */
#include "tunnel/process_memory.h"

#include <windows.h>

#include <psapi.h>

namespace vossik {

std::optional<std::int64_t> residentMemory() {
    PROCESS_MEMORY_COUNTERS counters{};
    if (!GetProcessMemoryInfo(GetCurrentProcess(), &counters, sizeof counters))
        return std::nullopt;
    return std::int64_t(counters.WorkingSetSize);
}

} // namespace vossik
