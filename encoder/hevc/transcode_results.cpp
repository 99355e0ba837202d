// The end of an H.265 run in the transcode stage: the units' rows are joined, and each slice
// segment gets its header, which needs their sizes.

#include "encoder/hevc/CHEVCController.h"

#include "arch/processor.h"
#include "encoder/bits/hevc_slice_header.h"
#include "encoder/control/MappedMemory.h"
#include "encoder/control/piodma.h"
#include "encoder/print.h"
#include "encoder/window.h"
#include "kernel/memory/cache.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CScopedLock.h"

#include <cstring>
#include <utility>

namespace reg = encoder_reg;
namespace xc = encoder_reg::hevc_transcode;

namespace {

/// False when the task has given up.
bool awaitStitchingTask(StitchingArguments& stitching) {
    // The lock is taken after the wait and held only to read the task's verdict.
    pellum::port::wait(stitching.done, PELLUM_FOR_EVER);
    const CScopedLock lock(stitching.lock);
    return !stitching.cancelled;
}

/// This and the next are for rows that fit the job's buffers.
MirelStatus stitchByDma(StitchingJob job, std::span<const std::uint32_t> sizes,
                        const _sStitchingFlagsType& flags) {
    // Rows alternate between the sources of the two units, and each source is read from front to
    // back. The status register is read again only when the slots counted last time are used up;
    // while the queue is full, the row stays the same and the error flag ends the loop. The job is
    // a copy, so moving its addresses on doesn't touch the caller's.
    std::uint32_t slots = 0;
    for (std::size_t row = 0; row < sizes.size() && !flags.bDmaError;) {
        if (slots == 0) slots = reg::piodma::freeSlots.of(hw::read(reg::piodma::status));
        if (slots == 0) {
            arch::relax();
            continue;
        }
        SetPIODMA(job.output, job.source[row % 2], sizes[row], row + 1 == sizes.size());
        job.output += sizes[row];
        job.source[row % 2] += sizes[row];
        --slots, ++row;
    }
    // Tells an error that came while rows were still being queued from one during the wait below;
    // only the message depends on it.
    const bool failedEarly = flags.bDmaError;
    while (!flags.bDmaError && !flags.bDmaDone)
        arch::relax();
    if (!flags.bDmaError) return MIREL_STATUS_SUCCESS;
    encoderDebug(failedEarly ? "PIODMA error IRQ received\n" : "Received error signal\n");
    CancelPIODMA();
    return MIREL_STATUS_TRANSCODE_ERROR;
}

// Needs sizes whose sums have been checked against the buffers, as CollectDataFromTranscode does
// before the call. With rows of 5, 7 and 3 bytes, the even source gives its first 5 and next 3,
// the odd one its 7, and they land at 0, 5 and 12.
MirelStatus stitchByProcessor(const StitchingJob& job, std::span<const std::uint32_t> sizes) {
    const Mapped<std::uint8_t> output(job.output, job.outputSize);
    const Mapped<std::uint8_t> even(job.source[0], job.sourceSize[0]);
    const Mapped<std::uint8_t> odd(job.source[1], job.sourceSize[1]);
    if (!output || !even || !odd) return MIREL_STATUS_INVALID_PARAMETERS;
    std::uint8_t* to = output.get();
    const std::uint8_t* from[] = {even.get(), odd.get()};
    for (std::size_t row = 0; row < sizes.size(); ++row) {
        // The hardware wrote these rows to memory behind the processor's cache, so lines left in
        // it must go before the copy reads them.
        KOR_dcache_invalidate(from[row % 2], sizes[row]);
        std::memmove(to, from[row % 2], sizes[row]);
        to += sizes[row];
        from[row % 2] += sizes[row];
    }
    return MIREL_STATUS_SUCCESS;
}

} // namespace

// Takes the run's counts from the units, joins its rows, writes the segments' headers, counts the
// bits and reports. A failure doesn't leave early: it is kept in status, skips the steps that
// depend on success, and reaches the host's side through the report.
void CHEVCController::ProcessTranscodeDone(void* record) {
    const auto& results = *static_cast<const CMIRELControllerTranscodeDoneCmd*>(record);
    const Run& run = runs[transcodeContext];
    encoderDebug("+ CHEVCController::ProcessTranscodeDone thread:%ld, contextID %d\n",
                 long{encoderTaskId()}, transcodeContext);
    CheckDMAIdle();
    PrintTranscodeCRCs(0);
    SelectPass(*run.picture);
    const auto ofBothUnits = [](std::uint32_t offset) {
        return hw::read(xc::units[0] + offset) + hw::read(xc::units[1] + offset);
    };
    const std::uint32_t size = ofBothUnits(xc::bytes);
    encoderDebug("CHEVCController::ProcessHevcTranscodeDone:: Encoder %d frame_num %d size %d\n",
                 EncCommParams.clientId, run.encodeOrder, size);
    // Without sub-processors the count is one too high, and so odd.
    const std::uint32_t nextRow = run.startRow + (ofBothUnits(xc::rowsDone) & 0xFFFE);
    // After a failure the units' row counters aren't relied on, and what was planned for the run
    // decides. Rows are macroblock rows here: a run from row 0 with a count of 69 ends at 68, the
    // odd one being dropped by the mask.
    const bool frameDone = results.failed ? run.frameDone : nextRow == picHeightInMb;
    encoderDebug("ProcessHevcTranscodeDone currMbRow %d pic_height_in_mbs %d frame_done %d\n",
                 nextRow, picHeightInMb, frameDone);
    hw::readWords(xc::units[1] + xc::state.first, output.state);
    output.sliceWord = hw::read(xc::units[1] + xc::sliceWord);

    std::uint32_t headerBytes = 0;
    MirelStatus status = CollectDataFromTranscode(run, results);
    if (status == MIREL_STATUS_SUCCESS) status = WriteSliceHeadersHevc(run, results, headerBytes);
    // Comes after the headers, because WriteSliceHeadersHevc takes the old value as the place of
    // the run's first segment. It is also added when the output was too small, so the message
    // below shows the size that was reached.
    output.used += size;
    if (status == MIREL_STATUS_OUTPUT_BUFFER_TOO_SMALL)
        encoderPrint("bitstream size overflow, buffer size: %d, bitstream size: %d\n",
                     OutputSize(*run.picture), static_cast<std::uint32_t>(output.used));
    // Header bytes count only under a data rate limit. They stay 0 when the rows couldn't be
    // joined.
    if (ManagesPictures())
        CountTranscodedBits(run, size + (video.bDataRateLimit ? headerBytes : 0));
    encoderDebug("CHEVCController:: XCode bitsFromTranscode %d transcode_frame_num %d thisslicelen "
                 "%d\n",
                 rcStatsParam.bitsFromTranscode, run.encodeOrder, 8 * headerBytes);

    // nextRow is one past the run's end, so the slice reported is that of the last row done. A CTU
    // row is two macroblock rows: 68 gives CTU row 33.
    const std::uint32_t slice = SliceAt(*run.slice, nextRow - 1);
    encoderDebug("xcode Done: currCtuRow = %d, curr_slice_number  = %d \n", nextRow / 2 - 1, slice);
    Report(STAGE_TRANSCODE, {.frameNumber = run.FrameNumber(),
                             .frameDone = frameDone,
                             .error = status,
                             .slice = slice});
    encoderDebug("- CHEVCController::ProcessTranscodeDone thread:%ld\n", long{encoderTaskId()});
}

/// Brings the run's rows into the output, unless they are wrong or don't fit.
MirelStatus CHEVCController::CollectDataFromTranscode(const Run& run,
                                                      const CMIRELControllerTranscodeDoneCmd& cmd) {
    const StitchingJob job = Stitching(run);
    // The wait comes before the checks below that may return, so that the task is through with the
    // buffers in those cases too. A task that has given up leaves this false, and the rows are
    // joined further down.
    const bool isStitched = StitchesByTask() && awaitStitchingTask(*pStitchingPtr);
    if (encoderDebugPrints) {
        encoderDebug("slice count %d\n", static_cast<int>(cmd.slicePositions.size()));
        for (const std::uint32_t position : cmd.slicePositions)
            encoderDebug("slice pos %d\n", position);
        encoderDebug("size count %d\n", static_cast<int>(cmd.sizes.size()));
        for (const std::uint32_t size : cmd.sizes)
            encoderDebug("size %d\n", size);
    }
    if (cmd.failed || cmd.sizes.size() != job.slices) return MIREL_STATUS_TRANSCODE_ERROR;
    // The sums have 64 bits, since sizes of 32 bits could wrap around and then seem to fit. Rows
    // of 5, 7 and 3 bytes need 8 in the first source, 7 in the second and 15 in the output.
    std::uint64_t bytes[2] = {};
    for (std::size_t row = 0; row < cmd.sizes.size(); ++row)
        bytes[row % 2] += cmd.sizes[row];
    if (bytes[0] > job.sourceSize[0] || bytes[1] > job.sourceSize[1] ||
        bytes[0] + bytes[1] > job.outputSize)
        return MIREL_STATUS_OUTPUT_BUFFER_TOO_SMALL;
    // Even rows that the task has joined count as delivered only once the checks above have
    // passed.
    if (isStitched) return MIREL_STATUS_SUCCESS;

    encoderDebug("Start stitching bitstreams post XC\n");
    // The processor copies when there are no sub-processors or when the task was meant to and gave
    // up; otherwise the DMA does it.
    const MirelStatus status = bNoMcpuMode || StitchesByTask()
                                   ? stitchByProcessor(job, cmd.sizes)
                                   : stitchByDma(job, cmd.sizes, pStitchingPtr->flags);
    encoderDebug("- CHEVCController::CollectDataFromTranscode\n");
    return status;
}

/// Adds the run's segments to the host's table, each with its header at the host's place for it.
MirelStatus CHEVCController::WriteSliceHeadersHevc(const Run& run,
                                                   const CMIRELControllerTranscodeDoneCmd& cmd,
                                                   std::uint32_t& headerBytes) {
    constexpr MirelStatus invalid = MIREL_STATUS_INVALID_PARAMETERS;
    const Mapped<CODED_DATA_HDR> header(run.picture->sOutput.CodedDataHeader);
    if (!header) return invalid;
    // Padding between runs belongs to the segment before it, so the last entry of the earlier run
    // grows by it and says how much is to be removed again. Before the first segment there is no
    // such entry.
    if (const std::uint32_t padding = output.bytes_to_be_removed;
        padding != 0 && output.slices != 0) {
        header->slices[output.slices - 1].size += padding;
        header->slices[output.slices - 1].bytesToRemove = static_cast<std::uint8_t>(padding);
        encoderDebug("[last]: slice_count = %d, remove = %d\n", output.slices, padding);
    }

    // The slice's own short-term set is written as the one behind the stream's.
    const std::uint32_t ownSet = rps.strps.num_short_term_ref_pic_sets;
    // With 3 sets in the stream, at 0 to 2, the slice's own goes to 3, and that index is used when
    // the slice doesn't choose one of the stream's. The copies must be made before the header
    // writer's view of the sets is built from them.
    const HEVC_SLICE_SHORT_TERM_RPS& chosen = run.sets->strps;
    rps.slice = *run.sets;
    rps.strps.rps[ownSet] = run.sets->own;
    HEVC_RPS sets(rps, chosen.short_term_ref_pic_set_sps_flag ? chosen.short_term_ref_pic_set_idx
                                                              : ownSet);
    sets.updateNumPocTotalCurr();

    HEVC_SLICE_HEADER_PARAMS& slice = *run.slice;
    // The walk overwrites this flag for each segment, together with the address and the entry
    // points.
    const auto hostsFlag = slice.dependent_slice_segment_flag;
    // The start row is halved because the walk counts in CTU rows, with one size for each of them.
    SegmentWalk walk(Slices(run), run.startRow / 2, cmd.sizes, cmd.slicePositions);
    // The index goes on from the segments of the frame's earlier runs, while the offset serves
    // only the trace.
    for (std::uint64_t offset = output.used; !walk.IsDone(); ++output.slices) {
        const std::uint32_t size = walk.Next(slice);
        // The sizes and positions don't match the layout.
        if (size == 0) return MIREL_STATUS_TRANSCODE_ERROR;
        // A segment that the hardware has coded as dependent can't be read as anything else.
        if (output.slices == header->kMaxSlices ||
            (slice.dependent_slice_segment_flag && !pps.dependent_slice_segments_enabled_flag))
            return invalid;
        // Generated for each segment after the walk has filled in its fields, and counted in bits,
        // hence the division. A length of 0 is treated as a failure.
        const std::uint32_t length = HEVC_Slice(slice).generateSliceHeaderInKF(sps, pps, sets) / 8;
        const std::uint32_t address = slice.header_addresses[output.slices];
        if (length == 0) return invalid;
        const Mapped<std::uint8_t> place(address, length);
        if (!place) return invalid;
        std::memcpy(place.get(), slice.header_bytes, length);
        encoderDebug("copy slice header %d to 0x%08x size %d\n", output.slices, address, length);
        encoderDebug("slice %d offset %d\n", output.slices, static_cast<std::uint32_t>(offset));

        // The entry is filled in only after the header has been copied, so a failure above leaves
        // the entry as it was. Its size is that of the coded rows alone; the header's is kept
        // apart. A later run may still add padding to it.
        CODED_DATA_SLICE& entry = header->slices[output.slices];
        entry.size = size;
        entry.bytesToRemove = 0;
        entry.headerAddress = address;
        entry.headerSize = length;
        headerBytes += length;
        offset += size;
    }
    slice.dependent_slice_segment_flag = hostsFlag; // the frame's later runs are set up by it
    encoderDebug("slice count is:%d\n", output.slices);
    if (video.verbose >> 7 & 1) DebugStats(*header);
    encoderDebug("- CHEVCController::WriteSliceHeadersHevc\n");
    return MIREL_STATUS_SUCCESS;
}

/// The parameter sets count once, with the first IDR frame.
void CHEVCController::CountTranscodedBits(const Run& run, std::uint32_t bytes) {
    // The exchange runs only for an IDR frame, so other frames leave the flag pending. It returns
    // the old value and clears it, so of an IDR frame in three runs only the first adds the
    // headers.
    const bool countsHeaders = run.picture->sFrameInfo.frameType == FRAME_TYPE_IDR &&
                               std::exchange(CurrentPass().headersPending, false);
    // Bytes become bits; headerPayload is in bits already. The sum grows with each run, and rate
    // control is given the total so far.
    rcStatsParam.bitsFromTranscode += 8 * bytes + (countsHeaders ? headerPayload : 0);
    rateControl->UpdateBits(run.encodeOrder, rcStatsParam, CRateControl::transcode,
                            EncCommParams.lookAheadPassRcIndex);
    encoderDebug("CHEVCController:: XCode frame_num = %d rcStatsParam.bitsFromTranscode = %d\n",
                 run.encodeOrder, rcStatsParam.bitsFromTranscode);
}
