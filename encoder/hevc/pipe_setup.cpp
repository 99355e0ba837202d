// The pipe's registers for one H.265 run.

#include "encoder/hevc/CHEVCController.h"

#include "encoder/hevc/cost_tables.h"
#include "encoder/print.h"
#include "encoder/window.h"

#include <algorithm>

namespace reg = encoder_reg;
namespace dma = encoder_reg::dma;

// --- resets ---

/// A light reset leaves the last run's settings in the units.
void CHEVCController::ResetPipe(bool isLight) const {
    encoderDebug(" + CMIRELCommonController::ProcessPipeReset thread:%ld codec_type %d\n",
                 long{encoderTaskId()}, EncCommParams.codecType);
    resetSourceChannels();
    hw::clear(reg::reset::options, 1 << 5);
    // The light way pulses the pipe's reset and clears the start row, but keeps the reference
    // slots and block costs. setPipe4PFrame counts on settings that stay in the units.
    if (isLight) {
        hw::pulse(reg::reset::control, reg::reset::pipe);
        hw::write(reg::common::startRow, 0);
        // With bLrmeEnabled the search isn't started along with the pipe, see StartPipeHardware,
        // so a reset of the pipe leaves it alone.
        if (!bLrmeEnabled) hw::pulse(reg::reset::control, reg::reset::lrme);
    } else {
        resetPipe();
        hw::fill(reg::decision::blockCosts, 5, 0x100000);
        resetReferenceSlots(video.bGlobalMotionEn);
        // Empties the slots in each unit that keeps its own copy of the references.
        for (const std::uint32_t references :
             {0x135003C, 0x131003C, 0x133003C, 0x137003C, 0x139003C, 0x13D003C})
            hw::fill(references, kSlots, 0);
        if (!bLrmeEnabled) resetSearch();
        // SetReconstruction repeats the first two for each run, but not the loop filters.
        if (bLargeFrame) {
            switchOffReconstruction(video);
            switchOffSearch();
            hw::write(reg::loop_filter::enable, 0); // the loop filters
            hw::write(reg::loop_filter::offsetEnable, 0);
        }
    }
    encoderDebug(" - CMIRELCommonController::ProcessPipeReset\n");
}

// --- a run ---

void CHEVCController::setPipe(Run& run) {
    static constexpr hw::Word placement[] = {
        {0x1120004, 0x00000C0}, {0x11304C4, 0x1580010}, {0x1130504, 0x1680010},
        {0x11304C8, 0x34F0004}, {0x1130508, 0x3530004},
    };
    encoderDebug("+ CHEVCController::SetPipe\n");
    hw::write(reg::common::pipeEnable, 1);
    // Comes first because it settles `switches` for this run, before the registers and parameters
    // are worked out.
    FollowSnrMode(run);
    placePipeChannels();
    placeSearchResultChannels();
    PlaceReferenceChannels();
    hw::writeAll(placement);
    // Names the contexts without the run bit. StartPipeHardware writes the same register again
    // with that bit once all the rest is in place.
    hw::write(reg::common::pipeStart, PipeStartWord(pipeContext, search.context));
    SetPipeControl(run);
    if (bNoMcpuMode) hw::fill(reg::decision::interShapes, 2, 0);
    // A mode without a weight table is passed over, and the one chosen before stays in force. This
    // is settled before the parameter blocks are filled.
    if (const std::uint32_t asked = ScalingWeightMode(run); hevc_cost::scalingWeights(asked))
        weightMode = asked;
    SetMdFwParams(run);
    SetMeFwParams(run);
    SetRcrFwParams(run);
    SetPipeWords(run);
    SetFrameWords(run);
    StartPipeHardware(run);
    encoderDebug("- CHEVCController::SetPipe\n");
}

/// For a P frame behind a P frame that was set up alike: the units have all the rest.
void CHEVCController::setPipe4PFrame(Run& run) {
    // Skips the channel placement, SetPipeControl, SetPipeWords and the Md, Me and Rcr parameters.
    // A change of slice type, reference counts, picture set or search range wouldn't reach the
    // pipe this way and needs setPipe.
    encoderDebug("+ CHEVCController::setPipe4PFrame\n");
    FollowSnrMode(run);
    hw::write(reg::common::pipeStart, PipeStartWord(pipeContext, search.context));
    SetFrameWords(run);
    StartPipeHardware(run);
}

/// What differs from run to run.
void CHEVCController::SetFrameWords(Run& run) const {
    // The run can't be const, as SetEntropyBuffers notes in it where the coded data will go.
    const HEVC_SLICE_HEADER_PARAMS& slice = *run.slice;
    SetQpWords(run);
    SetSearchResultInputs(run);
    SetReferences(run);
    SetRows(run);
    SetSource(run);
    SetBlockRecords(run);
    if (!bLargeFrame) SetBefFwParams(run);
    SetReconstruction(run);
    SetColocated(run);
    SetNeighbours(run);
    SetEntropyBuffers(run);
    SetWeights(run);

    // The counts go in as minus one, four bits each: QP 30 with two references in list 0 and one
    // in list 1 gives 0x1E00010.
    hw::write(reg::motion::slice, run.qp << 20 | (slice.num_ref_idx_l0_active_minus1 & 0xFu) << 4 |
                                      (slice.num_ref_idx_l1_active_minus1 & 0xFu) << 8);
    hw::write(reg::hevc::qp, run.qp);
    // One index runs through the two id maps, both scale tables and the reserved word, so their
    // order here is their order in the registers. The cast keeps a negative scale within 16 bits:
    // -256 becomes 0xFF00.
    std::uint32_t word = 0;
    hw::write(reg::hevc::pictureOrder[word++], slice.mb_ref_id_map);
    hw::write(reg::hevc::pictureOrder[word++], slice.collocated_ref_id_map);
    for (const auto* const table : {&slice.distance_scale, &slice.collocated_distance_scale})
        for (const std::int16_t scale : *table)
            hw::write(reg::hevc::pictureOrder[word++], static_cast<std::uint16_t>(scale));
    hw::write(reg::hevc::pictureOrder[word], slice.reserved1052);
}

/// For measurements the host can have every QP that is lowered for looks left alone, from one I
/// frame to another.
void CHEVCController::FollowSnrMode(const Run& run) {
    const MIREL_PICMGMT_PARAMS& picture = *run.picture;
    const bool decides = picture.bSnrMode && run.IsIntra() && !video.rc.bQPModOption;
    bool& isSnrMode = CurrentPass().isSnrMode;
    if (decides) isSnrMode = picture.snrMode >= 1;
    // Starts afresh from what was asked each time, so leaving the mode brings the switches back.
    // deRQPMod isn't touched by the mode.
    switches = askedSwitches;
    if (isSnrMode)
        switches.staticAreas = switches.bFlatAreaLowQpEn = switches.faQPModOption =
            switches.bExtremeLumaQPModEn = switches.lvQPMod = false;
    if (!decides) return;
    encoderDebug("SNRModeDebug F %d Mode %d FA %d UFA %d EL %d LV %d DR %d\n", run.FrameNumber(),
                 picture.snrMode, switches.bFlatAreaLowQpEn, switches.faQPModOption,
                 switches.bExtremeLumaQPModEn, switches.lvQPMod, switches.deRQPMod);
}

void CHEVCController::SetPipeControl(const Run& run) const {
    namespace format = reg::common::format;
    // Of the old value only the run bit is kept, so a transcode stage that is running goes on
    // while the context is replaced.
    if (bNoMcpuMode)
        hw::write(reg::common::hevcTranscodeStart,
                  (hw::read(reg::common::hevcTranscodeStart) & reg::common::start::run.mask()) |
                      reg::common::start::context(pipeContext));
    // Depth is told for luma and chroma apart, the latter straight from the sequence set. The wide
    // bit is set from 192 luma samples on.
    hw::write(reg::common::control, format::hevc(1) | format::deepLuma(IsDeep()) |
                                        format::deepChroma(sps.bit_depth_chroma_minus8 != 0) |
                                        format::wide(sps.pic_width_in_luma_samples > 191) |
                                        format::always(1) |
                                        format::sliceType(run.slice->slice_type) |
                                        format::chromaFormat(sps.chroma_format_idc) |
                                        format::searchRange(run.WindowCode()));
    hw::write(reg::common::pictureSize, picSizeInMbs);
    // The motion units hold their own copies of the picture size, in two successive words each.
    for (const std::uint32_t unit : MotionUnits())
        hw::fill(unit + 4, 2, picSizeInMbs);
    hw::write(reg::motion::sliceExtension, 0);
}

void CHEVCController::SetRows(const Run& run) const {
    encoderDebug("HEVC COMMON:: Adjusting contextHeight in MBs new = %d old = %d, init pos = %d \n",
                 run.rows, run.contextHeight, run.startRow);
    // This pair has room for the low byte of the start row only: row 260 goes in as 4. The full
    // values follow in registers of their own below.
    const std::uint32_t words[] = {run.startRow & 0xFF, narrowRows(run.rows)};
    hw::writeWords(reg::common::startRowByte, words);
    hw::writeWords(reg::motion::rows, words);
    for (const std::uint32_t unit : MotionUnits())
        hw::writeWords(unit + 0x108, words);
    hw::write(reg::motion::searchFlags, video.LrmeFlags[1]);
    hw::write(reg::common::startRow, run.startRow);
    hw::write(reg::common::rowsWide, run.rows);
}

// The table is indexed only for formats below 4; others get a pixel format of 0. A deep source
// takes the next number, so format 2 gives 18 with 8 bits and 19 with more. Only the low byte of
// input_bitdepth counts.
SourceFormat CHEVCController::Source() const {
    constexpr std::uint32_t pixelFormats[] = {20, 20, 18, 22};
    // A sequence without chroma hides the input's chroma format below. Huge means that the shorter
    // side is above 4096 too, so a large frame of 8192 by 4096 isn't, but one of 8192 by 4320 is.
    const bool isDeepSource = (video.input_bitdepth & 0xFF) != 8;
    return {.chromaFormat = sps.chroma_format_idc != 0 ? inputFormat : 0,
            .pixelFormat = inputFormat < 4 ? pixelFormats[inputFormat] + isDeepSource : 0,
            .packing = video.pix_pck,
            .isCompressed = video.PipeFlags.compressedSource != 0,
            .isHuge = bLargeFrame && std::min(video.ui32Width, video.ui32Height) > 4096};
}

void CHEVCController::SetSource(const Run& run) const {
    const MIREL_PICMGMT_PARAMS& picture = *run.picture;
    encoderDebug("HEVC COMMON:: encoder_addr_src_luma:%08x\n", picture.sourceLuma);
    encoderDebug("HEVC COMMON:: encoder_addr_src_chroma:%08x\n", picture.sourceChroma);
    encoderDebug("HEVC COMMON:: stride_source_luma:%d, stride_source_chroma:%d\n",
                 picture.sourceLumaStride, picture.sourceChromaStride);
    const SourceFormat format = Source();
    programSource(picture, format);
    // The low two bits are for luma and the rest for chroma: 6 gives 2 and 1. Input format 0
    // leaves the chroma register alone.
    hw::write(dma::sourceLuma + dma::source::order, video.LrmeFlags[2] & 3);
    if (inputFormat != 0)
        hw::write(dma::sourceChroma + dma::source::order, video.LrmeFlags[2] >> 2);
}

/// What the sub-processors read and write for each coding tree block.
void CHEVCController::SetBlockRecords(const Run& run) const {
    constexpr std::uint32_t shortRecord = 0x20, overrideRecord = 0x180, statisticsRecord = 0x270;
    constexpr std::uint32_t statisticsFlags = 1 << 27 | 1 << 1;
    const MIREL_PICMGMT_PARAMS& picture = *run.picture;
    const std::uint32_t blocks = WidthInCtbs() * HeightInCtbs();
    // Blocks that earlier runs have dealt with. A run from row 34 with 60 blocks to a row passes
    // over 17 * 60 = 1020 records.
    const std::uint32_t skipped = run.startRow / 2 * WidthInCtbs();

    // Either flag brings records. If both are set, the host's own data decides the record size
    // below.
    const bool hasRecords = video.bEnableFwOverride || picture.bOwnFirmwareData;
    // Told of both outcomes, since the last run may have had records where this one has none.
    doWithoutRecords(bNoMcpuMode && !hasRecords);
    if (hasRecords) {
        const std::uint32_t record = picture.bOwnFirmwareData ? shortRecord : overrideRecord;
        // With short records the 1020 blocks above come to 1020 * 32 = 32640 bytes.
        const std::uint32_t address = picture.firmwareData + skipped * record;
        const std::uint32_t size = roundUp(record * blocks, 64);
        hw::write(dma::firmwareData + dma::recordSize, record);
        openChannel(dma::firmwareData, address, size);
        encoderDebug("HEVC COMMON:: encoder_addr_fw_data:%08x\n", address);
        encoderDebug("HEVC COMMON:: encoder_addr_fw_data sz:%08x struct size %d\n", size, record);
    } else {
        hw::write(dma::firmwareData + dma::recordSize, 1024);
        closeChannel(dma::firmwareData);
    }

    // Either of the two flags is enough to have statistics written.
    if (!(video.EnableSelStatsFlags & statisticsFlags)) return closeChannel(dma::statistics);
    const std::uint32_t address = picture.statistics + skipped * statisticsRecord;
    const std::uint32_t size = roundUp(statisticsRecord * blocks, 64);
    openChannel(dma::statistics, address, size);
    encoderDebug("HEVC COMMON:: stats_DMA_addr:%08x\n", address);
    encoderDebug("HEVC COMMON:: statsDMABufferSz:%08x\n", size);
}

bool CHEVCController::ReadsColocated(const Run& run) const {
    return run.picture->coLocatedSource != 0 &&
           ((!run.IsIntra() && run.slice->slice_temporal_mvp_enabled_flag) || video.numFPCPUCand);
}

/// A resumed run begins two records early; stitchColoData puts them in order.
void CHEVCController::SetColocated(const Run& run) const {
    constexpr std::uint32_t record = hevc_block::colocatedRecord;
    const MIREL_PICMGMT_PARAMS& picture = *run.picture;
    // Needs a start row of at least 2, or the unsigned subtraction would wrap. With 60 blocks to a
    // row and a start at row 34 the offset is 1018 records.
    const std::uint32_t offset =
        run.IsRestart() ? (run.startRow / 2 * WidthInCtbs() - 2) * record : 0;
    // The offset is taken off the size, so the end of the buffer stays where it is for a run from
    // the top.
    const std::uint32_t size = roundUp(WidthInCtbs() * HeightInCtbs() * record, 64) - offset;
    encoderDebug("HEVC COMMON:: encoder_addr_src_colo:%08x\n", picture.coLocatedSource);
    // The channel and the motion unit's flag follow the same test, so the unit isn't told of
    // records that no channel brings.
    if (ReadsColocated(run))
        openChannel(dma::colocatedIn, picture.coLocatedSource + offset, size);
    else
        hw::write(dma::colocatedIn, 0);
    hw::write(reg::motion::colocated, std::uint32_t{ReadsColocated(run)} << 1);
    encoderDebug("HEVC COMMON:: encoder_addr_dst_colo:%08x\n", picture.coLocatedBuffer);
    if (picture.coLocatedBuffer == 0) return closeChannel(dma::colocatedOut);
    openChannel(dma::colocatedOut, picture.coLocatedBuffer + offset, size);
    hw::write(dma::colocatedOut + dma::rowOffset, 0);
}

/// Both have an entry for every four rows but the last.
void CHEVCController::SetNeighbours(const Run& run) const {
    constexpr std::uint32_t infoBytes = 192, pixelBytes[] = {256, 512, 512, 768}; // of a block
    // An entry covers four macroblock rows, which are two rows of blocks. A picture 34 blocks high
    // needs 35 / 2 - 1 = 16 entries; at 60 blocks to a row and 192 bytes each that makes 16 *
    // 11520 = 184320 bytes. A run resumed at row 32 has entry 8 and is also given the one above
    // it, 7, so a resumed run has to start at row 4 or later.
    const auto buffer = [&](std::uint32_t address, std::uint32_t bytesPerBlock) {
        const std::uint32_t stride = WidthInCtbs() * bytesPerBlock, entry = run.startRow / 4;
        const std::uint32_t size = stride * ((HeightInCtbs() + 1) / 2 - 1);
        if (!run.IsRestart()) return NeighbourBuffer{address, size};
        return NeighbourBuffer{address, size, stride, stride * (entry - 1), stride * entry};
    };
    encoderDebug("HEVC COMMON:: encoder_addr_src_nbr_info:%08x\n", video.p_apsSrcNbrInfo);
    encoderDebug("HEVC COMMON:: encoder_addr_src_nbr_pixels:%08x\n", video.p_apsSrcNbrPixels);
    encoderDebug("HEVC COMMON:: encoder_addr_dst_nbr_info:%08x\n", video.p_apsSrcNbrInfo);
    encoderDebug("HEVC COMMON:: encoder_addr_dst_nbr_pixels:%08x\n", video.p_apsSrcNbrPixels);
    // Input and output share one buffer: what a row leaves there is what the next one reads.
    programNeighbours(dma::neighbourInfoIn, dma::neighbourInfoOut,
                      buffer(video.p_apsSrcNbrInfo, infoBytes));
    programNeighbours(
        dma::neighbourPixelsIn, dma::neighbourPixelsOut,
        buffer(video.p_apsSrcNbrPixels, inputFormat < 4 ? pixelBytes[inputFormat] : 0));
    // Up to four macroblock rows are two rows of blocks, for which the size above comes to 0.
    // There is nothing to hand on, so all four channels are switched off after programNeighbours.
    if (picHeightInMb >= 5) return hw::write(dma::neighbourInfoIn, dma::enabled | 0x10000000);
    for (const std::uint32_t channel : {dma::neighbourInfoIn, dma::neighbourInfoOut,
                                        dma::neighbourPixelsIn, dma::neighbourPixelsOut})
        hw::write(channel, 0);
}

// Each pipe context has buffers of its own, so frames in different contexts don't overwrite each
// other's data. The addresses are also kept in the run.
void CHEVCController::SetEntropyBuffers(Run& run) const {
    for (std::uint32_t k = 0; k < dma::hevcEntropyOut.count; ++k) {
        const std::uint32_t channel = dma::hevcEntropyOut[k];
        run.entropy[k] = video.p_apsCavlc[k][pipeContext];
        encoderDebug("HEVC COMMON:: encoder_addr_entropy[%d][%d]:%08x\n", k, pipeContext,
                     run.entropy[k]);
        hw::write(channel + 0x28, 0);
        openChannel(channel, run.entropy[k], video.p_apsCavlcSize[k][pipeContext]);
        // The counts of the writing and the reading side start from 0 together, so the reader
        // doesn't take an earlier frame's amount for this one's.
        hw::write(channel + dma::contextOffset + 4 * pipeContext, 0);
        hw::write(channel + dma::contextCount + 4 * pipeContext, 0);
        hw::write(dma::hevcEntropyIn[k] + dma::contextCount + 4 * pipeContext, 0);
    }
}

/// What pipe and transcode stage are told of the picture parameter set.
std::uint32_t CHEVCController::PictureWord(bool hasQpDeltas) const {
    namespace field = reg::hevc::pps;
    // Whether there are QP deltas is the caller's word and not read from the picture set;
    // SetPipeWords passes ModulatesQp().
    return field::constrainedIntra(pps.constrained_intra_pred_flag != 0) |
           field::transformSkip(pps.transform_skip_enabled_flag != 0) |
           field::qpDelta(hasQpDeltas) |
           field::chromaQpOffsetList(pps.chroma_qp_offset_list_enabled_flag != 0) |
           field::qpDeltaDepth(pps.diff_cu_qp_delta_depth) |
           field::chromaQpOffsetDepth(pps.diff_cu_chroma_qp_offset_depth) |
           field::transquantBypass(pps.transquant_bypass_enabled_flag != 0) |
           field::chromaQpOffsetsMinus1(pps.chroma_qp_offset_list_len_minus1) |
           field::wavefronts(pps.entropy_coding_sync_enabled_flag != 0);
}

CHEVCController::SliceWords
CHEVCController::PipeSlice(const HEVC_SLICE_HEADER_PARAMS& slice) const {
    namespace hevc = reg::hevc;
    // Sign hiding comes from the picture set, though it is told in the slice word. The second word
    // joins the reference counts with the index of the collocated picture.
    const std::uint32_t header =
        hevc::slice::dependent(slice.dependent_slice_segment_flag != 0) |
        hevc::slice::type(slice.slice_type) |
        hevc::slice::temporalMvp(slice.slice_temporal_mvp_enabled_flag != 0) |
        hevc::slice::saoLuma(slice.slice_sao_luma_flag != 0) |
        hevc::slice::saoChroma(slice.slice_sao_chroma_flag != 0) |
        hevc::slice::mvdL1Zero(slice.mvd_l1_zero_flag != 0) |
        hevc::slice::signHiding(pps.sign_data_hiding_enabled_flag != 0) |
        hevc::slice::cabacInit(slice.cabac_init_flag != 0) |
        hevc::slice::collocatedFromL0(slice.collocated_from_l0_flag != 0) |
        hevc::slice::fiveMinusMergeCandidates(slice.five_minus_max_num_merge_cand) |
        hevc::slice::chromaQpOffset(slice.cu_chroma_qp_offset_enabled_flag != 0);
    return {header, ReferenceCountsWord(slice) | hevc::collocatedIndex(slice.collocated_ref_idx)};
}

// Writes what holds for sequence, picture set and slice. setPipe4PFrame doesn't come here, so
// these words stay until the next setPipe.
void CHEVCController::SetPipeWords(const Run& run) const {
    namespace hevc = reg::hevc;
    constexpr std::uint32_t blockSizes =
        0x1C80; // coding blocks from 8 to 32, transforms from 4 to 32
    const HEVC_SLICE_HEADER_PARAMS& slice = *run.slice;
    const auto offsets = [](std::int32_t cb, std::int32_t cr) {
        return hevc::pps::cbQpOffset(asWord(cb)) | hevc::pps::crQpOffset(asWord(cr));
    };
    // An id beyond the eight that have offsets has none.
    const auto ids = std::span(video.pps_ids).first(std::size(pps.pps_cb_qp_offset));
    // Looks for the slice's id among the ids of the session, and its position is the index into
    // the offsets. Of equal ids the first counts. An id that isn't found gives ids.size(), which
    // the test below turns into offsets of 0. With bQPModOption the first entry is used whatever
    // the id.
    const auto set =
        video.rc.bQPModOption
            ? 0
            : static_cast<std::size_t>(std::ranges::find(ids, slice.slice_pic_parameter_set_id) -
                                       ids.begin());

    const std::uint32_t sequence =
        hevc::sps::chromaFormat(sps.chroma_format_idc) | blockSizes |
        hevc::sps::pcm(sps.pcm_enabled_flag != 0) |
        hevc::sps::strongSmoothing(sps.strong_intra_smoothing_enabled_flag != 0);
    const std::uint32_t picture =
        PictureWord(ModulatesQp()) |
        (set < ids.size() ? offsets(pps.pps_cb_qp_offset[set], pps.pps_cr_qp_offset[set]) : 0);
    const auto [header, references] = PipeSlice(slice);

    // Collocated input, an IDR period and search range 5 give 2 | 4 | 0x10 | 0x5000 = 0x5016. Only
    // the low three bits of the range fit.
    hw::write(hevc::options, std::uint32_t{ReadsColocated(run)} << 1 |
                                 std::uint32_t{video.rc.ui32IdrPeriod != 0} << 2 | 1 << 4 |
                                 (run.searchRange & 7) << 12);
    hw::write(hevc::PicSizeInMbs, picSizeInMbs);
    hw::write(hevc::BitDepth, BitDepthWord());
    hw::write(hevc::SPS, sequence);
    hw::write(hevc::PPS, picture);
    for (std::uint32_t i = 0; i < hevc::chromaQpOffsetList.count; ++i)
        hw::write(hevc::chromaQpOffsetList[i],
                  offsets(pps.cb_qp_offset_list[i], pps.cr_qp_offset_list[i]));
    hw::write(hevc::SliceHeader, header);
    hw::write(hevc::referenceCounts, references);

    // Spares the work of preparing the output when prints are off.
    if (!encoderDebugPrints) return;
    encoderDebug("HEVC COMMON:: search_range: %x\n", run.searchRange);
    encoderDebug("HEVC COMMON:: disable_skip_mode: %x\n", video.disable_skip_mode);
    encoderDebug("HEVC COMMON:: disable_intra_mode: %x\n", video.disable_intra_mode);
    encoderDebug("HEVC COMMON:: mode_8x8_transform: %x\n", video.mode_8x8_transform);
    encoderDebug(
        "HEVC PIPE:: sps->pic_width_in_luma_samples %d sps->pic_height_in_luma_samples %d\n",
        sps.pic_width_in_luma_samples, sps.pic_height_in_luma_samples);
    encoderDebug("HEVC PIPE:: PicSizeInMbs.all %x\n", picSizeInMbs);
    encoderDebug("HEVC PIPE:: sps->bit_depth_luma_minus8 %d sps->bit_depth_chroma_minus8 %d\n",
                 sps.bit_depth_luma_minus8, sps.bit_depth_chroma_minus8);
    encoderDebug("HEVC PIPE:: BitDepth.all %x\n", BitDepthWord());
    encoderDebug("HEVC PIPE:: SPS.all %x\n", sequence);
    encoderDebug("HEVC PIPE:: PPS.all %x\n", picture);
    encoderDebug("HEVC PIPE:: SliceHeader.all %x\n", header);
}

void CHEVCController::StartPipeHardware(const Run& run) {
    using enum reg::mcpu::Id;
    // The search goes along with the pipe unless bLrmeEnabled has it run apart, and large frames
    // do without it. It is aimed below even for those, but neither set up nor started.
    const bool startsSearch = !bLrmeEnabled && !bLargeFrame;
    if (!bLrmeEnabled) {
        search.startRow = run.startRow;
        AimSearch(*run.slice, *run.picture, run.refDescriptor, run.searchRange, run.qp);
    }
    if (startsSearch) setLRME(*run.picture, run.contextHeight, false);
    // Enabled before the pipe starts, so that the end of even a short run is reported.
    hw::set(reg::common::interruptEnable, reg::common::done::hevcPipe);
    hw::write(reg::reconstruction::sourceGo, reg::go);
    // From here on the pipe runs, so whatever it reads has to be in the registers by now.
    hw::write(reg::common::pipeStart,
              PipeStartWord(pipeContext, search.context) | reg::common::pipe_start::run(1));

    // Where there is a sub-processor controller, that starts them.
    if (!bUseMcpuController) {
        ConfigureNoMCPUs(run);
        if (!bNoMcpuMode) hw::write(reg::motion::sourceGo, reg::go);
    } else {
        ConfigureMCPUs(run);
        // With bNoMcpuMode the sub-processors are started one by one here, after ConfigureMCPUs
        // has prepared them.
        for (const auto unit : {motionEst, mbInput, md5, rcr5, bef5, seb5})
            if (bNoMcpuMode)
                hw::write(reg::mcpu::units[unit].registers + reg::mcpu::control, reg::mcpu::run);
    }
    if (!run.IsIntra()) {
        for (const std::uint32_t unit : MotionUnits())
            for (const std::uint32_t offset : {0x0104, 0x4110, 0x8110})
                hw::write(unit + offset, 1);
        for (const std::uint32_t unit : MotionUnits())
            for (const std::uint32_t offset : {0x0100, 0x4100, 0x8100})
                hw::write(unit + offset, reg::go);
    }
    // Last of all, when the pipe and the units are already under way.
    if (startsSearch) StartSearch();
}
