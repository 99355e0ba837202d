/*
 * Checks saturate at its edges: truncation toward zero, both limits, infinity and not-a-number.
 */
#include "arch/saturate.h"

#include <cmath>
#include <cstdint>
#include <gtest/gtest.h>

using arch::saturate;

TEST(Saturate, TruncatesAndStopsAtTheLimits) {
    EXPECT_EQ(saturate<int>(-2.9), -2);
    EXPECT_EQ(saturate<int>(2147483648.0f), INT32_MAX);
    // The largest float below 2 to the 31; floats are 128 apart there, so it still fits.
    EXPECT_EQ(saturate<int>(2147483520.0f), 2147483520);
    EXPECT_EQ(saturate<int>(-INFINITY), INT32_MIN);
    EXPECT_EQ(saturate<int>(NAN), 0);
    EXPECT_EQ(saturate<std::uint32_t>(NAN), 0u);
    EXPECT_EQ(saturate<std::uint32_t>(1e10), UINT32_MAX);
    EXPECT_EQ(saturate<std::uint8_t>(-1.5f), 0);
    EXPECT_EQ(saturate<std::uint64_t>(0x1p64), UINT64_MAX);
}
