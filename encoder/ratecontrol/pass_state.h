#pragma once

#include "encoder/ratecontrol/data_rate_limits.h"
#include "encoder/ratecontrol/frame_clock.h"
#include "encoder/ratecontrol/reference_patterns.h"
#include "encoder/ratecontrol/session_settings.h"

#include <cstdint>

/// A mean that forgets: each new value weighs 1, what came before keeps a share.
struct FadingMean {
    double sum = 0;
    double count = 0;

    void Add(double value, double keep) {
        sum = keep * sum + value;
        count = keep * count + 1;
    }
    double Value() const { return count > 0 ? sum / count : 0; }
};

/// The range of soft bounds, for 8-bit pictures.
constexpr std::int32_t lowestSoftQp = 14;
constexpr std::int32_t highestSoftQp = 48;

/// What rate control remembers of one pass over the frames. Frames count from the session's start.
struct PassState {
    std::uint32_t askedBitrate = 0; ///< by the host
    std::uint32_t bitrate = 0;      ///< in force: data-rate limits may ask for less
    FrameClock clock;
    ReferencePatterns patterns;
    RCFrameInfo frame = {}; ///< being coded

    /// The decision follows from the QPs decided before. The returned QP may differ: that of a
    /// frame which no other refers to says nothing about its neighbours.
    std::int32_t initialQp = 0;
    std::int32_t lastQp = 0;   ///< decided
    std::int32_t qpBefore = 0; ///< decided one frame earlier
    std::int32_t curQp = 0;    ///< returned
    std::int32_t prevFrameQp = 0;
    std::int32_t prevFrameQp2 = 0;
    std::int32_t bitsMinQp = 0; ///< a lower QP is hardly worth its bits
    FadingMean averageQp;

    /// The host's bounds, and those in force: they give way when bits run out.
    std::int32_t softMinQp = 0;
    std::int32_t softMaxQp = 0;
    std::int32_t curMinQp = 0;
    std::int32_t curMaxQp = 0;
    std::int32_t savedMaxQp = 0;
    bool softBoundsMove = false;
    std::uint32_t vbvResetCount = 0;
    double lastOverflow = 0;

    /// The account: bits spent since the last change of bitrate against bits granted.
    double totalBits = 0;
    double rateTolerance = 0; ///< seconds' worth of bits that the account may be off
    double secondsAtRateChange = 0;
    FadingMean overflow;
    double borrowedBits = 0; ///< spent on frames that the look-ahead pass found hard
    double returnedBits = 0;

    /// What bits buy: bits times quantiser step over complexity, summed over all frames but the
    /// calm ones, which say nothing about it.
    double cplxrSum = 1;
    std::int32_t calmFrames = 0;
    float rceq = 0; ///< complexity ^ 0.75
    float complexity = 0;
    float lastQscale = 0;
    std::uint32_t framesAccumulated = 0;
    FadingMean intraSatd;
    FadingMean interSatd;
    FadingMean smoothComplexity;

    /// Bits are estimated after the pipe and come right when the entropy coder has run.
    double bitsRatio = 1; ///< true bits of one estimated bit
    struct History {
        std::uint32_t bitsFromCAVLC;
        std::uint32_t bitsFromTranscode;
        std::uint32_t estimatedBits;
    } history[8] = {};

    /// A change of bitrate in steps: it waits for an I frame, then every frame takes one.
    std::uint32_t rampTarget = 0;
    std::int64_t rampStep = 0;
    bool rampPending = false;
    bool ramping = false;

    bool staticFlag = false; ///< the scene before the last I frame hardly moved
    std::uint32_t staticCount = 0;
    std::uint32_t staticFrames = 0;

    /// Frames that few others refer to take a higher QP, the more the scene allows it.
    std::int32_t qpScale = 1;
    std::int64_t droppableIndex = 0; ///< frames since the last one that may not be dropped
    std::int32_t measureAvg = 0;
    std::uint64_t distortionSum = 0;
    std::uint32_t distortionCount = 0;
    bool distortionCounts = false;
    std::uint16_t temporalId = 0;
    std::uint16_t virtualTemporalId = 0;

    DataRateLimits limits;
    double drlBuffer = 0; ///< bits above the bitrate, still to be saved
    std::uint32_t consecutiveDrops = 0;
    std::uint32_t totalDrops = 0;
    std::uint32_t quietCountdown = 0;
    std::uint32_t pressureLevel = 0; ///< 0 to 7
    std::uint32_t atMaxQpCount = 0;
    std::uint32_t bufferFullCount = 0;
    bool dropFlag = false;

    /// Without time stamps the expected frame rate holds.
    double Rate(const SessionSettings& session) const {
        return clock.HasTimestamps() ? clock.Rate() : session.frameRate;
    }
    double Seconds(const SessionSettings& session, std::uint32_t frameNumber) const {
        return clock.HasTimestamps() ? clock.Seconds(frameNumber)
                                     : static_cast<double>(static_cast<std::int32_t>(frameNumber)) /
                                           session.frameRate;
    }
};
