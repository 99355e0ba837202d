/*
 * Tests the ways of moving the lens that do not scan for a peak: by phase, by hand and by
 * following a given position. Each test sets up a FocusRig, gives a command or a phase result,
 * runs frames and compares the path of the lens and the state reported to the host. The phase
 * result is held by reference, so changes to it take effect at the next step. Paths are cleared
 * after the lens is placed, so that they hold only the moves under test.
 */
#include "camera/drivers/Algorithm/3A/focus/test/FocusRig.h"

namespace aaa::test {
namespace {

using testing::ElementsAre;

TEST(PhaseFocus, StepsTowardTheTarget) {
    const struct {
        float gain;
        s16 near, longest;
        float target;
        Path path;
    } cases[] = {
        {0.5f, 10, 0, 200, {150, 175, 187, 197, 200}},
        {0.03f, 10, 6, 120, {106, 112, 118, 120}},
        {0, 10, 0, 75, {90, 80, 75}},
        {1, 0, 0, 900, {255}},
        {1, 0, 0, -900, {0}},
    };
    for (const auto& it : cases) {
        FocusRig rig;
        rig.MoveTo(100);
        rig.core.EnableContinuousFocus(true);
        // `level` carries the longest step. In the second case it cuts the 10 codes to 6; 0 sets
        // no limit.
        rig.ExpectPhase(it.target, it.gain, it.near).level = it.longest;
        rig.path.clear();
        // More steps than any path needs, so a lens that moved on after arriving would show.
        for (int i = 0; i < 8; ++i)
            rig.Step();
        EXPECT_EQ(rig.path, it.path);
        EXPECT_EQ(rig.host.activity, AF_ACTIVITY_PDAF);
        EXPECT_EQ(rig.host.focusStatus, AF_STATUS_BUSY);
    }
}

TEST(PhaseFocus, SmoothsTargetsAndRestsWhenLocked) {
    FocusRig rig;
    CPDAFResult& result = rig.ExpectPhase(100, 1, 0);
    const auto step = [&](float weight, float target) {
        result.rateFactor = weight;
        result.target = target;
        rig.Step();
        return rig.lens;
    };
    // The weight counts for the old target: (3 * 100 + 200) / 4 = 125, and (125 + 26) / 2 is
    // rounded to 76. A weight of -1 leaves the lens where it is.
    EXPECT_THAT((std::array{step(0, 100), step(3, 200), step(-1, 30), step(1, 26)}),
                ElementsAre(100, 125, 125, 76));
    // A target that is not a number ends the smoothing: the next one is taken whole, instead of
    // being averaged with 76.
    step(1, NAN);
    EXPECT_EQ(step(1, 80), 80);

    result.status = PDAF::Status::LOCKED;
    result.focusStable = 1;
    result.focusPos = 82;
    // When locked, the lens ignores the target, while the host is told the position from the
    // result.
    EXPECT_EQ(step(0, 200), 80);
    EXPECT_TRUE(rig.out.done);
    EXPECT_EQ(rig.host.lastPosition, 82);
    result.status = PDAF::Status{5};
    EXPECT_DEATH(rig.Step(), "");
}

TEST(PhaseFocus, LeavesASharpLensAloneWhenItBeginsToLead) {
    using enum PDAF::Status;
    const struct {
        PDAF::Status status;
        float target, weight;
    } earlier[] = {{NONE, 0, 0}, {NO_DATA, 192, 0}, {NO_DATA, 192, 10}, {TRACKING, 40, 0}};
    // Were an earlier target still remembered, its weight of 10 would pull the lens away: from
    // 192, (10 * 192 + 150) / 11 is about 188.
    for (const auto& it : earlier) {
        FocusRig rig;
        rig.core.EnableContinuousFocus(true);
        CPDAFResult& result = rig.ExpectPhase(it.target, 1, 0);
        result.status = it.status;
        result.rateFactor = it.weight;
        rig.Step();
        rig.MoveTo(150);
        rig.path.clear();
        result.status = TRACKING;
        result.target = 150;
        result.rateFactor = 10;
        for (int i = 0; i < 3; ++i)
            rig.Step();
        EXPECT_THAT(rig.path, ElementsAre()) << &it - earlier;
    }
}

TEST(ManualFocus, EndsARunningSearchAndStaysInRange) {
    FocusRig rig;
    rig.core.SingleAF(false);
    rig.Finish(4);
    // 300 is beyond the last code and must end at 255.
    rig.core.ManualPositionSet(0x1234, 300, false);
    EXPECT_FALSE(rig.core.IsOneShotFocusInProcess());
    rig.Finish();
    EXPECT_THAT(rig.path, ElementsAre(255));
    EXPECT_EQ(rig.steps, 1);
    EXPECT_EQ(rig.out.focusTargetIndex, 0x1234u);
    EXPECT_EQ(rig.host.lastPosition, 255);

    // The search's getter, which reports when nothing runs, has forgotten the scan.
    rig.Step();
    EXPECT_EQ(rig.lens, 255);
    rig.core.SetInitialPosition(10);
    rig.Step();
    EXPECT_EQ(rig.lens, 10);
    rig.core.SetInitialPosition(256);
    rig.Step();
    EXPECT_EQ(rig.lens, 255);
}

TEST(FollowFocus, StaysTheActivityUntilAnAbortWhichSparesAManualMove) {
    FocusRig rig;
    rig.core.FollowPositionSet(70, false);
    EXPECT_EQ(rig.Finish(), 70);
    EXPECT_EQ(rig.host.activity, AF_ACTIVITY_FOLLOW);
    rig.core.AbortFocus();
    rig.Step();
    EXPECT_EQ(rig.host.activity, AF_ACTIVITY_NONE);
    EXPECT_EQ(rig.host.previousActivity, AF_ACTIVITY_FOLLOW);
    rig.core.ManualPositionSet(0, 90, false);
    // Given before the manual move has run, so the move must survive it.
    rig.core.AbortFocus();
    EXPECT_EQ(rig.Finish(), 90);
}

} // namespace
} // namespace aaa::test
