/*
 * Runs the filter between two real pipes, with a histogram pool of a single buffer so that its
 * return can be observed. Station binds everything before Start; Frame sends one frame and takes
 * whatever has reached the output. The tests go through switching on with and without a trigger,
 * running out of buffers, and a command that has no handler.
 */
#include "camera/bases/intake.h"
#include "camera/bases/post.h"
#include "camera/filters/Algorithm/DepthHistProc/CDepthHistProc.h"
#include "camera/test/rig.h"
#include "pellum/buffers/CBufferPoolStatic.h"

namespace {

constexpr std::size_t room = 256, line = 64;

struct Station {
    Station() {
        filter.BindInput(0, &in);
        filter.BindBufferPool(0, &histograms);
        out.AttachFilter(&frames);
        filter.BindOutput(0, &out);
        filter.Start();
    }
    ~Station() {
        // The filter stops first, so that nothing more is posted while the output is emptied and
        // detached.
        filter.Stop();
        out.Drop();
        out.AttachFilter(nullptr);
    }
    /// The histogram that a frame gets, if any.
    HeldBuffer Frame() {
        const HeldBuffer frame = HeldBuffer::From(&frames);
        // One buffer can stand for all three, as the filter just checks that each has data.
        camera::post_buffers(&in, sent, {frame.get(), frame.get(), frame.get()});
        return camera::drop_oldest(out);
    }
    void Trigger() {
        const std::uint64_t words[] = {0xFFFFFFFC, 0};
        pellumMsg message = {};
        message.header = pellumMsgHeader(pellumMsgKind::data, 0, sizeof(words));
        std::memcpy(&message.data, words, sizeof(words));
        in.Post(&message, 0);
    }

    CBufferPoolStatic frames{"Frames", nullptr, 2, 1, &room, &line},
        histograms{"DHPPool", nullptr, 1, 1, &room, &line};
    CPipe in{"In", nullptr, 2}, out{"Out", nullptr, 1};
    CDepthHistProc filter{"DepthHist5", nullptr, 10};
    std::size_t sent = 0;
};

using DepthHistogram = camera::test::Rig;

TEST_F(DepthHistogram, EachFrameGetsTheBufferOnceItIsBack) {
    run([] {
        Station it;
        EXPECT_FALSE(it.Frame()) << "it is off";
        it.filter.EnableSet(true, false);
        EXPECT_FALSE(it.Frame()) << "it waits for the trigger";
        it.Trigger();
        {
            const HeldBuffer histogram = it.Frame();
            ASSERT_TRUE(histogram);
            EXPECT_EQ(histogram->Payload(), room);
            EXPECT_FALSE(it.Frame()) << "the only buffer is out";
        }
        // The handle went out of scope with the block above, which put the buffer back.
        EXPECT_TRUE(it.Frame());
        bool on = false;
        it.filter.EnableGet(&on);
        EXPECT_TRUE(on);
        it.filter.EnableSet(false, true);
        EXPECT_FALSE(it.Frame());
        // Frames that were ignored or got no histogram have come back as well.
        EXPECT_EQ(it.frames.BufferInPoolGet(), 2);
    });
}

TEST_F(DepthHistogram, HasNoFrequency) {
    EXPECT_EQ(stop_of([] { Station().filter.ProcessFreqSet(1, true); }), "false");
}

} // namespace
