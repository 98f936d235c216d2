#include "tests/support/seeded_random.h"

#include <gtest/gtest.h>

using namespace vossik;

TEST(Random, StaysInItsBoundsAndReachesThem) {
    SeededRandom random(1);
    std::array<int, 3> seen{};
    for (int i = 0; i < 3000; ++i)
        ++seen.at(random.below(3));
    for (const int count : seen)
        EXPECT_NEAR(count, 1000, 150);
    double lowest = 1, highest = 0;
    for (int i = 0; i < 3000; ++i) {
        const double value = random.fraction();
        lowest = std::min(lowest, value);
        highest = std::max(highest, value);
    }
    EXPECT_TRUE(lowest >= 0 && lowest < 0.01 && highest > 0.99 && highest < 1);
    EXPECT_EQ(SeededRandom(7).bytes(40), SeededRandom(7).bytes(40));
}

TEST(Random, SecureBytesDiffer) {
    SecureRandom random;
    EXPECT_EQ(random.bytes(32).size(), 32);
    EXPECT_NE(random.bytes(32), random.bytes(32));
}
