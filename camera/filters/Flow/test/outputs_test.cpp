// Which buffers a frame takes, waits for and leaves with.

#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/filters/Flow/test/flow_bench.h"
#include "camera/records/capture/messages.h"
#include "camera/records/channels.h"

namespace camera::test {
namespace {

struct FlowOutputs : FlowBench {
    /// The second one on the auxiliary scaler.
    static void lend_two_streams(FlowChannel& it) {
        // The second stream is a copy of the first with its own number and scaler. The tests call
        // this before Start, for which the setup must be complete.
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        it.Lend(FLOWBASE_BUFFER_POOL_YUV1);
        it.setup.numOfOutputStreams = 2;
        it.setup.outStrmConfig[1] = it.stream;
        it.setup.outStrmConfig[1].strmId = it.setup.outStrmConfig[1].scalerId = 1;
    }
};

// The factor decides where the odometry picture comes from. At 1 it is the second stream itself;
// above that it is a level of the pyramid, and a factor beyond the last level gives nothing.
TEST_F(FlowOutputs, OdometryGetsTheSecondStreamOrAPyramidByItsFactor) {
    with_channel([](FlowChannel& it) {
        lend_two_streams(it);
        const TestPool& levels = it.Lend(VFLOWFISKE_BUFFER_POOL_AUXSCL_PYR_Y, 8, 4);
        it.Start();
        const sFlowBasePyramidConfig pyramid = {
            DMA_PIXEL_FORMAT_YCC4208_2PLANE, FE_PIXEL_UNPACKED, 64, 50, true, false, 4};
        it.flow.SetPyramidConfig(&pyramid, 0);

        constexpr struct {
            // Level 0 is already halved, and odd sizes are rounded up: a height of 50 becomes 25,
            // 13, 7 and 4.
            int factor, level, width, height;
        } rows[] = {{1, 0, 64, 50}, {2, 0, 32, 25}, {4, 1, 16, 13}, {8, 2, 8, 7}, {16, 3, 4, 4}};
        for (const auto [factor, level, width, height] : rows) {
            SCOPED_TRACE(factor);
            // The factor is a fixed point number with ten bits after the point: 2 is passed as
            // 2048.
            it.flow.SetVIODownScaleFactor(static_cast<std::uint16_t>(factor << 10), 0);
            it.Send(it.Frame(1), [](sMetaData& meta) { meta.out.vioEnable = 1; });
            const std::vector out = it.Receive(VFLOWFISKE_OUTPUT_VIO);
            ASSERT_EQ(out.size(), 1u);
            EXPECT_EQ(out[0].buffers[0]->Owner(),
                      &(factor == 1 ? it.pools.at(FLOWBASE_BUFFER_POOL_YUV1) : levels).pool);
            EXPECT_EQ(std::tuple(out[0].frame.vioLevel, out[0].frame.width, out[0].frame.height),
                      std::tuple(level, width, height));
            // The pictures must be received in each round too, or they would pile up in the
            // output.
            it.Frames();
        }
        const sFlowBasePyramidConfig larger = {
            DMA_PIXEL_FORMAT_YCC4208_2PLANE, FE_PIXEL_UNPACKED, 128, 100, true, false, 3};
        it.flow.SetPyramidConfig(&larger, 0);
        // With three levels the last is number 2, for the factor 8: 128 by 100 becomes 64 by 50,
        // 32 by 25 and 16 by 13. The factor 16 would need level 3, so the first of these frames
        // brings no odometry picture.
        for (const int factor : {16, 8}) {
            it.flow.SetVIODownScaleFactor(static_cast<std::uint16_t>(factor << 10), 0);
            it.Send(it.Frame(2), [](sMetaData& meta) { meta.out.vioEnable = 1; });
        }
        const std::vector out = it.Receive(VFLOWFISKE_OUTPUT_VIO);
        ASSERT_EQ(out.size(), 1u) << "the pyramid has three levels";
        EXPECT_EQ(std::tuple(out[0].frame.width, out[0].frame.height), std::tuple(16, 13));
    });
}

// No pool is lent for pictures here, so the buffer that comes with the frame is the only place to
// write to. It must be that very buffer which leaves, not merely one of the same pool.
TEST_F(FlowOutputs, AReprocessedFrameIsWrittenIntoTheBufferThatItBrings) {
    with_channel([](FlowChannel& it) {
        it.Start();
        const HeldBuffer output = it.raws.Take();
        it.Send(
            it.Frame(1), [](sMetaData& meta) { meta.out.bReprocess = 1; }, output.get());
        const std::vector out = it.Receive(FLOWBASE_OUTPUT_FRAME);
        ASSERT_EQ(out.size(), 1u);
        EXPECT_EQ(out[0].buffers[FLOW_FRAME_STREAM0].get(), output.get());
    });
}

TEST_F(FlowOutputs, ATableStaysInForceUntilANewOneComes) {
    with_channel([this](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        const HeldBuffer table = it.tables.Take();
        const auto address = reinterpret_cast<std::uintptr_t>(table->DataPointer());
        it.data.algBufInfo.bufferLsc = table.get();
        it.data.algBufInfo.lsc = {address, 1024, 64, 0, 0, 8, 8};
        it.Start();
        it.flow.EnableDma(FLOWFISKE_DMA_GROUP_BAYER, 0, true, 0);
        // The table was handed over at the start. From here on the frames bring none, and the job
        // must still read the old one.
        it.data.algBufInfo = {};
        it.Send(it.Frame(1));
        ASSERT_EQ(jobs.size(), 1u);
        EXPECT_EQ(jobs[0].planes[74].address, static_cast<std::uint32_t>(address));
        EXPECT_EQ(jobs[0].planes[74].width, 8u);
    });
}

// The buffer is large enough for 24 lines, so what rules it out is its stride of 200. The frame is
// dropped before a job is made of it.
TEST_F(FlowOutputs, ABufferThatTheHardwareCantWriteIsNotUsed) {
    with_channel([this](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0, 2, 2, 256 * 64, 200);
        it.Start();
        it.Send(it.Frame(1));
        EXPECT_THAT(it.Answers(), ElementsAre(-1));
        EXPECT_THAT(jobs, IsEmpty());
    });
}

// An extra output that can't be written costs only itself: its channels are taken out of the job,
// and its place in the frame stays empty. The colour picture lacks its second plane, and the raw
// one has room for 12 lines of 256 bytes where 24 are needed.
TEST_F(FlowOutputs, WhatDoesntFitBesideAPictureIsLeftOut) {
    with_channel([this](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        it.Lend(FLOWBASE_BUFFER_POOL_CLRPROC, 2, 1); // without a plane for its colours
        it.Lend(VFLOWFISKE_BUFFER_POOL_PDC_RAW, 2, 1, 256 * 12);
        it.Start();
        it.Select(FLOW_OUT_STRM_CLRPROC, DMA_PIXEL_FORMAT_YCC4208_2PLANE);
        it.Select(FLOW_OUT_STRM_RSCL_PRESCALE0, DMA_PIXEL_FORMAT_RAW14);
        it.Send(it.Frame(1));
        const std::vector out = it.Receive(FLOWBASE_OUTPUT_FRAME);
        ASSERT_EQ(out.size(), 1u);
        EXPECT_TRUE(out[0].buffers[FLOW_FRAME_STREAM0]);
        EXPECT_FALSE(out[0].buffers[FLOW_FRAME_CLRPROC] || out[0].buffers[FLOW_FRAME_PRE_SCALE]);
        EXPECT_THAT(jobs.at(0).channels, ElementsAre(20, 158, 159))
            << "the others would write to memory of nobody's";

        // Without the main picture none of the selected outputs can be written, so this time the
        // whole frame is dropped.
        it.flow.ConfigOutStreamSelect(FLOW_OUT_STRM_BESPROC, 0, it.ch, false, true);
        it.Send(it.Frame(2));
        EXPECT_THAT(it.Answers(), ElementsAre(1, -2));
    });
}

// The same data has two possible ways out, each with its own pool. With the switch on it leaves
// with the frame, otherwise with the answer, and the other place must be empty.
TEST_F(FlowOutputs, FocusPixelsGoToTheHostOrToAlgorithmControl) {
    with_channel([](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        TestPool& internal = it.Lend(VFLOWFISKE_BUFFER_POOL_FPC, 2, 1);
        TestPool& lent = it.Lend(VFLOWFISKE_BUFFER_POOL_HOST_FPC, 2, 1);
        it.data.algBufInfo.fpcSize[0] = 64;
        it.Start();
        it.flow.EnableDma(FLOWFISKE_DMA_GROUP_RSCL, 4, true, 0);
        for (const bool to_host : {false, true}) {
            it.data.algBufInfo.bFpcToHost = to_host;
            it.Send(it.Frame(1));
            const std::vector out = it.Receive(FLOWBASE_OUTPUT_FRAME),
                              answer = it.Receive(FLOWBASE_OUTPUT_ALG_DATA);
            ASSERT_EQ(out.size() + answer.size(), 2u);
            const CBuffer* const sent = out[0].buffers[FLOW_FRAME_FPC_OR_KEPT_RAW].get();
            // This is a bare pointer into the bundle, good as long as answer is held.
            const CBuffer* const kept =
                sFlowBundle::of(answer[0].buffers[0].get()).slot[FLOW_BUNDLE_FPC0];
            EXPECT_EQ(sent != nullptr ? sent->Owner() : nullptr, to_host ? &lent.pool : nullptr);
            EXPECT_EQ(kept != nullptr ? kept->Owner() : nullptr,
                      to_host ? nullptr : &internal.pool);
        }
    });
}

// The flow and the test must come to the same decision for each frame, so the test asks the
// service itself and compares the result with the channels of the job.
TEST_F(FlowOutputs, ADecimatedStreamIsLeftOutOfSomeFrames) {
    with_channel([this](FlowChannel& it) {
        constexpr std::uint16_t preview_slot = 17;
        // The service is not passed to the flow, so it has to exist and be configured before the
        // first frame is sent.
        CPipelineDecimationService service("Decimation", nullptr, 1, 4);
        service.AddOrModifyOneConfig(preview_slot, 1, 2);
        lend_two_streams(it);
        it.Start();
        int made = 0;
        for (const std::uint32_t number : {1, 2, 3, 4, 5, 6}) {
            it.Send(it.Frame(number), [](sMetaData& meta) {
                meta.out.mode = OUTPUT_MODE_DECIMATED_AUX;
                meta.scaleRatio = 1;
            });
            const bool due = service.IsSlotReadyToRun(preview_slot, number, 1);
            // Channel 166 belongs to the second stream. The job exists in either case, since the
            // first stream is not decimated.
            EXPECT_EQ(jobs.back().planes.contains(166), due) << number;
            made += due;
        }
        // Without this the test would also pass if the slot were due for all six frames or for
        // none. One frame more or less depends on where the count begins.
        EXPECT_NEAR(made, 3, 1);
    });
}

// How long a line may grow depends on what the channel does. A video that has made nothing drops
// at once; a still drops its oldest when the sixth frame arrives; a missing raw output costs one
// from the fifth on, so six frames lose two.
TEST_F(FlowOutputs, AFrameWaitsForABufferAsLongAsNobodyStarves) {
    constexpr auto video = FLOW_PPL_MODE_RAW2YUV, still = FLOW_PPL_MODE_STILL_CAPTURE;
    const struct {
        const char* name;
        eFlowPipelineMode mode;
        eFlowBaseOutStrmSelect missing;
        std::vector<int> answers; ///< to six frames
    } rows[] = {
        {"a video that has made nothing yet",
         video,
         FLOW_OUT_STRM_BESPROC,
         {-1, -2, -3, -4, -5, -6}},
        {"a still: six wait, and no job will wake them", still, FLOW_OUT_STRM_BESPROC, {-1}},
        {"a raw output: no more than five", video, FLOW_OUT_STRM_BAYERPROC, {-1, -2}},
    };
    with_channel([&](FlowChannel& it) {
        for (const auto& row : rows) {
            SCOPED_TRACE(row.name);
            // Pools stay lent from one row to the next, so the row that lends pictures must come
            // last: the ones before it depend on having none.
            if (row.missing != FLOW_OUT_STRM_BESPROC) it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
            it.setup.pplMode = row.mode;
            it.Start();
            if (row.missing != FLOW_OUT_STRM_BESPROC)
                it.Select(row.missing, DMA_PIXEL_FORMAT_RAW14);
            for (const std::uint32_t number : {1, 2, 3, 4, 5, 6})
                it.Send(it.Frame(number));
            EXPECT_EQ(it.Answers(), row.answers);
            it.Stop();
            // The stop answers the frames that were still waiting. Those answers are thrown away
            // so that the next row begins with an empty pipe.
            it.Answers();
        }
    });
}

// A waiting frame holds a raw buffer that the sensor may need. As long as there are enough, frame
// 2 can wait for a picture; when they run out, it is dropped and its raw buffer goes back.
TEST_F(FlowOutputs, AFrameDoesntWaitWithTheSensorsLastBuffer) {
    with_channel([](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0, 1);
        it.Start();
        it.Send(it.Frame(1));
        const std::vector kept = it.Receive(FLOWBASE_OUTPUT_FRAME);
        it.Send(it.Frame(2));
        EXPECT_THAT(it.Answers(), ElementsAre(1)) << "it waits";
        std::vector<HeldBuffer> others;
        // One buffer is left for frame 3, whose arrival then empties the pool.
        while (it.raws.pool.BufferInPoolGet() > 1)
            others.push_back(it.raws.Take());
        it.Send(it.Frame(3));
        EXPECT_THAT(it.Answers(), ElementsAre(-2));
    });
}

// Frame 1 waits because no pool is there. The one that comes later has room for 12 lines, and
// frame 1 needs 24, so it could wait in vain. It must be dropped and let frame 2 through.
TEST_F(FlowOutputs, APhotographThatHasBecomeTooLargeForItsBuffersHoldsUpNoOther) {
    with_channel([](FlowChannel& it) {
        it.setup.pplMode = FLOW_PPL_MODE_STILL_CAPTURE;
        it.Start();
        it.Send(it.Frame(1));
        it.Lend(FLOWBASE_BUFFER_POOL_STILL_YUV, 2, 2, 256 * 12);
        sFlowBaseOutStrmConfig smaller = it.stream;
        smaller.width = smaller.height = 12;
        // The new size holds for frames sent from now on. Frame 1 keeps the size that it came
        // with, or it would fit as well.
        it.flow.ConfigOutStream(FLOW_OUT_STRM_BESPROC, &smaller, 1, it.ch);
        it.Send(it.Frame(2));
        EXPECT_THAT(it.Answers(), ElementsAre(-1, 2));
    });
}

// Two paths write defect statistics, and each needs a buffer from the same pool. One free buffer
// must not be taken for enough.
TEST_F(FlowOutputs, AFrameThatNeedsTwoBuffersOfAPoolWaitsForBoth) {
    with_channel([](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        TestPool& defects = it.Lend(VFLOWFISKE_BUFFER_POOL_DPC_STAT, 2, 1);
        it.data.algBufInfo.dpcStatSize = 64;
        it.setup.dstEn |= FLOW_DST_RSCL1;
        it.Start();
        // This frame uses neither path. It gives the channel a first success, without which frame
        // 2 would be dropped at once and not wait.
        it.Send(it.Frame(1));
        pellum::port::sleep(5);
        EXPECT_THAT(it.Answers(), ElementsAre(1));
        for (const std::uint32_t path : {2, 10})
            it.flow.EnableDma(FLOWFISKE_DMA_GROUP_RSCL, path, true, 0);
        std::vector busy = {defects.Take(), defects.Take()};
        it.Send(it.Frame(2));
        // One buffer is returned in each round. After the first the frame still waits, with no
        // answer, and after the second there is one.
        for (const bool free : {false, true}) {
            busy.pop_back();
            pellum::port::sleep(5);
            EXPECT_EQ(it.Answers().size(), free);
        }
    });
}

// Both a picture and a raw copy are made. The depth output must carry the raw copy, which the
// check of the owner shows.
TEST_F(FlowOutputs, TheInfraredCamerasDepthIsMadeFromItsRawPicture) {
    with_flows([](CVideoFlowFiske& video, CVideoFlowFiske&) {
        FlowChannel it(video, IR_CAM_CH);
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        const TestPool& infrared = it.Lend(VFLOWFISKE_BUFFER_POOL_RAW_AUX);
        it.setup.dstEn |= FLOW_DST_RSCL1;
        it.Start();
        it.Select(FLOW_OUT_STRM_RSCL_PRESCALE1, DMA_PIXEL_FORMAT_RAW14);
        video.EnableSyncOutput(true, it.ch);
        sFrameExtraInfo frame = it.Frame(1);
        frame.syncCount = 2;
        it.Send(frame);
        const std::vector out = it.Receive(FLOWBASE_OUTPUT_SYNC_BUF);
        ASSERT_EQ(out.size(), 1u);
        EXPECT_EQ(out[0].buffers[0]->Owner(), &infrared.pool);
    });
}

/// The depth filter may keep all copies for a while.
TEST_F(FlowOutputs, WhereNoCopyCanBeMadeTheDepthFilterGetsTheInfraredFrameItself) {
    with_flows([](CVideoFlowFiske& video, CVideoFlowFiske&) {
        FlowChannel it(video, IR_CAM_CH);
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        it.setup.dstEn |= FLOW_DST_RSCL1;
        it.Start();
        it.Select(FLOW_OUT_STRM_RSCL_PRESCALE1, DMA_PIXEL_FORMAT_RAW14);
        // The result is the pool that the first buffer belongs to, and null if nothing came. The
        // buffer itself is returned at the end of the call, so a later call can find it free
        // again.
        const auto send = [&](sFrameExtraInfo frame) {
            it.Send(frame,
                    [](sMetaData& meta) { meta.projector.kind = meta.projector.bPDEFrame = 1; });
            const std::vector out = it.Receive(FLOWBASE_OUTPUT_RSCL_PRESCALE);
            return out.empty() ? nullptr : out[0].buffers[0]->Owner();
        };
        EXPECT_EQ(send(it.Frame(1)), &it.raws.pool) << "the board has none";
        TestPool& hosts = it.Lend(VFLOWFISKE_BUFFER_POOL_RAW_AUX, 1);
        EXPECT_EQ(send(it.Frame(2)), &hosts.pool);
        // With the single buffer of this pool taken there is again nowhere to copy to. The same is
        // done below with the second pool, and both stay empty for the paired frames.
        const HeldBuffer busy = hosts.Take();
        EXPECT_EQ(send(it.Frame(3)), &it.raws.pool);
        TestPool& own = it.Lend(VFLOWFISKE_BUFFER_POOL_IR_PDE, 1);
        EXPECT_EQ(send(it.Frame(4)), &own.pool);
        const HeldBuffer kept = own.Take();
        EXPECT_EQ(send(it.Frame(5)), &it.raws.pool);

        video.EnableSyncOutput(true, it.ch);
        sFrameExtraInfo paired = it.Frame(6);
        paired.syncCount = 2;
        EXPECT_EQ(send(paired), nullptr) << "it waits for the copy";
        std::vector<HeldBuffer> others;
        while (it.raws.pool.BufferInPoolGet() > 1)
            others.push_back(it.raws.Take());
        EXPECT_EQ(send(paired), &it.raws.pool) << "but not if the sensor would lack its buffer";
    });
}

/// Its dots may shine on something close.
TEST_F(FlowOutputs, AnInfraredFrameReachesTheDepthFilterThoughTheHostKeepsAllPictures) {
    with_flows([](CVideoFlowFiske& video, CVideoFlowFiske&) {
        FlowChannel it(video, IR_CAM_CH);
        const HeldBuffer kept = it.Lend(FLOWBASE_BUFFER_POOL_YUV0, 1).Take();
        it.Start();
        for (const auto path : {STREAMING_MODE_DMA, STREAMING_MODE_REPROCESS}) {
            it.Send(it.Frame(1), [&](sMetaData& meta) {
                meta.projector.kind = meta.projector.bPDEFrame = 1;
                meta.format.path = path;
            });
            EXPECT_THAT(it.Answers(), ElementsAre(-1));
            const std::vector out = it.Receive(FLOWBASE_OUTPUT_RSCL_PRESCALE);
            // The comparison with a truth value expects one buffer for a frame from the sensor and
            // none for a reprocessed one.
            ASSERT_EQ(out.size(), path == STREAMING_MODE_DMA) << "the host's own are old";
            if (out.empty()) continue;
            EXPECT_EQ(out[0].buffers[0]->Owner(), &it.raws.pool);
            EXPECT_FALSE(out[0].buffers[2]) << "the host has its block back";
        }
    });
}

// Each row gives the kind of frame, its light, the state of recognition and the switch for all
// frames. Dots arrive by themselves; flood light needs recognition or the switch; a dark frame
// stays out even with both, and so does a frame of kind 0.
TEST_F(FlowOutputs, TheDepthFilterGetsInfraredFramesWithDotsAndWhileItRecognisesAllThatAreLit) {
    constexpr std::uint32_t dark = 0, dots = 1, flood = 0x1000;
    constexpr struct {
        std::uint32_t kind, pattern;
        std::int32_t recognition;
        bool all, arrives;
    } rows[] = {
        {1, dots, -1, false, true}, {1, flood, -1, false, false}, {1, flood, 0, false, true},
        {1, flood, -1, true, true}, {1, dark, 0, true, false},    {0, dots, 0, true, false},
    };
    with_channel([&](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        it.Start();
        for (const auto& row : rows) {
            // The property outlasts a frame, so it is written for each row, also where it is
            // false.
            it.flow.PropertyWrite(0, 0x2005, row.all);
            it.Send(it.Frame(1), [&](sMetaData& meta) {
                meta.projector.kind = row.kind;
                meta.projector.evaluation = row.pattern;
                meta.projector.bPDEFrame = row.pattern == dots;
                meta.ae.irMarker = row.recognition;
            });
            EXPECT_EQ(it.Frames(FLOWBASE_OUTPUT_RSCL_PRESCALE).size(), row.arrives)
                << "row " << &row - rows;
            // The pictures are taken out and returned, or the pool would be used up before the
            // last row.
            it.Frames();
        }
    });
}

/// Nobody else sees that something is too close to its lasers.
TEST_F(FlowOutputs, AnInfraredCameraThatLosesItsPartnerReachesTheDepthFilterAlone) {
    with_flows([](CVideoFlowFiske& video, CVideoFlowFiske&) {
        FlowChannel colour(video, RGB_CAM_CH), infrared(video, IR_CAM_CH);
        for (FlowChannel* const it : {&colour, &infrared}) {
            it->Lend(FLOWBASE_BUFFER_POOL_YUV0);
            it->Start();
        }
        video.EnableSyncOutput(true, infrared.ch);
        colour.Stop();
        video.EnableSyncOutput(false, infrared.ch);
        infrared.Send(infrared.Frame(1),
                      [](sMetaData& meta) { meta.projector.kind = meta.projector.bPDEFrame = 1; });
        EXPECT_THAT(infrared.Frames(FLOWBASE_OUTPUT_RSCL_PRESCALE), ElementsAre(1));
    });
}

/// The colour camera that it is in step with has no depth.
TEST_F(FlowOutputs, AnInfraredFrameReachesTheDepthFilterThoughItsPartnerIsDropped) {
    with_flows([](CVideoFlowFiske& video, CVideoFlowFiske&) {
        FlowChannel colour(video, RGB_CAM_CH), infrared(video, IR_CAM_CH);
        infrared.Lend(VFLOWFISKE_BUFFER_POOL_RAW_AUX);
        infrared.setup.dstEn |= FLOW_DST_RSCL1;
        for (FlowChannel* const it : {&colour, &infrared}) {
            it->Lend(FLOWBASE_BUFFER_POOL_YUV0);
            it->Start();
            video.EnableSyncOutput(true, it->ch);
        }
        sFrameExtraInfo frame = FlowChannel::Frame(1);
        frame.syncCount = 2;
        for (const bool isCopied : {false, true}) {
            if (isCopied) infrared.Select(FLOW_OUT_STRM_RSCL_PRESCALE1, DMA_PIXEL_FORMAT_RAW14);
            colour.Send(frame);
            infrared.Send(
                frame, [](sMetaData& meta) { meta.projector.kind = meta.projector.bPDEFrame = 1; });
            EXPECT_EQ(infrared.Frames(FLOWBASE_OUTPUT_RSCL_PRESCALE).size(), !isCopied);
            EXPECT_EQ(infrared.Frames(FLOWBASE_OUTPUT_SYNC_BUF).size(), isCopied);
        }
    });
}

// Losses while a camera starts up are expected. The report must leave out those of the first
// second, which is measured in frames by means of the frame rate.
TEST_F(FlowOutputs, DropsOfTheFirstSecondAreNotReported) {
    with_flows([this](CVideoFlowFiske&, CVideoFlowFiske& still) {
        FlowChannel it(still, 0);
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0, 1);
        it.Start();
        // The rate has eight bits after the point, so this is 7 frames a second, and the first
        // second covers the frames 0 to 6.
        it.Send(it.Frame(0), [](sMetaData& meta) { meta.frameRate = 7 << 8; });
        const std::vector kept = it.Receive(FLOWBASE_OUTPUT_FRAME);
        // Four frames can wait, so frames 5 to 11 push out one each, seven in all. Two of these
        // fall into the first second, which leaves the five of the report.
        for (std::uint32_t number = 1; number <= 11; ++number) // each from the fifth on costs one
            it.Send(it.Frame(number));
        // The jump to number 256 completes the period of the report without sending that many
        // frames. This is the thirteenth frame sent, and counted from 0 it is seq 12.
        it.Send(it.Frame(256));
        EXPECT_THAT(said(), HasSubstr("seq=12: 5 frames dropped over last 256 frames"));
    });
}

} // namespace
} // namespace camera::test
