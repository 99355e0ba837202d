#include "camera/drivers/STROBE/led/calibration.h"

#include "camera/system/traits/board_traits.h"

namespace led {

namespace {

using Limits = CalibrationRecord::Limits;

std::span<const Limits, 4> limits_of(camera::LedLimits board) {
    static constexpr Limits
        q5x[] = {{0x2000, 0x4000}, {0x0666, 0x2000}, {0x1333, 0x2CCD}, {0x1333, 0x2CCD}},
        q37[] = {{0x4619, 0x51AD}, {0x0503, 0x0C2F}, {0x1A99, 0x1EAD}, {0x1515, 0x1F95}},
        usual[] = {{0x1000, 0x6000}, {0x0400, 0x2000}, {0x0800, 0x4000}, {0x0800, 0x4000}};
    return board == camera::LedLimits::q5x ? q5x : board == camera::LedLimits::q37 ? q37 : usual;
}

} // namespace

CalibrationRecord::CalibrationRecord(std::span<const std::uint8_t> bytes, std::uint32_t board)
    : limits(limits_of(camera::traits_of(board).led_limits)) {
    if (bytes.empty()) return;
    version = bytes[0] & 0x3F;
    const bool summed = version >= 2;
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
    calib.CW_RG = values[0] / unit;
    calib.CW_BG = values[1] / unit;
    calib.WW_RG = values[2] / unit;
    calib.WW_BG = values[3] / unit;
}

} // namespace led
