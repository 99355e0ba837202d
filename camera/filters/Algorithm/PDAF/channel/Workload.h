#pragma once
// How much of a frame may be measured, by how far the lens has to go, and what the last frames have
// cost.

#include "camera/filters/Algorithm/PDAF/FrameInfo.h"
#include "camera/records/focus_pixels/FocusTuning.h"

namespace PDAF {

class Workload {
  public:
    struct Plan {
        int tiles = 0; ///< 0: all
        bool correlation = false;
    };
    /// `local`: no host helps.
    Plan plan(const FocusTuning::Power& tuning, const FrameInfo& frame, bool local, float lensDelta,
              bool correlation);

    void add(unsigned int tiles);
    std::uint8_t average() const { return static_cast<std::uint8_t>(sum_ / historySize); }
    /// Begins anew. The two properties stay.
    void clear();

    std::int32_t most = 0;         ///< property; 0: as tuned
    std::int32_t correlation = -1; ///< property; -1: as tuned

  private:
    using Level = FocusTuning::Power::Level;
    static constexpr std::size_t historySize = 256;

    const Level& choose(const FocusTuning::Power& tuning, const FrameInfo& frame, float lensDelta);

    int level_ = -1;                         ///< of the tuning; -1: that for low light
    std::uint8_t history_[historySize] = {}; ///< in eights of tiles
    std::size_t next_ = 0;
    std::uint32_t sum_ = 0;
};

} // namespace PDAF
