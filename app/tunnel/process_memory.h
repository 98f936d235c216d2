// How much of the machine's memory this process holds.
#pragma once

#include <cstdint>
#include <optional>

namespace vossik {

// In bytes; none when the system does not tell.
std::optional<std::int64_t> residentMemory();

} // namespace vossik
