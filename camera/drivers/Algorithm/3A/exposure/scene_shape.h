#pragma once
// What face metering makes of the scene around the faces.

#include "camera/drivers/Algorithm/3A/exposure/basics.h"

namespace aaa::exposure {

inline constexpr s64 whole_weight = 1024;

/// `weight` of 1,024 of the first value, and the rest of the second.
constexpr s64 blend(s64 weight, s64 first, s64 second) {
    return (weight * first + (whole_weight - weight) * second) >> 10;
}

/// The weighted mean of the tiles without the darkest and the brightest, which `debug` counts.
/// Under a flash the brightest count, and more than others.
s64 trimmed_mean(Grid grid, const TileMap& luma, const TileMap& weights,
                 const sCAEFDExposureParameters& params, bool flash,
                 sFDAEExposureDebugParams& debug);

/// The scene's target, higher where the histogram leans to the light and lower where it leans to
/// the dark. `debug` gets the marks, and carries their ratio from frame to frame.
s64 shaped_target(std::span<const u32> histogram, u32 lux, const sCAEFDExposureParameters& params,
                  sFDAEExposureDebugParams& debug);

/// The mean of the brightest 8 x 8 of 16 x 16 tiles, found by columns first.
s64 calculateStageAverage(Grid grid, const TileMap& luma);

/// A lit stage in a dark hall is metered by itself, so that it doesn't burn out.
struct Stage {
    bool stageState = false; ///< it is one
    s16 stageWeight = 0, stageCount = 0, stageAverage = 0;

    /// Answers the brightness, raised towards the stage's.
    s64 Meter(float confidence, Grid grid, const TileMap& luma, u32 lux, s64 brightness,
              s64 faceLuma);
};

} // namespace aaa::exposure
