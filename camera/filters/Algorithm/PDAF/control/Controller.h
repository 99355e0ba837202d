#pragma once
// Decides after each frame whether phase detection leads the lens, and where to. If it can't, the
// autofocus filter searches for the best contrast instead.

#include "camera/filters/Algorithm/PDAF/control/FocusNow.h"
#include "camera/filters/Algorithm/PDAF/control/SweepTrigger.h"
#include "camera/records/focus_pixels/FocusTuning.h"

namespace PDAF {

class Controller {
  public:
    void reset();
    /// Times are in milliseconds.
    void focusNow(std::uint64_t time, const PDAFCommandFocusNow& command);

    /// `newRequest`: the first frame after a request. `cells` and `profiles` are the scene's two
    /// results, `tiles` how many the frame has measured.
    Output run(const FocusTuning& tuning, bool newRequest, Intent intent,
               const FrameInfo& frameInfo, const SceneDefocus& cells, const SceneDefocus& profiles,
               int tiles, std::uint64_t time);

    std::uint32_t logFlags = 0;
    bool forced = false; ///< another camera decides that phase detection has no data
    SweepTrigger sweepTrigger;
};

} // namespace PDAF
