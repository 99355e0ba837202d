#pragma once
// The module of the infrared camera packs its calibration in a way of its own.

#include "camera/records/focus_pixel_settings.h"
#include "camera/records/focus_pixels/SensorUnit.h"

namespace PDAF {

namespace vd56g0 {
inline constexpr std::uint32_t gain_bytes = 384, xtalk_bytes = 72;
void decode(const std::uint8_t* gains, const std::uint8_t* xtalk, SensorUnit& unit);
} // namespace vd56g0

/// Settings made from the calibration alone; `preset` is 0 or 1. False: a block is missing or too
/// short, and the settings are all zeros.
bool GetPDPPreset_ModD_VD56G0_1x1HV(const std::uint8_t* gainData, std::uint32_t gainSize,
                                    const std::uint8_t* xtalkData, std::uint32_t xtalkSize,
                                    std::uint32_t preset, ISP::PDP* pPDP);

} // namespace PDAF
