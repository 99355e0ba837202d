// Commands that time or steer frames, and two cameras in a group.

#include "camera/IspEngine/registers/blocks/bayer.h"
#include "camera/IspEngine/registers/blocks/colour.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/common/services/CROIService.h"
#include "camera/drivers/Algorithm/LensShading/test/grids.h"
#include "camera/filters/AICam/wire.h"
#include "camera/filters/AlgoControl/CAlgoControlFEStat.h"
#include "camera/filters/AlgoControl/commands/handlers.h"
#include "camera/filters/AlgoControl/slaves.h"
#include "camera/filters/AlgoControl/test/algo_bench.h"
#include "camera/records/host/sections_slaves.h"

namespace camera::test {
namespace {

struct AlgoCommands : AlgoBench {
    // None of these tests compares a picture's pixels; they look at registers, descriptors, host
    // blocks and the number of pictures.
    AlgoCommands() { board.isp().set_detail(chip::Detail::none); }
};

TEST(AlgoCommandTable, EveryOpcodeHasOneHandler) {
    using namespace algo;
    for (std::size_t opcode = 0; opcode < algo_command::ALGOCTRL_CMD_TOT; ++opcode) {
        // These opcodes belong to no channel's family of handlers.
        const bool filters_own =
            opcode == 0 || opcode == 92 || opcode == 184 || opcode == 190 || opcode == 218;
        // The count is compared with a bool: exactly one handler for a channel's command, none for
        // the filter's own. Two families that claim the same opcode fail here.
        EXPECT_EQ(std::ranges::count_if(families,
                                        [&](const auto* it) { return (*it)[opcode] != nullptr; }),
                  !filters_own)
            << opcode;
    }
}

TEST_F(AlgoCommands, AnOutputStartsWithItsFrameAndAChangeIsAwaited) {
    with_channel([&](AlgoChannel& channel) {
        // The output is to begin with frame 12. Process sends frame 11, which must not have it
        // yet, and the Send after it is frame 12.
        channel.frameCount = 11;
        channel.algo.OutputSizeSet(0, 576, 432, 0, 432, IMAGE_BE_OUTPUT_1);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, true, 12);
        EXPECT_FALSE(channel.Process().message.buffers[FLOW_FRAME_STREAM1]);
        channel.Send();
        // Called while frame 12 may still be under way, so it has to return once the change is
        // done.
        EXPECT_EQ(channel.algo.WaitOutputStreamChangeReady(0), 0);
        EXPECT_TRUE(channel.Receive().at(0).message.buffers[FLOW_FRAME_STREAM1]);
        EXPECT_EQ(channel.algo.WaitOutputStreamChangeReady(0), 0) << "it is done already";
    });
}

TEST_F(AlgoCommands, AGoWithoutAFrameFailsAfterASecondAndReleasesNoLaterOne) {
    with_channel([&](AlgoChannel& channel) {
        const auto before = IspTimeCodeGet();
        // No frame waits, so the call gives up after its timeout, which is measured here as 1,000
        // ms give or take 5.
        EXPECT_EQ(channel.algo.ReProcessingGo(0), -1);
        EXPECT_NEAR(double(IspTimeCodeGet() - before) / ISP_TIME_CODES_PER_MS, 1000, 5);
        // Had the failed call left its permission behind, this frame would pass at once. It stays
        // until the channel stops, which must then free its buffers.
        channel.Send([](sMetaData& meta) { meta.format.path = STREAMING_MODE_REPROCESS; });
        EXPECT_THAT(channel.Receive(), testing::IsEmpty());
    });
}

TEST_F(AlgoCommands, OfTwoFramesThatWaitEachHasItsOwnGo) {
    with_channel([&](AlgoChannel& channel) {
        for (int frame = 0; frame < 2; ++frame)
            channel.Send([](sMetaData& meta) { meta.format.path = STREAMING_MODE_REPROCESS; });
        for (int frame = 0; frame < 2; ++frame) {
            // One call lets one frame go. If it released both, the first Receive would return two
            // pictures.
            EXPECT_EQ(channel.algo.ReProcessingGo(0), 0);
            EXPECT_THAT(channel.Receive(), testing::SizeIs(1));
        }
    });
}

TEST_F(AlgoCommands, PropertiesReadBackAndUnknownOnesAreZero) {
    with_channel([&](AlgoChannel& channel) {
        // Identifier, value written, value read. 0x100 and 2 come back as 1, so those properties
        // keep only whether they are set.
        const std::array<std::uint32_t, 3> cases[] = {
            {0x802, 3, 3}, {0x1404, 0x100, 1}, {0x140B, 1, 0}, {0x1413, 2, 1}, {0x808, 1, 0}};
        for (const auto& [id, written, expected] : cases) {
            // Starts at a value that no case expects, so a read that writes nothing is noticed.
            std::uint32_t value = 99;
            EXPECT_EQ(channel.algo.PropertyWrite(0, id, written), 0);
            EXPECT_EQ(channel.algo.PropertyRead(0, id, &value), 0);
            EXPECT_EQ(value, expected) << std::hex << id;
        }
    });
}

TEST_F(AlgoCommands, ValuesOutOfRangeAreRefusedAndChangeNothing) {
    using Refused = int (*)(CAlgoControlCommands&);
    // None of the lambdas captures anything, so they convert to plain function pointers and fit
    // one array.
    constexpr Refused cases[] = {
        [](auto& it) { return it.ScalerSharpnessKnobSet(0, 11); },
        [](auto& it) { return it.VisionResEnable(0, true, 4); },
        [](auto& it) { return it.SlaveCameraProcessingConfig(0, 3); },
        [](auto& it) { return it.SHKnobSet(0, 3, 1); },
        [](auto& it) { return it.LuxAdaptationSuspend(0, 5); },
        [](auto& it) { return it.DualRsclEnable(0, true, false); },
        [](auto& it) { return it.MBNRConfig(0, eCIspNoiseReductionUseCase{}, 1, 1, 5); },
        [](auto& it) { return it.BLCConfig(0, COLOR_CHANNEL_R, 4096, 64, 0, 0, 1023, 17); },
        [](auto& it) {
            return it.RNFKnobGainAdaptationTableSet(0, {9, {}, {}});
        },
        [](auto& it) {
            return it.ALSPolynomialTableSet(0, 0, {5, 4000, {}});
        },
        [](auto& it) {
            static constexpr std::uint16_t values[MANUAL_LTM_LINES * 363] = {};
            // -1 has all bits set, so the values joined by & give -1 only if each of the four
            // calls was refused; a single 0 makes the result 0.
            return it.ManualControlConfigLTM(0, false, 725, values) &
                   it.ManualControlConfigLTM(0, false, 3926, values) &
                   it.GammaMemAccess(0, values, 200, 0, 58, true) &
                   it.DefectivePixelTableConfig(0, values, 2401, IMAGE_CAPTURE_VIDEO, 0);
        },
        [](auto& it) {
            static sCIspBracketingTuningInfo tuning = {};
            tuning.bracketCount = 22;
            return it.BracketingTuningSet(0, &tuning);
        },
    };
    with_channel([&](AlgoChannel& channel) {
        for (std::size_t i = 0; const Refused refused : cases)
            EXPECT_EQ(refused(channel.algo), -1) << "case " << i++;
        // The refused 11 must not have been stored: the knob ends at 10. The 99 shows whether the
        // call wrote anything.
        std::uint8_t knob = 99;
        EXPECT_EQ(channel.algo.ScalerSharpnessKnobGet(0, &knob), 0);
        EXPECT_LE(knob, 10);
        // Fails unless the frame yields its picture, so the refused calls have not disturbed the
        // stream.
        channel.Process();
    });
}

TEST_F(AlgoCommands, WhatIsSetWaitsForItsFrame) {
    with_channel([&](AlgoChannel& channel) {
        CAlgoControl& it = channel.algo;
        // The reference stays good for the whole test, but is read only between frames, when no
        // task is changing the descriptor.
        sAlgoControlChDescr& d = channel.Descriptor();
        it.OutputSizeSet(0, 576, 432, 16, 448, IMAGE_BE_OUTPUT_1);
        // The padding of 16 rows was accepted but isn't in force yet, as no frame has come since.
        EXPECT_EQ(d.paramBES.output[1].paddingRows, 0);
        it.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, true, 5);
        // Calls off the start that was planned for frame 5, so frame 5 must come without the
        // output.
        it.OutputStreamEnable(0, IMAGE_BE_OUTPUT_1, false, 0);
        channel.frameCount = 5;
        EXPECT_FALSE(channel.Process().message.buffers[FLOW_FRAME_STREAM1]);

        constexpr eCIspMetaDataUseCase stills{1};
        const std::uint64_t required = d.metaDataRequired[stills];
        it.SetMetaDataRequired(0, stills, 104, true);
        // The items are spread over several words of 64 bits: 104 - 64 = 40, hence bit 40 of this
        // one.
        EXPECT_EQ(d.metaDataRequired[stills], required | std::uint64_t{1} << 40);

        const std::uint16_t gains[] = {100, 200, 300};
        it.ManualControlConfigWB(0, gains, true);
        // Three gains become four, since green counts twice: 100, 200, 200, 300. The flag chose
        // set 1, and set 0 must stay as it was.
        EXPECT_THAT(d.paramManual.wbGains[1], testing::ElementsAre(100, 200, 200, 300));
        EXPECT_NE(d.paramManual.wbGains[0][0], 100);

        // A knob by hand counts from the next frame on, unless it is held.
        const auto knob = [&] {
            std::uint8_t value = 0;
            it.CNFKnobGet(0, &value);
            return int{value};
        };
        constexpr std::uint32_t by_hand = 0;
        it.LuxAdaptationOpModeSet(0, LA_TABLE_ID_CNF, by_hand);
        // Knob to set, whether it is held, then the value before and after the next frame. The
        // first 7 counts after one frame; the 9 set while held leaves it at 7; set again once
        // released, it counts after the next frame. The first row's knob() is read before anything
        // is set.
        for (const auto& [set, held, before, after] :
             {std::array{7, 0, knob(), 7}, {9, 1, 7, 7}, {9, 0, 7, 9}}) {
            (held ? it.LuxAdaptationSuspend(0, LA_TABLE_ID_CNF)
                  : it.LuxAdaptationResume(0, LA_TABLE_ID_CNF));
            it.CNFKnobSet(0, std::uint8_t(set));
            EXPECT_EQ(knob(), before);
            channel.Process();
            EXPECT_EQ(knob(), after);
        }
    });
}

TEST_F(AlgoCommands, WindowsOfExposureAreCutAtTheFrameAndThoseOfWhiteBalanceLater) {
    with_channel([&](AlgoChannel& channel) {
        CAlgoControlFEStat statistics("Stat", nullptr, 255, 1, 0);
        statistics.InitHandle(&channel.algo, nullptr, nullptr, 0, 1);
        // The size has to be known before the window is set, since the window is cut against it.
        statistics.InputSizeConfig(4032, 3024);
        sBTRect exposure = {}, whiteBalance = {};
        statistics.AEWindowSet(2, {4000, 0, 400, 100}, true);
        EXPECT_EQ(statistics.AEWindowGet(2, &exposure), 0);
        statistics.AWBWindowSet(2, {4000, 0, 400, 100}, true);
        EXPECT_EQ(statistics.AWBWindowGet(2, &whiteBalance), 0);
        // 4000 + 400 goes beyond the width of 4,032, so 32 columns are left. White balance returns
        // the 400 it was given.
        EXPECT_EQ(exposure.width, 32u);
        EXPECT_EQ(whiteBalance.width, 400u);
    });
}

TEST_F(AlgoCommands, TheLenssSizeStretchesTheGainsOfTheRawNoiseFilter) {
    constexpr std::uint16_t eight_pixels_a_step = 3;
    std::vector<std::uint32_t> gains;
    // Reads the table as the job starts, so it is what the hardware is given and not what the
    // filter has stored.
    board.isp().on_start = [&](const chip::isp::Job& job) {
        const auto table = job.bank.table(isp::bayer::noise_filter::radial_gain_table);
        gains.assign(table.begin(), table.end());
    };
    with_channel([&](AlgoChannel& channel) {
        std::uint16_t rising[257];
        // Rises in equal steps from 4,096 to 8,192, so that a gain tells how far along the table
        // it was read.
        for (std::uint16_t i = 0; i < 257; ++i)
            rising[i] = static_cast<std::uint16_t>(4096 + 16 * i);
        channel.algo.RNFEnable(0, true);
        // The step is a power of two: 3 stands for 8 pixels, so entry 256 is 2,048 pixels from the
        // axis.
        channel.algo.RNFRadiusScaleSet(0, eight_pixels_a_step);
        channel.algo.RNFRadialGainsInit(0, rising);
        channel.Process();
        const auto plain = gains;
        channel.algo.LsParamsFullImageSet(0, shading_test::calibration().get());
        channel.Process([](sMetaData& meta) { meta.ae.gainAnalog = 512; });
        EXPECT_GT(plain[208], plain[0]);
        // With the lens known, the 257 gains span its 2,520 pixels. At 2,048 pixels that is 256 *
        // 2048 / 2520 = 208, so the last entry now holds about what entry 208 held before.
        EXPECT_NEAR(gains[256], plain[208], 22) << "2,048 pixels of 2,520 from the axis";
    });
}

TEST_F(AlgoCommands, TheRawNoiseFiltersGainsFollowTheHostAndTheTemporalFilterAtOnce) {
    constexpr std::size_t entry = 100;
    std::vector<std::uint32_t> gains;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        gains.push_back(job.bank.table(isp::bayer::noise_filter::radial_gain_table)[entry]);
    };
    with_channel([&](AlgoChannel& channel) {
        CPipelineDecimationService::instance->TableSelect(0, 30);
        CPipelineDecimationService::instance->AddOrModifyOneConfig(
            std::uint16_t(algo::Slot::raw_noise), 1, 100);
        channel.algo.RNFEnable(0, true);
        for (int frame = 0; frame < 3; ++frame)
            channel.Process();
        // Forgets the three frames that only settled the stream; the six that follow are what is
        // compared.
        gains.clear();

        std::uint16_t raised[257];
        std::ranges::fill(raised, 4096 + 800);
        channel.algo.RNFRadialGainsInit(0, raised);
        channel.Process();
        channel.algo.TFEnable(0, true);
        channel.Process();
        channel.Process({}, FRAME_KIND_STILL);
        channel.Process(); // the temporal filter starts anew behind a still
        channel.Process();

        channel.algo.RNFEnable(0, false); // the other noise stages use them, too
        std::ranges::fill(raised, 4096 + 1600);
        channel.algo.RNFRadialGainsInit(0, raised);
        channel.Process();
    });
    // A gain of 800 above 4,096 is written as 1,000 when the filter works alone and as 1,100
    // beside the temporal filter, thus times 1.25 or 1.375. The last, 1600 * 1.375 = 2200, comes
    // with the filter itself switched off.
    constexpr std::uint32_t alone = 4096 + 1000, beside = 4096 + 1100, last = 4096 + 2200;
    // In order: the raised gains, the temporal filter on, the still, the frame behind it, the next
    // one, and the last gains. Each change shows in the very next job, though the stage is set to
    // be renewed rarely.
    EXPECT_THAT(gains, testing::ElementsAre(alone, beside, alone, alone, beside, last));
}

TEST_F(AlgoCommands, AFramesStepsWaitUntilTheHostAllowsThem) {
    with_channel([&](AlgoChannel& channel) {
        channel.algo.PropertyWrite(0, 0x1415, 0);
        // Either property releases the frame that waits, and only that one: the second frame is
        // held back again although 0x1415 was set to 1 for the first.
        for (const std::uint32_t release : {0x1415, 0x1416}) {
            channel.Send(with_hue_map);
            EXPECT_THAT(channel.Receive(), testing::IsEmpty());
            channel.algo.PropertyWrite(0, release, 1);
            EXPECT_THAT(channel.Receive(), testing::SizeIs(1));
        }
        // Whoever waits for a frame's end can't allow its steps.
        channel.algo.PropertyWrite(0, 0x1415, 0);
        channel.Send([](sMetaData& meta) {
            with_hue_map(meta);
            meta.format.path = STREAMING_MODE_REPROCESS;
        });
        EXPECT_THAT(channel.Receive(), testing::IsEmpty());
        // The steps are never allowed here, so the picture shows that a reprocessed frame doesn't
        // wait for them.
        EXPECT_EQ(channel.algo.ReProcessingGo(0), 0);
        EXPECT_THAT(channel.Receive(), testing::SizeIs(1));
    });
}

TEST_F(AlgoCommands, OdometrysLevelFollowsTheOutputAndItsCrop) {
    with_channel([&](AlgoChannel& channel) {
        using Size = std::pair<std::uint32_t, std::uint32_t>;
        // Sets an output and its crop, then asks for the level at a factor. The factor has ten
        // fraction bits, so 1 is sent as 1,024.
        const auto level = [&](sSize16 size, std::uint16_t padding, sRectSize crop, int factor) {
            CAlgoControl& it = channel.algo;
            it.OutputSizeSet(0, size.width, size.height, padding, size.height, IMAGE_BE_OUTPUT_0);
            it.ScalerCropSet(0, {0, 0, crop.width, crop.height}, IMAGE_BE_OUTPUT_0);
            sPyrVioOutputConfigInfo info = {};
            it.PYRVIOOutputConfig(0, &info, static_cast<std::uint16_t>(factor << 10));
            return Size(info.width, info.height);
        };
        // The padding belongs to the picture: 1080 + 8 = 1088 rows, and a quarter of that is 272.
        EXPECT_EQ(level({1920, 1080}, 8, {1920, 1080}, 1), Size(1920, 1088));
        EXPECT_EQ(level({1920, 1080}, 8, {1920, 1080}, 4), Size(480, 272));
        EXPECT_EQ(level({4032, 3024}, 0, {4032, 3024}, 2), Size(2016, 1512));
        // The crop counts here: its half, 1,100 by 800, still covers the output of 1,000 by 700,
        // and a factor of 2 makes that 550 by 400.
        EXPECT_EQ(level({1000, 700}, 0, {2200, 1600}, 2), Size(550, 400));

        // The picture itself isn't the pyramid's base, which may be larger.
        constexpr sSize16 preview = {channel.previewWidth, channel.previewHeight};
        constexpr sRectSize crop = {channel.width, channel.height};
        channel.algo.ClrProcOutputEnable(0, true, 0);
        EXPECT_EQ(level(preview, 0, crop, 1), Size(288, 216));
        channel.algo.ClrProcOutputEnable(0, false, 0);
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_0, false, 0);
        // Without a picture and without another source there is nothing to read, which is told by
        // a size of zero and not by an error.
        EXPECT_EQ(level(preview, 0, crop, 1), Size(0, 0));
        channel.algo.OutputStreamEnable(0, IMAGE_BE_OUTPUT_0, true, 0);
        channel.algo.AuxSclPyrConfig(0, true, true, 3);
        CPipelineDecimationService::instance->TableSelect(0, 30);
        for (int frame = 0; frame < 2; ++frame)
            channel.Process();
        // The pyramid now begins at half the frame's width, 1152 / 2 = 576, twice that of the
        // preview.
        EXPECT_EQ(channel.Descriptor().paramBES.pyramid.inWidth, 576);
        EXPECT_EQ(level(preview, 0, crop, 1), Size(288, 216));

        channel.algo.OutputFormatSet(0, BES_PROC_OUTPUT_YCC420, {}, IMAGE_BE_OUTPUT_0, true);
        EXPECT_EQ(level(preview, 0, crop, 1), Size(0, 0)) << "it can't read a compressed picture";
        // Works in spite of the compression, because half of the pyramid's 576 by 432 is the same
        // 288 by 216 and the picture isn't needed.
        EXPECT_EQ(level(preview, 0, crop, 2), Size(288, 216));
    });
}

TEST_F(AlgoCommands, TheMastersBlockTellsOfItsSlaveAlsoAfterTheyChangePlaces) {
    with_pipeline([&](Pipeline& pipeline) {
        const std::unique_ptr<AlgoChannel> cameras[] = {std::make_unique<AlgoChannel>(pipeline, 0),
                                                        std::make_unique<AlgoChannel>(pipeline, 1)};
        // One bit for each channel: 0 and 1 form the group.
        pipeline.algo.MSControlEnable(0b11);
        // Frames with the same tag belong together, so both cameras get the same one in a round,
        // and it rises from round to round.
        const auto as = [](bool master, std::uint32_t tag) {
            return [=](sMetaData& meta) {
                meta.masterCam = meta.masterCamPreview = master;
                meta.syncTag = {.tag = tag & 0xFFFFFF, .chInSync = 2, .msEnabled = 1};
            };
        };
        // Camera 0 leads twice, then camera 1 twice, then camera 0 again, so places change in both
        // directions. With two cameras, master ^ 1 is the other.
        for (std::uint32_t tag = 0; const std::size_t master : {0, 0, 1, 1, 0}) {
            cameras[master]->Send(as(true, ++tag));
            cameras[master ^ 1]->Send(as(false, tag));
            const std::vector<Output> pictures = cameras[master]->Receive();
            ASSERT_THAT(pictures, testing::SizeIs(1)) << tag;
            EXPECT_THAT(cameras[master ^ 1]->Receive(), testing::SizeIs(1)) << tag;
            const auto& group = *pictures[0].host().section<sCIspMetaDataSharedMultiSlave>();
            EXPECT_EQ(group.numSlaves, 1u) << tag;
            // The entry must name the camera that is the slave in this round, not the one that was
            // it before the change.
            EXPECT_EQ(group.slaves[0].channel, master ^ 1);
            EXPECT_EQ(group.slaves[0].outputSize.width, AlgoChannel::previewWidth);
        }
        cameras[0]->Process(as(true, 9)); // its slave never comes, and the stop frees the block
    });
}

TEST_F(AlgoCommands, ASlavesToneGridLiesOverWhatItsMastersDoes) {
    std::vector<std::pair<double, double>> edges; // of each job's picture, in cells
    board.isp().on_start = [&](const chip::isp::Job& job) {
        namespace tone = isp::colour::tone;
        // The offset has 16 fraction bits and the step 32, hence the divisors 2^16 and 2^32. The
        // right edge is 576 steps on, as this stage sees half the frame's width.
        const double left = get(job.bank, tone::grid_offset_x) / 65536.0;
        edges.emplace_back(left, left + AlgoChannel::width / 2 *
                                            (get(job.bank, tone::grid_step_x) / 4294967296.0));
    };
    with_pipeline([&](Pipeline& pipeline) {
        const std::unique_ptr<AlgoChannel> cameras[] = {std::make_unique<AlgoChannel>(pipeline, 0),
                                                        std::make_unique<AlgoChannel>(pipeline, 1)};
        pipeline.algo.MSControlEnable(0b11);
        for (std::uint32_t tag = 0; const std::size_t master : {0, 1}) {
            ++tag;
            // The master goes first in each round, so the jobs are camera 0, camera 1, camera 1,
            // camera 0.
            for (const std::size_t ch : {master, master ^ 1})
                cameras[ch]->Send([&](sMetaData& meta) {
                    meta.masterCam = meta.masterCamPreview = ch == master;
                    meta.syncTag = {.tag = tag & 0xFFFFFF, .chInSync = 2, .msEnabled = 1};
                    meta.msFovRatio[0] = 2;
                    meta.msFovRatio[1] = 0.5f;
                });
            for (const auto& camera : cameras)
                camera->Receive();
        }
    });
    ASSERT_THAT(edges, testing::SizeIs(4));
    const auto [left, right] = edges[0];
    // The first job's edges, widened about their middle. For a share of 0.5, `more` is minus a
    // quarter of the width, so both edges move inwards and half the width is left.
    const auto middle = [&](double share) {
        const double more = (right - left) * (share - 1) / 2;
        return testing::Pair(testing::DoubleNear(left - more, 0.02),
                             testing::DoubleNear(right + more, 0.02));
    };
    // Camera 1's ratio is 0.5, so as a slave it covers the middle half of the master's grid;
    // camera 0's is 2, so it reaches out to twice the width. Either one as master covers it
    // exactly.
    EXPECT_THAT(edges, testing::ElementsAre(middle(1), middle(0.5), middle(1), middle(2)));
}

TEST_F(AlgoCommands, APairsPhotographHasItsTonesMappedAlsoWhereThePreviewDidNotLook) {
    namespace tone = isp::colour::tone;
    std::array<int, 4> mapped = {};
    double left = 0, step = 0;
    board.isp().on_start = [&](const chip::isp::Job& job) {
        const auto start = get(job.bank, tone::region.start), end = get(job.bank, tone::region.end);
        mapped = {int(start.x), int(start.y), int(end.x), int(end.y)};
        left = get(job.bank, tone::grid_offset_x) / 65536.0;
        step = get(job.bank, tone::grid_step_x) / 4294967296.0;
    };
    constexpr int width = AlgoChannel::width / 2, height = AlgoChannel::height / 2;
    with_pipeline([&](Pipeline& pipeline) {
        AlgoChannel camera(pipeline, 0);
        const auto zoomed = [](sMetaData& meta) {
            // Leaves out 32 columns and 16 rows on each side. In the tone stage's halved pixels
            // that is 16 and 8, the region expected below.
            meta.zoom.windows.fes.rect = {32, 16, 2 * (width - 32), 2 * (height - 16)};
        };
        camera.Process(zoomed, FRAME_KIND_STILL);
        EXPECT_THAT(mapped, ElementsAre(16, 8, width - 16, height - 8));
        const double alone = left;
        pipeline.algo.MSControlEnable(0b11);
        camera.Process(zoomed, FRAME_KIND_STILL);
        EXPECT_THAT(mapped, ElementsAre(0, 0, width, height));
        // The region now starts at pixel 0 instead of 16. Going 16 steps into the grid must lead
        // to where it began before, or the tones would shift with the wider region.
        EXPECT_NEAR(left + 16 * step, alone, 0.001) << "the curves stay where they were";
    });
}

TEST_F(AlgoCommands, AZoomedPhotographsTonesLieAsThePreviewsDo) {
    std::pair<int, int> mapped = {};
    board.isp().on_start = [&](const chip::isp::Job& job) {
        const auto region = isp::colour::tone::region;
        mapped = {get(job.bank, region.start).x, get(job.bank, region.end).x};
    };
    // In the tone stage's pixels: 0 to 576 for the whole frame, and 16 to 560 without the 32
    // columns that the zoom cuts off on either side.
    constexpr std::pair whole = {0, AlgoChannel::width / 2},
                        part = {16, AlgoChannel::width / 2 - 16};
    with_channel([&](AlgoChannel& camera) {
        const auto zoomed = [](bool halved, eMultiPassMode mode) {
            return [=](sMetaData& meta) {
                // When the picture is halved beforehand, the window is given in halved pixels, 16
                // and 544 instead of 32 and 1,088. It is the same part of the scene, so the region
                // must not differ.
                const unsigned width = (AlgoChannel::width - 64u) >> halved;
                meta.zoom.windows.fes.rect = {32 >> halved, 0, width, AlgoChannel::height};
                in_passes(mode)(meta);
            };
        };
        for (const auto& [halved, mode] : {std::pair{false, MULTI_PASS_MODE_NONE},
                                           {true, MULTI_PASS_MODE_NONE},
                                           {false, MULTI_PASS_MODE_CAPTURE}}) {
            camera.algo.DualRsclEnable(0, halved, halved);
            camera.Process(zoomed(halved, mode), FRAME_KIND_STILL);
            EXPECT_EQ(mapped, part) << halved << mode;
        }

        // A dark photograph's own tables are only for the host, and lie over all of it.
        const std::uint32_t frame = camera.frameCount;
        camera.Send(zoomed(false, MULTI_PASS_MODE_HDR_CAPTURE), FRAME_KIND_STILL);
        // Called for its wait and to empty the pipe: the first pass has run by then, and the frame
        // now needs its tables.
        camera.Sent(CALGOCONTROL_OUTPUT_LTM);
        EXPECT_EQ(mapped, part);
        camera.Give(CALGOCONTROL_INPUT_LTM, tables_for(frame));
        const std::vector<Output> outputs = camera.Receive();
        ASSERT_THAT(outputs, testing::SizeIs(1));
        const auto& told = *outputs[0].host().section<sCIspMetaDataSharedLTMRegion>();
        EXPECT_EQ(std::pair(int{told.startX}, int{told.endX}), whole);
    });
}

TEST_F(AlgoCommands, TheHostHearsOfWhichFrameFacesAre) {
    with_pipeline([&](Pipeline& pipeline) {
        const std::unique_ptr<AlgoChannel> cameras[] = {std::make_unique<AlgoChannel>(pipeline, 0),
                                                        std::make_unique<AlgoChannel>(pipeline, 1)};
        CPipe found("Found", nullptr, 1), told[] = {{"Told", nullptr, 1}, {"Told", nullptr, 1}};
        TestPool lists(2, 1, sizeof(algo::FaceResult), 0);
        pipeline.algo.MSControlEnable(0b11);
        pipeline.algo.BindInput(0, 0, CALGOCONTROL_INPUT_FD, &found);
        // The second camera's list is a new one and needs a buffer of its own, so a pool is bound
        // for channel 1 only.
        pipeline.algo.BindBufferPool(1, 0, CALGOCONTROL_POOL_SLAVE_FD, &lists.pool);
        for (std::size_t ch = 0; ch < 2; ++ch) {
            pipeline.algo.BindOutput(ch, 0, CALGOCONTROL_OUTPUT_FD_SINK, &told[ch]);
            // The pipe is its own reader, so no filter takes the message before the test looks at
            // it.
            told[ch].AttachFilter(&told[ch]);
        }
        const HeldBuffer list = lists.Take();
        algo::FaceResult& faces = *new (list->DataPointer()) algo::FaceResult();
        faces.descr.frameWidth = 1440;
        faces.descr.frameHeight = 1080;
        faces.descr.faceCount = 2;
        faces.faces[0].normalized[0] = {450, 450, 100, 100}; // the other is out of its view
        std::size_t sent = 0;
        post_buffers(&found, sent, {list.get()}, sCIspFDProcMsgExtraInfo{7, 1440, 1080, 2});
        pellum::port::sleep(2);
        for (std::size_t ch = 0; ch < 2; ++ch) {
            pellumMsg message;
            ASSERT_EQ(told[ch].Pend(&message, 0), 0);
            // Takes the buffer over, so that it returns to its pool at the end of the round.
            const HeldBuffer given(message.buffers()[0]);
            EXPECT_EQ(message.size_behind(PELLUMMSG_REF_SIZE), sizeof(sCIspFDProcMsgExtraInfo));
            // The frame number and size reach both cameras unchanged, but the last word counts
            // each one's faces: two for the first, one for its partner.
            EXPECT_THAT((load<std::array<std::uint32_t, 4>>(message.references.extra)),
                        ElementsAre(7, 1440, 1080, ch == 0 ? 2 : 1));
            // The pipes and the pool are declared after the cameras and die before them, so they
            // have to be unbound while the cameras still exist.
            told[ch].AttachFilter(nullptr);
            pipeline.algo.BindOutput(ch, 0, CALGOCONTROL_OUTPUT_FD_SINK, nullptr);
        }
        pipeline.algo.BindInput(0, 0, CALGOCONTROL_INPUT_FD, nullptr);
        pipeline.algo.BindBufferPool(1, 0, CALGOCONTROL_POOL_SLAVE_FD, nullptr);
    });
}

TEST_F(AlgoCommands, ThePartnerGetsTheFacesInItsOwnView) {
    with_pipeline([&](Pipeline&) {
        const auto regions = std::make_unique<CROIService>("Regions", nullptr, 0, 0);
        const auto windows = std::make_unique<CProcWindowService>("Windows", nullptr, 4, 4);
        sProcWindowRect crops[PROC_WINDOW_CROP_TOT] = {};
        sProcWindowSize sizes[PROC_WINDOW_SIZE_TOT] = {{1000, 1000}, {1000, 1000}, {500, 500}};
        crops[PROC_WINDOW_CROP_FES] = crops[PROC_WINDOW_CROP_BES0] = {0, 0, 1000, 1000};
        windows->ProcWindowSet(1, 0, crops, sizes, false, 0b1111, 0b111, VISION_PIPE0_FROM_BES0,
                               PDE_BESIDE_VISION0, false, false, false, false);
        const auto tele = std::make_unique<sAlgoControlChDescr>();
        tele->channel = 1;
        // At a ratio of 0.5 the partner sees only the middle half, from 250 to 750 of the 1,000
        // units, and everything in it appears twice as large.
        tele->fovRatio = 0.5f;
        struct {
            sCIspFDProcDescr descr;
            sCIspFDProcFaceDescr faces[13];
        } found = {};
        // Claims far more faces than the 13 that follow, so the number read must be limited by
        // something other than this count.
        found.descr.faceCount = 1000;
        found.descr.timeStamp[0] = 5;
        for (std::uint32_t id = 0; sCIspFDProcFaceDescr & face : found.faces) {
            face.normalized[0] = {450, 450, 100, 100};
            face.normalized[1] = {450, 450, 40, 40};
            face.normalized[2] = {500, 450, 20, 20};
            face.present = 1;
            face.id = id++;
        }
        // Ends at 200 and so lies outside the partner's view, which starts at 250. Dropping it
        // moves the later faces up by one.
        found.faces[0].normalized[0] = {0, 0, 200, 200};
        // The largest face, and therefore the one to focus on.
        found.faces[3].normalized[0] = {400, 400, 200, 200};

        algo::FaceResult result;
        ASSERT_TRUE(GenerateSlaveFDResult(0, *tele, std::as_bytes(std::span(&found, 1)), result));
        EXPECT_EQ(result.descr.faceCount, 11u);
        EXPECT_EQ(result.faces[0].id, 1u);
        EXPECT_NEAR(result.faces[0].normalized[0].width, 200, 1);
        const sCIspFDProcFaceDescr& first = result.faces[0];
        // 100 units become 200 in the partner's view, and 200 thousandths of a width of 500 are
        // 100 pixels. The parts of 40 and 20 units come to 40 and 20 pixels in the same way.
        EXPECT_THAT((std::array{first.rect.width, first.parts[0].width, first.parts[1].width}),
                    ElementsAre(100, 40, 20))
            << "in the first output, half the sensor's size";
        // Face 3 is at index 2 now that the first one is gone.
        EXPECT_EQ(result.descr.focusFaceIndex, 2);
        _sROIInfoNode node;
        ASSERT_EQ(regions->GetLatest(eROIIndex_Face, &node, 1), 0);
        EXPECT_EQ(node.numWindows, 11u);
        // The same faces are also left with the region service, as shares of the view: 200 units
        // double to 400 of 1,000, or 0.4.
        EXPECT_NEAR(node.windows[node.primaryWindow].rect.width, 0.4f, 0.002f);
    });
}

} // namespace
} // namespace camera::test
