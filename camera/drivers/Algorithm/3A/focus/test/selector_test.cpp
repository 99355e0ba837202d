/*
 * Checks where a full focus search settles when windows, tiles, faces or blur objects see subjects
 * at different distances. Each test builds a FocusRig, lays out a scene, runs Search() and
 * compares the returned position with the subject that ought to win; some also read back the
 * reported window, the default flag or the scan count. Where the scene alone can't give a reading,
 * rig.around wraps the work and overwrites statistics before calling it. A rig is often searched
 * several times, so scene and settings carry over between expectations.
 */
#include "camera/drivers/Algorithm/3A/focus/test/FocusRig.h"
#include "camera/drivers/Algorithm/3A/test/bare.h"

namespace aaa::test {
namespace {

// Lays one subject over the scene, so give single windows their own subject only after this call.
// A Subject is a lens position, then a depth that sets its contrast: {200, 0.3f} is a weak subject
// at code 200.
void use_matrix(FocusRig& rig, std::size_t windows, Subject subject) {
    rig.core.FocusModeSet(1);
    rig.scene.UseWindows(windows);
    rig.scene.Place(subject);
}

TEST(MatrixFocus, AQuarterOfTheWeightIsEnoughForTheNearSubject) {
    FocusRig rig;
    use_matrix(rig, 15, {60});
    // Three of 15 equal windows hold 20% of the weight, short of a quarter, so 60 wins. Window 9
    // makes it four, or 26.7%, and the result jumps to 200.
    std::fill_n(rig.scene.window.begin(), 3, Subject{200});
    EXPECT_NEAR(rig.Search(), 60, 1);
    EXPECT_LT(rig.host.scanSteps, 9u);
    rig.scene.window[9] = {200};
    EXPECT_NEAR(rig.Search(), 200, 1);
    EXPECT_FALSE(rig.core.MatrixModeUsedOverrideDefaultPosition());
    EXPECT_EQ(rig.core.MatrixModeWindowIDGet(), 0);

    focus::Weights weights = focus::all_places<u8>(2);
    // The windows at 200 now hold 3 * 2 + 1 = 7 of 14 * 2 + 1 = 29, or 24.1%, so one lighter
    // window tips the result back to 60.
    weights[9] = 1;
    rig.core.SetWindowWeight(weights);
    EXPECT_NEAR(rig.Search(), 60, 1);
}

TEST(MatrixFocus, WindowsKeepTheirWeightsAndNumbersWhenOthersAreOff) {
    for (const focus::Modes modes : {focus::Modes{}, bank_modes}) {
        FocusRig rig(modes);
        use_matrix(rig, 8, {200, 0.3f});
        // Zero sizes switch off windows 0 to 5. If 6 and 7 were then renumbered from zero,
        // weights[7] would miss the subject at 100 and the reported ID would not be 7.
        std::fill_n(rig.scene.Header().afWindowSize, 6, sStatSize{});
        rig.scene.window[7] = {100};
        focus::Weights weights = {};
        weights[7] = 255;
        rig.core.SetWindowWeight(weights);
        EXPECT_NEAR(rig.Search(), 100, 1);
        EXPECT_EQ(rig.core.MatrixModeWindowIDGet(), 7);
        // Window 6 has no weight but is still measured, so it is listed beside 7, in either order.
        EXPECT_THAT(std::span(rig.core.MatrixModeDebugGet().windowIndexOut).first(2),
                    testing::UnorderedElementsAre(6, 7));
        EXPECT_EQ(rig.host.scanSteps, 6u);
    }
}

TEST(MatrixFocus, AFlatWallGivesTheDefaultAndSaysSo) {
    FocusRig rig;
    use_matrix(rig, 15, {100, 0.15f});
    EXPECT_EQ(rig.Search(), 42);
    EXPECT_TRUE(rig.core.MatrixModeUsedOverrideDefaultPosition());
    rig.core.MatrixModeOverrideDefaultPosition(90);
    EXPECT_EQ(rig.Search(), 90);
}

TEST(TensorFocus, TheWindowsWithTheBestPeaksDecide) {
    // The strong windows peak at 110, 130 and 150: the median is 130, the sharpest is 110, and the
    // percentile falls between the upper two. With the floor at 20000 they no longer decide, and
    // the weak windows' 200 comes back flagged as unbacked.
    const struct {
        eAFTensorBestPosSelectMode mode;
        float floor;
        int position;
        bool unbacked;
    } cases[] = {{AF_SELECT_PERCENTILE, 1000, 145, false},
                 {AF_SELECT_MEDIAN, 1000, 130, false},
                 {AF_SELECT_BEST_WINDOW, 1000, 110, false},
                 {AF_SELECT_MEDIAN, 20000, 200, true}};
    FocusRig rig(bank_modes);
    use_matrix(rig, 12, {200, 0.2f});
    rig.scene.window[2] = {130, 0.9f};
    rig.scene.window[5] = {110, 1};
    rig.scene.window[7] = {150, 0.8f};
    for (const auto& it : cases) {
        rig.core.TensorModeConfigSet({.qualityFloor = it.floor, .bestPosSelectMode = it.mode}, {});
        EXPECT_NEAR(rig.Search(), it.position, 1) << &it - cases;
        EXPECT_EQ(rig.core.MatrixModeUsedOverrideDefaultPosition(), it.unbacked);
        // The ID names the window with the best peak, whichever mode chose the position and even
        // when the floor rules that peak out.
        EXPECT_EQ(rig.core.MatrixModeWindowIDGet(), 5);
    }
}

TEST(TensorFocus, AWindowTakesItsBestFilterUnlessForVideo) {
    FocusRig rig(bank_modes);
    rig.scene.Place({90, 0.5f});
    rig.around = [&](const auto& work) {
        // This one filter peaks at 140 while the scene's subject stays at 90. Its value depends on
        // rig.lens, so it is written afresh each time, before work() runs.
        rig.scene.WindowStats(0).filters.raw_7x1_hfir[AF_STAT_B] =
            sStatSum::of(u64(1e6 * rig.scene.Sharpness({140}, rig.lens)));
        work();
    };
    EXPECT_EQ(rig.Search(), 140);
    EXPECT_EQ(rig.core.MatrixModeDebugGet().windowFilter[0], rawB_7x1_hfir);
    rig.core.TensorModeConfigSet({.tensorProfile = true}, {});
    EXPECT_EQ(rig.Search(), 90);
}

TEST(TensorFocus, AFilterThatSeesOnlyThePeakDoesNotSilenceItsWindow) {
    FocusRig rig(bank_modes);
    use_matrix(rig, 12, {200, 0.2f});
    rig.scene.window[0] = {96};
    rig.around = [&](const auto& work) {
        // A peak one code wide: a lens at 95 or 97 already reads zero. The window must still be
        // placed by its subject at 96, not dropped in favour of the 200 around it.
        rig.scene.WindowStats(0).filters.raw_7x1_hfir[AF_STAT_B] =
            sStatSum::of(rig.lens == 96 ? 1'000'000 : 0);
        work();
    };
    EXPECT_NEAR(rig.Search(), 96, 1);
}

TEST(TensorFocus, AFaceOrTheMastersWindowPicksItsOwnSubject) {
    for (const focus::Modes modes : {focus::Modes{}, bank_modes}) {
        FocusRig rig(modes);
        use_matrix(rig, 16, {60});
        rig.scene.window[15] = {180};
        rig.scene.window[3] = {120};
        EXPECT_EQ(rig.core.GetSingleAFRoiType(), AF_ROI_ALL_WINDOWS);
        rig.scene.UseFaceWindow(15);
        EXPECT_NEAR(rig.Search(), 180, 1);
        EXPECT_EQ(rig.core.GetSingleAFRoiType(), AF_ROI_FACE);
        // A slave window outranks the face until it is reset; then the face in window 15 decides
        // again, though the host still holds 3.
        rig.core.SetSlaveWindowID(3);
        EXPECT_NEAR(rig.Search(), 120, 1);
        rig.core.ResetSlaveWindowID();
        EXPECT_NEAR(rig.Search(), 180, 1);
        EXPECT_EQ(rig.host.slaveWindow, 3);
    }
}

TEST(TensorFocus, TheTilesOfALargeFaceDecideAndThenTheFramesOwn) {
    FocusRig rig({.newStats = true, .afTileMode = true});
    FocusScene& scene = rig.scene;
    scene.Place({60});
    scene.window[0] = {100};
    scene.UseFaceWindow(0);
    scene.UseGrid(0, 0, 0, 4);
    scene.UseGrid(focus::face_grid, 4, 4, 1);
    for (int row = 4; row < 8; ++row)
        std::fill_n(&scene.cell[row][4], 4, Subject{180, row == 5 ? 1 : 0.5f});
    EXPECT_EQ(rig.Search(), 180);
    // Without contrast in the face's tiles the search falls back on the frame's grid at 60, not on
    // window 0 at 100.
    for (int row = 4; row < 8; ++row)
        std::fill_n(&scene.cell[row][4], 4, Subject{180, 0});
    EXPECT_EQ(rig.Search(), 60);
    // With the window this small, its own statistics decide instead of tiles, hence 100.
    scene.Header().afWindowSize[0] = {170, 170};
    EXPECT_EQ(rig.Search(), 100);
}

TEST(TensorFocus, WithoutPlacesItGivesTheDefault) {
    for (const focus::Modes modes : {bank_modes,
                                     {.newStats = true, .afTileMode = true},
                                     {.newStats = true, .blurMMode = true}}) {
        FocusRig rig(modes);
        // The flag serves as a count: one window in tile mode, none otherwise.
        rig.scene.UseWindows(modes.afTileMode);
        rig.scene.UseFaceWindow(0);
        rig.scene.Header().afRoiEnable[focus::face_grid] = 1;
        EXPECT_EQ(rig.Search(), 42);
        EXPECT_TRUE(rig.core.MatrixModeUsedOverrideDefaultPosition());
    }
}

TEST(BlurFocus, UnderAFlashAFaceWhoseMeasuresDisagreeHasNoSay) {
    FocusRig rig(
        {.newStats = true, .adaptiveSearch = true, .jitterEnable = true, .blurMMode = true});
    rig.scene.UseBlurObject(BLURM_DEFAULT);
    rig.scene.UseBlurObject(BLURM_FD);
    rig.scene.Place({120});
    rig.scene.blur_tile[BLURM_FD].fill({200});
    rig.around = [&](const auto& work) {
        // The face's tiles peak at 200 but this measure peaks at 60. Without the flash the face
        // still wins; with it, the default object's 120 does.
        rig.scene.blur.tiles[0].sharpnessL2[BLURM_FD] =
            float(2 + rig.scene.Sharpness({60}, rig.lens));
        work();
    };
    for (const bool flash : {false, true}) {
        rig.MoveTo(20);
        EXPECT_NEAR(rig.Search(flash), flash ? 120 : 200, 1);
    }
}

TEST(PlintorFocus, AveragesFifteenWindowsWithoutTheBrightest) {
    const Log log;
    FocusRig rig({.newStats = true, .plintorMode = true});
    use_matrix(rig, 15, {60});
    rig.around = [&](const auto& work) {
        // Window 4 is the brightest and keeps rising with the lens, to 265 million at code 255,
        // which still fits a u32. Averaged in, it would drag the peak away from the 170 of the
        // other fourteen.
        for (std::size_t i = 0; i < 15; ++i)
            rig.scene.WindowStats(i).edges[0].count =
                u32(i == 4 ? 1e7 + 1e6 * rig.lens : 1e6 * rig.scene.Sharpness({170}, rig.lens));
        work();
    };
    EXPECT_EQ(rig.Search(), 170);
    EXPECT_TRUE(log.has("lens position[8] = 255, max_win_id = 4,"));
    // Counts without a peak, or with one that is narrower than the steps, leave it to the contrast.
    for (const u32 count : {0, 5000}) {
        // The count is captured by value because this hook outlives the loop: the last search
        // still runs it.
        rig.around = [&, count](const auto& work) {
            for (std::size_t i = 0; i < 15; ++i)
                rig.scene.WindowStats(i).edges[0].count = rig.lens == 160 ? count : 0;
            work();
        };
        EXPECT_EQ(rig.Search(), 60) << count;
    }
    rig.scene.UseWindows(14);
    EXPECT_EQ(rig.Search(), 60);
}

} // namespace
} // namespace aaa::test
