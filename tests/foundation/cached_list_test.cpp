/*
 * Checks that a cached list is fresh up to and including one hour, and not when its time is
 * unknown.
 */
#include "foundation/cached_list.h"

#include <gtest/gtest.h>

using namespace vossik;
using namespace std::chrono_literals;

TEST(CachedList, IsFreshForAnHour) {
    const std::chrono::system_clock::time_point now(100h);
    const std::optional list = 1;
    EXPECT_EQ(freshCachedList(list, now - 1h, now), list);
    EXPECT_FALSE(freshCachedList(list, now - 1h - 1us, now));
    EXPECT_FALSE(freshCachedList(list, std::nullopt, now));
}
