/*
 * Reads a record's little-endian words once, in the constructor, and keeps the verdicts as flags,
 * by which store() decides whether the colours may be copied.
 */
#include "camera/drivers/STROBE/led/calibration.h"

namespace led {

CalibrationRecord::CalibrationRecord(std::span<const std::uint8_t> bytes, std::uint32_t board)
    : limits(camera::traits_of(board).led_colours) {
    if (bytes.empty()) return;
    version = bytes[0] & 0x3F;
    const bool summed = version >= 2;
    // The length is checked before any word is read: the four values end with byte 9, and from
    // version 2 on their sum follows.
    marked = (bytes[0] & 0x80) != 0 && bytes.size() >= (summed ? 12 : 10);
    if (!marked) return;
    const auto word = [&](std::size_t at) -> std::uint16_t {
        return bytes[at] | bytes[at + 1] << 8;
    };
    unsigned sum = 0;
    withinLimits = true;
    for (std::size_t i = 0; i < values.size(); ++i) {
        sum += values[i] = word(2 + 2 * i);
        withinLimits &= values[i] >= limits[i].low && values[i] <= limits[i].high;
    }
    checkSumValid = !summed || (sum > 0x10000 ? sum - 0x10000 : sum) == word(10);
}

void CalibrationRecord::store(sPerModuleLEDCalibData& calib) const {
    calib.version = version;
    calib.valid = checkSumValid && withinLimits;
    if (!calib.valid) return;
    // A value of 8192 becomes 0.5.
    calib.CW_RG = values[0] / unit;
    calib.CW_BG = values[1] / unit;
    calib.WW_RG = values[2] / unit;
    calib.WW_BG = values[3] / unit;
}

} // namespace led
