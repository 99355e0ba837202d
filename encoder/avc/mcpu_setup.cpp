// What the sub-processors are told before an H.264 run, or the pipe itself where there are none.

#include "encoder/avc/CAVCController.h"

#include "encoder/print.h"
#include "encoder/window.h"

#include <algorithm>
#include <cstring>

namespace reg = encoder_reg;
namespace mcpu = encoder_reg::mcpu;

namespace {

// The bool parameter turns a nonzero masked value into 1 before the shift, so a caller can pass a
// test as it stands: with statistics at 4, flagAt(7, statistics & 4) gives 0x80, not 4 << 7. The
// position must stay below 32.
constexpr std::uint32_t flagAt(std::uint32_t position, bool isSet) {
    return std::uint32_t{isSet} << position;
}

/// Luma levels beyond which the QP is lowered, by the average variance. Placeholders.
constexpr std::uint32_t kExtremeLuma[][2] = {{40, 215}, {32, 223}, {24, 231}, {20, 235}};

} // namespace

// Row 0 gives false, as it has no row above to differ from, so a caller that needs a header there
// supplies it itself. The bound is tested before the map is read.
bool CAVCController::BeginsSlice(const H264_SLICE_HEADER_PARAMS& slice, std::uint32_t row) const {
    return row > 0 && row < std::size(slice.slice_map) &&
           slice.slice_map[row] != slice.slice_map[row - 1];
}

/// The pipe takes a whole header for each slice of the run.
void CAVCController::ConfigureNoMCPUs(const Run& run) const {
    encoderDebug("+ CAVCController::ConfigureNoMCPUs\n");
    // The run is const, but the slice behind its pointer isn't: push overwrites first_mb_in_slice,
    // which afterwards holds the start of the last slice pushed.
    H264_SLICE_HEADER_PARAMS& slice = *run.slice;
    const auto push = [&](std::uint32_t firstMacroblock) {
        std::uint32_t words[sizeof(CavlcSliceHeader::bytes) / 4], unused;
        slice.first_mb_in_slice = firstMacroblock;
        const std::uint32_t bits = GetSliceHeaderForFW(
            slice, false, {reinterpret_cast<std::uint8_t*>(words), sizeof(words)}, unused);
        // The length is in bits and the FIFO takes words, so a partly filled last word is sent
        // too: 40 bits make (40 + 31) / 32 = 2 words.
        for (std::uint32_t i = 0; i < (bits + 31) / 32; ++i)
            hw::write(reg::avc::headerFifo, words[i]);
    };
    const std::uint32_t first = run.startRow * widthInMbs;
    const std::uint32_t endRow = std::min(run.startRow + run.rows, heightInMbs);
    push(first);
    // The run's start has its header already, so this looks for multiples of the slice size
    // strictly after it. With 120 macroblocks a row, a run of row 2 alone and slices of 100, first
    // is 240, next is (240 / 100 + 1) * 100 = 300, and 400 lies past the end at 360. Zero leaves
    // the boundaries to the slice map.
    if (const std::uint64_t step = slice.macroblocksPerSlice) {
        for (std::uint64_t next = (first / step + 1) * step; next < endRow * widthInMbs;
             next += step)
            push(static_cast<std::uint32_t>(next));
    } else {
        for (std::uint32_t row = run.startRow + 1; row < endRow; ++row)
            if (BeginsSlice(slice, row)) push(row * widthInMbs);
    }
    encoderDebug("- CAVCController::ConfigureNoMCPUs\n");
}

void CAVCController::ConfigureMCPUs(Run& run) {
    encoderDebug("+ CAVCController::ConfigureMCPUs\n");
    // Each stage waits for its sub-processor.
    if (!bNoMcpuMode)
        for (const std::uint32_t gate : {0x117027C, 0x11902B4, 0x124A394, 0x126A114, 0x127A098,
                                         0x128A498, 0x129A0D4, 0x12AA724, 0x12BA0CC, 0x12DA10C})
            hw::write(gate, 1);
    // This comes before the blocks are written, since they copy the slice map, the slice count and
    // qpModulation. A restart skips ChooseQpModulation, which could otherwise advance the pass's
    // variance average once more for the same frame.
    if (run.IsRestart())
        InsertRestartSlice(run);
    else
        ChooseQpModulation(run);
    hw::write(reg::input::mode, 15);
    hw::set(reg::input::control, 2);
    if (video.rc.bQPModOption) hw::write(reg::input::qp, 4);
    hw::write(reg::input::depths, 0);

    // Two members differ only in the case of a letter: contextHeight takes the rows of this run,
    // ContextHeight the run's word for the register of that name.
    const avc_block::Common common = {.hwVersion = hwVersion,
                                      .qp = run.qp,
                                      .contextHeight = run.rows,
                                      .PicSizeInMbs = run.Word(reg::avc::PicSizeInMbs),
                                      .ContextHeight = run.Word(reg::avc::ContextHeight),
                                      .SliceHeader = run.Word(reg::avc::SliceHeader),
                                      .SkipDirectEnable = run.Word(reg::avc::SkipDirectEnable),
                                      .lastMacroblock = Macroblocks() - 1};
    WriteMbInputBlock(run, common);
    WriteDecisionBlocks(run, common);
    WriteCavlcBlock(run);
    encoderDebug("- CAVCController::ConfigureMCPUs\n");
}

/// A resumed run begins a slice.
void CAVCController::InsertRestartSlice(const Run& run) {
    const std::span map = run.slice->slice_map;
    if (run.startRow >= map.size() || BeginsSlice(*run.slice, run.startRow)) return;
    encoderDebug("insert a new slice @ %d for restart\n", run.startRow);
    // The span refers to the slice's own array, so later steps see the change. Raising the whole
    // tail adds a boundary at startRow and keeps those after it: with startRow 2, {0, 0, 0, 1, 1}
    // becomes {0, 0, 1, 2, 2}.
    for (std::uint8_t& number : map.subspan(run.startRow))
        ++number;
    ++sliceCount;
}

// A variance given with the picture is returned as it is and leaves the filtered average alone;
// 0xFFFFFFFF stands for none given. Otherwise the call itself advances the average, so a second
// call for the same frame would count its measurement twice.
std::uint32_t CAVCController::AverageVariance(const Run& run) {
    Pass& pass = CurrentPass();
    const std::uint32_t given = run.picture->averageVariance;
    if (given != 0xFFFFFFFF) {
        encoderDebug("prev_frame_sum_of_variance %d avgVar %d from driver\n",
                     pass.previousVarianceSum, given);
        return given;
    }
    // The average is set to 1000 on the first frame, whatever was measured, and later moves
    // halfway to the new measurement, with halves rounded up: 1000 and 201 give (1000 + 201 + 1) /
    // 2 = 601.
    const std::uint32_t measured = pass.previousVarianceSum / Macroblocks();
    pass.filteredVariance =
        run.encodeOrder == 0 ? 1000 : (pass.filteredVariance + measured + 1) / 2;
    encoderDebug("2 prev_frame_sum_of_variance %d avgVar %d from driver frame %d\n",
                 pass.previousVarianceSum, pass.filteredVariance, run.encodeOrder);
    return pass.filteredVariance;
}

StaticAreaLowering::Frame CAVCController::StaticAreaFrame(const Run& run) {
    return {.picture = *run.picture,
            .isIntra = run.slice->slice_type == SLICE_TYPE_I,
            .isReference = run.slice->nal_ref_idc != 0,
            .qp = static_cast<std::int32_t>(run.qp),
            .previousQp = static_cast<std::int32_t>(CurrentPass().previousQp)};
}

void CAVCController::ChooseQpModulation(const Run& run) {
    const MIREL_PICMGMT_PARAMS& picture = *run.picture;
    const StaticAreaLowering::Frame frame = StaticAreaFrame(run);
    // Clearing first matters for the early return below: with flat areas off, flatAreas and
    // extremeLuma are passed on as zeros.
    qpModulation = {};
    qpModulation.staticAreas = staticAreas.Choose(frame, LowersStaticAreas());
    const std::uint32_t variance = AverageVariance(run);

    // What static areas have lowered already leaves fewer steps for variance.
    const std::uint32_t lowered = staticAreas.LoweredMacroblocks();
    // Twice the lowering averaged over the picture, rounded to a whole number. With 8160
    // macroblocks, 2720 of them lowered by 3, it is (4080 + 16320) / 8160 = 2.
    const std::uint32_t decrease =
        (Macroblocks() / 2 + 2 * qpModulation.staticAreas.LowerDeltaQP * lowered) / Macroblocks();
    if (video.rc.bEnableQPModRefresh && picture.bRefreshData) {
        std::ranges::copy(picture.refreshLower, qpModulation.lut.listA);
        std::ranges::copy(picture.refreshHigher, qpModulation.lut.listB);
    } else {
        const bool isFirst = run.encodeOrder == 0;
        // Rounds variance / 14 to the nearest step, so 20 gives 27 / 14 = 1. The cutoff caps the
        // result at 7, since 105 would be the first to yield 8. The first frame takes a fixed 4,
        // as its variance may be just the average's starting value.
        const auto steps = static_cast<std::uint8_t>(variance > 104 ? 7 : (variance + 7) / 14);
        generateQpLut(variance, static_cast<std::uint8_t>(decrease), isFirst ? 4 : steps,
                      isFirst ? 6 : 8, qpModulation.lut);
    }

    if (!LowersFlatAreas()) return;
    FlatAreas& flatAreas = CurrentPass().flatAreas;
    qpModulation.flatAreas =
        flatAreas.Lowering(qpModulation.lut, frame.qp, frame.previousQp, frame.isIntra);
    // Each 256 of variance moves one row down the table, and the last row serves everything from
    // 768 up: 600 picks row 2, {24, 231}.
    if (video.rc.bPerceptualQualityOptimization)
        std::ranges::copy(
            kExtremeLuma[std::min<std::size_t>(variance / 256, std::size(kExtremeLuma) - 1)],
            qpModulation.extremeLuma);
    encoderDebug("flatAreaDebug pipe start: F %d qp %d prevqp %d totalLowQPMB %d LowerDeltaQP %d "
                 "uAveQPDecrease %d\n",
                 picture.sFrameInfo.frameNumber, frame.qp, frame.previousQp, lowered,
                 qpModulation.staticAreas.LowerDeltaQP, decrease);
    encoderDebug("flatAreaDebug pipe start: F %d avg_var_filtered %d decFlatAreasDeltaQP %d\n",
                 picture.sFrameInfo.frameNumber, variance, flatAreas.decFlatAreasDeltaQP);
}

// SNR mode turns the lowering off even where the pass has it on. The same answer sets the feature
// bits and decides whether ChooseQpModulation fills the values, so flags and data agree.
bool CAVCController::LowersFlatAreas() const {
    const Pass& pass = passes[EncCommParams.lookAheadPassRcIndex];
    return !pass.isSnrMode && pass.flatAreas.IsOn();
}

std::uint32_t CAVCController::Features(const Run& run) const {
    const std::uint32_t statistics = video.EnableSelStatsFlags;
    return flagAt(0, video.rc.bEnableLamdaMod) | flagAt(1, LowersFlatAreas()) |
           flagAt(2, hasLumaVariance[0]) | flagAt(6, hasLumaVariance[1]) |
           flagAt(4, statistics & 1 && run.slice->slice_type == SLICE_TYPE_P) |
           flagAt(7, statistics & 4) | flagAt(10, statistics & 8) | flagAt(8, video.bSkipThrdEn) |
           mcpu::noIntraInInterSlices(video.disable_intra_mode != 0) |
           flagAt(12, video.rc.bQPModOption) | flagAt(18, video.bFeatureOption) |
           flagAt(20, sps.chroma_format_idc == 0 && pps.entropy_coding_mode_flag);
}

void CAVCController::WriteMbInputBlock(const Run& run, const avc_block::Common& common) const {
    const MIREL_FW_RC_PARAMS& rc = video.rc;
    const MIREL_PICMGMT_PARAMS& picture = *run.picture;
    // Members left unset go out as zeros, which also clears the result words before the run.
    avc_block::MbInput block = {};
    block.features = Features(run);
    block.qpFeatures = flagAt(0, rc.bEnableQPMod) | flagAt(2, video.bEnableFwOverride) |
                       flagAt(4, picture.bOwnFirmwareData) | flagAt(5, KeepsHistory()) |
                       flagAt(6, LowersStaticAreas()) | flagAt(7, LowersFlatAreas()) |
                       flagAt(8, LowersFlatAreas() && rc.bPerceptualQualityOptimization) |
                       flagAt(9, rc.vQPMod);
    block.blocksPerSlice = run.slice->macroblocksPerSlice;
    block.common = common;
    block.bEnableMBInputCtrl = video.bEnableMBInputCtrl;
    block.sliceCount = sliceCount;
    if (sliceCount > 1) std::ranges::copy(run.slice->slice_map, block.sliceMap);
    block.qpModData = qpModulation;
    block.visible = visible;
    // The weights are the record's last member, so the write can stop short of them: 624 bytes
    // without history, 880 with it.
    std::size_t size = offsetof(avc_block::MbInput, historyWeights);
    if (KeepsHistory()) {
        std::ranges::copy(std::array{picture.staticAreaOption, picture.staticAreaSubMode,
                                     picture.bHostStaticMap, picture.staticAreaValue,
                                     picture.staticAreaDeltaQp},
                          block.historyOptions);
        std::ranges::fill(block.historyWeights, 16); // a placeholder: all count alike
        size = sizeof(block);
    }
    hw::writeRecord(avc_block::at(mcpu::mbInput), block, size);

    if (!rc.bQPModOption) return;
    encoderDebug("    ======== features = 0x%08x \n", block.features);
    encoderDebug("    qpmod data offset = 0x%08x, feature offset = 0x%08x, validmb width = 0x%08x, "
                 "mbi stats size = %d \n",
                 int{offsetof(avc_block::MbInput, qpModData)}, 0,
                 int{offsetof(avc_block::MbInput, visible)},
                 int{offsetof(avc_block::MbInput, sliceCount)});
    hw::writeRecord(avc_block::qpModulationArea,
                    avc_block::QpModulationArea{qpModulation, common, {}});
}

void CAVCController::WriteDecisionBlocks(const Run& run, const avc_block::Common& common) const {
    const MIREL_TUNING_BLOCK& tuning =
        run.picture->bTuningBlock ? run.picture->TuningBlock : video.rc.TuningBlock;
    // The blocks come in zeroed and fill runs last, so whatever it leaves out is written as zero
    // and whatever it sets wins over the shared words.
    const auto write = [&]<typename Block>(mcpu::Id id, Block block, auto fill) {
        block.features = Features(run);
        block.common = common;
        fill(block);
        hw::writeRecord(avc_block::at(id), block);
    };
    write(mcpu::motionEst, avc_block::MotionEst{}, [&](auto& block) {
        block.staticAreas = qpModulation.staticAreas;
        block.MaxSubMbRectSize = video.MaxSubMbRectSize;
        block.counter = 3;
        std::ranges::copy(tuning.shared, block.tuning);
    });
    staticAreas.WriteFlags();
    write(mcpu::intraEst, avc_block::IntraEst{}, [&](auto& block) {
        block.MD_IntraOffset = video.rc.MD_IntraOffset;
        block.tuning = tuning;
        if (run.IsRestart()) block.restart = restartArea;
    });
    write(mcpu::modeDecision, avc_block::ModeDecision{}, [&](auto& block) {
        block.candidateRegisters = 0x40000000 | reg::avc::candidates.first;
        block.restrictsVectors = RestrictsVectors();
        for (std::uint32_t row = 0; block.restrictsVectors && row < std::size(block.candidates);
             ++row)
            std::ranges::copy(Candidates(*run.slice, row), block.candidates[row]);
        std::ranges::copy(tuning.shared, block.tuning);
        // This leaves the lambda alone; write still sends the record, with mvCount and the restart
        // words at zero.
        if (!run.IsRestart()) return;
        block.mvCount = savedMvCount;
        block.restart = restartArea;
    });
    write(mcpu::reconLuma, avc_block::ReconLuma{}, [](auto&) {});
    write(mcpu::reconChroma, avc_block::ReconChroma{},
          [&](auto& block) { block.halfSizeMap = video.rc.bLowerQP4MbEn != 0; });
    // A frame's runs fill one map.
    for (std::uint32_t i = 0; !run.IsRestart() && i < reg::avc::zeroCbpMap.count; ++i)
        hw::write(reg::avc::zeroCbpMap[i], 0);
}

void CAVCController::WriteCavlcBlock(const Run& run) const {
    avc_block::Cavlc block = {};
    // Without a slice writer the count stays zero, and the block carries just the one header added
    // below.
    if (pSliceWriter)
        block.preparedHeaderCount = prepSlicHeaderForCavlc(*run.slice, widthInMbs, heightInMbs,
                                                           *pSliceWriter, block.preparedHeaders);
    block.headerBits = GetSliceHeaderForFW(*run.slice, true, block.headerBytes, block.nalHeader);
    hw::writeRecord(avc_block::at(mcpu::cavlc), block);
}
