/*
 * Checks the knob for tables, biases and both scales through Knob, which sets the level anew each
 * time, and once through the calculation alone, which goes on from the level left behind.
 */
#include "camera/filters/LuxAdaptiveCtrl/CLuxAdaptiveController.h"
#include "camera/system/test/board.h"

namespace camera::test {
namespace {

using LuxAdaptation = PoweredBoard;

TEST_F(LuxAdaptation, AKnobFollowsItsTableAndBias) {
    powered([](Configurator&) {
        CLuxAdaptiveController it("LUX_CTRL", nullptr);
        it.OperationOf(1) = {CLuxAdaptiveController::AUTO, 77};
        EXPECT_EQ(it.Knob(1, 100), 77) << "an empty table";

        sLATable table = {2, {64, 128}, {100, 200}};
        EXPECT_TRUE(it.SetLATable(1, &table) && it.SetLATable(0, &table));
        // More points than there is room for: the table with two must stay, as the cases below
        // rely on it.
        table.count = 9;
        EXPECT_FALSE(it.SetLATable(1, &table));
        EXPECT_EQ(it.Knob(0, 64), 128) << "manual";

        using enum sLATableBias::Type;
        // On the log scale 16 lux is level 64. With 16 added it is 80, a quarter of the way from
        // 64 to 128, so the knob is 100 + 25 = 125.
        const struct {
            std::uint16_t lux;
            sLATableBias bias;
            int knob;
        } cases[] = {{0, {}, 100},
                     {64, {}, 150},
                     {65535, {}, 200},
                     {16, {ADD_TO_LUX, 16}, 125},
                     {1, {ADD_TO_LUX, -16}, 100},
                     {8, {SCALE_LUX, 512}, 150},
                     {256, {SCALE_KNOB, 512}, 255},
                     {256, {SCALE_KNOB, 128}, 100},
                     {256, {ADD_TO_KNOB, -300}, 0}};
        for (const auto& [lux, bias, knob] : cases) {
            it.SetLABias(1, &bias);
            EXPECT_EQ(it.Knob(1, lux), knob) << lux << " " << bias.type;
        }

        it.SetLuxScale(LUX_SCALE_LINEAR);
        it.SetLABias(1, &cases[3].bias);
        EXPECT_EQ(it.Knob(1, 64), 125);
        // The level was left at 80, so adding 16 again gives 96, which is halfway.
        EXPECT_EQ(it.CalculateKnobFromCurrentLux(1), 150) << "the bias once more";
        EXPECT_THAT(info_of(it), HasSubstr("#1, lightLevel (128) => knobLevel (200)"));
    });
}

} // namespace
} // namespace camera::test
