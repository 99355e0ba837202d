// What H.264 sessions tell the sub-processors, and take from them, where the model doesn't.

#include "encoder/avc/mcpu_blocks.h"
#include "encoder/target/test/firmware.h"

#include <map>
#include <numeric>

namespace {

namespace reg = encoder_reg;
using chip::video_of;

// Judges sessions by the registers they leave rather than by their streams. A test bends the
// settings or commands through adjust_init and adjust_encode, writes what the sub-processors would
// leave at a run's end where it has to, and then reads what the firmware has told them. The base
// has booted the firmware before a test's body begins.
class H264Registers : public EncoderFirmware {
  protected:
    // The offset is in bytes, as offsetof gives it. The block holds what the latest run was given,
    // so read it when that frame has finished or at the run's end, before another run replaces it.
    std::uint32_t inputWord(std::size_t offset) {
        return hardware.peek(avc_block::at(reg::mcpu::mbInput, offset));
    }
    /// What the sub-processors leave when the stage has finished a run.
    void atEachRunsEnd(std::function<void()> leave,
                       std::uint32_t stage = reg::common::done::avcPipe) {
        // The watch takes copies of the callable and the stage, since both parameters are gone
        // when this method returns. What the callable itself refers to must live as long as runs
        // can end. The value is compared whole, so a write that names a second stage too doesn't
        // count.
        hardware.watch([=](std::uint32_t address, std::uint32_t value) {
            if (address == reg::common::interruptStatus && value == stage) leave();
        });
    }

    // Needs system, which exists by now because the base's members are built first.
    chip::EncoderHardware& hardware = system.board.hardware();
};

TEST_F(H264Registers, EachOptionIsAFeatureOfThePrograms) {
    // Both words are compared whole, so a case fails on a bit too many as well as on a missing
    // one. The first case shows that a plain session sets none.
    const struct {
        void (*choose)(MIREL_VIDEO_PARAMS&);
        std::uint32_t features, qpFeatures;
        RateControlMode mode = MIREL_RC_FIXQP;
    } cases[] = {
        {[](auto&) {}, 0, 0},
        {[](auto& v) { v.rc.bEnableLamdaMod = v.rc.vQPMod = 1; }, 1 << 0, 1 << 9},
        {[](auto& v) { v.EnableSelStatsFlags = 1 << 27; }, 1 << 2, 0},
        {[](auto& v) { v.EnableSelStatsFlags = 1 << 1; }, 1 << 6, 0},
        {[](auto& v) { v.EnableSelStatsFlags = 1 << 0; }, 1 << 4, 0},
        {[](auto& v) { v.EnableSelStatsFlags = 1 << 2; }, 1 << 7, 0},
        {[](auto& v) { v.EnableSelStatsFlags = 1 << 3; }, 1 << 10, 0},
        {[](auto& v) { v.bSkipThrdEn = 1; }, 1 << 8, 0},
        {[](auto& v) { v.disable_intra_mode = v.bEnableFwOverride = 1; }, 1 << 9, 1 << 2},
        {[](auto& v) { v.rc.bQPModOption = 1; }, 1 << 12, 0},
        {[](auto& v) { v.bFeatureOption = v.rc.bEnableQPMod = 1; }, 1 << 18, 1 << 0},
        {[](auto& v) { v.rc.bEnableQPMod = v.rc.eStaticAreasLowQpSel = 1; }, 0, 1 << 0 | 1 << 6},
        {[](auto& v) {
             v.rc.bEnableQPMod = v.rc.bFlatAreaLowQpEn = 1;
             v.rc.ui32ExpectedFrameRate = NOT_GIVEN; // counts as 30
         },
         1 << 1, 1 << 0 | 1 << 7, MIREL_RC_ON},
        {[](auto& v) {
             // One option more than the case before, and one bit more, 1 << 8, in the QP word
             // alone.
             v.rc.bEnableQPMod = v.rc.bFlatAreaLowQpEn = v.rc.bPerceptualQualityOptimization = 1;
         },
         1 << 1, 1 << 0 | 1 << 7 | 1 << 8, MIREL_RC_ON},
    };
    for (const auto& [choose, features, qpFeatures, mode] : cases) {
        chip::SessionSettings settings = small();
        settings.rate_control = mode;
        settings.adjust_init = [&](uCMirelCmd& init) { choose(video_of(init)); };
        Recording recording(system, settings);
        // The words read below are those of the second picture, the last to run.
        ASSERT_TRUE(recording.record(2) && recording.stop());
        const auto index = &choose - &cases[0].choose;
        EXPECT_EQ(inputWord(offsetof(avc_block::MbInput, features)), features) << index;
        EXPECT_EQ(inputWord(offsetof(avc_block::MbInput, qpFeatures)), qpFeatures) << index;
    }
}

// Each measured average is merged with the one before, halved and rounded up. It starts at 1000,
// then (1000 + 2001 + 1) / 2 = 1501, then (1501 + 100 + 1) / 2 = 801. The last sum, 0, comes too
// late to count.
TEST_F(H264Registers, ThresholdsFollowTheVarianceOfTheFramesBefore) {
    std::uint32_t sum = 0;
    atEachRunsEnd([&] { hardware.write(reg::mcpu::varianceSum, 4, sum); });
    chip::SessionSettings settings = small();
    settings.adjust_encode = [](uCMirelCmd& it) {
        // With this value the thresholds follow the sums written at the runs' ends, not a figure
        // of the host's.
        it.avcEncode.picture.averageVariance = 0xFFFFFFFF;
    };
    Recording recording(system, settings);
    ASSERT_TRUE(recording.open());
    for (const auto& [next, average] : {std::pair{2001u, 1000u}, {100, 1501}, {0, 801}}) {
        // Set before the frame is encoded, because the watch reads it by reference when the run
        // ends. A picture of 48 by 48 has 9 macroblocks, so next is the mean of one.
        sum = 9 * next;
        ASSERT_TRUE(recording.encodeNext() && recording.finish());
        // An average of 1000 gives 882512 / 1024, cut to 861; 1501 gives 1293 and 801 gives 690.
        EXPECT_EQ(inputWord(offsetof(avc_block::MbInput, qpModData.lut.listA)),
                  (average * 882 + 512) / 1024);
    }
}

/// All 4 by 4 macroblocks are lowered, in a map of them or of blocks of four.
TEST_F(H264Registers, StaticAreasLeaveVarianceAsMuchWhateverTheirMapCounts) {
    const chip::SharedMemory map = machine.lend(4 * 4);
    for (const std::uint32_t inFours : {0, 1}) {
        // A row of four macroblocks takes four bits, or two where a bit stands for a block of two
        // by two. Either way the map covers the whole picture, in line with the 100 percent below.
        std::ranges::fill(std::span(reinterpret_cast<std::uint32_t*>(map.data), 4),
                          inFours ? 0b11 : 0b1111);
        chip::SessionSettings settings = {.width = 64, .height = 64};
        settings.adjust_init = [=](uCMirelCmd& init) {
            MIREL_FW_RC_PARAMS& rc = video_of(init).rc;
            rc.bEnableQPMod = 1, rc.eStaticAreasLowQpSel = 3, rc.bLowerQP4MbEn = inFours;
        };
        settings.adjust_encode = [&](uCMirelCmd& it) {
            MIREL_PICMGMT_PARAMS& picture = it.avcEncode.picture;
            picture.averageVariance = 1000;
            picture.staticAreaSubMode = 2;
            picture.bHostStaticMap = 1;
            picture.staticAreaMap = static_cast<std::uint32_t>(map.address);
            picture.staticAreaPercent = 100;
            picture.staticAreaValue = 2;
        };
        Recording recording(system, settings);
        ASSERT_TRUE(recording.record(1) && recording.stop());
        // Less than the 861 that the test before expects at the same average of 1000, and equal
        // for both maps.
        EXPECT_EQ(inputWord(offsetof(avc_block::MbInput, qpModData.lut.listA)), 636u) << inFours;
    }
}

TEST_F(H264Registers, ASecondRunBeginsASliceUnlessTheHostHasBegunOneThere) {
    for (const unsigned slices : {1, 2}) {
        // Sixteen rows of macroblocks in contexts of 8 rows make two runs, the second from row 8.
        // With two slices the host's own second slice starts there too, so the count stays at 2.
        Recording recording(system,
                            {.width = 32, .height = 256, .slices = slices, .context_rows = 8});
        ASSERT_TRUE(recording.record(1) && recording.stop());
        EXPECT_EQ(inputWord(offsetof(avc_block::MbInput, sliceCount)), 2u) << slices;
        // The map has a byte a row: this word is rows 4 to 7, still in slice 0, and the next is
        // rows 8 to 11, in slice 1.
        EXPECT_EQ(inputWord(offsetof(avc_block::MbInput, sliceMap) + 4), 0u) << slices;
        EXPECT_EQ(inputWord(offsetof(avc_block::MbInput, sliceMap) + 8), 0x01010101u) << slices;
    }
}

TEST_F(H264Registers, ASecondRunTakesTheSearchsResultsFromWhereTheFirstHasStopped) {
    constexpr std::uint32_t results = 5;
    // Waits for the search's end rather than the pipe's, as it is the search that puts out these
    // results.
    atEachRunsEnd(
        [&] { hardware.write(reg::dma::lrmeResultsOut[0] + reg::dma::contextCount, 4, results); },
        reg::common::done::lrme);
    Recording recording(system, {.width = 32, .height = 256, .search = true, .context_rows = 8});
    ASSERT_TRUE(recording.record(1) && recording.stop());
    // The count left on the way out must come back in the word after the count on the way in.
    EXPECT_EQ(hardware.peek(reg::dma::lrmeResultsIn[0] + reg::dma::contextCount + 4), results);
}

/// The pipe refuses a frame that the search has seen: it has no room for the headers of 18 slices.
TEST_F(H264Registers, BehindARefusedFrameBothRunsOfASearchScaleIntoOnePicture) {
    constexpr std::uint32_t refused = 2, startRow = 8, pitch = 256;
    std::map<std::uint32_t, std::vector<std::uint32_t>> scaled; // by start row
    // Notes the address at the moment a search starts, when its registers are set. The lists are
    // kept apart by start row, so entries at the same place belong to the same frame.
    hardware.watch([&](std::uint32_t address, std::uint32_t) {
        if (address == reg::common::lrmeStart)
            scaled[hardware.peek(reg::lrme::startRow)].push_back(
                hardware.peek(reg::dma::lrmeScaled + reg::dma::address));
    });
    Recording recording(system,
                        {.width = 48,
                         .height = 288,
                         .search = true,
                         .context_rows = startRow,
                         .adjust_init = [](uCMirelCmd& init) { video_of(init).rc.usageMode = 1; },
                         .adjust_encode =
                             [](uCMirelCmd& it) {
                                 // Gives each of the 18 rows of macroblocks a slice of its own, in
                                 // this one frame.
                                 if (it.avcEncode.picture.sFrameInfo.frameNumber == refused)
                                     std::iota(it.avcEncode.slice.slice_map,
                                               it.avcEncode.slice.slice_map + 18, 0);
                             }});
    ASSERT_TRUE(recording.record(5));
    ASSERT_EQ(recording.frames()[refused].status, MIREL_STATUS_INVALID_PARAMETERS);
    // The frame's number serves as an index here, which counts on one search from row 0 for each
    // frame. With the entry left in, the lists would differ in length.
    scaled[0].erase(scaled[0].begin() + refused); // it had no second run
    // The second run writes 256 * 8 / 4 = 512 further on in the same picture. Frames 3 and 4 show
    // whether both runs still agree on the picture after the refusal.
    for (std::uint32_t& address : scaled[0])
        address += pitch * startRow / 4;
    EXPECT_EQ(scaled[0], scaled[startRow]);
}

/// The standard allows two weights of 64 with six bits, not with seven.
TEST_F(H264Registers, TooLargeWeightsForbidBiprediction) {
    // What counts is the sum of a pair's weights, one from each list: 64 + 64 = 128 passes with
    // six bits but is one too many with seven, and 100 + 64 = 164 is too many with six.
    const struct {
        std::uint32_t bits;
        std::int16_t ofSecond;
        bool allowed;
    } cases[] = {{6, 64, true}, {7, 64, false}, {6, 100, false}};
    for (const auto& [bits, ofSecond, allowed] : cases) {
        chip::SessionSettings settings = small();
        settings.rate_control = MIREL_RC_OFF;
        settings.b_frames = 1;
        settings.references = 2;
        // Asks for explicit weights, without which the table below wouldn't apply to B frames.
        settings.adjust_init = [](uCMirelCmd& init) { init.avcInit.pps.weighted_bipred_idc = 1; };
        settings.adjust_encode = [&](uCMirelCmd& it) {
            MIREL_PRED_WEIGHT_TABLE& wp = it.avcEncode.slice.wp;
            wp.luma_log2_weight_denom = bits, wp.chroma_log2_weight_denom = 6;
            wp.luma_weight_l0_flag[0] = wp.luma_weight_l0_flag[1] = wp.luma_weight_l1_flag[0] = 1;
            wp.LumaWeightL0[0] = wp.LumaWeightL1[0] = 64;
            // In the last case the first reference still makes a valid pair, so one bad pair is
            // enough to clear the bit.
            wp.LumaWeightL0[1] = ofSecond;
        };
        Recording recording(system, settings);
        ASSERT_TRUE(recording.record(5) && recording.stop()); // a B frame comes last
        EXPECT_EQ(hardware.peek(reg::avc::candidates[16]) & 1, allowed) << bits << ofSecond;
    }
}

TEST_F(H264Registers, TheDeblockingFilterIsAsStrongAsTheSliceSays) {
    chip::SessionSettings settings = small();
    settings.adjust_encode = [](uCMirelCmd& it) {
        it.avcEncode.slice.slice_alpha_c0_offset_div2 = -2;
        it.avcEncode.slice.slice_beta_offset_div2 = 3;
    };
    Recording recording(system, settings);
    ASSERT_TRUE(recording.record(1));
    // The offsets go in as given, not doubled: -2 in four bits is 0xE. The register is compared
    // whole and must be 0x3E0000.
    EXPECT_EQ(hardware.peek(reg::avc::DeblockControl), 0xEu << 16 | 3 << 20);
}

TEST_F(H264Registers, TheDeblockingFilterTellsTheHostsReferencesApart) {
    chip::SessionSettings settings = small();
    settings.rate_control = MIREL_RC_OFF;
    settings.b_frames = 1;
    settings.references = 2;
    Recording recording(system, settings);
    ASSERT_TRUE(recording.record(5)); // a B frame comes last
    const auto order = [&](std::uint32_t slot) {
        return hardware.peek(reg::avc::pipe + reg::avc::pictureOrder[slot]);
    };
    const auto address = [&](std::uint32_t slot) {
        return hardware.peek(reg::dma::referenceLuma[slot] + reg::dma::reference_luma::address);
    };
    // Two slots must share an order exactly when they share a picture. Equal orders for different
    // pictures would make them one reference to the filter.
    for (const auto& [one, other] : {std::pair{0, 1}, {0, 2}, {1, 2}})
        EXPECT_EQ(order(one) == order(other), address(one) == address(other)) << one << other;
    // Without two different pictures among the slots, the loop could pass with a single order for
    // everything.
    EXPECT_NE(address(0), address(2));
}

/// Others may be left out, and a still area that gets finer and coarser again flickers.
TEST_F(H264Registers, StillAreasAreLoweredInReferencesAloneAtAnUnknownFrameRateToo) {
    for (const std::uint32_t frameRate : {0, 30}) {
        chip::SessionSettings settings = small();
        settings.rate_control = MIREL_RC_ON;
        settings.adjust_init = [=](uCMirelCmd& init) {
            MIREL_FW_RC_PARAMS& rc = video_of(init).rc;
            rc.bEnableQPMod = rc.eStaticAreasLowQpSel = 1;
            rc.ui32AverageNonDroppableFrameRate = 15;
            rc.ui32ExpectedFrameRate = frameRate;
        };
        Recording recording(system, settings);
        unsigned lowered[2] = {}; // in references, in others
        // Reads the block while it is still this frame's, which holds because the loop below
        // finishes each frame before it encodes the next.
        recording.on_frame = [&](const auto&, const CODED_DATA_HDR& coded) {
            const bool isLowered =
                inputWord(offsetof(avc_block::MbInput, qpModData.staticAreas.mode)) != 0;
            lowered[coded.IsThisFrameMarkedAsNonReferenceReturned != 0] += isLowered;
        };
        ASSERT_TRUE(recording.open());
        for (int frame = 0; frame < 16; ++frame)
            ASSERT_TRUE(recording.encodeNext() && recording.finish());
        // Keeps the check of the others from passing just because nothing is lowered at all.
        EXPECT_GT(lowered[0], 0u) << frameRate;
        EXPECT_EQ(lowered[1], 0u) << frameRate;
        ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    }
}

/// Each is the last record of its buffer, which the hardware doesn't get to write.
TEST_F(H264Registers, TheLastMacroblocksRecordsReachTheHostsBuffers) {
    // A history record takes 16 bytes a macroblock, so a buffer has 3072.
    constexpr std::uint32_t columns = 12, rows = 16, size = 16 * columns * rows;
    constexpr std::uint32_t historyEntry = 0x12C58D8;
    const chip::SharedMemory memory = machine.lend(2 * size);
    std::uint32_t runs = 0, colocated = 0;
    // The values carry the run's number, so a record shows which run it came from: 2 or 4 in the
    // histories, 300 for the third run's colocated record.
    atEachRunsEnd([&] {
        ++runs;
        hardware.write(historyEntry, 4, runs);
        hardware.write(
            avc_block::at(reg::mcpu::modeDecision, offsetof(avc_block::ModeDecision, colocated)), 4,
            100 * runs);
    });
    Recording recording(
        system, {.width = 16 * columns,
                 .height = 16 * rows,
                 .rate_control = MIREL_RC_OFF,
                 .context_rows = 8,
                 .adjust_init =
                     [&](uCMirelCmd& init) {
                         video_of(init).rc.bMacroblockHistory = 1;
                         video_of(init).historyBuffers[0] =
                             static_cast<std::uint32_t>(memory.address);
                         video_of(init).historyBuffers[1] =
                             static_cast<std::uint32_t>(memory.address) + size;
                     },
                 .adjust_encode =
                     [&](uCMirelCmd& it) { colocated = it.avcEncode.picture.coLocatedBuffer; }});
    const auto wordAt = [](std::span<const std::byte> bytes, std::size_t offset) {
        std::uint32_t word;
        std::memcpy(&word, &bytes[offset], sizeof(word));
        return word;
    };
    const std::span history(memory.data, 2 * size);
    ASSERT_TRUE(recording.record(1));
    EXPECT_EQ(runs, 2u);
    EXPECT_EQ(wordAt(history, size - 16), 0u); // the first frame reads this one
    // The second run's number, in the last record of the buffer that the first frame writes.
    EXPECT_EQ(wordAt(history, 2 * size - 16), 2u);
    // The second run's records follow the first's.
    EXPECT_EQ(hardware.peek(reg::dma::statistics + reg::dma::address),
              memory.address + size + size / 2);
    // The buffers change places: this frame makes runs 3 and 4 and writes the first buffer.
    ASSERT_TRUE(recording.encodeNext() && recording.finish());
    EXPECT_EQ(wordAt(history, size - 16), 4u);
    // Where the first run stopped.
    EXPECT_EQ(wordAt(machine.memory(colocated, 4 * size), 64 * (8 * columns - 1)), 300u);
}

/// The first pass would write over the history that the second reads next.
/// The first pass is a frame ahead, and comes to the next I frame earlier.
TEST_F(H264Registers, EachPassLowersFlatAreasUntilItsOwnNextIFrame) {
    std::string lowers;
    atEachRunsEnd([&] {
        // This is the bit that bFlatAreaLowQpEn sets in the table of options above.
        lowers += inputWord(offsetof(avc_block::MbInput, qpFeatures)) & 1 << 7 ? 'L' : '-';
    });
    chip::SessionSettings settings = small();
    settings.rate_control = MIREL_RC_ON;
    settings.look_ahead = 1;
    settings.idr_period = 2;
    settings.adjust_init = [](uCMirelCmd& init) {
        video_of(init).rc.bEnableQPMod = video_of(init).rc.bFlatAreaLowQpEn = 1;
    };
    settings.adjust_encode = [](uCMirelCmd& it) {
        it.avcEncode.picture.snrMode = it.avcEncode.picture.sFrameInfo.frameNumber >= 2;
    };
    Recording recording(system, settings);
    ASSERT_TRUE(recording.record(4));
    EXPECT_EQ(lowers, "LLL-L---");
}

TEST_F(H264Registers, OnlyTheFinalPassReadsAndWritesHistories) {
    constexpr std::uint32_t size = 4096;
    const chip::SharedMemory memory = machine.lend(2 * size);
    const auto bufferOf = [&](std::uint32_t channel) {
        // A channel that is off shows as '-', whatever address it still holds.
        if (!hardware.peek(channel + reg::dma::control)) return '-';
        return hardware.peek(channel + reg::dma::address) == memory.address ? '0' : '1';
    };
    std::string read, written;
    atEachRunsEnd([&] {
        read += bufferOf(reg::dma::firmwareData);
        written += bufferOf(reg::dma::statistics);
    });
    chip::SessionSettings settings = small();
    settings.look_ahead = 1;
    settings.adjust_init = [&](uCMirelCmd& init) {
        video_of(init).rc.bMacroblockHistory = 1;
        for (const std::uint32_t i : {0, 1})
            video_of(init).historyBuffers[i] =
                static_cast<std::uint32_t>(memory.address) + i * size;
    };
    Recording recording(system, settings);
    ASSERT_TRUE(recording.record(4));
    // The final passes are runs 3, 5, 7 and 8. Each reads the buffer that the one before has
    // written and writes the other, so the two strings are opposites wherever they have a digit.
    EXPECT_EQ(read, "--0-1-01");
    EXPECT_EQ(written, "--1-0-10");
}

} // namespace
