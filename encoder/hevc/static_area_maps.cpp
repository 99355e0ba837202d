/*
 * Finds the macroblocks that stay without residual over several pictures and decides by how much
 * their QP is lowered. Start sizes the maps, SetPattern plans which pictures are counted, and
 * BeginWithQp sets the first step. For a picture, Choose picks map and delta, WriteMap hands them
 * to the hardware, and Collect reads the results back at its end. What Collect counts and adapts
 * steers later calls of Choose, through accumCbp0Cnts, flags and LowerDeltaQP. The map comes from
 * the host, from a task or from counting done here, depending on the selector.
 */
#include "encoder/hevc/static_area_maps.h"

#include "arch/round_up.h"
#include "encoder/codec/host_static_areas.h"
#include "encoder/print.h"
#include "encoder/window.h"

#include <algorithm>
#include <utility>

namespace {
constexpr encoder_reg::Array kZeroCbpMap = encoder_reg::hevc::zeroCbpMap;
constexpr std::uint32_t kOnTask = StaticAreas::kOnTask, kByHost = StaticAreas::kByHost;
} // namespace

// --- the session ---

bool StaticAreaMaps::Start(std::uint32_t itsSelector, const HEVC_SEQUENCE_HEADER_PARAMS& sps,
                           const ValidArea& valid, int taskPriority) {
    constexpr std::uint32_t widest = 256, mostMacroblocks = 34560;
    // The old task works on the same areas, so it goes before they are set up anew.
    task.reset();
    const std::uint32_t columns = (sps.pic_width_in_luma_samples + 15) / 16;
    // Above this size one bit stands for two by two macroblocks. Odd sizes round up, so 135 rows
    // become 68, and a size is at least 1.
    isHalfSize = sps.pic_width_in_luma_samples > 1920 || sps.pic_height_in_luma_samples > 1088;
    const auto inBits = [&](std::uint32_t size) {
        return std::max((size + isHalfSize) >> isHalfSize, 1u);
    };
    width = inBits(columns);
    height = inBits(valid.heightInMb);
    validWidth = inBits(valid.widthInMb);
    LowerDeltaQP = firstDeltaQp = prevLowerDeltaQP = 0;
    previousIsIDR = false;
    lowering = {};
    flags = {};
    border = {};
    CountAnew();

    // Stays 0 until all checks have passed, so a refused start leaves the maps off. A selector of
    // 0 is no error.
    selector = 0;
    if (itsSelector == 0) return true;
    const std::uint32_t padded = arch::round_up(columns, 32);
    // The limit applies to the padded width: 240 columns count as 256, and with them 135 rows just
    // fit while 136 don't.
    if (itsSelector > kByHost || padded > widest || padded * valid.heightInMb > mostMacroblocks ||
        !areas.Start(width, height, itsSelector))
        return false;
    selector = itsSelector;
    if (selector == kOnTask) task = std::make_unique<StaticAreaTask>(areas, taskPriority);
    return true;
}

/// The task needs a frame's time for its work, so its last count comes earlier.
void StaticAreaMaps::SetPattern(const Pattern& itsPattern) {
    pattern = itsPattern;
    const auto [GOP_M, frameRate, idrPeriod, isHierarchical, hasDataRateLimit] = pattern;
    const bool isFast = frameRate > 120, isOnTask = selector == kOnTask;
    // The three samples are values of accumCbp0Cnts at which Collect counts a picture. Without
    // hierarchy or task, a GOP_M of 1 has a period of 3 and samples 0, 1 and 2; a hierarchy at 60
    // frames per second has a period of 4 and samples 1, 2 and 3.
    const std::uint32_t ibPeriod = isHierarchical ? (isFast ? 8 : 4)
                                   : GOP_M == 1   ? (isOnTask ? 4 : 3)
                                   : GOP_M == 2   ? 4
                                                  : GOP_M;
    const std::uint32_t early = (isHierarchical || isOnTask) && isFast;
    auto& [ibStartIdx, ibSampleTwo, ibSampleThree] = samples;
    ibStartIdx = isHierarchical || (GOP_M != 1 && GOP_M != 3);
    ibSampleTwo = (ibPeriod - early) / 2;
    ibSampleThree = ibPeriod - 1 - early;
    // Two equal samples make Collect count the same picture twice: with a GOP_M of 1 they are 0, 2
    // and 2.
    if (isOnTask && !isFast && !isHierarchical) ibSampleThree = ibSampleTwo;
    if (isOnTask && !isFast && isHierarchical && GOP_M == 1)
        ibStartIdx = 0, ibSampleTwo = 1, ibSampleThree = 2;
    encoderDebug("IBDebug GOP_M %d ibPeriod %d ibStartIdx %d ibSampleTwo %d ibSampleThree %d\n",
                 GOP_M, ibPeriod, ibStartIdx, ibSampleTwo, ibSampleThree);
}

void StaticAreaMaps::BeginWithQp(std::int32_t qp) {
    // The first step is 3 to 9: a QP of 28 gives 7, one of 35 counts as 30 and gives 9.
    // firstDeltaQp keeps it for later first frames.
    LowerDeltaQP = firstDeltaQp = std::clamp(qp, 24, 30) - 21;
}

bool StaticAreaMaps::Accepts(const MIREL_PICMGMT_PARAMS& picture) const {
    return selector != kByHost || host_static_areas::accepts(picture, MapWords());
}

// --- a frame's start ---

void StaticAreaMaps::CountAnew() {
    accumCbp0Cnts = 0;
    bCbp0CntBufReset = true;
}

void StaticAreaMaps::Send(Sent by) {
    lowering.mapMode = by;
    const std::uint32_t words = MapWidth(), last = validWidth - 1;
    // The loop below only sets bits, so the border must begin empty.
    border = {};
    std::copy_n(flags.words.begin(), std::min(words, 4u), border.top);
    std::copy_n(flags.words.begin() + (height - 1) * words, std::min(words, 4u), border.bottom);
    // Rows beyond the bits of the border arrays are left out. The right edge is the last valid
    // column: column 119 is bit 23 of word 3, and row 40 goes to bit 8 of word 1.
    for (std::uint32_t y = 0; y < std::min<std::uint32_t>(height, 8 * sizeof(border.left)); ++y) {
        border.left[y / 32] |= (flags.words[y * words] & 1) << y % 32;
        border.right[y / 32] |= (flags.words[y * words + last / 32] >> last % 32 & 1) << y % 32;
    }
}

void StaticAreaMaps::FollowHost(const MIREL_PICMGMT_PARAMS& picture) {
    if (picture.staticAreaSubMode == host_static_areas::restart) CountAnew();
    if (picture.staticAreaSubMode != host_static_areas::lower) return;
    // A map that isn't taken leaves the mode at none, so nothing is lowered for this picture.
    if (!host_static_areas::take(picture, MapWords(), areas, selector, flags)) return;
    CountAnew();
    Send(byHost);
    const std::uint64_t mapBits = validWidth * height;
    // With 8160 map bits and 50 percent, a count above 4080 sets the delta to 0. The map is still
    // sent and reported.
    const bool isTooMuch = picture.staticAreaPercent * mapBits / 100 < flags.count;
    lowering.LowerDeltaQP =
        isTooMuch ? 0 : static_cast<std::int32_t>(std::min(picture.staticAreaDeltaQp, 63u));
    lowering.hostValue = picture.staticAreaValue;
}

// Chooses what a picture does with the map. New flags need a P picture and a full count, in a
// hierarchy also a reference picture of the base layer. B pictures and first frames leave
// everything as it is.
StaticAreaMaps::IbMode StaticAreaMaps::ModeOf(const Frame& frame) const {
    if (frame.sliceType == SLICE_TYPE_I) return frame.hasStatistics ? again : keep;
    if (frame.sliceType != SLICE_TYPE_P || frame.picture.bFirstFrame) return keep;
    const bool isCounted = accumCbp0Cnts >= StaticAreas::framesToCount;
    if (!pattern.isHierarchical)
        return isCounted ? REFERENCE_LOWERDELTAQP : previousIsIDR ? RESET_LOWERDELTAQP : keep;
    if (frame.info.hierarchyLevel != 0) return keep;
    const bool isBase = frame.info.temporalId == 0;
    if (isBase && isCounted && frame.isReference) return REFERENCE_LOWERDELTAQP;
    return isBase || (pattern.GOP_M == 1 && previousIsIDR) ? RESET_LOWERDELTAQP : keep;
}

void StaticAreaMaps::FollowPattern(const Frame& frame) {
    const bool isIntra = frame.sliceType == SLICE_TYPE_I;
    const IbMode mode = ModeOf(frame);
    if (isIntra) CountAnew();
    encoderDebug("IBDebug F %d: IBMODE %d accumCpb0Cnts %d temporalID %d\n", frame.info.frameNumber,
                 mode, accumCbp0Cnts, frame.info.temporalId);
    switch (mode) {
    case keep:
        // Returning here leaves previousIsIDR alone, so it outlasts the B pictures up to the next
        // P picture.
        if (!frame.picture.bFirstFrame) return;
        CountAnew();
        LowerDeltaQP = firstDeltaQp;
        prevLowerDeltaQP = 0;
        flags = {};
        Send(byFirmware);
        break;
    case again:
        lowering.LowerDeltaQP = prevLowerDeltaQP = LowerDeltaQP;
        Send(byFirmware);
        encoderDebug("F %d qp %d prevqp %d LowerDeltaQP %d totalLowQPMB %d meMem.LowerDeltaQP %d\n",
                     frame.info.frameNumber, frame.qp, frame.previousQp, LowerDeltaQP, flags.count,
                     lowering.LowerDeltaQP);
        break;
    // With a previousQp of 30 and a LowerDeltaQP of 5, still macroblocks had 25; at a qp of 33 the
    // delta becomes 8 and they have 25 again.
    case REFERENCE_LOWERDELTAQP:
        encoderDebug("IBDebug REFERENCE_LOWERDELTAQP\n");
        // The still macroblocks keep the QP that they were last given.
        lowering.LowerDeltaQP = prevLowerDeltaQP =
            std::max(frame.qp - frame.previousQp + LowerDeltaQP, 0);
        if (task) {
            encoderDebug("IBDebug REFERENCE_LOWERDELTAQP SEND DOWN IB MAP\n");
            // The task fills the areas at its own pace, so its pending work must end before the
            // flags are read.
            task->CatchUp();
            flags = areas.LowerMbQpFlags();
        } else {
            areas.CalculateLowerMbQpFlag(flags, selector);
        }
        Send(byFirmware);
        // Follows the calculation, which uses the counts that are now given up.
        CountAnew();
        encoderDebug("F %d qp %d prevqp %d LowerDeltaQP %d totalLowQPMB %d meMem.LowerDeltaQP %d "
                     "IsThisFrameMarkedAsNonReference=%d\n",
                     frame.info.frameNumber, frame.qp, frame.previousQp, LowerDeltaQP, flags.count,
                     lowering.LowerDeltaQP, !frame.isReference);
        break;
    // Repeats the last delta. Except in the temporalId 1 case the mode stays none, so WriteMap
    // writes just the border.
    case RESET_LOWERDELTAQP:
        lowering.LowerDeltaQP = prevLowerDeltaQP;
        if (frame.info.temporalId == 0 && (previousIsIDR || accumCbp0Cnts > 2)) {
            encoderDebug("IBDebug resetting accumCbp0Cnts and previousIsIDR\n");
            CountAnew();
        } else if (frame.info.temporalId == 1 && accumCbp0Cnts > 3) {
            encoderDebug("IBDebug RESET_LOWERDELTAQP SEND DOWN IB MAP\n");
            return Send(byFirmware);
        }
    }
    previousIsIDR = mode == again;
}

void StaticAreaMaps::Choose(const Frame& frame, bool isOn) {
    std::int32_t& referenceQp = referenceQps[frame.pass];
    // Begins with no map and no delta, so a picture with isOn false lowers nothing. The reference
    // QP is that of the pass's last intra picture.
    lowering = {none, 0, referenceQp, 0, 0};
    if (isOn) {
        encoderDebug("------ estaticarea low qp sel = %d \n", selector);
        if (selector == kByHost)
            FollowHost(frame.picture);
        else
            FollowPattern(frame);
        encoderDebug("StaticBorderDebug: F %d StaticBorderDeltaQP %d prevLowerDeltaQP %d "
                     "mini_gop_qp_scale %d\n",
                     frame.info.frameNumber, lowering.LowerDeltaQP, prevLowerDeltaQP,
                     pattern.GOP_M);
    }
    // Stored through the reference for later pictures of the same pass: a qp of 30 with a delta of
    // 5 leaves 25.
    if (frame.sliceType == SLICE_TYPE_I)
        lowering.referenceQp = referenceQp = frame.qp - lowering.LowerDeltaQP;
    lowering.loweredTotal = flags.count + static_cast<std::uint32_t>(prevLowerDeltaQP);
}

void StaticAreaMaps::WriteMap() const {
    // Without a new map the border of the last one sent is enough.
    if (lowering.mapMode == none) return hw::writeRecord(hevc_block::staticBorder, border);
    hw::writeWords(hevc_block::staticMap, std::span(flags.words).first(MapWords()));
}

// --- a frame's end ---

void StaticAreaMaps::Adapt(const Frame& frame, std::uint32_t withResidual) {
    // With a data rate limit the ceiling sinks as the QP rises: 6 up to a QP of 27, 4 at 32, 0
    // from 48.
    const std::int32_t most = pattern.hasDataRateLimit ? std::clamp(12 - frame.qp / 4, 0, 6) : 12;
    LowerDeltaQP = std::clamp(LowerDeltaQP + furtherLowering(flags.count, withResidual), 0, most);
}

void StaticAreaMaps::Count(const Frame& frame) {
    const std::uint32_t number = frame.info.frameNumber;
    // Reading the flag also clears it, so one count replaces the old ones and those after it add
    // up.
    const bool restarts = std::exchange(bCbp0CntBufReset, false);
    if (task) {
        encoderDebug("IBDebug F %d process cbp0Cnt, IsThisFrameMarkedAsNonReferenceReturned = %d "
                     "EncCommParams.bCbp0CntBufReset %d\n",
                     number, !frame.isReference, restarts);
        // The task gets the map's place and size and does the counting; the code below is for
        // counting at once.
        return task->HandOver(kZeroCbpMap.first, MapWords(), number, restarts);
    }
    encoderDebug("F %d process cbp0Cnt, bCbp0CntBufReset = %d "
                 "IsThisFrameMarkedAsNonReferenceReturned = %d\n",
                 number, restarts, !frame.isReference);
    encoderDebug(restarts ? "IBDebug: ACCUMULATE RESET\n" : "IBDebug: ACCUMULATE NORMAL\n");
    std::uint32_t map[kZeroCbpMap.count];
    hw::readWords(kZeroCbpMap.first, {map, MapWords()});
    areas.AccumulateCbp0Cnts(map, !restarts);
}

void StaticAreaMaps::Collect(const Frame& frame, std::uint32_t totalLowQPMBHasCBP,
                             CODED_DATA_HDR& header) {
    const bool isIntra = frame.sliceType == SLICE_TYPE_I;
    if (lowering.mapMode == byHost) {
        header.totalLowQPMB = flags.count;
        if (!isIntra) header.totalLowQPMBHasCBP = totalLowQPMBHasCBP;
    }
    // An idrPeriod of 0 would divide by zero, so the plain encode order counts then.
    const std::uint32_t place =
        pattern.idrPeriod ? frame.encodeOrder % pattern.idrPeriod : frame.encodeOrder;
    // The first two pictures of a period don't adapt the step: at encode order 61 with a period of
    // 60 the place is 1.
    if (lowering.mapMode == byFirmware && !isIntra && place >= 2) Adapt(frame, totalLowQPMBHasCBP);
    encoderDebug("F %d SliceType %d qp %d prevqp %d LowerDeltaQP %d totalLowQPMB %d "
                 "totalLowQPMBHasCBP %d\n",
                 frame.info.frameNumber, frame.info.frameType, frame.qp, frame.previousQp,
                 LowerDeltaQP, flags.count, totalLowQPMBHasCBP);

    // Leaves before the increment, so a pause holds the sampling plan where it is.
    if (selector == kByHost && frame.picture.staticAreaSubMode == host_static_areas::pause) return;
    // Compared before the increment, so sample 0 is the first picture after CountAnew.
    for (const std::uint32_t sample : samples)
        if (sample == accumCbp0Cnts) Count(frame);
    if (selector == kByHost) header.accumulatedCbp0Count = areas.CalcAccumCPB0CntNMbs();
    ++accumCbp0Cnts;
}
