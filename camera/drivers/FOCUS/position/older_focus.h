#pragma once
// Where the oldest modules are focused on infinity. Their factory has measured it in four ways.

#include "camera/drivers/FOCUS/position/TwoSensorModel.h"

namespace focus {

struct InfinityFocus {
    int focalLength;    ///< mm, 16 fraction bits; 0: it wasn't measured
    int offset;         ///< from the lens's zero to the plane of the sensor, µm, 8 fraction bits
    float calibratedAt; ///< °C
};

/// Such a module says whether the half difference of its sensors counts, or their tables.
constexpr bool counts_difference(const sApsCalData& data) {
    return (data.apsCalibrationOption & 1 << 6) != 0;
}

/// May write the focal lengths that it finds.
InfinityFocus infinity_focus(sApsCalData& data, const PositionModel& difference,
                             const TwoSensorModel& tables);

} // namespace focus
