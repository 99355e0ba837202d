/*
 * Feeds made-up camera frames to the focus hint and checks in which frame, if at all, it asks for
 * a new search. A small fixture owns the metadata, statistics and blur that a frame refers to. The
 * tests change those in place and then run frames, so what the hint learned in earlier calls
 * carries over into later ones and the order of the calls matters. Further down, the parts are
 * checked alone: orientation from gravity, score bands, tunings, lists of lens positions and the
 * detection of panning.
 */
#include "camera/drivers/VIS/CGVSCore.h"
#include "camera/filters/Algorithm/3A/focus/hint/FocusHint.h"
#include "camera/filters/Algorithm/3A/focus/hint/SearchPlan.h"

#include <gmock/gmock.h>

namespace af {
namespace {

using testing::ElementsAre;

/// A hint that has laid its bands around scores of 1,000 in all its windows.
struct Watcher {
    // Only the first `windows` windows get a size, the rest stay at zero. The ten frames at the
    // end are part of the setup: they let the hint lay its reference at 1000, and a search due
    // among them would fail the test.
    explicit Watcher(HintVersion version, std::size_t windows = 1) {
        frame.version = version;
        frame.conditions = {.frameRate = 30 << 8, .lux = 500};
        std::fill_n(stats.afWindowSize, windows, sStatSize{100, 100});
        // Slot 4 of the snapshot names the window of the face that was last searched, so here
        // there is neither a face now nor one then.
        stats.faceAFWindow = stats.floatingAFWindow = meta.af.roiSnapshot[4] = FE_STATS_NO_WINDOW;
        std::ranges::fill(blur.frame.levels[0].enable, 1);
        show(1000);
        EXPECT_EQ(due_in(10), 0);
    }
    void show(s64 score) { std::ranges::fill(meta.af.windowScores, score); }
    /// The number of the frame in which a search is due, or 0.
    int due_in(int frames) {
        // Stops at the first frame that asks for a search, so the remaining frames are not run. A
        // result of 0 means that the full number has passed. Tests that ignore the result use this
        // just to let time go by.
        for (int i = 1; i <= frames; ++i)
            if (hint.GetFocusHint(frame)) return i;
        return 0;
    }
    void show_blur(eBlurMObject object, float extent = 0.3f) {
        for (sBlurMTileScores& tile : blur.tiles)
            tile.blurExtent[object] = extent;
    }
    // Puts a square face in window 0. Its size is what tells a face from none: tests make it
    // vanish by clearing faceAFSize alone.
    void show_face(u16 side) {
        stats.faceAFWindow = 0;
        stats.faceAFSize = {side, side};
    }
    // Records in the metadata that the last search was made for a face of this size in window 0.
    // Without it, a face that is still there would count as new again.
    void searched_face(u16 side) {
        std::ranges::copy(std::array<u16, 5>{0, 0, side, side, 0}, meta.af.roiSnapshot);
    }

    sMetaData meta = {};
    _FE_3A_Stats_Fiske stats = {};
    sBlurMOutput blur = {};
    // Bound to the three members above, so that writing to them changes what the hint sees next.
    // They have to stay in the same object as the frame.
    HintFrame frame = {.meta = meta, .stats = stats, .blur = blur};
    FocusHint hint;
};

TEST(Hint, ScoresThatFallStartASearchOnceTheyRestButADipDoesNot) {
    for (const HintVersion version : {HintVersion::v1, HintVersion::v2}) {
        Watcher it(version);
        it.show(250);
        // Three low frames are too few: the scores must stay down, and below it takes twelve
        // frames until the search is due.
        EXPECT_EQ(it.due_in(3), 0);
        it.show(1000);
        EXPECT_EQ(it.due_in(30), 0);
        it.show(250);
        EXPECT_EQ(it.due_in(30), 12);
        EXPECT_EQ(it.due_in(30), 0) << "the new scores are the reference now";
    }
}

TEST(Hint, MoreThanTwoThirdsOfTheWeightMustHaveChanged) {
    Watcher it(HintVersion::v1, 15);
    // Weights add up to 128: the three columns in the middle have 112, the middle row and
    // column 88.
    for (const int window : {2, 5, 6, 7, 8, 12})
        it.meta.af.windowScores[window] = 250;
    EXPECT_EQ(it.due_in(30), 0);
    // Windows are numbered by rows of five, so the middle row is 5 to 9 and the middle column 2, 7
    // and 12. Window 9 completes them: 88 of 128 is just over two thirds (85.3), while the six
    // windows without it fall short.
    it.meta.af.windowScores[9] = 250;
    EXPECT_EQ(it.due_in(30), 12);
}

/// In a video without phase detection the scores settle sooner.
TEST(Hint, APictureThatWasBlurredBeforeASearchIsNoReference) {
    for (const HintVersion version : {HintVersion::v1, HintVersion::v2}) {
        Watcher it(version);
        it.frame.conditions.video = true;
        it.show(300);
        EXPECT_NE(it.due_in(30), 0);
        it.frame.searching = true;
        EXPECT_EQ(it.due_in(10), 0);
        it.frame.searching = false;
        it.show(1000);
        // These frames lay the new reference at 1000. Had the blurred 300 from before the search
        // been kept, the drop to 700 below would not be measured against a sharp picture.
        EXPECT_EQ(it.due_in(20), 0);
        it.show(700);
        EXPECT_NE(it.due_in(30), 0);
    }
}

TEST(Hint, NothingStartsDuringASearchWithALockOrBeforeExposureRests) {
    for (bool HintFrame::*const flag :
         {&HintFrame::searching, &HintFrame::phaseInProcess, &HintFrame::lock}) {
        Watcher it(HintVersion::v1);
        it.frame.*flag = true;
        it.show(250);
        EXPECT_EQ(it.due_in(40), 0);
        // A search or phase detection in process discards the reference, whereas a lock keeps it
        // and only holds the search back.
        EXPECT_EQ(it.hint.watch.referenceValid, it.frame.lock);
    }
    Watcher it(HintVersion::v1);
    // Drops the reference laid by the constructor, so that the hint would have to lay a new one
    // while exposure is still moving.
    it.hint.ResetFocusHintParams();
    it.frame.exposureStable = false;
    it.due_in(10);
    it.show(250);
    EXPECT_EQ(it.due_in(40), 0);
}

/// A hand has covered the lens, say: what was sharp in the dark is blurred now. It may have come
/// and gone while the lens searched.
TEST(Hint, ASearchDuringWhichTheLightChangesIsRepeatedAtMostTwice) {
    for (const auto& [version, face] : {std::pair{HintVersion::v1, false},
                                        {HintVersion::v1, true},
                                        {HintVersion::v2, false},
                                        {HintVersion::v2, true}}) {
        Watcher it(version);
        if (face) {
            it.show_face(100);
            // The new face starts a search of its own. It is dealt with first, so that the repeats
            // counted below come from the light alone.
            EXPECT_NE(it.due_in(20), 0);
            it.searched_face(100);
        }
        // Each row starts in the light the previous one ended in, the first at 500. Going from 500
        // to 100 and back to 500 gives two repeats in a row, so the third change is refused. That
        // refusal ends the series: the next row dips from 100 to 30 and repeats although it ends
        // at 100 again.
        constexpr struct {
            u16 during, after;
            bool repeats;
        } searches[] = {{600, 500, false}, {500, 100, true}, {100, 500, true},
                        {500, 100, false}, {30, 100, true},  {100, 100, false}};
        for (const auto& [during, lux, repeats] : searches) {
            it.frame.searching = true;
            EXPECT_EQ(it.due_in(3), 0);
            it.frame.conditions.lux = during;
            EXPECT_EQ(it.due_in(6), 0);
            it.frame.conditions.lux = lux;
            it.frame.searching = false;
            EXPECT_EQ(it.due_in(30) != 0, repeats) << lux << (face ? " with a face" : "");
        }
        EXPECT_EQ(it.due_in(30), 0);
    }
}

TEST(Hint, ASearchDuringWhichAZoomChangesItsWindowsIsRepeated) {
    for (const HintVersion version : {HintVersion::v1, HintVersion::v2}) {
        Watcher it(version, 15);
        // Sizes are compared with those before the same search: 100 to 96 is too little, 96 to 60
        // repeats it, and 60 to 60 is no change.
        for (const auto& [height, repeats] : {std::pair{96, false}, {60, true}, {60, false}}) {
            it.frame.searching = true;
            EXPECT_EQ(it.due_in(3), 0);
            std::fill_n(it.stats.afWindowSize, 15, sStatSize{u16(height), 100});
            EXPECT_EQ(it.due_in(3), 0);
            it.frame.searching = false;
            EXPECT_EQ(it.due_in(30) != 0, repeats) << height;
        }
    }
}

TEST(Hint, ShakingAndPanningHoldASearchBackUntilTheCameraRests) {
    for (const HintVersion version : {HintVersion::v1, HintVersion::v2}) {
        for (const auto& [shake, moves] : {std::pair{0.0173f, false}, {0.0224f, true}}) {
            Watcher it(version);
            // Starts from the resting direction, so that the first step is as large as the later
            // ones, which swing between 0 and `shake`.
            it.hint.motion.previous = {0, -1, 0};
            for (int i = 1; i <= 30; ++i) {
                it.frame.gravity = {i % 2 * shake, -1, 0};
                EXPECT_EQ(it.due_in(1), 0);
            }
            // The last shaking frame already has gravity at rest. The smaller swing never counted
            // as movement, so nothing follows it; after the larger one a search is due in the
            // seventh still frame.
            EXPECT_EQ(it.due_in(30), moves ? 7 : 0);
        }
        Watcher it(version);
        it.frame.panning = true;
        it.show(250);
        EXPECT_EQ(it.due_in(40), 0);
        it.frame.panning = false;
        EXPECT_THAT(it.due_in(30), testing::AnyOf(5, 6));

        it.frame.scanAngle = 0.1f;
        EXPECT_THAT(it.due_in(30), testing::AnyOf(12, 13)) << "it has turned during the search";
    }
}

TEST(Hint, AFaceStartsASearchWhenItComesAndIsGivenRoomWhileItKeepsItsSize) {
    Watcher first(HintVersion::v1);
    first.show_face(100);
    EXPECT_EQ(first.due_in(5), 1);
    first.searched_face(100);
    first.due_in(10);
    first.show(500);
    // Scores at half the reference start nothing as long as the face keeps its size. Growing from
    // 100 to 130 does, with the same scores.
    EXPECT_EQ(first.due_in(40), 0);
    first.show_face(130);
    EXPECT_EQ(first.due_in(40), 5);

    Watcher second(HintVersion::v2);
    second.show_face(100);
    EXPECT_EQ(second.due_in(20), 10);
    second.searched_face(100);
    second.due_in(10);
    second.show(250);
    EXPECT_EQ(second.due_in(40), 0);
    second.show_face(200);
    EXPECT_EQ(second.due_in(40), 2);
}

/// While the lens moves, only a large face is measured.
TEST(Hint, AFaceThatIsMissingDuringASearchIsntNewBehindIt) {
    for (const HintVersion version : {HintVersion::v1, HintVersion::v2}) {
        Watcher it(version);
        it.show_face(100);
        EXPECT_NE(it.due_in(20), 0);
        it.frame.searching = true;
        // The face keeps its window and loses only its size, which is enough for it to count as
        // missing.
        it.stats.faceAFSize = {};
        EXPECT_EQ(it.due_in(20), 0);
        // A run that begins right behind another has never seen it.
        it.searched_face(version == HintVersion::v1 ? 0 : 100);
        it.frame.searching = false;
        it.show_face(100);
        EXPECT_EQ(it.due_in(60), 0);

        // This time it is missing while no search runs, so its return makes it a new face.
        it.stats.faceAFSize = {};
        it.due_in(20);
        it.show_face(100);
        EXPECT_NE(it.due_in(20), 0) << "it has been away";
    }
}

TEST(Hint, AFacesOwnWindowIsWatchedWhicheverItIs) {
    for (const HintVersion version : {HintVersion::v1, HintVersion::v2}) {
        Watcher it(version, 16);
        it.stats.faceAFWindow = 15;
        it.stats.faceAFSize = {100, 100};
        it.meta.af.roiSnapshot[4] = 15;
        EXPECT_NE(it.due_in(20), 0) << "there was none when it last searched";
        // This writes window 0 into the snapshot while the face stays in window 15. The doubled
        // size below then starts nothing, and neither do the other fifteen windows.
        it.searched_face(100);
        it.due_in(10);
        it.stats.faceAFSize = {200, 200};
        std::fill_n(it.meta.af.windowScores, 15, 250);
        EXPECT_EQ(it.due_in(40), 0);
        it.show(1000);
        it.due_in(10);
        // The face's window alone has changed now, and that suffices.
        it.meta.af.windowScores[15] = 250;
        EXPECT_NE(it.due_in(40), 0);
    }
}

/// The stream has begun with the face.
TEST(Hint, OnceAFaceHasLeftTheWholePictureDecides) {
    for (const HintVersion version : {HintVersion::v1, HintVersion::v2}) {
        Watcher it(version, 15);
        it.hint = {};
        it.show_face(100);
        it.searched_face(100);
        // A call ends early when a search is due, so the second one gives the hint time to lay its
        // reference afterwards.
        for (int searches = 0; searches < 2; ++searches)
            it.due_in(30);
        ASSERT_TRUE(it.hint.watch.referenceValid);
        it.stats.faceAFSize = {};
        it.stats.faceAFWindow = FE_STATS_NO_WINDOW;
        // Window 0, where the face was, keeps its 1000. If the hint still watched only that one,
        // it would notice nothing.
        std::fill_n(it.meta.af.windowScores + 1, 14, 250);
        EXPECT_NE(it.due_in(40), 0);
        EXPECT_EQ(it.hint.windows[7].voteWeight, 16) << "in the next search's probe";
    }
}

TEST(Hint, TheThirdVersionGoesByTheWatchedWindowsBlurAlone) {
    for (const auto& [watched, other] :
         {std::pair{BLURM_DEFAULT, BLURM_TTF}, {BLURM_TTF, BLURM_DEFAULT}}) {
        // The second case needs a sixteenth window besides the grid of fifteen.
        Watcher it(HintVersion::v3, 15 + (watched == BLURM_TTF));
        it.blur.frame.isTTF = watched == BLURM_TTF;
        it.show(250);
        it.show_blur(other);
        EXPECT_EQ(it.due_in(30), 0);
        // Pausing must not lay the reference anew: the lower scores and the other object's blur
        // still start nothing, and the watched blur is still seen as a change.
        it.hint.Pause();
        EXPECT_EQ(it.due_in(30), 0) << "the reference has kept its blur";
        it.show_blur(watched);
        EXPECT_EQ(it.due_in(30), 5);
    }
}

/// It is too large, say.
TEST(Hint, AFaceWithoutABlurMeasurementIsWatchedByItsScores) {
    Watcher it(HintVersion::v3, 15);
    it.blur.frame.levels[0].enable[BLURM_FD] = 0;
    it.show_face(100);
    EXPECT_NE(it.due_in(20), 0);
    it.searched_face(100);
    it.due_in(20);
    it.show_face(200);
    // With the face's blur switched off, neither its growth nor blur elsewhere in the picture
    // starts a search; only the scores do.
    it.show_blur(BLURM_DEFAULT);
    EXPECT_EQ(it.due_in(40), 0);
    it.show(250);
    EXPECT_NE(it.due_in(40), 0);
}

/// Phase detection has lost track, say.
TEST(Hint, BlurThatIsMeasuredOnlyNowIsNoChange) {
    Watcher it(HintVersion::v2, 15);
    float extent = 0;
    for (const int frames : {4, 7, 10}) { // while the reference is laid, or afterwards
        it.hint.ResetFocusHintParams();
        it.frame.version = HintVersion::v2;
        it.due_in(frames);
        it.frame.version = HintVersion::v3;
        // The extent rises by 0.3 each round, as the tiles still hold the value of the round
        // before.
        it.show_blur(BLURM_DEFAULT, extent += 0.3f);
        EXPECT_EQ(it.due_in(30), 0) << frames;
    }
    it.show(250);
    EXPECT_NE(it.due_in(40), 0);
    it.due_in(20);
    // The reference was laid at about 0.9, so this is a change downwards: less blur starts a
    // search as well.
    it.show_blur(BLURM_DEFAULT, 0.6f);
    EXPECT_NE(it.due_in(30), 0) << "the new reference has it";
}

TEST(Hint, FiveOfEightReadingsNearOneGTurnTheOrientation) {
    const struct {
        _sVector3d gravity;
        bool rear;
        u8 orientation;
    } cases[] = {{{1, 0, 0}, true, 2},    {{-1, 0, 0}, false, 2},      {{0, 1, 0}, true, 1},
                 {{0, -1, 0}, true, 3},   {{0.3f, 0, -0.9f}, true, 4}, {{0.3f, 0, 0.9f}, true, 5},
                 {{0, 0.8f, 0}, true, 0}, {{0, 1.2f, 0}, true, 0}};
    for (const auto& it : cases) {
        Motion motion;
        for (int i = 0; i < 5; ++i) {
            // Checked before each reading is taken, so four readings must still leave the
            // orientation at 0.
            EXPECT_EQ(motion.orientation, 0);
            motion.Take(it.gravity, it.rear, 0.02f, false);
        }
        EXPECT_EQ(motion.orientation, it.orientation) << &it - cases;
    }
}

TEST(HintBands, LieAroundTheMeanOrStartAtTheFloor) {
    History<s64> score;
    for (const s64 sample : {90, 110, 90, 110, 90, 110, 100})
        score.Enter(sample);
    // The mean is 100 and the squared differences add up to 600; divided by 6, one less than the
    // samples, that gives a deviation of 10. The band runs from 100 - 3.25 * 10 = 67.5, cut to 67,
    // to 100 + 3 * 10 = 130.
    score.SetBand({3.25, 3, 0.85});
    EXPECT_THAT((std::array{score.band.deviation, score.band.low, score.band.high}),
                ElementsAre(10, 67, 130));
    // Eleven deviations would reach below zero (100 - 110), so the band starts at 0.85 of the mean
    // instead.
    score.SetBand({11, 3, 0.85});
    EXPECT_EQ(score.band.low, 85);
}

TEST(HintTunings, FollowIntentLightAndZoom) {
    // One object serves all the updates, so each must also overwrite what the one before has left,
    // such as mutedFrameLimit.
    HintTuning it;
    const HintConditions dim = {
        .video = true, .focusPixels = true, .frameRate = 30 << 8, .lux = 10};
    it.UpdateFocusHintTuningV1(dim);
    // The tolerance is widened to double because std::array deduces its type only from elements of
    // one type.
    EXPECT_THAT((std::array{it.limits.below, it.limits.floor, double{it.tolerance}}),
                ElementsAre(387.5, 95, 1.5));
    EXPECT_EQ(it.weightFraction, 0.55f);
    EXPECT_THAT((std::array{it.outOfBandFrames, it.mutedFrameLimit}), ElementsAre(7, 0));

    it.UpdateFocusHintTuningV1(
        {.video = true, .focusPixels = true, .frameRate = 240 << 8, .gain = 121 << 8});
    EXPECT_THAT((std::array{it.aeStableFrames, it.settleFrames, it.outOfBandFrames}),
                ElementsAre(0, 5, 5));
    EXPECT_THAT((std::array{it.motionThreshold, it.scoreFactor}), ElementsAre(0.007f, 1.6f));

    it.UpdateFocusHintTuningV1({.zoom = 7.5f});
    EXPECT_FLOAT_EQ(it.lumaFactor, 5.25f);
    EXPECT_EQ(it.mutedFrameLimit, 1u);

    HintConditions muted = dim;
    muted.muted = true;
    it.UpdateFocusHintTuningV3(muted);
    EXPECT_THAT((std::array{it.extentLimit, it.metricLimits.above, it.metricLimits.floor}),
                ElementsAre(3.5, 15.75, 0.75));
    EXPECT_THAT((std::array{it.outOfBandFrames, it.mutedFrameLimit}), ElementsAre(9, 15));
}

TEST(SearchPlans, PlainPositionsAreEvenOnTheirScale) {
    SearchPlan plan;
    // The range must be set before the positions are computed, and the restriction comes last
    // because it cuts the finished list. Here 0 keeps it whole, 1 drops the lower end and 2 the
    // upper.
    const auto positions = [&](bool whole, u32 restriction = 0) {
        plan.getDefaultFocusScanRange(whole);
        plan.computeAFSearchPositions();
        plan.Restrict(restriction);
        return std::vector<int>(plan.positions.span().begin(), plan.positions.span().end());
    };
    // Two even scales meet at the knee: steps of about 18 up to 66 and of about 21 beyond.
    EXPECT_THAT(positions(false),
                ElementsAre(13, 31, 48, 66, 86, 107, 128, 149, 171, 192, 213, 234, 255));
    EXPECT_THAT(positions(true, 2), ElementsAre(0, 19, 37, 56, 76, 98, 121, 143));
    EXPECT_THAT(positions(true),
                ElementsAre(0, 19, 37, 56, 76, 98, 121, 143, 165, 188, 210, 233, 255));
    // Without a knee a single scale is left, with steps of 255 / 12 = 21.25. The new range does
    // not restore the knee, so the calls below use this scale too.
    plan.spacing.knee = 0;
    EXPECT_THAT(positions(true, 1), ElementsAre(85, 106, 128, 149, 170, 191, 213, 234, 255));
    positions(true);
    // Going from 191 down to 64 turns the list round and begins two entries ahead, at 234. The
    // test reads the table itself, not the span, so it says nothing about the count.
    plan.positions.Narrow(191, 64);
    EXPECT_THAT(std::vector(plan.positions.table.begin(), plan.positions.table.begin() + 12),
                ElementsAre(234, 213, 191, 170, 149, 128, 106, 85, 64, 43, 21, 0));
}

TEST(SearchPlans, TunedStepsMakeAListOrAreRefused) {
    SearchPlan plan;
    // The step is the tuned size divided by the sensitivity, 42 / 2 = 21. As 252 is the last
    // multiple in the range, the end of the range, 255, is added.
    ASSERT_TRUE(plan.computeNewStatsAFSearchPositions({{42}, 0, 255, 1, 1}, 2));
    plan.Restrict(1);
    EXPECT_THAT(std::vector(plan.positions.span().begin(), plan.positions.span().end()),
                ElementsAre(84, 105, 126, 147, 168, 189, 210, 231, 252, 255));
    EXPECT_TRUE(plan.computeNewStatsAFSearchPositions({{1}, 0, 255, 1, 1}, 1));
    // Single steps from 0 to 255 would make 256 positions, but the list ends up with 254.
    EXPECT_EQ(plan.positions.count, 254u);
    // Refused are a step of zero, a division by zero, a step of half a position and one that is
    // not a number.
    for (const auto& [size, sensitivity] :
         {std::pair<u16, float>{0, 1}, {42, 0}, {1, 2}, {42, NAN}})
        EXPECT_FALSE(plan.computeNewStatsAFSearchPositions({{size}, 0, 255, 1, 1}, sensitivity));
}

TEST(Panning, TakesTenTurnsOneWay) {
    const auto pans = [](std::vector<double> pixels) {
        _sPanningRingBuffer ring = {};
        _sQuaternion before = {1, 0, 0, 0};
        double angle = 0;
        bool found = false;
        for (const double shift : pixels) {
            // With the factor of 1000 passed below, a turn of shift / 1000 radians moves the
            // picture by about `shift` pixels.
            angle += shift / 1000;
            const _sQuaternion now = {std::cos(angle / 2), 0, std::sin(angle / 2), 0};
            found = GVSDetectPanningSimple(&ring, &before, &now, 1000, 0.5f);
            // The caller moves the ring on, after the detection has used the current slot. Its
            // length must not be zero by then.
            ring.index = (ring.index + 1) % ring.length;
            before = now;
        }
        return found;
    };
    EXPECT_TRUE(pans(std::vector(10, 0.6)));
    EXPECT_TRUE(pans(std::vector(12, -0.6)));
    EXPECT_FALSE(pans(std::vector(9, 0.6)));
    EXPECT_FALSE(pans(std::vector(10, 0.4)));
    // Large turns do not make up for the small one the other way: it breaks the run, and only five
    // follow it.
    EXPECT_FALSE(pans({5, 5, 5, 5, -0.1, 5, 5, 5, 5, 5}));
}

} // namespace
} // namespace af
