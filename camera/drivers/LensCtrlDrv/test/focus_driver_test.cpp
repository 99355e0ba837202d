// The driver that steers a focus where the capture filter doesn't.

#include "camera/common/PooledSemaphore.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CLensService.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlAfDrv.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camera/drivers/LensCtrlDrv/test/moves.h"
#include "camera/records/metadata.h"
#include "camera/system/test/board.h"

namespace camera::test {
namespace {

// Runs the focus driver on a powered board with a recorded lens, so a test can compare the
// commands that reach the lens. The tests play the other tasks themselves: the timer's signals and
// the frames pass when they call wait() or next_frame().
struct FocusDriver : PoweredBoard {
    FocusDriver() { offer.platform = 194; }

    struct Channel {
        // The service is made last, in the constructor's body, but declared first, so it outlives
        // the drivers.
        Channel() { lenses.emplace("Lenses", nullptr, 0, 0); }

        std::optional<CLensService> lenses;
        RecordedLens lens;
        PooledSemaphore notify, modeSwitch, timer;
        CLensCtrlDrv loops{"LensDrv0",           nullptr, &lens, nullptr, nullptr, nullptr,
                           {notify, modeSwitch}, 0,       1000,  nullptr};
        // Declared after `loops` and `timer`, which it is given, so it is destroyed before them.
        CLensCtrlAfDrv focus{"LensAfDrv0", nullptr, 0, &loops, timer};
        std::unique_ptr<sMetaData> frames[2] = {std::make_unique<sMetaData>(),
                                                std::make_unique<sMetaData>()};
        sMetaData* now = frames[0].get();

        /// What the lens controller's task does with the timer's signals.
        void wait(int milliseconds) {
            // Keeps serving the timer until the time is over. A plain sleep would leave
            // DelayDone() uncalled, and moves of several steps would stay unfinished.
            const std::uint64_t end = IspTimeCodeGet() + milliseconds * ISP_TIME_CODES_PER_MS;
            while (IspTimeCodeGet() < end)
                if (pellum::port::wait(timer, 1) == PELLUM_OK) focus.DelayDone();
        }
        /// Whether the lens counts as moving in the frame that begins.
        bool next_frame() {
            // The two frames take turns. The focus state is carried over first, as the driver is
            // to update it from the frame before.
            sMetaData* const before = now;
            now = before == frames[0].get() ? frames[1].get() : frames[0].get();
            now->af = before->af;
            focus.VBlankProcessingSet(false, IspTimeCodeGet());
            focus.UpdateInternalMetaData(before, now);
            // Lets a frame's time pass, about 30 frames a second, so that steps under way go on.
            wait(33);
            return now->af.lensMoving != 0;
        }
    };
    // The channel lives inside powered(), so its drivers are gone before the board loses its
    // power.
    void with_lens(const std::function<void(Channel&)>& body) {
        powered([&](Configurator&) {
            Channel it;
            body(it);
        });
    }
};

TEST_F(FocusDriver, StepsAsTheCaptureFilterDoesAndParks) {
    with_lens([](Channel& it) {
        EXPECT_EQ(it.focus.Start(), 0);
        EXPECT_EQ(it.focus.FocusStart(it.now), 0);
        it.wait(10);
        EXPECT_EQ(it.lens.take(), "wakes 0+0");
        expect_moves(it.lens, [&](std::uint16_t target) {
            EXPECT_EQ(it.focus.FocusPositionSet(7, target), 0);
            it.wait(60);
        });
        // There is no wait before the stop, yet the target is written before the lens is parked at
        // 0.
        it.focus.FocusPositionSet(7, 90);
        it.focus.Stop();
        EXPECT_EQ(it.lens.take(), "90 0 rests");

        // Its next start begins there.
        it.focus.Start();
        it.focus.FocusStart(it.now);
        it.wait(10);
        // The driver goes back to 90, the last place asked for, not to the 0 where it was parked.
        EXPECT_EQ(it.lens.take(), "wakes 90");
        it.focus.Stop();
    });
}

TEST_F(FocusDriver, ParksALensThatIsStillWaking) {
    with_lens([](Channel& it) {
        it.focus.Start();
        it.focus.FocusStart(it.now);
        // Without a wait() no timer signal has been served, so the lens is awake but has no place
        // yet. Stopping then mustn't write one.
        EXPECT_EQ(it.lens.take(), "wakes");
        it.focus.Stop();
        EXPECT_EQ(it.lens.take(), "rests");
        EXPECT_EQ(it.focus.Start(), 0); // its timer has come back
        it.focus.Stop();
    });
}

TEST_F(FocusDriver, StopsWhateverLacks) {
    with_lens([](Channel& it) {
        // Here it is enough that Stop() returns, even from a lens that doesn't come to rest.
        it.lens.never_rests = true;
        for (const unsigned excuse : {0, 30'000'000}) {
            it.lens.excuse = excuse;
            it.focus.Start();
            it.focus.FocusStart(it.now);
            it.wait(10);
            it.focus.Stop();
        }

        it.lens.never_rests = false;
        it.lens.Standby(true);
        std::vector<CISPTimer*> others;
        // Empties the pool of timers, so the next Start() finds none and returns 1.
        while (CISPTimer* const timer = CSystemConfigurator::Instance()->ISPTimerGet())
            others.push_back(timer);
        EXPECT_EQ(it.focus.Start(), 1);
        it.focus.FocusStart(it.now);
        it.lens.Standby(false);
        // Drops what was recorded so far, so that the comparison below sees the move and the
        // parking alone.
        it.lens.take();
        it.focus.FocusPositionSet(7, 90);
        it.focus.Stop();
        EXPECT_EQ(it.lens.take(), "90 0 rests");
        // The pool belongs to the board, so the timers go back before it is shut down.
        for (CISPTimer* const timer : others)
            CSystemConfigurator::Instance()->ISPTimerReturn(timer);
    });
}

TEST_F(FocusDriver, TellsInWhichFramesTheLensMoves) {
    with_lens([](Channel& it) {
        it.focus.Start();
        it.focus.FocusStart(it.now);
        it.wait(10);
        it.next_frame();
        EXPECT_FALSE(it.next_frame());

        sAFMetaData result = {};
        // Hands in a result and counts the frames in which the lens is still reported as moving.
        // The limit of 10 ends the loop if the report never clears, and the comparisons then fail.
        const auto frames_until_rest = [&] {
            EXPECT_EQ(it.focus.AfControl(0, &result), 0);
            int frames = 0;
            while (it.now->af.lensMoving != 0 && frames < 10)
                ++frames, it.next_frame();
            EXPECT_EQ(it.now->af.counter, result.counter);
            EXPECT_EQ(it.now->af.status, 0);
            return frames;
        };
        result.request = 1;
        result.largeMoveThreshold = 255;
        result.counter = 5;
        result.lensPosition = 100;
        const int usual = frames_until_rest();
        // In this mode the lens is reported as moving for one frame more, though the move is
        // shorter than the first, 20 against 100.
        result.lensMode = 4;
        result.counter = 6;
        result.lensPosition = 120;
        EXPECT_EQ(frames_until_rest(), usual + 1);
        // From 120 to 180 is 60, over the threshold of 10, so the count is that of a large move.
        result.largeMoveThreshold = 10;
        result.counter = 7;
        result.lensPosition = 180;
        EXPECT_EQ(frames_until_rest(), 2);
        result.counter = 8; // it is there already
        EXPECT_EQ(frames_until_rest(), 0);
        // The result still asks for 180. It counts as a move again because the lens has been moved
        // behind the driver's back.
        it.lens.CurrentPositionSet(90); // the host has sent it to a height
        result.counter = 9;
        EXPECT_EQ(frames_until_rest(), 2);

        // One that isn't a move, and results that come too fast.
        EXPECT_EQ(it.focus.LensFocusControl(eLCFocusMode{3}, 9), 1);
        // Fifty rounds of two contradicting targets, such as 10 and 190, without serving the timer
        // in between. The stop afterwards still has to leave the lens in reset.
        for (result.lensPosition = 10; result.lensPosition < 60; ++result.lensPosition) {
            it.focus.AfControl(0, &result);
            it.focus.FocusPositionSet(7, 200 - result.lensPosition);
        }
        it.focus.Stop();
        EXPECT_EQ(it.lens.ResetStatusGet(), 1);
    });
}

} // namespace
} // namespace camera::test
