// The order of jobs, drops and stops. Every test ends with the check that all pools are full.

#include "arch/round_up.h"
#include "camera/IspEngine/driver/ImageRegisters.h"
#include "camera/IspEngine/registers/blocks/noise.h"
#include "camera/filters/Flow/test/flow_bench.h"
#include "camera/records/capture/stills.h"

#include <random>

namespace camera::test {
namespace {

using FlowJobs = FlowBench;
// Frames() and Answers() report these numbers, so a number is a frame's name in the tests. The two
// passes of a capture share one number.
sFrameExtraInfo frame(std::uint32_t number, std::uint8_t pass = 0) {
    return FlowChannel::Frame(number, pass);
}

// One frame has two products: the picture goes out with the frame, the histogram with the answer
// to the job. The two hold their buffers separately, so the host can return one while the other is
// still in use.
TEST_F(FlowJobs, AFrameLeavesWithItsPictureAndItsJobIsAnswered) {
    with_channel([](FlowChannel& it) {
        TestPool& pictures = it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        TestPool& histograms = it.Lend(VFLOWFISKE_BUFFER_POOL_HITH, 2, 1);
        // The first number, 128, must come back in the answer as hithThumbOffset.
        it.data.algBufInfo.hithThumb = {128, 256};
        it.Start();
        it.flow.EnableDma(FLOWFISKE_DMA_GROUP_CLR, 4, true, 0);
        // The modes that it has already: its outputs stay selected.
        it.flow.ConfigureMultiPassMultiStep(MULTI_PASS_MODE_NONE, 1, MULTI_STEP_MODE_NONE, 1, 0);
        it.Send(frame(7));

        const std::vector out = it.Receive(FLOWBASE_OUTPUT_FRAME);
        ASSERT_EQ(out.size(), 1u);
        // The list has this fixed length whatever the frame carries, so the places that matter are
        // looked at one by one.
        ASSERT_EQ(out[0].buffers.size(), FLOW_FRAME_TOT);
        EXPECT_EQ(out[0].buffers[FLOW_FRAME_STREAM0]->Owner(), &pictures.pool);
        EXPECT_EQ(out[0].buffers[FLOW_FRAME_RAW]->Owner(), &it.raws.pool);
        EXPECT_EQ(std::tuple(out[0].frame.frameCount, out[0].frame.width, out[0].frame.height),
                  std::tuple(7u, 32, 24));
        {
            // The inner block ends the life of this answer and returns its histogram. If it were
            // held longer, the check for a full pool at the end would fail, whatever became of
            // frame 8.
            const std::vector answer = it.Receive(FLOWBASE_OUTPUT_ALG_DATA);
            ASSERT_EQ(answer.size(), 1u);
            EXPECT_EQ(answer[0].job.hithThumbOffset, 128u);
            EXPECT_EQ(sFlowBundle::of(answer[0].buffers[0].get()).slot[FLOW_BUNDLE_HITH]->Owner(),
                      &histograms.pool);
        }
        sFrameExtraInfo alone = frame(8);
        alone.bWait = true; // for no job: there is none
        it.Send(alone);
        EXPECT_THAT(it.Frames(), ElementsAre(8));
        // The picture of frame 8 has been received and returned, but its answer still lies in the
        // pipe and holds a histogram. Dropping what the pipe contains must return that too.
        EXPECT_FALSE(histograms.IsFull());
        it.outputs[FLOWBASE_OUTPUT_ALG_DATA].Drop();
        EXPECT_TRUE(histograms.IsFull());
    });
}

// The ends are reported for the third, fourth, second and first frame. Nothing may leave before
// the first is done, and then the four leave in the order in which they came.
TEST_F(FlowJobs, JobsThatEndOutOfOrderLeaveInOrder) {
    // From the top, an id has four bits for the flow, four for the channel, sixteen for a running
    // number, four for the pass and four for the last argument: 1, 2, 0x1234, 0 and 1 give
    // 0x12123401. The running number starts at 0 on each channel, so the first two frames here are
    // 0x12000000 and 0x12000100.
    static_assert(flow::job_id(1, 2, 0x1234, 0, 1) == 0x12123401);
    with_flows([](CVideoFlowFiske&, CVideoFlowFiske& still) {
        FlowChannel it(still, 2);
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        it.Start();
        it.Silence();
        for (const std::uint32_t number : {1, 2, 3, 4})
            it.Send(frame(number));
        // The top four bits are 0, which is the other flow. This one refuses the id, and End
        // returns 1.
        EXPECT_EQ(it.End(0x02000000), 1) << "the video flow's";
        it.End(0x12000200);
        it.End(0x12000300);
        it.End(0x12000100);
        EXPECT_THAT(it.Frames(), IsEmpty());
        // This comes before the last End, so that a job which starts from here on is ended by the
        // engine itself.
        it.Listen();
        it.End(0x12000000);
        EXPECT_THAT(it.Frames(), ElementsAre(1, 2, 3, 4));
        EXPECT_THAT(it.Answers(), ElementsAre(1, 2, 3, 4));
    });
}

// The channels of a flow share four places for jobs. When one falls free, the channel whose job
// has just ended stands back, although its frame 4 came before the other's frame 2. Otherwise a
// busy camera could keep the places to itself.
TEST_F(FlowJobs, AChannelWhoseJobHasEndedLetsTheOthersGoFirst) {
    with_flows([this](CVideoFlowFiske& video, CVideoFlowFiske&) {
        FlowChannel busy(video, 0), other(video, 1);
        for (FlowChannel* const it : {&busy, &other}) {
            it->Lend(FLOWBASE_BUFFER_POOL_YUV0);
            it->Start();
            it->Silence();
        }
        for (const std::uint32_t number : {1, 2, 3})
            busy.Send(frame(number));
        other.Send(frame(1)); // now the flow has as many jobs as it may
        busy.Send(frame(4));
        other.Send(frame(2));
        ASSERT_EQ(jobs.size(), 4u);
        busy.End(0);
        ASSERT_EQ(jobs.size(), 5u);
        // The source tells whose job it is: the fifth one is frame 2 of the other channel.
        EXPECT_EQ(jobs[4].source, DATA_SOURCE_VELMO_SENS1_DMA);
        for (FlowChannel* const it : {&busy, &other})
            it->Listen();
        // Bits 24 to 27 name the channel, so the last two ids are the other channel's jobs
        // although they are ended through busy. Frame 4 of busy is not in the list: it starts
        // after Listen and needs no help.
        for (const std::uint32_t id : {0x100, 0x200, 0x1000000, 0x1000100})
            busy.End(id);
    });
}

// A stop can't wait for ever for jobs that the engine doesn't end. It gives up, takes the buffers
// back, and must leave nothing behind that a late report could touch or that would hinder the next
// start.
TEST_F(FlowJobs, AStopOutlastsASilentEngineAndTheNextStartWorks) {
    with_channel([&](FlowChannel& it) {
        const TestPool& pictures = it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        it.Start();
        it.Silence();
        for (const std::uint32_t number : {1, 2, 3, 4})
            it.Send(frame(number));
        // StopFlow is called by itself so that the state between the stop and the exit can be
        // examined. ExitFlow follows below, before the channel starts again.
        it.flow.StopFlow(0);
        EXPECT_THAT(said(), HasSubstr("No response from ispEngine for ch=0!!!"));
        // A negative number is a frame that was dropped. Frame 4 was still waiting and is answered
        // so; the three jobs that the engine had are given up without an answer.
        EXPECT_THAT(it.Answers(), ElementsAre(-4));
        // This was the job of frame 2. Its record went with the stop, so the late end is reported
        // as unknown and not applied to buffers that have gone back.
        it.End(0x100);
        EXPECT_THAT(said(), HasSubstr("could not find jobId=0x100"));
        it.Send(frame(5)); // overtaken by the stop
        EXPECT_TRUE(pictures.IsFull() && it.raws.IsFull());

        it.Listen();
        it.flow.ExitFlow(0);
        it.Start();
        it.Send(frame(6));
        EXPECT_THAT(it.Frames(), ElementsAre(6));
    });
}

// Here the engine has finished, but the flow has not yet read the reports when the stop comes. It
// must still work through them: the pictures go to the host, the answers are left out, and there
// is no silence to complain about.
TEST_F(FlowJobs, AStopSendsPendingFramesOnWithoutAnswers) {
    with_channel([&](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        it.Start();
        it.Silence();
        for (const std::uint32_t number : {1, 2, 3})
            it.Send(frame(number));
        // The flow is less urgent than the test, and takes commands before messages, but
        // for the one that wakes it.
        const int priority = CTaskPool::PriorityGet(pellum::port::self());
        // The order of events holds only if the flow can't run between the reports and the stop.
        // With an unsuitable priority the test fails here and not at some puzzling later line.
        ASSERT_LT(priority, 60);
        // No frame has the id 0x900. That report wakes the flow and may be read before the stop,
        // so the three real ends are still queued when the command arrives.
        for (const std::uint32_t id : {0x900, 0x000, 0x100, 0x200})
            CFlowBase::IspEngineCallback(static_cast<CFlowBase*>(&it.flow), 0,
                                         INTERRUPT_SRC_SOURCE_DONE, 0, id);
        it.Listen();
        it.Stop();
        EXPECT_THAT(it.Frames(), ElementsAre(1, 2, 3));
        EXPECT_THAT(it.Answers(), IsEmpty());
        EXPECT_THAT(said(), Not(HasSubstr("No response")));
    });
}

// The host keeps the only picture, so frames 2 to 7 find none. Four may stay in the line: frame 6
// would be the fifth and costs frame 2, and frame 7 costs frame 3.
TEST_F(FlowJobs, FramesWaitForTheHostThenTheOldestAreDroppedAndEachBufferLetsTheNextGo) {
    with_channel([](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0, 1);
        it.Start();
        it.Send(frame(1));
        std::vector kept = it.Receive(FLOWBASE_OUTPUT_FRAME);
        for (std::uint32_t number = 2; number <= 7; ++number)
            it.Send(frame(number));
        EXPECT_THAT(it.Answers(), ElementsAre(1, -2, -3));
        kept.clear();
        for (const std::uint32_t number : {4, 5, 6, 7}) {
            // The flow notices a returned buffer in its own thread and needs a moment for it.
            // Frames() then returns the buffer of the frame that it has received, and that lets
            // the next one start.
            pellum::port::sleep(2);
            EXPECT_THAT(it.Frames(), ElementsAre(number));
        }
        EXPECT_THAT(info_of(it.flow), HasSubstr("frameDropped=2"));
    });
}

// Frames 1 to 3 take the three pictures, and 4 and 5 wait. The shortage may cost one of the
// waiting frames, but 5 must survive until the host returns a picture.
TEST_F(FlowJobs, AtRestAMissingBufferCostsTheHostOneOfItsPicturesAndNotAllThatWait) {
    with_channel([](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0, 3);
        it.Start();
        it.flow.Rest(true, 0);
        it.Silence();
        for (const std::uint32_t number : {1, 2, 3, 4, 5}) {
            sFrameExtraInfo hosts = frame(number);
            hosts.kind = FRAME_KIND_GENERAL_PROCESS;
            it.Send(hosts);
        }
        // This ends the job of frame 1 but doesn't free its picture, which now lies in the frame
        // output. Frame 4 is tried, finds no buffer and is dropped.
        it.End(0x000);
        // The answer and the drop follow from the same event, and the test doesn't depend on which
        // comes first.
        EXPECT_THAT(it.Answers(), testing::UnorderedElementsAre(1, -4));
        it.Listen();
        // Receiving frame 1 returns its picture, which frame 5 then uses. Listen has been called,
        // so that job needs no End.
        EXPECT_THAT(it.Frames(), ElementsAre(1));
        it.End(0x100);
        it.End(0x200);
        EXPECT_THAT(it.Frames(), ElementsAre(2, 3, 5));
    });
}

// The host collects nothing meanwhile. The pipe takes six frames, and the other two are lost on
// their way out, after their jobs were done. They count as dropped although all eight answers are
// positive.
TEST_F(FlowJobs, AFullFramePipeCostsFramesAndNoAnswer) {
    with_channel([](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        it.Start();
        for (std::uint32_t number = 1; number <= 8; ++number)
            it.Send(frame(number));
        EXPECT_EQ(it.Frames().size(), 6u);
        EXPECT_THAT(it.Answers(), ElementsAre(1, 2, 3, 4, 5, 6, 7, 8));
        EXPECT_THAT(info_of(it.flow), HasSubstr("frameDropped=2"));
    });
}

// Two passes make one frame, which leaves after the second with the picture of the first. If the
// first is lost, the second is useless and must be dropped as well.
TEST_F(FlowJobs, AnHDRCaptureLeavesWithItsFirstPassOrNotAtAll) {
    with_channel([](FlowChannel& it) {
        TestPool& pictures = it.Lend(FLOWBASE_BUFFER_POOL_YUV0, 1);
        const TestPool& kept_raws = it.Lend(FLOWBASE_BUFFER_POOL_BAYERPROC, 1);
        it.setup.mpMode = MULTI_PASS_MODE_HDR_CAPTURE;
        it.setup.maxPasses = 2;
        it.Start();
        // The second argument is the pass and the third the channel: the picture is made in pass
        // 0.
        it.flow.ConfigOutStreamSelect(FLOW_OUT_STRM_BESPROC, 0, 0, true, true);
        it.Select(FLOW_OUT_STRM_BAYERPROC, DMA_PIXEL_FORMAT_RAW14);
        {
            // Without the only picture the first pass is dropped at once. The buffer is back
            // before the second pass comes, so that one is dropped for its missing partner and not
            // for want of a buffer.
            const HeldBuffer kept = pictures.Take();
            it.Send(frame(1, 0));
        }
        it.Send(frame(1, 1));
        it.Send(frame(2, 0), [](sMetaData& meta) {
            sMultiPassProcessing capture = {};
            capture.multiPassCapture = 1;
            meta.tm.multiPass = capture.word();
        });
        // The first pass is done, but its picture stays with the flow until the second pass is
        // done too.
        EXPECT_THAT(it.Frames(), IsEmpty());
        it.Send(frame(2, 1));
        // Each pass has its own answer under the shared number: twice a drop for frame 1, twice a
        // success for frame 2, and yet a single frame leaves.
        EXPECT_THAT(it.Answers(), ElementsAre(-1, -1, 2, 2));
        const std::vector out = it.Receive(FLOWBASE_OUTPUT_FRAME);
        ASSERT_EQ(out.size(), 1u);
        EXPECT_TRUE(out[0].buffers[FLOW_FRAME_STREAM0]);
        ASSERT_TRUE(out[0].buffers[FLOW_FRAME_FPC_OR_KEPT_RAW]);
        EXPECT_EQ(out[0].buffers[FLOW_FRAME_FPC_OR_KEPT_RAW]->Owner(), &kept_raws.pool);

        // The host may want no more than its raw frame.
        for (const auto output : {FLOW_OUT_STRM_BESPROC, FLOW_OUT_STRM_BAYERPROC})
            it.flow.ConfigOutStreamSelect(output, 0, 0, false, true);
        it.Send(frame(3, 0)), it.Send(frame(3, 1));
        EXPECT_THAT(it.Frames(), ElementsAre(3));
    });
}

// The second pass is dropped while the first is still in the engine. When the first ends, nothing
// will come to fetch its picture, so the flow must return it then and not keep it.
TEST_F(FlowJobs, AFirstPassIsNotKeptForASecondThatWasDroppedMeanwhile) {
    with_channel([](FlowChannel& it) {
        const TestPool& pictures = it.Lend(FLOWBASE_BUFFER_POOL_YUV0, 1);
        it.setup.mpMode = MULTI_PASS_MODE_HDR_CAPTURE;
        it.setup.maxPasses = 2;
        it.Start();
        it.flow.ConfigOutStreamSelect(FLOW_OUT_STRM_BESPROC, 0, 0, true, true);
        it.Silence();
        it.Send(frame(1, 0));
        it.flow.EnableDma(FLOWFISKE_DMA_GROUP_CLR, 4, true, 0); // nobody has lent buffers for it
        it.Send(frame(1, 1));
        EXPECT_THAT(it.Answers(), ElementsAre(-1));
        EXPECT_FALSE(pictures.IsFull());
        it.Listen();
        it.End(0x000);
        // The job counts as done although its picture is given up. The full pool shows that no
        // frame with that picture lies in the output either.
        EXPECT_THAT(it.Answers(), ElementsAre(1));
        EXPECT_TRUE(pictures.IsFull());
    });
}

// The first pass makes a raw picture that the flow keeps, and the second makes the main picture
// and takes the raw one along. A dropped photograph must give up its own raw picture and leave
// alone that of the photograph before it.
TEST_F(FlowJobs, ADroppedPhotographTakesNoRawPictureButItsOwn) {
    with_channel([](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        const TestPool& kept_raws = it.Lend(FLOWBASE_BUFFER_POOL_BAYERPROC);
        it.setup.mpMode = MULTI_PASS_MODE_CAPTURE;
        it.setup.maxPasses = 2;
        it.Start();
        it.flow.ConfigOutStreamSelect(FLOW_OUT_STRM_BESPROC, 1, 0, true, true);
        it.Select(FLOW_OUT_STRM_BAYERPROC, DMA_PIXEL_FORMAT_RAW14);
        // The stream is configured anew before each pass, so a single pass can be made to fail: a
        // height of 1000 doesn't fit into the lent buffers.
        const auto send = [&](std::uint32_t number, std::uint8_t pass, std::uint16_t height = 24) {
            sFlowBaseOutStrmConfig picture = it.stream;
            picture.height = height;
            it.flow.ConfigOutStream(FLOW_OUT_STRM_BESPROC, &picture, 1, 0);
            it.Send(frame(number, pass), [](sMetaData& meta) {
                sMultiPassProcessing capture = {};
                capture.multiPassCapture = 1;
                meta.tm.multiPass = capture.word();
            });
        };
        constexpr std::uint16_t too_high = 1000;
        it.Silence();
        // The second pass is dropped while the first is in the engine, hence -1 before 1. The raw
        // picture goes back as soon as the first pass ends.
        send(1, 0), send(1, 1, too_high);
        it.End(0x000);
        EXPECT_THAT(it.Answers(), ElementsAre(-1, 1));
        EXPECT_TRUE(kept_raws.IsFull());

        // Three of these become jobs, and the last pass is not tried until one has ended. The end
        // of 0x100 puts the raw picture of frame 2 into keeping, and just then the last pass of
        // frame 3 is dropped: the answers are 2 and then -3.
        send(2, 0), send(2, 1), send(3, 0), send(3, 1, too_high);
        it.End(0x100);
        EXPECT_THAT(it.Answers(), ElementsAre(2, -3));
        it.Listen();
        // Bits 4 to 7 are the pass, so 0x110 is the second pass of frame 2, which leaves with its
        // raw picture. The first pass of frame 3, 0x200, has lost its partner and sends nothing.
        it.End(0x110), it.End(0x200);
        const std::vector out = it.Receive(FLOWBASE_OUTPUT_FRAME);
        ASSERT_EQ(out.size(), 1u);
        EXPECT_TRUE(out[0].buffers[FLOW_FRAME_FPC_OR_KEPT_RAW]);
    });
}

// Two reference buffers change places: one holds the last filtered picture while the other is
// written.
TEST_F(FlowJobs, TheTemporalFilterSwapsItsReferencesAndGivesThemUpWhenItStops) {
    with_channel([&](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0);
        const TestPool& references = it.Lend(VFLOWFISKE_BUFFER_POOL_CTF, 2);
        it.Start();
        it.flow.StartCTF(DMA_PIXEL_FORMAT_YCC4208_2PLANE, FE_PIXEL_UNPACKED, true, true, 64, 48, 0);
        it.Send(frame(1));
        it.flow.EnableOptionalPipeDst(FLOW_DST_RSCL0 | FLOW_DST_BAYER, 0);
        it.Send(frame(2)); // that one stays raw
        it.flow.EnableOptionalPipeDst(it.setup.dstEn, 0);
        it.Send(frame(3));
        ASSERT_EQ(jobs.size(), 3u);
        // Channels 88 and 90 read the reference, 92 and 94 write the new one. The first job has
        // nothing to read yet, so it has the writing pair alone.
        EXPECT_THAT(jobs[0].channels, ElementsAre(20, 92, 94, 158, 159));
        EXPECT_THAT(jobs[2].channels, ElementsAre(20, 88, 90, 92, 94, 158, 159));
        // Frame 3 reads what frame 1 wrote, since the raw frame between them left no reference. It
        // must write into the other buffer, or it would overwrite the picture that it is reading.
        EXPECT_EQ(jobs[2].planes[88].address, jobs[0].planes[92].address);
        EXPECT_NE(jobs[2].planes[92].address, jobs[0].planes[92].address);
        it.flow.StopCTF(0, false);
        EXPECT_TRUE(references.IsFull());
    });
}

// Frame 2 still waits for a picture when the filter stops. It must then run without the reference
// channels and with the filter bypassed in its registers, or the two would contradict each other.
TEST_F(FlowJobs, FramesOnTheirWayGoOnWithoutTheTemporalFilterWhenThatStops) {
    with_channel([&](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0, 1);
        const TestPool& references = it.Lend(VFLOWFISKE_BUFFER_POOL_CTF, 2);
        it.Start();
        it.flow.StartCTF(DMA_PIXEL_FORMAT_YCC4208_2PLANE, FE_PIXEL_UNPACKED, true, true, 64, 48, 0);
        it.Send(frame(1));
        std::vector kept = it.Receive(FLOWBASE_OUTPUT_FRAME);
        using isp::noise::temporal::bypass;
        // Requests count from 0 as the jobs do, so 1 and 2 are the registers of frames 2 and 3,
        // and the same numbers serve as indices into jobs below.
        const auto registers_of = [&](unsigned int request) {
            return ImageRegisters(it.client.ReqImage(request), isp::noise::section.id);
        };
        for (const unsigned int request : {1, 2})
            set(registers_of(request), bypass(false));
        it.Send(frame(2));
        it.flow.StopCTF(0, false);
        // The pool is full although frame 2 is still in the line: a waiting frame holds no
        // reference.
        EXPECT_TRUE(references.IsFull());
        kept.clear();
        pellum::port::sleep(2);
        EXPECT_THAT(it.Frames(), ElementsAre(2));
        it.Send(frame(3)); // its registers were written while the filter was on
        EXPECT_THAT(it.Frames(), ElementsAre(3));
        for (const unsigned int request : {1, 2}) {
            EXPECT_THAT(jobs.at(request).channels, ElementsAre(20, 158, 159));
            // The test wrote false here, so it was the flow that changed it.
            EXPECT_TRUE(get(registers_of(request), bypass));
        }
    });
}

// A reference must come from the frame just before. Frame 2 is dropped, so frame 3 may not read
// what frame 1 left, and frame 4 can use the reference of frame 3.
TEST_F(FlowJobs, AFrameBehindADroppedOneStartsTheTemporalFilterAfresh) {
    with_channel([&](FlowChannel& it) {
        it.Lend(FLOWBASE_BUFFER_POOL_YUV0, 1);
        it.Lend(VFLOWFISKE_BUFFER_POOL_CTF, 2);
        it.Start();
        it.flow.StartCTF(DMA_PIXEL_FORMAT_YCC4208_2PLANE, FE_PIXEL_UNPACKED, true, false, 64, 48,
                         0);
        it.Send(frame(1));
        std::vector kept = it.Receive(FLOWBASE_OUTPUT_FRAME);
        for (std::uint32_t number = 2; number <= 6; ++number)
            it.Send(frame(number));
        EXPECT_THAT(it.Answers(), ElementsAre(1, -2));
        kept.clear();
        for (const std::uint32_t number : {3, 4}) {
            pellum::port::sleep(2);
            EXPECT_THAT(it.Frames(), ElementsAre(number));
        }
        ASSERT_EQ(jobs.size(), 3u);
        // One of the two flags is off this time, which leaves 88 to read and 92 to write. The
        // second job is frame 3 and has no 88; the third is frame 4 and has both.
        EXPECT_THAT(jobs[1].channels, ElementsAre(20, 92, 158, 159));
        EXPECT_THAT(jobs[2].channels, ElementsAre(20, 88, 92, 158, 159));
    });
}

// Depth needs the halves of both cameras. Frame 1 loses its left half, so its right half may not
// come out; of frame 2 the right half is done first and must wait for the left one, which was
// admitted before it.
TEST_F(FlowJobs, DepthGetsWholePairsInTheOrderOfAdmission) {
    with_flows([](CVideoFlowFiske& video, CVideoFlowFiske&) {
        FlowChannel left(video, 0), right(video, 1);
        const sFlowBaseVisProcDmaDstConfigInfo vision = {
            {DMA_PIXEL_FORMAT_RAW8, 16, 12}, false, {}, {}, false};
        for (FlowChannel* const it : {&left, &right}) {
            it->Lend(FLOWBASE_BUFFER_POOL_YUV0);
            it->Lend(VFLOWFISKE_BUFFER_POOL_PDE, 8, 1);
            it->setup.dstEn |= FLOW_DST_VISPIPE0;
            it->Start();
            video.SetVisProcDmaDstConfig(&vision, it->ch);
            video.EnableDma(FLOWFISKE_DMA_GROUP_VIS, 2, true, it->ch);
        }
        video.EnableSyncOutput(true, 0);
        const auto synced = [](std::uint32_t number) {
            sFrameExtraInfo it = frame(number);
            it.syncCount = 2;
            return it;
        };
        {
            std::vector<HeldBuffer> all;
            // Take gives an empty holder when the pool has run out, which ends the loop. The left
            // frame 1 is dropped for want of a picture, and the end of the block returns them for
            // frame 2.
            while (HeldBuffer picture = left.pools.at(0).Take())
                all.push_back(picture);
            left.Send(synced(1));
        }
        right.Send(synced(1));
        left.Silence();
        left.Send(synced(2));
        right.Send(synced(2));
        EXPECT_THAT(right.Frames(FLOWBASE_OUTPUT_SYNC_BUF), IsEmpty());
        left.Listen();
        // The dropped frame 1 has used up the running number 0, so frame 2 has 0x100.
        left.End(0x100);
        EXPECT_THAT(left.Frames(FLOWBASE_OUTPUT_SYNC_BUF), ElementsAre(2));
        const std::vector second = right.Receive(FLOWBASE_OUTPUT_SYNC_BUF);
        ASSERT_EQ(second.size(), 1u);
        // The half has the size of the vision output, 16, and not that of the picture.
        EXPECT_EQ(second[0].frame.width, 16);
        EXPECT_EQ(second[0].buffers[0]->Owner(), &right.pools.at(VFLOWFISKE_BUFFER_POOL_PDE).pool);
    });
}

// The queue is driven by hand here, and the channel merely lends a buffer. Stills may not come
// between the halves of a pair, so they wait until the open pair is done.
TEST_F(FlowJobs, StillsForDepthGoBetweenTwoPairs) {
    with_channel([](FlowChannel& it) {
        const HeldBuffer any = it.tables.Take();
        const flow::sFlowSyncBuffer::Buffers buffers = {any, any, any, any};
        flow::SyncQueue queue;
        // A pair is under way when the filter begins to want them.
        queue.Complete(queue.Open(1, frame(0), 0), buffers);
        // The arguments are the camera, the frame and the number of the pair: these two are the
        // halves of pair 1.
        const std::uint32_t first = queue.Open(0, frame(1), 1), second = queue.Open(1, frame(2), 1);
        const auto sent = [&] {
            std::vector<std::uint32_t> frames;
            // Next gives nothing while the foremost record is unfinished. Dropped ones still come
            // out and are passed over.
            while (const std::optional record = queue.Next())
                if (record->state != flow::sFlowSyncBuffer::DROPPED)
                    frames.push_back(record->frame.frameCount);
            return frames;
        };
        queue.Complete(first, buffers);
        EXPECT_THAT(sent(), ElementsAre(0, 1));
        // The second camera has lost its first photograph, and the first camera its last.
        for (const std::uint32_t still : {10, 20, 30, 21, 31, 41, 50, 51})
            EXPECT_TRUE(queue.AddStill(still % 10, frame(still), still / 10, buffers));
        EXPECT_THAT(sent(), IsEmpty()) << "a pair is half done";
        queue.Complete(second, buffers);
        EXPECT_THAT(sent(), ElementsAre(2, 20, 21, 30, 31, 50, 51));

        // A frame that is dropped costs only its own partner.
        const std::uint32_t lone = queue.Open(0, frame(3), 2);
        for (const std::uint32_t number : {4, 5})
            queue.Complete(queue.Open(number % 2, frame(number), 3), buffers);
        // Frames 4 and 5 are finished but stand behind frame 3. Dropping that one lets them go.
        queue.Drop(lone);
        EXPECT_THAT(sent(), ElementsAre(4, 5));
        queue.Clear();
    });
}

// The partner has the right number but lacks a buffer that depth needs, so it must not count as a
// partner. The still is held for a while in case a better one comes and is then given back.
TEST_F(FlowJobs, AStillWaitsASecondForAPartnerThatDepthCanUse) {
    with_flows([](CVideoFlowFiske& video, CVideoFlowFiske&) {
        FlowChannel it(video, 1), partner(video, 0);
        const auto send = [](FlowChannel& channel, bool hasHostBlock) {
            const HeldBuffer any = channel.tables.Take();
            post_buffers(&channel.inputs[FLOWBASE_INPUT_SYNC_BUF], channel.sent,
                         {any.get(), nullptr, hasHostBlock ? any.get() : nullptr, any.get()},
                         frame(1));
        };
        for (FlowChannel* const each : {&it, &partner}) {
            each->Lend(FLOWBASE_BUFFER_POOL_YUV0);
            each->Start();
            send(*each, each == &it);
        }
        for (const bool isLate : {false, true}) { // no frame comes meanwhile: both cameras rest
            // The still must be held after 500 ms and returned after 1200. No message arrives in
            // between, so the flow has to wake by itself.
            pellum::port::sleep(isLate ? 700 : 500);
            EXPECT_EQ(it.tables.IsFull(), isLate);
        }
        EXPECT_THAT(it.Frames(FLOWBASE_OUTPUT_SYNC_BUF), IsEmpty());
    });
}

// Random streams, held pictures and restarts are mixed. Whatever happens, a frame has exactly one
// answer, and no plane reaches beyond its buffer.
TEST_F(FlowJobs, RandomSizesAndShortagesNeverLeaveABufferAndAreAllAnswered) {
    const char* const wanted = std::getenv("FLOW_FRAMES");
    const std::uint32_t frames = wanted != nullptr ? std::stoul(wanted) : 150;
    with_channel([&](FlowChannel& it) {
        constexpr std::size_t bytes = 128 * 40, stride = 128;
        TestPool& pictures = it.Lend(FLOWBASE_BUFFER_POOL_YUV0, 3, 2, bytes, stride);
        // The fixed seed gives the same run each time, so a failure can be repeated.
        std::mt19937 random(1);
        const auto below = [&](unsigned limit) {
            return static_cast<std::uint16_t>(random() % limit);
        };
        std::vector<HeldBuffer> kept;
        std::size_t answers = 0;
        it.Start();
        for (std::uint32_t number = 1; number <= frames; ++number) {
            // Values in braces are evaluated from left to right, so each field gets the same
            // random number with any compiler. The limits reach just past a buffer: 129 against a
            // stride of 128 bytes, and 47 against 40 lines.
            sFlowBaseOutStrmConfig stream = {below(9),
                                             below(9),
                                             below(130),
                                             below(48),
                                             eDMAPixelFormat{15u + below(8)},
                                             eFEPixelPackType{below(2)},
                                             0,
                                             0,
                                             1,
                                             0,
                                             0,
                                             below(20) == 0};
            it.flow.ConfigOutStream(FLOW_OUT_STRM_BESPROC, &stream, 1, 0);
            // In about one frame of three the host takes another picture away, and otherwise it
            // returns what it has. With three pictures the pool runs dry now and then.
            below(3) == 0 ? kept.push_back(pictures.Take()) : kept.clear();
            it.Send(frame(number));
            it.Frames();
            if (below(25) == 0) {
                it.Stop();
                it.Start();
            }
            answers += it.Answers().size();
        }
        it.Stop();
        EXPECT_EQ(answers + it.Answers().size(), frames);
        // If nearly everything were dropped, the checks below would pass without having looked at
        // much.
        EXPECT_GT(jobs.size(), frames / 10);
        for (const Seen& job : jobs)
            for (const auto& [channel, plane] : job.planes) {
                if (channel == 20) continue;
                // Unpacked pixels fill whole bytes. Ten bits count as 16, so 64 pixels fill the
                // 1024 bits of a line; packed, 102 pixels fit with 1020 bits.
                const std::size_t step = plane.packed ? plane.bits : arch::round_up(plane.bits, 8);
                EXPECT_LE((plane.offset_x + plane.width) * step, 8 * stride);
                EXPECT_LE((plane.offset_y + plane.height) * stride, bytes);
            }
    });
}

} // namespace
} // namespace camera::test
