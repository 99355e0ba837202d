// The voltage of the actuators' coils, against values worked out by hand.

#include "camera/filters/LensController/supply.h"

#include <gtest/gtest.h>

namespace lens {
namespace {

int code_on(std::uint32_t board, sDynamicVoltageCurrent wide, sDynamicVoltageCurrent tele,
            float temperature) {
    for (const SupplyRow& row : fiske_supplies)
        if (row.boards == camera::traits_of(board).lens_supply)
            return supply_code(row, {wide, tele}, temperature, 0.2f);
    // Real codes lie between 0 and 192, so -1 can't be taken for one.
    return -1;
}

TEST(LensSupply, FollowsTheCoilsCurrentsAndTheirWarmth) {
    EXPECT_EQ(code_on(194, {}, {}, 25), 0);
    // 683 counts are 0.100 A, which needs 1.682 V over 16.807 ohms; 0.3 V of headroom and 0.2 V of
    // margin make 2.182 V, 61 steps above 1.8 V.
    EXPECT_EQ(code_on(194, {0, 0, 683}, {}, 25), 61);
    EXPECT_EQ(code_on(195, {200, -300, 683}, {0, 0, 400}, 45), 94);
    EXPECT_EQ(code_on(194, {0, 0, -32768}, {}, 25), 192);
    EXPECT_EQ(code_on(197, {}, {}, 25), -1);
}

} // namespace
} // namespace lens
