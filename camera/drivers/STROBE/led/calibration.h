#pragma once
// The colours of a module's own LEDs, as the factory has measured them.

#include "camera/records/devices/strobe.h"
#include "camera/system/traits/board_traits.h"

#include <array>
#include <span>

namespace led {

struct CalibrationRecord {
    static constexpr float unit = 16384;

    /// One that is too short counts as unmarked.
    CalibrationRecord(std::span<const std::uint8_t> bytes, std::uint32_t board);
    /// An invalid record leaves the colours as they were.
    void store(sPerModuleLEDCalibData& calib) const;

    std::span<const camera::LedColourRange, 4> limits;
    std::array<std::uint16_t, 4> values = {}; ///< R/G and B/G of the cool LED, then of the warm one
    std::uint8_t version = 0;
    bool marked = false, checkSumValid = false, withinLimits = false;
};

} // namespace led
