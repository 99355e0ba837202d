// The arithmetic against closed forms: what a lens at a known place would show.

#include "camera/drivers/FOCUS/position/PositionModel.h"
#include "camera/drivers/FOCUS/position/SensorTable.h"
#include "camera/drivers/FOCUS/position/StabiliserModel.h"
#include "camera/drivers/FOCUS/position/chips.h"
#include "camera/drivers/FOCUS/position/end_stop_clamp.h"
#include "camera/drivers/FOCUS/position/older_focus.h"
#include "camera/drivers/FOCUS/position/optics.h"
#include "camera/drivers/FOCUS/position/velocity_filter.h"

#include <cstring>
#include <gmock/gmock.h>
#include <numbers>
#include <random>

namespace focus {
namespace {

using testing::FloatNear;

// At 2.5 µm a mA and 6.82 codes a mA, a code moves the lens by 0.366 µm; without current it stands
// at 85 µm.
constexpr float codes_per_mA = 6.8233333f, sensitivity = 2.5f, rest = 85;

/// A module whose coil is straight and whose sensor bends a little.
sApsCalData module(std::uint8_t project) {
    sApsCalData it = {};
    it.CameraProject = project;
    it.vcmSensitivity = it.vcmSensitivityHighPrecision = sensitivity;
    it.vcmSensitivityInverse = 1 / sensitivity;
    // The current for a height, -34 + 0.4 h, and the height for a current, 85 + 2.5 I, undo each
    // other and have to be changed together.
    it.aps_vcm_c_mAum[0] = -rest / sensitivity;
    it.aps_vcm_c_mAum[1] = 1 / sensitivity;
    it.aps_vcm_c_ummA[0] = rest;
    it.aps_vcm_c_ummA[1] = sensitivity;
    it.pAps_B_zPos = rest;
    it.VCMSag_um = 60;
    it.Bottom_endStop_DAC = -400;
    it.Top_endStop_DAC = 900;
    it.aps_bottomEndStop_zPos = -60;
    it.aps_topEndStop_zPos = 430;
    it.linear_Bottom_Delta_DAC = -250;
    it.linear_Top_Delta_DAC = 700;
    // Counts to height: 170 + 0.25 x + 0.00001 x². This is the curve that counts_of inverts.
    it.APS_Delta_C[0] = 170;
    it.APS_Delta_C[1] = 0.25f;
    it.APS_Delta_C[2] = 1e-5f;
    it.APS_Lin_C[0] = 170;
    it.APS_Lin_C[1] = 0.25f;
    it.APS_Delta_A[0] = 2e-3f;
    it.APS_Delta_A[1] = 1e-6f;
    it.rho_Delta = 0.5f;
    it.beta_Delta = 0.8f;
    it.ApsInitialTemp_Delta = it.endstop_APS_Delta_temp = it.topEndStopTemp = 25;
    it.Bz_emCoupling_n_Delta = 0.05f;
    it.Bz_emCoupling_p_Delta = 0.03f;
    // The cast wraps -1000 to 64536; read as 16 signed bits it is -1000 again.
    it.endStopDriveA = it.endStopDriveB = static_cast<std::uint16_t>(-1000);
    for (float* set :
         {it.ois_inter_c, it.ois_inter_c_M, it.ois_inter_tele_c, it.ois_inter_tele_c_M}) {
        const float terms[] = {-300, 0.1f, 1e-3f, -0.05f, 5e-4f, -1e-3f};
        std::copy_n(terms, 6, set);
    }
    it.ois_inter_c_M[0] = it.ois_inter_tele_c_M[0] = 300;
    it.ois_inter_c_M[1] = it.ois_inter_tele_c_M[1] = 0.2f;
    it.ois_inter_b1 = 2e-3f;
    it.EFL = 4 << 16;
    return it;
}

/// What the sensor would count, from a height to a reading.
float counts_of(const PositionModel& model, float height, float temperature,
                const PositionModel::Surroundings& around) {
    const sApsCalData& it = model.Data();
    // Solves the record's parabola for the counts: a height of 170 gives 0, the stop at -60 gives
    // about -957.
    const float x =
        quadratic_root(it.APS_Delta_C[0] - height, it.APS_Delta_C[1], it.APS_Delta_C[2]);
    const float warmer = temperature - it.ApsInitialTemp_Delta;
    // Warmth adds 0.8 counts a degree at any height and a part that depends on the height: 15
    // degrees add 12 counts and, at -60 µm, take off 0.9.
    return x + warmer * it.beta_Delta +
           warmer * it.rho_Delta * height * (it.APS_Delta_A[0] + height * it.APS_Delta_A[1]) +
           model.Disturb(around).Sum();
}

struct Chips : testing::TestWithParam<const PositionChip*> {
    PositionModel model{*GetParam()};
};
INSTANTIATE_TEST_SUITE_P(All, Chips, testing::Values(&ad5843_position, &ad5844_position));

TEST_P(Chips, SeeTheLensWhateverStandsAroundIt) {
    std::mt19937 random(1);
    const auto any = [&](float from, float to) {
        return std::uniform_real_distribution<float>(from, to)(random);
    };
    for (const std::uint8_t project : {25, 36}) {
        sApsCalData data = module(project);
        data.endstop_MI_Delta = -1000;
        model.Calibrate(data);
        float last = 0;
        for (int i = 0; i < 2000; ++i) {
            const float height = any(-40, 420), temperature = any(-10, 65);
            PositionModel::Surroundings around = {.code = static_cast<int>(any(-1023, 1023)),
                                                  .x = any(-100, 100),
                                                  .y = any(-100, 100),
                                                  .driveX = static_cast<int>(any(-700, 700)),
                                                  .driveY = static_cast<int>(any(-700, 700)),
                                                  .height = height};
            const float counts = counts_of(model, height, temperature, around);
            // The list is built before the loop runs, so its first entry is the height from the
            // round before, which may be hundreds of µm off. The 0 makes the second pass use last,
            // which the first pass has just updated.
            for (const float known : {last, 0.0f}) { // the second reading knows the first's height
                around.height = known != 0 ? known : last;
                last = model.HeightOf(counts - model.Disturb(around).Sum(), temperature, {}, false)
                           .height;
            }
            ASSERT_NEAR(last, height, 0.5) << int{project} << " at " << temperature;
        }
    }
}

TEST_P(Chips, KnowHowFarASensorHasShifted) {
    sApsCalData data = module(25);
    // counts_of needs the model's record and disturbance, so this calibration comes before the
    // stop's reading can be made up; the second one then takes that reading in.
    model.Calibrate(data);
    const PositionModel::Surroundings factory = {.code = -1000},
                                      field = {.code = -1010, .x = 40, .y = -30};
    data.endstop_MI_Delta = static_cast<std::int16_t>(counts_of(model, -60, 25, factory));
    model.Calibrate(data);
    // At -957 counts the curve rises 0.23 µm a count, and the cast above cuts off less than one
    // count.
    EXPECT_NEAR(model.BottomStop(), -60, 0.3);
    // Besides the 20 counts, temperature, code and stabiliser differ from the factory's; only the
    // 20 may be reported as a shift.
    const float shifted = counts_of(model, -60, 40, field) + 20;
    EXPECT_NEAR(model.ShiftAtStop(shifted, 40, field), 20, 1.5);
}

TEST_P(Chips, PredictTheHeightOfACodeUnderGravity) {
    model.Calibrate(module(25));
    const CoilModel& coil = model.Lens();
    for (const float gravity : {1.0f, 0.0f, -1.0f})
        for (const int code : {-900, -300, 0, 500, 800}) {
            // Gravity moves the lens by up to 60 µm: code 0 gives 85, 115 and 145 µm for 1, 0 and
            // -1. Code -900 would lead to -245 µm at gravity 1, so the stop at -60 holds it.
            const float height = std::clamp(
                rest + code / codes_per_mA * sensitivity + (1 - gravity) * 30, -60.0f, 430.0f);
            EXPECT_NEAR(coil.HeightOf(code, gravity).height, height, 0.1) << code << ' ' << gravity;
        }
    EXPECT_EQ(coil.HeightOf(-900, 1).status, 1) << "at the stop";
    EXPECT_EQ(coil.HeightOf(300, 1).status, 0);
}

TEST_P(Chips, SearchWithinTheStops) {
    CodeWindow window;
    sApsCalData data = module(36);
    data.infdPeak = 900;
    data.mcupPeak = 1600;
    data.linear_zLaser_BottomLin = 10 << 8;
    data.linear_zLaser_TopLin = 330 << 8;
    model.Calibrate(data);
    // Makes up readings for the stops and the ends of the linear range. The model has to be
    // calibrated before this is called, and again once the readings are stored.
    const auto counts = [&](float height) {
        return static_cast<std::int16_t>(counts_of(model, height, 25, {}));
    };
    data.linearBottomRaw = counts(10);
    data.linearTopRaw = counts(330);
    data.endstop_MI_Delta = counts(-60);
    data.topEndStopRaw = counts(430);
    data.linearBottomTemp = data.linearTopTemp = 25;
    model.Calibrate(data);
    model.Search(window);
    for (const PositionModel::Range range : {model.OpenLoop(), model.Linear()}) {
        EXPECT_LT(range.bottom, 20);
        EXPECT_GT(range.top, 250);
    }
    EXPECT_GE(model.OpenLoop().bottom, -60 + 15);
    EXPECT_LE(model.OpenLoop().top, 430 - 5);

    // An older memory doesn't say where the upper stop is, and zeros are no place for it.
    data.topEndStopRaw = 0;
    data.topEndStopTemp = data.aps_topEndStop_zPos = 0;
    model.Calibrate(data);
    model.Search(window);
    // The linear range was recorded up to 330 µm; a stop believed to be at 0 would have pulled its
    // top far below that.
    EXPECT_GT(model.Linear().top, 320);
}

/// Any bytes at all may stand in a module's memory.
TEST_P(Chips, BearEveryRecord) {
    // There are no expectations: the test passes if the calls return for whatever numbers the
    // bytes form, infinities and NaNs included.
    std::mt19937 random(2);
    for (int i = 0; i < 3000; ++i) {
        sApsCalData data = {};
        auto* bytes = reinterpret_cast<std::uint8_t*>(&data);
        // The first record stays all zeros. In the others at least a quarter or so of the bytes
        // are 0, which makes fields that count as missing more frequent.
        for (std::size_t at = 0; i != 0 && at < sizeof(data); ++at)
            bytes[at] = random() % 4 == 0 ? 0 : static_cast<std::uint8_t>(random());
        model.Calibrate(data);
        CodeWindow window;
        // Low is at most 2047 and high at least 2047, so Span is 1 or more and can be divided by.
        window.Limit(static_cast<std::uint16_t>(random() % 2048),
                     static_cast<std::uint16_t>(2047 + random() % 60000));
        window.Calibrate(model.Chip(), model.ModuleRow(), data);
        window.Follow(1);
        window.Hold(static_cast<int>(random() % 4096), 1);
        window.OpenLoopPosition(100, 0);
        model.Search(window);
        Optics optics(model.Chip());
        optics.Calibrate(data);
        optics.ObjectDistance(optics.ImageDistance(1000), 20);
        optics.HeightForObject(static_cast<int>(random()), 20);
        optics.HeightOfImage(static_cast<int>(random()));
        optics.Hyperfocal(static_cast<int>(random()));
        optics.Distortion(static_cast<int>(random()), static_cast<int>(random()));
    }
}

/// One sensor of the oldest modules against its polynomials, through which the table's steps are
/// small enough.
TEST(SensorTable, HasTheHeightOfThePolynomials) {
    std::mt19937 random(3);
    const auto any = [&](int from, int to) {
        return static_cast<std::int16_t>(std::uniform_int_distribution(from, to)(random));
    };
    for (int module = 0; module < 20; ++module) {
        sApsSensorModel it = {};
        // These are 47 to 125 µm at 0 counts and 0.24 to 0.49 µm a count, with bends small enough
        // that the curve keeps rising over the counts that are tried.
        const int most[] = {8000, 8000, 400, 40}, least[] = {3000, 4000, -400, -40};
        const int fading[] = {2000, 400, 40};
        for (int i = 0; i < 4; ++i)
            it.C[i] = any(least[i], most[i]);
        for (int i = 0; i < 3; ++i)
            it.A[i] = any(-fading[i], fading[i]);
        it.chi = any(-5, 5);
        it.beta = any(-200, 200);
        it.d2 = any(-10, 10);
        it.lambda = any(-1, 1);
        it.rho = any(-2000, 2000);
        it.ApsInitialTemp = any(20 << 8, 30 << 8);
        it.spare38 = any(-300, 300);
        SensorTable sensor;
        sensor.Calibrate(it);
        // The record's integers are fixed point numbers: 6, 14, 24 and 32 fraction bits for the
        // terms from the constant to the cube.
        const auto height = [&it](double x) {
            return it.C[0] / 64.0 + x * it.C[1] / 16384 + x * x * it.C[2] / (1 << 24) +
                   x * x * x * it.C[3] / 4294967296.0;
        };
        const auto gain = [&it](double z) {
            return z * it.A[0] / 1024 + z * z * it.A[1] / (1 << 22) +
                   z * z * z * it.A[2] / (1 << 30);
        };
        for (int i = 0; i < 200; ++i) {
            const int counts = any(-900, 900), celsius = any(-10, 65);
            if (height(counts) < -80 || height(counts) > 420) continue; // no lens goes there
            const double voltage = it.spare38 / -256.0,
                         warmer = celsius - it.ApsInitialTemp / 256.0;
            const double x = counts - it.chi * voltage - it.beta / 256.0 * warmer -
                             it.d2 / 4096.0 * warmer * warmer;
            // The gain is taken at the height that follows from the shifted counts alone, and
            // corrects them in one step, without iterating.
            const double g = gain(height(x));
            const double corrected = x - g * voltage * it.lambda - g * warmer * it.rho / (1 << 20);
            ASSERT_NEAR(
                sensor.HeightOf(static_cast<float>(counts), static_cast<float>(celsius)).height,
                height(corrected), 0.01);
        }
    }
    SensorTable straight;
    sApsSensorModel slope = {};
    // One µm a count, so height and counts are equal, and even at 1e9 the result is right only if
    // the table's ends go on as straight lines.
    slope.C[1] = 1 << 14;
    straight.Calibrate(slope);
    for (const float counts : {-1e9f, -2100.0f, 2100.0f, 1e9f})
        EXPECT_FLOAT_EQ(straight.HeightOf(counts, 0).height, counts) << "beyond the table";
}

TEST(CodeWindow, FollowsGravityAndNeverLeavesItsLimits) {
    sApsCalData data = module(35);
    // Focusing at 100 mm takes about 455 of the 1000 codes between the peaks set below, which
    // leaves something to cut off at macro.
    data.macroLimitDistance = 100;
    data.infdPeak = 900;
    data.mcupPeak = 1900;
    CodeWindow window;
    window.Calibrate(ad5843_position, module_of(ad5843_position, 36), data);
    EXPECT_GT(window.infinity, 700);
    EXPECT_LT(window.macro, 2047);
    const struct {
        float gravity;
        int infinity, macro;
    } cases[] = {{-1, 0, window.macro},
                 {-3, 0, window.macro},
                 {1, window.infinity, 2047},
                 {3, window.infinity, 2047},
                 {0, window.infinity / 2, (window.macro + 2047) / 2}};
    for (const auto& [gravity, infinity, macro] : cases) {
        // Gravity beyond 1 g counts as 1 g, and at 0 each limit lies halfway between its two ends.
        window.Follow(gravity);
        EXPECT_EQ(std::pair(int{window.gravityInfinity}, int{window.gravityMacro}),
                  std::pair(infinity, macro))
            << gravity;
    }
    data.macroLimitDistance = 0;
    window.Calibrate(ad5843_position, module_of(ad5843_position, 36), data);
    EXPECT_EQ(std::pair(int{window.infinity}, int{window.macro}), std::pair(0, 2047));
    // 255 * 2048 / 256 = 2040, not 2047: the last position still covers eight codes.
    EXPECT_EQ(window.CodeOf(255), 2040);
}

TEST(EndStopClamp, LearnsAStopOnce) {
    constexpr int um = 256, wanted = -60 * um;
    EndStopClamp clamp;
    // While it is off, even targets outside the bounds pass, and the filter and counters stay
    // untouched.
    EXPECT_EQ(clamp.Hold(-500 * um, 0), -500 * um) << "off";
    clamp.ModeSet(EndStopClamp::learning);
    const int before = clamp.Bottom();
    for (int call = 1; call <= 300; ++call) {
        clamp.Hold(wanted, std::max(wanted, -30 * um)); // the lens hits a stop at -30 µm
        // The second call sees the jump to -60 µm and resets the count, the 32nd is the thirtieth
        // at rest and opens the window, the 33rd learns. From then on the bound must stay, though
        // the target is now held at -20 µm.
        EXPECT_NEAR(clamp.Bottom(), call < 33 ? before : -20 * um, um / 4) << call;
    }
}

TEST(EndStopClamp, BelievesNoLongTravel) {
    constexpr int um = 256;
    for (const int longest : {400, 1000}) {
        EndStopClamp clamp(10, longest);
        clamp.ModeSet(EndStopClamp::learning);
        for (int call = 1; call <= 60; ++call)
            clamp.Hold(460 * um, 430 * um);
        // The lens stops at 430 µm. Counted from the bottom bound of -110 plus the margin of 10, a
        // travel of 400 ends at 300 µm, so that stop isn't believed and 470 stays; 1000 reaches
        // 900, and the top becomes 430 - 10.
        EXPECT_NEAR(clamp.Top(), (longest == 400 ? 470 : 420) * um, um / 4);
    }
}

TEST(StabiliserModel, ReachesAPlaceAndRestsWithoutARecord) {
    constexpr float pi = std::numbers::pi_v<float>;
    sOisCalData data = {};
    data.micronsToB[0] = 4330;
    data.micronsToB[1] = 4361;
    // With 135 and 225 degrees the two axes are at right angles to each other and diagonal to x
    // and y.
    data.radiansFromXtoB[0] = 0.75f * pi;
    data.radiansFromXtoB[1] = 1.25f * pi;
    StabiliserModel model;
    model.Calibrate(data, StabiliserModel::Bends::never);
    const Pair codes = model.CodesFor({10 * 256, -20 * 256}, false, 2046);
    const Pair place = model.PlaceOfCodes(codes);
    EXPECT_NEAR(place.x, 10 * 256, 30);
    EXPECT_NEAR(place.y, -20 * 256, 30);

    // Codes go to a place and back, so the wanted pair can be written in codes and the result
    // shows what the limits took away.
    const auto limited = [&](Pair wanted, bool boost, int budget) {
        const Pair it = model.CodesFor(model.PlaceOfCodes(wanted), boost, budget);
        return std::pair(std::round(it.x), std::round(it.y));
    };
    EXPECT_EQ(limited({800, -900}, false, 2046), std::pair(784.0f, -784.0f));
    EXPECT_EQ(limited({1100, 1100}, true, 2046), std::pair(1023.0f, 1023.0f));
    const auto [x, y] = limited({800.5f, 600.5f}, true, 1000);
    // 1401 codes don't fit a budget of 1000. Both shrink by the same factor, to 571.4 and 428.6,
    // and lose their fractions, so the sum of 999 stays within it.
    EXPECT_EQ(std::pair(x, y), std::pair(571.0f, 428.0f));

    // An empty record gives no scale, so codes and place have to come out as plain zeros whatever
    // is asked for.
    model.Calibrate({}, StabiliserModel::Bends::crosswise);
    const Pair still = model.CodesFor({5000, 5000}, true, 2046),
               centre = model.PlaceOf({300, -300});
    EXPECT_EQ(std::tuple(still.x, still.y, centre.x, centre.y), std::tuple(0, 0, 0, 0));
}

/// Each kind of module was focused in its own way, on a lens whose focus is at 100 µm.
TEST(InfinityFocus, IsTheSameHoweverItWasMeasured) {
    // The chart at 2000 mm has its image at 4.008 mm, 8 µm behind that of infinity, so the lens
    // stands at 108 µm when the chart is sharp.
    constexpr float focal = 4, chart = 2000, image = 1 / (1 / focal - 1 / chart);
    constexpr auto height_of = [](float distance) {
        return 100 + 1000 * (1 / (1 / focal - 1 / distance) - focal);
    };
    sApsCalData data = {};
    data.APS_Delta_C[1] = 1; // a count is a µm
    data.APS_West.C[1] = data.APS_East.C[1] = 1 << 14;
    data.ApsAuxFloat = data.PFL_chart_distance = chart;
    data.unnamed236[0] = data.SingleModulePFL = image;
    data.unnamed236[1] = focal * 65536;
    data.PFL_zEstimate = 100;
    // The second chart has distance 0 and must drop out of the average.
    const float distances[] = {400, 0, 1000, 1500, 2000};
    for (unsigned i = 0; i < 5; ++i) {
        data.AFCalDistance[i] = distances[i];
        data.AFCalZPos[i] = distances[i] != 0 ? height_of(distances[i]) : 0;
    }
    // The rows go through the branches in turn: a chart seen by the tables, a chart seen by the
    // difference, the estimate of build 0x30, the average over charts, and infinity seen by the
    // tables with either option.
    const struct {
        std::uint8_t version, build, option;
        float seen; ///< µm
    } modules[] = {{10, 0x40, 0, height_of(chart)},
                   {22, 0x40, 1 << 6, height_of(chart)},
                   {13, 0x30, 0, 0},
                   {13, 0x20, 1 << 6, 0},
                   {13, 0x50, 0, 100},
                   {13, 0x50, 1 << 6, 100}};
    for (const auto& [version, build, option, seen] : modules) {
        data.ProjectVersion = version;
        data.CameraBuild = build;
        data.apsCalibrationOption = option;
        // The chart's branch overwrites both focal lengths, so each round sets them again.
        data.aps_EFL = data.EFL = 4 << 16;
        data.PFL_raw = data.aps_W_ADC_PFL = data.aps_E_ADC_PFL =
            static_cast<std::int16_t>(std::lround(seen));
        PositionModel difference(ad5842_position);
        difference.Calibrate(data);
        TwoSensorModel sensors(ad5842_position);
        sensors.Calibrate(data);
        const InfinityFocus it = infinity_focus(data, difference, sensors);
        // 4000 µm of image less a height of 100, or 4008 less 108, is 3900.
        EXPECT_NEAR(it.offset / 256.0, 3900, 0.6) << int{version} << ' ' << int{build};
        EXPECT_NEAR(it.focalLength / 65536.0, focal, 0.001);
    }
}

TEST(Optics, FollowTheThinLens) {
    for (const PositionChip* chip : {&ad5843_position, &ad5844_position}) {
        sApsCalData data = module(23);
        constexpr float focal = 4;
        const float distances[] = {300, 500, 1000, 5000};
        for (int i = 0; i < 4;
             ++i) { // the lens's zero is 20 µm nearer to the sensor than its focus
            data.AFCalDistance[i] = distances[i];
            // The offset is then 4000 - 20 = 3980 µm for each chart, and so is their average.
            data.AFCalZPos[i] = 1000 * (1 / (1 / focal - 1 / distances[i]) - focal + 0.02f);
        }
        Optics optics(*chip);
        optics.Calibrate(data);
        for (const float distance : {300.0f, 2000.0f}) { // mm
            const float height = 1000 * (1 / (1 / focal - 1 / distance) - focal + 0.02f);
            const int reciprocal = static_cast<int>((1 << 24) / (distance / 10));
            EXPECT_NEAR(optics.HeightForObject(reciprocal, 0) / 256.0, height, 0.2);
            const int image = optics.ImageDistance(static_cast<int>(height * 256));
            EXPECT_NEAR(optics.ObjectDistance(image, 0) / 256.0, distance / 10, distance / 1000);
        }
        data.EFL = 0;
        optics.Calibrate(data);
        // With no measured focal length the module's own is used, which has to be more than 3 mm.
        EXPECT_GT(optics.FocalLength(0), 3 << 16) << "the nominal one";
    }
}

} // namespace
} // namespace focus
