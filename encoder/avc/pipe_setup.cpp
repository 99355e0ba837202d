// The pipe's registers for one H.264 run.

#include "encoder/avc/CAVCController.h"

#include "encoder/print.h"
#include "encoder/window.h"

#include <algorithm>
#include <array>

namespace reg = encoder_reg;
namespace dma = encoder_reg::dma;

namespace {

// Words that only tune the decisions. Their places are placeholders.
namespace tuning {
constexpr std::uint32_t motionControl = 0x1190000;
// SetLambdas writes the same QP to all six places, so they can't drift apart within a run.
constexpr std::uint32_t qp[] = {0x117008C, 0x119008C, 0x124A08C, 0x126A08C, 0x128A08C, 0x12AA08C};
constexpr std::uint32_t decisionLambdas = 0x126A108, perQp = 0x126A090;
constexpr reg::Array satdScaling{0x126A070, reg::referenceSlots};
constexpr std::uint32_t transform8x8 = 0x128A090, lumaSkipMode = 0x128A094,
                        chromaSkipMode = 0x12AA094;
constexpr reg::Array deblockingOrder{0x12BA098, 2};
} // namespace tuning

constexpr std::uint32_t kColocatedBytes = 64; ///< of a macroblock

// Short form for tables that carry their own chroma denominator, which the longer overload takes
// as a separate argument.
ReferenceWeights weightsOf(const MIREL_PRED_WEIGHT_TABLE& wp, std::uint32_t list, std::uint32_t i) {
    return weightsOf(wp, wp.chroma_log2_weight_denom, list, i);
}

/// The standard bounds the sum of two explicit weights, whichever references a block takes.
bool allowsBiprediction(const H264_SLICE_HEADER_PARAMS& slice) {
    // Every L0 reference is paired with every L1 reference, and a single bad pair rules out
    // biprediction for the whole slice. Plane 0 is luma, planes 1 and 2 are chroma, each group
    // with its own denominator. Two factors of 64 give 128, which passes with a denominator of 6
    // but fails with 7, where the upper bound is 127.
    const MIREL_PRED_WEIGHT_TABLE& wp = slice.wp;
    const auto isAllowed = [&](const ReferenceWeights& first, const ReferenceWeights& second) {
        for (std::uint32_t plane = 0; plane < 3; ++plane) {
            const std::uint32_t denominator =
                plane ? wp.chroma_log2_weight_denom : wp.luma_log2_weight_denom;
            const std::int32_t sum = first.factor[plane] + second.factor[plane];
            if (sum < -128 || sum > (denominator == 7 ? 127 : 128)) return false;
        }
        return true;
    };
    for (std::uint32_t i = 0; i < ReferenceCount(slice, 0); ++i)
        for (std::uint32_t j = 0; j < ReferenceCount(slice, 1); ++j)
            if (!isAllowed(weightsOf(wp, 0, i), weightsOf(wp, 1, j))) return false;
    return true;
}

} // namespace

// Programs one run and then starts it. The order matters because run.words is built up in steps:
// SetReferences puts in descriptors, weights and picture order, SetSatdScaling reads the
// descriptors back, SetPipeWords adds the remaining words and sends the block to the hardware, and
// SetModeDecision takes the picture order from it again. StartPipeHardware must stay last, since
// it sets the units going with whatever has been programmed by then.
void CAVCController::setPipe(Run& run) {
    encoderDebug("+ CAVCController::SetPipe\n");
    const MIREL_PICMGMT_PARAMS& picture = *run.picture;
    hw::write(reg::common::pipeEnable, 1);
    if (run.slice->slice_type == SLICE_TYPE_I) {
        CurrentPass().isSnrMode = picture.snrMode > 0;
        const bool isFlat = LowersFlatAreas();
        encoderDebug("SNRModeDebug AVC: F %d Mode %d FA %d EL %d\n", picture.sFrameInfo.frameNumber,
                     picture.snrMode, isFlat, isFlat && video.rc.bPerceptualQualityOptimization);
    }
    // Slots that this slice doesn't use must read as inactive in SetSatdScaling, and the words
    // that are written for B slices alone must be zero for the others. Both rely on this clearing.
    std::ranges::fill(run.words, 0);
    placePipeChannels();
    // Selects the context without the run bit. StartPipeHardware writes the same word again with
    // run(1) once the rest is in place.
    hw::write(reg::common::pipeStart, PipeStartWord(pipeContext, pipeContext));
    SetPipeControl(run);
    SetReferences(run);
    programSource(picture, Source(picture));
    SetMacroblockRecords(run);
    SetReconstruction(run);
    placeSearchResultChannels();
    SetColocated(run);
    SetNeighbours(run);
    SetEntropyBuffers(run);
    SetLambdas(run.qp);
    SetSatdScaling(run);
    SetPipeWords(run);
    SetModeDecision(run);
    StartPipeHardware(run);
    encoderDebug("- CAVCController::SetPipe\n");
}

/// For H.264 the picture's global-motion flag selects the compressed source.
SourceFormat CAVCController::Source(const MIREL_PICMGMT_PARAMS& picture) const {
    // Indexed by chroma_format_idc, which must be 0 to 3. Monochrome shares the entry of 4:2:0,
    // and deep samples take the next number up: 4:2:2 gives 18 with 8 bits and 19 when IsDeep()
    // holds.
    constexpr std::uint32_t pixelFormats[] = {20, 20, 18, 22};
    return {sps.chroma_format_idc, pixelFormats[sps.chroma_format_idc] + IsDeep(), video.pix_pck,
            picture.bGlobalMotion != 0};
}

PictureLayout CAVCController::Layout() const {
    // The mask applies to the whole product, as multiplication binds tighter than &. For 120 by 68
    // macroblocks with deep samples, units is 120 * 10 * 137 = 164400. Sixteen times that is
    // 2630400, which bodySize rounds up to 2630656, the next multiple of 512.
    const std::uint32_t units =
        widthInMbs * (IsDeep() ? 10 : 8) * (2 * heightInMbs + 1) & 0x1FFFFFF;
    // The luma stride spans a whole row of macroblocks, at 16 by 16 samples each, not one line of
    // samples: 120 macroblocks give 30720.
    return {.lumaStride = 256 * widthInMbs,
            .chromaStride = 2 * MBChromaStride(sps.chroma_format_idc, false) * widthInMbs,
            .attributes = dmaAttributes,
            .isCompressed = video.PipeFlags.compressedReferences != 0,
            .headerStride = roundUp(32 * widthInMbs, 128),
            .bodySize = roundUp(16 * units, 512),
            .compressionLevel = video.PipeFlags.compressionLevel};
}

// SetColocated opens the input channel by this test, and SetPipeWords tells both the pipe and the
// motion search by the same one. All three have to agree, or a unit would wait for records from a
// closed channel. A B slice gets false even when the address is set.
bool CAVCController::HasColocatedSource(const Run& run) const {
    return run.slice->slice_type == SLICE_TYPE_P && run.picture->coLocatedSource != 0;
}

void CAVCController::SetPipeControl(const Run& run) const {
    namespace format = reg::common::format;
    // Monochrome has no format number of its own here: it is sent as format 1 together with the
    // monochrome flag. SetPipeWords encodes the SPS word in the same way.
    const std::uint32_t chroma = format::chromaFormat(std::max(sps.chroma_format_idc, 1u)) |
                                 format::monochrome(sps.chroma_format_idc == 0);
    const std::uint32_t type = format::sliceType(run.slice->slice_type);
    const std::uint32_t range = format::searchRange(video.search_range);
    hw::write(reg::common::control, chroma | type | range | format::always(1) |
                                        format::wide(IsWide()) | format::deepLuma(IsDeep()) |
                                        format::deepChroma(sps.bit_depth_chroma_minus8 != 0));
    // A search range of 7 goes into the common control word as it is, but this word gets 0 in the
    // range field instead.
    hw::write(tuning::motionControl, chroma | type | (video.search_range == 7 ? 0 : range) | 0x50);

    const std::uint32_t size = reg::size::width(widthInMbs) | reg::size::height(heightInMbs);
    hw::write(reg::common::pictureSize, size);
    for (const std::uint32_t unit : MotionUnits()) {
        hw::write(unit, chroma | range | 0x50 | IsDeep());
        hw::fill(unit + 4, 2, size);
    }

    encoderDebug("AVC COMMON:: Adjusting contextHeight new = %d old = %d\n", run.rows,
                 run.contextHeight ? run.contextHeight : heightInMbs);
    // These are the narrow forms, cut to the width of their fields: startRow 260 becomes 4, and
    // 512 rows become 0. The low bit of the row count is dropped too, so 67 becomes 66. The two
    // writes at the end of the method carry the wider values that large pictures need.
    const std::uint32_t rows[] = {run.startRow & 0xFF, run.rows & 0x1FE};
    hw::writeWords(reg::common::startRowByte, rows);
    hw::writeWords(reg::motion::rows, rows);
    for (const std::uint32_t unit : MotionUnits())
        hw::writeWords(unit + 0x108, rows);
    hw::write(reg::common::startRow, run.startRow);
    hw::write(reg::common::rowsWide, run.rows & 0x1FFE);
}

/// Tells the host's references apart: they have no numbers.
std::uint32_t CAVCController::PictureAt(std::uint32_t luma) const {
    // The result is the index of the first picture whose luma address matches, so one picture
    // reached through both lists gets the same number twice. An address that isn't found yields
    // the number of entries, one past the last index.
    const auto& pictures = video.p_apsReconPictures[EncCommParams.dpbPassIndex];
    const auto* const found =
        std::ranges::find_if(pictures, [=](const auto& picture) { return picture[0] == luma; });
    return static_cast<std::uint32_t>(found - pictures);
}

void CAVCController::SetReferences(Run& run) const {
    const MIREL_PICMGMT_PARAMS& picture = *run.picture;
    const H264_SLICE_HEADER_PARAMS& slice = *run.slice;
    const std::uint32_t resultSize = SearchResultSize();
    // The size is written for each channel, even where the address is 0. The channels are enabled
    // further down, and only for references in use. The increment sits in the last write, so both
    // writes of a round go to the same channel.
    for (std::uint32_t channel = 0; const std::uint32_t address : picture.lowResolutionResults) {
        encoderDebug("AVC COMMON:: low_res_results_saddr[%d]:%08x\n", channel, address);
        if (address != 0) hw::write(dma::lrmeResultsIn[channel] + dma::address, address);
        hw::write(dma::lrmeResultsIn[channel++] + dma::size, resultSize);
    }

    encoderDebug("AVC COMMON:: slice->num_ref_idx_l0_active_minus1 %d "
                 "slice->num_ref_idx_l1_active_minus1 %d\n",
                 slice.num_ref_idx_l0_active_minus1, slice.num_ref_idx_l1_active_minus1);
    const ReferenceFrameInfoData& chosen = EncCommParams.contexts[pipeContext].references;
    const PictureLayout layout = Layout();
    // Slots run on from one list to the next. With two L0 references and one L1 reference, L0
    // takes slots 0 and 1 and L1 takes slot 2, whose search results come through channels 4 and 5.
    std::uint32_t slot = 0;
    for (const std::uint32_t list : {0, 1}) {
        const PICMGMT_REFERENCE_LIST& addresses = list ? picture.l1 : picture.l0;
        for (std::uint32_t i = 0; i < ReferenceCount(slice, list); ++i, ++slot) {
            encoderDebug("AVC COMMON:: encoder_ref_addr_luma_msb[%d][%d] = 0x%08x lsb = 0x%08x\n",
                         list, i, addresses.lumaMsb[i], addresses.lumaLsb[i]);
            encoderDebug("AVC COMMON:: encoder_ref_addr_chroma_msb[%d][%d] = 0x%08x lsb = 0x%08x\n",
                         list, i, addresses.chromaMsb[i], addresses.chromaLsb[i]);
            const std::uint32_t descriptor =
                reg::reference::valid | reg::reference::index(i) | reg::reference::list(list);
            hw::write(reg::common::references[slot], descriptor);
            hw::write(reg::motion::units[0] + 0xC + 4 * slot, descriptor);
            programReference(slot, addresses, i, layout, list ? 0x2000103 : 0x2000503);
            for (const std::uint32_t channel : {2 * slot, 2 * slot + 1})
                if (picture.lowResolutionResults[channel] != 0)
                    hw::write(dma::lrmeResultsIn[channel], dma::enabled);

            run.Word(reg::avc::references[slot]) = descriptor;
            // The value need not be a real picture order count; it has to be equal for the same
            // picture and different for different ones. Without rate control the index in the
            // reconstruction list serves, otherwise the identifier that was chosen for this
            // context. SetModeDecision passes the first entries on to the deblocking filter.
            run.Word(reg::avc::pictureOrder[slot]) =
                video.rc.ui32RCFlag == MIREL_RC_OFF
                    ? PictureAt(addresses.lumaMsb[i])
                    : asWord((list ? chosen.l1 : chosen.l0)[i].identifier);
            std::ranges::copy(weightsOf(slice.wp, list, i).Words(),
                              &run.Word(reg::avc::weights[slot]));
        }
    }
    // Only the L0 count is needed to split the slots, since L1 begins right after it.
    run.Word(reg::avc::l0Count) = ReferenceCount(slice, 0);
}

/// What the sub-processors read and write for each macroblock.
void CAVCController::SetMacroblockRecords(const Run& run) const {
    constexpr std::uint32_t shortRecord = 16, overrideRecord = 384, statisticsRecord = 432;
    const MIREL_PICMGMT_PARAMS& picture = *run.picture;
    const std::uint32_t skipped = run.startRow * widthInMbs;
    const bool hasHistory = KeepsHistory();
    const bool isOverridden = video.bEnableFwOverride || picture.bOwnFirmwareData;

    if (isOverridden || hasHistory) {
        // Data of the picture's own use the short record even when bEnableFwOverride is set as
        // well; the long one is for the override alone. The address follows a different rule:
        // either kind of override reads picture.firmwareData, and history is used only without
        // them. For 8160 macroblocks, short records take 130560 bytes, rounded up to 131072.
        const std::uint32_t record =
            isOverridden && !picture.bOwnFirmwareData ? overrideRecord : shortRecord;
        const std::uint32_t first =
            isOverridden ? picture.firmwareData : video.historyBuffers[run.encodeOrder % 2];
        const std::uint32_t size = roundUp(record * Macroblocks(), 4096);
        if (!isOverridden) {
            encoderDebug("frame num = %d \n", run.encodeOrder);
            encoderDebug("mbAddrFWData:%08x, mbAddrFWData sz:%08x\n", first, size);
        }
        hw::write(dma::firmwareData + dma::recordSize, record);
        openChannel(dma::firmwareData, first + skipped * record, size);
        encoderDebug("AVC COMMON:: encoder_addr_fw_data:%08x\n", first + skipped * record);
        encoderDebug("AVC COMMON:: encoder_addr_fw_data sz:%08x\n", size);
    } else {
        // The record size is still set when there is nothing to read, so that no size from an
        // earlier run stays in the register.
        hw::write(dma::firmwareData + dma::recordSize, 1024);
        closeChannel(dma::firmwareData);
    }

    const bool wantsVariance = hasLumaVariance[0] || hasLumaVariance[1];
    if (!wantsVariance && !hasHistory) return closeChannel(dma::statistics);
    // Variance and history share one channel, and variance gets it when both are wanted. The
    // history buffers swap roles with each encodeOrder: picture 4 reads buffer 0 and writes buffer
    // 1, then picture 5 reads buffer 1 and writes buffer 0. Each picture thus reads what the one
    // before it wrote.
    const std::uint32_t address =
        wantsVariance ? picture.statistics + skipped * statisticsRecord
                      : video.historyBuffers[(run.encodeOrder + 1) % 2] + skipped * shortRecord;
    const std::uint32_t size = wantsVariance ? roundUp(statisticsRecord * Macroblocks(), 64)
                                             : roundUp(shortRecord * Macroblocks(), 4096);
    if (!wantsVariance) encoderDebug("statsDMAAddr:%08x, statsDMABufferSz:%08x\n", address, size);
    openChannel(dma::statistics, address, size);
    encoderDebug("AVC COMMON:: stats_DMA_addr:%08x\n", address);
    encoderDebug("AVC COMMON:: statsDMABufferSz:%08x\n", size);
}

void CAVCController::SetReconstruction(const Run& run) const {
    const MIREL_PICMGMT_PARAMS& picture = *run.picture;
    encoderDebug("AVC COMMON:: encoder_addr_dst_luma_msb= 0x%08x lsb = 0x%08x\n",
                 picture.reconstructedLumaMsb, picture.reconstructedLumaLsb);
    encoderDebug("AVC COMMON:: encoder_addr_dst_chroma_msb = 0x%08x lsb = 0x%08x\n",
                 picture.reconstructedChromaMsb, picture.reconstructedChromaLsb);
    if (bLargeFrame || picture.reconstructedLumaMsb == 0) return switchOffReconstruction(video);
    // A run from the top starts at these two positions: 0, and 16 * 120 * 8 * 68 = 1044480 for 120
    // by 68 macroblocks with 8 bits. A restart takes the positions from reconstructionResume,
    // because starting over would write on top of the rows already finished.
    const std::uint32_t fromTop[2] = {0, 16 * widthInMbs * (IsDeep() ? 10 : 8) * heightInMbs};
    programReconstruction(picture, Layout(), run.IsRestart() ? reconstructionResume : fromTop);
}

void CAVCController::SetColocated(const Run& run) const {
    constexpr std::uint32_t readAhead = 1280; // of a wide picture, lost when its run ends
    const MIREL_PICMGMT_PARAMS& picture = *run.picture;
    const std::uint32_t skipped = run.startRow * widthInMbs * kColocatedBytes;
    const std::uint32_t size = Macroblocks() * kColocatedBytes - skipped;
    // A wide restart moves the input back by 1280 bytes, which is 20 records, and lengthens it by
    // as much, so its end stays where it was. At 256 macroblocks a row and startRow 34, skipped is
    // 557056 and reading begins at byte 555776. The output isn't moved back, as it has no records
    // to fetch again.
    const std::uint32_t again = IsWide() && run.IsRestart() ? readAhead : 0;
    encoderDebug("AVC COMMON:: encoder_addr_src_colo:%08x\n", picture.coLocatedSource);
    if (HasColocatedSource(run))
        openChannel(dma::colocatedIn, picture.coLocatedSource + skipped - again, size + again);
    else
        closeChannel(dma::colocatedIn);
    encoderDebug("AVC COMMON:: encoder_addr_dst_colo:%08x\n", picture.coLocatedBuffer);
    if (picture.coLocatedBuffer != 0)
        openChannel(dma::colocatedOut, picture.coLocatedBuffer + skipped, size);
    else
        closeChannel(dma::colocatedOut);
}

/// Both are rings, with an entry for every four rows.
void CAVCController::SetNeighbours(const Run& run) const {
    // A fresh run needs only address and size. A restart also gets the offsets of the entry before
    // the seam and of the one at it, wrapped to the ring. For pixels at 120 macroblocks a row, the
    // stride is 30720 and the ring holds four entries, so startRow 40 is entry 10 and gives
    // offsets 30720 and 61440. The info ring holds a single entry, so both its offsets are 0. A
    // restart needs a startRow of at least 4, since entry - 1 is unsigned.
    const auto ring = [&](std::uint32_t address, std::uint32_t size,
                          std::uint32_t bytesPerMacroblock) {
        if (!run.IsRestart()) return NeighbourBuffer{address, size};
        const std::uint32_t stride = widthInMbs * bytesPerMacroblock, entry = run.startRow / 4;
        return NeighbourBuffer{address, size, stride, stride * (entry - 1) % size,
                               stride * entry % size};
    };
    encoderDebug("AVC COMMON:: encoder_addr_src_nbr_info:%08x\n", video.p_apsSrcNbrInfo);
    encoderDebug("AVC COMMON:: encoder_addr_src_nbr_pixels:%08x\n", video.p_apsSrcNbrPixels);
    encoderDebug("AVC COMMON:: encoder_addr_dst_nbr_info:%08x\n", video.p_apsSrcNbrInfo);
    encoderDebug("AVC COMMON:: encoder_addr_dst_nbr_pixels:%08x\n", video.p_apsSrcNbrPixels);
    programNeighbours(dma::neighbourInfoIn, dma::neighbourInfoOut,
                      ring(video.p_apsSrcNbrInfo, 64 * widthInMbs, 64));
    // Below 16 macroblocks a row the minimum of 0x4000 bytes applies, and the ring then holds more
    // than four entries.
    programNeighbours(dma::neighbourPixelsIn, dma::neighbourPixelsOut,
                      ring(video.p_apsSrcNbrPixels, std::max(1024 * widthInMbs, 0x4000u), 256));
}

void CAVCController::SetEntropyBuffers(Run& run) const {
    for (std::uint32_t k = 0; k < dma::avcEntropyOut.count; ++k) {
        const std::uint32_t channel = dma::avcEntropyOut[k];
        // The address is also kept in the run, so that code working on this run needn't look it up
        // by context again.
        run.entropy[k] = video.p_apsCavlc[k][pipeContext];
        encoderDebug("AVC COMMON:: encoder_addr_entropy[%d][%d]:%08x\n", k, pipeContext,
                     run.entropy[k]);
        // The placements step by a fixed amount for each channel: channel 1 gets 0x1280010 and
        // 0x3430004.
        hw::write(channel + dma::placement, 0x1180010 + (k << 20));
        hw::write(channel + dma::placement2, 0x33F0004 + (k << 18));
        openChannel(channel, run.entropy[k], video.p_apsCavlcSize[k][pipeContext]);
    }
}

void CAVCController::SetLambdas(std::uint32_t qp) const {
    const MIREL_FW_RC_PARAMS& rc = video.rc;
    const std::uint32_t quantiser = nQuant(qp) << 4;
    // A fixed-point product, rounded to nearest by the 512. With nQuant(qp) at 26 the quantiser is
    // 416, so a lambda of 100 gives (41600 + 512) >> 10 = 41, for an exact 40.6. The product is
    // formed in 32 bits, which limits how large a lambda may be.
    const auto scaled = [&](std::uint32_t lambda) { return (lambda * quantiser + 512) >> 10; };
    encoderDebug("AVC COMMON:: QPY %d nQuant %d\n", qp, quantiser);
    for (const std::uint32_t place : tuning::qp)
        hw::write(place, qp);
    setVectorLambdas(scaled(rc.ME_FullPelLambda), scaled(rc.ME_SubPelLambda));
    setSearchWindows(0x100000C, 0x10000A);
    hw::writeWords(tuning::decisionLambdas,
                   std::array{scaled(rc.MD_InterLambda), scaled(rc.MD_IntraLambda)});
}

/// The sums of the motion search are scaled back.
void CAVCController::SetSatdScaling(Run& run) const {
    const MIREL_PRED_WEIGHT_TABLE& wp = run.slice->wp;
    for (std::uint32_t slot = 0; slot < tuning::satdScaling.count; ++slot) {
        // Reads what SetReferences left in run.words, so it can only run after it. Slots that were
        // cleared and not filled again are skipped.
        const std::uint32_t descriptor = run.Word(reg::avc::references[slot]);
        if (!reg::reference::active.of(descriptor)) continue;
        // A reciprocal in fixed point: an inverse factor of 64 gives 4096. The factor must not be
        // 0. The quotient is signed and goes to the register as its bit pattern.
        const std::int32_t scaling = 0x40000 / inverseFactor(wp, descriptor);
        hw::write(reg::motion::inverseWeights[slot], inverseWeight(wp, descriptor));
        hw::write(tuning::satdScaling[slot], asWord(scaling));
        encoderDebug("AVC_MODEDECISIONCONFIG_MESATDSCALING(%d) = %x\n", slot, scaling);
    }
}

void CAVCController::SetPipeWords(Run& run) const {
    namespace avc = reg::avc;
    const H264_SLICE_HEADER_PARAMS& slice = *run.slice;
    const std::uint32_t profile = avc::sps::direct8x8(sps.direct_8x8_inference_flag != 0) |
                                  avc::sps::profile(sps.profile_idc == 66   ? 0
                                                    : sps.profile_idc == 77 ? 1
                                                                            : 2);
    // An id that the session hasn't named has no offsets.
    const auto ids = std::span(video.pps_ids).first(std::size(pps.chroma_qp_index_offset));
    // The offsets are indexed by the position of the id, not by the id itself: with ids 0 and 5, a
    // slice that names 5 uses entry 1. If an id occurs twice, the first one counts.
    const auto set =
        static_cast<std::size_t>(std::ranges::find(ids, slice.pic_parameter_set_id) - ids.begin());
    const std::uint32_t offsets =
        set == ids.size()
            ? 0
            : avc::pps::cbQpOffset(asWord(pps.chroma_qp_index_offset[set])) |
                  avc::pps::crQpOffset(asWord(pps.second_chroma_qp_index_offset[set]));

    // Bit 0 marks a wide picture, bit 1 a colocated source, and bit 2 is set for every run.
    run.Word(avc::options) =
        std::uint32_t{IsWide()} | std::uint32_t{HasColocatedSource(run)} << 1 | 4;
    run.Word(avc::PicSizeInMbs) = reg::size::width(widthInMbs) | reg::size::height(heightInMbs);
    run.Word(avc::profile) = profile;
    run.Word(avc::ContextHeight) = (run.startRow & 0xFF) << 12 | run.rows << 16;
    run.Word(avc::SPS) = profile | avc::sps::chromaFormat(std::max(sps.chroma_format_idc, 1u)) |
                         avc::sps::transformBypass(sps.qpprime_y_zero_transform_bypass_flag != 0) |
                         avc::sps::monochrome(sps.chroma_format_idc == 0);
    run.Word(avc::PPS) = offsets |
                         avc::pps::constrainedIntra(pps.constrained_intra_pred_flag != 0) |
                         avc::pps::transform8x8(pps.transform_8x8_mode_flag != 0) |
                         avc::pps::weightedPred(pps.weighted_pred_flag != 0) |
                         avc::pps::weightedBipred(pps.weighted_bipred_idc);
    run.Word(avc::SliceHeader) = avc::slice::type(slice.slice_type) |
                                 avc::slice::directSpatial(slice.direct_spatial_mv_pred_flag != 0) |
                                 avc::slice::l0Minus1(asWord(slice.num_ref_idx_l0_active_minus1)) |
                                 avc::slice::l1Minus1(asWord(slice.num_ref_idx_l1_active_minus1)) |
                                 avc::slice::lumaDenom(slice.wp.luma_log2_weight_denom) |
                                 avc::slice::chromaDenom(slice.wp.chroma_log2_weight_denom) |
                                 avc::slice::qp(run.qp);
    run.Word(avc::SkipDirectEnable) =
        avc::bDirect(slice.slice_type == SLICE_TYPE_B) |
        avc::pSkip(slice.slice_type == SLICE_TYPE_P && !video.disable_skip_mode);
    // The entry used is 4 for spatial direct mode and 0 for temporal, despite the register's name.
    // Other slice types leave the word at the zero from setPipe.
    if (slice.slice_type == SLICE_TYPE_B)
        run.Word(avc::temporalDirect) =
            slice.direct_mode[slice.direct_spatial_mv_pred_flag ? 4 : 0];

    // The whole block goes out here in one go. A word set in run.words after this point no longer
    // reaches the pipe.
    hw::writeWords(avc::pipe, run.words);
    hw::write(reg::motion::colocated, std::uint32_t{HasColocatedSource(run)} << 1);
    hw::write(reg::motion::slice, run.Word(avc::SliceHeader));
    // The condition matches the case in which SetMacroblockRecords finds no override. History
    // alone doesn't count as records here.
    doWithoutRecords(bNoMcpuMode && !video.bEnableFwOverride && !run.picture->bOwnFirmwareData);
    if (!encoderDebugPrints) return;
    encoderDebug("AVC COMMON:: search_range: %x\n", video.search_range);
    encoderDebug("AVC COMMON:: disable_skip_mode: %x\n", video.disable_skip_mode);
    encoderDebug("AVC COMMON:: disable_intra_mode: %x\n", video.disable_intra_mode);
    encoderDebug("AVC COMMON:: mode_8x8_transform: %x\n", video.mode_8x8_transform);
    encoderDebug("AVC PIPE:: PicSizeInMbs.all %x\n", run.Word(avc::PicSizeInMbs));
    encoderDebug("AVC PIPE:: ContextHeight %x\n", run.Word(avc::ContextHeight));
    encoderDebug("AVC PIPE:: SPS.all %x\n", run.Word(avc::SPS));
    encoderDebug("AVC PIPE:: PPS.all %x\n", run.Word(avc::PPS));
    encoderDebug("AVC PIPE:: SliceHeader.all %x\n", run.Word(avc::SliceHeader));
    encoderDebug("AVC PIPE:: SkipDirectEnable %x\n", run.Word(avc::SkipDirectEnable));
}

void CAVCController::SetModeDecision(const Run& run) const {
    const H264_SLICE_HEADER_PARAMS& slice = *run.slice;
    const bool isIntra = slice.slice_type == SLICE_TYPE_I;
    hw::writeWords(tuning::perQp, modeDecision.perQp[run.qp]);
    hw::writeWords(reg::avc::intraModes.first, modeDecision.intraEnable[!isIntra]);
    // The last row is the one without a limit on vectors. The reset has set the defaults, but for
    // the first two words.
    const auto row = Candidates(slice, H264ModeDecisionTables::kRows - 1);
    // Skipping defaults is right only while the registers still hold their reset values. Without a
    // reset before the run, a word from an earlier picture would stay wherever this row has the
    // default.
    for (std::uint32_t i = 0; i < row.size(); ++i)
        if (i < 2 || row[i] != H264ModeDecisionTables::kDefaultCandidate)
            hw::write(reg::avc::candidates[i], row[i]);

    hw::writeAll(quantisers.coefficientCancellation);
    hw::writeAll(isIntra ? quantisers.roundingI : quantisers.roundingOthers);
    hw::writeAll(quantisers.scaling4x4);
    hw::writeAll(quantisers.scaling8x8);

    // skip_mode holds two switches, bit 0 for luma and bit 1 for chroma, so a value of 2 skips in
    // chroma alone.
    hw::write(tuning::transform8x8, video.mode_8x8_transform & 3);
    hw::write(tuning::lumaSkipMode, video.skip_mode & 1);
    hw::write(tuning::chromaSkipMode, video.skip_mode >> 1 & 1);
    encoderDebug("AVC PIPE:: AVC_RECONLCONFIG_SKIPMODE %x\n", video.skip_mode & 1);
    encoderDebug("AVC PIPE:: AVC_RECONCCONFIG_SKIPMODE %x\n", video.skip_mode >> 1 & 1);
    // SetReconstruction has switched reconstruction off for a large frame, so there is nothing to
    // deblock and the registers below keep their values.
    if (bLargeFrame) return;
    const std::uint32_t deblocking =
        reg::avc::deblockIdc(slice.disable_deblocking_filter_idc) |
        reg::avc::deblockAlpha(asWord(slice.slice_alpha_c0_offset_div2)) |
        reg::avc::deblockBeta(asWord(slice.slice_beta_offset_div2));
    hw::write(reg::avc::DeblockControl, deblocking);
    encoderDebug("AVC PIPE:: DeblockControl.all %x\n", deblocking);
    // Register offsets count bytes while run.words is an array of 32-bit words, hence the division
    // by 4.
    for (std::uint32_t slot = 0; slot < tuning::deblockingOrder.count; ++slot)
        hw::write(tuning::deblockingOrder[slot], run.words[reg::avc::pictureOrder[slot] / 4]);
}

/// A row of the slice type's table, without what the slice's weights forbid.
CAVCController::CandidateRow CAVCController::Candidates(const H264_SLICE_HEADER_PARAMS& slice,
                                                        std::uint32_t row) const {
    using Tables = H264ModeDecisionTables;
    // The slice type is the index here, so it must be 0, 1 or 2.
    constexpr Tables::PipeMode modes[] = {Tables::P, Tables::B, Tables::I}; // by slice type
    constexpr std::uint32_t firstBipredictive = 16, lastBipredictive = 21;
    // to_array makes a copy, so clearing bits below leaves the shared table intact for later
    // slices. Only explicit weighting, idc 1, can exceed the bound that allowsBiprediction checks.
    // When it does, bit 0 of words 16 to 21 is cleared and their other bits stay.
    CandidateRow words = std::to_array(modeDecision.candidates[modes[slice.slice_type]][row]);
    if (slice.slice_type == SLICE_TYPE_B && pps.weighted_bipred_idc == 1 &&
        !allowsBiprediction(slice))
        for (std::uint32_t i = firstBipredictive; i <= lastBipredictive; ++i)
            words[i] &= ~1u;
    return words;
}

void CAVCController::StartPipeHardware(Run& run) {
    namespace common = reg::common;
    // With bLrmeEnabled the low-resolution search isn't started from here, and a large frame runs
    // without it. Otherwise this run programs the search now and starts it below, once the
    // sub-processors have been configured.
    const bool startsSearch = !bLrmeEnabled && !bLargeFrame;
    // Enabled before anything is started, so that the end of even a very short run raises its
    // interrupt.
    hw::set(common::interruptEnable, common::done::avcPipe);
    if (!bLrmeEnabled) search.context = pipeContext;
    if (bLargeFrame) hw::write(dma::lrmeScaled, dma::attributes(dmaAttributes));
    if (startsSearch) setLRME(*run.slice, *run.picture, run.contextHeight, run.qp, false);
    hw::write(common::pipeStart,
              PipeStartWord(pipeContext, pipeContext) | common::pipe_start::run(1));

    if (bUseMcpuController)
        ConfigureMCPUs(run);
    else
        ConfigureNoMCPUs(run);
    if (startsSearch)
        hw::write(common::lrmeStart, common::start::run(1) | common::start::context(pipeContext));
    for (const std::uint32_t unit : MotionUnits()) {
        if (run.slice->slice_type == SLICE_TYPE_I) break;
        hw::write(unit + 0x100, reg::go);
        hw::write(unit + reg::motion::refinement + 0x100, reg::go);
    }
    // The input stage goes last. Where there is a sub-processor controller, that starts it.
    if (!bUseMcpuController)
        hw::write(reg::mcpu::inputGo, reg::go);
    else if (bNoMcpuMode)
        hw::write(reg::mcpu::units[reg::mcpu::mbInput].registers + reg::mcpu::control,
                  reg::mcpu::run);
}
