/*
 * Sets one CTimeMachineDorn between pipes and buffer pools that a test can fill, drain and count.
 * streaming() builds them, runs the test's body while channel 0 is started, and takes everything
 * down again, so the member pointers hold only inside that body. frame() posts a numbered frame,
 * then sent() empties the output pipe, copies what is worth comparing and releases the buffers. A
 * reference that anyone forgets shows as a missing buffer when streaming() counts its pools.
 */
#pragma once
// The time machine between a test's frames and a test's pipes.

#include "camera/filters/TimeMachine/CTimeMachineDorn.h"
#include "camera/records/host/sections.h"
#include "camera/system/test/board.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/CPipe.h"
#include "pellum/filters/buffer_message.h"

namespace camera::test {

using testing::Each, testing::ElementsAre, testing::IsEmpty, testing::Pair;

// The numbers and records are copies, but the pointers own nothing, since sent() has released its
// references: they serve for comparing addresses, or for reading until the pool hands the buffer
// out again.
struct Sent {
    sFrameExtraInfo info;
    sMetaData meta;
    std::array<CBuffer*, REF_BUFFERS_COUNT> buffers;
    std::uint32_t raw_of, block_of; ///< the frames whose image and host block it carries; 0: none
};

struct TimeMachine : PoweredBoard {
    static constexpr std::size_t buffers = 40;
    static constexpr std::uint64_t period = 1000;
    // Far above the number of frames a test posts, so the images can't be confused: frame 1's
    // second image holds 65537.
    static constexpr std::uint32_t second_exposure = 1 << 16; ///< added to its image's number
    using Edit = std::function<void(sMetaData&)>;

    static HostLayout layout() {
        HostLayout it;
        it.enable(CISP_META_DATA_SIFR, true);
        return it;
    }
    /// Channel 0 streams. Afterwards every buffer must be back.
    void streaming(const std::function<void()>& body) {
        powered([&](Configurator&) {
            const auto pool = [](std::size_t size) {
                const std::size_t alignment = 64;
                return std::make_unique<CBufferPoolStatic>("Pool", nullptr, buffers, 1, &size,
                                                           &alignment);
            };
            // The filter copies records into a pool of its own, so a test can empty copies and
            // still post frames; blocks, by contrast, serve both frame() and the filter.
            raws = pool(64), metas = pool(sizeof(sMetaData)), copies = pool(sizeof(sMetaData));
            blocks = pool(layout().size());
            CPipe frames("In", nullptr, 2), tele_frames("Tele", nullptr, 2),
                tone_maps("LTM", nullptr, 2), output("Out", nullptr, 16);
            CObject reader("Reader", nullptr);
            in = &frames, tele_in = &tele_frames, ltm = &tone_maps, out = &output;
            output.AttachFilter(&reader);
            {
                // Built in an inner scope so that it is gone before the pipes and pools it is
                // bound to.
                CTimeMachineDorn filter("TM", nullptr, 50, 16, 16);
                tm = &filter;
                filter.BindInput(0, 0, CTIMEMACHINE_INPUT_FRAME, in);
                filter.BindInput(0, 0, CTIMEMACHINE_INPUT_LTM, ltm);
                filter.BindOutput(0, 0, CTIMEMACHINE_OUTPUT_FRAME, out);
                filter.BindBufferPool(0, 0, CTIMEMACHINE_POOL_META, copies.get());
                filter.BindBufferPool(0, 0, CTIMEMACHINE_POOL_HOST_META, blocks.get());
                filter.BindInput(1, 0, CTIMEMACHINE_INPUT_FRAME, tele_in);
                filter.BindOutput(1, 0, CTIMEMACHINE_OUTPUT_FRAME, out);
                filter.BindBufferPool(1, 0, CTIMEMACHINE_POOL_META, copies.get());
                filter.BindBufferPool(1, 0, CTIMEMACHINE_POOL_HOST_META, blocks.get());
                filter.Start();
                filter.ChannelStart(0);
                body();
                filter.ChannelStop(0);
                // Stopping may send out what was still owed, and messages in the pipe hold
                // buffers, so they are drained before the count.
                sent();
                for (const auto* const it : {&raws, &metas, &copies, &blocks})
                    EXPECT_EQ((*it)->BufferInPoolGet(), buffers);
                filter.Stop();
                filter.BindInput(0, 0, CTIMEMACHINE_INPUT_FRAME, nullptr);
                filter.BindInput(1, 0, CTIMEMACHINE_INPUT_FRAME, nullptr);
                filter.BindInput(0, 0, CTIMEMACHINE_INPUT_LTM, nullptr);
            }
            output.AttachFilter(nullptr);
            raws.reset(), metas.reset(), copies.reset(), blocks.reset();
        });
    }

    /// Frames are numbered from 1, and their number stands in the image and in the host's block.
    void frame(const Edit& edit = nullptr) {
        const auto raw = HeldBuffer::From(raws.get()), record = HeldBuffer::From(metas.get()),
                   block = HeldBuffer::From(blocks.get());
        ASSERT_TRUE(raw && record && block);
        sMetaData& meta = *record.as<sMetaData>() = {};
        auto& header = *block.as<sCIspMetaDataShared>();
        // A block from the pool may still have its last user's bytes, and clearing must come
        // before the directory is written, or it would wipe that too.
        std::memset(block->DataPointer(), 0, block->Size());
        layout().write_directory(header);
        *raw.as<std::uint32_t>() = header.frameCount = meta.frameCount = ++number;
        meta.timestamp = number * period;
        meta.frameRate = 30 << 8;
        meta.format.path = STREAMING_MODE_OTF;
        meta.ae.bracketMode = 255;
        meta.tm.bEnqueueFrame = 1;
        // Runs after the defaults, so it can override them, and before isSifrOn, channel and the
        // timestamp are read, so it also picks the second image, the pipe and the time in the
        // host's block.
        if (edit) edit(meta);
        header.timestamp = sWordPair::of(meta.timestamp);
        CBuffer* all[REF_BUFFERS_COUNT] = {raw.get(), record.get(), block.get(),
                                           nullptr,   nullptr,      raw.get()};
        HeldBuffer second;
        if (meta.isSifrOn) {
            second = HeldBuffer::From(raws.get());
            *second.as<std::uint32_t>() = number + second_exposure;
            all[CIC_BUFFER_SIFR] = second.get();
            auto& told = *HostBlock(block.get()).section<sCIspMetaDataSharedSifr>();
            told.configured = 1;
            told.exposure = 77;
            told.timestamp.low = 78;
        }
        post(meta.channel == 0 ? *in : *tele_in, all);
    }
    void post(CPipe& pipe, std::span<CBuffer* const> all) {
        sFrameExtraInfo info = {};
        info.frameCount = number;
        const pellumMsg message = pellumMsgOfBuffers(0, all, info);
        EXPECT_EQ(pipe.Post(&message, PELLUM_FOR_EVER), 0);
        // Lets the filter work off the message, as sent() looks with a zero timeout and wouldn't
        // wait for it.
        pellum::port::sleep(1);
    }
    // Draining after each frame lets a test post more frames than the 16 that the output pipe
    // holds.
    void previews(int count) {
        for (int i = 0; i < count; ++i)
            frame(), sent();
    }

    std::vector<Sent> sent() {
        std::vector<Sent> all;
        for (pellumMsg message; out->Pend(&message, 0) == 0;) {
            // Value-initialised, so slots the message doesn't fill stay null. Slots 0 and 1 must
            // be filled, as both are read without a check.
            Sent& it = all.emplace_back();
            std::ranges::copy(message.buffers(), it.buffers.begin());
            it.info = load<sFrameExtraInfo>(message.references.extra);
            it.meta = load<sMetaData>(it.buffers[1]->DataPointer());
            it.raw_of = load<std::uint32_t>(it.buffers[0]->DataPointer());
            it.block_of = it.buffers[2] ? HostBlock(it.buffers[2]).header()->frameCount : 0;
            for (CBuffer* const buffer : it.buffers)
                if (buffer != nullptr) buffer->Release();
        }
        return all;
    }
    /// The numbers of the stills that have gone out, each with its own image and block.
    std::vector<std::uint32_t> stills() {
        // A preview still in the pipe would fail these checks, so the caller drains those first.
        std::vector<std::uint32_t> numbers;
        for (const Sent& it : sent()) {
            EXPECT_EQ(it.info.kind, FRAME_KIND_STILL);
            EXPECT_TRUE(it.info.bWait && !it.info.bMainPath);
            EXPECT_EQ(it.raw_of, it.info.frameCount);
            EXPECT_EQ(it.block_of, it.info.frameCount);
            numbers.push_back(it.info.frameCount);
        }
        return numbers;
    }
    // With frames 8 to 10 held this gives 8000 / 1000 = 8 and 10; an empty history gives 0 and 0.
    std::vector<std::uint64_t> range() {
        std::uint64_t oldest = 1, newest = 1;
        EXPECT_EQ(tm->PTSRangeGet(0, &oldest, &newest), 0);
        return {oldest / period, newest / period};
    }
    static sTimeMachineSnapShot at(std::uint64_t time, bool keep, std::uint16_t count = 1) {
        return {
            keep, count, FRAME_SELECTION_NEAREST, time, sTimeMachineSnapShot::noBracketing, 0, 0,
            {},   {}};
    }

    CTimeMachineDorn* tm = nullptr;
    CPipe *in = nullptr, *tele_in = nullptr, *ltm = nullptr, *out = nullptr;
    std::unique_ptr<CBufferPoolStatic> raws, metas, copies, blocks;
    std::uint32_t number = 0;
};

} // namespace camera::test
