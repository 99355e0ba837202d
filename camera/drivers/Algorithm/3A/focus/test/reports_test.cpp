// Reads the host's sections as the host does: by the positions of their bytes.

#include "camera/drivers/Algorithm/3A/focus/test/FocusRig.h"
#include "camera/drivers/Algorithm/3A/test/bare.h"

#include <cstring>
#include <numbers>
#include <numeric>

namespace aaa::test {
namespace {

// One expected value: size bytes at offset byte from the start of a section. The size may be at
// most 8, as that many bytes go into one u64.
struct Field {
    std::size_t byte, size;
    u64 value;
};

// Copies each field into a zeroed u64 and compares the whole number. On a little-endian machine a
// shorter field then reads as its own value, and neighbours can be checked in one go: the 6 bytes
// at 430 hold 75, 2 and 56 as 75 | 2 << 16 | 56 << 32. The message names the offset, which finds
// the row in a long table.
void expect_fields(const auto& section, std::initializer_list<Field> fields) {
    for (const Field& field : fields) {
        u64 value = 0;
        std::memcpy(&value, reinterpret_cast<const char*>(&section) + field.byte, field.size);
        EXPECT_EQ(value, field.value) << "at byte " << field.byte;
    }
}

// The argument's type picks the width: bits(7.0f) is a 4-byte pattern and bits(62.0) an 8-byte
// one, so a literal's suffix has to agree with the size in its row.
u64 bits(float value) { return std::bit_cast<u32>(value); }
u64 bits(double value) { return std::bit_cast<u64>(value); }

/// The score of a window that shows this subject.
u64 window_score(const FocusRig& rig, float subject, u16 lens, std::size_t filter = 2) {
    // The product is formed before the shift. The factor grows with the filter's index, and
    // filters from 6 on are shifted by 14 instead of 7, so the default filter 2 gives three times
    // the base value times 128.
    return u64(1e9 * rig.scene.Sharpness({subject}, lens)) * (filter + 1) << (filter < 6 ? 7 : 14);
}

// Window 0 shows a subject at 100 and window 2 one at 130, while window 1 loses its size and has
// to read as zero. The numbers put in before the search, such as 9, 1.5f and the list {0, 10, 30},
// come back in the two tables, so a change to one needs a change to the other.
TEST(FocusReports, TheSectionsAfterAMatrixSearch) {
    FocusRig rig({.newStats = true, .afTileMode = true});
    FocusScene& scene = rig.scene;
    rig.UseDebugSections();
    rig.core.FocusModeSet(1);
    rig.core.SetEarlyOutParam({1, 0, 2, 56});
    rig.core.TensorModeConfigSet({.jitterGateLevel = 9, .farMediumStep = true},
                                 std::array<u8, 3>{0, 10, 30});
    scene.UseWindows(3);
    scene.Header().afWindowSize[1] = {}; // window 2 has rank 1
    scene.UseGrid(1, 0, 0, 1);
    scene.Place({100});
    scene.window[2] = {130};
    scene.meta.af.apsSensitivity = 1.5f;
    scene.meta.af.defaultPositionInfo[2] = 7;
    scene.Header().afFilterSet[4] = 5;
    // The two directions are at right angles, and pi / 2 is among the values expected below. The
    // lens passes 64 on its way through the list, so both directions occur in one search.
    rig.around = [&](const auto& work) {
        scene.down = rig.lens == 64 ? _sVector3d{0, 1, 0} : _sVector3d{0, 0, 1};
        work();
    };
    // Taken before the search, because the scene's timestamp moves on with the frames. The end is
    // expected 8 * 200'000 later, and 266'666 is that span divided by 6 and rounded down.
    const u64 start = scene.meta.timestamp + 200'000;
    // Stops the test when the search ends elsewhere, as the rows below are worked out for a best
    // position of 100.
    ASSERT_EQ(rig.Search(), 100);
    u64 began, ended;
    u32 duration;
    rig.core.GetAFScanTimes(&began, &ended, &duration);
    rig.Step();

    // The two windows that have a size count equally; window 1 adds neither to the sum nor to the
    // divisor.
    const auto mean = [&](u16 lens, std::size_t filter = 2) {
        return (window_score(rig, 100, lens, filter) + window_score(rig, 130, lens, filter)) / 2;
    };
    // Offsets in arrays are written as base + size * index. In 472 + 128 * 2 + 8 * 3, a window
    // takes 128 bytes and a step 8, so this is window 2 at step 3, where the lens stood at 96.
    // Step 7 reads zero because the search ended before it, though 440 + 2 * 6 still shows the
    // listed position 192.
    expect_fields(rig.host, {{0, 8, mean(100)},
                             {8, 2, 100},
                             {10, 2, 100},
                             {20, 2, 1},
                             {22, 2, 0},
                             {28 + 8 * 1, 8, 0},
                             {28 + 8 * 2, 8, window_score(rig, 130, 100)},
                             {428, 2, 1},
                             {430, 6, 75 | 2 << 16 | u64{56} << 32},
                             {436, 4, 7},
                             {440 + 2 * 6, 4, 192},
                             {472 + 128 * 1 + 8 * 3, 8, 0},
                             {472 + 128 * 2 + 8 * 3, 8, window_score(rig, 130, 96)},
                             {472 + 128 * 2 + 8 * 7, 8, 0},
                             {2520, 8, 100 | u64{130} << 32},
                             {2584, 4, 100 | 2 << 16},
                             {2588 + 8 * 5, 8, mean(160)},
                             {2722, 2, 1},
                             {2728, 4, 0},
                             {2736, 4, 0},
                             {2748, 4, 1},
                             {2760, 2, 0xffff},
                             {2762, 2, 100},
                             {2764, 8, mean(100)},
                             {2792, 4, 0},
                             {2796, 2, 0x0200},
                             {2812, 3, 0x00ffff},
                             {2828, 3, 0x000101},
                             {3100, 4, 0xffffffff},
                             {3388, 2, 1},
                             {3396 + 8 * 2, 8, window_score(rig, 130, 100, 9)}});
    // Arrays by filter add one more level: 3728 + 2048 * 5 + 128 * 2 + 8 * 4 is filter 5, window
    // 2, step 4, measured at 128. The value 0x1e0a00 is the list {0, 10, 30} as its bytes lie in
    // memory, and the row before it holds its length.
    expect_fields(*rig.contrast_debug,
                  {{0, 4, 7},
                   {4 + 2 * 3, 2, 96},
                   {1004 + 8 * 4, 8, mean(100, 4)},
                   {1084 + 128 * 7 + 8 * 2, 8, window_score(rig, 130, 100, 7)},
                   {2364, 2, 20},
                   {2368 + 8 * 9, 8, mean(100, 9)},
                   {2448 + 128 * 3 + 8 * 1, 8, mean(32, 3)},
                   {3728 + 2048 * 5 + 128 * 2 + 8 * 4, 8, window_score(rig, 130, 128, 5)},
                   {25556 + 2, 1, 1},
                   {25576, 8, 2 * 255 * 75},
                   {25656, 1, 1},
                   {25660, 4, bits(1.5f)},
                   {25668, 2, 5},
                   {28088 + 8, 4, bits(7.0f)},
                   {28104 + 4, 4, 8192},
                   {28500, 8, start},
                   {28508, 8, start + 8 * 200'000},
                   {28516, 4, 266'666},
                   {28904 + 64 * 5, 4, bits(100.0f)},
                   {29352 + 260 * 1 + 4 * 2, 4, bits(1.0f)},
                   {30132, 4, bits(std::numbers::pi_v<float> / 2)},
                   {30136, 4, 0},
                   {30140, 4, 0xffffffff},
                   {30164, 2, 9},
                   {30168, 4, 3},
                   {30172, 4, 0x1e0a00},
                   {30188 + 4, 4, bits(15.0f)},
                   {30252, 2, 75},
                   {30260, 4, 1},
                   {31728 + 752 - 536, 4, 16},
                   {32980 + 3072 * 3 + 512 + 4 * 15, 4, 5},
                   {47316 + 2048 * 11 + 128 * 5 + 8 * 3, 8, scene.CellSum(1, 1, 96) * 2 << 15}});
}

// From 60 the lens is measured at 81 and 102 too, two steps of 21 towards the subject at 200. The
// host's section is checked at that point, and the debug section after one more call of Finish.
TEST(FocusReports, TheProbeAndTheStepRule) {
    FocusRig rig(adaptive_modes);
    rig.UseDebugSections();
    rig.scene.Place({200});
    rig.MoveTo(60);
    rig.core.SingleAF(false);
    rig.Finish(3);
    expect_fields(rig.host, {{8, 2, 102}, {22, 2, 1}, {2728, 4, 2}, {2736, 4, 1}});
    rig.Finish(1);
    const double a0 = double(window_score(rig, 200, 60)), a1 = double(window_score(rig, 200, 81)),
                 a2 = double(window_score(rig, 200, 102));
    // Scores are taken relative to the newest, and the two slopes per lens step are averaged. On
    // paper this shrinks to (1 - a0 / a2) / 42, but the result is compared bit for bit, so the
    // order of the operations has to stay as it is.
    const double slope = ((1 - a1 / a2) / 21 + (a1 / a2 - a0 / a2) / 21) * 0.5;
    // Small fields are packed into one row here as well: 60 | 81 << 16 | 102 << 32 holds the three
    // measured positions. A row such as bits(1.0f) << 32 also requires the 4 bytes before the
    // float to be zero.
    expect_fields(*rig.contrast_debug, {{0, 4, 3},
                                        {30268, 2, 102},
                                        {30272, 4, 1},
                                        {30284, 8, 1 | u64{1} << 32},
                                        {30296, 8, 21 | 25 << 16 | u64{1} << 32},
                                        {30304, 8, 60 | 81 << 16 | u64{102} << 32},
                                        {30316, 8, bits(slope)},
                                        {30700, 8, bits(1.0f) << 32},
                                        {30752, 8, window_score(rig, 200, 102, 3)},
                                        {30784, 8, 21 | 25 << 16 | u64{25} << 32 | u64{2} << 48},
                                        {30812, 8, 10},
                                        {30828, 8, u64(a0)},
                                        {30882, 4, 21 | 21 << 16},
                                        {30888, 8, bits(slope)},
                                        {30960 + 8, 8, u64(a1)},
                                        {31344 + 16, 8, window_score(rig, 200, 102, 3)}});
}

// The literals have no suffix, so these are 8-byte doubles compared for exact equality, not within
// a tolerance.
TEST(FocusReports, TheBlurSection) {
    FocusRig rig(
        {.newStats = true, .adaptiveSearch = true, .jitterEnable = true, .blurMMode = true});
    rig.UseDebugSections();
    rig.scene.UseBlurObject(BLURM_TTF);
    rig.scene.Place({102});
    rig.MoveTo(60);
    rig.core.SingleAF(false);
    rig.Finish(4);
    expect_fields(*rig.blur_debug, {{5104, 8, bits(62.0)},
                                    {5172 + 16, 8, bits(54.0)},
                                    {5324, 2, 2},
                                    {5328 + 128 + 8 * 15, 8, bits(54.0)},
                                    {5872 + 1472 + 1440 + 4 * 2, 4, 1},
                                    {10336, 1, 1},
                                    {10380 + 768 * 2 + 16, 8, bits(62.0)},
                                    {13452 + 8192 * 2 + 2048 + 128 + 16, 8, bits(54.0)},
                                    {46220 + 128 * 8 + 16, 8, bits(62.0)}});
}

// The list has 40 positions, 100 to 139, more than the 16 steps that a window's row in the debug
// section holds. Allocating again after the search must not clear what was recorded.
TEST(FocusReports, TheWholeHistoryOutlivesASecondAllocation) {
    FocusRig rig(bank_modes);
    rig.UseDebugSections();
    u8 codes[40];
    std::iota(codes, codes + 40, 100);
    rig.core.SetSearchPosition(codes, 40);
    rig.scene.UseWindows(2);
    rig.scene.Header().afWindowSize[0] = {};
    rig.Search();
    rig.core.AllocateAFHistoryBuffers(5);
    rig.Step();
    // Index 15 is the last of the row, at position 100 + 15. The subject is the scene's own one at
    // 128, as the test places none.
    EXPECT_EQ(rig.contrast_debug->windowHistory[2][1][15], window_score(rig, 128, 115));

    u32 count;
    // Has room for 256 positions, the longest list that SetSearchPosition accepts.
    u16 positions[256];
    const auto history = std::make_unique<sCIspAFScoreHistory>();
    rig.core.ScanHistoryGet(&count, positions, history.get());
    EXPECT_EQ(count, 40u);
    EXPECT_EQ(positions[39], 139);
    // A window takes 256 scores of 8 bytes and then 4 bytes for a flag, 2052 in all. Window 0 has
    // no size, so its flag at 2048 is 0, while that of window 1 at 2052 + 2048 = 4100 is 1.
    expect_fields(*history,
                  {{2048, 1, 0}, {2052 + 8 * 39, 8, window_score(rig, 128, 139)}, {4100, 1, 1}});
}

// Runs one frame for each row. The first row has 0xffff as nothing has been measured yet, and from
// then on the measured position trails the target by one frame. Done is set in the fourth frame
// and gone again in the fifth, so a host that misses that frame does not see it later.
TEST(FocusReports, ASearchShowsItsStatesAndIsDoneOnce) {
    FocusRig rig;
    rig.core.SetSearchPosition(std::array<u8, 2>{20, 90}.data(), 2);
    rig.core.SingleAF(false);
    // The state, the position that was measured, the target, the final move, done.
    for (const auto& expected : {std::array{4, 0xffff, 20, 0, 0},
                                 {1, 20, 90, 0, 0},
                                 {2, 90, 90, 1, 0},
                                 {0, 90, 90, 0, 1},
                                 {0, 90, 90, 0, 0}}) {
        rig.Step();
        const sAFMetaData& out = rig.out;
        EXPECT_EQ((std::array<int, 5>{int(out.oneShotState), rig.host.reportedPosition,
                                      out.lensPosition, out.finalMove, out.done}),
                  expected);
    }
    EXPECT_EQ(rig.out.request, 3);
    EXPECT_EQ(rig.out.windowRows, FocusScene::window_side);

    // Has to exist before Info prints, so that the line can be found in it.
    const Log log;
    rig.core.Info(CLogger::Print);
    EXPECT_TRUE(log.has("numScanPositions=2, bestScanPos=90, curScanPositionIndex=1."));
}

// The lens was at 60, the host sends it to 120 and the metadata says 90. The three numbers differ
// so that the result shows its source: after the abort, it is the position already in the
// metadata.
TEST(FocusReports, ATrackingRunThatIsCutOffReportsNoPositionAnyMore) {
    FocusRig rig;
    rig.MoveTo(60);
    rig.core.PeakTrackingAFStart(AF_TRACKING_TYPE_CONTRAST);
    rig.Step();
    rig.core.AbortFocus();
    rig.core.StayAt(120); // where the host sends the lens, which is under way
    rig.out.lensPosition = 90;
    rig.core.GetPeakTrackingMetaData(rig.out, &rig.host);
    EXPECT_EQ(rig.host.reportedPosition, 90);
}

// The three positions 40, 60 and 90 differ for the same reason: only where the lens stands now may
// be reported, not where the phase was measured or where it pointed.
TEST(FocusReports, PhaseDetectionThatTakesNoStepReportsWhereTheLensIs) {
    FocusRig rig;
    rig.MoveTo(40);
    rig.ExpectPhase(60, 0.5f, 10);
    rig.Step();
    rig.MoveTo(90);
    rig.core.GetPDAFMetaData(rig.out, &rig.host);
    EXPECT_EQ(rig.host.reportedPosition, 90);
}

// Here the target wins over the place the lens is at, which is still 60.
TEST(FocusReports, ALensThatFollowsReportsWhereItGoesNotWhereTheHostSentIt) {
    FocusRig rig;
    rig.MoveTo(60);
    rig.core.FollowPositionSet(120, false);
    rig.core.GetManualPositionMetaData(rig.out, &rig.host);
    EXPECT_EQ(rig.host.reportedPosition, 120);
}

} // namespace
} // namespace aaa::test
