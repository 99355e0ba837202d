#include "encoder/ratecontrol/bit_accounting.h"

#include "arch/saturate.h"
#include "encoder/ratecontrol/qscale.h"

#include <algorithm>

namespace {
constexpr double memory = 0.5; ///< what a complexity keeps from one frame to the next
constexpr std::uint32_t highestPressure = 7;
constexpr std::uint32_t warningFrames = 3; ///< at the highest QP or with a full buffer
} // namespace

BitAccounting::BitAccounting(const SessionSettings& session, PassState& pass, bool finalPass,
                             LookaheadWindow* window_, const FrameCost& frame_)
    : s(session), p(pass), isFinalPass(finalPass), window(window_), frame(frame_),
      isIntra(frame.sliceType == SLICE_TYPE_I), framesPerSecond(p.Rate(s)),
      bitsPerFrame(p.bitrate / framesPerSecond), shownAt(p.Seconds(s, frame.displayOrder)) {}

void BitAccounting::Book() {
    std::uint32_t bits = 0;
    if (!s.dataRateLimitMode || KeepDataRateLimits()) {
        bits = CountBits();
        p.totalBits += bits;
        if (s.dataRateLimitMode) p.limits.updateDataRateLimitsBuffer(bits, shownAt);
        // The first frame serves the whole stream: it does not count in full. The shares are tuned.
        if (frame.encodeOrder == 0)
            p.totalBits -= bits * (p.bitrate < 1400 * s.macroblocks ? 0.22 : 0.33);
    }
    BookComplexity(bits);

    if (isFinalPass || !window) return;
    const bool estimated = s.useCAVLCBits;
    const std::uint32_t cavlc = frame.statistics.bitsFromCAVLC;
    window->setSliceWindowRCStats({.displayOrder = frame.displayOrder,
                                   .sliceType = frame.sliceType,
                                   .bits = {bits, estimated ? bits : 0, estimated ? cavlc : bits},
                                   .activity = frame.statistics.activity},
                                  estimated ? &settled : nullptr, p.frame.hold);
}

// --- data-rate limits ---

/// False when the frame has to be dropped.
bool BitAccounting::KeepDataRateLimits() {
    const std::uint32_t bits = s.useCAVLCBits ? Estimate(frame.statistics.bitsFromCAVLC)
                                              : frame.statistics.bitsFromTranscode;
    p.limits.updateDataRateLimitsBuffer(0, shownAt);
    const bool isFull = p.drlBuffer + bits - bitsPerFrame >= p.rateTolerance * p.bitrate;
    p.bufferFullCount = isFull ? std::min(p.bufferFullCount + 1, warningFrames) : 0;
    p.atMaxQpCount = p.curQp < p.curMaxQp ? 0 : std::min(p.atMaxQpCount + 1, warningFrames);

    p.dropFlag = MustDrop(bits);
    if (p.dropFlag) {
        Drop();
        return false;
    }
    p.consecutiveDrops = 0;
    p.prevFrameQp2 = p.prevFrameQp;
    FollowPressure(p.atMaxQpCount == warningFrames || p.bufferFullCount == warningFrames);
    // A key frame may cost as much as three others, unless there are no others.
    MoveBuffer(bits - (isIntra && !s.IsAllIntra() ? 3 : 1) * bitsPerFrame);
    return true;
}

bool BitAccounting::MustDrop(std::uint32_t bits) const {
    constexpr std::uint32_t maxConsecutiveDrops = 5;
    if (!s.useFrameDrop || isIntra || frame.encodeOrder == 0 ||
        p.consecutiveDrops >= maxConsecutiveDrops)
        return false;
    return std::ranges::any_of(p.limits, [&](const DataRateLimits::Limit& limit) {
        if (!limit.IsSet()) return false;
        const double slack = std::max(1.0, p.bitrate * 1.1 / (limit.bits / limit.seconds));
        return limit.bits * slack < static_cast<double>(p.limits.BitsWithin(limit)) + bits;
    });
}

void BitAccounting::Drop() {
    MoveBuffer(-bitsPerFrame);
    ++p.totalDrops;
    ++p.consecutiveDrops;
    FollowPressure(true);
    // The next frame follows from the last one that was kept.
    p.curQp = p.prevFrameQp;
    p.prevFrameQp = p.prevFrameQp2;
}

/// The pressure rises at once and falls by one level for each quiet second.
void BitAccounting::FollowPressure(bool isHigh) {
    const std::uint32_t second = std::max(arch::saturate<std::uint32_t>(framesPerSecond), 30u);
    if (isHigh) {
        p.pressureLevel = std::min(p.pressureLevel + 1, highestPressure);
        p.quietCountdown = 3 * second;
    } else if (p.quietCountdown > 1) {
        --p.quietCountdown;
    } else {
        p.quietCountdown = second;
        p.pressureLevel -= p.pressureLevel > 0;
    }
}

void BitAccounting::MoveBuffer(double bits) {
    const double size = p.rateTolerance * p.bitrate;
    // Where more bits would change little, unspent ones are not worth saving.
    const double lowest = p.curQp <= p.bitsMinQp ? -0.25 * size : -0.5 * size;
    p.drlBuffer = std::max(std::min(p.drlBuffer + bits, 2 * size), lowest);
}

void FollowDataRateLimits(const SessionSettings& s, PassState& p) {
    double tolerance = 0;
    p.bitrate = p.askedBitrate;
    for (DataRateLimits::Limit& limit : p.limits) {
        if (!limit.IsSet()) continue;
        const double granted = limit.bits / static_cast<double>(limit.seconds);
        if (granted < p.bitrate) p.bitrate = arch::saturate<std::uint32_t>(granted);
        const double own =
            limit.bits / (p.bitrate + 1e-8) * 0.1 * std::min(1 + limit.seconds / 100, 1.1f);
        tolerance = tolerance > 0 ? std::min(tolerance, own) : own;

        // A limit shorter than a group of frames would starve the group's first one.
        std::uint32_t group = 0;
        if (s.allowFrameReordering && s.bFrames)
            group = std::max(2u, s.bFrames + 1);
        else if (s.baseFrameRate && s.frameRate > s.baseFrameRate)
            group = s.frameRate / s.baseFrameRate < 3 ? 2 : s.frameRate / s.baseFrameRate;
        const float shortest = static_cast<float>(group / p.Rate(s));
        if (shortest <= limit.seconds) continue;
        limit.bits *= shortest / limit.seconds;
        limit.seconds = shortest;
    }
    p.rateTolerance = tolerance > 0 ? tolerance : 0.1;
}

// --- bits and complexity ---

std::uint32_t BitAccounting::Estimate(std::uint32_t bitsFromCAVLC) const {
    return arch::saturate<std::uint32_t>(p.bitsRatio * bitsFromCAVLC + 0.5);
}

/// A frame that the look-ahead found hard got a lower QP for it: what that cost is lent, and repaid
/// from easier frames.
std::uint32_t BitAccounting::CountBits() {
    const sCRCStatPerFrame& statistics = frame.statistics;
    const bool isLent = isFinalPass && window && window->Harder();
    if (statistics.statisticsMode != STATISTICS_ESTIMATE_CAVLC &&
        statistics.statisticsMode != STATISTICS_ESTIMATE_CABAC) {
        if (isLent)
            p.borrowedBits +=
                static_cast<double>(statistics.bitsFromTranscode) - window->Found().counted;
        return statistics.bitsFromTranscode;
    }

    if (frame.encodeOrder >= 2) {
        const PassState::History& before = p.history[(frame.encodeOrder - 2) % 8];
        settled = isLent ? window->Found(2)
                         : LookaheadWindow::Bits{before.bitsFromTranscode, before.estimatedBits,
                                                 before.bitsFromCAVLC};
        if (settled.counted && settled.cavlc) {
            p.totalBits += static_cast<double>(settled.counted) - settled.estimated;
            p.bitsRatio = 0.5 * settled.counted / settled.cavlc + 0.5 * p.bitsRatio;
        }
    }
    const std::uint32_t own = Estimate(statistics.bitsFromCAVLC);
    const std::uint32_t bits = isLent ? Estimate(window->Found().cavlc) : own;
    if (isLent && own > window->Found().estimated)
        p.borrowedBits += own - window->Found().estimated;
    PassState::History& history = p.history[frame.encodeOrder % 8];
    history.estimatedBits = bits;
    history.bitsFromTranscode = 0; // not known yet
    return bits;
}

float BitAccounting::calculateComplexity() {
    const double intra = frame.statistics.SATDIntraCodedLumaSum;
    const double inter = frame.statistics.SATDInterCodedLumaSum;
    if (p.framesAccumulated < 2) p.intraSatd = p.interSatd = {};
    // A key frame among others says nothing about them: the means only grow older.
    const bool isKeyFrame = (isIntra || frame.sliceType == SLICE_TYPE_SI) && !s.IsAllIntra();
    const bool repeats = isKeyFrame && p.framesAccumulated >= 2;
    p.intraSatd.Add(repeats ? p.intraSatd.Value() : intra, memory);
    p.interSatd.Add(repeats ? p.interSatd.Value() : inter, memory);
    p.smoothComplexity.Add((p.intraSatd.Value() + p.interSatd.Value()) / s.macroblocks, memory);
    return static_cast<float>(p.smoothComplexity.Value());
}

void BitAccounting::BookComplexity(std::uint32_t bits) {
    p.rceq = p.complexity = calculateComplexity();
    ++p.framesAccumulated;
    if (p.complexity <= calmComplexity) {
        ++p.calmFrames;
        return;
    }
    p.rceq = ComplexityPower(p.complexity);
    p.cplxrSum += p.lastQscale * bits / p.rceq;
}
