#pragma once
// A host that lets a rear camera's focus pixels lead its lens, in a test's process or under the
// monitor.

#include "camera/filters/Algorithm/3A/focus/demo/Viewfinder.h"

namespace camera::demo {

class PhaseFinder : public Viewfinder {
  public:
    explicit PhaseFinder(chip::CameraSystem& system, std::uint16_t channel = wide);

    /// While it streams.
    bool use_focus_pixels();
    /// Likewise. With help the host measures the tiles; without it the firmware does.
    bool lead_by_phase(bool with_help);
    bool focus(const sAFFocusNow& request) {
        return tell<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>({.value = request});
    }
    bool is_sharp(float metres) const;
    /// Until the lens rests where a card is sharp; prints its path. False: that takes more frames.
    bool comes_to(float metres, unsigned most);

    bool searched = false;     ///< since comes_to() began: for the best contrast
    bool without_data = false; ///< phase detection had none

  private:
    chip::CameraSystem& system_;
};

} // namespace camera::demo
