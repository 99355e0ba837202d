#pragma once
// Focus curves: a score for each lens position of a scan, in the order of the visits. Scores are
// integers for contrast and doubles for the blur measures; each function serves both.

#include "camera/drivers/Algorithm/3A/focus/basics.h"
#include "camera/records/motion.h"

namespace aaa::focus {

/// A view of values that lie the same number of bytes apart, as one series does in the history.
template <typename T>
class Curve {
  public:
    Curve(const T* first, std::size_t size, std::size_t stride = sizeof(T))
        : first_(reinterpret_cast<const std::byte*>(first)), size_(size), stride_(stride) {}

    std::size_t size() const { return size_; }
    T operator[](std::size_t i) const { return *reinterpret_cast<const T*>(first_ + i * stride_); }

  private:
    const std::byte* first_;
    std::size_t size_, stride_;
};

/// In which precision percentiles of such samples are worked out.
template <typename T>
using Percentile = std::conditional_t<std::is_same_v<T, double>, double, float>;

/// A view in which each sample is the mean of itself and the one before it; the first is halved.
template <typename T>
struct SmoothCurve {
    Curve<T> raw;

    std::size_t size() const { return raw.size(); }
    T operator[](std::size_t i) const {
        const T sample = raw[i], previous = i != 0 ? raw[i - 1] : 0;
        if constexpr (std::is_integral_v<T>)
            return (sample & previous) + ((sample ^ previous) >> 1); // can't overflow
        else
            return sample * 0.5 + previous * 0.5;
    }
};
template <typename T>
SmoothCurve<T> focusCurveSmooth(Curve<T> curve) {
    return {curve};
}

/// Turns a curve on which small is sharp into one that peaks there, and whose least value is 0.
void blurCurveFlipDBL(std::span<double> curve);

/// How well defined the peak is: the product of the percentages by which the curve falls on its two
/// sides. 0 for a peak at either end.
template <template <typename> class View, typename T>
T focusCurveQualityCheck(View<T> curve);

/// Takes samples in descending order, and goes by Hazen's plotting positions. -1 without samples.
template <typename T>
Percentile<T> computePercentile(Curve<T> descending, u16 percent);

/// Central differences, and one-sided ones at the ends. Reads two values even for one slope.
void diff1d(const u8* values, std::span<float> slopes);

/// The centre of the Gaussian through the highest sample and its two neighbours; 0 if there is
/// none.
template <typename T>
u16 PeakPredictGauss(Curve<T> scores, Positions positions);

/// Where two lines of opposite slope through the same three samples meet.
u16 PeakPredict(Curve<u64> scores, Positions positions);

/// The largest angle between any two of the first 65 samples, in radians. Zero vectors don't count.
float GetMaxGravityAngle(Curve<_sVector3d> gravity);

} // namespace aaa::focus
