#include "encoder/ratecontrol/qp_decision.h"

#include "arch/saturate.h"
#include "encoder/print.h"
#include "encoder/ratecontrol/bit_accounting.h"

#include <algorithm>
#include <cmath>

namespace {

/// QPs of 8-bit pictures. Deeper ones add their offset, except to the two lowest.
constexpr std::int32_t highestQp = 51; ///< that the codecs have
/// As tuned: nobody sees what lower ones would add.
constexpr std::int32_t lowestQp = 12;
constexpr std::int32_t lowestQpAllIntra = 4; ///< each frame may be the one that is kept
constexpr std::int32_t lowestQpOfCalmScene = 20;
constexpr std::int32_t idleQp = 22;

constexpr double oneQp = 1.122462; ///< ratio of neighbouring quantiser steps
constexpr double intraToInter = 1.5;
constexpr std::int32_t intraQpOffset = 3; ///< the same ratio in QPs

constexpr std::int32_t slewLimit = 3; ///< from frame to frame; a larger step shows
constexpr std::int32_t slewLimitAfterChange = 5;
constexpr std::int64_t rampFrames = 10;           ///< over which a new bitrate is reached
constexpr std::int32_t framesBeforeLookahead = 8; ///< by then it has a mean to compare with
constexpr double idleSeconds = 2; ///< from the start on, held frames count like others

/// 0 to 4: how many of the falling thresholds are above the value.
std::int32_t Grade(std::int32_t value, std::initializer_list<std::int32_t> thresholds) {
    return static_cast<std::int32_t>(std::ranges::count_if(
        thresholds, [=](std::int32_t threshold) { return value < threshold; }));
}

/// QP offset of a droppable frame by its distance from the last one that is not.
std::int32_t DistanceOffset(std::int64_t distance, std::int32_t dropsPerBase) {
    constexpr std::int32_t ofSeven[] = {1, 1, 0, 0, 0, -1, -1};
    constexpr std::int32_t ofThree[] = {1, 0, -1};
    if (dropsPerBase == 7) return ofSeven[std::min<std::int64_t>(distance, 7) - 1];
    if (dropsPerBase == 3) return ofThree[std::min<std::int64_t>(distance, 3) - 1];
    return 0;
}

/// A raise has to shrink where the QP is high already, as each step costs more there. As tuned.
std::int32_t ShrinkNearHighest(std::int32_t qp, std::int32_t raise) {
    if (qp + raise < 40) return raise;
    std::int32_t smaller = 3 * raise / 4;
    if (qp + smaller >= 42) smaller = raise / 2;
    if (qp + smaller >= 44) smaller = raise / 4;
    return smaller;
}

/// One QP for each eighth that the bitrates differ, less one.
std::int32_t QpsBetween(std::uint32_t from, std::uint32_t to) {
    std::uint64_t lower = std::min(from, to);
    const std::uint64_t higher = std::max(from, to);
    std::int32_t steps = 0;
    do {
        lower = (lower * 9 + 4) >> 3;
    } while (++steps < 64 && lower < higher);
    return to > from ? 1 - steps : steps - 1;
}

} // namespace

QpDecision::QpDecision(const SessionSettings& session, PassState& pass, bool finalPass,
                       LookaheadWindow* window_, const QpRequest& request_)
    : s(session), p(pass), isFinalPass(finalPass), window(window_), request(request_),
      qscale(session.qpOffset), encoded(static_cast<std::int32_t>(request.encodeOrder)),
      displayed(static_cast<std::int32_t>(request.displayOrder)),
      isIntra(request.sliceType == SLICE_TYPE_I), now(pass.Seconds(session, request.encodeOrder)),
      reference(!request.isNotB && request.sliceType == SLICE_TYPE_B
                    ? std::max(pass.lastQp, pass.qpBefore)
                    : pass.lastQp) {}

std::uint32_t QpDecision::Choose() {
    const bool isFirst = displayed == 0;
    // The frame that a stream is to begin with may never come, and those before it still do.
    if (displayed <= 0 || encoded == 0) p.secondsAtRateChange = now;
    if (isFirst) { // numbers may begin again without a reset
        p.totalBits = p.borrowedBits = p.returnedBits = 0;
        p.overflow = {};
    }
    CountStaticFrame(isFirst);
    TakeRequestedBitrate();

    std::int32_t qp = p.initialQp;
    if (isFirst)
        ReadWindow();
    else
        qp = LimitSlew(bitrateStep ? QpAfterBitrateChange() : QpFromAccount());
    if (s.dataRateLimitMode) qp += DataRatePressure(qp);

    std::int32_t lowest = s.IsAllIntra() ? lowestQpAllIntra : lowestQp;
    if (!isFirst) lowest = std::max(lowest, LowestUsefulQp());
    qp = std::max(std::min(qp, s.qpOffset + highestQp), lowest);
    p.qpBefore = p.lastQp;
    p.lastQp = qp;
    p.averageQp.Add(isIntra ? qp + intraQpOffset : qp, 0.95);

    if (isFinalPass && p.frame.hold && SecondsSinceStart() > idleSeconds) qp = s.qpOffset + idleQp;
    if (!s.dataRateLimitMode)
        qp = s.hierMode == HIERARCHY_NONE ? RaiseForDroppable(qp) : RaiseForHierarchy(qp);
    if (window && displayed > framesBeforeLookahead && window->Harder())
        qp = LowerForHardFrame(qp, lowest);
    qp = WithinBounds(qp);

    p.lastQscale = qscale.OfQp(qp);
    p.prevFrameQp = p.curQp;
    p.curQp = qp;
    return static_cast<std::uint32_t>(qp);
}

void QpDecision::CountStaticFrame(bool isFirst) {
    if (isFirst) {
        p.staticFlag = request.staticFrame;
        p.staticCount = p.staticFrames = 0;
    }
    p.staticCount += request.staticFrame;
    ++p.staticFrames;
}

// --- the bitrate asked for ---

void QpDecision::TakeRequestedBitrate() {
    const std::uint32_t wanted = p.frame.requestedBitrate;
    if (wanted == 0 || wanted == p.askedBitrate || p.rampPending || p.ramping) return;
    if (request.bitrateChangeAtIntraOnly) {
        const std::int64_t difference = static_cast<std::int64_t>(wanted) - p.askedBitrate;
        if (!isIntra || std::abs(difference) * 100 / wanted < 3) return;
    }
    if (request.rampBitrateChange)
        StartRamp(wanted);
    else
        ChangeBitrate(wanted);
}

void QpDecision::StartRamp(std::uint32_t wanted) {
    const std::int64_t distance = static_cast<std::int64_t>(wanted) - p.askedBitrate;
    const std::int64_t step =
        std::max<std::int64_t>((std::abs(distance) + rampFrames / 2) / rampFrames, 1);
    p.rampStep = distance < 0 ? -step : step;
    p.rampTarget = wanted;
    p.rampPending = true;
}

void QpDecision::StepRamp() {
    if (!p.ramping) return;
    const std::int64_t next = p.askedBitrate + p.rampStep;
    p.ramping = p.rampStep < 0 ? next > p.rampTarget : next < p.rampTarget;
    MoveBitrate(p.ramping ? static_cast<std::uint32_t>(next) : p.rampTarget);
}

/// The account starts anew: what the old bitrate granted says nothing about the new one. But a host
/// that follows a link may change it a little with every frame, and only the account can add up
/// what is worth less than a QP.
void QpDecision::ChangeBitrate(std::uint32_t wanted) {
    const std::uint32_t before = p.bitrate;
    MoveBitrate(wanted);
    bitrateStep = QpsBetween(before, p.bitrate);
    if (bitrateStep == 0) return;
    p.overflow.sum = p.overflow.count;
    if (!request.bitrateChangeAtIntraOnly) p.secondsAtRateChange = now;
    p.totalBits = p.bitrate * SecondsSinceChange();
    p.borrowedBits = p.returnedBits = 0;
}

/// The account goes on: what it grants for the time past follows the bitrate, so what was spent has
/// to follow too.
void QpDecision::MoveBitrate(std::uint32_t wanted) {
    const double before = p.bitrate;
    p.askedBitrate = p.bitrate = wanted;
    if (s.dataRateLimitMode) FollowDataRateLimits(s, p);
    p.totalBits += (p.bitrate - before) * SecondsSinceChange();
}

std::int32_t QpDecision::QpAfterBitrateChange() {
    p.staticFlag = request.staticAtBitrateChange;
    p.staticCount = p.staticFlag;
    p.staticFrames = 1;
    return p.lastQp + bitrateStep;
}

// --- the account of bits ---

std::int32_t QpDecision::QpFromAccount() {
    double overflow = UpdateOverflow();
    if (p.softBoundsMove) MoveSoftBounds(overflow);
    overflow = std::clamp(overflow, 0.5, 2.0);
    if (window && !window->Harder() && overflow < 1.1) RepayBorrowedBits(overflow);

    if (isIntra && p.rampPending) {
        p.rampPending = false;
        p.ramping = true;
    }
    std::int32_t qp = 0;
    if (isIntra && !s.IsAllIntra()) {
        if (p.softBoundsMove) ForgiveStuckAccount(overflow);
        qp = IntraQp();
        if (p.ramping) qp += p.rampStep > 0 ? -slewLimit : slewLimit;
    } else {
        qp = InterQp(overflow);
    }
    StepRamp();
    return overflow < 1 && p.rampStep != 0 ? qp - 1 : qp;
}

/// How many times the granted bits are being spent, smoothed. The account may be off by the more
/// the longer it runs.
double QpDecision::UpdateOverflow() {
    const double longer =
        s.IsTight() || s.dataRateLimitMode ? 1 : std::sqrt(std::max(SecondsSinceStart(), 1.0));
    const double tolerated = std::max(p.rateTolerance * p.bitrate * longer, 1.0);
    const double granted = p.bitrate * SecondsSinceChange();
    // What a pause or a still picture has left is not made up for, or the stream would take several
    // times its bitrate for as long as that lasted.
    const double kept = std::max(tolerated, 2.0 * p.bitrate);
    if (!s.dataRateLimitMode) p.totalBits = std::max(p.totalBits, granted - kept);
    const double excess = s.dataRateLimitMode ? p.drlBuffer : p.totalBits - granted;
    p.overflow.Add(1 + excess / tolerated, 0.5);
    p.overflow.sum = std::max(p.overflow.sum, 0.0);
    return p.overflow.Value();
}

void QpDecision::MoveSoftBounds(double overflow) {
    const std::int32_t lowest = s.qpOffset + lowestSoftQp;
    const std::int32_t highest = s.qpOffset + highestSoftQp;
    const std::int32_t spare = std::clamp(arch::saturate<std::int32_t>(overflow * 20 - 20), -8, 0);
    const std::int32_t lack =
        std::clamp(arch::saturate<std::int32_t>((overflow - 1) * 20 - 12), 0, 8);
    p.curMinQp = p.softMinQp + (p.softMinQp - lowest) * spare / 8;
    p.curMaxQp = p.softMaxQp + (((highest - p.softMaxQp) * lack + 4) >> 3);
    p.curMaxQp = p.savedMaxQp = std::clamp(p.curMaxQp, lowest, highest);
}

void QpDecision::RepayBorrowedBits(double overflow) {
    const double owed = p.borrowedBits - p.returnedBits;
    if (owed <= 0 || !window->Easier()) return;
    const double payment = std::min(owed, p.bitrate * SecondsSinceChange() / 3);
    p.totalBits += payment;
    p.returnedBits = std::min(p.returnedBits + payment, p.borrowedBits);
    encoderDebug(
        "\t\t\t[%3d], isHigherQpFrm = %d, isLowerQpFrm = %d, overflow = %d.%02d, total = %d, "
        "borrowed = %d, returned = %d, return = %d\n",
        displayed, window->Easier(), window->Harder(), arch::saturate<std::int32_t>(overflow),
        arch::saturate<std::int32_t>(overflow * 100) % 100,
        arch::saturate<std::int32_t>(p.totalBits), arch::saturate<std::int32_t>(p.borrowedBits),
        arch::saturate<std::int32_t>(p.returnedBits), arch::saturate<std::int32_t>(payment));
}

/// At the highest QPs a debt can be beyond repair: once it shrinks, it is forgiven.
void QpDecision::ForgiveStuckAccount(double& overflow) {
    if (arch::saturate<std::int32_t>(p.averageQp.Value()) >= s.qpOffset + 40 && overflow >= 1 &&
        p.lastOverflow - overflow > 0.03 && p.vbvResetCount++ > 1) {
        encoderDebug("vbv reset to 0\n");
        p.totalBits = p.bitrate * SecondsSinceChange();
        if (p.rceq > 0) {
            p.cplxrSum = p.bitrate / p.Rate(s) * std::max(encoded, 1) * p.lastQscale / p.rceq;
            p.calmFrames = 0;
        }
        p.overflow = {1, 1};
        overflow = 1;
    }
    if (overflow < 1 || overflow >= 1.6) p.vbvResetCount = 0;
    p.lastOverflow = overflow;
}

/// An I frame is as much finer than the frames around it as it is worth to those that refer to it.
/// In a hierarchy a scene that hardly moves keeps its QP: each change would be seen.
std::int32_t QpDecision::IntraQp() {
    ReadWindow();
    p.staticFlag = p.staticCount * 4 > p.staticFrames * 3;
    p.staticCount = p.staticFlag;
    p.staticFrames = 1;
    if (p.staticFlag && s.hierMode != HIERARCHY_NONE) return p.lastQp;

    const std::int32_t average = arch::saturate<std::int32_t>(p.averageQp.Value());
    const std::int32_t qp = qscale.ToQp(qscale.OfQp(average) / intraToInter);
    return s.dataRateLimitMode ? std::max(qp + 1, p.bitsMinQp) : qp;
}

std::int32_t QpDecision::InterQp(double overflow) {
    std::int32_t qp = 0;
    const double step = qscale.OfQp(reference);
    if (p.complexity <= calmComplexity) {
        qp = std::max(qscale.ToQp(std::sqrt(overflow) * step), s.qpOffset + lowestQpOfCalmScene);
    } else {
        ReadWindow();
        const double bitsPerFrame = p.bitrate / p.Rate(s);
        const double bitsAtStepOne = p.cplxrSum / std::max(encoded - p.calmFrames, 1) * p.rceq;
        const double finest = step / (s.dataRateLimitMode ? oneQp * oneQp * oneQp : oneQp);
        qp = qscale.ToQp(std::max(bitsAtStepOne * overflow / bitsPerFrame, finest));
    }
    return std::max(qp, p.softMinQp);
}

// --- limits ---

std::int32_t QpDecision::LimitSlew(std::int32_t qp) const {
    std::int32_t up = slewLimit, down = slewLimit;
    if (bitrateStep)
        up = down = slewLimitAfterChange;
    else if (s.dataRateLimitMode && encoded < 4)
        up = 1;
    return std::max(std::min(qp, reference + up), reference - down);
}

std::int32_t QpDecision::DataRatePressure(std::int32_t qp) const {
    bool isNear = p.rateTolerance * p.bitrate <= p.drlBuffer;
    for (const DataRateLimits::Limit& limit : p.limits)
        isNear |=
            limit.bits > 0 && 0.9 * limit.bits <= static_cast<double>(p.limits.BitsWithin(limit));
    if (!isNear) return 0;
    return qp < 30 ? 3 : qp < 36 ? 2 : 1;
}

/// The lowest QP worth its bits, from the bits that the stream has for each macroblock. A complex
/// picture shows more of them.
std::int32_t QpDecision::LowestUsefulQp() {
    constexpr std::uint32_t plenty = 12000; // bits a second for one macroblock
    constexpr std::uint32_t perBit = 29;
    if ((s.macroblocks / 2 + static_cast<std::uint64_t>(p.bitrate)) / s.macroblocks >= plenty)
        return 0;

    const double codecGain = s.IsHevc() ? 2 : 1;
    const double spent = (codecGain * p.bitrate * perBit + s.macroblocks / 2) / s.macroblocks;
    const std::int32_t qp = arch::saturate<std::int32_t>(plenty * perBit - spent + plenty / 2) /
                            static_cast<std::int32_t>(plenty);
    p.bitsMinQp = std::clamp(arch::saturate<std::int32_t>(qp - (p.rceq + 10) / 20), 0, 26);
    return p.bitsMinQp;
}

// --- frames that others hardly refer to ---

/// Between two frames that the host must keep lie some that it may drop. Their QP rises with their
/// distance, by more where the scene is simple.
std::int32_t QpDecision::RaiseForDroppable(std::int32_t qp) {
    const bool hasDroppable = s.baseFrameRate != 0 && s.frameRate > s.baseFrameRate;
    if (!hasDroppable || s.temporalLayerCount != 0) return qp;
    const std::uint32_t framesPassed =
        p.clock.HasTimestamps()
            ? arch::saturate<std::uint32_t>(
                  static_cast<double>(p.clock.Duration()) * s.frameRate / p.frame.timescale + 0.5)
            : 1;
    const std::int32_t complexity = arch::saturate<std::int32_t>(p.rceq);

    if (p.frame.followsIntraFrame && framesPassed == 1) {
        ++p.droppableIndex;
        p.measureAvg = complexity;
        encoderDebug("Droppable P Measure (previous I): index %d curr %d\n",
                     static_cast<std::int32_t>(p.droppableIndex), complexity);
    } else {
        const bool starts = isIntra || p.droppableIndex >= s.dropsPerBase;
        p.droppableIndex = starts ? 0 : p.droppableIndex + framesPassed;
        const std::uint32_t blocks = 4 * s.macroblocks;
        const std::uint32_t interCoded = blocks + 1 - std::min(p.frame.intraCount, blocks);
        const std::int32_t measure =
            arch::saturate<std::int32_t>(static_cast<double>(blocks / interCoded) * complexity);
        p.measureAvg = p.measureAvg / 2 + measure / 2;
        encoderDebug("Droppable P Measure (previous p): index %d curr %d, measure %d\n",
                     static_cast<std::int32_t>(p.droppableIndex), complexity, measure);
    }

    if ((isIntra && displayed != 0) || (p.droppableIndex == 1 && !p.frame.followsIntraFrame)) {
        p.qpScale = Grade(p.measureAvg, {1000, 500, 300, 200});
        if (s.dropsPerBase == 1) p.qpScale >>= 1;
        encoderDebug("Droppable P QPMOD: F (%d %d) QPScaleMeasure %d, QPScale: %d\n", encoded,
                     displayed, p.measureAvg, p.qpScale);
    }
    if (p.droppableIndex == 0) return qp;
    const std::int32_t raise =
        p.qpScale < 1 ? 0 : p.qpScale + DistanceOffset(p.droppableIndex, s.dropsPerBase);
    encoderDebug("Droppable P QPMOD: F (%d %d) DroppableIndex %d QpScaleOffset %d\n", encoded,
                 displayed, static_cast<std::int32_t>(p.droppableIndex), raise);
    return std::min(qp + raise, s.qpOffset + highestQp);
}

/// In a hierarchy it is the frames of the highest layer. What their higher QP costs is measured as
/// distortion and decides how much higher it may be from the next base frame on.
std::int32_t QpDecision::RaiseForHierarchy(std::int32_t qp) {
    if (displayed == 0) {
        p.distortionSum = p.distortionCount = 0;
        p.distortionCounts = false;
        p.qpScale = 2;
    } else if (p.distortionCounts) {
        constexpr std::uint64_t blocksOfFullHd = 32640;
        const bool isSmaller = s.width < 1920 && s.height < 1088;
        p.distortionSum +=
            isSmaller ? request.dSSD * blocksOfFullHd / (4 * s.macroblocks) : request.dSSD;
        ++p.distortionCount;
    }
    encoderDebug("F (%d %d): total_dSSD %u picTemporalId %d picVirtualTId %d\n", encoded, displayed,
                 request.dSSD, p.temporalId, p.virtualTemporalId);

    p.distortionCounts = p.virtualTemporalId == 3;
    if (p.distortionCounts) {
        p.qpScale = p.staticFlag ? 0 : ShrinkNearHighest(qp - s.qpOffset, p.qpScale);
        qp = std::min(qp + p.qpScale, s.qpOffset + highestQp);
        encoderDebug("F (%d %d): QpScale: %d\n", encoded, displayed, p.qpScale);
    }

    const bool isBaseFrame = p.temporalId == 0 && p.virtualTemporalId <= 1;
    if (!isBaseFrame) return qp;
    if (p.staticFlag) {
        p.qpScale = 0;
        return qp;
    }
    if (p.distortionCount) {
        p.measureAvg =
            arch::saturate<std::int32_t>(static_cast<double>(p.distortionSum / p.distortionCount));
        p.qpScale = Grade(p.measureAvg, {3200, 2800, 2400, 2000});
        encoderDebug("Hierarchical P QPMOD: F (%d %d) QPScaleMeasure %d, QpScale %d\n", encoded,
                     displayed, p.measureAvg, p.qpScale);
    }
    p.distortionSum = p.distortionCount = 0;
    return qp;
}

// --- the end ---

std::int32_t QpDecision::LowerForHardFrame(std::int32_t qp, std::int32_t lowest) {
    qp = std::max(
        lowest, std::min(s.qpOffset + highestQp, qp - static_cast<std::int32_t>(window->Harder())));
    qp = std::clamp(qp, reference - slewLimit, reference + slewLimit);
    if (qp == p.curQp) window->ClearHarder();
    return qp;
}

std::int32_t QpDecision::WithinBounds(std::int32_t qp) {
    qp = std::min(std::max(qp, p.curMinQp), p.curMaxQp);
    if (!p.softBoundsMove || p.vbvResetCount <= 2) return qp;
    p.curMaxQp = p.savedMaxQp - 4;
    return request.sliceType == SLICE_TYPE_B ? std::min(qp, p.curMaxQp) : p.curMaxQp;
}

double QpDecision::SecondsSinceChange() const { return now - p.secondsAtRateChange; }

/// A stream without time stamps has no new start at a change of bitrate.
double QpDecision::SecondsSinceStart() const {
    return p.clock.HasTimestamps() ? SecondsSinceChange() : now;
}

void QpDecision::ReadWindow() {
    if (window)
        window->getSliceWindowRCStats(request.displayOrder, request.sliceType,
                                      p.totalBits > 15 * p.borrowedBits);
}
