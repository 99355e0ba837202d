/*
 * Independent computations on calibration and module data: each works on its arguments alone and
 * keeps no state between calls. Two write in place, the expansion curve into the caller's array
 * and the binned defects over the list they came from. The lens functions compare a calibration
 * with a configuration and carry its centre into another one. The script parser hands its floats
 * to a small decimal reader of its own.
 */
#include "camera/filters/IC/algorithms/corrections.h"

#include "arch/saturate.h"
#include "camera/common/SysUtil.h"
#include "camera/records/pipeline/defect_list.h"
#include "pellum/check.h"

#include <algorithm>
#include <cmath>
#include <cstring>

void GenerateRangeExpansionCurve(unsigned int* curve, unsigned int n, unsigned int offset,
                                 float gain) {
    const unsigned int interval = n > 1 ? 65536 / (n - 1) : 0;
    // Point 1 lies at one interval, so this keeps both of the first two points at 0.
    PELLUM_CHECK(ASSERT, offset >= interval);
    for (unsigned int i = 0; i < n; ++i) {
        // The larger of the two is taken before subtracting, as the unsigned difference would wrap
        // below the offset.
        const unsigned int above = std::max(i * interval, offset) - offset;
        curve[i] = arch::saturate<std::uint16_t>(gain * static_cast<float>(above));
    }
}

namespace ic {

std::size_t bin_defects(std::span<std::uint32_t> defects) {
    std::size_t count = 0;
    // No row is left so far down that it would need the separator.
    defect_list::for_each(defects, [&](std::uint32_t column, std::uint32_t row) {
        // The four neighbours (10,20), (11,20), (10,21) and (11,21) all become (5,10), hence the
        // duplicates to remove below.
        defects[count++] = defect_list::word(column / 2, row / 2);
    });
    // Sorting must come first, since unique drops only equal neighbours. Words behind the answered
    // count are leftovers.
    const std::span binned = defects.first(count);
    std::ranges::sort(binned);
    return static_cast<std::size_t>(std::unique(binned.begin(), binned.end()) - binned.begin());
}

bool has_calibrated_size(const sCameraCalibrationData& calibration,
                         const sSensorModeConfig& config) {
    return calibration.resX == config.width && calibration.resY == config.height;
}

bool has_calibrated_shape(const sCameraCalibrationData& calibration,
                          const sSensorModeConfig& config) {
    if (calibration.resY == 0) return false;
    const double aspect = static_cast<double>(calibration.resX) / calibration.resY;
    // The tolerance is 10 pixels of width: for a 4000 x 3000 calibration, 2016 x 1508 passes (5.3
    // off) and 2016 x 1504 doesn't (10.7 off).
    return std::abs(aspect * config.height - config.width) <= 10;
}

std::array<double, 2> principal_point(const sCameraCalibrationData& calibration,
                                      const sSensorModeConfig& calibrated,
                                      const sSensorModeConfig& current) {
    // Offsets count the array's pixels, also where a configuration bins them.
    const int columns = calibrated.width << calibrated.binW;
    const double scale = calibration.scale / columns * calibration.resX;
    // With scale 0.5, point 10, offsets 8 and 0 and binning 1, the point is 20 array pixels, moves
    // to 28 and ends at 14 binned ones.
    const auto moved = [scale](double point, int from, int to, std::uint8_t binning) {
        if (scale == 0) return 0.0;
        const double factor = binning == 1 ? 0.5 : binning == 2 ? 0.25 : 1;
        return (point + scale * from - scale * to) / scale * factor;
    };
    return {moved(calibration.principalPointX, calibrated.xOffset, current.xOffset, current.binW),
            moved(calibration.principalPointY, calibrated.yOffset, current.yOffset, current.binH)};
}

std::array<float, 3>
alignment_angles(std::span<const std::uint8_t, alignment_record_size> record,
                 std::span<const std::uint8_t, alignment_identity_size> identity) {
    std::array<float, 3> angles = {};
    if (!std::ranges::equal(record.last<alignment_identity_size>(), identity)) return angles;
    for (std::size_t i = 0; i < angles.size(); ++i) {
        // Big-endian with 11 fraction bits: 0x0C00 is 1.5 and 0x8C00 is -1.5.
        const int word = record[1 + 2 * i] << 8 | record[2 + 2 * i]; // sign and magnitude
        angles[i] = static_cast<float>(word < 0x8000 ? word : 0x8000 - word) / 2048;
    }
    return angles;
}

} // namespace ic

namespace {

float decimal_fraction(const char* text) {
    // The sign is kept apart from the digits, so that "-0.5" stays negative although its whole
    // part is 0.
    const float sign = *text == '-' ? -1.0f : 1.0f;
    text += std::strspn(text, "+-");
    const auto is_digit = [&] { return *text >= '0' && *text <= '9'; };
    float whole = 0, fraction = 0, divisor = 1;
    for (; is_digit(); ++text)
        whole = whole * 10 + static_cast<float>(*text - '0');
    if (*text == '.')
        for (++text; is_digit(); ++text, divisor *= 10)
            fraction = fraction * 10 + static_cast<float>(*text - '0');
    return sign * (whole + fraction / divisor);
}

} // namespace

int ParseScriptCmd(const char* line, void* values, int maxCount, int base) {
    line += std::strspn(line, "\t ");
    if (*line == '#' || *line == '/') return 0;
    for (int i = 0; i < maxCount; ++i) {
        if (base == 0) static_cast<std::int32_t*>(values)[i] = NewAtoi(line);
        if (base == 10) static_cast<float*>(values)[i] = decimal_fraction(line);
        line = std::strchr(line, ' ');
        // The last number is stored but not counted if the line ends with it: "1 2 3" fills three
        // values and answers 2.
        if (line == nullptr) return i;
        line += std::strspn(line, " ");
    }
    return std::max(maxCount, 0);
}
