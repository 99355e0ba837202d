// What an actuator's base computes from its calibration.

#include "camera/devices/COisDevice.h"
#include "camera/devices/test/devices.h"
#include "camera/test/rig.h"

#include <gmock/gmock.h>

namespace {

using namespace camera::test;
using Mode = eLCAbsolutePositionSystemMode;

// An actuator with round calibration numbers, so that the expected results below can be worked out
// by hand. Its codes span 500 - 100 = 400.
struct Calibrated : Actuator {
    explicit Calibrated(CSMBusController* bus) : Actuator(bus) {
        FocusLimitsSet(100, 500);
        // Heights have eight fractional bits. This range is 300 - 44 = 256 wide, the linear one
        // below is 108 - (-20) = 128 wide, so a result tells which of the two was used.
        ClosedLoopFocusSearchLimitsSet(300 << 8, 44 << 8);
        linearGCOLTop_ = 108 << 8;
        // A negative height kept in an unsigned field: it has to be read back as signed, or the
        // range from -20 to 108 is lost.
        linearGCOLBottom_ = static_cast<std::uint32_t>(-20 * 256);
        // Together with the next value this makes 4 * 0.125 = 0.5 µm per code.
        vcmSensitivity_um_per_mA_ = 4.0f;
        afDriverSensitivity_mA_per_hwdac_ = 0.125f;
        sfr_inf_ChartDistance_mm_ = 1004.0f;
        peakInfDown_ = 200;
        // This lies below the lower focus limit of 100, so a position computed from it has to be
        // cut off at 0.
        infDown_ = 90;
        eflTemperatureCoe_ = 0.5f;
    }
    using Actuator::gravityZOverrideActive_, Actuator::gravityZOverrideValue_;
    using Actuator::neutralPosition_, Actuator::smbusCtrl_;
};

struct Actuators : Rig {
    void with_actuator(const std::function<void(Calibrated&)>& body) {
        run([&] {
            // The bus is declared first because the actuator keeps a pointer to it and has to be
            // destroyed before it.
            NoBus bus;
            Calibrated actuator(&bus);
            body(actuator);
        });
    }
};

TEST_F(Actuators, StepFromAKnownPositionAndStopAtInfinity) {
    with_actuator([](Calibrated& actuator) {
        // No position is known yet, so this move must leave nothing in the trace.
        actuator.MoveForward();
        actuator.CurrentPositionSet(4);
        actuator.MoveForward();
        // From 14 the steps of 10 lead to 4 and then to 0, since 4 - 10 would be negative. The
        // third finds the lens at 0 already and asks for nothing.
        for (int i = 0; i < 3; ++i)
            actuator.MoveBackward();
        EXPECT_EQ(actuator.trace, "14 4 0 ");
        EXPECT_EQ(report_of(actuator), "  ID: 0x00000c\n"
                                       "  Min position = 100, Max = 500, Step = 10\n"
                                       "  Slew Rate Control = YES\n"
                                       "  Reset position = 0\n"
                                       "  Current position = 0\n"
                                       "  Current DAC = 0\n");
    });
}

TEST_F(Actuators, TransferOverTheBusTheyAreSwitchedTo) {
    with_actuator([](Calibrated& actuator) {
        CSMBusController* const own = actuator.smbusCtrl_;
        NoBus other;
        actuator.IOControllerSet(&other);
        EXPECT_EQ(actuator.smbusCtrl_, &other);
        // The restore has to come before the end of this body, where the other bus dies while the
        // actuator lives on.
        actuator.IOControllerRestore();
        EXPECT_EQ(actuator.smbusCtrl_, own);
    });
}

TEST_F(Actuators, GravityIsOverriddenByOneGAtMost) {
    with_actuator([](Calibrated& actuator) {
        const auto state = [&] {
            return std::pair(actuator.gravityZOverrideValue_, actuator.gravityZOverrideActive_);
        };
        // 256 stands for 1 g. Values beyond it on either side are refused with 1 and leave the
        // state as it was.
        EXPECT_EQ(actuator.FocusGravityZOverride(true, 257), 1);
        EXPECT_EQ(actuator.FocusGravityZOverride(true, -257), 1);
        EXPECT_EQ(state(), std::pair(0.0f, false));
        EXPECT_EQ(actuator.FocusGravityZOverride(true, 128), 0);
        EXPECT_EQ(state(), std::pair(0.5f, true));
        // The first argument does not switch the override off: with false the value is still
        // taken, -256 / 256 = -1, and stays active.
        EXPECT_EQ(actuator.FocusGravityZOverride(false, -256), 0);
        EXPECT_EQ(state(), std::pair(-1.0f, true));
        // This ends the override but keeps its last value.
        actuator.UpdateZGravity(0, true);
        EXPECT_EQ(state(), std::pair(-1.0f, false));
    });
}

TEST_F(Actuators, ANeutralPositionThatCannotBeIsReplaced) {
    with_actuator([](Calibrated& actuator) {
        // Both ends, 5120 and 40960, are still accepted; one step outside gives 21760. The first
        // element names the pair type, to which the braced ones convert.
        for (const auto& [stored, answer] :
             {std::pair(5119u, 21760u), {5120, 5120}, {40960, 40960}, {40961, 21760}}) {
            actuator.neutralPosition_ = stored;
            EXPECT_EQ(actuator.ApsGetNeutralPositionValue(false), answer);
        }
    });
}

TEST_F(Actuators, ADistanceBecomesAPositionWithinTheModesRange) {
    with_actuator([](Calibrated& actuator) {
        // The distance is asked for as its reciprocal, 2^32 / 1024 = 4194304, and 0 becomes the
        // largest int. The height is then placed in the mode's range on a scale of 255: for mode
        // 1, (0 - 44) * 255 / 256 = -43.8, cut to -43; for mode 6, (44 + 20) * 255 / 128 = 127.5,
        // cut to 127.
        const struct {
            int distance, mode, height, position;
            const char* asked;
        } cases[] = {{256, 1, 44, 0, "16777216 "},
                     {1024, 1, 300, 255, "4194304 "},
                     {1024, 1, 0, -43, "4194304 "},
                     {1024, 6, 44, 127, "4194304 "},
                     {0, 2, 44, 0, "2147483647 "}};
        int found = -1;
        for (const auto& [distance, mode, height, position, asked] : cases) {
            actuator.height = height << 8;
            EXPECT_EQ(actuator.APSGetZLogicalFocusPosFromObjectDist(distance, Mode(mode), &found),
                      0);
            EXPECT_EQ(found, position);
            EXPECT_EQ(std::exchange(actuator.trace, ""), asked);
        }
        // Equal limits leave a range of zero width, which must give 0 and not a division by zero.
        actuator.ClosedLoopFocusSearchLimitsSet(44 << 8, 44 << 8);
        actuator.APSGetZLogicalFocusPosFromObjectDist(1, Mode(1), &found);
        EXPECT_EQ(found, 0) << "0 / 0";
        EXPECT_EQ(actuator.APSGetZLogicalFocusPosFromObjectDist(1, Mode(1), nullptr), 1);
    });
    EXPECT_THAT(log,
                testing::HasSubstr("Focus: APSGetZLogicalFocusPosFromObjectDist: Invalid NULL"));
}

TEST_F(Actuators, SensitivityComesFromCodesOrFromHeights) {
    with_actuator([](Calibrated& actuator) {
        // 400 codes of 0.5 µm spread over 256 steps make 0.78125 µm a step.
        constexpr float by_code = 0.5f * 400 / 256;
        // Indexed by mode, so a mode added to the enumeration needs an entry here. The heights
        // give 256 / 256 = 1, or 128 / 256 = 0.5 for mode 6 with its linear range.
        const float expected[] = {by_code, 1, by_code, 1, by_code, 1, 0.5f, 1, 1, by_code};
        for (unsigned mode = 0; mode < LC_APS_MODE_TOT; ++mode) {
            float sensitivity = 0;
            actuator.GetAFSensitivityUmPerFwDac(Mode(mode), &sensitivity);
            EXPECT_EQ(sensitivity, expected[mode]) << mode;
        }
    });
}

TEST_F(Actuators, DefaultPositionsFollowTheLensEquationAndStayInRange) {
    with_actuator([](Calibrated& actuator) {
        float offset, peak, infinity;
        // At 4 mm the chart's image is 16 µm behind the focal plane.
        actuator.GetDefaultFocusPositionInfo(4 << 16, 0.05f, 2.0f, &offset, &peak, &infinity);
        // The image of a chart at 1004 mm lies at 4 * 1004 / 1000 = 4.016 mm. The 0.05 mm are 50
        // µm, and the 2.0 is the travel in µm per step, so the offset is 17.
        EXPECT_NEAR(offset, (50 - 16) / 2.0f, 0.01f);
        // (200 - 100) / 400 of 256 steps.
        EXPECT_FLOAT_EQ(peak, 64);
        EXPECT_EQ(infinity, 0);
        // Now the codes have no width to divide by, and the positions must still end up within 0
        // to 255.
        actuator.FocusLimitsSet(90, 90);
        actuator.GetDefaultFocusPositionInfo(0, 0.05f, 2.0f, &offset, &peak, &infinity);
        EXPECT_EQ(std::tuple(offset, peak, infinity), std::tuple(0, 255, 255));

        // 0.5 per degree over 45 - 25 = 20 degrees is a shift of 10; the second call undoes the
        // first.
        EXPECT_EQ(actuator.CorrectForTempTo25(100, 45), 90);
        EXPECT_EQ(actuator.CorrectForTempFrom25(90, 45), 100);
    });
}

// The build stops here if COisDevice ever loses its last pure virtual method.
static_assert(std::is_abstract_v<COisDevice>, "a stabiliser has no default");

} // namespace
