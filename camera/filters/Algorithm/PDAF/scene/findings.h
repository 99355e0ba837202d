#pragma once
// What a scene tells others about itself.

#include "camera/filters/Algorithm/PDAF/roimanager/regions.h"
#include "camera/records/focus_pixels/sensor.h"

namespace PDAF {

/// How far the lens has to go, and how sure that is.
struct SceneDefocus {
    RoiType roiType = RoiType::NOTSET; ///< what it was measured on
    std::int32_t total = 0;            ///< tiles
    std::int32_t totalValid = 0;       ///< those with a defocus
    std::int32_t totalConf = 0;
    float percentile = 0; ///< of `defocus` among the tiles
    float defocus = 0;    ///< in lens positions
    std::uint32_t flareLevel = 0;
    bool corrhisto = false; ///< of the profiles: the tiles agree
};

/// Where the lens is focused, for the user's eyes.
struct InFocusRoi {
    RoiType roiType = RoiType::NOTSET;
    std::int32_t reserved = -1;
    Rect roi = {{1024, 768}, {2048, 1536}}; ///< what is measured
    Rect inFocus = {};                      ///< its sharpest part
    Rect spare = {};
};

} // namespace PDAF
