#pragma once
// What phase detection knows about the scene before one camera. It looks at up to three regions,
// and remembers for some frames how their tiles' defocus was spread.
//
// Everything is there twice: as the cells have measured it, with the profiles mixed in, and as the
// profiles have alone.

#include "camera/filters/Algorithm/PDAF/roimanager/ROIManager.h"
#include "camera/filters/Algorithm/PDAF/scene/SceneInfo.h"

namespace PDAF {

class Scene {
  public:
    static constexpr int regionsMax = 3;

    /// Forgets all measurements. The regions stay where they are.
    void clear();

    /// `clipRectRequest` is what the front end has to cover.
    void setRegions(const Sensor& sensor, unsigned int afeIndex, const Rect& clipRectMax,
                    const ROIManager& roiManager, Rect& clipRectRequest);
    /// The region that has waited longest, of those that lie in `window`. Null: none does.
    Region* getNextRegionToUpdate(const Rect& window);
    int indexOf(const Region& region) const { return static_cast<int>(&region - regions); }

    /// Takes in what the pixel engine has found.
    void update(Intent intent, const Update& update, bool weightMapEnabled, bool ignoreUpdates);

    void info(std::size_t channel) const;

    std::uint32_t logFlags = 0;
    /// How many frames are remembered. 0: only the last; -1: as the scene requires.
    std::int32_t histoIIRoverride = -1;

    Region regions[regionsMax]; ///< the first is what matters most
    SceneInfo sceneInfo[2];     ///< by the measure, as in a tile
    InFocusRoi inFocusRoi;

  private:
    void place(Region& region, const Sensor& sensor, const Rect& clipRect,
               const ROIManager::Roi& roi);
    void followLens(int focusPosition);
    void followObject();
    void updateInFocusROI();

    Vector2 objectSizeSmoothed_ = {};
    int objectSizeStability_ = 0; ///< 256: it doesn't change
};

} // namespace PDAF
