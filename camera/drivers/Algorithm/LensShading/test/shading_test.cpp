/*
 * Checks `Shader` from the host's records to the finished table. The fixture keeps one shader and
 * one record; `make` fills the record, `applied` reads its table as the hardware would, and the
 * tests compare that with the formulas of the ideal lens. `see` closes the loop: it works out the
 * statistics that the last table would give under a lamp and hands them to `als`, whose choice
 * shows in later tables. Tests of the light therefore need `als` enabled, and usually a profile
 * set, before the first `see`.
 */
#include "camera/drivers/Algorithm/CInterpolation.h"
#include "camera/drivers/Algorithm/LensShading/Shader.h"
#include "camera/drivers/Algorithm/LensShading/test/grids.h"
#include "pellum/objects/CLogger.h"

#include <cstring>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <random>

static int complaints = 0;
// Defined here so that a test can count the messages: it sets `complaints` to 0 and looks at it
// afterwards.
int CLogger::Print(const char*, ...) { return ++complaints; }

namespace {

using namespace shading_test;
using Light = lsc::Shader::Light;

// These fix the order of the four values: the first belongs to x = 0, y = 8 and the last to x = 8,
// y = 0. The middle is the mean of all four, 600 / 4 = 150.
static_assert(CInterpolation::BilinearInterpolate({0, 100, 200, 300}, {0, 0, 8, 8}, 0, 8) == 0);
static_assert(CInterpolation::BilinearInterpolate({0, 100, 200, 300}, {0, 0, 8, 8}, 8, 0) == 300);
static_assert(CInterpolation::BilinearInterpolate({0, 100, 200, 300}, {0, 0, 8, 8}, 4, 4) == 150);
// A rectangle without width gives 0 instead of a division by zero.
static_assert(CInterpolation::BilinearInterpolate({9, 9, 9, 9}, {3, 0, 3, 8}, 3, 4) == 0);

/// What the hardware makes of a table, at a pixel of its picture.
double applied(const uLensShadingConfiguration& config, std::size_t plane, double x, double y) {
    // Each row of nodes takes two lines of the table, laid out like the colour filter: R and GR
    // alternate in the first, GB and B in the second. `tableSize` is the length of one line in
    // bytes, and 8192 stands for a gain of 1.
    constexpr int line_of[] = {0, 1, 0, 1}, side_of[] = {1, 0, 0, 1};
    const auto node = [&](int column, int row) {
        const auto* const line = reinterpret_cast<const std::uint16_t*>(
            config.tableAddress + (2 * row + line_of[plane]) * config.tableSize);
        return line[2 * column + side_of[plane]] / 8192.0;
    };
    // Intervals are stored less one and count pairs of pixels. With 62 stored, nodes are 126
    // pixels apart, so pixel 189 at offset 0 lies at 1.5, halfway between nodes 1 and 2.
    x = (x + config.offsetX) / (2 * (config.intervalX + 1));
    y = (y + config.offsetY) / (2 * (config.intervalY + 1));
    const auto along = [&](int row) {
        return std::lerp(node(int(x), row), node(int(x) + 1, row), x - int(x));
    };
    return std::lerp(along(int(y)), along(int(y) + 1), y - int(y));
}

struct Shading : testing::Test {
    // Makes a first table as well, since `see` reads the record's table before it makes another.
    Shading() {
        EXPECT_TRUE(shader->SetCalibration(*calibration()));
        EXPECT_TRUE(shader->SetCrop(whole_sensor()));
        state.strength = 256;
        state.cct = 4000;
        make();
    }
    // Takes the search's state from `als` first, so a history that a test has written into `state`
    // is lost here; such tests call `shader->Make` themselves. The result refers to the record and
    // changes with the next call, so a test that compares two tables copies the first.
    const uLensShadingConfiguration& make(Light light = Light::now) {
        state.als2 = als.getALS2state();
        shader->Make(*record, light);
        return record->config;
    }
    /// A frame of a grey wall under a lamp. The next table is made before its statistics come.
    void see(int lamp) {
        // One sample from the middle of each 126 pixel square, 32 by 24, with three colours each.
        // The wall's light is weakened by the lens and raised by the table, so a fitting table
        // gives 20000 everywhere. Under lamp 2 a table without its correction leaves red in the
        // corner at 20000 / 1.08 = 18518.
        std::vector<std::uint16_t> thumbnail;
        for (int y = 63; y < height; y += 126)
            for (int x = 63; x < width; x += 126)
                for (const std::size_t plane : {LS_PLANE_R, LS_PLANE_GR, LS_PLANE_B})
                    thumbnail.push_back(20000 * applied(record->config, plane, x, y) /
                                        gain_at(plane, x, y) /
                                        (plane == LS_PLANE_R ? lamp_gain(lamp, x, y) : 1));
        make();
        ASSERT_TRUE(als.prepareThumbnailGainMaps({width, height, 126, 126, 0, 0, 65536, 65536}));
        if (als.WaitsForThumbnail()) als.TakeThumbnail(thumbnail, 3, level, 256);
    }

    // Must stay ahead of `als` and `state`, which are bound to parts of these two objects.
    std::unique_ptr<lsc::Shader> shader = std::make_unique<lsc::Shader>();
    std::unique_ptr<sLensShadingMeta> record = std::make_unique<sLensShadingMeta>();
    CAdaptiveLS2& als = shader->als;
    sLSCState& state = record->state;
    std::uint32_t level = 500;
};

TEST_F(Shading, EveryGeometryComesOutFlat) {
    sLSParamsCropped video = whole_sensor(1), halved = whole_sensor();
    // Leaves out 378 lines above and as many below: 378 + 2268 + 378 = 3024. The crop counts
    // sensor pixels, the picture half as many.
    video.cropY = 378;
    video.cropSize.height = 2268;
    video.sensorRect.height = video.rawSize.height = 1134;
    halved.halfGrid = 1;
    const struct {
        sLSParamsCropped crop;
        double left, top, across, down; // the picture's pixels on the sensor
        int width, height;
    } cases[] = {{whole_sensor(), 0, 0, 1, 1, width, height},
                 {video, 0, 378, 2, 2, width / 2, 1134},
                 {halved, 0, 0, 2, 1, width / 2, height},
                 {zoomed(), width / 4, height / 4, 1.5, 1.5, 1344, 1008}};
    for (const auto& it : cases)
        for (const std::uint32_t mode : {0, 1}) {
            ASSERT_TRUE(shader->SetCrop(it.crop));
            shader->SetMode(eLSMode{mode});
            const uLensShadingConfiguration config = make();
            // What normalisation has taken out is multiplied back in, so both modes are held to
            // the same lens.
            const double norm = record->profile.layout.normGain / 8192.0;
            EXPECT_EQ(norm > 1, mode == 1);
            // The steps fall just short of a seventh, so that the eighth sample comes close to the
            // far edge: 4032 / 7 - 1 = 575, and 7 * 575 = 4025.
            for (std::size_t plane = 0; plane < LS_PLANE_TOT; ++plane)
                for (int y = 0; y < it.height; y += it.height / 7 - 1)
                    for (int x = 0; x < it.width; x += it.width / 7 - 1)
                        ASSERT_NEAR(
                            norm * applied(config, plane, x, y) /
                                gain_at(plane, it.left + x * it.across, it.top + y * it.down),
                            1, 0.015)
                            << it.width << ": " << x << ", " << y;
            // Pixel 300 of a halved line is pixel 600 of a whole one, and both must get the same
            // gain.
            EXPECT_NEAR(applied(record->for_whole_lines(), LS_PLANE_R, 300 << it.crop.halfGrid, 60),
                        applied(config, LS_PLANE_R, 300, 60), 1e-9);

            alignas(8) static std::byte table[LSC_TABLE_SIZE];
            const auto still = shader->MakeStill(state, false, table);
            EXPECT_EQ(still.normGain, record->profile.layout.normGain);
            EXPECT_EQ(applied(still.config, LS_PLANE_R, 50, 60),
                      applied(config, LS_PLANE_R, 50, 60));
        }
}

TEST_F(Shading, ATightGridOfOddIntervalsReachesTheEdgesOfABinnedPicture) {
    // The nodes are 2 * 63 = 126 sensor pixels apart, thus 63 in the binned picture. The
    // hardware's distances are even, so the grid can't be taken over as it is. The two points lie
    // on the right and the bottom edge, where a grid that is too short would show.
    ASSERT_TRUE(shader->SetCalibration(*calibration(33, 25)) && shader->SetCrop(whole_sensor(1)));
    const uLensShadingConfiguration& config = make();
    for (const auto& [x, y] : {std::pair{width / 2 - 1, height / 4}, {width / 4, height / 2 - 1}})
        EXPECT_NEAR(applied(config, LS_PLANE_GR, x, y) / gain_at(LS_PLANE_GR, 2 * x, 2 * y), 1,
                    0.07);
}

TEST_F(Shading, AGridThatWasMeasuredOnABinnedPictureFitsEachMode) {
    const auto middle = [](std::uint16_t w, std::uint16_t h, std::uint16_t binning) {
        sLSParamsCropped it = whole_sensor(binning);
        // Centres the crop: for 2268 lines, (3024 - 2268) / 2 = 378.
        it.cropX = std::uint32_t(width - w) / 2, it.cropY = std::uint32_t(height - h) / 2;
        it.cropSize = {w, h};
        it.sensorRect.width = it.rawSize.width = std::uint16_t(w >> binning);
        it.sensorRect.height = it.rawSize.height = std::uint16_t(h >> binning);
        return it;
    };
    // Not every mode leaves out as much behind the picture as before it.
    sLSParamsCropped uneven = middle(width, 2268, 0);
    // Now 376 lines are left out before the picture and 380 behind it.
    uneven.cropY -= 2;
    const auto small = calibration();
    // The same lens with size and intervals halved, 126 to 63, while the gains stay. The tables
    // must get the geometry that the large calibration gives.
    small->lsCalibWidth /= 2, small->lsCalibHeight /= 2;
    for (sLSCChannel* const grid :
         {&small->channelGR, &small->channelGB, &small->channelR, &small->channelB})
        grid->gridIntervalX /= 2, grid->gridIntervalY /= 2;
    for (const sLSParamsCropped& crop : {whole_sensor(), whole_sensor(1), middle(width, 2268, 0),
                                         middle(3840, 2880, 0), middle(1280, 720, 0), uneven}) {
        ASSERT_TRUE(shader->SetCalibration(*calibration()) && shader->SetCrop(crop));
        const uLensShadingConfiguration large = make();
        ASSERT_TRUE(shader->SetCalibration(*small));
        complaints = 0;
        const uLensShadingConfiguration& it = make();
        // Of these crops only the one 1280 wide is narrower than the small calibration's 2016, so
        // that is the one held to silence below.
        EXPECT_THAT(
            (std::array{it.intervalX, it.intervalY, it.offsetX, it.offsetY}),
            testing::ElementsAre(large.intervalX, large.intervalY, large.offsetX, large.offsetY));
        // Each profile of a long film would repeat them.
        EXPECT_TRUE(complaints == 0 || crop.cropSize.width > small->lsCalibWidth);
    }
}

TEST_F(Shading, StrengthLeavesLightOutButKeepsTheColours) {
    // Strength counts in 256ths of what the lens loses: 128 leaves 1 + 128 / 256 = 1.5 in green's
    // corner, and 999 acts like 256. Red keeps its 2.2 / 2 = 1.1 times green at each strength, and
    // the base profile ignores strength.
    for (const auto& [strength, corner] : {std::pair{256, 2.0}, {128, 1.5}, {0, 1.0}, {999, 2.0}}) {
        state.strength = strength;
        EXPECT_EQ(applied(make(), LS_PLANE_GR, 0, 0), corner);
        EXPECT_NEAR(applied(record->config, LS_PLANE_R, 0, 0), 1.1 * corner, 0.001);
        EXPECT_EQ(applied(record->baseConfig, LS_PLANE_GR, 0, 0), 2);
    }
    EXPECT_NEAR(record->profile.layout.smallestRatios[2] / double(1 << 29), 1 / 1.1, 0.001);
    // When normalised, the largest gain ends at 1 / 1.1 = 0.909 and not at 1, which leaves room
    // for a tenth more.
    const auto plain = shader->ls.GetLSParamsCroppedImage(whole_sensor(), true, record->table[0]);
    EXPECT_NEAR(applied(plain, LS_PLANE_R, 0, 0), 1 / 1.1, 0.001);
}

TEST_F(Shading, NormalisationDividesByWhatItReports) {
    // In the corner the planes have 2, 2, 2.2 and 1.9. The split divides by the smallest, so green
    // keeps 2 / 1.9 = 1.053; the other two divide by 2.2 and leave 0.909. A selection of 9
    // switches normalisation off, even with the split on.
    const struct {
        bool split;
        std::uint32_t select;
        eLSCNormalizationType type;
        double divisor; // in the corner
    } cases[] = {{false, 0, LSC_NORM_NONE, 1},
                 {true, 0, LSC_NORM_NODE_MIN, 1.9},
                 {false, 1, LSC_NORM_NODE_MAX, 2.2},
                 {false, 3, LSC_NORM_GLOBAL, 2.2},
                 {true, 9, LSC_NORM_NONE, 1}};
    for (const auto& it : cases) {
        state.split = it.split;
        state.normSelect = eLSNormSelect{it.select};
        EXPECT_NEAR(applied(make(), LS_PLANE_GR, 0, 0), 2 / it.divisor, 0.001);
        EXPECT_EQ(record->normalisationType, it.type);
        EXPECT_NEAR(record->normalisation[0], 8192 * it.divisor, 1);
    }
    // What follows the light may raise red and blue by a tenth.
    shader->SetMode(LS_MODE_NORMALISED);
    // The selection is still 9 from the last case, so only the mode normalises here.
    make();
    const double plain = record->profile.layout.normGain;
    state.alsOn = 1;
    make();
    EXPECT_NEAR(record->profile.layout.normGain / plain, 1.1, 0.001);
}

TEST_F(Shading, RedFollowsTheHostsTemperature) {
    als.SetCCTFilter(ALSC_CCT_FILTER_IIR);
    als.SetCCTDeltaThres(50);
    ASSERT_TRUE(als.SetCCTConvSpeed(64, 256));
    als.SetEnable(true, CISP_ALS_METHOD_POLYNOMIALS);
    als.SetALSManualCCT(true, 6000);
    std::uint32_t cct = 4000;
    EXPECT_TRUE(als.UpdateT(100, 0, cct)); // the first step doesn't wait for white balance
    EXPECT_EQ(cct, 4494u);
    // The second step does wait: without white balance it reports no change.
    EXPECT_FALSE(als.UpdateT(100, 0, cct));
    // `UpdateT` returns false once the temperature has settled, which ends the loop.
    while (als.UpdateT(100, 1, cct)) {
    }
    EXPECT_EQ(cct, 6000u);
    ASSERT_TRUE(als.SetCCTLimits(3500, 5000));
    // The manual 6000 is held to the upper limit of 5000, but in the brightest light the target is
    // 4000.
    for (const auto& [lux, limit] : {std::pair{20000, 5000u}, {65535, 4000u}}) {
        while (als.UpdateT(lux, 1, cct)) {
        }
        EXPECT_EQ(cct, limit);
    }

    // Nodes at distances 0, 200, 400 and so on.
    sLensShadingProfile& profile = record->profile;
    profile.layout.columns = 8, profile.layout.rows = 1;
    als.SetParamsFullImage(0, 0);
    als.SetParamsCroppedImage(profile.layout, {0, 200, 0, 0, 0, 0, 0, 8, 1});
    const auto red = [&](std::uint32_t kelvin, int node) {
        // `UpdateALS` multiplies the gains in place, so each call has to start from 1 again.
        std::fill_n(profile.gains[LS_PLANE_R], 8, 8192);
        als.UpdateALS(kelvin, profile);
        return profile.gains[LS_PLANE_R][node];
    };
    EXPECT_EQ(red(6000, 1), 7534);
    // Halfway between 4000, where red stays as it is, and 6000, the correction is halved too.
    EXPECT_EQ(red(5000, 1), (7534 + 8192) / 2);
    EXPECT_EQ(red(4000, 7), 8192);
    EXPECT_EQ(red(9000, 7), 0); // where the polynomial is far below 0
    als.SetALSCOperationMode(eALSCOpMode{2});
    EXPECT_EQ(red(2000, 1), 8192);
    // In this mode 8000 gives the same as 6000 did, so the correction no longer grows beyond it.
    EXPECT_EQ(red(8000, 1), 7534);
    als.EnableHalfALSC(1);
    // Node 4, at a distance of 800, is now left uncorrected.
    EXPECT_EQ(red(6000, 4), 8192);
}

TEST_F(Shading, AStillsRedFollowsTheLightIfItsFramesDid) {
    alignas(8) static std::byte table[LSC_TABLE_SIZE];
    state.cct = 6000;
    const auto red = [&](bool adapted) {
        state.alsOn = adapted;
        return applied(shader->MakeStill(state, false, table).config, LS_PLANE_R, 0, height / 2);
    };
    // `als` is switched off and on beforehand, yet the still must follow `state.alsOn` alone, as
    // `MakeStill` sets the switch itself.
    for (const bool now : {false, true}) {
        als.SetEnable(now, CISP_ALS_METHOD_POLYNOMIALS);
        EXPECT_LT(red(true), 0.95 * red(false)) << now;
    }
}

TEST_F(Shading, RedIsCorrectedAroundTheSameCentreInHalvedLines) {
    als.SetEnable(true, CISP_ALS_METHOD_POLYNOMIALS);
    // A tenth more at both edges.
    ASSERT_TRUE(als.SetALSPolynomialTable(2, {4, 6000, {0, 0, 56'730'000'000, 0}}));
    state.alsOn = 1;
    state.cct = 6000;
    // Compares the same places of the lens: pixel 4000 of a whole line is 2000 of a halved one.
    // Were the centre not halved along with the lines, the two edges would differ.
    const auto red = [&](std::uint8_t halved) {
        sLSParamsCropped crop = whole_sensor();
        crop.halfGrid = halved;
        EXPECT_TRUE(shader->SetCrop(crop));
        std::vector<double> gains;
        for (const int x : {0, 2000, 4000})
            gains.push_back(applied(make(), LS_PLANE_R, x >> halved, height / 2));
        return gains;
    };
    const std::vector whole = red(0), halved = red(1);
    for (std::size_t i = 0; i < whole.size(); ++i)
        EXPECT_NEAR(halved[i], whole[i], 0.01) << i;
}

TEST_F(Shading, ABrightSceneHasProfilesOfItsOwnAndKeepsThemForAWhile) {
    const auto set = profiles();
    set->brightLevel = 1000;
    set->brightLevelHold = 600;
    set->bright = {1, {1}};
    als.SetEnable(true, CISP_ALS_METHOD_PROFILES);
    ASSERT_TRUE(als.ProfileSet(*set));
    // The lamp is 2 throughout, but only profile 1 is listed for bright scenes. It is taken at
    // 1000, kept at 800 because that is above the hold level of 600, and given up at 500.
    for (const auto& [light, profile] : {std::pair{500, 2}, {1000, 1}, {800, 1}, {500, 2}}) {
        level = std::uint32_t(light);
        for (int frame = 0; frame < 20; ++frame)
            see(2);
        EXPECT_EQ(state.als2.history[0], profile) << light;
    }
}

TEST_F(Shading, ProfilesSentAgainInABrightSceneAreChosenFromEvenIfNoneIsForBrightOnes) {
    const auto set = profiles();
    // The scene's level reaches the threshold, so it counts as bright from the first frame, while
    // the set's list for bright scenes is empty.
    set->brightLevel = level;
    als.SetEnable(true, CISP_ALS_METHOD_PROFILES);
    for (const int lamp : {2, 1}) {
        ASSERT_TRUE(als.ProfileSet(*set));
        for (int frame = 0; frame < 20; ++frame)
            see(lamp);
        EXPECT_EQ(state.als2.history[0], lamp);
    }
}

TEST_F(Shading, TheProfileOfTheLampIsChosenAndGlidedTo) {
    als.SetEnable(true, CISP_ALS_METHOD_PROFILES);
    see(2), see(2); // scored with the built-in set, whose maps must not outlive it
    ASSERT_TRUE(als.ProfileSet(*profiles()));
    // Red's corner goes to 2.2 * 1.08 = 2.376, then to 2.2 and then to 2.288. With at most 0.01 a
    // frame, the widest change, 0.176, takes 18 frames or more.
    for (const int lamp : {2, 0, 1}) {
        for (int frame = 0; frame < 120; ++frame) {
            const double before = applied(record->config, LS_PLANE_R, 0, 0);
            see(lamp);
            ASSERT_NEAR(applied(record->config, LS_PLANE_R, 0, 0), before, 0.01);
        }
        EXPECT_EQ(state.als2.history[0], lamp);
        EXPECT_NEAR(applied(record->config, LS_PLANE_R, 0, 0), 2.2 * lamp_gain(lamp, 0, 0), 0.01);
    }
    EXPECT_EQ(state.als2.history[2], 0);
    // Each lamp was shown for 120 frames, and the ages tell it to within two.
    EXPECT_NEAR(state.als2.ages[1] - state.als2.ages[2], 120, 2);

    // Calls the shader directly, as `make` would overwrite the history. A recorded profile applies
    // in full at once, without gliding.
    state.als2.history[0] = 2;
    shader->Make(*record, Light::recorded);
    EXPECT_NEAR(applied(record->config, LS_PLANE_R, 0, 0), 2.2 * lamp_gain(2, 0, 0), 0.003);
    // The live search must find its lamp again after the replay.
    for (int frame = 0; frame < 30; ++frame)
        see(1);
    EXPECT_NEAR(applied(record->config, LS_PLANE_R, 0, 0), 2.2 * lamp_gain(1, 0, 0), 0.01);
}

TEST_F(Shading, AProfileLeavesNoTintHoweverGainsAreNormalisedOrWeakened) {
    als.SetEnable(true, CISP_ALS_METHOD_PROFILES);
    ASSERT_TRUE(als.ProfileSet(*profiles()));
    see(0), see(0);
    for (const std::uint32_t strength : {256, 0})
        for (const std::uint32_t mode : {0, 1})
            for (const std::uint32_t select : {0, 1, 2, 3})
                for (const Light light : {Light::now, Light::recorded}) {
                    // Lamp 0 asks for no correction, so the ratio of red or blue to green must
                    // stay the lens's own: 1.1 and 0.95 in the corner. Even at strength 0 that
                    // ratio remains, though green is then 1.
                    state.strength = strength;
                    shader->SetMode(eLSMode{mode});
                    state.normSelect = eLSNormSelect{select};
                    const uLensShadingConfiguration& config = make(light);
                    // With another profile chosen, the ratios below would rightly differ.
                    ASSERT_EQ(state.als2.history[0], 0);
                    for (const std::size_t plane : {LS_PLANE_R, LS_PLANE_B})
                        for (const int x : {0, width / 2})
                            EXPECT_NEAR(applied(config, plane, x, 0) /
                                            applied(config, LS_PLANE_GR, x, 0),
                                        gain_at(plane, x, 0) / gain_at(LS_PLANE_GR, x, 0), 0.002)
                                << strength << ", " << mode << ", " << select << ", " << plane
                                << ": " << x;
                }
}

TEST_F(Shading, TheCorrectionStaysWhileOneOfTheHostsNewProfilesIsLookedFor) {
    als.SetEnable(true, CISP_ALS_METHOD_PROFILES);
    als.ALSFastmodeEnable(true);
    for (int set = 0; set < 3; ++set) {
        ASSERT_TRUE(als.ProfileSet(*profiles()));
        // From the second round on, the new set has seen no statistics yet. The table must still
        // carry lamp 2's 2.376, and the replay of profile 0 just before must not have changed
        // that.
        if (set != 0) {
            state.als2.history[0] = 0; // of a raw frame that is developed meanwhile
            shader->Make(*record, Light::recorded);
            make();
            EXPECT_NEAR(applied(record->config, LS_PLANE_R, 0, 0), 2.2 * lamp_gain(2, 0, 0), 0.003);
        }
        for (int frame = 0; frame < set * 5 + 5; ++frame)
            see(2);
    }
    // Another grid has other nodes.
    ASSERT_TRUE(shader->SetCalibration(*calibration(9, 7)));
    make();
    EXPECT_NEAR(applied(record->config, LS_PLANE_R, 0, 0), 2.2, 0.003);
}

TEST_F(Shading, InFastModeTheCornersFollowTheLampAndDoNotFlicker) {
    als.SetEnable(true, CISP_ALS_METHOD_PROFILES);
    als.ALSFastmodeEnable(true);
    ASSERT_TRUE(als.ProfileSet(*profiles()));
    for (const int lamp : {1, 2, 0, 1}) {
        // Twelve frames are allowed for the change; the next twelve must each stay within 0.003 of
        // the lamp's gain.
        for (int frame = 0; frame < 12; ++frame)
            see(lamp);
        for (int frame = 0; frame < 12; ++frame) {
            see(lamp);
            ASSERT_NEAR(applied(record->config, LS_PLANE_R, 0, 0), 2.2 * lamp_gain(lamp, 0, 0),
                        0.003)
                << lamp << ": " << frame;
        }
    }
}

TEST_F(Shading, DamagedRecordsAreAppliedOrRefused) {
    // The fixed seed makes a run of the same build repeatable.
    std::mt19937 random(7);
    const auto damage = [&](void* it, std::size_t first, std::size_t size) {
        // Overwrites up to two 16-bit values at even offsets from `first`. The random shift
        // spreads their size: 16 leaves all 16 bits, 31 only 0 or 1.
        for (int n = random() % 3; n > 0; --n) {
            const auto value = std::uint16_t(random() >> (16 + random() % 16));
            std::memcpy(static_cast<std::byte*>(it) + first + random() % (size / 2) * 2, &value, 2);
        }
    };
    int taken = 0;
    // With 0 rounds, also the result of a text that isn't a number, the first check at the end
    // fails.
    const int rounds = getenv("SHADING_ROUNDS") ? atoi(getenv("SHADING_ROUNDS")) : 300;
    for (int round = 0; round < rounds; ++round) {
        const auto grid = calibration(2 + random() % 70, 2 + random() % 58);
        damage(grid.get(), 12, 80);
        taken += shader->SetCalibration(*grid);
        sLSParamsCropped crop = round % 2 ? zoomed() : whole_sensor(random() % 2);
        damage(&crop, 0, sizeof(crop));
        // May be refused. The shader then keeps the last crop it took, at first the fixture's, so
        // it stays ready for `make`.
        shader->SetCrop(crop);
        const auto set = profiles();
        damage(set.get(), 16, 20), damage(set.get(), 408, 8), damage(set.get(), 26700, 68);
        als.ProfileSet(*set);
        const auto any = [&] { return std::int64_t(std::uint64_t{random()} << 32 | random()); };
        als.SetALSPolynomialTable(
            random() % 5,
            {std::uint8_t(random() % 6), std::uint32_t(random()), {any(), any(), any(), any()}});
        als.SetEnable(true, eCIspALSMethod(1 + random() % 2));
        shader->SetMode(eLSMode(random() % 2));

        CAdaptiveLS2::ThumbnailGeometry geometry = {width, height, 126, 126, 0, 0, 65536, 65536};
        damage(&geometry, 0, sizeof(geometry));
        if (als.prepareThumbnailGainMaps(geometry))
            als.TakeThumbnail(std::vector<std::uint16_t>(random() % 4000, random()), random() % 6,
                              random(), random());
        damage(&state, 0, sizeof(state));
        // Set after the damage, so that the light's part runs in each round.
        state.alsOn = 1;
        make(random() % 2 ? Light::now : Light::recorded);
        // Two lines for each row of nodes must fit into the table, whatever the records asked for.
        ASSERT_LE(2 * record->profile.layout.rows * record->config.tableSize, LSC_TABLE_SIZE);
    }
    // Shows that the damage is neither too weak nor too strong: with 300 rounds, more than 60 and
    // fewer than 240 calibrations must be taken.
    EXPECT_GT(taken, rounds / 5);
    EXPECT_LT(taken, rounds * 4 / 5);
}

} // namespace
