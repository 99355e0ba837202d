#pragma once
// How defocus is spread over a scene's tiles. A value between two bins belongs to both, in part.

#include <cstddef>
#include <span>

namespace PDAF {

class Histogram {
  public:
    static constexpr int NBINS = 93;
    static constexpr int zeroBin = NBINS / 2;
    static constexpr float binWidth = 4; ///< lens positions
    /// Which of a bin's two values is asked for.
    enum Channel { TILES, WEIGHTED };

    struct Mass {
        float confidence = 0;
        float value[2] = {}; ///< tiles; the same by their weight

        constexpr Mass operator*(float by) const {
            return {confidence * by, {value[0] * by, value[1] * by}};
        }
        constexpr Mass& operator+=(const Mass& it) {
            confidence += it.confidence;
            value[0] += it.value[0];
            value[1] += it.value[1];
            return *this;
        }
    };
    struct Bin : Mass {
        float cumulative[2] = {}; ///< with all lower bins
    };
    /// A share `fraction` belongs to the bin after `bin`.
    struct Place {
        int bin;
        float fraction;
    };

    static constexpr float location(int bin) {
        return static_cast<float>(bin - zeroBin) * binWidth;
    }
    static Place GetBinsForLocation(float x);

    void reset();
    /// Whoever has changed bins calls it: the sums follow from them.
    void refresh();
    void add(float x, const Mass& mass);

    static void WeightedSum(std::span<const Histogram> from, std::span<const float> weights,
                            Histogram& out);
    /// Smooths, but never into empty bins. It doesn't refresh.
    void filter();
    /// Moves everything; what would leave piles up at the ends.
    void offset(float delta);

    /// `tail` becomes the smaller of the masses on both sides.
    float getLocationOfPercentile(float percent, float* tail, Channel channel) const;
    float getPercentileForLocation(float x, Channel channel) const;
    /// The mean of what lies above a percentile, by confidence.
    float getLocationOfTruncatedAverage(float percent, Channel channel) const;

    Bin bins[NBINS];
    float minLocation = 0, maxLocation = 0; ///< of the bins that aren't empty
    float tileCount = 0;                    ///< with the tiles that had no defocus
    float totalConfidence = 0;
    float total[2] = {};

  private:
    /// Where a running sum passes a target: the bin, what lies below it, and how far into it.
    struct Passed {
        int bin;
        float below, fraction;
    };
    Passed pass(float target, Channel channel) const;
};

} // namespace PDAF
