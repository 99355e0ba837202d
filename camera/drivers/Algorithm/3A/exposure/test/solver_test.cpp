/*
 * Checks that the solvers split a wanted exposure, the product of integration time and gain, into
 * a time, a gain and a frame length within the limits. The fixture adopts one set of sensor
 * limits, fills the tables from them, and keeps one result that each solve overwrites and
 * ExpectMet then examines. Tests that change limits do so in a fixed order: fields first, then
 * Adopt, then LimitIntegrationTime. The last test works without the fixture and compares single
 * roundings with exact numbers.
 */
#include "camera/drivers/Algorithm/3A/exposure/test/Rig.h"

namespace aaa::test {
namespace {

using namespace exposure;

struct Solving : testing::Test {
    Solving() {
        // Has to come first, as the tables below are set with the pixel clock of these limits. An
        // empty list of entries still leaves a table that the solvers can use.
        limits.Adopt(CONTEXT_SWITCH_CONFIG_NORMAL, sensor_limits(), nullptr);
        for (int type = 0; type < CAE_TABLE_TOT; ++type)
            tables.Set(0, type, {}, 0, limits.pixelClock);
    }
    void ExpectMet(u64 eit) const {
        EXPECT_NEAR(double(ComputeEIT(set, unity)) / double(eit), 1, 0.01) << eit;
        // The time may pass the end of the frame by half a line at most, which leaves room for
        // rounding to lines.
        EXPECT_LE(set.exposure, limits.TicksOfLines(set.vFrameSize) + limits.virtFrmWidth / 2);
        EXPECT_GE(set.analogGain, unity);
        EXPECT_LE(set.analogGain, limits.maxHighAGC);
        EXPECT_GE(set.vFrameSize, limits.virtFrmHeight);
        EXPECT_LE(set.vFrameSize, limits.maxVirtFrmHeight);
    }

    // The order of these members matters: each is built from references to those above it.
    CObject core{"AE", nullptr};
    Limits limits{core};
    Tables tables{core, true};
    Solver solver{core, limits, tables};
    EITUpdateParams set = {};
};

TEST_F(Solving, BothSolversMeetEveryEITUpToTheirLimit) {
    for (const u32 hertz : {50, 60}) {
        limits.SetFlickerFreq(hertz << 16);
        const u64 band = limits.unitFlickerEIT;
        // Lamps flicker twice per mains period, so a band is half a period. At 792,000 ticks per
        // millisecond that is 7,920,000 ticks for 50 Hz and 6,600,000 for 60 Hz.
        EXPECT_EQ(band, limits.pixelClock / 2 / hertz);
        // Steps of about 0.7 percent sample short and long exposures equally densely; the 1 keeps
        // the loop moving where the division gives 0.
        for (u64 eit = limits.minEIT; eit <= limits.maxEIT; eit += eit / 150 + 1) {
            solver.ByLimits(eit, set, 0);
            ExpectMet(eit);
            // An exposure cut off at the longest frame need not be a whole number of bands, nor
            // can one shorter than a band. This has to be examined before ByTable overwrites the
            // result.
            const bool cut = set.exposure == limits.TicksOfLines(limits.maxVirtFrmHeight);
            EXPECT_TRUE(eit < band || set.exposure % band == 0 || cut) << eit;
            for (const int type : {0, 1, 2, 3, 4, 6, 7, 8, 14}) {
                SCOPED_TRACE(type);
                solver.ByTable(eit, type, set);
                ExpectMet(eit);
            }
            // Stops at the first exposure that fails, instead of reporting thousands.
            ASSERT_FALSE(HasFailure()) << hertz;
        }
    }
}

TEST_F(Solving, NeitherSolverExceedsWhatTheHostAllows) {
    for (const u32 hertz : {50, 60})
        for (const u32 framesPerSecond : {30, 240})
            for (const u32 cap : {512, 4096})
                for (const auto& [leastGain, growingGain] :
                     {std::pair(256u, 0u), {1024, 0}, {256, 512}})
                    for (const u32 longestUs : {4'000, 6'000, 17'000, 70'000}) {
                        SCOPED_TRACE(testing::Message()
                                     << hertz << " Hz, " << framesPerSecond << " fps, gain "
                                     << leastGain << " to " << cap << ", growing to " << growingGain
                                     << ", " << longestUs << " us");
                        sEITParams params = sensor_limits();
                        // At 240 frames per second an eighth of the lines is left. Multiplying
                        // first keeps the division from losing more than a fraction of a line.
                        params.uVirtFrmHeight = params.uVirtFrmHeight * 30 / framesPerSecond;
                        params.uMaxVirtFrmHeight = 2 * params.uVirtFrmHeight;
                        params.uMaxHighAGC = cap;
                        limits.minAG = leastGain;
                        limits.maxGainCapInIntegration = growingGain;
                        limits.flickerFreq = hertz << 16;
                        limits.Adopt(CONTEXT_SWITCH_CONFIG_NORMAL, params, nullptr);
                        // Comes after Adopt, whose limits it narrows. 4 and 6 ms are shorter than
                        // any band, while 17 ms holds two bands at 60 Hz but only one at 50 Hz.
                        limits.LimitIntegrationTime(limits.Ticks(longestUs));
                        // ExpectMet has to hold right up to maxEIT, so that value itself must
                        // already reflect the shortened time.
                        for (u64 eit = limits.minEIT; eit <= limits.maxEIT; eit += eit / 30 + 1) {
                            for (const int type : {-1, 4, 14}) {
                                SCOPED_TRACE(type);
                                type < 0 ? solver.ByLimits(eit, set, 0)
                                         : solver.ByTable(eit, type, set);
                                ExpectMet(eit);
                                EXPECT_LE(set.exposure, limits.Ticks(longestUs)) << eit;
                            }
                            ASSERT_FALSE(HasFailure());
                        }
                    }
}

TEST_F(Solving, ALongestTimeInWholeMicrosecondsHoldsAllItsBands) {
    for (const u32 growingGain : {0, 1024}) {
        limits.flickerFreq = 60 << 16;
        limits.maxGainCapInIntegration = growingGain;
        limits.Adopt(CONTEXT_SWITCH_CONFIG_NORMAL, sensor_limits(), nullptr);
        // This is 13,199,472 ticks, 528 short of two bands of 6,600,000. Plain rounding down to
        // whole bands would leave a single one, 8.333 ms.
        limits.LimitIntegrationTime(limits.Ticks(16'666));
        solver.ByLimits(limits.Ticks(40'000), set, 0);
        EXPECT_NEAR(milliseconds(set.exposure), 16.667, 0.001) << growingGain;
    }
}

TEST_F(Solving, ATableRaisesTimeAndGainInTurn) {
    // Both parts are rounded to the nearest whole number; gain counts in 256ths, so 128 is half a
    // step.
    const auto at = [&](double ms) {
        solver.ByTable(u64(ms * 792'000), table_short, set);
        return std::pair(int(milliseconds(set.exposure) + 0.5), (set.analogGain + 128) / 256);
    };
    EXPECT_EQ(at(4), std::pair(4, 1));
    // 58.3 ms is one 60 Hz band at gain 7, 200 ms two bands at gain 12, and 400 ms three at gain
    // 16.
    EXPECT_EQ(at(58.3), std::pair(8, 7));
    EXPECT_EQ(at(200), std::pair(17, 12));
    EXPECT_EQ(at(400), std::pair(25, 16));

    // The flag must follow the latest solve: set just below the end of the range, and cleared
    // again by a short exposure, even one solved by table.
    solver.ByLimits(limits.eitModeRanges.maxAGCEIT - 1, set, 0);
    EXPECT_TRUE(solver.exposureAtLimit);
    at(4);
    EXPECT_FALSE(solver.exposureAtLimit);
}

TEST_F(Solving, AFullTableIsExtendedAndAFirstEntryOfZeroEndsTheSearch) {
    sCAEExpGainEntry entries[16];
    // Times run from 0 to 60,000,000 ticks and gains from 256 to 496, both rising, which makes the
    // list acceptable.
    for (u32 i = 0; i < 16; ++i)
        entries[i] = {i * 4'000'000, 256 + i * 16};
    ASSERT_TRUE(tables.Set(0, table_preview, entries, table_mode_host, limits.pixelClock));
    solver.ByTable(limits.maxEIT, table_preview, set);
    ExpectMet(limits.maxEIT);

    solver.sifrMode = true;
    solver.FollowSifrMode();
    const u64 turnOff = solver.DetermineSifrTurnoffEIT(table_preview);
    // What the longest frame leaves for the exposure once sifrLines are taken off. The turn-off
    // point must still fit in here, and 4 percent more must not.
    const u64 room = limits.TicksOfLines(limits.maxVirtFrmHeight - solver.sifrLines);
    const auto time = [&](u64 eit) {
        return LookUpExposureParamsFromTable(core, limits, tables[table_preview], eit, 0, 0,
                                             limits.HighestFlickerFreq())
            .exposure;
    };
    EXPECT_LE(time(turnOff), room);
    EXPECT_GT(time(turnOff * 104 / 100), room);

    // The last time now falls back to 0 after 56,000,000 in the entry before, so the whole list is
    // refused.
    entries[15].integrationTime = 0;
    EXPECT_FALSE(tables.Set(0, table_preview, entries, table_mode_host, limits.pixelClock));
}

TEST_F(Solving, UnderFlickerTheShortExposureBecomesABand) {
    solver.sifrMode = solver.lightFlickers = true;
    solver.FollowSifrMode();
    // Moved to the very end of the range, so that the short exposure is still on at two bands.
    solver.sifrTurnoffEIT = limits.maxEIT;
    solver.ByLimits(2 * limits.unitFlickerEIT, set, 0);
    EXPECT_EQ(set.sifrShutter, limits.unitFlickerEIT);
    solver.ByTable(2 * limits.unitFlickerEIT, table_preview, set);
    // By table, time and gain may share the work, so their product is compared with the band, to
    // within 30,000 ticks or 0.04 ms.
    EXPECT_NEAR(u64{set.sifrShutter} * set.sifrAG / 256, limits.unitFlickerEIT, 30'000);
}

TEST_F(Solving, CorrectionsAreStraightOnLogarithmicAxes) {
    // From 16.67 to 33.33 ms the factor falls from 2 to 1, so both come out as 33.33 ms.
    for (const auto& [ms, factor] : {std::pair{1.0, 4.0}, {50 / 3.0, 2}, {100 / 3.0, 1}, {90, 1}})
        EXPECT_NEAR(milliseconds(BracketEITCorrection(u64(ms * 792'000), tables[table_correction])),
                    ms * factor, 0.001);
}

TEST(ExposureLimits, RoundAsWorkedOutByHand) {
    const CObject core("AE", nullptr);
    const Limits limits(core);
    Tables tables(core, true);
    // 3,832,093 holds 9.8 bands of 389,167, and 9 whole ones make 3,502,503.
    EXPECT_EQ(limits.GetEITWithFlickerConstrained(3'832'093, 389'167), 3'502'503u);
    EXPECT_EQ(Bands(46'700'000, 50 << 16).one(), 467'000u);
    tables.Set(0, table_preview, {}, 0, limits.pixelClock);
    // The time comes out below the 300,000 asked for and gain makes up the rest: 300,000 * 256 /
    // 298,196 is 257.5, hence 258.
    const auto [time, gain] =
        LookUpExposureParamsFromTable(core, limits, tables[table_preview], 300'000, 0);
    EXPECT_EQ(time, 298'196u);
    EXPECT_EQ(gain, 258);

    const Target target;
    EXPECT_EQ(target.CalculateTargetGain(100, 1), 512u);
    EXPECT_EQ(target.CalculateTargetGain(100, 0), 511u);
    EXPECT_EQ(target.CalculateTargetGain(195, 1), 258u);
    EXPECT_EQ(target.CalculateTargetGain(199, 1), 257u);
}

} // namespace
} // namespace aaa::test
