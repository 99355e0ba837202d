// What H.265 sessions tell the hardware where the model doesn't listen, or can't follow.

#include "encoder/hevc/mcpu_blocks.h"
#include "encoder/target/test/firmware.h"

#include <map>

namespace {

namespace reg = encoder_reg;
using chip::video_of;
using testing::ElementsAre;

// Runs small H.265 sessions and reads the hardware's registers and the sub-processor's data back,
// instead of judging the stream. The settings come from one helper, whose two hooks edit the INIT
// and the ENCODE commands. Registers keep their last value, so a look after a session shows its
// last frame or pass. Tests that need the values in between either step frame by frame or set a
// watcher that sees the writes as they happen.
class HevcRegisters : public EncoderFirmware {
  protected:
    using Adjust = std::function<void(uCMirelCmd&)>;
    // The picture is four by four macroblocks, and callers change the returned settings further
    // before they make a Recording. The hooks run later, when commands are sent, so whatever they
    // capture by reference has to outlive the session.
    static chip::SessionSettings with(Adjust init, Adjust encode = {}, std::uint32_t client = 1) {
        return {.client = client,
                .codec = MIREL_CODEC_HEVC,
                .width = 64,
                .height = 64,
                .qp = 21,
                .adjust_init = init,
                .adjust_encode = encode};
    }
    // Reads neighbouring registers. The first is a byte address and the count is in words, so
    // eight words from 0x1170140 end with the one at 0x117015C.
    std::vector<std::uint32_t> words(std::uint32_t first, std::uint32_t count) {
        std::vector<std::uint32_t> all;
        for (std::uint32_t i = 0; i < count; ++i)
            all.push_back(hardware.peek(first + 4 * i));
        return all;
    }
    // The index counts words within the unit's data, not bytes, so an offsetof has to be divided
    // by four first.
    std::uint32_t dataWord(reg::mcpu::Id unit, std::uint32_t index) {
        return hardware.peek(reg::mcpu::word(unit, index));
    }

    chip::EncoderHardware& hardware = system.board.hardware();
};

// The tests use selectors 1 and 2 where the still areas are found from the pictures, and 3
// together with a map from the host.
void withStaticAreas(uCMirelCmd& init, std::uint32_t selector) {
    video_of(init).rc.bEnableQPMod = 1;
    video_of(init).rc.eStaticAreasLowQpSel = selector;
}

TEST_F(HevcRegisters, TellThresholdsStrengthAndWeights) {
    chip::SessionSettings settings =
        with([](uCMirelCmd& init) { withStaticAreas(init, 0); },
             [](uCMirelCmd& it) { it.hevcEncode.picture.averageVariance = 100; });
    settings.own_scaling = true;
    Recording recording(system, settings);
    ASSERT_TRUE(recording.record(2));
    // The same seven falling thresholds go to two places, but their ends differ: the
    // sub-processor's list is closed by all ones, the registers' by zero.
    EXPECT_THAT(words(reg::mcpu::word(reg::mcpu::mbInput, 4), 8),
                ElementsAre(58, 36, 23, 16, 11, 8, 5, ~0u));
    EXPECT_THAT(words(0x1170140, 8), ElementsAre(58, 36, 23, 16, 11, 8, 5, 0));
    EXPECT_EQ(dataWord(reg::mcpu::mbInput, 31), 14u);
    EXPECT_THAT(words(reg::hevc::scaling8x8[0] + 4 * 6, 3),
                ElementsAre(0xC300015, 0xAAA0018, 0x10000010));
}

/// Rate control has bounds of its own, which move; a host that chooses the QPs has none.
TEST_F(HevcRegisters, BoundTheBlocksQpsLikeTheFrames) {
    // Both modes get the same wishes from the host, 50 and 10. With rate control the blocks'
    // bounds must be the tighter 48 and 14, without it the whole range from 0 to 51.
    for (const auto& [mode, most, least] :
         {std::tuple{MIREL_RC_ON, 48u, 14u}, {MIREL_RC_OFF, 51u, 0u}}) {
        chip::SessionSettings settings = with([](uCMirelCmd& init) {
            MIREL_FW_RC_PARAMS& rc = video_of(init).rc;
            rc.softMaxQpEnable = rc.softMinQpEnable = 1;
            rc.SoftMaxQP = 50;
            rc.SoftMinQP = 10;
        });
        settings.rate_control = mode;
        Recording recording(system, settings);
        ASSERT_TRUE(recording.record(1) && recording.stop());
        // The lower bound is expected in the word right after the upper one.
        const std::uint32_t index = offsetof(hevc_block::MotionEst, softMaxQp) / 4;
        // The plus turns the mode into a number that can be printed.
        EXPECT_EQ(dataWord(reg::mcpu::motionEst, index), most) << +mode;
        EXPECT_EQ(dataWord(reg::mcpu::motionEst, index + 1), least) << +mode;
    }
}

TEST_F(HevcRegisters, TellWhatTheModelCannotCode) {
    const auto adjustInit = [](uCMirelCmd& init) {
        // The names bind to the members by position and must be as many as INIT has. They are
        // references, so the assignments below reach the command itself.
        auto& [header, video, vps, sps, pps, rps, priority] = init.hevcInit;
        sps.bit_depth_luma_minus8 = sps.bit_depth_chroma_minus8 = 2;
        pps.sign_data_hiding_enabled_flag = 1;
        pps.entropy_coding_sync_enabled_flag = 0;
        video.FormatWord = 3 << 2 | 2 << 5; // 4:4:4, from video to full range
    };
    Recording recording(system, with(adjustInit, [](uCMirelCmd& it) {
                            it.hevcEncode.picture.sourceX = 32;
                            it.hevcEncode.picture.sourceY = 16;
                        }));
    ASSERT_TRUE(recording.record(1));
    // The frame fails, yet record() succeeds, so the status has to be looked at by itself. The
    // registers were written all the same and can be compared.
    EXPECT_EQ(recording.frames()[0].status, MIREL_STATUS_TRANSCODE_ERROR);
    EXPECT_EQ(hardware.peek(reg::common::control), 0x647u);
    // The first word is the size in macroblocks, 64 / 16 = 4 both ways, with one dimension in each
    // half.
    EXPECT_THAT(words(reg::hevc::PicSizeInMbs, 4), ElementsAre(0x40004, 0x22, 0x1C81, 0));
    EXPECT_EQ(hardware.peek(reg::hevc::SliceHeader), 0x284u);
    EXPECT_EQ(hardware.peek(reg::dma::reconChromaLsb + reg::dma::stride), 4 * 32u);
    EXPECT_EQ(hardware.peek(reg::dma::reconChromaLsb + reg::dma::address) -
                  hardware.peek(reg::dma::reconChroma + reg::dma::address),
              4 * 4 * 128u); // the low bits follow the whole plane
    EXPECT_THAT(words(0x1170120, 5), ElementsAre(5, 0x11, 0x923692A1, 0x7F00000, 0x7F00000));
    // The row is in the upper half and the column in the lower: 16 << 16 | 32. In 4:4:4 the chroma
    // planes are as large as luma, so the origin isn't halved.
    EXPECT_EQ(hardware.peek(reg::dma::sourceChroma + reg::dma::source::origin), 0x100020u);
}

/// What the units know already needn't be written again, but it must be what the frame needs.
TEST_F(HevcRegisters, AreTheSameWhetherTheSetUpIsWholeOrNot) {
    using Settings = chip::SessionSettings;
    using Encode = sCMirelCmdHevcEncode;
    constexpr unsigned frames = 6; // the last one differs
    // The first function shapes the session, the second alters the last ENCODE command. Five
    // frames without that change come before it, so the short set-up has something to build on.
    const struct {
        const char* name;
        void (*choose)(Settings&);
        void (*change)(Encode&);
    } cases[] = {
        {"QP", [](auto&) {}, [](auto& last) { last.slice.slice_qp_delta = 9; }},
        {"slice", [](auto&) {}, [](auto& last) { last.slice.cabac_init_flag = 1; }},
        {"merge", [](auto&) {}, [](auto& last) { last.picture.mergeOption = 2; }},
        {"intra", [](auto& it) { it.idr_period = 1; }, [](auto&) {}},
        {"intra runs", [](auto& it) { it.idr_period = 1, it.height = 240, it.context_rows = 8; },
         [](auto&) {}},
        {"intra mode", [](auto& it) { it.idr_period = 1; },
         [](auto& last) { last.picture.codingMode = 2; }},
        {"intra filter", [](auto& it) { it.idr_period = 1; },
         [](auto& last) {
             // The offset counts in a slice only with this flag, which in turn needs the picture
             // set to allow it, as the INIT hook below does.
             last.slice.deblocking_filter_override_flag = 1;
             last.slice.slice_beta_offset_div2 = 2;
         }},
        {"P frames where there were to be none",
         [](auto& it) {
             // This replaces the common INIT hook altogether, so the flags of the picture set
             // aren't raised in this case. INIT announces intra frames only, while the session's
             // own period stays as it was and P frames still come.
             it.adjust_init = [](uCMirelCmd& init) { video_of(init).rc.ui32IdrPeriod = 1; };
         },
         [](auto&) {}},
    };
    for (const auto& [name, choose, change] : cases) {
        // The last value written to each address, for the short set-up at index 0 and the whole
        // one at index 1.
        std::map<std::uint32_t, std::uint32_t> written[2];
        for (const bool isWhole : {false, true}) {
            Settings settings = with(
                [](uCMirelCmd& init) {
                    HEVC_PICTURE_HEADER_PARAMS& pps = init.hevcInit.pps;
                    pps.cabac_init_present_flag = pps.deblocking_filter_control_present_flag =
                        pps.deblocking_filter_override_enabled_flag = 1;
                },
                [&](uCMirelCmd& it) {
                    MIREL_PICMGMT_PARAMS& picture = it.hevcEncode.picture;
                    // The two flags are opposed: one run allows the short way, the other demands a
                    // full reset for each frame.
                    picture.bAllowPipe4PFrame = !isWhole;
                    picture.bFullReset = isWhole;
                    if (picture.sFrameInfo.frameNumber == frames - 1) change(it.hevcEncode);
                });
            settings.rate_control = MIREL_RC_OFF;
            choose(settings);
            // The watcher is set before the session starts, so the writes for the first frame
            // count too. A register that the short way writes just once is thereby still known
            // when the last frame is compared.
            hardware.watch([&](std::uint32_t address, std::uint32_t value) {
                written[isWhole][address] = value;
            });
            Recording recording(system, settings);
            EXPECT_TRUE(recording.record(frames) && recording.stop()) << name;
        }
        // What the whole set-up wrote is the measure, and further writes of the short one aren't
        // looked at. An address that the short one left out reads as zero here, and so fails
        // unless zero was needed.
        for (const auto& [address, value] : written[true])
            EXPECT_EQ(written[false][address], value) << name << ", " << std::hex << address;
    }
    // The watcher refers to a map that ended with the loop, so it must go before the hardware is
    // written again.
    hardware.watch({});
}

TEST_F(HevcRegisters, NameASecondReferenceAlikeToAllUnits) {
    chip::SessionSettings settings =
        with([](uCMirelCmd& init) { video_of(init).bGlobalMotionEn = 1; });
    settings.rate_control = MIREL_RC_OFF;
    settings.search = true;
    settings.references = 2;
    // The third picture is the first that has two earlier ones to refer to.
    ASSERT_TRUE(Recording(system, settings).record(3));
    // The pipe and the common block must hold the same word, or they would take the second
    // reference from different pictures.
    const std::uint32_t second = reg::reference::valid | reg::reference::index(1);
    EXPECT_EQ(hardware.peek(reg::hevc::references[1]), second);
    EXPECT_EQ(hardware.peek(reg::common::references[1]), second);
}

/// The search range and the search for global motion leave references out.
TEST_F(HevcRegisters, TakeOverMotionOnlyFromAPictureThatTheFrameRefersTo) {
    // The rows go in pairs or threes. With a range of 6 the third reference is dropped, so index 2
    // is refused and index 1 is not. With a B frame and that range, index 1 is refused as well.
    // Global motion leaves just the first reference, so index 1 fails and index 0 passes.
    const struct {
        std::uint16_t searchRange;
        unsigned references, bFrames, colocated;
        bool hasGlobalMotion, takesOver;
    } cases[] = {{0, 3, 0, 2, false, true},  {6, 3, 0, 2, false, false}, {6, 3, 0, 1, false, true},
                 {6, 2, 1, 1, false, false}, {0, 2, 0, 1, true, false},  {0, 2, 0, 0, true, true}};
    for (const auto& it : cases) {
        chip::SessionSettings settings = with(
            [&](uCMirelCmd& init) {
                video_of(init).search_range = it.searchRange;
                init.hevcInit.sps.sps_temporal_mvp_enabled_flag = 1;
            },
            [&](uCMirelCmd& encode) {
                sCMirelCmdHevcEncode& frame = encode.hevcEncode;
                frame.picture.bGlobalMotion = it.hasGlobalMotion;
                // The source and both flags are given in all cases, so the cases differ by the
                // index and by which references are left.
                frame.picture.coLocatedSource = frame.picture.coLocatedBuffer;
                frame.slice.slice_temporal_mvp_enabled_flag = 1;
                frame.slice.collocated_ref_idx = it.colocated;
            });
        settings.rate_control = MIREL_RC_OFF;
        settings.references = it.references;
        settings.b_frames = it.bFrames;
        settings.search = it.hasGlobalMotion;
        Recording recording(system, settings);
        ASSERT_TRUE(recording.record(5) && recording.stop());
        // The register holds the header of the last frame coded, and the field is taken out of it.
        // One means that motion is taken over.
        EXPECT_EQ(reg::hevc::slice::temporalMvp.of(hardware.peek(reg::hevc::SliceHeader)),
                  it.takesOver)
            << it.searchRange << ", " << it.references << ", " << it.colocated;
    }
}

/// A host can't tell a frame's type when the firmware chooses it.
TEST_F(HevcRegisters, TakeOverMotionFromTheListThatTheHostNames) {
    chip::SessionSettings settings =
        with([](uCMirelCmd& init) { init.hevcInit.sps.sps_temporal_mvp_enabled_flag = 1; },
             [](uCMirelCmd& it) {
                 it.hevcEncode.slice.slice_temporal_mvp_enabled_flag = 1;
                 // Zero names the second list, which only B slices have. The hook sets it for the
                 // other frames too.
                 it.hevcEncode.slice.collocated_from_l0_flag = 0;
             });
    settings.b_frames = 1;
    Recording recording(system, settings);
    // With one B frame three pictures are coded in the order 0, 2, 1, so the header left in the
    // register is the one wanted.
    ASSERT_TRUE(recording.record(3) && recording.stop());
    const std::uint32_t header = hardware.peek(reg::hevc::SliceHeader); // of the B frame
    EXPECT_EQ(reg::hevc::slice::temporalMvp.of(header), 1u);
    EXPECT_EQ(reg::hevc::slice::collocatedFromL0.of(header), 0u);
}

/// The host may have no buffers for more.
TEST_F(HevcRegisters, WriteTheSearchsResultsOnceForAPictureInTwoSlots) {
    for (const bool isStage : {false, true}) {
        chip::SessionSettings settings =
            with([](uCMirelCmd& init) { video_of(init).search_range = 4; });
        settings.search = isStage;
        Recording recording(system, settings);
        // The second frame has a single earlier picture to refer to, and that picture fills both
        // slots.
        ASSERT_TRUE(recording.record(2) && recording.stop());
        // The slot is valid but carries no index, so it names the same picture as the first slot.
        EXPECT_EQ(hardware.peek(reg::common::references[1]), reg::reference::valid);
        EXPECT_NE(hardware.peek(reg::dma::lrmeReference[1]) & 1, 0u);
        EXPECT_EQ(hardware.peek(reg::lrme::references[1]), 0u);
        // The first two channels are switched on, and the other two must be zero as a whole, for
        // reading as well as for writing.
        for (const std::uint32_t channel : {0, 1, 2, 3}) {
            const std::uint32_t control = channel < 2 ? reg::dma::enabled : 0;
            EXPECT_EQ(hardware.peek(reg::dma::lrmeResultsOut[channel]), control) << channel;
            EXPECT_EQ(hardware.peek(reg::dma::lrmeResultsIn[channel]), control) << channel;
        }
    }
}

/// The pipe searches in four small windows only if there are four references.
TEST_F(HevcRegisters, SearchInThePipesWindowsAndReferences) {
    // In the first round the firmware chooses the references and the frames ask for global motion.
    // In the second the host has two references and a B frame, and doesn't ask for it.
    for (const bool isHosts : {false, true}) {
        std::uint32_t nextScaled = 0;
        chip::SessionSettings settings = with(
            [](uCMirelCmd& init) {
                video_of(init).search_range = 6;
                video_of(init).bGlobalMotionEn = 1;
            },
            [&](uCMirelCmd& it) {
                MIREL_PICMGMT_PARAMS& picture = it.hevcEncode.picture;
                picture.bGlobalMotion = !isHosts;
                // The hook runs for each frame and overwrites the value, so after the session it
                // belongs to the last command, the one whose registers are read.
                nextScaled = picture.l1.lowResolution[0];
            });
        settings.search = true;
        if (isHosts) {
            settings.rate_control = MIREL_RC_OFF;
            settings.references = 2;
            settings.b_frames = 1;
        }
        Recording recording(system, settings);
        ASSERT_TRUE(recording.record(5) && recording.stop());
        // INIT asks for a range of 6, but neither round has four references, so the field must
        // stay zero.
        EXPECT_EQ(reg::lrme::searchRange.of(hardware.peek(reg::lrme::mode)), 0u) << isHosts;
        EXPECT_EQ(reg::reference::globalMotion.of(hardware.peek(reg::decision::references)), 0u);
        // The picture of the second list is expected as the search's second reference only where
        // the host named it.
        if (!isHosts) continue;
        EXPECT_EQ(hardware.peek(reg::dma::lrmeReference[1] + reg::dma::address), nextScaled);
    }
}

/// The pipe looks for their blocks around no global motion.
TEST_F(HevcRegisters, SearchThePyramidsBFramesAsThePipeDoes) {
    chip::SessionSettings settings = with(
        [](uCMirelCmd& init) {
            video_of(init).search_range = 4;
            video_of(init).bGlobalMotionEn = 1;
            video_of(init).RpsOption = 0;
        },
        [](uCMirelCmd& it) { it.hevcEncode.picture.bGlobalMotion = 1; });
    settings.search = true;
    settings.b_frames = 3;
    Recording recording(system, settings);
    ASSERT_TRUE(recording.record(5)); // a B frame comes last
    // Both fields must be zero although INIT asks for a range and both commands ask for global
    // motion.
    EXPECT_EQ(reg::lrme::searchRange.of(hardware.peek(reg::lrme::mode)), 0u);
    EXPECT_EQ(reg::reference::globalMotion.of(hardware.peek(reg::decision::references)), 0u);
}

TEST_F(HevcRegisters, SearchADeepPictureByItsQp) {
    chip::SessionSettings settings = with([](uCMirelCmd& init) {
        // Two more bits make samples of ten bits.
        init.hevcInit.sps.bit_depth_luma_minus8 = init.hevcInit.sps.bit_depth_chroma_minus8 = 2;
    });
    settings.search = true;
    ASSERT_TRUE(Recording(system, settings).record(2));
    // The QP is the 21 that the settings helper gives, and the low byte of the first lambda must
    // be 3 for it.
    EXPECT_EQ(hardware.peek(reg::lrme::lambdas[0]) & 0xFF, 3u);
}

/// All but the first frames are B frames, and the search looks for P frames.
TEST_F(HevcRegisters, AlwaysNameAPictureToSearchInWithLowDelay) {
    chip::SessionSettings settings = with([](uCMirelCmd& init) { video_of(init).LowDelay = 1; });
    settings.search = true;
    Recording recording(system, settings);
    // The first frame is intra and has nothing to search in, so it is left out of the loop's
    // check.
    ASSERT_TRUE(recording.open() && recording.encodeNext() && recording.finish());
    for (int frame = 1; frame < 8; ++frame) {
        // Frames are coded one by one, because after record() only the last one's address could be
        // seen.
        ASSERT_TRUE(recording.encodeNext() && recording.finish());
        EXPECT_NE(hardware.peek(reg::dma::lrmeReference[0] + reg::dma::address), 0u) << frame;
    }
}

/// Nothing says where its scaled picture would go.
TEST_F(HevcRegisters, StartNoSearchForAFrameThatHasNoReference) {
    chip::SessionSettings settings = with({}, [](uCMirelCmd& it) {
        auto& frame = it.hevcEncode.picture.sFrameInfo;
        // Frame 0 is made a P frame although nothing comes before it. Later frames keep the type
        // that they were given.
        if (frame.frameNumber == 0) frame.frameType = FRAME_TYPE_P;
    });
    settings.search = true;
    unsigned searches = 0;
    hardware.watch([&](std::uint32_t address, std::uint32_t) {
        // The comparison adds one for each write to the start register and nothing for others.
        searches += address == reg::common::lrmeStart;
    });
    Recording recording(system, settings);
    // The command goes through and the frame itself is refused, so the error is found in its
    // status.
    ASSERT_TRUE(recording.record(1));
    EXPECT_EQ(recording.frames()[0].status, MIREL_STATUS_INVALID_PARAMETERS);
    EXPECT_EQ(searches, 0u);
    // The session must go on after the refusal: the next two frames start one search each, which
    // makes two.
    ASSERT_TRUE(recording.encodeNext(2) && recording.finish());
    EXPECT_EQ(recording.frames()[2].status, MIREL_STATUS_SUCCESS);
    EXPECT_EQ(searches, 2u);
    hardware.watch({});
}

TEST_F(HevcRegisters, KeepTheHostsSliceFlagInAllRunsOfAFrame) {
    chip::SessionSettings settings = with({});
    // These are 32 rows of macroblocks, so with eight to a run the frame takes four runs.
    settings.height = 512;
    settings.context_rows = 8;
    std::vector<std::uint32_t> flags;
    hardware.watch([&](std::uint32_t address, std::uint32_t value) {
        // The header is written once for each run. The lowest bit is kept in the order of the
        // runs, so a flag that changed after the first would show.
        if (address == reg::hevc::SliceHeader) flags.push_back(value & 1);
    });
    ASSERT_TRUE(Recording(system, settings).record(1));
    EXPECT_THAT(flags, ElementsAre(0, 0, 0, 0));
}

TEST_F(HevcRegisters, HaveNoChromaOffsetsForTheNinthSetOrAnUnknownOne) {
    // The hook refers to this variable, so the loop below changes what the next ENCODE command
    // names.
    std::uint32_t id = 0;
    Recording recording(
        system,
        with(
            [](uCMirelCmd& init) {
                // The table gets nine ids. Id 8 is in it but comes after the eighth set, and id 9
                // isn't in it at all.
                std::ranges::copy(std::array{0, 1, 2, 3, 4, 5, 6, 7, 8}, video_of(init).pps_ids);
                std::ranges::fill(init.hevcInit.pps.pps_cb_qp_offset, -1);
                std::ranges::fill(init.hevcInit.pps.pps_cr_qp_offset, 2);
            },
            [&](uCMirelCmd& it) { it.hevcEncode.slice.slice_pic_parameter_set_id = id; }));
    ASSERT_TRUE(recording.open());
    for (id = 7; id <= 9; ++id) {
        ASSERT_TRUE(recording.encodeNext() && recording.finish());
        // For id 7 the offsets are packed as 2 << 8 | 0x1F, where 0x1F is -1 in five bits. The
        // other two ids must give zero, not the offsets of a neighbour.
        EXPECT_EQ(hardware.peek(reg::hevc::PPS) & 0xFFFF, id == 7 ? 0x21Fu : 0) << id;
    }
}

TEST_F(HevcRegisters, CountTheFirmwareDataOfEachRunFromTheBuffersStart) {
    // A run has 3072 bytes of this data.
    constexpr std::uint32_t buffer = 0x300000, bytesOfRun = 4 * 2 * 0x180;
    std::vector<std::uint32_t> addresses;
    hardware.watch([&](std::uint32_t address, std::uint32_t value) {
        // The distance from the buffer's start is kept, so the expected values don't depend on
        // where the buffer is.
        if (address == reg::dma::firmwareData + reg::dma::address)
            addresses.push_back(value - buffer);
    });
    chip::SessionSettings settings =
        with([](uCMirelCmd& init) { video_of(init).bEnableFwOverride = 1; },
             [](uCMirelCmd& it) { it.hevcEncode.picture.firmwareData = buffer; });
    // These are 24 rows and so three runs, whose data start at 0, 3072 and 6144. An offset counted
    // from the run before would repeat 3072.
    settings.height = 384;
    settings.context_rows = 8;
    ASSERT_TRUE(Recording(system, settings).record(1));
    EXPECT_THAT(addresses, ElementsAre(0, bytesOfRun, 2 * bytesOfRun));
}

TEST_F(HevcRegisters, LowerTheQpOfMacroblocksThatStayedStillForThreeFrames) {
    for (const std::uint32_t selector : {1, 2}) {
        Recording recording(system,
                            with([&](uCMirelCmd& init) { withStaticAreas(init, selector); }));
        // The same empty picture comes each time, so no macroblock ever moves.
        recording.clip = [](unsigned) { return chip::VideoPicture(64, 64); };
        ASSERT_TRUE(recording.open());
        std::string sent;
        for (int frame = 0; frame < 10; ++frame) {
            ASSERT_TRUE(recording.encodeNext() && recording.finish());
            // One digit for each frame makes the whole sequence a string that can be compared at
            // once.
            sent += char('0' + dataWord(reg::mcpu::motionEst, 22));
        }
        // Frames 0 to 2 only fill up the three still frames that are needed. The QP is then
        // lowered at frames 3, 6 and 9, since the count starts anew each time.
        EXPECT_EQ(sent, "0001001001") << selector;
        // There is one word for each row, with a bit for each of its four macroblocks, and all of
        // them are still.
        EXPECT_THAT(words(hevc_block::staticMap, 4), testing::Each(0xF));
        // Three rounds lead from 3 over 7 to 11.
        EXPECT_EQ(dataWord(reg::mcpu::motionEst, 24), 11u); // from 3, four more each time
        ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    }
}

/// P frames follow, which know the still macroblocks' QP from the last intra frame only.
TEST_F(HevcRegisters, KeepTheQpOfStillMacroblocksThroughASecondInit) {
    // The INIT hook reads this variable when it is called, so doubling it later makes the second
    // INIT ask for another rate.
    std::uint32_t bitrate = 400000;
    chip::SessionSettings settings = with([&](uCMirelCmd& init) {
        withStaticAreas(init, 1);
        video_of(init).rc.ui32Bitrate = bitrate;
    });
    settings.rate_control = MIREL_RC_ON;
    Recording recording(system, settings);
    ASSERT_TRUE(recording.record(3));
    // This word must be set before the second INIT, or the comparison at the end would hold for
    // two zeros.
    const std::uint32_t referenceQp = dataWord(reg::mcpu::motionEst, 14);
    EXPECT_NE(referenceQp, 0u);
    bitrate *= 2;
    ASSERT_EQ(recording.initialise(), MIREL_STATUS_SUCCESS);
    ASSERT_TRUE(recording.encodeNext() && recording.finish());
    // The second INIT must not bring an intra frame, since that would determine the QP anew and
    // hide a loss.
    EXPECT_EQ(recording.frames().back().type, FRAME_TYPE_P);
    EXPECT_EQ(dataWord(reg::mcpu::motionEst, 14), referenceQp);
}

/// The host needn't send them again for another pass or after another INIT.
TEST_F(HevcRegisters, KeepTheHostsThresholds) {
    for (const std::uint32_t lookAhead : {0, 2}) {
        chip::SessionSettings settings = with(
            [](uCMirelCmd& init) {
                video_of(init).rc.bEnableQPMod = video_of(init).rc.bEnableQPModRefresh = 1;
            },
            [isSent = false](uCMirelCmd& it) mutable {
                MIREL_PICMGMT_PARAMS& picture = it.hevcEncode.picture;
                // The exchange answers what was stored before: false at first, so the first frame
                // refreshes, and true from then on.
                picture.bRefreshData = !std::exchange(isSent, true);
                // Later commands carry zeros, so taking thresholds without the refresh flag would
                // wipe out the 7s and be seen.
                std::ranges::fill(picture.refreshLower, picture.bRefreshData ? 7 : 0);
                std::ranges::fill(picture.refreshHigher, picture.bRefreshData ? 900 : 0);
            });
        settings.look_ahead = lookAhead;
        Recording recording(system, settings);
        ASSERT_TRUE(recording.record(4));
        const auto expectThem = [&] {
            // The sixteen lower thresholds start at word 4, so the eight higher ones follow at 4 +
            // 16 = 20.
            EXPECT_THAT(words(reg::mcpu::word(reg::mcpu::mbInput, 4), 16), testing::Each(7));
            EXPECT_THAT(words(reg::mcpu::word(reg::mcpu::mbInput, 20), 8), testing::Each(900));
        };
        expectThem();
        ASSERT_EQ(recording.initialise(), MIREL_STATUS_SUCCESS);
        // The frame after the second INIT brings no thresholds, so those found now must have been
        // kept from before.
        ASSERT_TRUE(recording.encodeNext() && recording.finish());
        expectThem();
        ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    }
}

/// The first pass is a frame ahead, and comes to the next I frame earlier.
TEST_F(HevcRegisters, LowerFlatAreasUntilThePassesOwnNextIFrame) {
    std::string lowers;
    hardware.watch([&](std::uint32_t address, std::uint32_t value) {
        // The end of the pipe's work marks the end of a pass, so the string gets one letter for
        // each pass and not for each frame.
        if (address == reg::common::interruptStatus && value == reg::common::done::hevcPipe)
            lowers += dataWord(reg::mcpu::mbInput, 1) & 1 << 7 ? 'L' : '-';
    });
    chip::SessionSettings settings = with(
        [](uCMirelCmd& init) {
            video_of(init).rc.bEnableQPMod = video_of(init).rc.bFlatAreaLowQpEn = 1;
        },
        [](uCMirelCmd& it) {
            MIREL_PICMGMT_PARAMS& picture = it.hevcEncode.picture;
            picture.bSnrMode = 1;
            picture.snrMode = picture.sFrameInfo.frameNumber >= 2;
        });
    settings.rate_control = MIREL_RC_ON;
    settings.look_ahead = 1;
    settings.idr_period = 2;
    Recording recording(system, settings);
    ASSERT_TRUE(recording.record(4));
    // Four frames in two passes give eight letters. The passes are the first of 0, first of 1,
    // second of 0, first of 2, second of 1, first of 3, second of 2 and second of 3. Those of
    // frames 0 and 1 lower, even when the first pass of frame 2 has already stopped doing so.
    EXPECT_EQ(lowers, "LLL-L---");
    hardware.watch({});
}

/// A wide picture's map has a bit for four macroblocks.
TEST_F(HevcRegisters, LowerNothingWhenMoreIsStillThanTheHostAllows) {
    const chip::SharedMemory map = machine.lend(2 * 4);
    reinterpret_cast<std::uint32_t*>(map.data)[0] = 0xFFFFFFFF;
    // The picture is 121 by 2 macroblocks, and squares of two by two make 61 by 1 of them. The map
    // so has 32 + 29 = 61 bits, and with all of them set the whole picture is still.
    reinterpret_cast<std::uint32_t*>(map.data)[1] = 0x1FFFFFFF;
    // Everything is still, so a limit of 100 percent lets the host's delta of 4 through, and one
    // of 50 must turn it into 0.
    for (const auto& [allowed, lowering] : {std::pair{100u, 4u}, {50, 0}}) {
        chip::SessionSettings settings =
            with([](uCMirelCmd& init) { withStaticAreas(init, 3); },
                 [&](uCMirelCmd& it) {
                     MIREL_PICMGMT_PARAMS& picture = it.hevcEncode.picture;
                     picture.staticAreaSubMode = 2;
                     picture.bHostStaticMap = 1;
                     picture.staticAreaMap = static_cast<std::uint32_t>(map.address);
                     picture.staticAreaPercent = allowed;
                     picture.staticAreaDeltaQp = 4;
                 });
        settings.width = 1936;
        settings.height = 32;
        Recording recording(system, settings);
        ASSERT_TRUE(recording.record(1) && recording.stop());
        EXPECT_EQ(dataWord(reg::mcpu::motionEst, 24), lowering) << allowed;
    }
}

TEST_F(HevcRegisters, GiveAClientItsRcrStateBackAfterAnothersFrame) {
    // The state that the hardware keeps from one frame to the next, and that two clients would
    // overwrite for each other.
    constexpr reg::Array state = hevc_block::rcrState;
    const auto init = [](uCMirelCmd& it) { withStaticAreas(it, 1); };
    // The clients have different numbers and are open at the same time, so their frames can
    // alternate on the same hardware.
    Recording first(system, with(init, {}, 1)), second(system, with(init, {}, 2));
    ASSERT_TRUE(first.open() && second.open());
    // Answers what the frame has found, and leaves a mark as the sub-processor would.
    const auto code = [&](Recording& client, std::uint32_t mark) {
        EXPECT_TRUE(client.encodeNext() && client.finish());
        // The last word is used, so a state that was saved or brought back only in part would be
        // found out.
        const std::uint32_t found = hardware.peek(state[state.count - 1]);
        hardware.write(state[state.count - 1], 4, mark);
        return found;
    };
    // Each client's first frame must find zero, the second one's too, though the first has left an
    // 11 by then.
    EXPECT_EQ(code(first, 11), 0u);
    EXPECT_EQ(code(second, 21), 0u);
    // The first client gets back its own 11 after the other's frame. The next call has no change
    // of client between, and must find the 12 just left.
    EXPECT_EQ(code(first, 12), 11u);
    EXPECT_EQ(code(first, 13), 12u);
    ASSERT_EQ(first.stop(), MIREL_STATUS_SUCCESS);
    // Stopping the first client must not touch what was kept for the second.
    EXPECT_EQ(code(second, 22), 21u);
}

} // namespace
