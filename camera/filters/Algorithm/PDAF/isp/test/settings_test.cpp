/*
 * Runs the generators on two real sensor descriptions with made-up calibration and compares the
 * words they write with values worked out by hand. The helpers build a sensor and a default input;
 * each test then changes a few fields and generates again, often into the same record, so
 * leftovers of an earlier setup would show. Broken preconditions are tested through stop_of(),
 * which gives the text of the failed check, or an empty string if nothing stopped.
 */
#include "camera/filters/Algorithm/PDAF/config/sensors.h"
#include "camera/records/focus_pixels/settings.h"
#include "pellum/test/firmware.h"

#include <random>

namespace PDAF {
namespace {

using testing::Each;
using testing::ElementsAre;

const SensorDescr& imx343 = SENSORDESCR_ModB_IMX343_1X1HVC;
const SensorDescr& imx353 = SENSORDESCR_ModA_IMX353_2X1HHC;

/// All gains are the same, and the crosstalk counts up.
const SensorUnit& calibrated(int gain) {
    // One unit serves all sensors, and each call rewrites it. A sensor made earlier therefore sees
    // the gain of the latest call.
    static SensorUnit unit;
    std::fill_n(unit.nvm.gain[0][0], 4 * 289, static_cast<std::int16_t>(gain));
    // Starting below zero makes the first values negative, as % keeps the sign. This tests that
    // only their low byte reaches the table.
    std::int16_t leak = -640;
    for (auto& type : unit.nvm.xtalk)
        for (auto& map : type)
            for (auto& row : map)
                for (std::int16_t& value : row)
                    value = leak++ % 16;
    return unit;
}

// The result points to descr and to the shared unit, so descr must outlive it.
Sensor sensor(const SensorDescr& descr, int gain = 2048) {
    return {&descr, &calibrated(gain), {Rect::WithSize({descr.sizeX, descr.sizeY}), 1, 1}, VIDEO};
}

ISP::PDC::Input input(ISP::Window window) {
    return {window, 0,      1000,   0x40000, 0x20000, 0x2000, 0x100, 0x100, 0x100, 0,  0x1000,
            0x1000, 0x1000, 0x1000, true,    true,    true,   true,  true,  true,  {}, 0};
}

TEST(FocusPixelGains, FollowBinningAndWeights) {
    const auto gain = [](int calibration, ISP::PDP::Input in) {
        auto pdp = std::make_unique<ISP::PDP>();
        pdp->Gen(sensor(imx343, calibration), in);
        // Entry 100 lies in the first bank, and the mask leaves out the second gain above it.
        return pdp->gainTable[100] & 1023;
    };
    const ISP::Window whole = {0, 0, 4224, 3024, 1, 1}, halved = {0, 0, 4224, 3024, 2, 2};
    EXPECT_EQ(gain(1024, {whole, 0, 64, 0, 0, 0, true, false, true, true}), 256u);
    // 4200 / 4 is 1050, which is held at the largest 10-bit value.
    EXPECT_EQ(gain(4200, {whole, 0, 64, 0, 0, 0, true, false, true, true}), 1023u);
    // A gain of one stays one whatever the pixel's share of the bin.
    EXPECT_EQ(gain(1024, {halved, 0, 64, 0, 0, 0, true, false, true, true}), 256u);
    EXPECT_EQ(gain(2048, {halved, 0, 64, 0, 0, 0, true, false, true, true}),
              293u); // 4 / (3 + 1 / 2)

    auto pdp = std::make_unique<ISP::PDP>();
    pdp->Gen(sensor(imx343), {{8, 16, 4200, 3000, 1, 1}, 0, 64, 0, 0, 0, false, false, true, true});
    // Bit 0 is set because the block is disabled, and the unbinned mode adds 1 << 2. The other
    // words are written all the same.
    EXPECT_EQ(pdp->control, 5u);
    EXPECT_EQ(pdp->blackLevelIn, 0x1FFC0u);
    EXPECT_EQ(pdp->auxLimit, 0xFFFEu);
    EXPECT_EQ(pdp->patternConfig[0], 1u | H0 << 1 | 16 << 4 | 8 << 16);
    EXPECT_EQ(pdp->patternStart[0], 10u | 3 << 16);
    EXPECT_EQ(pdp->patternCount[2], 524u | 187 << 16);
    EXPECT_EQ(pdp->patternConfig[4], 0u);
    // The cells are (4224 + 15) / 16 = 264 wide and (3024 + 15) / 16 = 189 high.
    EXPECT_EQ(pdp->gridStepX, (1u << 27) / 264);
    EXPECT_EQ(pdp->gridStart, 8u * 2048 / 264 | 16u * 2048 / 189 << 16);

    EXPECT_EQ(
        pellum::test::stop_of([&] {
            pdp->Gen(sensor(imx343), {{1, 0, 10, 10, 1, 1}, 0, 0, 0, 0, 0, true, false, 0, 0});
        }),
        "(input.startX % 2) == 0");
}

TEST(FocusPixelGains, AFocusPixelsShareOfAWeightedBinDependsOnItsPlace) {
    // A copy, so that its layout can be replaced without touching the shared description.
    SensorDescr descr = imx343;
    const auto gen = [&](std::initializer_list<FocusPattern> patterns) {
        descr.focusLayout = {};
        for (const FocusPattern& pattern : patterns)
            descr.focusLayout.patterns[descr.focusLayout.count++] = pattern;
        return pellum::test::stop_of([&] {
            ISP::PDP pdp = {};
            pdp.Gen(sensor(descr), {{0, 0, 4224, 3024, 2, 2}, 1, 0, 0, 0, 0, true, false, 0, 0});
            // Bits 1 and 2 hold the bank that the pattern was given.
            EXPECT_EQ(pdp.patternConfig[0] >> 1 & 3, unsigned{H0});
            if (patterns.size() > 1) {
                EXPECT_EQ(pdp.patternConfig[1] >> 1 & 3, unsigned{V0});
            }
        });
    };
    // The starts give shares of 9 and 3, so the second pattern moves to the bank of V0. A third,
    // at (1, 9), has a share of 1 and finds both banks taken.
    EXPECT_EQ(gen({{H0, {0, 0, 4, 4, 16, 16}}, {H0, {1, 4, 4, 4, 16, 16}}}), "");
    EXPECT_EQ(
        gen({{H0, {0, 0, 4, 4, 16, 16}}, {H0, {1, 4, 4, 4, 16, 16}}, {H0, {1, 9, 4, 4, 16, 16}}}),
        "selected != -1");
}

TEST(FocusPixelCorrection, ItsKernelsKeepEachColoursLevel) {
    // The fixed seed makes each run test the same gains.
    std::mt19937 random(3);
    for (int round = 0; round < 300; ++round) {
        const SensorDescr& descr = round % 2 != 0 ? imx353 : imx343;
        ISP::PDC::Input in = input({0, 0, 4032, 3024, 1, 1});
        in.strengthLevel = random() % 40;
        // Changes every second round, so both sensors are tested with and without binning.
        in.binningX = in.binningY = 1 + round / 2 % 2;
        for (std::uint16_t* const gain : {&in.colorGain0, &in.colorGain1, &in.colorGain2})
            *gain = static_cast<std::uint16_t>(2000 + random() % 6000);
        auto pdc = std::make_unique<ISP::PDC>();
        pdc->Gen(sensor(descr), in);
        for (int k = 0; k < 4; ++k) {
            int sums[2][2] = {};
            for (int i = 0; i < 25; ++i) {
                const int value = static_cast<int>(pdc->fpc.kernels[25 * k + i] & 0xFFF);
                // Coefficients are 12-bit two's complement. They are summed by the parity of row
                // and column, which separates the colours of the mosaic.
                sums[i / 5 % 2][i % 5 % 2] += value >= 2048 ? value - 4096 : value;
            }
            EXPECT_EQ(sums[0][0] + sums[1][1], 256) << round << ' ' << k;
            EXPECT_EQ(sums[0][1] + sums[1][0], 0) << round << ' ' << k;
            // With the sums above, this makes both mixed parities vanish on their own, and in
            // kernel 2 leaves the whole 256 to even rows and columns.
            EXPECT_EQ(k == 2 ? sums[1][1] : sums[0][1], 0) << round << ' ' << k;
        }
    }
    // In the dark nothing is replaced; in light it depends on the noise.
    for (const std::uint32_t level : {0, 5}) {
        ISP::PDC::Input in = input({0, 0, 4032, 3024, 1, 1});
        in.strengthLevel = level;
        auto pdc = std::make_unique<ISP::PDC>();
        pdc->Gen(sensor(imx343), in);
        // Level 0 sets the threshold to the 16-bit maximum. At level 5, threshold 16 is two and a
        // half times the noise at signal level 32, rounded.
        EXPECT_EQ(pdc->fpc.thresholds[16],
                  level == 0 ? 65535
                             : static_cast<std::uint32_t>(pdc->noiseTable[32] * 2.5f + 0.5f));
        // The sixth calibrated value is -635 % 16 = -11, so 0xF5 should stand here three times.
        EXPECT_EQ(pdc->fpx.crosstalk[5] & 0xFFFFFF, (pdc->fpx.crosstalk[5] & 0xFF) * 0x010101);
    }
}

TEST(FocusPixelCollection, TakesWholeCellsOfTheRegionAsked) {
    auto pdc = std::make_unique<ISP::PDC>();
    ISP::PDC::Input in = input({96, 0, 4032, 3024, 1, 1});
    pdc->Gen(sensor(imx343), in);
    const auto& afe = pdc->afe;
    const auto region = [&] {
        const auto x = [](std::uint32_t word) { return static_cast<int>(word & 0x1FFF); };
        const auto y = [](std::uint32_t word) { return static_cast<int>(word >> 16 & 0x1FFF); };
        return std::array{x(afe.AFERegionStart), y(afe.AFERegionStart), x(afe.AFERegionEnd),
                          y(afe.AFERegionEnd)};
    };
    const auto whole = region(); // the largest window, in the middle
    EXPECT_EQ(whole[2] - whole[0], 2560);
    EXPECT_EQ(whole[3] - whole[1], 1920);
    // Positions count from the window's start, so a centred region's start and end add up to the
    // window's width, give or take the snapping to cells.
    EXPECT_NEAR(whole[0] + whole[2], 4032, 16);
    // 2560 * 1920 / 153,600 makes one 6-byte record for every 32 pixels.
    EXPECT_EQ(afe.dmaByteSize, 6u * 153'600);
    EXPECT_EQ(afe.control & 0x7F, 0x13u);
    EXPECT_EQ(pdc->fpc.dmaByteSize, 4u * 504 * 748);
    EXPECT_EQ(pdc->fpc.dmaDescription[126], 96);
    EXPECT_EQ(afe.dmaDescription[3], 17);

    in.roi = {{1000, 1000}, {330, 250}};
    pdc->Gen(sensor(imx343), in);
    // The region asked for is in sensor coordinates, hence the 96. Its start moves in from 1000 to
    // the cell edge at 1002, which leaves 328 by 248 pixels.
    EXPECT_THAT(region(), ElementsAre(1002 - 96, 1002, 1330 - 96, 1250));

    in.binningX = in.binningY = 2;
    pdc->Gen(sensor(imx343), in);
    // Binning stops the collection, and the size from the previous call has to be overwritten.
    EXPECT_EQ(afe.dmaByteSize, 0u);
    EXPECT_EQ(afe.control & 3, 0u);

    // Edges that cut horizontal and vertical pairs unequally: their rows couldn't be told apart.
    in = input({100, 0, 4028, 3024, 1, 1});
    pdc->Gen(sensor(imx343), in);
    EXPECT_EQ(afe.dmaByteSize + pdc->fpc.dmaByteSize, 0u);
    // The same window cuts this sensor's rows equally, so its cells are still collected.
    pdc->Gen(sensor(imx353), in);
    EXPECT_NE(afe.dmaByteSize, 0u);
}

TEST(FocusPixelCollection, AlignsItsRegionOnlyByALittle) {
    const std::uint32_t noise[65] = {1, 1, 7};
    ISP::AFE afe = {};
    const auto gen = [&](std::uint16_t multiple) {
        afe.Gen(sensor(imx343),
                {{0, 0, 4224, 3024, 1, 1},
                 10,
                 0,
                 8000,
                 true,
                 true,
                 {{138, 500}, {400, 400}},
                 0,
                 multiple,
                 18,
                 18,
                 6,
                 4},
                noise);
    };
    // 138 % 16 is 10, more than the 3 pixels allowed. With 8 the remainder is 2, and the start
    // moves down to 136.
    EXPECT_EQ(pellum::test::stop_of([&] { gen(16); }),
              "this->AFERegionStart.X % input.alignMultipleX <= 3");
    gen(8);
    EXPECT_EQ(afe.AFERegionStart & 0x1FFF, 136u);
    EXPECT_EQ(afe.saturationLevels[0] >> 16, 4092u);
    EXPECT_EQ(afe.saturationLevels[1], 4088u);
    // Reciprocals of the noise with 16 fraction bits: for 1 the result is held at 65535, for 7 it
    // is 9362.
    EXPECT_THAT((std::array{afe.noiseScale, afe.noiseNorm[0], afe.noiseNorm[2]}),
                ElementsAre(65535u, 65535u, 65536u / 7));
}

} // namespace
} // namespace PDAF
