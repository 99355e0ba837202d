#pragma once
// Decides which parts of the picture phase detection looks at: what the user has tapped, else the
// objects that were found, else the middle.
//
// Rectangles are in pixels of the whole sensor.

#include "camera/filters/Algorithm/PDAF/roimanager/regions.h"
#include "camera/records/focus_pixels/FocusTuning.h"

#include <span>

namespace PDAF {

class ROIManager {
  public:
    static constexpr int objectsMax = 10;

    struct Roi {
        RoiType type = RoiType::NOTSET;
        Rect rect = {};
        float weight = 0;
        bool valid = false;
    };
    struct TrackedRoi : Roi {
        int trackCount = 0;     ///< how long it has been there
        bool confirmed = false; ///< long enough
        bool rejected = false;
    };

    /// Fills `rois` in and answers how many there are, at least one. `clipRectRequest` is the part
    /// of `clipRectMax` that has to be measured for them.
    int get(const FocusTuning& tuning, unsigned int afeIndex, const Rect& clipRectMax,
            std::span<Roi> rois, Rect& clipRectRequest) const;
    /// A size of 0 is no limit.
    Roi getDefault(const Vector2& minSize, const Vector2& maxSize, const Rect& clipRect) const;

    /// What has been found in the current frame. Objects are recognised from frame to frame by
    /// where they are.
    void setObjects(std::span<const Roi> rois);
    /// Rejects objects that are too small for their place, or too far outside.
    void applyObjectSizeConstraint(const FocusTuning& tuning);

    std::uint64_t channel = 0;
    Intent intent = PHOTO;
    Roi defaultSlot = {.type = RoiType::DEFAULT}, tapSlot = {.type = RoiType::TAP};
    TrackedRoi objects[objectsMax]; ///< by category, then from large to small; NOTSET ends them
    std::uint32_t objectCategoryMask = 1 << category_of(RoiType::HUMAN_FACE);
    Rect visibleRect = {}; ///< what the user sees
    MiniMap miniMap = {};
};

} // namespace PDAF
