// An H.264 run in the transcode stage, which makes the bytes of the stream.

#include "encoder/avc/CAVCController.h"

#include "encoder/control/MappedMemory.h"
#include "encoder/print.h"
#include "encoder/window.h"

#include <algorithm>
#include <utility>

namespace reg = encoder_reg;
namespace dma = encoder_reg::dma;
namespace unit = encoder_reg::avc_transcode;

// Resets the unit and its DMA and clears the byte counter, so that ProcessTranscodeDone() reads
// the size of the latest run alone and can add it to the frame's total.
void CAVCController::ProcessTranscodeReset() {
    encoderDebug(" + CMIRELCommonController::ProcessTranscodeReset thread:%ld codec_type %d\n",
                 long{encoderTaskId()}, EncCommParams.codecType);
    hw::pulse(reg::reset::control, reg::reset::avcTranscode);
    hw::pulse(reg::reset::control, reg::reset::avcTranscodeDma);
    hw::write(unit::bytes, 0);
    encoderDebug(" - CMIRELCommonController::ProcessTranscodeReset\n");
}

// Starts the stage for the run in the record's context. transcodeContext stays set until the next
// start, and ProcessTranscodeDone() finds its run by it. A frame's first run clears the totals in
// `output`, while a restart goes on behind the bytes already written.
void CAVCController::ProcessTranscodeStart(void* record) {
    transcodeContext = static_cast<StageRecord*>(record)->context;
    const Run& run = runs[transcodeContext];
    const PICMGMT_OUTPUT& buffer = run.picture->sOutput;
    encoderDebug(" + CAVCController::ProcessTranscodeStart thread:%ld contextID %d\n",
                 long{encoderTaskId()}, transcodeContext);
    ProcessTranscodeReset();
    if (run.IsRestart()) {
        // The channel begins at multiples of 64.
        output.bytes_to_be_removed = -(buffer.Coded + output.used) % 64;
        // With the buffer at 0x1000 and 100 bytes used, 28 bytes of padding move the address to
        // 0x1080. They count in `used`, which is a position in the buffer, but not in `bytes`,
        // which is the length of the stream.
        output.used += output.bytes_to_be_removed;
        encoderDebug(
            "restart transcode contextID %d bitstreamAddr 0x%08x, bytes_to_be_removed: %d\n",
            transcodeContext, buffer.Coded + output.used, output.bytes_to_be_removed);
    } else {
        output = {};
        rcStatsParam.bitsFromTranscode = 0;
        TakeOutput(*run.picture, transcodeContext);
    }
    // Bit 5 of the verbosity decides whether SetTranscode() prints. The former setting comes back
    // right after it.
    const bool printed = std::exchange(encoderDebugPrints, video.verbose >> 5 & 1);
    SetTranscode(run);
    encoderDebugPrints = printed;
    encoderDebug(" - CAVCController::ProcessTranscodeStart\n");
}

// Sets up the channels and registers for a run and starts the unit. The order matters: the
// channels are opened and the interrupt is enabled before the start is written, and the go for the
// source comes last, so the unit finds everything in place.
void CAVCController::SetTranscode(const Run& run) const {
    static constexpr hw::Word fixed[] = {
        {0x12EA108, 1},         {0x12EA10C, 1},         {0x1120B44, 0x3E00010},
        {0x1120B48, 0x2C80004}, {0x1130544, 0x1780010}, {0x1130548, 0x3570004},
        {0x1130684, 0x1C00008}, {0x1130688, 0x3710004},
    };
    const bool isCabac = pps.entropy_coding_mode_flag != 0;
    encoderDebug("+ CAVCController::SetTranscode\n");
    hw::writeAll(fixed);
    hw::writeWords(reg::avc::transcodeCopy, run.words);

    for (const std::uint32_t channel : {dma::avcNeighbourDataIn, dma::avcNeighbourDataOut}) {
        hw::write(channel + dma::rowOffset, run.startRow << 6);
        // 45 macroblocks take 56 * 45 = 2520, rounded up to 2560.
        openChannel(channel, video.p_apsSrcNbrData, roundUp(56 * widthInMbs, 64));
        // Comes after openChannel() so that 0 is the last value written here. CAVLC runs without
        // these two channels.
        if (!isCabac) hw::write(channel, 0);
    }
    for (std::uint32_t k = 0; k < dma::avcEntropyIn.count; ++k) {
        const std::uint32_t channel = dma::avcEntropyIn[k];
        encoderDebug("AVC:: encoder_addr_entropy[%d][%d]:%08x\n", k, transcodeContext,
                     run.entropy[k]);
        // The entropy channels have their own places, a fixed step apart: k = 1 gives 0x3500010
        // here and 0x2A00004 below.
        hw::write(channel + dma::placement, 0x3400010 + (k << 20));
        hw::write(channel + dma::placement2, 0x29C0004 + (k << 18));
        hw::write(channel + dma::contextCount + 4 * transcodeContext, 0);
        openChannel(channel, run.entropy[k], video.p_apsCavlcSize[k][transcodeContext]);
    }
    const std::uint32_t size = OutputSize(*run.picture),
                        address = run.picture->sOutput.Coded + output.used;
    encoderDebug("AVC:: curr_bitstream_addr_dst:%08x\n", address);
    // The channel gets what is left of the buffer. The minimum keeps the difference at 0 when
    // padding has already gone past the end, where the unsigned result would otherwise wrap to a
    // huge size.
    openChannel(dma::avcBitstream, address, size - std::min(size, output.used));
    encoderDebug("AVC:: enc_params->entropy_coding_mode %d\n", pps.entropy_coding_mode_flag);

    // Enabled before the start, so that the end of a very short run can't be missed.
    hw::set(reg::common::interruptEnable, reg::common::done::avcTranscode);
    hw::write(unit::mode, unit::cabac(isCabac) | 2);
    hw::set(unit::control, reg::transcode::positionsReady);
    hw::write(reg::common::avcTranscodeStart,
              reg::common::start::run(1) | reg::common::start::context(transcodeContext));
    hw::write(unit::sourceGo, reg::go);
    encoderDebug("AVC:: Transcode SourceGo.all %d\n", reg::go);
    encoderDebug("- CAVCController::SetTranscode\n");
}

/// The standard bounds a picture's bins by its bytes. The host pads a picture that has too many.
std::uint32_t CAVCController::CabacZeroWords(bool frameDone) {
    // Without CABAC there are no bins to check.
    if (pps.entropy_coding_mode_flag == 0 || video.bDisableBinCountsInNALunitCheck) return 0;
    // Bins add up over the runs of a frame, as `bytes` does, so both sides of the comparison cover
    // the same part of the picture.
    output.bins += hw::read(unit::bins);
    const std::uint32_t rawMbBits =
        16 * MBChromaStride(sps.chroma_format_idc, sps.separate_colour_plane_flag) + 2048;
    const std::uint64_t limit =
        std::uint64_t{output.bytes} * 32 / 3 + std::uint64_t{Macroblocks()} * rawMbBits / 32;
    // A run that doesn't end the frame can't be judged yet, because later runs raise both the bins
    // and the limit.
    if (!frameDone || output.bins <= limit) return 0;
    encoderDebug("*** frame %d bin count violation %d max %d rawMbBits %d picSizeInMbs %d numBytes "
                 "%d ***\n",
                 runs[transcodeContext].encodeOrder, static_cast<std::uint32_t>(output.bins),
                 static_cast<std::uint32_t>(limit), rawMbBits, Macroblocks(), output.bytes);
    // A zero word is 3 bytes and raises the limit by 3 * 32 / 3 = 32 bins. For 100 bins too many,
    // 300 / 96 + 1 gives 4 words, enough for 128. The added one makes up for the division's lost
    // remainder.
    const auto words = static_cast<std::uint32_t>((output.bins - limit) * 3 / 96 + 1);
    encoderDebug("*** bin count violation insert %d CABAZ zero words\n", words);
    return words;
}

// Takes in a finished run: adds its size to the totals, fills the host's header, tells rate
// control and reports the stage. A later check replaces an earlier status, so an output that is
// too small is what gets reported even after a transcode error.
void CAVCController::ProcessTranscodeDone(void* record) {
    const auto& results = *static_cast<const CMIRELControllerTranscodeDoneCmd*>(record);
    const Run& run = runs[transcodeContext];
    encoderDebug("+ CAVCController::ProcessATranscodeDone thread:%ld, contextID %d\n",
                 long{encoderTaskId()}, transcodeContext);
    SelectPass(*run.picture);
    MirelStatus status = MIREL_STATUS_SUCCESS;
    if (results.failed || hw::read(unit::status) & reg::transcode::error) {
        encoderDebug("CAVCController::ProcessAvcTranscodeDone: Transcode Error! code 0x%08x value "
                     "0x%08x\n",
                     hw::read(unit::errorCode), hw::read(unit::errorValue));
        status = MIREL_STATUS_TRANSCODE_ERROR;
    }
    const std::uint32_t size = hw::read(unit::bytes);
    // Must precede CabacZeroWords(), whose limit depends on the bytes of this run too.
    output.bytes += size;
    output.used += size;
    encoderDebug("CAVCController::ProcessAvcTranscodeDone:: Encoder %d frame_num %d size %d\n",
                 EncCommParams.clientId, run.encodeOrder, size);

    bool frameDone = run.frameDone;
    // With CABAC the unit's own progress tells whether the frame is complete: the next row equals
    // the picture's height. After an error that isn't consulted, and the run's flag stands.
    if (pps.entropy_coding_mode_flag != 0 && status == MIREL_STATUS_SUCCESS) {
        const std::uint32_t nextRow = unit::nextRow.of(hw::read(unit::progress));
        frameDone = nextRow == heightInMbs;
        encoderDebug("ProcessAvcTranscodeDone currMbRow %d pic_height_in_mbs %d frame_done %d\n",
                     nextRow, heightInMbs, frameDone);
    }
    const std::uint32_t zeroWords = CabacZeroWords(frameDone);
    if (const Mapped<CODED_DATA_HDR> header{run.picture->sOutput.CodedDataHeader}) {
        if (zeroWords != 0) header->cabacZeroWords = zeroWords;
        CollectDataFromTranscode(*header, results.slicePositions, size);
    } else {
        status = MIREL_STATUS_INVALID_PARAMETERS;
    }
    if (video.rc.ui32RCFlag == MIREL_RC_ON) {
        // Zero words count too, at 3 bytes each: 4 words and 1000 bytes make 8096 bits. The sum
        // grows over the runs of a frame and is cleared at its first one.
        rcStatsParam.bitsFromTranscode +=
            CountBits((3 * zeroWords + size) * 8, CRateControl::transcode, transcodeContext);
        rateControl->UpdateBits(run.encodeOrder, rcStatsParam, CRateControl::transcode,
                                EncCommParams.lookAheadPassRcIndex);
        encoderDebug("CAVCController:: XCode frame_num = %d rcStatsParam.bitsFromTranscode = %d\n",
                     run.encodeOrder, rcStatsParam.bitsFromTranscode);
    }
    // Compares `used` and not `bytes`, because the padding between runs takes up room in the
    // buffer as well.
    if (output.used > OutputSize(*run.picture)) {
        encoderDebug("bitstream size overflow, buffer size: %d, bitstream size: %d\n",
                     OutputSize(*run.picture), output.used);
        status = MIREL_STATUS_OUTPUT_BUFFER_TOO_SMALL;
    }
    Report(STAGE_TRANSCODE, {.frameNumber = run.picture->sFrameInfo.frameNumber,
                             .frameDone = frameDone,
                             .error = status});
    encoderDebug("- CAVCController::ProcessTranscodeDone thread:%ld\n", long{encoderTaskId()});
}

/// Adds the run's slices to the host's table.
void CAVCController::CollectDataFromTranscode(CODED_DATA_HDR& header,
                                              std::span<std::uint32_t> positions,
                                              std::uint32_t size) {
    encoderDebug("+ CAVCController::CollectDataFromTranscodeAvc transcode_context_id %d "
                 "coded_data_hdr 0x%08x\n",
                 transcodeContext, runs[transcodeContext].picture->sOutput.CodedDataHeader);
    // Padding from a restart belongs to the last slice of the run before, so it is added before
    // new entries follow. A slice of 100 bytes with 28 of padding gets size 128 and bytesToRemove
    // 28. The exchange makes sure that it is added once, and being below 64 it fits the 8 bits.
    const std::uint32_t padding = std::exchange(output.bytes_to_be_removed, 0);
    if (padding != 0 && output.slices != 0) {
        header.slices[output.slices - 1].size += padding;
        header.slices[output.slices - 1].bytesToRemove = static_cast<std::uint8_t>(padding);
    }
    // The unit keeps its last report. Only the interrupts know of those before it.
    if (bNoMcpuMode && hw::read(unit::positionCount) == positions.size())
        hw::readWords(unit::positions.first, positions);

    encoderDebug("slice count is:%d\n", static_cast<int>(positions.size()));
    // Slices beyond the table's kMaxSlices are left out, and output.slices carries on from run to
    // run.
    for (std::size_t i = 0; i < positions.size() && output.slices < header.kMaxSlices; ++i) {
        encoderDebug("slice %d offset %d\n", output.slices, positions[i]);
        CODED_DATA_SLICE& entry = header.slices[output.slices++];
        // A slice ends where the next begins, and the last one at the end of the run: positions 0,
        // 400 and 900 in 1000 bytes give 400, 500 and 100.
        entry.size = (i + 1 < positions.size() ? positions[i + 1] : size) - positions[i];
        entry.bytesToRemove = 0;
    }
    if (video.verbose >> 7 & 1) DebugStats(header);
    encoderDebug("- CAVCController::CollectDataFromTranscodeAvc\n");
}
