#pragma once
// What one of the two kinds of measures says about a scene.

#include "camera/filters/Algorithm/PDAF/region/Region.h"
#include "camera/filters/Algorithm/PDAF/scene/Histogram.h"
#include "camera/filters/Algorithm/PDAF/scene/findings.h"

namespace PDAF {

struct SceneInfo {
    /// This frame's tiles, and how they have been over some frames.
    struct Spread {
        Histogram classes[ROI_CLASSES]; ///< by the class of their region
        Histogram combined, accumulated;
    };
    /// What has been measured, and under which conditions.
    struct Frame {
        Intent intent;
        const FrameInfo& info;
        std::span<const Region> regions;
        float objectStability; ///< 1: the object's size doesn't change
        float biasScale;
        std::uint32_t flare;
        bool weighted;       ///< the tiles have weights
        std::int32_t memory; ///< in frames; -1: as the scene requires
    };
    /// What is to be made of it.
    struct Method {
        int measure;    ///< which of a tile's two
        int percentile; ///< of the tiles' defocus; -1: their mean
        bool removeNoise, adaptive, lowLightBias;
    };

    void clear();
    void update(const Frame& frame, const Method& method);

    std::int32_t focusPos = -1; ///< of the lens, when this was measured
    Spread all, inner;          ///< of all tiles; of those in the inner part of their region
    float objectWeight = 0;     ///< how much objects count against the default region
    SceneDefocus primaryDefocus, secondaryDefocus; ///< of the tiles; of the tiles by their weight
    SceneDefocus defocus;                          ///< one of the two: the result

  private:
    RoiType weighObjects(std::span<const Region> regions);
    void remember(const Frame& frame, const Method& method);
    void estimate(const Frame& frame, const Method& method, RoiType type);
};

} // namespace PDAF
