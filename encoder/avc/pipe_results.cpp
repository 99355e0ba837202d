// What an H.264 run of the pipe leaves: for the host, for rate control and for the next run.

#include "encoder/avc/CAVCController.h"

#include "encoder/control/MappedMemory.h"
#include "encoder/print.h"
#include "encoder/window.h"

#include <algorithm>

namespace mcpu = encoder_reg::mcpu;

namespace {

/// The bits of EnableSelStatsFlags, and the words of the header that each fills.
void addSelectedStatistics(CODED_DATA_HDR& header, const avc_block::ReconChroma& run,
                           std::uint32_t flags) {
    // An entry covers count words starting at first. Bit 0, for example, adds six counters onto
    // what header words 0 to 5 already hold, so these grow from call to call. Bit 3 overwrites
    // words 18 to 21 instead, leaving only the latest run's values there.
    constexpr struct {
        std::uint32_t bit, first, count;
        bool isSum;
    } groups[] = {
        {0, 0, 6, true}, {2, 6, 4, true}, {4, 10, 4, true}, {5, 14, 4, true}, {3, 18, 4, false}};
    // Bit 4 takes precedence over bit 5: flags of 0x30 become 0x10, so words 10 to 13 are filled
    // and words 14 to 17 are left as they stand.
    if (flags & 1 << 4) flags &= ~(1u << 5);
    for (const auto& [bit, first, count, isSum] : groups)
        for (std::uint32_t i = first; flags >> bit & 1 && i < first + count; ++i)
            header.selectedStatistics[i] =
                run.selectedStatistics[i] + (isSum ? header.selectedStatistics[i] : 0);
}

} // namespace

/// This and the next two: false when the host's memory can't be reached.
bool CAVCController::CollectDataFromCpus(const Run& run) {
    using avc_block::at;
    const std::uint32_t address = run.picture->sOutput.CodedDataHeader;
    encoderDebug(
        "+ CAVCController::CollectDataFromCpus pipe_context_id %d coded_data_hdr 0x%08llx, "
        "sz = %lu\n",
        pipeContext, static_cast<unsigned long long>(address), sizeof(CODED_DATA_HDR));
    const auto input = hw::readRecord<avc_block::MbInputResults>(mcpu::varianceSum);
    const auto chroma = hw::readRecord<avc_block::ReconChroma>(at(mcpu::reconChroma));
    const auto counters = hw::readRecord<CODED_DATA_COUNTERS>(encoder_reg::avc::counters.first);
    // The picture goes on in a later run, so its state is copied out while it still stands in the
    // sub-processors' memory. stitchColoData later puts colocatedRecord at the seam between the
    // two runs.
    if (!run.frameDone) {
        restartArea = hw::readRecord<avc_block::RestartArea>(
            at(mcpu::intraEst, offsetof(avc_block::IntraEst, restart)));
        colocatedRecord = hw::readRecord<avc_block::ColocatedRecord>(
            at(mcpu::modeDecision, offsetof(avc_block::ModeDecision, colocated)));
    }
    if (RestrictsVectors()) {
        savedMvCount = hw::read(at(mcpu::modeDecision, offsetof(avc_block::ModeDecision, mvCount)));
        encoderDebug("Saved MV Count is %d\n", savedMvCount);
    }

    Pass& pass = CurrentPass();
    pass.varianceSum += input.varianceSum;
    varianceMax = std::max(varianceMax, input.varianceMax);
    varianceMin = std::min(varianceMin, input.varianceMin);
    encoderDebug("VarSum %d VarMax %d VarMin %d\n", pass.varianceSum, varianceMax, varianceMin);

    rcStatsParam.bitsFromCAVLC +=
        CountBits(counters.headerBits + counters.residualBits, CRateControl::pipe, pipeContext);
    rcStatsParam.SATDIntraCodedLumaSum += counters.ui32_IntraSumSatd;
    rcStatsParam.SATDInterCodedLumaSum += counters.ui32_InterSumSatd;
    rcStatsParam.intraCount += counters.ui16_I_MbCnt;
    rcStatsParam.interCount += counters.ui16_Inter_MbCnt;
    rcStatsParam.activity += chroma.activity;
    rcStatsParam.pipeWord += chroma.pipeWord;
    // UpdateBits is given the running totals, not just this run's share, so it has to come after
    // the additions above.
    if (video.rc.ui32RCFlag != MIREL_RC_OFF && video.rc.bUseCAVLCBits) {
        rateControl->UpdateBits(run.encodeOrder, rcStatsParam, CRateControl::pipe,
                                EncCommParams.lookAheadPassRcIndex);
        encoderDebug("CAVCController:: Pipe frame_num = %d rcStatsParam.bitsFromCAVLC = %d\n",
                     run.encodeOrder, rcStatsParam.bitsFromCAVLC);
    }
    // A picture split over two runs clears the sums in the first and adds to them in the second.
    // When frameDone is set they therefore cover the whole picture, which is why Adapt waits for
    // it.
    if (!run.IsRestart()) sums = {};
    sums.qp += counters.ui32_QpyInter + counters.ui32_QpyIntra;
    sums.FlatMBCount += input.FlatMBCount;
    sums.FlatMBBits += input.FlatMBBits;
    sums.totalLowQPMBHasCBP += chroma.totalLowQPMBHasCBP;
    if (run.frameDone && LowersFlatAreas())
        pass.flatAreas.Adapt({run.picture->sFrameInfo.frameNumber, run.qp, sums.qp,
                              rcStatsParam.bitsFromCAVLC, sums.FlatMBCount, sums.FlatMBBits});

    // The statistics above have been added by the time the mapping can fail, so this method is to
    // be called once for a run: a second call would count the same bits and macroblocks again. On
    // failure the header stays unwritten and staticAreas collects nothing.
    const Mapped<CODED_DATA_HDR> header(address);
    if (!header) return false;
    FillHeader(*header, counters, pipeContext);
    header->averageVariance = pass.varianceSum / Macroblocks();
    header->varianceExtremes[0] = varianceMin;
    header->varianceExtremes[1] = varianceMax;
    if (KeepsHistory()) std::ranges::copy(input.lumaStatistics, header->lumaStatistics);
    addSelectedStatistics(*header, chroma, video.EnableSelStatsFlags);
    // Collect is handed the header, so it comes after the header has been filled, and after the
    // last run, when the low-QP count is complete.
    if (run.frameDone && LowersStaticAreas())
        staticAreas.Collect(StaticAreaFrame(run), sums.totalLowQPMBHasCBP, *header);
    if (video.verbose >> 7 & 1) DebugStats(*header);
    encoderDebug("- CAVCController::CollectDataFromCpus\n");
    return true;
}

/// The statistics channel leaves the last macroblock's entry behind.
bool CAVCController::KeepLastHistoryEntry(const Run& run) const {
    constexpr std::uint32_t entry = 0x12C58D8, words = 4;
    if (!KeepsHistory()) return true;
    // This is the buffer that SetMacroblockRecords opens for writing history, not the one it
    // reads: encodeOrder 5 writes buffer 0 and reads buffer 1. Entries are 16 bytes, so with 8160
    // macroblocks the last one lies at byte 130544.
    const std::uint64_t buffer = video.historyBuffers[(run.encodeOrder + 1) % 2];
    const Mapped<std::uint32_t> last(buffer + 4 * words * (Macroblocks() - 1), words);
    if (last) hw::readWords(entry, {last.get(), words});
    return static_cast<bool>(last);
}

/// Joins the motion data of a resumed run to those of the run before.
bool CAVCController::stitchColoData(const Run& run) const {
    // The record to replace belongs to the last macroblock of the row above startRow. At 256
    // macroblocks a row and startRow 68 that is record 68 * 256 - 1 = 17407. The subtraction needs
    // a startRow of at least 1. A run with nothing to join counts as success.
    const std::uint64_t buffer = run.picture->coLocatedBuffer;
    if (!IsWide() || !run.IsRestart() || buffer == 0) return true;
    encoderDebug("stitch colo data encode_row_init %d\n", run.startRow);
    encoderDebug("+ CAVCController::stitchColoDataAvc\n");
    const Mapped<avc_block::ColocatedRecord> seam(buffer + (run.startRow * widthInMbs - 1) *
                                                               sizeof(colocatedRecord));
    if (seam) *seam = colocatedRecord;
    encoderDebug("- CAVCController::stitchColoDataAvc\n");
    return static_cast<bool>(seam);
}
