/*
 * Multiplies the second field of statm, counted in pages, by the page size; a failed read leaves
 * zero, hence none.
 */
#include "tunnel/process_memory.h"

#include <fstream>
#include <unistd.h>

namespace vossik {

std::optional<std::int64_t> residentMemory() {
    std::int64_t all = 0;
    std::int64_t resident = 0;
    std::ifstream("/proc/self/statm") >> all >> resident;
    return resident > 0 ? std::optional(resident * sysconf(_SC_PAGESIZE)) : std::nullopt;
}

} // namespace vossik
