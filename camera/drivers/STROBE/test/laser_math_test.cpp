/*
 * Checks the arithmetic behind two laser drivers with numbers alone, without a board or a bus. For
 * the Fenwa it follows a pattern into a mode's currents and back, currents into codes, and memory
 * bytes into limits, then tries the thinning of pulses and the conversion and averaging of
 * temperatures. For the Dunmor it tries how fault bytes make a state and how voltages become
 * values. The tests share nothing, but Protection and Smoothed remember earlier calls, so the
 * order within their tests matters.
 */
#include "camera/drivers/STROBE/laser/dunmor.h"
#include "camera/drivers/STROBE/laser/fenwa.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;

TEST(FenwaMath, CurrentsBecomeCodes) {
    using namespace fenwa;
    // B0 takes about 9.86 mA a step, so 1'529'000 µA becomes 155. What would go beyond eight bits
    // stops at 255 instead of wrapping.
    const std::tuple<Channel, u32, int> codes[] = {{B0, 1'529'000, 155},
                                                   {A0, 3'000'000, 255},
                                                   {B1, 222'000, 37},
                                                   {B0, 0, 0},
                                                   {B1, 9'000'000, 255}};
    for (const auto& [channel, microamperes, code] : codes)
        EXPECT_EQ(current_code(channel, microamperes), code) << microamperes;
    ProjectorMode mode = {};
    // Only the low 16 bits count: 0x1'0007 gives 7, while ~0u ends in 0xFFFF and so is off. The
    // answer's order is high, low, flood.
    mode.low.current = 0xFFFF, mode.high.current = 0x1'0007, mode.flood.current = ~0u;
    EXPECT_THAT(currents_of(mode), ElementsAre(7, 0, 0, 0, 0)) << "0xFFFF is off";
}

TEST(FenwaMath, PatternsHaveTheirLevelAndTheirNameForTheDepthEngine) {
    using namespace fenwa;
    // Levels scale the current and round down: 1529 * 128 / 255 is 767. A mode without light is
    // recognized as type 8, whichever type made it.
    const struct {
        u32 type, level, b0, a0, b1, known, pattern;
    } patterns[] = {{1, 255, 1529, 0, 0, 5, 1},     {1, 128, 767, 0, 0, 5, 3},
                    {4, 255, 1529, 1824, 0, 4, 2},  {7, 255, 828, 986, 0, 4, 4},
                    {3, 255, 0, 0, 222, 3, 0x1000}, {0, 255, 0, 0, 0, 8, 0},
                    {8, 9, 0, 0, 0, 8, 0}};
    for (const auto& it : patterns) {
        ProjectorMode mode;
        EXPECT_NE(pattern(it.type, it.level, {222'000, 1000}, mode), nullptr);
        EXPECT_THAT(currents_of(mode), ElementsAre(it.a0, it.b0, it.b1, 0, 0)) << it.type;
        EXPECT_EQ(pattern_of(mode).type, it.known);
        EXPECT_EQ(pattern_of(mode).pattern, it.pattern);
    }
    ProjectorMode mode;
    // A refused type answers null, and its mode must still read as dark.
    EXPECT_EQ(pattern(9, 255, {}, mode), nullptr);
    EXPECT_EQ(pattern_of(mode).type, 8u);
}

TEST(FenwaMath, TheMemoryLimitsCurrents) {
    const auto limits = [](int a0, int b0, int b1) {
        std::array<fenwa::u8, 64> memory = {};
        const unsigned codes = a0 | b0 << 8 | b1 << 16;
        for (int i = 0; i < 4; ++i)
            memory[0x35 + i] = static_cast<fenwa::u8>(std::uint64_t{codes} << 4 >> 8 * i);
        return fenwa::limits_of(memory);
    };
    EXPECT_THAT(limits(40, 200, 200), ElementsAre(395, 1972, 1577));
    // A code of 0 for A0 or B0 doesn't mean no light but 395, the same as code 40. B1 has no such
    // floor: 9 and 10 both give 0.
    EXPECT_THAT(limits(41, 0, 9), ElementsAre(405, 395, 0));
    EXPECT_THAT(limits(0, 0, 10), ElementsAre(395, 395, 0));
}

TEST(FenwaMath, OnePulseInElevenPassesTheProtection) {
    fenwa::Protection protection;
    for (int round = 0; round < 3; ++round)
        for (int request = 1; request <= 11; ++request)
            EXPECT_EQ(protection.Pass(fenwa::modes[3], true).low.current,
                      request == 11 ? 394u : 0u);
    // Dark requests count towards the wait, but they save up one pulse at most: the first flood
    // passes and the second is dark.
    for (int request = 0; request < 20; ++request)
        protection.Pass(fenwa::off, true);
    EXPECT_EQ(protection.Pass(fenwa::modes[5], true).flood.current, 222u);
    EXPECT_EQ(protection.Pass(fenwa::modes[5], true).flood.current, 0u);
}

/// Only dots show that nothing is too close any more.
TEST(FenwaMath, ASparedSequenceKeepsItsDots) {
    // Counted from 0, plain elevenths would be 10, 21, 32, 43 and 54, of which just 10 and 43 are
    // dots. Five dots need a pass that waits for them, as at 10, 22, 34, 46 and 58.
    constexpr std::size_t flood_dots_dark[] = {5, 1, 0};
    fenwa::Protection protection;
    int dots = 0;
    for (int request = 0; request < 60; ++request)
        dots += protection.Pass(fenwa::modes[flood_dots_dark[request % 3]], true).low.current != 0;
    EXPECT_EQ(dots, 5);
}

TEST(FenwaMath, SoManyPulsesMayReachAnEye) {
    using fenwa::pulses_allowed;
    constexpr unsigned thirty = 30 * 256;
    EXPECT_EQ(pulses_allowed({0, 1529}, 2940, thirty, false), 73u);
    EXPECT_EQ(pulses_allowed({1824, 1529}, 2940, thirty, false), 25u);
    EXPECT_EQ(pulses_allowed({0, 0, 222}, 1000, thirty, false), 1951u);
    EXPECT_EQ(pulses_allowed({0, 0, 222}, 1000, thirty, true), 49u);
    // Huge arguments must not wrap round to a small product, nor may a zero divide: both allow no
    // pulse.
    EXPECT_EQ(pulses_allowed({0, 1529}, ~0u, ~0u, false), 0u);
    EXPECT_EQ(pulses_allowed({0, 1529}, 2940, 0, false), 0u);
}

TEST(FenwaMath, ThermometersHaveTheirCurvesAndFailuresDontCount) {
    using namespace fenwa;
    // The chip's reading falls as it warms, by about 0.41 degrees a step.
    EXPECT_FLOAT_EQ(chip_celsius(709), 27);
    EXPECT_NEAR(chip_celsius(467), 126.95, 0.005);
    EXPECT_NEAR(module_celsius(512), 29.31, 0.005);
    EXPECT_EQ(module_celsius(0), unread);
    // Ten-bit values, lowest bits first: the bytes make 0x00300801, whose bits 0 to 9 are 1, 10 to
    // 19 are 2 and 20 to 29 are 3.
    const u8 bytes[] = {0x01, 0x08, 0x30, 0x00};
    EXPECT_THAT(unpack(bytes), ElementsAre(1, 2, 3));

    Smoothed mean;
    EXPECT_FLOAT_EQ(mean.Add(95, true), 95);
    EXPECT_FLOAT_EQ(mean.Add(97, true), 96);
    // A failure takes a place in the mean of three but no part in its value: 95 and 97 still give
    // 96, and once 95 has dropped out 97 remains.
    EXPECT_FLOAT_EQ(mean.Add(unread, false), 96);
    EXPECT_FLOAT_EQ(mean.Add(unread, false), 97);
    EXPECT_EQ(mean.Add(unread, true), unread) << "but another state's reading is there";
    // An unread mean isn't blindness yet. Two more failures leave IsBlind false, and the third
    // turns it true.
    mean.Add(unread, false);
    mean.Add(unread, false);
    EXPECT_FALSE(mean.IsBlind());
    EXPECT_EQ(mean.Add(unread, false), unread);
    EXPECT_TRUE(mean.IsBlind());
    mean.Add(20, true);
    // After a restart from a hot state one failed reading is enough to be blind, without the
    // patience shown above.
    mean.Restart(true);
    mean.Add(unread, false);
    EXPECT_TRUE(mean.IsBlind()) << "it was hot";
}

TEST(DunmorMath, FaultsMakeItsState) {
    using namespace dunmor;
    // Faults and fuses have to agree: 0x40 in the first byte is a hard brick with fuse 1, but
    // unknown without it.
    const std::tuple<std::uint8_t, std::array<std::uint8_t, 3>, State> states[] = {
        {0, {}, armed},
        {0, {1}, soft_bricked},
        {1, {0x40}, hard_bricked},
        {0, {0x40}, unknown},
        {1, {0, 1}, unknown},
        {0, {0, 0, 2}, soft_bricked},
        {7, {0, 0, 4}, hard_bricked}};
    for (const auto& [fuses, faults, state] : states)
        EXPECT_EQ(state_of(fuses, faults), state) << int(fuses) << " " << int(faults[0]);
    EXPECT_FLOAT_EQ(volts(1023), 1.6f);
    EXPECT_NEAR(module_celsius(0.72f), 25, 0.01);
    // A trace without resistance counts as broken too, not just one that is cut.
    EXPECT_FALSE(is_whole(0));
    EXPECT_NEAR(trace_ohms(1.2f), 12'500, 1);
}

} // namespace
