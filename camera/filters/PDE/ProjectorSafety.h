#pragma once
// Whether something covers the camera: then the projector must not shine into it. The engine's
// count of matches tells, and the capture filter switches the light off.

#include "camera/filters/PDE/patterns.h"

#include <cstdint>

class CPDEProc;

class ProjectorSafety {
  public:
    explicit ProjectorSafety(CPDEProc& filter) : filter_(filter) {}

    /// Whether a frame with so many matches shows that nothing does.
    bool Run(eCIspProjectorSubMode mode, std::uint32_t matches) const;
    /// Each frame that isn't safe is told, and the first later one that is.
    void Notify(const sMetaData& meta, bool safe);
    /// A frame that nobody measures counts as safe, unless others have just shown the contrary.
    void Trust(const sMetaData& meta);
    void Reset() {
        told_ = State::unknown;
        coveredTime_ = 0;
    }

  private:
    enum class State : std::uint8_t { unknown, safe, covered };

    CPDEProc& filter_;
    State told_ = State::unknown;
    std::uint32_t coveredAt_ = 0;   ///< the newest frame that has shown it
    std::uint64_t coveredTime_ = 0; ///< when that was
};
