#pragma once
// The module of the infrared camera packs its calibration in a way of its own.

#include "camera/records/focus_pixels/SensorUnit.h"
#include "camera/records/focus_pixels/settings.h"

namespace PDAF {

namespace vd56g0 {
inline constexpr std::uint32_t gain_bytes = 384, xtalk_bytes = 72;
void decode(const std::uint8_t* gains, const std::uint8_t* xtalk, SensorUnit& unit);
} // namespace vd56g0

} // namespace PDAF
