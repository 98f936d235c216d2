// How long tests wait for the machine. #include "tests/support/patience.h"
#pragma once

#include <chrono>

namespace vossik {

// Of real time. Only what hangs may reach it, however busy the machine is.
constexpr std::chrono::minutes longestWait{3};

// While it lives, so many workers are stuck on purpose, and settle() does not wait for them.
class StuckWorkers {
public:
    explicit StuckWorkers(int count);
    ~StuckWorkers();
    StuckWorkers(const StuckWorkers&) = delete;
    StuckWorkers& operator=(const StuckWorkers&) = delete;

private:
    const int m_count;
};

} // namespace vossik
