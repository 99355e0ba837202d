#pragma once
// How quickly the white point follows its estimate. Colours that jump are worse than colours that
// are a little off.

#include "camera/drivers/Algorithm/3A/white_balance/tuning.h"

#include <optional>

namespace awb {

inline constexpr float nominalFrameRate = 30 * 256;

/// The next white point on the way to the estimate, an eighth of a bin on at 30 frames a second.
/// Nothing if the estimate is so near that the gains had better stay.
std::optional<Point> limited_step(const Tuning& tuning, Point applied, Point estimate,
                                  u16 frameRate);

/// Holds the estimate back while the histogram stays much the same.
class CoherenceFilter {
  public:
    Point TemporalCoherenceGainFiltering(const Histogram& histogram, u16 lux, Point applied,
                                         Point estimate);

    u32 relEntropyQ12 = 0; ///< between the last two histograms

  private:
    using Distribution = std::array<float, bins / 4>;
    static constexpr float relEntropyThreshold = 0.2f; ///< up to which the estimate counts least

    static void MakeHalfResProbHist(const Histogram& histogram, Distribution& cells);

    Distribution probHistBuf[2] = {};
    std::optional<std::size_t> latest; ///< which of them
    s32 iirStrength = 0;               ///< the estimate's share, of 256
};

} // namespace awb
