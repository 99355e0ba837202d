/*
 * Follows the lens through peak tracking, which climbs towards a subject step by step instead of
 * scanning the range. Most tests place a subject, put the lens at a start position, run Track()
 * and then check the path, the resting position or the number of steps. Hooks in rig.around change
 * the scene or its statistics while tracking runs, often depending on the lens or on the tracking
 * state. The core keeps what it learned from earlier runs, so tests that track twice on one rig
 * depend on their order.
 */
#include "camera/drivers/Algorithm/3A/focus/test/FocusRig.h"

namespace aaa::test {
namespace {

using testing::ElementsAre;

// Returns a copy of the path, so it can be compared with that of a later run on the same rig.
Path track(FocusRig& rig, u16 start, Subject subject) {
    rig.scene.Place(subject);
    rig.MoveTo(start);
    rig.Track();
    return rig.path;
}

// A path shorter than count is padded by resize, so the comparison fails instead of reading past
// the end.
Path first_of(Path path, std::size_t count) {
    path.resize(count);
    return path;
}

/// Subjects up to 100 codes away. The lens may pass them, but not sweep its range.
void expect_tracking(FocusRig& rig, int tolerance, int sparseness = 1) {
    // FOCUS_STRIDE replaces the stride for a denser or sparser sweep. The default of 7 gives 37
    // starts and 26 subjects before distant pairs are skipped; a sparseness of 3 gives 13 and 9.
    const char* const wanted = std::getenv("FOCUS_STRIDE");
    const int stride = wanted != nullptr ? std::atoi(wanted) : 7 * sparseness;
    for (int start = 0; start <= 255; start += stride) {
        for (int subject = 40; subject <= 215; subject += stride) {
            if (std::abs(subject - start) > 100) continue;
            // The bounds forbid a sweep: from 0 to a subject at 40 the lens must stay below 165. A
            // failed ASSERT leaves only this helper, so the calling test goes on.
            for (const int position : track(rig, u16(start), {float(subject)})) {
                ASSERT_GT(position, std::min(start, subject) - 125) << start << " to " << subject;
                ASSERT_LT(position, std::max(start, subject) + 125) << start << " to " << subject;
            }
            ASSERT_NEAR(rig.lens, subject, tolerance) << "from " << start;
            ASSERT_LE(rig.steps, 25) << start << " to " << subject;
        }
    }
}

TEST(PeakTracking, ThatGivesUpAtTheStartLeavesTheLensWhereItWas) {
    FocusRig rig;
    rig.core.SetInitialPosition(140);
    rig.lens = 140;
    rig.scene.Place({0, 0});
    // Initial position, lens and expected result are all 140, so giving up must cause no net
    // movement.
    rig.tracking.returnToLast = true;
    EXPECT_NEAR(rig.Track(), 140, 1);
}

TEST(PeakTracking, ThatFindsNothingGoesBackToWhereTheLensHadBeenLed) {
    // The unary plus turns each lambda into a plain function pointer, which gives the list a
    // single element type.
    for (const auto lead : {+[](FocusRig& rig) { rig.ExpectPhase(180, 1, 0); },
                            +[](FocusRig& rig) { rig.core.ManualPositionSet(0, 180, false); },
                            +[](FocusRig& rig) { rig.core.FollowPositionSet(180, false); }}) {
        FocusRig rig;
        rig.core.SetInitialPosition(60);
        lead(rig);
        // The lead needs a frame to take effect before the contrast vanishes. Going back to 60,
        // the initial position, would be wrong.
        rig.Step();
        rig.scene.Place({0, 0});
        EXPECT_EQ(rig.Track(), 180);
    }
}

TEST(PeakTracking, ClimbsPastThePeakAndSettles) {
    FocusRig rig;
    // The steps are 13, 25, 20 and 16 upwards, past the peak at 160, then 9, 4 and 1 back down.
    EXPECT_THAT(track(rig, 100, {160}), ElementsAre(113, 138, 158, 174, 165, 161, 160));
    EXPECT_EQ(rig.host.lastPosition, 160);
    expect_tracking(rig, 1);
}

TEST(PeakTracking, WithTheFilterBankAndAdaptiveSteps) {
    for (const focus::Modes modes : {bank_modes, adaptive_modes}) {
        FocusRig rig(modes);
        expect_tracking(rig, 1);
    }
}

TEST(PeakTracking, FindsWhatIsTooFarOutOfFocusToBeMeasured) {
    FocusRig rig(adaptive_modes);
    rig.core.TensorModeConfigSet({.tensorProfile = true, .trackingSpeedSelect = true}, {});
    rig.scene.meta.af.afStepSizeFine = 3;
    rig.scene.Place({200});
    rig.MoveTo(20);
    rig.around = [&](const auto& work) {
        // Nothing can be measured below 130, so tracking has to cross 110 codes from its start at
        // 20 without a reading.
        if (rig.lens < 130) rig.scene.WindowStats(0) = {};
        work();
    };
    EXPECT_NEAR(rig.Track(), 200, 2);
}

TEST(PeakTracking, WithTiles) {
    FocusRig rig({.newStats = true, .adaptiveSearch = true, .afTileMode = true});
    rig.scene.UseFaceWindow(0);
    rig.scene.UseGrid(0, 0, 0, 4);
    rig.scene.UseGrid(focus::face_grid, 4, 4, 1);
    expect_tracking(rig, 1, 3);

    rig.scene.Place({140});
    rig.scene.cell[5][5] = {125};
    // At a percentile of 100 the one sharp tile at 125 must outvote the many faint ones at 140.
    rig.core.TensorModeConfigSet({.qualityPercentile = 100}, {});
    for (auto& row : rig.scene.cell)
        for (Subject& cell : row)
            cell.depth = cell.position == 125 ? 1 : 0.1f;
    rig.MoveTo(80);
    EXPECT_EQ(rig.Track(), 125);
}

TEST(PeakTracking, WithBlurItEndsWithinHalfAStepAndWaitsForItsOwnResults) {
    FocusRig rig({.newStats = true, .adaptiveSearch = true, .blurMMode = true});
    rig.scene.UseBlurObject(BLURM_DEFAULT);
    expect_tracking(rig, 42 / 2);

    // Both runs start from a fresh core; otherwise what the first one learned could change the
    // second path.
    rig.core.Initialize();
    const Path undisturbed = track(rig, 60, {140});
    rig.core.Initialize();
    rig.around = [&](const auto& work) {
        const u32 state = rig.out.peakTrackingState;
        if ((state == AF_TRACKING_PROBING || state == AF_TRACKING_CLIMBING) &&
            rig.scene.meta.frameCount % 2 == 0) {
            // Flipping the lowest bit puts the result one code off the lens, 60 becoming 61, so it
            // belongs to another position. Its flat 900s would upset the climb if they were used.
            // Odd frames stay intact, so tracking can still advance.
            rig.scene.blur.frame.lensPosition ^= 1;
            std::ranges::fill(rig.scene.blur.tiles, sBlurMTileScores{{900}, {900}, {}, {}});
        }
        work();
    };
    EXPECT_EQ(track(rig, 60, {140}), undisturbed);
}

TEST(PeakTracking, GoesBackOnAFlatWallAndWhilePanning) {
    FocusRig rig;
    EXPECT_EQ(track(rig, 100, {0, 0}).back(), 100);
    rig.tracking.returnToLast = true;
    // The lens is pushed to the far end after a run that ended at 100, and that earlier position
    // is the target. Steps shrink on approach: 64, 55, 22, 9, 4, 1.
    rig.lens = 255;
    rig.Track();
    EXPECT_THAT(rig.path, ElementsAre(191, 136, 114, 105, 101, 100));
}

TEST(PeakTracking, StartsAgainWhenAnotherPartOfThePictureIsMeasured) {
    FocusRig rig;
    rig.scene.UseWindows(2);
    rig.scene.Header().floatingAFWindow = 1;
    rig.scene.Header().floatingAFSize = rig.scene.Header().afWindowSize[1];
    rig.scene.Place({160});
    rig.scene.window[1].depth = 0.5f; // so it scores higher beside the peak
    rig.MoveTo(80);
    rig.tracking.useExcludedWindow = true;
    rig.around = [&](const auto& work) {
        // The switch happens once, when climbing has begun. Scores from the two windows can't be
        // compared, so a climb that kept its old points could take the drop for a passed peak.
        if (rig.out.peakTrackingState == AF_TRACKING_CLIMBING)
            rig.tracking.useExcludedWindow = false;
        work();
    };
    EXPECT_NEAR(rig.Track(), 160, 1);
}

TEST(PeakTracking, ThatGivesUpHasTurnedByNothing) {
    FocusRig rig;
    rig.around = [&](const auto& work) {
        // The camera turns by 0.02 radians a frame, so passing 0.088 takes at least five frames of
        // tracking.
        const double angle = 0.02 * rig.scene.meta.frameCount;
        rig.scene.down = {float(std::sin(angle)), 0, float(-std::cos(angle))};
        work();
    };
    track(rig, 100, {160});
    EXPECT_GT(rig.core.GetAfMaxScanAngle(), 0.088f);
    track(rig, 100, {0, 0});
    EXPECT_EQ(rig.core.GetAfMaxScanAngle(), 0);
}

/// While the lens moves, only a large face is measured.
TEST(PeakTracking, RemembersTheFaceThatWasThereWhenItBegan) {
    for (const bool face : {true, false}) {
        FocusRig rig;
        if (face) rig.scene.UseFaceWindow(0);
        // Copied before the hook erases it. The hook clears the size after work(), so the first
        // frame still sees the face and later ones don't.
        const auto size = rig.scene.Header().faceAFSize;
        rig.around = [&](const auto& work) {
            work();
            rig.scene.Header().faceAFSize = {};
        };
        rig.scene.Place({160});
        rig.lens = 100;
        rig.Track();
        EXPECT_GT(rig.steps, 5);
        EXPECT_EQ(rig.out.roiSnapshot[2], size.width);
        EXPECT_EQ(rig.out.roiSnapshot[3], size.height);
    }
}

TEST(PeakTracking, EndsAtASubjectBeyondTheRange) {
    FocusRig rig;
    rig.tracking.startDir = 1;
    // The first step is cut off at the end of the range, and the lens looks back at 242 before it
    // returns to 255.
    EXPECT_THAT(first_of(track(rig, 250, {290}), 2), ElementsAre(255, 242));
    EXPECT_EQ(rig.lens, 255);
    EXPECT_LE(rig.steps, 25);
    // After a long climb it doesn't turn round, but stays at its last step.
    EXPECT_TRUE(std::ranges::is_sorted(track(rig, 170, {290})));
    EXPECT_EQ(rig.lens, 244);
}

TEST(PeakTracking, StaysOnItsHillWhenAHandCoversTheLens) {
    for (const focus::Modes modes : {focus::Modes{}, bank_modes}) {
        FocusRig rig(modes);
        rig.around = [&](const auto& work) {
            // Readings vanish from 150 on, before the peak at 160 is reached. The lens must stay
            // between 125 and 175 rather than wander off.
            if (rig.lens >= 150) rig.scene.WindowStats(0) = {};
            work();
        };
        track(rig, 90, {160});
        EXPECT_NEAR(rig.lens, 150, 25);
    }
}

TEST(PeakTracking, StepsFollowSpeedScaleAndSlowDown) {
    // Each case lists the first two positions from 100. The plain steps are 13 and 25; a scale of
    // 2 halves them to 6 and 12, a scale of 0 counts as 1, and a scale of 1000 still moves one
    // code at a time. Without startDir the lens first goes down to 87, then back.
    const struct {
        focus::TrackingOptions options;
        float scale;
        Path first;
    } cases[] = {
        {{.startDir = 1}, 1, {113, 138}},
        {{.startDir = 1, .speed = 10}, 1, {118, 143}},
        {{.startDir = 1}, 2, {106, 118}},
        {{.startDir = 1}, 0, {113, 138}},
        {{.startDir = 1}, 1000, {101, 102}},
        {{.slowDown = true, .startDir = 1}, 1, {110, 129}},
        {{.slowDown = true, .gainLevel = 16, .startDir = 1}, 1, {111, 133}},
        {{.startDir = 1, .speed = 0x109}, 1, {104, 113}},
        {{}, 1, {87, 100}},
    };
    FocusRig rig(bank_modes);
    for (const auto& it : cases) {
        rig.tracking = it.options;
        rig.scene.meta.af.apsSensitivity = it.scale;
        EXPECT_EQ(first_of(track(rig, 100, {160}), 2), it.first) << &it - cases;
        EXPECT_EQ(rig.lens, 160);
    }
}

TEST(PeakTracking, ALongClimbKeepsItsNewestPoints) {
    FocusRig rig(adaptive_modes);
    sMetaData& meta = rig.scene.meta;
    meta.frameRate = 0;
    // Single-code steps over 160 codes make the climb longer than twice AF_MAX_HILL_POS. If the
    // newest points were the ones dropped, the peak at 170 would be missed.
    meta.af.afStepSizeMedium = meta.af.afStepSizeCoarse = 1;
    EXPECT_GT(track(rig, 10, {170}).size(), 2 * focus::AF_MAX_HILL_POS);
    EXPECT_EQ(rig.lens, 170);
}

} // namespace
} // namespace aaa::test
