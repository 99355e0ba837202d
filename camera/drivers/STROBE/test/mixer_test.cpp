#include "camera/drivers/STROBE/led/Mixer.h"
#include "camera/drivers/STROBE/led/calibration.h"

#include <gtest/gtest.h>
#include <random>

namespace led {
namespace {

TEST(Mixer, TheChipsOwnTablesGiveTheirPairs) {
    const Mixer small(lm3566), large(lm3567);
    EXPECT_EQ(small.nominal(flash), 0x5000);
    EXPECT_EQ(small.nominal(torch), 0x2200);
    EXPECT_EQ(large.nominal(flash), 0x9F00);
    EXPECT_EQ(small.scale(flash).currents(0x3818), (Both{668, 292}));
    EXPECT_EQ(large.scale(flash).current(0x9F), 1248u);
    EXPECT_EQ(small.pairAt(flash, 2400), 0x1040);
    EXPECT_EQ(small.pairAt(flash, 2525), 0x153B);
    EXPECT_EQ(small.pairAt(torch, 9000), 0x2200);
    const struct {
        unsigned cct, lux, pair;
    } scenes[] = {{3500, 5, 0x3818},  {3500, 0, 0x4907},    {3500, 1, 0x4010}, {3500, 2, 0x3C14},
                  {2000, 99, 0x3818}, {4000, 1000, 0x460A}, {9000, 5, 0x5000}, {9000, 0, 0x4907}};
    for (const auto& scene : scenes)
        EXPECT_EQ(small.MapCCT(flash, scene.cct, scene.lux), scene.pair) << scene.cct << " K";
    EXPECT_EQ(large.MapCCT(flash, 3500, 5), 0x3B64);
    EXPECT_EQ(large.MapCCT(flash, 3500, 0), 0x900F);
    EXPECT_EQ(small.flashLike(0x1010, 1100), 0x2E2E);
}

TEST(Mixer, LuminanceGoesThereAndBack) {
    const Mixer mixer(lm3566);
    // 11 mA are 12 thousandths, and give 26; the warm LED has 523 thousandths of that.
    EXPECT_EQ(mixer.RegisterToNormalizedLuminance(flash, 0x5000), (Both{1000, 14}));
    EXPECT_EQ(mixer.gain(0x2200, 0x5000), (1014 << 8) / (98 + 1));
    for (const ColourRow& row : lm3566.colours)
        EXPECT_EQ(mixer.adjusted(row.mix[flash].pair, 256), row.mix[flash].pair);
    EXPECT_NEAR(mixer.RegisterToNormalizedLuminance(flash, mixer.adjusted(0x5000, 128)).cool, 500,
                8);
    EXPECT_EQ(mixer.adjusted(0x3818, 0xFFFF), 0x7F7F);
    EXPECT_EQ(Mixer(lm3567).RegisterToNormalizedLuminance(flash, 0x0100).cool, 17u) << "from 0";
}

TEST(Mixer, AnUnusableTableLeavesTheOldOne) {
    Mixer mixer(lm3566);
    std::vector<ColourRow> colours(71, {3000, {{{}, 0x0101}, {{}, 0x0101}}});
    EXPECT_FALSE(mixer.setColours(0, 9000, 3, colours.data())) << "a step of 0";
    colours[1].cct = 4000;
    EXPECT_FALSE(mixer.setColours(0, 9000, 71, colours.data()));
    EXPECT_FALSE(mixer.setColours(0, 9000, 1, colours.data()));
    EXPECT_FALSE(mixer.setColours(3500, 9000, 2, colours.data())) << "one row in range";
    EXPECT_EQ(mixer.nominal(flash), 0x5000);
    EXPECT_TRUE(mixer.setColours(0, 9000, 2, colours.data()));
    EXPECT_EQ(mixer.nominal(flash), 0x0101);

    const std::vector<LumaRow> luminances(51, {1000, 1000, 1000});
    EXPECT_FALSE(mixer.setLuminances(1000, 51, luminances.data()));
    EXPECT_FALSE(mixer.setLuminances(1000, 1, luminances.data()));
    EXPECT_FALSE(mixer.setLuminances(1000, 40, lm3566.luminances.data())) << "it ends at 975";
    EXPECT_TRUE(mixer.setLuminances(1000, 50, luminances.data()));
}

TEST(Mixer, NoTableMakesACodeWiderThanItsField) {
    std::mt19937 random;
    const auto any = [&] {
        return static_cast<std::uint16_t>(random() >> (16 + random() % 17 % 16));
    };
    Mixer mixer(lm3566);
    int taken = 0;
    for (int round = 0; round < 20'000; ++round) {
        std::vector<std::uint16_t> words(7 * (random() % 8));
        std::ranges::generate(words, any);
        taken += mixer.setColours(any(), any(), words.size() / 7, words.data());
        if (words.size() > 6) words[words.size() / 3 * 3 - 3] = 1000;
        mixer.setLuminances(any(), words.size() / 3, words.data());
        const Mode mode = static_cast<Mode>(round & 1);
        mixer.gain(any(), any());
        const unsigned pairs = mixer.MapCCT(mode, any(), any()) | mixer.pairAt(mode, any()) |
                               mixer.adjusted(any(), any()) | mixer.flashLike(any(), any()) |
                               mixer.nominal(mode);
        ASSERT_EQ(pairs & 0x8080, 0u);
        const std::vector<std::uint8_t> bytes(words.begin(), words.end() - words.size() / 3);
        sPerModuleLEDCalibData calib = {};
        CalibrationRecord(bytes, 194).store(calib);
    }
    EXPECT_GT(taken, 500);
}

TEST(LedCalibration, OnlyAValidRecordReplacesTheColours) {
    const auto stored = [](std::vector<std::uint16_t> words, std::uint32_t board = 194,
                           int cut = 0) {
        sPerModuleLEDCalibData calib = {
            .version = 9, .valid = 1, .WW_RG = -1, .WW_BG = 0, .CW_RG = 0, .CW_BG = 0};
        CalibrationRecord({reinterpret_cast<std::uint8_t*>(words.data()), 2 * words.size() - cut},
                          board)
            .store(calib);
        EXPECT_EQ(calib.version, words[0] & 0x3F);
        EXPECT_EQ(calib.valid, calib.WW_RG > 0);
        return calib;
    };
    const auto good = stored({0x82, 0x4000, 0x1000, 0x2000, 0x1800, 0x8800});
    EXPECT_EQ(std::tie(good.CW_RG, good.CW_BG, good.WW_RG, good.WW_BG),
              std::tuple(1, 0.25, 0.5, 0.375));
    EXPECT_TRUE(stored({0x81, 0x4000, 0x1000, 0x2000, 0x1800}).valid);
    EXPECT_FALSE(stored({0x81, 0x4000, 0x1000, 0x2000, 0x1800}, 194, 1).valid);
    EXPECT_FALSE(stored({0x82, 0x4000, 0x1000, 0x2000, 0x1800}).valid);
    EXPECT_FALSE(stored({0x82, 0x4000, 0x1000, 0x2000, 0x1800, 0x8801}).valid);
    EXPECT_FALSE(stored({0x01, 0x4000, 0x1000, 0x2000, 0x1800}).valid);
    EXPECT_FALSE(stored({0x81, 0x4001, 0x1000, 0x2000, 0x1800}).valid);
    EXPECT_TRUE(stored({0x81, 0x4619, 0x0503, 0x1A99, 0x1F95}, 162).valid);
    EXPECT_TRUE(stored({0x82, 0x6000, 0x2000, 0x4000, 0x4000, 0}, 80).valid == 0)
        << "a sum of 0x10000";
}

} // namespace
} // namespace led
