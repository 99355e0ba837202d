#pragma once
// Watches the profiles' defocus while phase detection is too weak to lead the lens. Once that has
// moved away from where it was, and stays there, a contrast search is due.

#include "camera/filters/Algorithm/PDAF/control/Output.h"

namespace PDAF {

class SweepTrigger {
  public:
    /// Phase detection leads, or there is another reason not to look.
    void bypass(Intent intent, const SceneDefocus& profiles);
    /// May add a request for a search to the output.
    void run(std::uint32_t logFlags, Intent intent, const SceneDefocus& profiles, Output& output);

    std::uint32_t counter = 0;      ///< frames since it has begun to watch
    std::uint32_t triggerCount = 0; ///< in a row that spoke for a search
    std::int32_t minConf = 1500, minValid = 4;
    // For those who read the records.
    std::int32_t range = 0, max = 0, min = 0, maxStable = 0, minStable = 0;

  private:
    void restart();
    void watch(std::uint32_t logFlags, Intent intent, const SceneDefocus& profiles, Output& output);

    static constexpr int historySize = 5, stableSize = 4;
    float history_[historySize] = {}; ///< the first frames'
    float stable_[stableSize] = {};   ///< the last ones', in a ring
    std::uint32_t stableCount_ = 0;
    std::int32_t lastConf_ = 0, lastValid_ = 0;
};

} // namespace PDAF
