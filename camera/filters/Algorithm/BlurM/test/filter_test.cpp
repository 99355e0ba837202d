/*
 * Drives the blur filter from outside, as its neighbours in the camera would: frames go in through
 * one pipe, results come out of another, and commands go through properties. Station owns the
 * pools, the pipes and the filter, while the BlurFilter fixture plays the host and answers the
 * remote calls. The tests compare local and remote results, walk through the filter's states, and
 * count the buffers in the pools to see that none was lost. Where the host takes part, a test has
 * to sleep or issue a waiting read before it looks for the result.
 */
#include "camera/bases/intake.h"
#include "camera/bases/post.h"
#include "camera/common/test/client.h"
#include "camera/filters/Algorithm/BlurM/BlurM.h"
#include "camera/filters/Algorithm/BlurM/CBlurM.h"
#include "camera/records/metadata.h"
#include "camera/test/meanwhile.h"
#include "pellum/link/CSharedMemory.h"

#include <gmock/gmock.h>

#include <random>

namespace {

using namespace testing;

constexpr std::uint16_t width = 1056, height = 756;
constexpr std::size_t line = 64;

/// Pyramids of random grey, in memory that is shared with the host.
struct Pyramids {
    // The levels of a 1056 x 756 frame are 528 x 378, 264 x 189 and 132 x 95. Each stride is the
    // width rounded up to whole lines of 64 bytes: 528 becomes 9 * 64 = 576.
    static constexpr std::size_t levels = 3, stride[levels] = {576, 320, 192},
                                 size[levels] = {576 * 378, 320 * 189, 192 * 95},
                                 alignment[levels] = {line, line, line};
    static constexpr std::size_t count = 3;
    static std::size_t room() {
        return CBufferPoolStatic::PoolSizeGet(count, levels, size, alignment);
    }
    // The body runs after the pool has been built, and fills all of its memory, so each buffer
    // holds a different picture. The fixed seed makes the pictures the same in every run.
    Pyramids() {
        std::mt19937 random{1};
        auto* const bytes = static_cast<std::uint8_t*>(memory);
        std::generate_n(bytes, room(), [&] { return static_cast<std::uint8_t>(random()); });
    }
    ~Pyramids() { CSharedMemory::Free(memory); }

    // Must stay declared before pool, whose constructor gets this address.
    void* const memory = CSharedMemory::Malloc(room(), 0x54455354);
    CBufferPoolStatic pool{"Pyramids", nullptr, memory,    room(), count,
                           levels,     size,    alignment, stride};
};

/// The filter between the flow and the focus filter.
struct Station {
    Station() {
        filter->BindInput(0, &in);
        out.AttachFilter(&metas); // whoever: the pipe has a reader
        filter->BindOutput(BLURM_OUTPUT_PIN_CAF, &out);
        filter->Start();
    }
    // The filter has to stop before the results are dropped, or it could still add one. The reader
    // goes last, before the pipe itself is destroyed.
    ~Station() {
        filter->Stop();
        out.Drop();
        out.AttachFilter(nullptr);
    }
    void send() {
        const HeldBuffer luma = HeldBuffer::From(&pyramids.pool), meta = HeldBuffer::From(&metas);
        // An empty pool ends the function here, before the frame number moves on. Callers that may
        // have used up the pyramids have to check first.
        ASSERT_TRUE(luma && meta);
        auto& it = *new (meta->DataPointer()) sMetaData();
        it.channel = 1;
        // The first frame gets number 1, which leaves 0 free for result() to mean that there is
        // none.
        it.frameCount = ++frame;
        it.ae.luxLevel = 100;
        it.af.lensPosition = 77;
        sFrameExtraInfo info = {};
        info.frameCount = frame;
        info.width = width;
        info.height = height;
        info.pyramidLevels = levels;
        camera::post_buffers(&in, sent, {luma.get(), meta.get()}, info);
    }
    /// The number of the frame that the next results are of; 0: there are none.
    std::uint32_t result(sBlurMOutput* to = nullptr) {
        // The buffer is held until the function returns, so the output can be copied and its
        // number read without losing it halfway.
        const HeldBuffer it = camera::drop_oldest(out);
        if (!it) return 0;
        const auto& output = *it.as<sBlurMOutput>();
        if (to != nullptr) *to = output;
        return output.frame.frameNumber;
    }
    std::uint32_t read(std::uint32_t property) {
        // A start value that no test expects, so that a read which leaves it untouched fails the
        // comparison.
        std::uint32_t value = ~0u;
        EXPECT_EQ(filter->PropertyRead(property, &value), 0);
        return value;
    }
    void set(std::uint32_t property, std::uint32_t value) {
        EXPECT_EQ(filter->PropertyWrite(property, value, PELLUM_FOR_EVER), 0);
    }
    // Holds only once results are out and no frame is under way. The 4 has to match the size of
    // metas.
    void expect_all_buffers_back() {
        EXPECT_EQ(pyramids.pool.BufferInPoolGet(), static_cast<int>(Pyramids::count));
        EXPECT_EQ(metas.BufferInPoolGet(), 4);
    }

    // Members are destroyed from the last to the first, so the filter and the pipes go before the
    // pools whose buffers they may hold.
    Pyramids pyramids;
    CBufferPoolStatic metas{"Pool", nullptr, 4, sizeof(sMetaData)};
    CPipe in{"In", nullptr, 3}, out{"Out", nullptr, 3};
    std::unique_ptr<CBlurM> filter = std::make_unique<CBlurM>("BlurM", nullptr, 10, 1);
    std::uint32_t frame = 0;
    std::size_t sent = 0;
    std::uint8_t levels = Pyramids::levels; ///< that are the frame's own
};

// Tests steer the host through answer and watch it through calls and lent. The state starts afresh
// for each test, as each gets its own fixture.
struct BlurFilter : camera::test::Served {
    /// The host has the same measurement.
    BlurFilter() {
        server.serve(BlurM::remote_procedure, [this](chip::RpcServer::Buffers buffers) {
            // Counted before the checks, so calls that the host turns down count as well.
            ++calls;
            // A call carries the record and then the three levels. With any status but OK the host
            // measures nothing and just returns it.
            if (buffers.size() != 4 || answer != EXE_STATUS_OK) return answer;
            const unsigned char* inputs[BLURM_LEVELS];
            for (std::size_t i = 0; i < BLURM_LEVELS; ++i)
                inputs[i] = reinterpret_cast<const unsigned char*>(buffers[i + 1].data());
            EXPECT_EQ(buffers[0].size(), BlurM::Context::size);
            lent = reinterpret_cast<BlurM::Context*>(buffers[0].data());
            BlurM::Process(lent, inputs);
            return EXE_STATUS_OK;
        });
    }
    int calls = 0;
    BlurM::Context* lent = nullptr; ///< what the firmware works in
    rpc::Status answer = EXE_STATUS_OK;
};

// How long the tests sleep to let the host's answer arrive.
constexpr int a_while = 50;

// The first frame is measured here, with the result ready as soon as send() returns and no call
// made. The same picture then goes to the host in both remote modes and has to give the same
// bytes.
TEST_F(BlurFilter, MeasuresTheSameHereAndOnTheHost) {
    run([&] {
        camera::test::Client client;
        Station it;
        sBlurMOutput here = {};
        it.send();
        EXPECT_EQ(it.result(&here), 1u);
        EXPECT_EQ(here.frame.lensPosition, 77);
        EXPECT_GT(here.tiles[14].sharpnessL1[BLURM_DEFAULT], 20);
        EXPECT_EQ(calls, 0);
        for (const std::uint32_t mode : {1, 2}) {
            it.set(ISP_PROPERTY_BLURM_RPC_MODE, mode);
            // The pool gives the buffers in turn, and the first had the first frame.
            for (std::size_t i = 1; i < Pyramids::count; ++i)
                it.send(), pellum::port::sleep(a_while), it.result();
            // Two frames have used the other two buffers, so this one shows the first picture
            // again. That makes three calls for each mode, six in all.
            it.send();
            pellum::port::sleep(a_while);
            sBlurMOutput there = {};
            EXPECT_EQ(it.result(&there), it.frame);
            EXPECT_EQ(std::memcmp(here.tiles, there.tiles, sizeof(here.tiles)), 0) << mode;
        }
        EXPECT_EQ(calls, 6);
        // The mode is still 2, yet the result comes at once and the count of calls stays at 6.
        client.Enable(0);
        it.send();
        EXPECT_EQ(it.result(), it.frame);
        EXPECT_EQ(calls, 6) << "the host has withdrawn its help";
        // A frame without levels of its own gives no result, but its buffers have to return like
        // those of others.
        it.levels = 0;
        it.send();
        EXPECT_EQ(it.result(), 0u) << "the pyramid shows an older frame";
        it.expect_all_buffers_back();
    });
}

// One remote frame reveals the memory that the host gets. The filter then measures locally while
// the host keeps overwriting that memory.
TEST_F(BlurFilter, TheHostMayWriteIntoItsMemoryMeanwhile) {
    run([&] {
        const camera::test::Client client;
        Station it;
        it.set(ISP_PROPERTY_BLURM_RPC_MODE, 1);
        it.send();
        pellum::port::sleep(a_while);
        EXPECT_EQ(it.result(), it.frame);
        ASSERT_NE(lent, nullptr);
        it.set(ISP_PROPERTY_BLURM_RPC_MODE, 0);
        const camera::test::Meanwhile host([this](unsigned) {
            // Positions this large lie far outside the planes, so a local run that took its tiles
            // from here would read out of bounds.
            for (sBlurMLevel& level : lent->frame.levels)
                level.starts[0].tileStartY[0] = level.tileWidth[0] = 1e9;
        });
        for (int i = 0; i < 20; ++i) {
            it.send();
            EXPECT_EQ(it.result(), it.frame);
        }
    });
}

// Goes through a busy filter, a stop during a call, a plain error and a tear-down by the host,
// each with the results and buffers that should remain.
TEST_F(BlurFilter, FramesAndCommandsMeanwhileFollowTheStates) {
    run([&] {
        const camera::test::Client client;
        Station it;
        it.set(ISP_PROPERTY_BLURM_RPC_MODE, 2);
        it.send();
        it.send(); // the host still has the first
        it.set(ISP_PROPERTY_BLURM_LOG, 2);
        // Nothing has waited yet, so the host's answer cannot have become a result. The read below
        // does wait, and then frame 1 is there.
        EXPECT_EQ(it.result(), 0u);
        EXPECT_EQ(it.read(ISP_PROPERTY_BLURM_LOG), 2u) << "the read waits for the frame";
        EXPECT_EQ(it.result(), 1u);
        EXPECT_EQ(it.result(), 0u) << "the second was dropped";

        it.send();
        it.filter->Stop();
        EXPECT_EQ(it.result(), 0u) << "stopped in its middle";
        it.expect_all_buffers_back();
        // Properties can still be written and read while the filter is stopped.
        it.set(ISP_PROPERTY_BLURM_LOG, 4);
        EXPECT_EQ(it.read(ISP_PROPERTY_BLURM_LOG), 4u);

        it.filter->Start();
        // This failure costs the frame its result and has to appear in the log, which is checked
        // after the run.
        answer = EXE_STATUS_RUN_ERROR_OTHERS;
        it.send();
        pellum::port::sleep(a_while);
        EXPECT_EQ(it.result(), 0u);
        answer = EXE_STATUS_RUN_ERROR_ISP_TEAR_DOWN;
        it.send();
        pellum::port::sleep(a_while);
        // The host would answer well again, but after the tear-down a good answer brings no result
        // until the filter is stopped and started.
        answer = EXE_STATUS_OK;
        it.send();
        pellum::port::sleep(a_while);
        EXPECT_EQ(it.result(), 0u) << "the host has stopped it";
        it.filter->Stop();
        it.filter->Start();
        it.send();
        pellum::port::sleep(a_while);
        EXPECT_EQ(it.result(), it.frame);
        it.expect_all_buffers_back();
    });
    EXPECT_THAT(log, HasSubstr("BLURM RPC_STATUS=RUN_ERROR_OTHERS"));
}

TEST_F(BlurFilter, RefusesWhatItDoesNotKnowAndWritesFramesIntoFiles) {
    run([&] {
        std::unique_ptr<camera::test::Client> client;
        Station it;
        std::uint32_t value = 5;
        EXPECT_EQ(it.filter->PropertyWrite(ISP_PROPERTY_BLURM_RPC_MODE, 3, PELLUM_FOR_EVER), -1);
        EXPECT_EQ(it.filter->PropertyWrite(0x6704, 1, PELLUM_FOR_EVER), -1);
        EXPECT_EQ(it.filter->PropertyRead(0x6704, &value), -1);
        // The refused write of 3 has left the mode at its start value.
        EXPECT_EQ(it.read(ISP_PROPERTY_BLURM_RPC_MODE), 0u);

        // Asks for three frames to be written. Frame 1 fails for want of a client but still uses
        // up one of the three, so files exist for frames 2 and 3, and frame 4 finds the count at
        // 0.
        it.set(ISP_PROPERTY_BLURM_WRITE, 3);
        it.send(); // nobody takes it
        client = std::make_unique<camera::test::Client>();
        for (int i = 0; i < 3; ++i)
            it.send(), pellum::port::sleep(a_while);
        EXPECT_EQ(it.read(ISP_PROPERTY_BLURM_WRITE), 0u);
    });
    std::vector<std::string> names;
    for (const auto& [name, data] : server.files)
        names.push_back(name + ' ' + std::to_string(data.size()));
    // A level's file holds whole strides: 576 * 378 = 217728 bytes, though the picture is 528
    // wide. The ctx file is as long as Context::size.
    EXPECT_THAT(names, ElementsAre("CH1-00000002-pos77.1056x756.0.528x378-576.pyr 217728",
                                   "CH1-00000002-pos77.1056x756.1.264x189-320.pyr 60480",
                                   "CH1-00000002-pos77.1056x756.2.132x95-192.pyr 18240",
                                   "CH1-00000002-pos77.ctx 591796",
                                   "CH1-00000003-pos77.1056x756.0.528x378-576.pyr 217728",
                                   "CH1-00000003-pos77.1056x756.1.264x189-320.pyr 60480",
                                   "CH1-00000003-pos77.1056x756.2.132x95-192.pyr 18240",
                                   "CH1-00000003-pos77.ctx 591796"));
    EXPECT_THAT(log, HasSubstr("CH1 #00000001 failed to write context"));
    EXPECT_THAT(log, HasSubstr("BlurM: CH1 finished writing #00000003 (done)"));
}

TEST_F(BlurFilter, LosesNoBufferWhateverHappens) {
    run([&] {
        std::mt19937 random{3};
        const camera::test::Client client;
        Station it;
        for (int i = 0; i < 400; ++i) {
            // Three answers in four are 0; the others are drawn from 0 to 8.
            answer = rpc::Status(random() % 4 != 0 ? 0 : random() % 9);
            switch (random() % 8) {
            case 0:
                it.filter->Stop();
                break;
            case 1:
                it.filter->Start();
                break;
            case 2:
                // With a waiting time of 0 the write may fail while the filter is busy, which is
                // fine here, so its result is ignored.
                it.filter->PropertyWrite(ISP_PROPERTY_BLURM_RPC_MODE, random() % 3, 0);
                break;
            case 3:
                it.read(ISP_PROPERTY_BLURM_RPC_MODE);
                break;
            case 4:
                pellum::port::sleep(static_cast<int>(random() % 3));
                break;
            // Three of the eight draws send a frame. Results are taken only half of the time, so
            // that the output pipe also fills up.
            default:
                if (it.pyramids.pool.BufferInPoolGet() > 0) it.send();
                if (random() % 2 != 0) it.result();
            }
        }
        it.filter->Stop();
        // Results that nobody took are dropped before the buffers are counted.
        it.out.Drop();
        it.expect_all_buffers_back();
    });
}

} // namespace
