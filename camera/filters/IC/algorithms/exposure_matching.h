#pragma once
// From one camera's exposure to that which makes its partner's picture as bright, in a frame that
// keeps step. Exposures count pixel clocks, frame lengths lines; gains have 8 fraction bits.

#include <cstdint>

namespace ic {

/// A sensor in its current configuration.
struct SensorTiming {
    std::uint32_t pixelClock; ///< Hz
    std::uint32_t lineLength;
    std::uint32_t shortestFrame;
    std::uint32_t frameStep; ///< it takes only multiples of this for its frame length

    double Seconds(std::uint32_t lines) const { return double(lines) * lineLength / pixelClock; }
    std::uint32_t LinesWithin(double seconds) const;
    std::uint32_t LinesCovering(double seconds) const;
    std::uint32_t RoundDown(std::uint32_t lines) const { return lines / frameStep * frameStep; }
    std::uint32_t RoundUp(std::uint32_t lines) const { return RoundDown(lines + frameStep - 1); }
};

/// By so many lines a follower's frame is shorter than its leader's: it is ready for each pulse.
inline constexpr std::uint32_t follower_lead = 3;

struct MatchedExposure {
    std::uint32_t clocks = 0, lines = 0;
    std::uint16_t analogGain = 256, sensorGain = 256, ispGain = 256;
    /// The shorter exposure within the frame; none without lines.
    struct Second {
        std::uint32_t clocks = 0, lines = 0;
        std::uint16_t analogGain = 0, ispGain = 0, sensorGain = 256;
    } second = {};

    double Product() const { return clocks * (analogGain / 256.0) * sensorGain * ispGain / 65536; }
};

struct MatchRules {
    SensorTiming from, to;
    bool toFollows;            ///< the partner's sensor starts its frames on the other's pulse
    float ratio = 1;           ///< how much more light the partner needs
    float timeRatio = 1;       ///< how much of that may be time
    bool sparesGain = false;   ///< all of it, as long as the exposure is short
    std::uint32_t flicker = 0; ///< of the mains, in Hz with 16 fraction bits
    std::uint32_t maxMicroseconds = 0, maxGain = 0; ///< the partner's; 0: no limit
};

/// The same times on the partner's sensor.
MatchedExposure AdjustSlaveTiming(const MatchRules& rules, MatchedExposure exposure);
/// The same times and the same gain, as far as the partner's frame has room.
MatchedExposure AdjustSlaveExposure(const MatchRules& rules, const MatchedExposure& reference);
MatchedExposure ExposureMatching(const MatchRules& rules, const MatchedExposure& reference);

/// Gives `exposure` a second one of `share` of its light, at most `longest`, and if it can be a
/// multiple of `step`.
void SetSifrParam(MatchedExposure& exposure, float share, std::uint32_t longest, double step);

/// The gain that takes the last frame of the old exposure half way to the new one; 0: none does.
std::uint16_t intermediate_gain(const MatchedExposure& now, const MatchedExposure& next,
                                std::uint32_t maxGain);

/// For a partner that keeps its own exposure.
std::uint32_t following_frame_length(const SensorTiming& from, const SensorTiming& to,
                                     std::uint32_t lines);

} // namespace ic
