// The start of an H.265 run in the transcode stage. Its two units take the rows of coding tree
// blocks in turn, each into a buffer of its own.

#include "encoder/hevc/CHEVCController.h"

#include "encoder/print.h"
#include "encoder/window.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CScopedLock.h"

#include <algorithm>
#include <utility>

namespace reg = encoder_reg;
namespace dma = encoder_reg::dma;
namespace xc = encoder_reg::hevc_transcode;

namespace {

// Sizes go in as the header codes them, so a value named minus3 or minus2 isn't turned back into a
// size here. Comparing flags with 0 makes each a plain truth value, whatever number the header
// holds.
std::uint32_t sequenceWord(const HEVC_SEQUENCE_HEADER_PARAMS& sps) {
    namespace field = reg::hevc::sps;
    return field::chromaFormat(sps.chroma_format_idc) |
           field::minBlock(sps.log2_min_luma_coding_block_size_minus3) |
           field::blockDepth(sps.log2_diff_max_min_luma_coding_block_size) |
           field::minTransform(sps.log2_min_transform_block_size_minus2) |
           field::transformDepth(sps.log2_diff_max_min_transform_block_size) |
           field::interHierarchy(sps.max_transform_hierarchy_depth_inter) |
           field::intraHierarchy(sps.max_transform_hierarchy_depth_intra) |
           field::pcm(sps.pcm_enabled_flag != 0) |
           field::strongSmoothing(sps.strong_intra_smoothing_enabled_flag != 0);
}

// The merge field takes the real number of candidates: five_minus_max_num_merge_cand of 2 gives 3.
// Chroma QP offsets need the flags of both the picture and the slice.
std::uint32_t sliceWord(const HEVC_SLICE_HEADER_PARAMS& slice,
                        const HEVC_PICTURE_HEADER_PARAMS& pps, std::uint32_t qp) {
    namespace field = xc::slice;
    return field::saoLuma(slice.slice_sao_luma_flag != 0) |
           field::saoChroma(slice.slice_sao_chroma_flag != 0) | field::type(slice.slice_type) |
           field::mvdL1Zero(slice.mvd_l1_zero_flag != 0) | field::qp(qp) |
           field::mergeCandidates(5 - slice.five_minus_max_num_merge_cand) |
           field::cabacInit(slice.cabac_init_flag != 0) |
           field::chromaQpOffset(pps.chroma_qp_offset_list_enabled_flag &&
                                 slice.cu_chroma_qp_offset_enabled_flag);
}

} // namespace

// ProcessTranscodeStart calls this before it writes any setting of the run. The byte counts of
// both units are cleared after the two reset pulses, so the new run counts from zero.
void CHEVCController::ProcessTranscodeReset() {
    encoderDebug(" + CMIRELCommonController::ProcessTranscodeReset thread:%ld codec_type %d\n",
                 long{encoderTaskId()}, EncCommParams.codecType);
    hw::pulse(reg::reset::control, reg::reset::hevcTranscode);
    hw::pulse(reg::reset::control, reg::reset::hevcTranscodeDma);
    for (const std::uint32_t index : {0, 1})
        hw::write(xc::units[index] + xc::bytes, 0);
    encoderDebug(" - CMIRELCommonController::ProcessTranscodeReset\n");
}

/// Where the run's rows lie and go. A unit has half of the output's size.
StitchingJob CHEVCController::Stitching(const Run& run) const {
    const std::uint32_t size = OutputSize(*run.picture);
    // The third element of CodedBufferAux is used as a size, while the first two are the units'
    // buffer addresses. It caps each half, whatever size the output has.
    const std::uint32_t half = std::min(size / 2, video.CodedBufferAux[2]);
    // The output address follows output.used, so that field must be final before this is called.
    // The space left stops at 0 when more is used than the output holds, instead of wrapping
    // round. For slices, 68 picture rows with startRow 20 leave 48, and a run of 100 rows gives 48
    // / 2 = 24.
    return {.output = run.picture->sOutput.Coded + output.used,
            .source = {video.CodedBufferAux[0], video.CodedBufferAux[1]},
            .slices = std::min(run.rows, picHeightInMb - run.startRow) / 2,
            .outputSize =
                size - static_cast<std::uint32_t>(std::min<std::uint64_t>(size, output.used)),
            .sourceSize = {half, half}};
}

// The order matters: reset, settle where the output goes on, set up what the units share, then
// unit 0, then unit 1, whose setup starts the hardware. The stitching task is woken last.
void CHEVCController::ProcessTranscodeStart(void* record) {
    transcodeContext = static_cast<StageRecord*>(record)->context;
    const Run& run = runs[transcodeContext];
    const PICMGMT_OUTPUT& buffer = run.picture->sOutput;
    encoderDebug(" + CHEVCController::ProcessTranscodeStart thread:%ld contextID %d\n",
                 long{encoderTaskId()}, transcodeContext);
    ProcessTranscodeReset();
    if (run.IsRestart()) {
        // The distance to the next multiple of 64: an address of 100 gives 28, and 128 gives 0.
        output.bytes_to_be_removed = -(buffer.Coded + output.used) % 64;
        // The padding counts as used, so Stitching places the restarted output on the aligned
        // address and takes the padding off the space left.
        output.used += output.bytes_to_be_removed;
        encoderDebug(
            "restart transcode contextID %d bitstreamAddr 0x%08x, bytes_to_be_removed: %d\n",
            transcodeContext, static_cast<std::uint32_t>(buffer.Coded + output.used),
            output.bytes_to_be_removed);
    } else {
        // A run that isn't a restart forgets the saved slice word and state along with the used
        // bytes. A restart must keep them, as SetTranscodeCommon writes them back.
        output = {};
        rcStatsParam.bitsFromTranscode = 0;
        TakeOutput(*run.picture, transcodeContext);
    }

    StitchingArguments& stitching = *pStitchingPtr;
    // Cleared before the units start. Done later, it could wipe a flag that belongs to this run.
    stitching.flags.Clear();
    SetTranscodeCommon(run);
    // Bit 5 of verbose decides whether the setup of the two units prints. The earlier choice is
    // put back after them.
    const bool printed = std::exchange(encoderDebugPrints, video.verbose >> 5 & 1);
    SetTranscode(run, 0);
    SetTranscode(run, 1);
    encoderDebugPrints = printed;
    if (StitchesByTask()) {
        {
            // The job and the cancelled flag change together under the lock, so a reader that
            // holds it can't see a new job with an old flag. The lock is released before the
            // signal, so the woken task needn't wait for it.
            const CScopedLock lock(stitching.lock);
            stitching.job = Stitching(run);
            stitching.cancelled = false;
        }
        pellum::port::signal(stitching.start);
    }
    encoderDebug(" - CHEVCController::ProcessTranscodeStart\n");
}

void CHEVCController::SetTranscodeCommon(const Run& run) const {
    static constexpr hw::Word placement[] = {
        {0x11209C4, 0x3800010}, {0x1120A04, 0x3900010}, {0x11209C8, 0x2AC0004},
        {0x1120A08, 0x2B00004}, {0x1120B84, 0x3F00010}, {0x1120B88, 0x2CC0004},
        {0x11306C4, 0x1C80008}, {0x11306C8, 0x3750004}, {0x1130584, 0x1880010},
        {0x1130588, 0x35B0004}, {0x11305C4, 0x1980010}, {0x11305C8, 0x35F0004},
    };
    constexpr std::uint32_t flagBits = 0x3F; // below an offset or a stride
    // Four bytes for each tree block: 60 blocks take 240 bytes, rounded up to 256. A multiple of
    // 128 also leaves the six flag bits of the stride word at zero.
    const std::uint32_t lineSize = roundUp(4 * WidthInCtbs(), 128);
    for (const std::uint32_t channel : {dma::hevcNeighbourDataIn, dma::hevcNeighbourDataOut}) {
        hw::write(channel + dma::rowOffset, 0);
        hw::change(channel + dma::rowStride, ~flagBits, run.IsRestart() ? lineSize : 0);
        openChannel(channel, video.p_apsSrcNbrData, lineSize);
    }
    hw::writeAll(placement);
    for (std::uint32_t k = 0; k < dma::hevcEntropyIn.count; ++k) {
        const std::uint32_t channel = dma::hevcEntropyIn[k];
        encoderDebug("HEVC:: encoder_addr_entropy[%d][%d]:%08x\n", k, transcodeContext,
                     run.entropy[k]);
        openChannel(channel, run.entropy[k], video.p_apsCavlcSize[k][transcodeContext]);
        // Each context has its own offset word, four bytes apart, so context 2 has the one at 8.
        // The mask spares the six flag bits.
        hw::clear(channel + dma::contextOffset + 4 * transcodeContext, ~flagBits);
    }
    hw::set(reg::common::interruptEnable, reg::common::done::hevcTranscode);
    // A restart goes on from the saved slice word and state. They must be in the second unit
    // before SetTranscode reads its slice word and keeps part of it.
    if (!run.IsRestart()) return;
    hw::write(xc::units[1] + xc::sliceWord, output.sliceWord);
    hw::writeWords(xc::units[1] + xc::state.first, output.state);
}

/// The second unit comes last, and starts both.
void CHEVCController::SetTranscode(const Run& run, std::uint32_t index) const {
    // Bits 8 to 24. The bits outside them survive from the word that the unit already holds.
    constexpr std::uint32_t sliceFields = 0x1FFFF00;
    const HEVC_SLICE_HEADER_PARAMS& slice = *run.slice;
    const std::uint32_t unit = xc::units[index], channel = dma::hevcBitstream[index];
    const StitchingJob buffers = Stitching(run);
    encoderDebug("+ CHEVCController::SetTranscode xc_index:%d\n", index);
    hw::write(unit + xc::gate, 0);
    hw::write(unit + xc::pictureSize, picSizeInMbs);
    encoderDebug("HEVC_XCCONFIG0_PICSIZE + %x: %x\n", unit - xc::units[0], picSizeInMbs);
    hw::write(unit + xc::sequence, sequenceWord(sps));
    hw::write(unit + xc::picture, PictureWord(pps.cu_qp_delta_enabled_flag));
    hw::write(unit + xc::referenceCounts, ReferenceCountsWord(slice));
    hw::write(unit + xc::bitDepth, BitDepthWord());

    encoderDebug("HEVC:: curr_bitstream_addr_dst:%08x\n",
                 static_cast<std::uint32_t>(buffers.output));
    encoderDebug("HEVC:: tmp_bitstream_addr_dst[%d]:%08x\n", index, video.CodedBufferAux[index]);
    hw::write(channel + 0x24, 0);
    openChannel(channel, video.CodedBufferAux[index], buffers.sourceSize[index]);
    // A 52nd of the output size, rounded down to a multiple of 64: 1000000 gives 19230, then
    // 19200.
    hw::write(channel + dma::threshold, OutputSize(*run.picture) / 52 & 0x7FFFFC0);
    // Rows are counted in steps of two here, which is why Stitching halves its row count. A
    // startRow of 8 gives 8 to unit 0 and 10 to unit 1.
    hw::write(unit + xc::firstRow, run.startRow + 2 * index);

    const std::uint32_t kept = hw::read(unit + xc::sliceWord) & ~sliceFields;
    const bool hasSingleRows = slice.rowsPerSlice == 1 || slice.rowsPerSegment == 1;
    // Unit 0 gets just the single-row flag on top of the kept bits. The slice's fields go to unit
    // 1.
    hw::write(unit + xc::sliceWord, kept | xc::slice::singleRows(hasSingleRows) |
                                        (index == 1 ? sliceWord(slice, pps, run.qp) : 0));
    hw::set(unit + xc::control, reg::transcode::positionsReady);
    hw::set(unit + xc::control, reg::transcode::sizesReady);
    hw::write(unit + xc::gate, 0);
    // By now the earlier call has set up unit 0. If unit 1 were set up first, the hardware would
    // start while unit 0 still lacked this run's settings.
    if (index == 1) {
        hw::write(reg::common::hevcTranscodeStart,
                  reg::common::start::run(1) | reg::common::start::context(transcodeContext));
        hw::write(xc::units[0] + xc::sourceGo, reg::go);
        hw::write(xc::units[1] + xc::sourceGo, reg::go);
        encoderDebug("HEVC:: XC SourceGo.all %d\n", reg::go);
    }
    encoderDebug("- CHEVCController::SetTranscode\n");
}
