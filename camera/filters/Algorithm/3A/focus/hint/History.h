#pragma once
// The last seven frames of one measure in one window, and the band in which it counts as unchanged.

#include "camera/drivers/Algorithm/3A/common/arithmetic.h"

#include <algorithm>
#include <array>
#include <numeric>

namespace af {

using aaa::s16, aaa::s32, aaa::s64, aaa::u16, aaa::u32, aaa::u64, aaa::u8;

/// A band's width, in deviations below and above the mean. Where the deviation is of no use, the
/// band starts at the share `floor` of the mean.
struct BandLimits {
    double below, above, floor;
};

template <typename T>
struct Samples {
    static constexpr int length = 7;

    std::array<T, length> samples = {}; ///< the oldest first
    T mean = 0, reference = 0;          ///< of this frame and of the one before

    void Enter(T sample) {
        std::shift_left(samples.begin(), samples.end(), 1);
        samples.back() = sample;
    }
    void Average() {
        reference = mean;
        mean = Mean();
    }
    T Mean() const { return std::accumulate(samples.begin(), samples.end(), T{}) / length; }
};

template <typename T>
struct History : Samples<T> {
    struct Band {
        T mean = 0, deviation = 0, low = 0, high = 0;
    } band;

    /// Around the samples as they are now. Too noisy a measure starts at the floor; so does an
    /// integer one without any noise.
    void SetBand(const BandLimits& limits) {
        const T mean = this->Mean();
        double squares = 0;
        for (const T sample : this->samples)
            squares += double(sample - mean) * double(sample - mean);
        const T deviation = Narrow(std::sqrt(squares / (this->length - 1)));
        const double low = double(mean) - limits.below * double(deviation);
        bool usable;
        if constexpr (std::is_integral_v<T>)
            usable = double(aaa::quotient(mean, deviation)) >= limits.below;
        else
            usable = low >= 0;
        band = {mean, deviation, Narrow(usable ? low : double(mean) * limits.floor),
                Narrow(double(mean) + limits.above * double(deviation))};
    }
    /// Outside the band, widened by a factor.
    bool IsOutside(double factor = 1) const {
        return this->mean < Narrow(double(band.low) / factor) ||
               this->mean > Narrow(double(band.high) * factor);
    }
    /// The mean has changed by at most so many percent since the frame before.
    bool IsStable(double tolerance) const {
        const auto reference = double(this->reference);
        return std::abs(double(this->mean) - reference) <= std::abs(reference) * tolerance / 100;
    }

  private:
    static T Narrow(double value) {
        if constexpr (std::is_integral_v<T>)
            return aaa::saturate<T>(value);
        else
            return T(value);
    }
};

} // namespace af
