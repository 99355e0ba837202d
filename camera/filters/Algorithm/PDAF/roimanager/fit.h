#pragma once
// The front end collects phase data in one window, whose size is limited.

#include "camera/filters/Algorithm/PDAF/roimanager/ROIManager.h"

namespace PDAF {

struct WindowLimits {
    Vector2 size; ///< 0: as large as the frame
    Vector2 step; ///< the margin around what is measured
};

/// Keeps as many of the regions as fit into one window, at least the first, and shrinks that if
/// need be. They are in order, so a default region comes first. `clipRectRequest` becomes the
/// window.
int FitRoisToLimits(const Rect& clipRectMax, const WindowLimits& limits,
                    std::span<ROIManager::Roi> rois, Rect& clipRectRequest);

} // namespace PDAF
