/*
 * Runs whole focus searches against a simulated scene and checks where the lens ends, which way it
 * went and how many frames it took. Three kinds are covered: a search through a preset list, an
 * adaptive one that probes and then chooses its steps, and one that uses blur results as well.
 * Many tests hang a function on rig.around, which wraps the work of a frame and can change the
 * scene before or after it. A rig keeps its state from one search to the next, and several tests
 * rely on that to show that nothing harmful is carried over.
 */
#include "camera/drivers/Algorithm/3A/focus/test/FocusRig.h"
#include "camera/drivers/Algorithm/3A/test/bare.h"

#include <numeric>

namespace aaa::test {
namespace {

using testing::ElementsAre;

/// FOCUS_STRIDE=1 tries every start with every subject.
int sweep_stride() {
    // The number is the increment of both loops in FindsEverySubjectFromEveryStart, so it has to
    // be at least 1 for them to end.
    const char* const stride = std::getenv("FOCUS_STRIDE");
    return stride != nullptr ? std::atoi(stride) : 7;
}

// The adaptive search with its probe, and blur results on top.
constexpr focus::Modes blur_search = {
    .newStats = true, .adaptiveSearch = true, .jitterEnable = true, .blurMMode = true};

// The list has nine positions, and the tenth entry of the path is the move back to the best one:
// 160 is 10 away from the subject, 128 is 22. With the prediction on, the peak is worked out
// between the listed positions, which gives 151, and an override beats both.
TEST(PresetSearch, VisitsItsListAndEndsAtTheBest) {
    FocusRig rig;
    rig.modes = {.adaptiveSearch = true,
                 .jitterEnable = false}; // no history: it counts for nothing
    rig.lens = 77;
    rig.scene.Place({150});
    rig.Search();
    EXPECT_THAT(rig.path, ElementsAre(0, 32, 64, 96, 128, 160, 192, 224, 255, 160));
    EXPECT_EQ(rig.steps, 11);
    rig.core.PeakPredictionEnable(true);
    EXPECT_EQ(rig.Search(), 151);
    rig.core.FocusPosOverride(33);
    EXPECT_EQ(rig.Search(), 33);

    FocusRig bank(bank_modes);
    bank.scene.Place({150});
    EXPECT_EQ(bank.Search(), 150);
}

// The peak at 100 lies next to position 96, the fourth in the list. A third value of 2 ends the
// scan two positions later, after 6, and a value of 1 after 5. A first value of 0 turns the early
// end off, so that all 9 are visited.
TEST(PresetSearch, EndsEarlyWhenItIsWellPastThePeak) {
    const struct {
        focus::EarlyOutParam param;
        float subject;
        u32 positions;
    } cases[] = {
        {{1, 1, 2, 56}, 100, 6}, {{1, 1, 1, 56}, 100, 5}, {{1, 1, 1, 10}, 100, 7},
        {{0, 1, 2, 56}, 100, 9}, {{1, 1, 2, 56}, 0, 9}, // a best position of 0 stands for none
    };
    for (const focus::Modes modes : {focus::Modes{}, bank_modes}) {
        FocusRig rig(modes);
        for (const auto& it : cases) {
            rig.core.SetEarlyOutParam(it.param);
            rig.scene.Place({it.subject});
            EXPECT_EQ(rig.Search(), it.subject);
            // The pointer difference prints the index of the case that failed.
            EXPECT_EQ(rig.host.scanSteps, it.positions) << &it - cases;
        }
        // The best position comes first, so the scores fall from the start. Only with at_start set
        // may that end the scan, after 100, 130 and 160; otherwise all five are visited.
        const u8 falling[] = {100, 130, 160, 190, 220};
        rig.core.SetSearchPosition(falling, 5);
        rig.scene.Place({100});
        for (const u8 at_start : {0, 1}) {
            rig.core.SetEarlyOutParam({1, at_start, 2, 56});
            rig.Search();
            EXPECT_EQ(rig.host.scanSteps, at_start ? 3u : 5u);
        }
    }
}

// The adaptive search chooses positions of its own. The second entry has to be 32 again
// afterwards, as in the default list, or the preset search would walk through what the other one
// left.
TEST(PresetSearch, HasItsListAgainAfterAnAdaptiveOne) {
    FocusRig rig(adaptive_modes);
    rig.lens = 120;
    rig.scene.Place({60});
    rig.Search();
    rig.modes = {};
    rig.scene.Place({220});
    EXPECT_NEAR(rig.Search(), 220, 2);
    EXPECT_EQ(rig.host.scanPositions[1], 32);
}

// Window 15 has no size in this scene, so it yields no score to go by. The search must not wait
// for the face or end at a default, but find the subject at 100.
TEST(PresetSearch, ForAFaceWhoseWindowIsOffGoesByTheWholePicture) {
    FocusRig rig;
    rig.core.PeakPredictionEnable(true);
    rig.scene.UseFaceWindow(15);
    rig.scene.Place({100});
    EXPECT_NEAR(rig.Search(), 100, 2);
}

// A list may have 1 to 256 entries, and there may be at most 16 weights. A refused list leaves the
// old one in place, which the 11 steps of the default search show. With 256 entries the lens stops
// at each position, so the subject at 201 is met exactly.
TEST(PresetSearch, RefusesListsThatDoNotFit) {
    FocusRig rig;
    u8 codes[257];
    std::iota(codes, codes + 257, 0);
    const float weights[17] = {};
    EXPECT_FALSE(rig.core.SetSearchPosition(codes, 0));
    EXPECT_FALSE(rig.core.SetSearchPosition(codes, 257));
    EXPECT_FALSE(rig.core.SetOneShotJitterWinWeights(weights, weights, 17));
    EXPECT_FALSE(rig.core.TensorModeConfigSet({}, codes));
    rig.Search();
    EXPECT_EQ(rig.steps, 11);
    EXPECT_TRUE(rig.core.SetSearchPosition(codes, 256));
    rig.scene.Place({201});
    EXPECT_EQ(rig.Search(), 201);
}

// The face's left edge moves on every four frames, so a search that restarted on each change could
// go on for long. Under a flash it starts again once, at the cost of 3 frames, and without a flash
// not at all.
TEST(PresetSearch, ForAFlashStartsAgainOnceWhenTheFaceMoves) {
    for (const bool flash : {false, true}) {
        FocusRig rig(bank_modes);
        rig.scene.UseFaceWindow(0);
        rig.around = [&](const auto& work) {
            rig.scene.Header().faceAFStartX = u16(rig.scene.meta.frameCount / 4);
            work();
        };
        EXPECT_EQ(rig.Search(flash), 128);
        EXPECT_EQ(rig.steps, flash ? 14 : 11);
        EXPECT_EQ(rig.host.roiRestartDone, flash);
    }
}

// One rig serves all pairs of start and subject, so each search also begins with what the one
// before has left. The limit of 22 frames catches a scan that finds the peak by visiting far too
// much. An ASSERT is used so that a broken search fails once and not thousands of times.
TEST(AdaptiveSearch, FindsEverySubjectFromEveryStart) {
    for (const bool thin_lens : {false, true}) {
        FocusRig rig(adaptive_modes);
        rig.scene.thin_lens = thin_lens;
        rig.UseEarlyOut();
        for (int start = 0; start <= 255; start += sweep_stride()) {
            for (int subject = 20; subject <= 235; subject += sweep_stride()) {
                rig.scene.Place({float(subject)});
                rig.MoveTo(u16(start));
                ASSERT_NEAR(rig.Search(), subject, 1) << "from " << start;
                ASSERT_LE(rig.steps, 22) << start << " to " << subject;
            }
        }
    }
}

/// The same in all windows and filters.
void show_everywhere(FocusScene& scene, double value) {
    // Filter i gets i + 1 times the value, the same scale that the scene gives its filters, so the
    // order of the pointers matters. The value must not be negative, because converting a negative
    // double to u64 is undefined; callers cut it off at 0.
    for (std::size_t window = 0; window < 9; ++window) {
        auto& it = scene.WindowStats(window).filters;
        sStatSum* const filters[] = {
            &it.bayerY_3x3[0],   &it.bayerY_3x3[1],  &it.bayerY_15x3_bpf[0], &it.bayerY_15x3_bpf[1],
            &it.bayerY_hiir,     &it.bayerY_viir,    &it.raw_7x1_hfir[0],    &it.raw_7x1_hfir[1],
            &it.raw_7x1_hfir[2], &it.raw_7x1_hfir[3]};
        for (std::size_t i = 0; i < std::size(filters); ++i)
            *filters[i] = sStatSum::of(u64(1e9 * value * double(i + 1)));
    }
}

// A floor of 0.9 leaves a score only close to the peak, too little for a fit, so the highest score
// decides, even at position 0. A floor of 1 leaves nothing, and the lens goes to the default of
// 42. Both focus modes have to agree.
TEST(PresetSearch, WithoutAFitTakesTheHighestScoreOrTheDefault) {
    const struct {
        float subject;
        double floor; // what the filters leave out
        int found;
    } cases[] = {{128, 0.9, 128}, {0, 0.9, 0}, {128, 1, 42}};
    for (const u16 matrix : {0, 1})
        for (const auto& it : cases) {
            FocusRig rig(bank_modes);
            rig.core.FocusModeSet(matrix);
            rig.scene.UseWindows(4);
            rig.around = [&](const auto& work) {
                const double sharpness = rig.scene.Sharpness({it.subject}, rig.lens);
                show_everywhere(rig.scene, std::max(0.0, sharpness - it.floor));
                work();
            };
            EXPECT_EQ(rig.Search(), it.found) << matrix << ' ' << &it - cases;
        }
}

// In the first case the filters read zero far from the subject, in the second five of the nine
// windows read zero throughout. Either way, the search starts at 100 and has to turn to 60, so
// zeros must not count as votes for a direction.
TEST(AdaptiveSearch, WhatReadsZeroHasNoSayInTheDirection) {
    const struct {
        std::size_t dark; // of nine windows
        double floor;     // what the filters leave out
    } cases[] = {{0, 0.2}, {5, 0}};
    for (const bool tracks : {false, true})
        for (const auto& it : cases) {
            FocusRig rig(adaptive_modes);
            rig.UseEarlyOut();
            rig.scene.UseWindows(9);
            rig.MoveTo(100);
            rig.around = [&](const auto& work) {
                const double sharpness = rig.scene.Sharpness({60}, rig.lens);
                show_everywhere(rig.scene, std::max(0.0, sharpness - it.floor));
                // Comes after show_everywhere, which fills all nine windows again in each frame.
                for (std::size_t window = 0; window < it.dark; ++window)
                    rig.scene.WindowStats(window) = {};
                work();
            };
            EXPECT_NEAR(tracks ? rig.Track() : rig.Search(), 60, 2) << tracks << ' ' << it.dark;
        }
}

// Without a prediction, given as -1, the lens ends at 42. A prediction of 0 is a real position and
// must not be taken for none.
TEST(AdaptiveSearch, ThatSeesNothingEndsAtItsMastersPosition) {
    for (const int predicted : {-1, 0, 150}) {
        FocusRig rig(adaptive_modes);
        rig.UseEarlyOut();
        rig.core.MatrixModeOverrideDefaultPosition(s16(predicted));
        // The window is emptied in each frame, before the work reads it, so the search has no
        // score from start to end.
        rig.around = [&](const auto& work) {
            rig.scene.WindowStats(0) = {};
            work();
        };
        EXPECT_EQ(rig.Search(), predicted < 0 ? 42 : predicted);
        EXPECT_TRUE(rig.core.MatrixModeUsedOverrideDefaultPosition());
    }
}

// Eight windows are sharp at 100, where the lens begins, and one at 140. With the jitter off there
// is no probe to choose a direction, so the search has to notice by its scores alone that it began
// at the peak and come back to it.
TEST(AdaptiveSearch, StaysWithWhatIsSharpAtAStartThatNoProbeHasChosen) {
    constexpr u8 list[] = {100, 120, 140};
    for (const bool tracks : {false, true}) {
        FocusRig rig(adaptive_modes);
        rig.UseEarlyOut();
        rig.modes.jitterEnable = false;
        rig.core.SetSearchPosition(list, std::size(list));
        rig.scene.UseWindows(9);
        rig.scene.Place({100, 0.3f});
        rig.scene.window[0] = {140, 0.2f};
        rig.tracking.startDir = 1;
        rig.around = [&](const auto& work) {
            // One filter hardly changes, so that tracking climbs away.
            for (std::size_t window = 0; window < 9; ++window)
                rig.scene.WindowStats(window).filters.bayerY_15x3_bpf[1] = sStatSum::of(1000);
            work();
        };
        rig.MoveTo(100);
        EXPECT_NEAR(tracks ? rig.Track() : rig.Search(), 100, 4) << tracks;
    }
}

// The run from 245 is there only for what it leaves behind, so its result is not checked. The
// third run starts like the first and has to end like it.
TEST(AdaptiveSearch, LeavesNoTuningToTheNext) {
    FocusRig rig(adaptive_modes);
    rig.UseEarlyOut();
    rig.core.FocusModeSet(1);
    rig.core.TensorModeConfigSet({.qualityPercentile = 75}, {});
    rig.scene.UseWindows(9);
    // Three windows have full contrast at 150 and six a weak one at 110, so the majority of the
    // windows points the other way.
    for (int i = 0; i < 9; ++i)
        rig.scene.window[i] = i < 3 ? Subject{150} : Subject{110, 0.25f};
    for (const u16 start : {60, 245, 60}) {
        rig.MoveTo(start);
        const int found = rig.Search();
        if (start == 60) {
            EXPECT_NEAR(found, 150, 2);
        }
    }
}

// Window 0 is the only one that counts here, so its scores and the weighted ones must be equal.
// The first steps are those of the probe, and an entry left unset there would show as a
// difference.
TEST(AdaptiveSearch, TellsTheHostTheProbesScores) {
    FocusRig rig(adaptive_modes);
    rig.scene.Place({150});
    rig.MoveTo(60);
    rig.Search();
    for (std::size_t step = 0; step < 4; ++step)
        EXPECT_EQ(rig.host.weightedHistory[step], rig.host.windowHistory[0][step]) << step;
}

/// In the dark, too, where no probe tells the direction. A blank one gives way to all else, if the
/// search comes that far: an adaptive one would end by its noise.
TEST(AdaptiveSearch, AFollowedFaceDecidesByItself) {
    // A lux of 2 is below the 5 from which a probe is made, a depth of 0.4 is a face of little
    // contrast, and 0 is a blank one that shows nothing but noise.
    const struct {
        u16 lux;
        float depth;
        double noise;
    } cases[] = {{200, 1, 0}, {200, 0.4f, 0.003}, {2, 1, 0}, {2, 0.4f, 0.003}, {2, 0, 0.02}};
    for (const bool tiles : {false, true})
        for (const auto& it : cases)
            for (const u16 start : {100, 150, 200, 245})
                for (const float face : {60.0f, 140.0f}) {
                    // A blank face runs as a preset search, which comes to its end whatever the
                    // scores are, so that the rest of the picture can win.
                    focus::Modes modes = it.depth != 0 ? adaptive_modes : bank_modes;
                    modes.afTileMode = tiles;
                    FocusRig rig(modes);
                    rig.UseEarlyOut();
                    rig.core.TensorModeConfigSet(
                        {.roiQualityFloor = 4250, .roiFloorLimit = it.lux, .qualityPercentile = 75},
                        {});
                    FocusScene& scene = rig.scene;
                    const Subject subject = {face, it.depth};
                    scene.meta.ae.luxLevel = it.lux;
                    scene.noise = it.noise;
                    scene.UseWindows(9);
                    // The rest of the picture is sharp at 200 when the face is at 60, and at 120
                    // when it is at 140. The starts lie on both sides of either pair, so the
                    // nearest peak is often the wrong one.
                    scene.Place({260 - face});
                    scene.window[4] = subject;
                    scene.UseFaceWindow(4);
                    // With tiles, the cells under the face have to show it as well, or the tiles
                    // would vote against the window. The face's grid starts at cell 4, 4 with 4 x
                    // 4 tiles of one cell each, which are the rows and columns 4 to 7 filled here.
                    if (tiles) {
                        scene.UseGrid(0, 0, 0, 4);
                        scene.UseGrid(focus::face_grid, 4, 4, 1);
                        for (int row = 4; row < 8; ++row)
                            std::fill_n(&scene.cell[row][4], 4, subject);
                    }
                    rig.MoveTo(start);
                    EXPECT_NEAR(rig.Search(), it.depth != 0 ? face : 260 - face, 8)
                        << it.lux << " lux, depth " << it.depth << ", from " << start << ' '
                        << tiles;
                }
}

// The subject is at 180. From 240 the scan begins where the face clips, and from 100 where it does
// not. If its scores were counted in two ways, the jump between them at 130 could pass for a peak
// or hide the real one.
TEST(AdaptiveSearch, UnderAFlashCountsAFaceInOneWayThoughItClipsWhereItIsSharp) {
    for (const u16 start : {100, 240}) {
        FocusRig rig(adaptive_modes);
        rig.UseEarlyOut();
        rig.core.TensorModeConfigSet({.tensorProfile = true}, {});
        rig.scene.UseFaceWindow(0);
        rig.scene.Header().afExtensions[2] = 1;
        rig.MoveTo(start);
        rig.around = [&](const auto& work) {
            constexpr u32 quads = FocusScene::window_side * FocusScene::window_side / 4;
            constexpr double faint = 0.0016; // a hundredth of the brightness
            show_everywhere(rig.scene, faint * rig.scene.Sharpness({180}, rig.lens));
            _AF_Stat_Elem_Esko& face = rig.scene.WindowStats(0);
            std::ranges::fill(face.sum, sStatSum::of(u64{30000} * quads));
            // Up to position 130, 97 percent of the pixels are valid, beyond it 95, the share at
            // which a window counts as clipped. The multiplication comes first, so that the
            // integer division does not round the share to 0.
            face.validCount[6] = quads * (rig.lens <= 130 ? 97 : 95) / 100;
            work();
        };
        EXPECT_NEAR(rig.Search(true), 180, 4) << "from " << start;
    }
}

// The start at 220 is close to the background's peak at 200, whose contrast is also stronger. The
// face at 100 has to win all the same, and it covers the whole grid of tiles given to it.
TEST(AdaptiveSearch, ALargeFaceOfLittleContrastDecidesByItsTiles) {
    FocusRig rig(
        {.newStats = true, .adaptiveSearch = true, .jitterEnable = true, .afTileMode = true});
    rig.UseEarlyOut();
    FocusScene& scene = rig.scene;
    const Subject face = {100, 0.4f};
    scene.UseWindows(9);
    scene.Place({200});
    scene.window[4] = face;
    scene.UseFaceWindow(4);
    scene.UseGrid(0, 0, 0, 4);
    scene.UseGrid(focus::face_grid, 4, 4, 1);
    for (int row = 4; row < 8; ++row)
        std::fill_n(&scene.cell[row][4], 4, face);
    rig.MoveTo(220);
    EXPECT_NEAR(rig.Search(), 100, 4);
}

/// In one window of nine, until so many frames have passed, or from then on.
void show_face(FocusRig& rig, u32 frames, bool comes) {
    // Counts from the call, so it has to be called right before the search and after the lens is
    // moved. The function it installs copies these numbers but refers to the rig, in which it is
    // kept.
    const u32 last = rig.scene.meta.frameCount + frames;
    rig.scene.UseWindows(9);
    rig.around = [=, &rig](const auto& work) {
        // With frames at 3 and comes set, the face is missing up to the third frame and there from
        // the fourth on. With comes unset it is the other way round.
        const bool there = (rig.scene.meta.frameCount > last) == comes;
        u32& measured = rig.scene.blur.frame.levels[1].enable[BLURM_FD];
        // Sets up the window first and then takes the size away again if the face is absent, as
        // the setup would otherwise bring it back.
        rig.scene.UseFaceWindow(4);
        if (!there) rig.scene.Header().faceAFSize = {};
        measured = there;
        work();
        measured = 1; // the scene fills in its next scores
    };
}

// The face's window is sharp at 200 and the others at 60. Scores from before and after the change
// belong to different subjects, so the scan has to begin anew, whether the change falls into the
// probe or after it.
TEST(AdaptiveSearch, StartsAgainWhenAFaceComesOrGoes) {
    for (const bool comes : {false, true})
        for (const u32 frames : {3, 4, 5, 6}) {
            FocusRig rig(adaptive_modes);
            rig.UseEarlyOut();
            rig.scene.Place({60});
            rig.scene.window[4] = {200};
            rig.MoveTo(100);
            show_face(rig, frames, comes);
            EXPECT_NEAR(rig.Search(), comes ? 200 : 60, 4) << frames;
            EXPECT_TRUE(rig.host.roiRestartDone);
        }
}

// The hill at 45 stands on a slope that rises by 0.01 over the whole range. Coming from 245, the
// scores fall at first, from about 0.510 to 0.505 near 120, before the hill begins. That must not
// be taken for a peak left behind. The mirrored case has its hill at 255 - 45 = 210.
TEST(AdaptiveSearch, AGentleSlopeEndsNoScanInEitherDirection) {
    for (const bool mirrored : {false, true}) {
        FocusRig rig(adaptive_modes);
        rig.UseEarlyOut();
        rig.core.FocusModeSet(1);
        rig.scene.UseWindows(4);
        rig.around = [&](const auto& work) {
            const double at = mirrored ? 255 - rig.lens : rig.lens;
            const double hill = std::exp(-(at - 45) * (at - 45) / 800);
            show_everywhere(rig.scene, 0.5 * (1 + 0.02 * at / 255) + 0.5 * hill);
            work();
        };
        rig.MoveTo(mirrored ? 10 : 245);
        EXPECT_NEAR(rig.Search(), mirrored ? 210 : 45, 4);
    }
}

// Without a hint the probe takes two steps of 21, upwards from 60 and downwards from 200. If the
// subject lies ahead, the scan goes on: 81, 102, then 127. If it lies behind, the scan turns at
// the last probe, as in 121, 142, 117, or starts from an end of the range. At 10 with hint 2 there
// is no room for the probe, and the lens goes straight to 0.
TEST(AdaptiveSearch, TheProbeDecidesWhereTheScanStarts) {
    enum Plan { last_probe, near, far, goes_on };
    const struct {
        u16 start;
        u32 hint;
        float subject;
        Plan plan;
        Path first;
    } cases[] = {
        {60, 0, 200, goes_on, {81, 102, 127}},
        {200, 0, 40, goes_on, {179, 158, 133}},
        {100, 0, 40, last_probe, {121, 142, 117}},
        {150, 0, 220, last_probe, {129, 108, 120}},
        {20, 0, 0, near, {41, 62, 0}},
        {100, 2, 10, near, {79, 58, 0}},
        {240, 0, 255, far, {219, 198, 255}},
        {160, 1, 250, far, {181, 202, 255}},
        {10, 2, 100, near, {0}},
        {240, 1, 100, far, {255}},
    };
    FocusRig rig(adaptive_modes);
    rig.UseDebugSections();
    const sCIspMetaDataSharedCBAFDebug& debug = *rig.contrast_debug;
    for (const auto& it : cases) {
        SCOPED_TRACE(&it - cases);
        rig.probe_direction = it.hint;
        rig.scene.Place({it.subject});
        rig.MoveTo(it.start);
        rig.Search();
        // Cuts the path to its beginning, since the rest of the scan is not at issue here.
        rig.path.resize(it.first.size());
        // At most one of the three flags may be set, and the factors 1, 2 and 3 turn them into the
        // values of Plan. With none set, the sum is 0, which is last_probe, so the order of the
        // enumerators matters.
        EXPECT_EQ(rig.path, it.first);
        EXPECT_EQ(debug.restartFromNear + 2 * debug.restartFromFar + 3 * debug.continueFromJitter,
                  u32(it.plan));
    }
}

// A lux level of 4 is too dark for a probe, and the scan starts at once: at the list's first
// position or at an end of the range, as the cases show. From 5 on, the reference scan is what
// takes the place of the probe.
TEST(AdaptiveSearch, StartsWithoutAProbeInTheDarkOrAtTheReference) {
    FocusRig rig(adaptive_modes);
    rig.scene.Place({90});
    rig.scene.meta.ae.luxLevel = 4;
    const struct {
        u8 list[2];
        int first;
    } cases[] = {{{150, 120}, 150}, {{60, 30}, 0}, {{200, 230}, 255}};
    for (const auto& it : cases) {
        rig.core.SetSearchPosition(it.list, 2);
        EXPECT_EQ(rig.Search(), 90);
        EXPECT_EQ(rig.path[0], it.first);
    }

    rig.scene.meta.ae.luxLevel = 5;
    rig.modes.referenceScan = true;
    // The scan starts 32 away from the reference, on the side where the lens is, and moves towards
    // it by 10. For a lens at 50 and a reference of 80 that is 48, then 58. Results outside the
    // range are cut off: 20 - 32 becomes 0, and 240 + 32 becomes 255.
    for (const auto [start, reference, first, second] :
         {std::array{50, 80, 48, 58}, {100, 80, 112, 102}, {5, 20, 0, 10}, {250, 240, 255, 245}}) {
        rig.scene.meta.af.apsLogicalPosition = reference;
        rig.MoveTo(u16(start));
        EXPECT_EQ(rig.Search(), 90);
        EXPECT_THAT(std::span(rig.path).first(2), ElementsAre(first, second));
    }
}

// A shorter frame leaves less time for a move: 60 frames a second allow 15, and 30 allow 25. At 10
// the step is still 25, so a cap holds there, which lies higher with blur results.
TEST(AdaptiveSearch, ItsLongestStepFitsTheTimeBudget) {
    const struct {
        u16 fps;
        bool blur;
        u8 channel;
        s16 step;
    } cases[] = {{30, false, 0, 25}, {10, false, 0, 25}, {60, false, 0, 15},
                 {240, true, 0, 12}, {10, true, 0, 42},  {10, true, 1, 36}};
    FocusScene scene;
    scene.meta.af.afStepSizeCoarse = 1;
    for (const auto& it : cases) {
        // The frame rate is stored with 8 fractional bits, hence the shift.
        scene.meta.frameRate = u16(it.fps << 8);
        scene.meta.channel = it.channel;
        focus::StepRule rule;
        rule.InitAdaptiveStepSizeParams(focus::Optics(scene.meta), false, it.blur, false);
        EXPECT_EQ(rule.maxStepSize, it.step);
    }
}

// The scores drop by 100, then 50, then 20, at positions 25 apart. The step first grows from 25 to
// 30, and the fourth score brings it back to the rule's own reset value.
TEST(AdaptiveSearch, TheSecondFallingSlopeResetsTheStep) {
    focus::StepRule rule;
    std::vector<int> steps;
    for (const u64 score : {1000, 900, 850, 830}) {
        focus::Scores scores;
        std::ranges::fill(scores.filter, score);
        // Taken before the step is added, so it runs 0, 1, 2, 3 and matches the count of scores
        // given so far.
        const auto index = int(steps.size());
        rule.GetStepSizeFromFocusCurve(index, u16(20 + 25 * index), scores);
        steps.push_back(rule.stepSize);
    }
    EXPECT_THAT(steps, ElementsAre(25, 30, 30, rule.resetStepSize));
}

// The scores depend on the way already gone and not on the position, so both directions see the
// same curve. A rule that treats rising and falling positions differently would need another
// number of steps.
TEST(AdaptiveSearch, TheWayDownToAPeakHasAsManyStepsAsTheWayUp) {
    FocusScene scene;
    scene.meta.af.afStepSizeMedium = 8, scene.meta.af.afStepSizeCoarse = 12;
    const auto steps_to_peak = [&](bool down) {
        focus::StepRule rule;
        rule.InitAdaptiveStepSizeParams(focus::Optics(scene.meta), false, false, false);
        int count = 0;
        // The step used to advance is the one that the rule has just set from the score at this
        // place.
        for (int way = 0; !rule.trail.peakPassed; way += rule.stepSize) {
            focus::Scores scores;
            std::ranges::fill(scores.filter, u64(1e6 * scene.Sharpness({150, 0.9f}, u16(way))));
            rule.GetStepSizeFromFocusCurve(count++, u16(down ? 255 - way : way), scores);
        }
        return count;
    };
    EXPECT_EQ(steps_to_peak(true), steps_to_peak(false));
}

// With a frame rate and step sizes of 0, a scan that added its step unchecked would stay where it
// is. The 256 scan steps show that the lens moves on by 1 at a time through the whole range.
TEST(AdaptiveSearch, StepsOfZeroStillReachTheEnd) {
    FocusRig rig({.newStats = true, .plintorMode = true, .adaptiveSearch = true});
    sMetaData& meta = rig.scene.meta;
    meta.frameRate = meta.af.afStepSizeFine = meta.af.afStepSizeMedium = 0;
    meta.af.afStepSizeCoarse = 0;
    EXPECT_EQ(rig.Search(), 128);
    EXPECT_EQ(rig.host.scanSteps, 256u);
}

// When the picture and an object are sharp at different positions, the end lies in the middle: 120
// and 140 give 130, and 120 and 100 give 110.
TEST(BlurSearch, FollowsTheFaceHalfWayAndWaitsForItsOwnResults) {
    FocusRig rig(blur_search);
    rig.scene.UseBlurObject(BLURM_DEFAULT);
    rig.scene.Place({120});
    rig.MoveTo(20);
    EXPECT_NEAR(rig.Search(), 120, 1);
    const Path undisturbed = rig.path;

    // Every other frame brings results of another position, and of another scene.
    rig.MoveTo(20);
    const u32 before = rig.scene.meta.frameCount;
    rig.around = [&](const auto& work) {
        // Flipping the lowest bit of the position makes it differ from the real one in each case,
        // so such results do not belong to the lens. They have to be passed over, and the path has
        // to stay the same as without them.
        if ((rig.scene.meta.frameCount - before) % 2 == 0) {
            rig.scene.blur.frame.lensPosition ^= 1;
            std::ranges::fill(rig.scene.blur.tiles, sBlurMTileScores{{900}, {900}, {}, {}});
        }
        work();
    };
    rig.Search();
    EXPECT_EQ(rig.path, undisturbed);

    // Takes the disturbance away again, as the hook would otherwise stay for the searches that
    // follow.
    rig.around = [](const auto& work) { work(); };
    rig.scene.UseBlurObject(BLURM_TTF);
    rig.scene.blur_tile[BLURM_TTF].fill({140});
    rig.MoveTo(20);
    EXPECT_NEAR(rig.Search(), 130, 1);
    rig.scene.UseBlurObject(BLURM_FD);
    rig.scene.blur_tile[BLURM_FD].fill({100});
    rig.MoveTo(20);
    EXPECT_NEAR(rig.Search(), 110, 1);
}

// The landscape is sharp at 45, which is also the first start, so there the lens begins with a
// sharp picture and still has to leave it. Tracking is tried with a face only.
TEST(BlurSearch, FindsWhatIsTappedAndFacesBeforeALandscape) {
    struct {
        eBlurMObject object;
        bool tracks;
    } constexpr cases[] = {{BLURM_TTF, false}, {BLURM_FD, false}, {BLURM_FD, true}};
    for (const auto& [object, tracks] : cases)
        for (const int subject : {90, 130, 200})
            for (u16 start = 45; start < 255; start += 30) {
                FocusRig rig(blur_search);
                rig.scene.UseBlurObject(BLURM_DEFAULT);
                rig.scene.UseBlurObject(object);
                rig.scene.Place({45});
                rig.scene.blur_tile[object].fill({float(subject)});
                rig.MoveTo(start);
                EXPECT_NEAR(tracks ? rig.Track() : rig.Search(), subject, 8)
                    << object << ' ' << tracks << " from " << start;
            }
}

/// A search begins with what was measured before the tap that has asked for it: no tap, or the last
/// one, which that has left sharp.
TEST(BlurSearch, FollowsATapWhoseResultsComeLate) {
    for (const bool again : {false, true})
        for (const u16 start : {20, 100, 230}) {
            FocusRig rig(blur_search);
            rig.scene.UseBlurObject(BLURM_DEFAULT);
            if (again) rig.scene.UseBlurObject(BLURM_TTF);
            rig.scene.Place({60});
            rig.scene.blur_tile[BLURM_TTF].fill({float(start)});
            rig.MoveTo(start);
            int late = 2;
            // The first two frames show the old state, because the work runs before the change. In
            // the second, late reaches 0 and the tap appears; later it is negative and nothing
            // more happens.
            rig.around = [&](const auto& work) {
                work();
                if (--late != 0) return;
                rig.scene.UseBlurObject(BLURM_TTF);
                // Moves the rectangle as well as its content, so that this tap can be told from
                // the last one.
                rig.scene.blur.frame.levels[1].x0[BLURM_TTF] += 200;
                rig.scene.blur.frame.levels[1].x1[BLURM_TTF] += 200;
                rig.scene.blur_tile[BLURM_TTF].fill({160});
            };
            EXPECT_NEAR(rig.Search(), 160, 4) << again << " from " << start;
        }
}

// The sky has no sharpness and no confidence but the full blur extent, at each position. Mixed
// into the face's result, it would pull the end away from the subject, so it must get no share.
TEST(BlurSearch, GoesByTheFaceAloneBesideAWhiteSky) {
    for (const bool tracks : {false, true})
        for (const auto& [start, subject] : {std::pair{40, 100}, {120, 60}}) {
            FocusRig rig(blur_search);
            rig.scene.UseBlurObject(BLURM_DEFAULT);
            rig.scene.UseBlurObject(BLURM_FD);
            rig.scene.Place({float(subject)});
            rig.MoveTo(u16(start));
            rig.around = [&](const auto& work) {
                for (sBlurMTileScores& tile : rig.scene.blur.tiles) {
                    tile.sharpnessL1[BLURM_DEFAULT] = tile.sharpnessL2[BLURM_DEFAULT] = 0;
                    tile.blurConf[BLURM_DEFAULT] = 0;
                    tile.blurExtent[BLURM_DEFAULT] = 1;
                }
                work();
            };
            EXPECT_NEAR(tracks ? rig.Track() : rig.Search(), subject, 2) << tracks;
        }
}

// The subject is at 180 throughout and only the face's presence changes. Scores from both sides of
// the change must not be joined into one curve, or its missing part would shift the peak.
TEST(BlurSearch, HasAWholeCurveThoughAFaceComesOrGoes) {
    for (const bool tracks : {false, true})
        for (const bool comes : {false, true})
            for (const u32 frames : {1, 3, 5, 7}) {
                FocusRig rig(blur_search);
                rig.UseEarlyOut();
                rig.core.FocusModeSet(1);
                rig.scene.UseBlurObject(BLURM_DEFAULT);
                rig.scene.UseBlurObject(BLURM_FD);
                rig.scene.Place({180});
                rig.MoveTo(60);
                show_face(rig, frames, comes);
                EXPECT_NEAR(tracks ? rig.Track() : rig.Search(), 180, 4)
                    << tracks << ' ' << comes << ' ' << frames;
            }
}

TEST(BlurSearch, GoesOnByContrastWhenItsResultsStop) {
    for (const bool tracks : {false, true})
        for (const u32 frames : {0, 3, 8}) {
            FocusRig rig(blur_search);
            rig.scene.UseBlurObject(BLURM_DEFAULT);
            rig.scene.Place({120});
            rig.MoveTo(40);
            const u32 last = rig.scene.meta.frameCount + frames;
            rig.around = [&](const auto& work) {
                // No lens position reaches 1000, so from this frame on the blur results never fit
                // the lens. The search must not wait for them, and with frames at 0 this holds
                // from its beginning.
                if (rig.scene.meta.frameCount > last) rig.scene.blur.frame.lensPosition = 1000;
                work();
            };
            EXPECT_NEAR(tracks ? rig.Track() : rig.Search(), 120, 2) << tracks << ' ' << frames;
        }
}

// The search begins by contrast alone and gets its first blur results in the midst of the probe or
// the scan. The two kinds of score have different scales, so they cannot share one curve.
TEST(BlurSearch, StartsAgainWhenItsResultsBegin) {
    for (const bool tracks : {false, true})
        for (const u32 frames : {1, 2, 3, 6}) {
            FocusRig rig(adaptive_modes);
            rig.scene.UseBlurObject(BLURM_DEFAULT);
            rig.scene.Place({60});
            rig.MoveTo(100);
            const u32 last = rig.scene.meta.frameCount + frames;
            rig.around = [&](const auto& work) {
                rig.modes.blurMMode = rig.scene.meta.frameCount > last;
                work();
            };
            EXPECT_NEAR(tracks ? rig.Track() : rig.Search(), 60, 2) << tracks << ' ' << frames;
        }
}

// The adaptive and the blur search need the filter bank, so the preset list takes over while it is
// off. The bank goes off or comes on after 0, 2 or 8 frames, and the peak at 120 has to be found
// in both cases.
TEST(PresetSearch, StandsInWhileTheFilterBankIsOff) {
    for (const focus::Modes& modes : {adaptive_modes, blur_search})
        for (const bool ends_on : {false, true})
            for (const u32 frames : {0, 2, 8}) {
                SCOPED_TRACE(testing::Message()
                             << modes.blurMMode << ' ' << ends_on << ' ' << frames);
                FocusRig rig(modes);
                rig.scene.UseBlurObject(BLURM_DEFAULT);
                rig.scene.Place({120});
                rig.MoveTo(40);
                u32 last = rig.scene.meta.frameCount + frames;
                // Refers to last instead of copying it, so the new count set before the second
                // tracking run takes effect without another hook.
                rig.around = [&](const auto& work) {
                    rig.modes.newStats = (rig.scene.meta.frameCount > last) == ends_on;
                    work();
                };
                EXPECT_NEAR(rig.Search(), 120, 2);
                // Starts where the search has just ended, at the peak; the run after it starts
                // from 40 again.
                EXPECT_NEAR(rig.Track(), 120, 2);
                rig.MoveTo(40);
                last = rig.scene.meta.frameCount + frames;
                EXPECT_NEAR(rig.Track(), 120, 2);
            }
}

// The seed 7 is fixed, so a failure can be repeated, and FOCUS_ROUNDS replaces the 600 rounds for
// a longer or shorter run. A result other than 0 fails the test.
TEST(RandomFocus, EveryActivityEndsWithinTheRange) {
    const char* const rounds = std::getenv("FOCUS_ROUNDS");
    Digest digest;
    EXPECT_EQ(random_focus(7, rounds != nullptr ? std::atoi(rounds) : 600, digest), 0);
}

} // namespace
} // namespace aaa::test
