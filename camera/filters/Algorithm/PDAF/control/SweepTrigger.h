#pragma once
// Watches the profiles' defocus while phase detection is too weak to lead the lens. Once that has
// moved away from where it was, and stays there, a contrast search is due.

#include "camera/filters/Algorithm/PDAF/control/Output.h"

namespace PDAF {

class SweepTrigger {
  public:
    /// Phase detection leads, or there is another reason not to look.
    void bypass(Intent intent, const SceneDefocus& profiles);
    /// May ask for a search in the output, which has no target.
    void run(std::uint32_t logFlags, Intent intent, const SceneDefocus& profiles, Output& output);

    /// What debug records tell about it.
    struct Watch {
        std::uint32_t counter = 0;                 ///< frames since it has begun
        std::uint32_t triggerCount = 0;            ///< those in a row that spoke for a search
        std::int32_t range = 0;                    ///< what counts as moved away
        std::int32_t max = 0, min = 0;             ///< of the first frames
        std::int32_t maxStable = 0, minStable = 0; ///< of the last ones
    };
    const Watch& watch() const { return watch_; }
    /// What the profiles must have to be believed.
    struct Confidence {
        std::int32_t minConf, minValid;
    };
    const Confidence& needed() const { return needed_; }

  private:
    void restart();
    void look(const class Lines& lines, Intent intent, const SceneDefocus& profiles,
              Output& output);

    static constexpr int historySize = 5, stableSize = 4;
    Watch watch_;
    float history_[historySize] = {}; ///< the first frames'
    float stable_[stableSize] = {};   ///< the last ones', in a ring
    std::uint32_t stableCount_ = 0;
    Confidence needed_ = {1500, 4};
    std::int32_t lastConf_ = 0, lastValid_ = 0;
    bool jumped_ = false; ///< the scene, all at once
};

} // namespace PDAF
