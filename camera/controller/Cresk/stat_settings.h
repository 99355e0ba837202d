#pragma once
// Each setting of a camera's statistics that is kept for it, on its way to their filter: alone when
// the host sets it, with all others at a start.

#include "camera/filters/FESTAT/CFEStat.h"

#include <array>
#include <bit>

namespace camera {

inline int stat_tell(CFEStat& stat, const sFEStatCSCConfig& it) { return stat.CSCConfigSet(it); }
inline int stat_tell(CFEStat& stat, const sFEStatCSC2Config& it) { return stat.CSC2ConfigSet(it); }
inline int stat_tell(CFEStat& stat, const sFEStatColorHistConfig& it) {
    return stat.ColorHistConfigSet(it);
}
/// The curve for the colour space.
inline int stat_tell(CFEStat& stat, const std::array<std::uint16_t, FESTAT_GAMMA_POINTS>& curve) {
    return stat.CSCGammaSet(curve.data(), FESTAT_GAMMA_POINTS);
}

// --- the focus filter that works along the lines -------------------------------------------------

inline int stat_tell(CFEStat& stat, const std::array<std::int16_t, 16>& taps) {
    return stat.AFHorzFiltCoefSet(std::bit_cast<sAFHorzFilterTaps>(taps));
}
/// Whether it works on each colour.
inline int stat_tell(CFEStat& stat, const std::array<std::uint8_t, 4>& colours) {
    const auto& [gr, r, b, gb] = colours;
    return stat.AFHorzFiltEnableSet(gr, r, b, gb);
}
inline int stat_tell(CFEStat& stat, const std::array<std::uint16_t, 4>& thresholds) {
    const auto& [gr, r, b, gb] = thresholds;
    return stat.AFHorzFiltThdSet(gr, r, b, gb);
}

} // namespace camera
