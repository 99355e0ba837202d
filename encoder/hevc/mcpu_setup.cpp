// What the sub-processors and the stages that they serve are told before an H.265 run.

#include "encoder/hevc/CHEVCController.h"

#include "arch/saturate.h"
#include "encoder/print.h"
#include "encoder/window.h"

#include <algorithm>

namespace reg = encoder_reg;
namespace mcpu = encoder_reg::mcpu;

namespace {

// A flag and the position it takes in a 32-bit word. The place must stay below 32, as a wider
// shift is undefined for this type.
struct Bit {
    std::uint32_t place;
    bool isSet;
};
// Each set flag is shifted to its place and ORed in, so {0, true}, {1, false}, {3, true} gives
// 0b1001, or 9. Places that the list leaves out stay 0, and the order of entries doesn't matter.
constexpr std::uint32_t bits(std::initializer_list<Bit> all) {
    std::uint32_t word = 0;
    for (const Bit& bit : all)
        word |= std::uint32_t{bit.isSet} << bit.place;
    return word;
}

/// The input stage has the thresholds of variance once more, for the blocks that it judges alone.
void generateQpLutVarForHardware(const HevcQpModulation::Choice& choice) {
    // Sixteen 32-bit words from 0x1170140 end just where the eight high ones start, at 0x1170180.
    constexpr reg::Array low{0x1170140, 16}, high{0x1170180, 8};
    // Cuts to the lower 20 bits and does not clamp: 0x123456 would arrive as 0x23456.
    const auto narrow = [](std::int32_t threshold) { return asWord(threshold) & 0xFFFFF; };
    hw::write(reg::input::meanVariance, choice.avgVar & 0xFFFFF);
    // Entries from lowCount on are written as 0, so that a shorter list doesn't leave thresholds
    // of an earlier frame in the registers.
    for (std::uint32_t i = 0; i < low.count; ++i)
        hw::write(low[i], i < choice.lowCount ? narrow(choice.thresholds.listA[i]) : 0);
    // The high list has no count of its own; all eight entries are taken from listB.
    for (std::uint32_t i = 0; i < high.count; ++i)
        hw::write(high[i], narrow(choice.thresholds.listB[i]));
}

/// 1 is from full to video range and 2 the reverse; anything else leaves the samples alone.
void setRangeConversion(std::uint32_t mode, std::uint32_t sourceDepth) {
    // Rows are chosen by mode, columns by source depth of 8, 10 and 12 bits. For example,
    // full-range 8-bit white goes 255 * 3517 / 4096 + 16 = about 235, and the second row brings it
    // back as (235 - 16) * 4769 / 4096 = about 255.
    static constexpr struct {
        std::int32_t luma, chroma; // 4096 stands for 1
        std::int32_t added, taken; // after and before scaling
    } conversions[2][3] = {
        {{3517, 3598, 16, 0}, {3507, 3587, 64, 0}, {3504, 3584, 256, 0}},
        {{4769, 4662, 0, -16}, {4783, 4676, 0, -64}, {4786, 4680, 0, -256}},
    };
    // A scale word of 0 lacks the high bit that the line for real conversions sets in both halves.
    // The offsets keep their old values here.
    if (mode != 1 && mode != 2) return hw::write(reg::input::rangeScale, 0);
    // Depth 12 takes column 2, depth 10 column 1, and whatever else column 0, where the
    // comparison's false becomes 0. The check above keeps mode - 1 within the two rows.
    const auto& it = conversions[mode - 1][sourceDepth == 12 ? 2 : sourceDepth == 10];
    // Luma sits in the lower half and chroma in the upper, each with its top bit set. The factors
    // are below 0x8000, so they can't run into that bit: 3517 and 3598 give 0x8E0E8DBD.
    hw::write(reg::input::rangeScale, asWord(it.luma) | asWord(it.chroma) << 16 | 0x80008000);
    // Both offsets are 11-bit two's complement, which is why they are masked before the shift: -16
    // becomes 0x7F0, and without the mask its sign bits would spill over the rest of the word. The
    // two registers get the same word.
    hw::fill(reg::input::rangeOffsets, 2, (it.added & 0x7FFu) | (it.taken & 0x7FFu) << 16);
}

// Height comes first in the initializer, then width; swapping them would compile and give the
// sub-processors a turned frame.
hevc_block::Size sizeOf(const ValidArea& valid) {
    return {valid.heightIn8Pixels, valid.widthIn8Pixels};
}

} // namespace

// Puts the sub-processors in bypass and starts the hardware stages by direct register writes. The
// input stage gets mode 0 here, whereas SetInputStage gives it mode 2.
void CHEVCController::ConfigureNoMCPUs(const Run& run) const {
    using enum mcpu::Id;
    encoderDebug("+ CHEVCController::ConfigureNoMCPUs\n");
    hw::set(reg::input::control, 2);
    hw::set(reg::input::start, 2);
    hw::write(reg::input::mode, 0);
    for (const auto unit : {seb5, mbInput, md5, rcr5, bef5, seb5, motionEst})
        hw::write(mcpu::units[unit].registers + mcpu::control, mcpu::bypass);
    // The motion stage's source is started for intra frames too; the units that search in
    // references follow below for the other frames.
    if (bNoMcpuMode) hw::write(reg::motion::sourceGo, reg::go);
    // An intra frame has no motion search, so the low-resolution search and the motion units are
    // left alone. Each motion unit has two go registers, at 0x4100 and 0x8100 from its base.
    if (bNoMcpuMode && !run.IsIntra()) {
        hw::write(reg::lrme::sourceGo, reg::go);
        for (const std::uint32_t unit : MotionUnits())
            for (const std::uint32_t offset : {0x4100, 0x8100})
                hw::write(unit + offset, reg::go);
    }
    // These starts don't depend on bNoMcpuMode or on the frame type, and they come after the
    // bypass has been written.
    for (const std::uint32_t stage :
         {mcpu::inputGo, 0x1330200u, 0x1370200u, 0x1390200u, 0x13D0200u})
        hw::write(stage, reg::go);
    encoderDebug("- CHEVCController::ConfigureNoMCPUs\n");
}

// Fills the data blocks that the sub-processors read for this run. The order matters: the QP
// modulation and static areas are chosen first, because the input stage and most block writers
// read the results from members, not from arguments.
void CHEVCController::ConfigureMCPUs(const Run& run) {
    using enum mcpu::Id;
    encoderDebug("+ CHEVCController::ConfigureMCPUs\n");
    if (!bNoMcpuMode) {
        // The gates are opened before the data blocks are written further down. In bNoMcpuMode
        // they are not touched, but the blocks are still written.
        for (const auto unit : {mbInput, motionEst, md5, rcr5, bef5, seb5})
            hw::write(mcpu::units[unit].gate, 1);
        hw::write(reg::reconstruction::gate, 1);
        // The transcode units go the other way: their gates get 0 while those above get 1.
        for (std::uint32_t i = 0; i < reg::hevc_transcode::units.count; ++i)
            hw::write(reg::hevc_transcode::units[i] + reg::hevc_transcode::gate, 0);
    }
    encoderDebug("======= slice per frame = %d, slices_map_rows[255] = %d \n", run.sliceCount,
                 run.slice->slices_map_rows[255]);
    encoderDebug("mbinputMem.sliceInsertionCtuNum %d\n", run.slice->sliceInsertionCtuNum);
    // A restart keeps the choice already stored in qpModulation and staticAreas. Choosing again
    // would run the pass's modulation a second time for the same frame and could overwrite the
    // host's thresholds.
    if (!run.IsRestart()) ChooseQpModulation(run);
    SetInputStage(run);

    // Computed once and copied into each block, so that all the sub-processors work from the same
    // feature words.
    const hevc_block::Head head = Features(run);
    encoderDebug("    ======== features = 0x%08x \n", head.features);
    encoderDebug("    qpmod data offset = 0x%08x, feature offset = 0x%08x, validmb width = 0x%08x, "
                 "mbi stats size = %d \n",
                 std::uint32_t{offsetof(hevc_block::MbInput, thresholds)},
                 std::uint32_t{offsetof(hevc_block::MbInput, head)}, valid.widthInMb,
                 int{sizeof(hevc_block::MbInput)});
    WriteMbInputBlock(run, head);
    WriteMotionEstBlock(run, head);
    WriteDecisionBlocks(run, head);
    // Needs the choice of this frame from staticAreas, and the map is written before the entropy
    // block completes the set-up. Without static areas the state in the sub-processor isn't
    // exchanged.
    if (LowersStaticAreas()) {
        staticAreas.WriteMap();
        ExchangeRcrState();
    }
    // This sub-processor gets the two feature words and nothing else.
    hw::writeRecord(mcpu::units[bef5].data, head);
    WriteEntropyBlock(run, head);
    encoderDebug("- CHEVCController::ConfigureMCPUs\n");
}

// --- QPs within the frame ---

StaticAreaMaps::Frame CHEVCController::StaticAreaFrame(const Run& run) const {
    // Static areas and QP modulation both work from this one description, so they see the same QP
    // and the same history. There is no history to use for encode order 0 or for a picture marked
    // bFirstFrame, and hasStatistics is false for both.
    const auto& [frame, references] = EncCommParams.contexts[pipeContext];
    return {.picture = *run.picture,
            .info = frame,
            .sliceType = run.slice->slice_type,
            .isReference = !references.nonReference,
            .pass = EncCommParams.lookAheadPassRcIndex,
            .hasStatistics = run.encodeOrder != 0 && !run.picture->bFirstFrame,
            .encodeOrder = run.encodeOrder,
            .qp = static_cast<std::int32_t>(run.qp),
            .previousQp = static_cast<std::int32_t>(CurrentPass().previousQp)};
}

/// None where the host chooses the QPs.
const PassState* CHEVCController::RateControlPass() const {
    // Callers must handle null. They fall back to a data rate level and complexity of 0, and to
    // the QP limits 0 and 51.
    return ManagesPictures() ? &rateControl->Pass(EncCommParams.lookAheadPassRcIndex) : nullptr;
}

// Sets the members that the input stage and the block writers read later. It changes state that
// outlives the frame, in staticAreas, in the pass's modulation and in hostThresholds.
void CHEVCController::ChooseQpModulation(const Run& run) {
    const StaticAreaMaps::Frame frame = StaticAreaFrame(run);
    // Called with the switch off as well, because the motion and decision blocks read Chosen() in
    // either case.
    staticAreas.Choose(frame, LowersStaticAreas());
    const PassState* const rate = RateControlPass();
    Pass& pass = CurrentPass();
    const bool takesThresholds = video.rc.bEnableQPModRefresh != 0;
    // The host's lists are kept between frames: a picture without bRefreshData goes on with the
    // last ones it sent.
    if (takesThresholds && run.picture->bRefreshData) {
        std::ranges::copy(run.picture->refreshLower, hostThresholds.listA);
        std::ranges::copy(run.picture->refreshHigher, hostThresholds.listB);
    }
    // The pressure level counts only with both rate control and bDataRateLimit; otherwise it is 0.
    // Complexity is narrowed to 32 bits by saturation, so a huge value can't wrap round to a small
    // one.
    qpModulation = pass.modulation.Choose(
        {.switches = switches,
         .valid = valid,
         .picture = *run.picture,
         .qp = frame.qp,
         .previousQp = frame.previousQp,
         .qpBdOffset = static_cast<std::int32_t>(QpBdOffset()),
         .isIntra = run.IsIntra(),
         .hasStatistics = frame.hasStatistics,
         .hostThresholds = takesThresholds ? &hostThresholds : nullptr,
         .dataRateLevel = rate && video.bDataRateLimit ? rate->pressureLevel : 0,
         .intraBlocks = pass.intraCount,
         .complexity = rate ? arch::saturate<std::uint32_t>(rate->complexity) : 0});
}

// Must run after ChooseQpModulation, whose thresholds it loads. On a restart it loads the stored
// ones again.
void CHEVCController::SetInputStage(const Run& run) const {
    if (switches.enable_qp_mod && !video.rc.bEnableQPModRefresh) {
        // The QP goes in the upper half: QP 30 gives 0x001E8000. With thresholds from the host
        // this write and the table are skipped.
        hw::write(reg::input::qp, run.qp << 16 | 0x8000);
        generateQpLutVarForHardware(qpModulation);
    }
    // Writes the same register as above, so with both options on this value is the one that stays,
    // while the variance table remains loaded.
    if (video.rc.bQPModOption) hw::write(reg::input::qp, run.qp << 16 | 0x9904);

    // From the source's depth, range and chroma format to the stream's.
    const std::uint32_t depth = video.input_bitdepth & 0xFF;
    // A word other than 0 is needed just where depths differ: 10-bit source to an 8-bit stream
    // gives 0x22, 8-bit source to a deep stream 0x11. Other pairs, a 12-bit source among them,
    // give 0.
    hw::write(reg::input::depths, depth == 10 && !IsDeep() ? 0x22
                                  : depth == 8 && IsDeep() ? 0x11
                                                           : 0);
    // The mode is in bits 5 and 6 of FormatWord: 0x40 gives 2, the conversion to full range.
    // Values 0 and 3 switch it off.
    setRangeConversion(video.FormatWord >> 5 & 3, depth);
    // chroma_format_idc 1 is 4:2:0. Input formats 2 and 3 then become register values 4 and 5; a
    // stream of another chroma format gets 0.
    const bool subsamples = sps.chroma_format_idc == 1 && (inputFormat == 2 || inputFormat == 3);
    hw::write(reg::input::subsampling, subsamples ? inputFormat + 2 : 0);
    hw::write(reg::input::mode, 2);
    hw::set(reg::input::control, 2);
    hw::write(reg::loop_filter::sourceGo, reg::go);
}

// --- the blocks ---

bool CHEVCController::HasSubWindow() const {
    // A size of 0 means that none was given and counts as the whole coded size. A visible height
    // of 1080 in a coded height of 1088 differs.
    const auto differs = [](std::uint32_t size, std::uint32_t coded) {
        return size != 0 && size != coded;
    };
    return video.visible_offx != 0 || video.visible_offy != 0 ||
           differs(video.visible_width, sps.pic_width_in_luma_samples) ||
           differs(video.visible_height, sps.pic_height_in_luma_samples);
}

// Packs the switches into two words, the general features first and those of QP modulation second.
// The places are a contract with the sub-processors, so a switch can't be moved on this side
// alone.
hevc_block::Head CHEVCController::Features(const Run& run) const {
    const MIREL_PICMGMT_PARAMS& picture = *run.picture;
    const MIREL_FW_RC_PARAMS& rc = video.rc;
    // Reads one bit of the mask; its number there isn't the place it gets below. Mask bit 2, for
    // instance, ends in place 7.
    const auto selects = [&](std::uint32_t bit) {
        return (video.EnableSelStatsFlags >> bit & 1) != 0;
    };
    // Own firmware data sets bit 3 of the second word and also holds back bit 10, even if deRQPMod
    // is on.
    const bool isReduced = picture.bOwnFirmwareData != 0;
    // Some bits join several conditions: bit 4 needs a P slice besides its mask bit, and bit 1 is
    // set for MaxMvsPer2Mb of 16 but not 17. In the second word, LowersStaticAreas sets both 6 and
    // 14, which must stay equal.
    return {bits({{0, rc.bEnableLamdaMod != 0},
                  {1, video.MaxMvsPer2Mb - 1 < 16},
                  {2, video.MdOption != 0},
                  {3, HasSubWindow()},
                  {4, selects(0) && run.slice->slice_type == SLICE_TYPE_P},
                  {6, video.bFeatureOption != 0},
                  {7, selects(2)},
                  {8, video.bSkipThrdEn != 0},
                  {mcpu::noIntraInInterSlices.first, video.disable_intra_mode != 0},
                  {10, selects(3)},
                  {11, RowsPerMapEntry() != 1},
                  {13, IsDeep()},
                  {14, picture.featureOptions[0] != 0},
                  {15, picture.codingMode == 3},
                  {16, picture.featureOptions[2] != 0},
                  {17, picture.featureOptions[1] != 0},
                  {19, picture.passSelector != PASS_ONLY}}),
            bits({{0, switches.enable_qp_mod},
                  {1, rc.bEnableQPModChroma != 0},
                  {2, video.bEnableFwOverride != 0},
                  {3, isReduced},
                  {6, LowersStaticAreas()},
                  {7, switches.bFlatAreaLowQpEn},
                  {8, switches.bExtremeLumaQPModEn},
                  {9, switches.vQPMod},
                  {10, switches.deRQPMod && !isReduced},
                  {11, rc.bQPModOption != 0},
                  {13, switches.faQPModOption},
                  {14, LowersStaticAreas()},
                  {15, !IsDeep() && !video.MdOption && (video.LrmeFlags[1] || !valid.cropped)}})};
}

// Takes the thresholds and flat-area values from qpModulation, so on a restart it repeats those of
// the earlier choice with the QP of this run.
void CHEVCController::WriteMbInputBlock(const Run& run, hevc_block::Head head) const {
    const HevcQpModulation::Choice& chosen = qpModulation;
    const hevc_block::MbInput mbinputMem = {.head = head,
                                            .sliceInsertionCtuNum = run.slice->sliceInsertionCtuNum,
                                            .thresholds = chosen.thresholds,
                                            .avgVar = chosen.avgVar,
                                            .qp = run.qp,
                                            .diff_cu_qp_delta_depth = pps.diff_cu_qp_delta_depth,
                                            .deRingingStrength = chosen.deRingingStrength,
                                            .qpBdOffset = QpBdOffset(),
                                            .valid = sizeOf(valid),
                                            .isFlat = chosen.isFlat,
                                            .lowThresholdAtFlatIndex =
                                                chosen.lowThresholdAtFlatIndex,
                                            .flatQpGap = chosen.flatQpGap,
                                            .flatThreshold = chosen.flatThreshold,
                                            .flatIndex = chosen.flatIndex,
                                            .flatAreaQp = chosen.initFlatAreaQP,
                                            .zeroVarianceClass = chosen.zeroVarianceClass,
                                            .lowVarianceFactor = chosen.lowVarianceFactor,
                                            .hwVersion = hwVersion,
                                            .sliceCount = run.sliceCount};
    hw::writeRecord(mcpu::units[mcpu::mbInput].data, mbinputMem);
    // With one slice and working sub-processors the map isn't sent, and its place keeps what was
    // there. WriteEntropyBlock uses the same condition for its own copy.
    if (run.sliceCount > 1 || bNoMcpuMode)
        hw::writeRecord(mcpu::sliceMap.first, run.slice->slices_map_rows);
}

void CHEVCController::WriteMotionEstBlock(const Run& run, hevc_block::Head head) const {
    const HevcQpModulation::Choice& chosen = qpModulation;
    const StaticAreaMaps::Lowering& lowering = staticAreas.Chosen();
    // Signed, since qp - 10 may fall below 0: QP 4 with offset 0 gives -6, which the clamp below
    // lifts to 0. Unsigned it would wrap and end at the upper limit.
    const auto qp = static_cast<std::int32_t>(run.qp),
               offset = static_cast<std::int32_t>(QpBdOffset());
    const PassState* const rate = RateControlPass();
    // Without bFlatAreaLowQpEn the flat limit is ten below the QP, within offset to offset + 20:
    // with offset 0, QP 26 gives 16 and QP 35 gives 20. The static limit is five above the
    // reference QP but no higher than the frame's: 20 and 30 give 25. fitsUltraHd allows 480 by
    // 272 units of 8 pixels, that is 3840 by 2176.
    hevc_block::MotionEst meMem = {
        .head = head,
        .numFPCPUCand = video.numFPCPUCand,
        .hwVersion = hwVersion,
        .qpBdOffset = QpBdOffset(),
        .deRingingLevel = chosen.deRingingLevel,
        .unpredictabilityClass = chosen.unpredictabilityClass,
        .zeroVarianceQP = chosen.zeroVarianceQP,
        .initFlatAreaQP = chosen.initFlatAreaQP,
        .varianceOffset = chosen.varianceOffset,
        .flatMbMinQp = chosen.flatMbMinQp,
        .chromaMappedQp = chosen.chromaMappedQp,
        .qp = run.qp,
        .staticReferenceQp = lowering.referenceQp,
        .flatQpLimit = switches.bFlatAreaLowQpEn ? chosen.initFlatAreaQP
                                                 : std::clamp(qp - 10, offset, offset + 20),
        .isCropped = valid.cropped,
        .partialMacroblocks = valid.partialMacroblocks,
        .validWidthInMb = valid.widthInMb,
        .validHeightInMb = valid.heightInMb,
        .frameType = run.picture->sFrameInfo.frameType,
        .hostStaticValue = lowering.hostValue,
        .mapMode = lowering.mapMode,
        .isHalfSizeMap = staticAreas.IsHalfSize(),
        .LowerDeltaQP = lowering.LowerDeltaQP,
        .valid = sizeOf(valid),
        .refinesDecision = !run.picture->bPlainDecision,
        .staticQpLimit = std::min(lowering.referenceQp + 5, qp),
        .fitsUltraHd = valid.widthIn8Pixels < 481 && valid.heightIn8Pixels < 273,
        .regions = regions,
        .softMaxQp = rate ? rate->curMaxQp : 51,
        .softMinQp = rate ? rate->curMinQp : 0,
        .mapWidth = staticAreas.MapWidth(),
        .loweredTotal = lowering.loweredTotal};

    // The box that encloses all regions. Left and top start just past the frame's middle count of
    // 8-pixel units, 121 for a width of 1920, so that a region's smaller coordinate replaces them.
    // With no regions they keep that start value.
    auto& [left, top, right, bottom] = meMem.regionBox;
    left = static_cast<std::int32_t>(valid.widthIn8Pixels / 2 + 1);
    top = static_cast<std::int32_t>(valid.heightIn8Pixels / 2 + 1);
    // The first regions.count blocks are valid; the count must not exceed the array, as first()
    // has that as a precondition.
    for (const sKESTORect_blk& region : std::span(regions.blocks).first(regions.count)) {
        left = std::min(left, region.iX0), top = std::min(top, region.iY0);
        right = std::max(right, region.iX1), bottom = std::max(bottom, region.iY1);
    }
    hw::writeRecord(mcpu::units[mcpu::motionEst].data, meMem);
}

void CHEVCController::WriteDecisionBlocks(const Run& run, hevc_block::Head head) const {
    // Here 0 is replaced by the coded size, in line with HasSubWindow, which treats 0 as no
    // difference.
    const auto orCoded = [](std::uint32_t size, std::uint32_t coded) {
        return size ? size : coded;
    };
    // A start at 0 or at a multiple of contextHeight counts as the full height. With a height of
    // 68, start rows 0 and 136 give 68 and so 34 CTB rows, while 20 gives 10. contextHeight must
    // not be 0.
    const std::uint32_t rows =
        run.startRow % run.contextHeight == 0 ? run.contextHeight : run.startRow;
    hw::writeRecord(
        mcpu::units[mcpu::md5].data,
        hevc_block::Md5{.McpuOption = video.McpuOption,
                        .visible = {video.visible_offx, video.visible_offy,
                                    orCoded(video.visible_width, sps.pic_width_in_luma_samples),
                                    orCoded(video.visible_height, sps.pic_height_in_luma_samples)},
                        .valid = sizeOf(valid),
                        .mapMode = staticAreas.Chosen().mapMode,
                        .zeroVarianceClass = qpModulation.zeroVarianceClass,
                        .qp = run.qp,
                        .refinesDecision = !run.picture->bPlainDecision,
                        .head = head,
                        .contextCtbRows = rows / 2,
                        .qpBdOffset = QpBdOffset()});
    // Map size and accumulation come from staticAreas, so its choice for the frame has to be made
    // before.
    hw::writeRecord(mcpu::units[mcpu::rcr5].data,
                    hevc_block::Rcr5{.head = head,
                                     .sliceType = run.slice->slice_type,
                                     .accumulatesMap = staticAreas.AccumulatesMap(),
                                     .valid = sizeOf(valid),
                                     .isHalfSizeMap = staticAreas.IsHalfSize(),
                                     .mapWidth = staticAreas.MapWidth()});
}

// Slice layout for entropy coding. The row range comes from the run, the rows per slice and per
// segment from the slice header.
void CHEVCController::WriteEntropyBlock(const Run& run, hevc_block::Head head) const {
    constexpr std::uint32_t block = mcpu::units[mcpu::seb5].data;
    const HEVC_SLICE_HEADER_PARAMS& slice = *run.slice;
    hw::writeRecord(block, hevc_block::Seb5{.valid = sizeOf(valid),
                                            .sliceInsertionCtuNum = slice.sliceInsertionCtuNum,
                                            .rowsPerSlice = slice.rowsPerSlice,
                                            .rowsPerSegment = slice.rowsPerSegment,
                                            .rows = run.rows,
                                            .startRow = run.startRow,
                                            .head = head,
                                            .sliceCount = run.sliceCount});
    // The map lies directly behind the record, so its address moves with the size of Seb5; a field
    // added there must be matched by the reader of this block.
    if (run.sliceCount > 1 || bNoMcpuMode)
        hw::writeRecord(block + sizeof(hevc_block::Seb5), slice.slices_map_rows);
}

/// The state stays in the sub-processor until another client needs the place.
void CHEVCController::ExchangeRcrState() {
    constexpr reg::Array state = hevc_block::rcrState;
    // The last state loaded was this controller's own, and the copy in the sub-processor is newer
    // than the buffer. Loading again would lose its progress.
    if (g_LastBlkSSDBuffer == pBlkSsdBuffers.get()) return;
    // The previous client's state is saved before it is overwritten. Null means that no one has
    // loaded any yet. The recorded buffer must still exist at this point and hold state.count
    // words.
    if (g_LastBlkSSDBuffer) hw::readWords(state.first, {g_LastBlkSSDBuffer, state.count});
    hw::writeWords(state.first, {pBlkSsdBuffers.get(), state.count});
    // Recorded last, since the save above needs the previous owner.
    g_LastBlkSSDBuffer = pBlkSsdBuffers.get();
}
