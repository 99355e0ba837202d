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

/// Each sample becomes the mean of itself and the one before it; the first is halved. `smooth` has
/// room for the curve, and may be the curve itself.
template <typename T>
Curve<T> focusCurveSmooth(Curve<T> curve, T* smooth);

/// Turns a curve on which small is sharp into one that peaks there, and whose least value is 0.
void blurCurveFlipDBL(std::span<double> curve);

/// How well defined the peak is: the product of the percentages by which the curve falls on its two
/// sides. 0 for a peak at either end.
template <typename T>
T focusCurveQualityCheck(Curve<T> curve);

/// Of samples in descending order, by Hazen's plotting positions. -1 without samples.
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
