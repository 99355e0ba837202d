// What a scene is taken for, and where the lens goes.

#include "camera/filters/Algorithm/PDAF/test/Stage.h"
#include "pellum/test/firmware.h"

#include <gmock/gmock.h>

#include <cmath>
#include <cstring>
#include <numeric>
#include <random>

namespace PDAF::test {
namespace {

// Checks the way from measured tiles to a lens position at three levels: the defocus histogram,
// the scene that remembers and moves it, and the controller that decides whether to track, lock or
// ask for a search. Stage closes the loop: its depth or script answers for the tiles, and each run
// may move stage.lens, which the next run starts from. Judge skips the scene and hands the
// controller ready summaries. Histogram, scene and controller all keep state, so results depend on
// the runs before.
constexpr auto TILES = Histogram::TILES;

// An empty histogram has to give usable answers without dividing by its total of zero: location 0,
// and 50 percent for any place.
TEST(DefocusHistogram, KnowsItsTiles) {
    Histogram it;
    // Starts at 1 so that the 0 expected below must have been written by the call.
    float tail = 1;
    EXPECT_EQ(it.getLocationOfPercentile(50, &tail, TILES), 0);
    EXPECT_EQ(tail, 0);
    EXPECT_EQ(it.getPercentileForLocation(9, TILES), 50);
    EXPECT_EQ(it.getLocationOfTruncatedAverage(0, TILES), 0);

    // 10 lies halfway between the bins at 8 and 12, and each gets half of the tile. So 50 percent
    // are reached at 8 and all of it at 12, while the average is still exactly 10.
    it.add(10, {100, {1, 1}});
    it.refresh();
    EXPECT_EQ(it.getLocationOfPercentile(50, nullptr, TILES), 8);
    EXPECT_EQ(it.getLocationOfPercentile(100, nullptr, TILES), 12);
    EXPECT_FLOAT_EQ(it.getLocationOfTruncatedAverage(0, TILES), 10);
    // One bin further: the halves are now at 12 and 16, and 12 is the third bin above zero.
    it.offset(4);
    EXPECT_EQ(it.bins[Histogram::zeroBin + 3].value[0], 0.5f);
    // Far beyond the range. Both halves gather in the last bin, so nothing is lost.
    it.offset(500);
    EXPECT_EQ(it.bins[Histogram::NBINS - 1].value[0], 1);
}

// Against the tiles themselves.
TEST(DefocusHistogram, AgreesWithASortedList) {
    std::mt19937 random(3);
    std::normal_distribution<float> spread(-20, 40);
    Histogram it;
    std::vector<float> tiles(1000);
    for (float& tile : tiles) {
        tile = spread(random);
        // Every tile adds 1 to the first value and 2 to the second, hence the totals of 1000 and
        // 2000 at the end.
        it.add(tile, {1000, {1, 2}});
    }
    // Needed after add(), and below after filter(), before the histogram is asked again. After
    // offset() it is asked without one.
    it.refresh();
    std::ranges::sort(tiles);
    const auto agree = [&](float moved) {
        for (const int percent : {5, 30, 50, 70, 95}) {
            // The list has 1000 entries, so a percentile is found at ten times its number: 5
            // percent is tiles[50].
            const float place = tiles[static_cast<std::size_t>(percent) * 10] + moved;
            // A percentile lies up to a bin lower, since a bin's tiles count as below it.
            EXPECT_NEAR(it.getLocationOfPercentile(float(percent), nullptr, TILES), place - 2, 2.5);
            EXPECT_NEAR(it.getPercentileForLocation(place, TILES), percent, 3);
        }
        // With nothing truncated this must be the plain mean, and much closer than a percentile,
        // because a tile is shared between bins.
        EXPECT_NEAR(it.getLocationOfTruncatedAverage(0, TILES),
                    std::accumulate(tiles.begin(), tiles.end(), 0.0f) / 1000 + moved, 0.1);
    };
    agree(0);
    it.offset(-13);
    agree(-13);
    // Smoothing may neither move the distribution nor change its totals.
    it.filter();
    it.refresh();
    agree(-13);
    EXPECT_NEAR(it.total[0], 1000, 0.1);
    EXPECT_NEAR(it.total[1], 2000, 0.1);
}

TEST(PhaseScene, TheLensGoesStraightToACard) {
    for (const Intent intent : {VIDEO, PHOTO})
        for (const int budget : {0, 20}) {
            Stage stage;
            stage.intent = intent;
            stage.budget = budget; // the card is looked at piece by piece
            // Positions of the lens at which the card is sharp. The stage is kept, so each jump
            // starts at the card before, in both directions.
            for (const int card : {12, 83, 12, 180, 40}) {
                stage.depth = [card](const Rect&) { return static_cast<float>(card); };
                // With a budget the region comes in pieces, so a status is expected only after 6
                // runs instead of the first.
                const Output first = stage.run(budget == 0 ? 1 : 6);
                EXPECT_EQ(first.status, Status::TRACKING);
                stage.run(budget == 0 ? 2 : 12);
                EXPECT_NEAR(stage.lens, card, 4) << intent << budget;
            }
        }
}

TEST(PhaseScene, ATapChoosesBetweenTwoCards) {
    Stage stage;
    const auto half = stage.whole.size.x / 2;
    // The lens should stand at 60 for the left half and at 120 for the right.
    stage.depth = [half](const Rect& tile) { return tile.start.x < half ? 60.0f : 120.0f; };
    // The taps change sides each time, so the lens can't pass by staying where it is.
    for (const int x : {200, 3500, 10}) {
        stage.rois.tapSlot.rect = {{x, 1500}, {400, 400}};
        stage.run(4);
        EXPECT_NEAR(stage.lens, x < half ? 60 : 120, 4);
    }
    // Afterwards a face wins over the middle.
    stage.rois.tapSlot.rect = {};
    const ROIManager::Roi face = {RoiType::HUMAN_FACE, {{2800, 1000}, {600, 600}}, 1, true};
    // A tile that only touches the face already counts as the face.
    stage.depth = [&](const Rect& tile) { return tile.intersected(face.rect).isEmpty() ? 60 : 90; };
    for (int i = 0; i < 12; ++i) {
        // Handed over before each run, so that the face is tracked frame by frame like a real one.
        stage.rois.setObjects({&face, 1});
        stage.run();
    }
    EXPECT_NEAR(stage.lens, 90, 4);
    EXPECT_EQ(stage.scene->inFocusRoi.roiType, RoiType::HUMAN_FACE);
}

TEST(PhaseScene, WhatItKnowsMovesWithTheLens) {
    Stage stage;
    stage.run(5);
    // Reads the accumulated histogram of sceneInfo[1], not the latest measurement.
    const auto remembered = [&] {
        return stage.scene->sceneInfo[1].all.accumulated.getLocationOfTruncatedAverage(0, TILES);
    };
    EXPECT_NEAR(remembered(), 0, 1);
    // The card is sharp at 100, so what was 0 away is now 100 - 130 = -30.
    stage.lens = 130; // moved by somebody else
    stage.run();
    EXPECT_NEAR(remembered(), -30, 1);
    // An ignored update still records the lens position, 90, but must not shift what is
    // remembered, which stays at -30.
    stage.update->frameInfo.focusPosition = 90;
    stage.scene->update(PHOTO, *stage.update, false, true); // ignored
    EXPECT_EQ(stage.scene->sceneInfo[0].focusPos, 90);
    EXPECT_NEAR(remembered(), -30, 1);
    stage.scene->clear();
    // The same 0 that an empty histogram gives.
    EXPECT_EQ(remembered(), 0);
}

TEST(PhaseScene, FlareLeavesOnlyTheMean) {
    Stage stage;
    // Two depths in one region, so that its mean differs from either of them.
    stage.depth = [&](const Rect& tile) { return tile.start.x < 1800 ? 100.0f : 60.0f; };
    stage.update->context.output.flare.intensity = 1;
    std::vector<std::uint32_t> levels;
    for (int i = 0; i < 3; ++i) {
        // Put back each time, since a run may move the lens and the scene would then be a
        // different one.
        stage.lens = 100;
        stage.run();
        levels.push_back(stage.scene->sceneInfo[0].defocus.flareLevel);
    }
    // A climb by a quarter of the distance to 16, rounded down, gives these numbers: 4, then 4 +
    // 12 / 4 = 7, then 7 + 9 / 4 = 9.
    EXPECT_THAT(levels, testing::ElementsAre(4, 7, 9));
    EXPECT_FLOAT_EQ(stage.scene->sceneInfo[0].defocus.defocus,
                    stage.scene->regions[0].summary.defocus);
}

// The host runs the engine on a record that it can write to.
TEST(PhaseScene, SurvivesWhateverAHostAnswers) {
    std::mt19937 random(7);
    Stage stage;
    // Kept for the end, where the stage has to answer sensibly again.
    const auto honest = stage.script;
    stage.script = [&](const Rect&) {
        // Random words can form any bit pattern, so the floats in a result may also be NaN,
        // infinite or huge. The division covers the whole result only if its size is a multiple of
        // 4.
        std::uint32_t words[sizeof(TileResult) / 4];
        for (std::uint32_t& word : words)
            word = random();
        TileResult it;
        std::memcpy(&it, words, sizeof(it));
        return it;
    };
    for (int i = 0; i < 2000; ++i) {
        PixelEngine::Context& context = stage.update->context;
        // These fields belong to the context in the update, which is where the engine's answers
        // are read from, so they are scrambled as well.
        context.inputMode = random();
        context.params.miniMap.enabled = random() % 2;
        context.output.flare.intensity = static_cast<std::uint8_t>(random());
        stage.frame.lux = static_cast<std::uint16_t>(random() % 64);
        stage.intent = i % 2 == 0 ? VIDEO : PHOTO;
        const Output output = stage.run();
        // Checked in each round, because a NaN that gets into remembered state would stay there
        // and spoil later targets.
        ASSERT_TRUE(std::isfinite(output.target) && std::isfinite(output.rateFactor)) << i;
    }
    // Input mode, flare, light and script are restored, but the scene and the controller are not
    // cleared. They have to recover on their own from whatever they remembered.
    stage.update->context.inputMode = PixelEngine::FPC_AFE;
    stage.update->context.output.flare.intensity = 0;
    stage.frame.lux = 500;
    stage.script = honest;
    stage.depth = [](const Rect&) { return 77.0f; };
    stage.run(60);
    EXPECT_NEAR(stage.lens, 77, 4);
}

// --- the controller ---

TEST(PhaseController, ALockWaitsForTheRegionAndForTheLens) {
    Stage stage;
    // Less than half of the region in each run, so a pass over it takes several.
    stage.budget = 20; // of 48 tiles
    stage.run(5);
    stage.controller.focusNow(stage.time, {.focusingMode = PDAFCommandFocusNow::LOCK_WHEN_DONE,
                                           .timeLimit = 2000,
                                           .minScanCoverage = 50});
    // Tells the stage's next run that a request has been made.
    stage.newRequest = true;
    std::vector<Status> statuses;
    Output output;
    // Ends after 20 runs at the latest, so a lock that never comes fails the test instead of
    // hanging it.
    do {
        output = stage.run();
        statuses.push_back(output.status);
    } while (statuses.size() < 20 && output.status != Status::LOCKED);
    using enum Status;
    // What was measured before the request doesn't count: the status is pending until the region
    // has been looked at again, then it tracks, and it locks only when the lens has come to rest.
    EXPECT_THAT(statuses,
                testing::ElementsAre(PENDING, PENDING, PENDING, TRACKING, TRACKING, LOCKED));
    EXPECT_TRUE(output.focusStable);

    stage.depth = [](const Rect&) { return 30.0f; }; // the card goes away
    output = stage.run(50);
    EXPECT_EQ(output.status, LOCKED);
    // Compared exactly, since a locked lens may not even drift.
    EXPECT_EQ(stage.lens, 100);
    // A request with default values ends the lock, and the lens goes to the card's new place.
    stage.controller.focusNow(stage.time, {});
    stage.run(10);
    EXPECT_NEAR(stage.lens, 30, 4);
}

/// Runs the controller alone.
struct Judge {
    Output run(const SceneDefocus& cells, const SceneDefocus& profiles = {}) {
        // The clock advances by 33 with each call, about one frame in milliseconds, so anything
        // that depends on time is driven by the number of calls. Nothing here moves the lens;
        // frame.focusPosition stays as a test sets it.
        return controller.run(SENSORDESCR_ModA_IMX353_2X1HHC.focusTuning, false, intent,
                              stage.frame, cells, profiles, 48, time += 33);
    }
    // Used only for its frame, which tests change between calls.
    Stage stage;
    Intent intent = PHOTO;
    Controller controller;
    std::uint64_t time = 1000;
};

TEST(PhaseController, KnowsWhenThereIsTooLittleToSee) {
    // The cases stand on both sides of each limit. The default region needs a confidence above
    // 10000, or above 20000 during a search. Enough confidence doesn't make up for too few tiles:
    // 4 of 48 fail even with 90000. A tap needs 2 of its 4 tiles and a face 5 of its 12.
    const struct {
        SceneDefocus cells;
        bool searches;
        Status status;
    } cases[] = {
        {{RoiType::DEFAULT, 48, 40, 10000}, false, Status::NO_DATA},
        {{RoiType::DEFAULT, 48, 40, 10001}, false, Status::TRACKING},
        {{RoiType::DEFAULT, 48, 40, 10001}, true, Status::NO_DATA}, // a search is left later
        {{RoiType::DEFAULT, 48, 40, 20001}, true, Status::TRACKING},
        {{RoiType::DEFAULT, 48, 4, 90000}, false, Status::NO_DATA},
        {{RoiType::TAP, 4, 2, 2501}, false, Status::TRACKING},
        {{RoiType::TAP, 4, 1, 2501}, false, Status::NO_DATA},
        {{RoiType::HUMAN_FACE, 12, 5, 5001}, false, Status::TRACKING},
        {{RoiType::HUMAN_FACE, 12, 4, 5001}, false, Status::NO_DATA},
    };
    for (const auto& [cells, searches, status] : cases) {
        // A new one for each case, because the controller remembers what it decided before.
        Judge judge;
        judge.stage.frame.method = searches ? FocusMethod::CBAF_ONESHOT : FocusMethod::PDAF;
        EXPECT_EQ(judge.run(cells).status, status) << cells.total << ' ' << cells.totalConf;
    }
}

TEST(PhaseController, ATargetBeyondTheEndIsReachedThere) {
    // 255 + 5 and 0 - 3 lie outside the range, so the target is the end where the lens already
    // stands. From 100, a defocus of 5 still has to be driven, while 1 is close enough to count as
    // stable.
    for (const auto& [lens, defocus, stable] :
         {std::tuple{255, 5.0f, true}, {0, -3.0f, true}, {100, 5.0f, false}, {100, 1.0f, true}}) {
        Judge judge;
        judge.stage.frame.focusPosition = static_cast<std::uint16_t>(lens);
        const SceneDefocus cells = {RoiType::DEFAULT, 48, 40, 90000, 50, defocus};
        // The same frame three times, and only the last answer is checked.
        judge.run(cells);
        judge.run(cells);
        EXPECT_EQ(judge.run(cells).focusStable, stable) << lens;
    }
}

TEST(PhaseController, AsksForASearchWhenTheProfilesHaveMovedAway) {
    const SceneDefocus weak = {RoiType::DEFAULT, 48, 2, 100};
    const auto profiles = [](float defocus, int confidence = 5000) {
        return SceneDefocus{RoiType::DEFAULT, 48, 20, confidence, 50, defocus, 0, true};
    };
    // A plan starts at the lens and goes in steps of 20 the way the profiles moved: 100, 120 and
    // so on to 240, then 255, which makes 9. With less than a step left, as at 240 or 10, it
    // begins at that end and crosses the whole range, 14 positions. A movement of 5 is too small
    // for a search.
    const struct {
        int lens;
        float moved;
        std::vector<int> plan; ///< its first two positions, and its last
        std::size_t length;
    } cases[] = {{100, 40, {100, 120, 255}, 9},
                 {100, -40, {100, 80, 0}, 6},
                 {240, 40, {255, 235, 0}, 14},
                 {10, -40, {0, 20, 255}, 14},
                 {100, 5, {}, 0}};
    for (const auto& it : cases) {
        Judge judge;
        judge.stage.frame.focusPosition = static_cast<std::uint16_t>(it.lens);
        judge.run({RoiType::DEFAULT, 48, 40, 90000}); // it has led until now
        Output output;
        int frames = 0;
        // The profiles stay at 0 for six frames and then move in four equal steps, 10, 20, 30 and
        // 40 for a movement of 40. The loop ends with the first trigger.
        for (; frames < 40 && !output.forcedTrigger; ++frames)
            output = judge.run(
                weak, profiles(frames < 6 ? 0 : it.moved * std::min(1.0f, float(frames - 5) / 4)));
        EXPECT_TRUE(output.muteFocusHint);
        EXPECT_EQ(output.forcedTrigger, !it.plan.empty());
        // An ASSERT, because the length is used as an index below.
        ASSERT_EQ(output.searchPosCount, it.length);
        if (it.plan.empty()) continue;
        EXPECT_THAT(it.plan,
                    testing::ElementsAre(output.searchPositions[0], output.searchPositions[1],
                                         output.searchPositions[it.length - 1]));
        // Its own way through the range is no news.
        judge.stage.frame.method = FocusMethod::CBAF_ONESHOT;
        // During a search the lens itself moves the profiles' defocus, so even -80 must not end
        // the muting.
        EXPECT_TRUE(judge.run(weak, profiles(-80)).muteFocusHint);
        judge.stage.frame.method = FocusMethod::PDAF;
        // It starts over as soon as the profiles don't know, either.
        output = judge.run(weak, profiles(it.moved, 1000));
        EXPECT_FALSE(output.muteFocusHint);
        EXPECT_EQ(output.searchPosCount, 0);
        // 1000 was below this, which is why the plan was dropped.
        EXPECT_EQ(judge.controller.sweepTrigger().needed().minConf, 2500);
    }
    // Where the scene has jumped at once, nothing may keep others from a search.
    Judge judge;
    judge.run({RoiType::DEFAULT, 48, 40, 90000});
    // The full 97 comes in the first frame, without the gradual movement of the cases above, so
    // the hint is never muted.
    for (int frame = 0; frame < 8; ++frame)
        EXPECT_FALSE(judge.run(weak, profiles(97)).muteFocusHint);
    judge.stage.frame.method = FocusMethod::CBAF_ONESHOT;
    // Profiles back at 0 don't mute the hint while the search is still going on, but they do as
    // soon as it is over.
    EXPECT_FALSE(judge.run(weak, profiles(0)).muteFocusHint);
    judge.stage.frame.method = FocusMethod::PDAF;
    EXPECT_TRUE(judge.run(weak, profiles(0)).muteFocusHint);
}

TEST(PhaseController, ALockThatSeesTooLittleGetsASearch) {
    Judge judge;
    // With 60000 to go, the 8 frames of 33 below can't run into the time limit, so the trigger
    // must come from the lack of data.
    judge.controller.focusNow(
        1000, {.focusingMode = PDAFCommandFocusNow::LOCK_WHEN_DONE, .timeLimit = 60000});
    Output output;
    for (int frames = 0; frames < 8 && !output.forcedTrigger; ++frames)
        output = judge.run({RoiType::DEFAULT, 48, 2, 100});
    // The search is asked for while the lock is still pending, and the status admits that there is
    // nothing to go by.
    EXPECT_TRUE(output.forcedTrigger);
    EXPECT_EQ(output.status, Status::NO_DATA);
}

// For whoever wants to know why a lens doesn't move.
TEST(PhaseController, TellsWhatItThinks) {
    // The stage runs inside the firmware harness, whose log is read back at the end.
    pellum::test::run([] {
        const auto stage = std::make_unique<Stage>();
        // The flags have to be set before the first run, or its lines would be missing.
        stage->controller.logFlags = 0xFF;
        stage->scene->logFlags = 0x100;
        stage->controller.focusNow(
            1, {.focusingMode = PDAFCommandFocusNow::LOCK_WHEN_DONE, .timeLimit = 60000});
        stage->run();
        stage->scene->info(0);
        // Ends the lock. Together with the empty answers below, the log gets both sides: tracking
        // under a lock, and later runs without any confidence.
        stage->controller.focusNow(2, {});
        stage->script = [](const Rect&) { return TileResult(); };
        stage->run(60);
        const std::string text = pellum::test::log();
        // Each text may stand anywhere in the log, in any order, but it has to match to the last
        // space.
        for (const char* const line :
             {"    focusingMode            = LOCK_WHEN_DONE\n",
              "GAINERROR  ( 35 tiles) 10% =  0.0 | 25% =  0.0",
              "CH0 REGION0    DEFAULT   [RECT 1120 x 0800 @ (",
              "PDAF:CH0 [0] validTiles               =              35 (enter:000004, "
              "abort:000008)\n",
              "PDAF:CH0 [0]          confidence =>                  NO\n",
              "PDAF:CH0 [1] lockScanRemaining        =               0 (goal:000016)\n",
              "PDAF:CH0 [2] status                   =        TRACKING\n",
              "PDAF:CH0:Corr [0] bypassed  (flow != NO_DATA) = Y isTapToFocus = N isPreFlash = N\n",
              "PDAF:CH0:Corr [3] not confident, muteFocusHint = false, searchPosCount = 0\n"})
            EXPECT_TRUE(text.find(line) != text.npos) << line;
    });
}

} // namespace
} // namespace PDAF::test
