// The host lends the buffers, and judges by the messages in which they come back.

#include "camera/common/MemUtil.h"
#include "camera/imageflow/test/flow_rig.h"
#include "camera/records/host/sections.h"
#include "chip/host/pellum/buffer_lender.h"

#include <numeric>

namespace camera::test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Runs a CSyncSink between pipes that the test fills and a host that lends the buffers. Tests post
// buffers with a frame number, then compare what the host heard, written as text such as "pin 0
// frame 7: 0 1", where the numbers after the colon are pools.
struct SyncSink : FlowRig {
    // Sixteen buffers a pool are enough for the test that has fifteen images of one pool out at
    // once.
    static constexpr std::size_t buffer_size = 20480, pool_size = 16;

    /// A sink with a pipe to each input, and pools of metadata and images for channels 0 and 1.
    void with_sink(const std::function<void()>& body) {
        powered([&](Configurator& system) {
            system_ = &system;
            const auto manager = pool_manager();
            chip::BufferLender lender(host, [this](const auto& message) { hear(message); });
            const std::size_t size = buffer_size, alignment = 64;
            // Channel ch has its metadata in pool 31 * ch and its images in the next one, as
            // metadata() and image() expect.
            for (const unsigned id : {0, 1, 31, 32}) {
                pools_[id] =
                    new CBufferPoolDynamic("Pool", nullptr, manager.get(), false, id, pool_size, 1,
                                           &size, &alignment, nullptr, false, true, false);
                for (unsigned tag = 0; tag < pool_size; ++tag) {
                    lender.lend(id, machine.lend(buffer_size).address, tag);
                    pellum::port::sleep(1);
                }
            }
            sink = new CSyncSink("Sink", nullptr, flow_priority, 4, 1, 7, manager.get());
            // Seven inputs to a channel: pipe 9 goes to channel 1, pin 2. post() finds it again as
            // 7 * ch + pin.
            for (std::size_t input = 0; input < std::size(pipes_); ++input)
                sink->BindInput(input / 7, 0, input % 7,
                                pipes_[input] = new CPipe("Pipe", nullptr, 2));
            sink->Start();
            sink->ChannelStart(0);
            sink->ChannelStart(1);
            body();
            // The sink goes first, since it is bound to the pipes and may still hold buffers of
            // the pools.
            delete sink;
            for (CPipe* const pipe : pipes_)
                delete pipe;
            for (const auto& [id, pool] : pools_) {
                // A released buffer goes back to the host and not into the pool, so Get(0) comes
                // to return null and the loop ends.
                while (CBuffer* const buffer = pool->Get(0))
                    buffer->Release();
                // Called for its pause: the returns get time to reach the host before the pool is
                // deleted.
                heard();
                delete pool;
            }
        });
    }

    CBuffer* metadata(unsigned ch) { return pools_[31 * ch]->Get(0); }
    CBuffer* image(unsigned ch) { return pools_[31 * ch + 1]->Get(0); }

    /// The sender keeps its references.
    void post(std::size_t ch, std::size_t pin, const std::vector<CBuffer*>& buffers,
              std::uint32_t frame) {
        pellumMsg message = {};
        // The frame number travels behind the references as extra data, so the size in the header
        // has to include its four bytes.
        message.header =
            pellumMsgHeader(pellumMsgKind::buffer_reference, 0, PELLUMMSG_REF_SIZE + sizeof(frame));
        // Null entries are counted and copied too, so a test can leave a gap between buffers.
        message.references.count = buffers.size();
        std::ranges::copy(buffers, message.references.buffers);
        std::memcpy(message.references.extra, &frame, sizeof(frame));
        EXPECT_EQ(pipes_[7 * ch + pin]->Post(&message, PELLUM_FOR_EVER), 0);
        // Gives the sink time to take this message, so that messages on different pipes are
        // handled in the order the test posts them.
        pellum::port::sleep(1);
    }
    void pass(std::size_t ch, std::size_t pin, const std::vector<CBuffer*>& buffers,
              std::uint32_t frame) {
        // Once these references are dropped the sink holds the last ones, and the frame can leave
        // as soon as its turn comes. After post() alone it waits until the test releases its
        // buffers.
        post(ch, pin, buffers, frame);
        for (CBuffer* const buffer : buffers)
            if (buffer != nullptr) buffer->Release();
    }

    void hear(const chip::BufferLender::Return& message) {
        // A message without a pin brings back buffers that no frame used, and has no frame number
        // to read.
        std::string text = message.pin
                               ? "pin " + std::to_string(*message.pin) + " frame " +
                                     std::to_string(load<std::uint32_t>(message.extra.data())) + ":"
                               : "unused:";
        for (const auto& buffer : message.buffers)
            text += " " + std::to_string(buffer.pool);
        heard_.push_back(text);
    }
    /// The messages since the last call, each with the pools of its buffers.
    std::vector<std::string> heard() {
        // Messages arrive some time after the release that causes them. The pause also lets a test
        // show that nothing came.
        pellum::port::sleep(5);
        return std::exchange(heard_, {});
    }

    CSyncSink* sink = nullptr;
    Configurator* system_ = nullptr;
    std::map<unsigned, CBufferPoolDynamic*> pools_;
    CPipe* pipes_[14] = {};
    std::vector<std::string> heard_;
};

TEST_F(SyncSink, AFramesBuffersReachTheHostInOneMessage) {
    with_sink([&] {
        // The test's own reference keeps the metadata's record open until the video message names
        // the same buffer and completes the frame. The null entry leaves no trace in the message.
        CBuffer* const described = metadata(1);
        post(1, CSyncSink::INPUT_HISTORY, {described}, 5);
        EXPECT_THAT(heard(), IsEmpty());
        pass(1, CSyncSink::INPUT_VIDEO, {image(1), nullptr, described}, 5);
        EXPECT_THAT(heard(), ElementsAre("pin 7 frame 5: 31 32"));

        // Here no reference is kept and no video follows, so the metadata comes back as unused.
        pass(1, CSyncSink::INPUT_HISTORY, {metadata(1)}, 6);
        EXPECT_THAT(heard(), ElementsAre("unused: 31"));

        // Two buffers that began a record each turn out to be of one frame.
        CBuffer *const first = metadata(0), *const second = image(0);
        post(0, CSyncSink::INPUT_HISTORY, {first}, 7);
        post(0, CSyncSink::INPUT_DEPTH, {second}, 7);
        pass(0, CSyncSink::INPUT_VIDEO, {first, second}, 7);
        EXPECT_THAT(heard(), ElementsAre("pin 0 frame 7: 0 1"));
    });
}

TEST_F(SyncSink, FramesDontOvertakeButStillsAndOtherChannelsDo) {
    with_sink([&] {
        // Frame 1 can't leave while this is held, so frames 2 and 3 queue behind it, the one from
        // the VIO input included. The still and channel 1 don't wait. Host pins count seven to a
        // channel, hence pin 7 for video on channel 1.
        CBuffer* const held = image(0);
        post(0, CSyncSink::INPUT_VIDEO, {held}, 1);
        pass(0, CSyncSink::INPUT_VIDEO, {image(0)}, 2);
        pass(0, CSyncSink::INPUT_VIO, {image(0)}, 3);
        pass(0, CSyncSink::INPUT_STILL, {image(0), metadata(0)}, 4);
        pass(1, CSyncSink::INPUT_VIDEO, {image(1)}, 5);
        EXPECT_THAT(heard(), ElementsAre("pin 4 frame 4: 1 0", "pin 7 frame 5: 32"));
        held->Release();
        EXPECT_THAT(heard(),
                    ElementsAre("pin 0 frame 1: 1", "pin 0 frame 2: 1", "pin 0 frame 3: 1"));
    });
}

TEST_F(SyncSink, AFifteenthFrameDropsTheOldest) {
    with_sink([&] {
        CBuffer* const held = image(0);
        post(0, CSyncSink::INPUT_VIDEO, {held}, 1);
        // Thirteen more frames make fourteen waiting, which the sink still keeps.
        for (unsigned frame = 2; frame <= 14; ++frame)
            pass(0, CSyncSink::INPUT_VIDEO, {image(0)}, frame);
        EXPECT_THAT(heard(), IsEmpty());
        // The fifteenth pushes out frame 1, the one that held up the rest, so frames 2 to 15 leave
        // at once: fourteen messages. The buffer of frame 1 comes back as unused when it is
        // released.
        pass(0, CSyncSink::INPUT_VIDEO, {image(0)}, 15);
        const auto messages = heard();
        EXPECT_EQ(messages.size(), 14u);
        EXPECT_EQ(messages.at(0), "pin 0 frame 2: 1");
        held->Release();
        EXPECT_THAT(heard(), ElementsAre("unused: 1"));
        EXPECT_THAT(info_of(*sink), HasSubstr("ch=0 SyncBufQSize=0, waterMark=14,drops=1"));
    });
}

TEST_F(SyncSink, MoreThanEightBuffersTakeASecondMessage) {
    with_sink([&] {
        // Ten buffers split into eight and two, and both messages carry the same pin and frame
        // number.
        const auto ten = [&](unsigned ch) {
            std::vector<CBuffer*> buffers(10);
            std::ranges::generate(buffers, [&] { return image(ch); });
            return buffers;
        };
        pass(0, CSyncSink::INPUT_VIDEO, ten(0), 1);
        EXPECT_THAT(heard(), ElementsAre("pin 0 frame 1: 1 1 1 1 1 1 1 1", "pin 0 frame 1: 1 1"));
        pass(1, CSyncSink::INPUT_STILL, ten(1), 2);
        EXPECT_THAT(heard(), ElementsAre("pin 11 frame 2: 32 32 32 32 32 32 32 32",
                                         "pin 11 frame 2: 32 32"));
    });
}

TEST_F(SyncSink, AWrongCrcIsMendedUnlessTheBlockIsBroken) {
    with_sink([&] {
        // An input at beyond starts at byte 20476 of 20480, so 512 bytes from there would run past
        // the buffer's end.
        constexpr std::uint32_t input = 1024, crc = 4096, beyond = buffer_size - 4;
        const struct {
            std::uint32_t input_offset, crc_offset;
            std::uint16_t length;
            bool mended;
        } cases[] = {{input, crc, 512, true},   {input, crc, 40, true},
                     {input, crc, 0, false},    {input, crc, 38, false},
                     {input, crc, 513, false},  {0, crc, 512, false},
                     {beyond, crc, 512, false}, {input, 0xFFFFFFF0, 512, false}};
        for (const auto& it : cases) {
            CBuffer* const buffer = metadata(0);
            auto* const words = static_cast<std::uint32_t*>(buffer->DataPointer());
            // Gives each word its own value, so a CRC taken over the wrong range would most likely
            // differ.
            std::iota(words, words + buffer_size / 4, 0x12345678);
            // The indices are byte offsets divided by four, as the buffer is filled by words.
            words[16 / 4] = CISP_META_DATA_TOT;
            words[20 / 4] = it.input_offset;
            words[208 / 4] = it.crc_offset;
            // The length sits in the upper half and a wrong CRC in the lower: 512 gives
            // 0x0200DEAD.
            words[crc / 4] = it.length << 16 | 0xDEAD;
            // The case of 40 bytes goes in as a still, so mending is seen on both inputs.
            pass(0, it.length == 40 ? CSyncSink::INPUT_STILL : CSyncSink::INPUT_VIDEO,
                 {image(0), buffer}, 1);
            // The frame is sent in any case; a broken block merely keeps its CRC as it was.
            EXPECT_EQ(heard().size(), 1u);
            EXPECT_EQ(words[crc / 4] & 0xFFFF,
                      it.mended ? CRC16Truncated(words + input / 4, it.length, 512) : 0xDEAD)
                << &it - cases;
        }
    });
}

TEST_F(SyncSink, AStoppedSlaveLeavesNothingAmongItsMastersFrames) {
    with_sink([&] {
        // Channel 1 becomes the slave of channel 0, and mask 3 has a bit for each of the two.
        CSystemConfigurator::MasterChannelSet(1, 0);
        system_->SysConfigGet()->syncChannelMask = 3;
        CBuffer *const masters = image(0), *const own = image(1);
        post(0, CSyncSink::INPUT_VIDEO, {masters}, 1);
        // This frame waits on the master's input behind frame 1 but carries the slave's image,
        // from pool 32.
        pass(0, CSyncSink::INPUT_VIDEO, {image(1)}, 2);
        pass(0, CSyncSink::INPUT_VIDEO, {image(0)}, 3);
        post(1, CSyncSink::INPUT_VIDEO, {own}, 4);
        // Stopping the slave takes frame 2 out of the master's queue, and its image returns
        // unused. Frame 4, on the slave's own input, still goes out once its buffer is released,
        // and the master's frames 1 and 3 keep their order.
        sink->ChannelStop(1);
        own->Release();
        EXPECT_THAT(heard(), ElementsAre("unused: 32", "pin 7 frame 4: 32"));
        masters->Release();
        EXPECT_THAT(heard(), ElementsAre("pin 0 frame 1: 1", "pin 0 frame 3: 1"));
    });
}

} // namespace
} // namespace camera::test
