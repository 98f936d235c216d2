#include <algorithm>
#include <gtest/gtest.h>
#include <thread>
#include <vector>

namespace {

std::ptrdiff_t s_intact = 0;

struct Watched {
    int numbers[16];
    Watched() { std::ranges::fill(numbers, 7); }
    ~Watched() {
        // Takes the place of what was freed too early.
        const std::vector<std::vector<int>> others(50, std::vector<int>(24));
        s_intact = std::ranges::count(numbers, 7);
    }
};

} // namespace

// Qt keeps such variables in each thread that matches a regular expression.
TEST(ThreadVariables, AreWholeWhenTheirDestructorsRun) {
    std::thread([] {
        thread_local Watched watched;
        EXPECT_EQ(watched.numbers[0], 7);
    }).join();
    EXPECT_EQ(s_intact, 16);
}
