#pragma once
// An exposure, carried into another configuration of the sensor. Exposures count pixel clocks.

#include "camera/filters/IC/algorithms/gains.h"
#include "camera/records/devices/sensor.h"

namespace ic {

/// Exposure times gain, with 8 fraction bits, as the new configuration needs it.
constexpr std::uint64_t carried_eit(std::uint32_t exposure, const Gains& gains,
                                    const sSensorModeConfig& from, const sSensorModeConfig& to) {
    const std::uint64_t eit = (gains.analog * exposure * gains.sensor >> 16) * gains.isp >> 8;
    const double faster = from.pixClk != 0 ? static_cast<double>(to.pixClk) / from.pixClk : 0;
    return static_cast<std::uint64_t>(static_cast<double>(eit) * faster) *
           quotient(to.gain * unity, from.gain);
}

/// Half a period of the mains, whose frequency has 16 fraction bits; 0 without one.
constexpr std::uint64_t flicker_step(std::uint32_t frequency, const sSensorModeConfig& mode) {
    return quotient(std::uint64_t{mode.pixClk} << 15, frequency);
}

/// A still may take twice a frame's time.
constexpr std::uint32_t still_frame_length(std::uint64_t eit, std::uint64_t step,
                                           const sSensorModeConfig& mode) {
    const std::uint64_t clocks = step != 0 ? rounded(eit >> 8, step) * step : eit >> 8;
    return static_cast<std::uint32_t>(std::clamp<std::uint64_t>(
        rounded(clocks, mode.lineLength), mode.frameLength, 2 * std::uint64_t{mode.frameLength}));
}

struct CarriedExposure {
    std::uint32_t exposure;
    std::uint16_t gain;
};

/// As long as the frame allows, in whole steps if there is room for one. The rest is gain.
constexpr CarriedExposure split_eit(std::uint64_t eit, std::uint64_t step, std::uint64_t frame) {
    std::uint64_t clocks =
        std::clamp<std::uint64_t>(eit >> 8, 1, std::min<std::uint64_t>(frame, ~0u));
    if (step != 0 && clocks >= step) clocks = (clocks + step / 100) / step * step;
    return {static_cast<std::uint32_t>(clocks), std::max(gain16(eit / clocks), unity)};
}

} // namespace ic
