#pragma once

#include "camera/records/tuning.h"

/// For sensors whose tuning has no table, and for a focus core that has been given none.
inline constexpr sFocusPeakTrackingSpeedTable default_peak_tracking_speeds = [] {
    sFocusPeakTrackingSpeedTable table = {};
    for (auto& speed : table.speed)
        speed = {.probeStep = 13, .climbStep = 25};
    table.speed[10].probeStep = 18;
    return table;
}();
