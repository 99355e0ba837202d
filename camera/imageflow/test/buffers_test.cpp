/*
 * Checks when the flow borrows memory for its pools, how much, and when it gives it back. The
 * flow's tests run inside with_channels, which opens two channels, and then drive requests,
 * streaming and closing by hand. They look at pools by name and count the host's lent blocks by
 * tag, so that a leak or a second allocation shows as a wrong number. Setting `grants` lets that
 * many blocks through before one is refused. The last test needs no flow and compares the depth
 * buffers with what the boards deliver.
 */
#include "arch/tag.h"
#include "camera/common/CParallelTaskProc.h"
#include "camera/filters/AlgoControl/calculations.h"
#include "camera/imageflow/sizes.h"
#include "camera/imageflow/test/flow_rig.h"
#include "camera/system/traits/board_traits.h"

namespace camera::test {
namespace {

struct GraphBuffers : FlowRig {
    // Channels 0 and 1 are open but not streaming when the body runs, so a test that needs a
    // streaming channel calls Stream itself.
    void with_channels(const Body& body) {
        with_flow([&](Flow& flow) {
            flow.Open(0);
            flow.Open(1);
            flow.Start();
            body(flow);
        });
    }
    // Builds the name from the capture filter of channel 0 and cuts it to 31 characters; the
    // lookup goes by the shortened name.
    static CBufferPool& pool_of_capture(Flow& flow, const char* suffix) {
        return flow.Pool((flow.ICGet(0)->NameGet() + std::string(suffix)).substr(0, 31));
    }
};

TEST_F(GraphBuffers, PyramidsHaveTheirStridesAndRefuseWhatCantBeMade) {
    with_channels([&](Flow& flow) {
        // Each entry breaks one rule: no levels, more than four, two formats without a line size,
        // and a width and a height that are one above the largest.
        const struct {
            std::size_t width, height;
            unsigned levels;
            int format;
        } impossible[] = {{640, 480, 0, 0},  {640, 480, 5, 0},  {640, 480, 2, 2},
                          {640, 480, 2, 29}, {4225, 480, 2, 0}, {640, 3177, 2, 0}};
        for (const auto& it : impossible)
            EXPECT_EQ(
                flow.RequestAuxsclPYRBuffers(1, it.width, it.height, true, it.levels, it.format),
                -1);
        EXPECT_EQ(blocks("PYRY"), 0u);

        // Format 19 packs three pixels into four bytes. The height of 1081 is rounded up to 1088,
        // a multiple of 16.
        EXPECT_EQ(flow.RequestAuxsclPYRBuffers(0, 4224, 1081, true, 2, 19), 0);
        const CBufferPool &luma = flow.Pool("FlowAuxsclPyrY"),
                          &chroma = flow.Pool("FlowAuxsclPyrUV");
        // The first luma level is 2112 pixels wide: (2112 + 2) / 3 = 704 words, or 2816 bytes,
        // already a multiple of 64. Chroma keeps the full 4224 pixels, hence twice that.
        EXPECT_EQ(luma.StrideGet(0), 2816u);
        EXPECT_EQ(chroma.StrideGet(0), 5632u);
        // The second level has 1056 pixels, so 352 words or 1408 bytes a line, and 1088 / 4 = 272
        // lines.
        EXPECT_EQ(luma.BufferSizeGet(1), 1408u * 272);

        EXPECT_EQ(luma.BufferInPoolGet(), 5);
        // Channel 1 stays open, but all its requests were refused, so channel 0 is the only user
        // and its closing has to free everything.
        flow.Close(0);
        EXPECT_EQ(blocks("PYRY") + blocks("PYRU"), 0u) << "a refused request doesn't keep them";
    });
}

TEST_F(GraphBuffers, SharedOnesGoWithTheirLastChannel) {
    with_channels([&](Flow& flow) {
        flow.Open(2);
        // Keeps streaming to the end, which shows that a channel with its own buffers doesn't hold
        // on to the shared ones.
        flow.Stream(2); // which has buffers of its own
        flow.ThumbnailBufCountSet(0, 4);
        for (const std::size_t ch : {0, 1}) {
            EXPECT_EQ(flow.RequestMBNRBuffers(ch, 1920, 1080), 0);
            // Channel 1 asks for half the width, which fits what channel 0 has got. Without chroma
            // no PYRU block is borrowed.
            EXPECT_EQ(flow.RequestAuxsclPYRBuffers(ch, 640 >> ch, 480, false, 4, 0), 0);
            flow.EnableCommonHRBuffer(ch, true);
            flow.AllocateBufForSifr(ch, 100, 76);
            flow.LocalRawPoolSelect(ch, RAW_POOL_COMMON);
            flow.ImageCaptureLocalRawOutEnable(ch, 640, 512, 48, 20, false, false);
            flow.Stream(ch);
        }
        EXPECT_EQ(flow.Pool("FlowFEPThumb").BufferInPoolGet(), 4);
        // A line of 100 pixels takes 200 bytes, padded to 256, and there are two lines for each of
        // the 76 rows.
        EXPECT_EQ(flow.Pool("FlowFEPThumb").BufferSizeGet(), 2u * 76 * 256);
        // Four thumbnails were asked for, but hue_map_count never goes below eight.
        EXPECT_EQ(flow.Pool("FlowHueMap").BufferInPoolGet(), 8);
        // 12 * 100 = 1200 bytes are padded to 1216, and 76 / 4 gives 19 lines.
        EXPECT_EQ(flow.Pool("FlowHueMap").BufferSizeGet(), 1216u * 19);

        const auto lent = [&] {
            return std::vector{blocks("LOWB"), blocks("HIGB"), blocks("PYRY"), blocks("PYRU"),
                               blocks("HRTN"), blocks("HRHM"), blocks("LRAW")};
        };
        flow.ChannelStop(0);
        flow.ImageCaptureLocalRawOutDisable(0);
        // Nothing has gone yet, as channel 1 still uses it all. Discrete pools borrow a block for
        // each buffer, hence 3, 3, 5 and 20; the static thumbnail and hue map pools take one block
        // each, whatever their count.
        EXPECT_THAT(lent(), testing::ElementsAre(3, 3, 5, 0, 1, 1, 20));
        flow.ChannelStop(1);
        flow.ImageCaptureLocalRawOutDisable(1);
        EXPECT_THAT(lent(), testing::Each(0));
    });
}

TEST_F(GraphBuffers, ARefusedRequestIsCompletedByTheNext) {
    with_channels([&](Flow& flow) {
        // Three low buffers and one high one get through, and the fifth block is refused.
        grants = 4;
        EXPECT_EQ(flow.RequestMBNRBuffers(0, 640, 480), -1);
        EXPECT_THAT(said(), HasSubstr("Shared Malloc failed for SBSHigh buf"));
        EXPECT_EQ(flow.Pool("FlowSBSHigh").BufferInPoolGet(), 1);
        // The retry borrows only the two missing high buffers: a total of 6 blocks shows that the
        // four from before were kept and not borrowed twice.
        EXPECT_EQ(flow.RequestMBNRBuffers(0, 640, 480), 0);
        EXPECT_EQ(flow.Pool("FlowSBSHigh").BufferInPoolGet(), 3);
        EXPECT_EQ(blocks("LOWB") + blocks("HIGB"), 6u);
        EXPECT_EQ(flow.RequestMBNRBuffers(1, 4032, 6048), -1) << "a sensor's largest frame";
    });
}

TEST_F(GraphBuffers, WithoutMemoryAChannelDoesntStartAndKeepsNothing) {
    with_channels([&](Flow& flow) {
        const auto lent = [&] { return host.memory().blocks().size(); };
        const std::size_t before = lent();
        int refusals = 0;
        // Each try is granted one block more than the last, so the start fails at each of its
        // allocations in turn until it succeeds. After each failure the host must have as many
        // blocks out as before.
        for (grants = 0; flow.ChannelStart(0, STREAMING_MODE_OTF) != 0; grants = ++refusals) {
            EXPECT_EQ(lent(), before);
            // Ends the loop should the start fail for some reason other than memory.
            ASSERT_LT(refusals, 9);
        }
        // Without a single refusal the loop would have checked nothing.
        EXPECT_GT(refusals, 0);
        flow.ChannelStop(0);

        // The same for calls that borrow outside a start: three raw buffers and two reference
        // frames are refused after their first block, the face maps at once.
        grants = 1;
        EXPECT_NE(flow.ImageCaptureLocalRawOutEnable(0, 640, 512, 48, 3, false, false), 0);
        grants = 1;
        EXPECT_EQ(flow.CTFBufferMalloc(0, 4096, 64), nullptr);
        grants = 0;
        EXPECT_NE(flow.FDEnable(0, FD_OPTION_HARDWARE), 0);
        EXPECT_EQ(lent(), before);
    });
}

TEST_F(GraphBuffers, RawBuffersFollowTheirCountAndSize) {
    with_channels([&](Flow& flow) {
        CBufferPool& pool = pool_of_capture(flow, "LocalRaw");
        flow.ImageCaptureLocalRawOutEnable(0, 5120, 4032, 10, 6, true, false);
        // The width of 4032 makes 32 tiles of 128 pixels with 4 bytes each, so 128 more bytes to a
        // line. Over ten lines that is 1280, beside 51200 for the picture.
        EXPECT_EQ(pool.BufferSizeGet(), (5120u + 128) * 10);
        EXPECT_THAT(pool.CompressConfigGet().words,
                    testing::ElementsAre(0, 0, 0, 128, 1280, 1280, 51200, 0));

        // Smaller and fewer, then larger again than the first.
        for (const auto& [height, count] : {std::pair(4, 2), {9, 5}, {40, 3}}) {
            // Going from 4 to 9 to 40 lines, the last needs 204800 bytes, more than the 52480 of
            // the compressed frames at the start, so blocks of the old size can't serve.
            flow.ImageCaptureLocalRawOutEnable(0, 5120, 4032, height, count, false, false);
            EXPECT_EQ(pool.BufferInPoolGet(), count);
            EXPECT_EQ(blocks("SRAW"), std::size_t(count));
            EXPECT_EQ(pool.BufferSizeGet(), 5120u * height);
            EXPECT_GE(host.memory().blocks().back().memory.size, pool.BufferSizeGet());
            // The setting from the compressed frames must not survive the change.
            EXPECT_FALSE(pool.IsCompressBufferPool());
        }
    });
}

TEST_F(GraphBuffers, CamerasThatShareRawBuffersHaveFramesThatFitThem) {
    with_channels([&](Flow& flow) {
        const auto share = [&](std::size_t ch, std::size_t stride, std::size_t height,
                               bool compressed) {
            flow.LocalRawPoolSelect(ch, RAW_POOL_COMMON);
            return flow.ImageCaptureLocalRawOutEnable(ch, stride, 512, height, 3, compressed,
                                                      false);
        };
        // The first user fixes the shape of the shared frames: 48 lines of 640 bytes.
        EXPECT_EQ(share(0, 640, 48, false), 0);
        flow.Stream(0);
        EXPECT_EQ(share(1, 640, 48, false), 0);
        EXPECT_EQ(share(1, 640, 96, false), -1) << "more lines";
        // The total is the same, 1280 * 24 = 640 * 48, yet it is refused: stride and number of
        // lines have to fit separately.
        EXPECT_EQ(share(1, 1280, 24, false), -1) << "longer lines";
        // (640 + 128) * 24 = 18432 bytes would fit into 30720, so it is the compression that rules
        // it out.
        EXPECT_EQ(share(1, 640, 24, true), -1) << "compressed lines";
        EXPECT_EQ(blocks("LRAW"), 3u);

        // One that streams without them later, as with the host's frames, doesn't keep them.
        flow.ImageCaptureLocalRawOutDisable(1);
        flow.Stream(1);
        flow.ChannelStop(0);
        flow.ImageCaptureLocalRawOutDisable(0);
        // Taller frames were refused above. They are accepted now, although channel 1 still
        // streams, because the shared buffers went with channel 0.
        EXPECT_EQ(share(0, 640, 96, false), 0);
    });
}

TEST_F(GraphBuffers, ALongerHistoryGetsMoreRawBuffersWhileFramesAreInThem) {
    with_channels([&](Flow& flow) {
        const auto enable = [&](std::size_t ch, std::size_t count) {
            return flow.ImageCaptureLocalRawOutEnable(ch, 640, 512, 48, count, false, false);
        };
        CBufferPool& pool = pool_of_capture(flow, "LocalRaw");
        EXPECT_EQ(flow.ImageCaptureLocalRawOutExtend(0, 8), 0) << "the host lends them";
        EXPECT_EQ(enable(0, 6), 0);
        flow.Stream(0);
        // Held until the end of the test, so the pool has to grow around a buffer in use.
        const HeldBuffer frame(pool.Get(0));
        // Asking for 8 when there are 10 succeeds and takes none away; 13 is above the limit of 12
        // and leaves the 10 as they are.
        for (const auto& [wanted, has] : {std::pair(10, 10), {8, 10}, {13, 10}}) {
            EXPECT_EQ(flow.ImageCaptureLocalRawOutExtend(0, wanted), wanted > 12 ? -1 : 0);
            EXPECT_EQ(blocks("SRAW"), std::size_t(has));
        }
    });
}

TEST_F(GraphBuffers, TheSecondOfAPairMayNeedMoreThanTheFirst) {
    with_channels([&](Flow& flow) {
        for (const std::size_t ch : {0, 1}) {
            // The second channel raises the count while the first is already streaming.
            const std::size_t count = ch == 0 ? 12 : 28;
            flow.LocalRawPoolSelect(ch, RAW_POOL_COMMON);
            EXPECT_EQ(
                flow.ImageCaptureLocalRawOutEnable(ch, 640, 512, 48 >> ch, count, false, false), 0);
            // The count is the larger of the two requests, not their sum: 28 blocks after channel
            // 1, not 40.
            EXPECT_EQ(blocks("LRAW"), count);
            flow.EnableCommonHRBuffer(ch, true);
            flow.ThumbnailBufCountSet(ch, count);
            // The second thumbnail is twice as wide and high, so the shared pool has to grow in
            // size as well as in number.
            EXPECT_EQ(flow.AllocateBufForSifr(ch, 100 << ch, 76 << ch), 0);
            flow.Stream(ch);
        }
    });
}

TEST_F(GraphBuffers, MemoryStaysWhileAJobHoldsABuffer) {
    with_channels([&](Flow& flow) {
        flow.FDEnable(0, FD_OPTION_HARDWARE);
        flow.ImageCaptureLocalRawOutEnable(0, 640, 512, 48, 3, false, false);
        flow.CTFBufferMalloc(0, 4096, 64);
        flow.RequestAuxsclPYRBuffers(0, 640, 480, false, 2, 0);
        flow.Stream(0);
        // Each case pairs a pool with the call that frees its memory. Stopping the channel comes
        // before the raw buffers are switched off, as in the tests above.
        const std::tuple<std::uint32_t, CBufferPool*, std::function<void()>> cases[] = {
            {arch::tag("FD--"), &flow.Pool("FlowFDMapPool00"),
             [&] { flow.FDDisable(0, FD_OPTION_HARDWARE); }},
            {arch::tag("TFRE"), &flow.Pool("FlowVFlow00CTFRef"), [&] { flow.CTFBufferFree(0); }},
            {arch::tag("PYRY"), &flow.Pool("FlowAuxsclPyrY"), [&] { flow.ChannelStop(0); }},
            {arch::tag("SRAW"), &pool_of_capture(flow, "LocalRaw"),
             [&] { flow.ImageCaptureLocalRawOutDisable(0); }}};
        // The freeing call waits for the held buffer, so it needs a task of its own; from this one
        // it would never get to the Release.
        CParallelTaskProc controller("Worker", nullptr, 110);
        for (auto [tag, pool, free] : cases) {
            const std::size_t before = blocks(tag);
            CBuffer* const held = pool->Get(0);
            ASSERT_NE(held, nullptr) << pool->NameGet();
            // The job gets the address of the loop's own copy of the function, which lives until
            // Wait has returned.
            controller.Submit(
                [](void* job, void*) { (*static_cast<std::function<void()>*>(job))(); }, &free,
                nullptr);
            // Time for the worker to reach the point where it waits; only then does an unchanged
            // count of blocks mean something.
            pellum::port::sleep(50);
            EXPECT_EQ(blocks(tag), before) << pool->NameGet();
            held->Release();
            controller.Wait();
            EXPECT_EQ(blocks(tag), 0u) << pool->NameGet();
            // A pool without memory has to hand out nothing, rather than a buffer whose memory is
            // gone.
            EXPECT_EQ(pool->Get(0), nullptr) << pool->NameGet();
        }
    });
}

TEST_F(GraphBuffers, FaceMapsComeAgainAfterATearDownWithDetectionOn) {
    with_channels([&](Flow& flow) {
        // Channel 1 is switched on twice, which must not borrow a second block: one is left once
        // channel 0 has closed.
        for (const std::size_t ch : {0, 1, 1})
            flow.FDEnable(ch, FD_OPTION_HARDWARE);
        flow.Close(0);
        EXPECT_EQ(blocks("FD--"), 1u);
        flow.Close(1);
        EXPECT_EQ(blocks("FD--"), 0u);

        flow.Open(2);
        flow.FDEnable(2, FD_OPTION_HARDWARE);
        // One block holds all five maps, so it has to be at least five times as large as one.
        EXPECT_GE(host.memory().blocks().back().memory.size, 5 * CImageFlow::qhfdSize);
        CBuffer* const map = flow.Pool("FlowFDMapPool02").Get(0);
        ASSERT_NE(map, nullptr);
        EXPECT_NE(map->DataPointer(), nullptr);
        EXPECT_EQ(map->Size(), 1054624u);
        map->Release();
    });
}

TEST_F(GraphBuffers, ABoardWithAnInfraredCameraHasBuffersForItsCopies) {
    // Both the offer and the wiring are set before with_channels creates the flow.
    offer.platform = 194;
    board.wire_as(194);
    with_channels([&](Flow& flow) {
        // The second call must borrow nothing: the two static pools have one block each.
        flow.AllocatePDEBuffers();
        flow.AllocatePDEBuffers();
        EXPECT_EQ(blocks("PDE") + blocks("IR"), 2u);
        EXPECT_EQ(flow.Pool("FlowVFlowPDE").BufferSizeGet(), 896u * 512);
        EXPECT_EQ(flow.Pool("FlowIRPDE").BufferInPoolGet(), 3);
    });
}

TEST(DepthBuffers, HoldTheInputOfEachBoard) {
    constexpr unsigned bits = 10;
    const imageflow::Planes buffer = imageflow::depth_planes();
    for (const BoardTraits& board : all_boards)
        for (const sRectSize shape : {sRectSize{4, 3}, sRectSize{16, 9}}) {
            const sRectSize input = algo::DepthInputSize(WIDE_CAM_CH, board.ids.first, shape);
            // At 10 bits a pixel, a line of 896 bytes holds 716 whole pixels.
            EXPECT_LE(input.width * bits / 8, buffer.stride[0]) << board.ids.first;
            // Both sides contain the stride, so this asks for at most 512 lines.
            EXPECT_LE(input.height * buffer.stride[0], buffer.size[0]) << board.ids.first;
        }
}

} // namespace
} // namespace camera::test
