/*
 * Keeps the session's settings and the state of two passes, and leads each call of the encoder to
 * the state it concerns. For a frame, its time stamp and its frame information have to come first,
 * then the question for a QP, and after coding the bits that it took. QpDecision and BitAccounting
 * do the arithmetic on the PassState of the active pass, so what one frame leaves there shapes the
 * QP of the next. Frame numbers are made relative to the last reset before they are handed on.
 */
#include "encoder/ratecontrol/rate_control.h"

#include "arch/saturate.h"
#include "encoder/print.h"

#include <algorithm>

namespace {

HierarchicalMode ChooseHierarchy(const sCRCInitParams& params) {
    if (params.rcMode == MIREL_RC_OFF) return HIERARCHY_NONE;
    if (params.codec != 1 || params.baseFrameRate == NOT_GIVEN)
        return params.allowFrameReordering && params.hierarchicalB ? HIERARCHY_B : HIERARCHY_NONE;
    // From here on the codec is HEVC and the host has named a base frame rate.
    if (params.temporalLayerCount != 0)
        return params.temporalLayerMode != 0 ? HIERARCHY_LAYERS_B : HIERARCHY_LAYERS_P;
    // A frame rate above the base rate means droppable frames. QpDecision raises their QPs only
    // where there is no hierarchy, so the two exclude each other.
    return params.hierarchicalB && params.frameRate == params.baseFrameRate ? HIERARCHY_B
                                                                            : HIERARCHY_NONE;
}

} // namespace

// The offset is checked before anything is stored, so a refused call leaves the session as it was.
// Above 12 or below 0 it would move QP 0 out of the part of the step table meant for it.
MirelStatus CRateControl::Init(const sCRCInitParams& params) {
    const bool isHevc = params.codec == 1;
    if (isHevc && (params.qpOffset < 0 || params.qpOffset > QScale::highestOffset))
        return MIREL_STATUS_INVALID_PARAMETERS;

    encoderDebug("+ CRateControl::Init: thread id:%d\n", encoderTaskId());
    static_cast<sCRCInitParams&>(session) = params;
    // The frame rate is a divisor later on, and so is the number of macroblocks, which is
    // therefore at least 1. 1920x1080 gives 120 * 68 = 8160.
    if (session.frameRate == 0) session.frameRate = 30;
    if (!isHevc) session.qpOffset = 0;
    session.dataRateLimitMode = isHevc && params.dataRateLimitMode;
    session.macroblocks = std::max(((params.width + 15) >> 4) * ((params.height + 15) >> 4), 1u);
    // It gets the session and not the parameters, so that the default frame rate takes part in the
    // comparison with the base rate.
    session.hierMode = ChooseHierarchy(session);
    // Droppable frames between two base frames: 60 over 15 gives 3. A fraction is cut off, and -1
    // stands for a stream without a base rate.
    session.dropsPerBase =
        session.baseFrameRate
            ? static_cast<std::int32_t>(session.frameRate / session.baseFrameRate) - 1
            : -1;
    baseFrame = 0;
    baseOrders[0] = baseOrders[1] = 0;
    isInitialised = true;
    // The clocks have to start before ProcessInit, which carries them over into the new states.
    for (PassState& pass : passes)
        pass.clock.Start(static_cast<float>(session.frameRate));
    ProcessInit();
    encoderDebug("- CRateControl::Init\n");
    return MIREL_STATUS_SUCCESS;
}

// The settings stay and the given frame becomes number 0. updatePTS has to come last, as it
// subtracts the new baseFrame and needs the clocks in their final place.
void CRateControl::Reset(const RCFrameInfo& info) {
    if (!isInitialised) return;
    baseFrame = info.frameNumber;
    baseOrders[0] = baseOrders[1] = {};
    for (PassState& pass : passes)
        pass.clock.TruncateRate();
    ProcessInit();
    updatePTS(info);
}

/// Everything starts anew but the clocks.
void CRateControl::ProcessInit() {
    encoderDebug("+ CRateControl::ProcessInit\n");
    rcIndex = session.lookAheadPassRcIndex & 1;
    for (std::uint32_t index = 0; index < 2; ++index) {
        // Assigning a fresh PassState would wipe the clock too, so a copy outlives it.
        const FrameClock clock = passes[index].clock;
        passes[index] = PassState();
        passes[index].clock = clock;
        StartPass(index);
    }
    window.Start(session.lookaheadDepth);
    encoderDebug("- CRateControl::ProcessInit\n");
}

void CRateControl::StartPass(std::uint32_t index) {
    PassState& p = passes[index];
    p.bitrate = p.askedBitrate = session.bitrate;
    p.curMinQp = static_cast<std::int32_t>(session.softMinQp);
    p.curMaxQp = static_cast<std::int32_t>(session.softMaxQp);
    // Without rate control no account is kept, so the remaining fields keep their defaults.
    if (session.rcMode != MIREL_RC_ON) {
        p.initialQp = static_cast<std::int32_t>(session.initialQpI);
        p.curQp = static_cast<std::int32_t>(session.cqp);
        return;
    }

    // A stream may open with a frame that is not displayed first. Its QP is limited against lastQp
    // and qpBefore, so these need a sensible start too.
    p.initialQp = p.lastQp = p.qpBefore = ChooseInitialQp();
    // In seconds of bitrate: at 4 Mbit/s the account may be off by 8 Mbit, or by 2 Mbit in tight
    // mode, before the overflow reaches 2.
    p.rateTolerance = session.IsTight() ? 0.5 : 2;
    p.bitsRatio = session.useCAVLCBits && session.lowerInitialBitsRatio ? 0.9 : 1;
    p.limits.Set(session.limitSeconds, session.limitBits);

    // The look-ahead pass is free of the host's bounds: it has to see what the frames ask for.
    const std::int32_t offset = session.qpOffset;
    const bool isFree = session.IsTwoPass() && index == 1;
    // A soft bound is clamped to limits that include the offset and doesn't get it added. Any
    // other bound is shifted by the offset and not clamped.
    const auto bound = [&](std::uint32_t qp, bool isSoft) {
        const std::int32_t asked = static_cast<std::int32_t>(qp);
        return isSoft ? std::clamp(asked, offset + lowestSoftQp, offset + highestSoftQp)
                      : asked + offset;
    };
    p.softMinQp =
        isFree ? offset + lowestSoftQp : bound(session.softMinQp, session.softMinQpEnable == 1);
    p.softMaxQp =
        isFree ? offset + highestSoftQp : bound(session.softMaxQp, session.softMaxQpEnable == 1);
    // The switch of the upper bound alone decides this, yet MoveSoftBounds then moves the lower
    // one as well.
    p.softBoundsMove = !isFree && session.softMaxQpEnable == 1;
    p.curMinQp = p.softMinQp;
    p.curMaxQp = p.savedMaxQp = p.softMaxQp;
}

/// From the bits that each macroblock of a frame may cost.
std::int32_t CRateControl::ChooseInitialQp() const {
    // HEVC is treated as if it had 1 / 0.7 of the bitrate. For 4 Mbit/s at 30 frames of 8160
    // macroblocks that is 23.3 bits each, against 16.3 otherwise.
    const double codecGain = session.IsHevc() ? 0.7 : 1;
    const double bits = session.bitrate / codecGain / session.frameRate / session.macroblocks;

    std::int32_t qp = 20;
    if (session.tightRateMode) {
        qp = 26;
    } else if (session.macroblocks >= 604 && bits < 200) {
        constexpr std::uint32_t largerPictures[] = {2069, 6697, 20601};
        // Each size reached adds one QP: 8160 macroblocks pass two of the three, which makes 23,
        // or 26 for HEVC.
        qp = 21 +
             static_cast<std::int32_t>(std::ranges::count_if(
                 largerPictures, [&](std::uint32_t size) { return session.macroblocks >= size; }));
    }
    if (session.IsHevc()) qp += 3;
    // The fewer bits there are, the more is added, 15 at most. The 23.3 bits of the example add 15
    // - 23 / 4 = 10, so 26 becomes 36.
    if (session.dataRateLimitMode && bits < 64)
        qp += bits < 4 ? 15 : 15 - arch::saturate<std::int32_t>(bits) / 4;
    return qp + session.qpOffset;
}

void CRateControl::updatePTS(const RCFrameInfo& info) {
    passes[info.passIndex & 1].clock.Arrived(info.frameNumber - baseFrame, info.pts,
                                             info.timescale);
}

void CRateControl::calcFPSinstantaneous(const RCFrameInfo& info, std::uint32_t pass) {
    // With a reset the frame counts as number 0, whatever baseFrame holds at that time.
    const std::uint32_t frame = info.reset ? 0 : info.frameNumber - baseFrame;
    passes[pass & 1].clock.Measure(frame, info.timescale);
}

// Has to run before the QP of the same frame is asked for: QpDecision takes the requested bitrate,
// the hold flag and the time scale from this copy. The limits are set before the state is made to
// follow them.
void CRateControl::setRateControlFrameInfo(const RCFrameInfo& info, const _sMIRELFrameInfo& frame,
                                           std::uint32_t pass) {
    encoderDebug("+ CRateControl::setRateControlFrameInfo: thread id:%d\n", encoderTaskId());
    PassState& p = passes[pass & 1];
    p.frame = info;
    if (session.dataRateLimitMode) {
        p.limits.Set(frame.limitSeconds, frame.limitBits);
        FollowDataRateLimits(session, p);
    }
    encoderDebug("- CRateControl::setRateControlFrameInfo\n");
}

// RaiseForHierarchy tells the highest layer and the base frames by these two, so they have to be
// set before the frame's QP is chosen.
void CRateControl::updateTempID(std::uint16_t temporalId, std::uint16_t virtualTemporalId) {
    Active().temporalId = temporalId;
    Active().virtualTemporalId = virtualTemporalId;
}

void CRateControl::getFpsAndDuration(std::int32_t timescale, float& fps, float& duration) const {
    fps = Pass(rcIndex).clock.Rate();
    duration = Pass(rcIndex).clock.AverageDuration(timescale);
}

std::uint32_t CRateControl::RateControl(const QpRequest& request) {
    encoderDebug("+ CRateControl::RateControl: thread id:%d\n", encoderTaskId());
    const std::uint32_t qp = ProcessRateControl(request);
    encoderDebug("got the qp:%08x\n", qp);
    encoderDebug("- CRateControl::RateControl\n");
    return qp;
}

std::uint32_t CRateControl::ProcessRateControl(const QpRequest& request) {
    encoderDebug(
        "+ CRateControl::ProcessRateControl rcIndex %u isSinglePass %d slice_type %u eo %u do "
        "%u mode %d\n",
        rcIndex, !session.IsTwoPass(), request.sliceType, request.encodeOrder, request.displayOrder,
        session.rcMode);
    QpRequest relative = request;
    // For a frame displayed before the base this wraps, and the cast to signed makes it negative
    // again: 98 - 100 becomes -2. Such a frame must not set the base order.
    relative.displayOrder -= baseFrame;
    if (!baseOrders[rcIndex] && static_cast<std::int32_t>(relative.displayOrder) >= 0)
        baseOrders[rcIndex] = request.encodeOrder;
    relative.encodeOrder = OrderInStream(request.encodeOrder, rcIndex);

    // This one stands when rate control is off.
    std::uint32_t qp = session.cqp;
    if (session.rcMode == MIREL_RC_FIXQP)
        qp = FixedQp(relative);
    else if (session.rcMode == MIREL_RC_ON)
        qp =
            QpDecision(session, Active(), rcIndex == 0, rcIndex == 0 ? Window() : nullptr, relative)
                .Choose();
    encoderDebug("- CRateControl::ProcessRateControl\n");
    return qp;
}

// The frame displayed first gets the I QP whatever its type. The QPs are used as the host gave
// them, without offset or bounds.
std::uint32_t CRateControl::FixedQp(const QpRequest& request) {
    const bool isIntra =
        request.useIntraQpForAll || request.sliceType == SLICE_TYPE_I || request.displayOrder == 0;
    const std::uint32_t qp = isIntra                             ? session.initialQpI
                             : request.sliceType == SLICE_TYPE_P ? session.initialQpP
                                                                 : session.initialQpB;
    Active().curQp = static_cast<std::int32_t>(qp);
    return qp;
}

void CRateControl::UpdateBits(std::uint32_t encodeOrder, const sCRCStatPerFrame& statistics,
                              std::uint32_t engine, std::uint32_t pass) {
    encoderDebug("+ CRateControl::UpdateBits: thread id:%d\n", encoderTaskId());
    ProcessUpdateBits(OrderInStream(encodeOrder, pass), statistics, engine, pass & 1);
    encoderDebug("- CRateControl::UpdateBits\n");
}

void CRateControl::ProcessUpdateBits(std::uint32_t encodeOrder, const sCRCStatPerFrame& statistics,
                                     std::uint32_t engine, std::uint32_t pass) {
    encoderDebug("+ CRateControl::ProcessUpdateBits: thread id:%d\n", encoderTaskId());
    // The history is a ring of eight: frame 11 takes slot 3 and overwrites what frame 3 left
    // there.
    const std::uint32_t slot = encodeOrder % 8;
    PassState::History& frame = passes[pass].history[slot];
    // The two engines report separately, each into its own field, so neither report disturbs the
    // other. An unknown engine changes nothing.
    switch (engine) {
    case pipe:
        frame.bitsFromCAVLC = statistics.bitsFromCAVLC;
        if (pass == 1)
            encoderDebug("ProcessUpdateBits idx %d bitsFromCAVLC %d\n", slot, frame.bitsFromCAVLC);
        break;
    case transcode:
        frame.bitsFromTranscode = statistics.bitsFromTranscode;
        if (pass == 1)
            encoderDebug("ProcessUpdateBits idx %d bitsFromTranscode %d\n", slot,
                         frame.bitsFromTranscode);
        break;
    default:
        encoderDebug("Wrong engine type = %d!!! \n", engine);
    }
    encoderDebug("- CRateControl::ProcessUpdateBits\n");
}

void CRateControl::Accumulate(SliceType sliceType, std::uint32_t encodeOrder,
                              std::uint32_t displayOrder, const sCRCStatPerFrame& statistics) {
    encoderDebug("+ CRateControl::Accumulate: thread id:%d\n", encoderTaskId());
    ProcessAccumulate(
        {sliceType, OrderInStream(encodeOrder, rcIndex), displayOrder - baseFrame, statistics});
    encoderDebug("- CRateControl::Accumulate\n");
}

void CRateControl::ProcessAccumulate(const FrameCost& frame) {
    encoderDebug("+ CRateControl::ProcessAccumulate: rcIndex %u isSinglePass %d\n", rcIndex,
                 !session.IsTwoPass());
    // The other modes take their QPs from the settings, so there is nothing to book for them.
    if (session.rcMode == MIREL_RC_ON)
        BitAccounting(session, Active(), rcIndex == 0, Window(), frame).Book();
    encoderDebug("- CRateControl::ProcessAccumulate\n");
}

// Without info the answer is no. The flag is only ever raised here, so a yes from before survives
// a no.
bool CRateControl::getIsThisFrameMarkedAsNonReference(const RCFrameInfo* info, std::int32_t* flag) {
    const bool answer = info && Ask(info, ReferencePatterns::isNonReference);
    if (flag) *flag |= answer;
    return answer;
}

// The pointer is dereferenced unchecked, so a caller has to rule out null first. The question is
// put to the patterns and the clock of the active pass.
std::uint32_t CRateControl::Ask(const RCFrameInfo* info, ReferencePatterns::Question question) {
    PassState& p = Active();
    return p.patterns.Ask(question, session, p.clock, *info);
}
