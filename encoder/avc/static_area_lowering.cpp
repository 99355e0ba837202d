/*
 * Picks the still macroblocks that get a lower QP in a frame and how far it goes down, from maps
 * of macroblocks without residual that are added up over several frames. After Start(), a frame
 * goes through Choose(), WriteFlags() for its runs and Collect(), in that order, because Choose()
 * leaves `lowering` and `flags` for the other two. Collect() counts the frame's map, moves `place`
 * on and adapts LowerDeltaQP for the next lowered frame. With selector 3, FollowHost() takes the
 * flags and the amount from the host's picture record instead.
 */
#include "encoder/avc/static_area_lowering.h"

#include "encoder/codec/host_static_areas.h"
#include "encoder/print.h"
#include "encoder/window.h"

#include <algorithm>
#include <utility>

namespace {
constexpr encoder_reg::Array kZeroCbpMap = encoder_reg::avc::zeroCbpMap;
constexpr std::uint32_t kOnTask = StaticAreas::kOnTask, kByHost = StaticAreas::kByHost;
} // namespace

bool StaticAreaLowering::Start(const MIREL_FW_RC_PARAMS& rc, std::uint32_t widthInMbs,
                               std::uint32_t heightInMbs, int taskPriority) {
    constexpr std::uint32_t widestMap = 4; // words
    // The task was built on `areas`, so it has to end before they are started anew further down.
    task.reset();
    mapShift = rc.bLowerQP4MbEn != 0;
    // With mapShift 1 the sizes round up, so that an odd last column or row keeps its bit: 45 by
    // 30 macroblocks give 23 by 15 bits, hence mapWidth 1 and mapWords 15.
    const std::uint32_t width = (widthInMbs + mapShift) >> mapShift,
                        height = (heightInMbs + mapShift) >> mapShift;
    selector = rc.eStaticAreasLowQpSel;
    mapWidth = (width + 31) / 32;
    mapWords = mapWidth * height;
    mapBits = width * height;
    period = selector == kOnTask ? 4 : 3;
    const std::uint32_t baseRate = rc.ui32AverageNonDroppableFrameRate;
    hasDroppableFrames = selector != kByHost && baseRate != 0 && baseRate < rc.FrameRate();
    place = 0;
    hasCounts = false;
    bCbp0CntBufReset = true;
    LowerDeltaQP = 0;
    lowering = {};
    flags.count = 0;
    if (!IsOn()) return true;
    if (selector > kByHost || mapWidth > widestMap || mapWords > kZeroCbpMap.count) return false;
    areas.Start(width, height, selector);
    if (selector == kOnTask) task = std::make_unique<StaticAreaTask>(areas, taskPriority);
    return true;
}

bool StaticAreaLowering::Accepts(const MIREL_PICMGMT_PARAMS& picture) const {
    return selector != kByHost || host_static_areas::accepts(picture, mapWords);
}

void StaticAreaLowering::FollowHost(const MIREL_PICMGMT_PARAMS& picture) {
    lowering.subMode = picture.staticAreaSubMode;
    if (lowering.subMode == host_static_areas::restart) bCbp0CntBufReset = true;
    if (lowering.subMode != host_static_areas::lower) return;
    const std::uint32_t asked = picture.staticAreaThreshold;
    // Unsigned wrap lets one test cover both ends: 1 to 3 pass, while 0 becomes 0xFFFFFFFF and
    // falls back to the selector, as 4 does.
    const std::uint32_t threshold = asked - 1 < 3 ? asked : selector;
    if (!host_static_areas::take(picture, mapWords, areas, threshold, flags)) return;
    // Of 2040 bits at 30 percent, 612 flags are within the limit and 613 are too many. The mode
    // stays byHost even then, so the flags are written and reported with a lowering of 0.
    const bool isTooMuch = std::uint64_t{picture.staticAreaPercent} * mapBits / 100 < flags.count;
    lowering.mode = lowering.byHost;
    lowering.LowerDeltaQP = isTooMuch ? 0 : std::min(picture.staticAreaValue, 51u);
}

avc_block::StaticAreaWords StaticAreaLowering::Choose(const Frame& frame, bool isOn) {
    lowering = {.mode = lowering.off, .subMode = 0, .LowerDeltaQP = 0, .mapWidth = mapWidth};
    if (!isOn) return lowering;
    if (selector == kByHost) {
        FollowHost(frame.picture);
        return lowering;
    }

    const MIREL_PICMGMT_FRAMEINFO_DATA& info = frame.picture.sFrameInfo;
    encoderDebug("------ pipeDoneFrmNumWrap = %d, lowerMbQpFrmNum = %d , eFrmType = %d, fnumdrv = "
                 "%d \n",
                 place, 0, info.frameType, info.frameNumber);
    // A new session starts at place 0 too, so hasCounts has to confirm that a whole period has
    // gone by.
    if (place != 0 || !hasCounts || !IsSampled(frame)) return lowering;
    if (task) {
        task->CatchUp();
        flags = areas.LowerMbQpFlags();
    } else {
        areas.CalculateLowerMbQpFlag(flags, selector);
    }
    // The still macroblocks keep the QP that they were last given.
    const std::int32_t delta = LowerDeltaQP + (frame.isIntra ? 0 : frame.qp - frame.previousQp);
    lowering.mode = lowering.byFirmware;
    // With LowerDeltaQP 4 and a QP that rose from 28 to 30, delta is 6, and 30 - 6 gives the same
    // 24 as 28 - 4. A QP that fell by more than LowerDeltaQP makes delta negative, which ends as
    // 0. So does a map with more than half its bits flagged.
    lowering.LowerDeltaQP =
        2 * flags.count > mapBits ? 0 : static_cast<std::uint32_t>(std::max(delta, 0));
    encoderDebug("F %d qp %d prevqp %d LowerDeltaQP %d totalLowQPMB %d meMem.LowerDeltaQP %d "
                 "IsThisFrameMarkedAsNonReference=%d\n",
                 info.frameNumber, frame.qp, frame.previousQp, LowerDeltaQP, flags.count,
                 lowering.LowerDeltaQP, !frame.isReference);
    return lowering;
}

void StaticAreaLowering::WriteFlags() const {
    if (lowering.mode == lowering.off) return;
    hw::writeWords(avc_block::at(encoder_reg::mcpu::motionEst, sizeof(avc_block::MotionEst)),
                   std::span(flags.words).first(mapWords));
}

std::int32_t StaticAreaLowering::Adapted(std::int32_t delta, std::uint32_t lowered,
                                         std::uint32_t withResidual) {
    delta += furtherLowering(lowered, withResidual);
    // Takes one off when more than 95 percent still had a residual: of 200 lowered ones, 191 are
    // enough and 190 are not. The product is 64 bits wide, so a large count can't overflow it.
    delta -= withResidual > lowered * std::uint64_t{95} / 100;
    return std::clamp(delta, 0, 12);
}

void StaticAreaLowering::Count(std::uint32_t frameNumber, bool restarts) {
    if (task) return task->HandOver(kZeroCbpMap.first, mapWords, frameNumber, restarts);
    encoderDebug("===== process cbp0Cnt, bCbp0CntBufReset = %d \n", restarts);
    std::uint32_t map[kZeroCbpMap.count];
    hw::readWords(kZeroCbpMap.first, {map, mapWords});
    areas.AccumulateCbp0Cnts(map, !restarts);
}

void StaticAreaLowering::Collect(const Frame& frame, std::uint32_t totalLowQPMBHasCBP,
                                 CODED_DATA_HDR& header) {
    const MIREL_PICMGMT_FRAMEINFO_DATA& info = frame.picture.sFrameInfo;
    if (lowering.mode == lowering.byHost) {
        header.totalLowQPMB = flags.count;
        if (!frame.isIntra) header.totalLowQPMBHasCBP = totalLowQPMBHasCBP;
    }
    // Leaves out frames that Choose() gave a lowering of 0 for too many flags, since they say
    // nothing about how well LowerDeltaQP worked.
    if (lowering.mode == lowering.byFirmware && !frame.isIntra && 2 * flags.count <= mapBits)
        LowerDeltaQP = Adapted(LowerDeltaQP, flags.count, totalLowQPMBHasCBP);
    encoderDebug("F %d SliceType %d qp %d prevqp %d LowerDeltaQP %d totalLowQPMB %d "
                 "totalLowQPMBHasCBP %d\n",
                 info.frameNumber, info.frameType, frame.qp, frame.previousQp, LowerDeltaQP,
                 flags.count, totalLowQPMBHasCBP);

    if (selector == kByHost) {
        Count(info.frameNumber, std::exchange(bCbp0CntBufReset, false));
        header.accumulatedCbp0Count = areas.CalcAccumCPB0CntNMbs();
        return;
    }
    if (!IsSampled(frame)) return;
    if (task)
        encoderDebug("F %d process cbp0Cnt, IsThisFrameMarkedAsNonReferenceReturned = %d\n",
                     info.frameNumber, !frame.isReference);
    // Place 0 starts the sums afresh, so Choose() must have used the old ones earlier in the same
    // frame. With period 4, places 0, 1 and 2 count and 3 is the pause.
    if (place < StaticAreas::framesToCount) Count(info.frameNumber, place == 0);
    place = (place + 1) % period;
    hasCounts = hasCounts || place == 0;
}
