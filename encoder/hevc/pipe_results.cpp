// What an H.265 run of the pipe leaves: for the host, for rate control and for the next frame.

#include "encoder/hevc/CHEVCController.h"

#include "encoder/control/MappedMemory.h"
#include "encoder/print.h"
#include "encoder/window.h"

#include <algorithm>

namespace mcpu = encoder_reg::mcpu;

/// This and the next: false when the host's memory can't be reached.
bool CHEVCController::CollectDataFromCpus(const Run& run) {
    const MIREL_PICMGMT_PARAMS& picture = *run.picture;
    encoderDebug(
        "+ CHEVCController::hevcCollectDataFromCpus pipe_context_id %d coded_data_hdr 0x%llx\n",
        pipeContext, static_cast<unsigned long long>(picture.sOutput.CodedDataHeader));
    // Both records are copied once, and the sums, rate control and the host's header all use these
    // copies.
    const auto rcr5 = hw::readRecord<hevc_block::Rcr5>(mcpu::units[mcpu::rcr5].data);
    const auto shareMemSeb5 = hw::readRecord<hevc_block::Seb5>(mcpu::units[mcpu::seb5].data);
    Pass& pass = CurrentPass();
    // Added up over the runs of a frame, as a frame may be coded in several.
    pass.varianceSum += hw::read(mcpu::varianceSum);
    encoderDebug("VarSum %d VarMax %d VarMin %d\n", pass.varianceSum, 0, 0); // none are measured
    encoderDebug("Droppable P Measure: residualBits = %d, intraCount = %d\n",
                 shareMemSeb5.residualBits, shareMemSeb5.intraCount);
    sums.Add(rcr5, shareMemSeb5);

    encoderDebug("shareMemSeb5.SATDIntraCodedLumaSum=%x\n", shareMemSeb5.SATDIntraCodedLumaSum);
    rcStatsParam.SATDIntraCodedLumaSum += shareMemSeb5.SATDIntraCodedLumaSum;
    rcStatsParam.SATDInterCodedLumaSum += shareMemSeb5.interSatd;
    rcStatsParam.intraCount += shareMemSeb5.intraCount;
    rcStatsParam.interCount += shareMemSeb5.interCount;
    rcStatsParam.activity += rcr5.activity;
    rcStatsParam.pipeWord += rcr5.pipeWord;
    // Rate control is handed the running totals, not this run's share, and only after the run's
    // header and residual bits have been added to them.
    if (ManagesPictures() && video.rc.bUseCAVLCBits) {
        rcStatsParam.bitsFromCAVLC += shareMemSeb5.headerBits + shareMemSeb5.residualBits;
        rateControl->UpdateBits(run.encodeOrder, rcStatsParam, CRateControl::pipe,
                                EncCommParams.lookAheadPassRcIndex);
        encoderDebug("CHEVCController:: Pipe frame_num = %d rcStatsParam.bitsFromCAVLC = %d\n",
                     run.encodeOrder, rcStatsParam.bitsFromCAVLC);
    }
    // Distortion and modulation need the whole frame, so they wait for the run that ends it. The
    // last argument tells Observe that this is a first frame, by its number or by the host's flag.
    if (run.frameDone) {
        pass.distortion = sums.distortion;
        pass.modulation.Observe(sums.blocks, pass.varianceSum,
                                run.FrameNumber() == 0 || picture.bFirstFrame);
    }

    // The sums and rate control have already taken in this run when the mapping fails. Collecting
    // the same run again after a false would count it twice.
    const Mapped<CODED_DATA_HDR> header(picture.sOutput.CodedDataHeader);
    if (!header) return false;
    // These are this run's figures alone, unlike the totals above.
    CODED_DATA_COUNTERS counters = {};
    counters.ui16_I_MbCnt = shareMemSeb5.intraCount;
    counters.ui16_Inter_MbCnt = shareMemSeb5.interCount;
    counters.ui16_Skipped_MbCnt = shareMemSeb5.skippedCount;
    counters.ui32_BestInterSumSatd = shareMemSeb5.bestInterSatd;
    counters.ui32_BestIntraSumSatd = shareMemSeb5.bestIntraSatd;
    counters.ui32_InterSumSatd = shareMemSeb5.interSatd;
    counters.ui32_IntraSumSatd = shareMemSeb5.SATDIntraCodedLumaSum;
    counters.residualBits = shareMemSeb5.residualBits;
    FillHeader(*header, counters, pipeContext);
    // Divides by the macroblocks of the whole picture even if the run covered a part, so the
    // average is complete only with the frame's last run. A sum of 816000 over 120 by 68
    // macroblocks gives 100.
    header->averageVariance = pass.varianceSum / (picWidthInMb * picHeightInMb);
    header->hostWords[0] = picture.sFrameInfo.hostWord0;
    header->hostWords[1] = picture.sFrameInfo.hostWord1;
    if (run.frameDone && LowersStaticAreas() && bUseMcpuController)
        staticAreas.Collect(StaticAreaFrame(run), sums.totalLowQPMBHasCBP, *header);
    if (video.verbose >> 7 & 1) DebugStats(*header);
    encoderDebug("- CHEVCController::hevcCollectDataFromCpus\n");
    return true;
}

/// The records on both sides of a resumed run's start have changed places.
bool CHEVCController::stitchColoData(const Run& run) const {
    constexpr std::uint32_t record = hevc_block::colocatedRecord;
    const std::uint64_t buffer = run.picture->coLocatedBuffer;
    // Having nothing to put in order counts as success.
    if (!run.IsRestart() || buffer == 0) return true;
    // Maps just the two records that meet at the seam. Rows are of 16 lines and blocks of 32, so
    // with 60 blocks to a row and a start at row 34 these are 17 * 60 - 1 = 1019 and 1020.
    const Mapped<std::uint8_t> seam(buffer + (run.startRow / 2 * WidthInCtbs() - 1) * record,
                                    2 * record);
    if (seam) std::swap_ranges(seam.get(), seam.get() + record, seam.get() + record);
    encoderDebug("- CHEVCController::stitchColoData\n");
    return static_cast<bool>(seam);
}
