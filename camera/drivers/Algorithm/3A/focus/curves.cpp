/*
 * Judges focus curves and works out where between the samples their peaks lie. Both predictors
 * first let Summit pick the highest sample and its nearest neighbours by lens position, since a
 * scan need not visit its positions in order; one then fits a Gaussian in floating point, the
 * other a parabola in integers. The quality check takes any view, so a smoothed curve can be
 * judged without a copy. No function keeps state between calls. The templates are defined here, so
 * a new sample type or view needs its own line among the instantiations at the end.
 */
#include "camera/drivers/Algorithm/3A/focus/curves.h"

namespace aaa::focus {

namespace {

/// The highest sample, and the samples that lie next to it on the lens's way. Indices.
struct Summit {
    static constexpr std::size_t none = ~std::size_t{0};
    std::size_t peak = 0, left = none, right = none;

    // Needs at least one score, as it reads the first unasked; the predictors return before this
    // for an empty curve.
    template <typename T>
    Summit(Curve<T> scores, Positions positions) {
        T highest = scores[0];
        for (std::size_t i = 1; i < scores.size(); ++i) {
            const T score = scores[i];
            // Among equal scores the one at the larger position wins. With 5, 9, 9 at 10, 30, 20
            // the peak stays at 30. PeakPredict() relies on this for its divisor.
            if (!(score >= highest) || (score == highest && positions[i] <= positions[peak]))
                continue;
            highest = score;
            peak = i;
        }
        const int at = positions[peak];
        // Both start just outside the sixteen bits of a position, so that even 0 can become a left
        // neighbour.
        int below = -1, above = 0x10000;
        for (std::size_t i = 0; i < scores.size(); ++i) {
            const int position = positions[i];
            // Nearness goes by position and not by index. For visits to 10, 50, 30 with the peak
            // at 30, the neighbours are 10 and 50. A second sample at the peak's own position
            // belongs to neither side.
            if (position < at && position > below) {
                below = position;
                left = i;
            } else if (position > at && position < above) {
                above = position;
                right = i;
            }
        }
    }
};

} // namespace

void blurCurveFlipDBL(std::span<double> curve) {
    // The maximum of an empty range is undefined. Otherwise 2, 5, 3 turns into 3, 0, 2.
    if (curve.empty()) return;
    const double highest = std::ranges::max(curve);
    for (double& sample : curve)
        sample = highest - sample;
}

// One pass keeps the least sample before the peak in `left` and the least since then in `right`.
// For 20, 100, 50 the falls are 80 and 50 percent, and the quality is 4000; for samples that
// aren't negative it can't pass 10000.
template <template <typename> class View, typename T>
T focusCurveQualityCheck(View<T> curve) {
    if (curve.size() < 2) return 0;
    T peak = curve[0], lowest = peak, left = peak, right = peak;
#pragma GCC unroll 8
    for (std::size_t i = 1, size = curve.size(); i < size; ++i) {
        const T sample = curve[i];
        if (sample > peak) {
            // A new peak makes all that came before its left side, and the right side starts
            // afresh at the peak's height.
            left = lowest;
            right = peak = sample;
        } else if (sample < right) {
            // `lowest` needs no look at other samples: it is never above `right`, so a sample that
            // isn't below `right` can't be below `lowest` either.
            right = sample;
            lowest = std::min(lowest, sample);
        }
    }
    // With the peak at the start `left` still equals it, and at the end `right` does. A peak of 0
    // couldn't serve as a divisor.
    if (!(peak > left && peak > right) || peak == 0) return 0;
    const auto fall = [&](T to) { return double(peak - to) * 100 / double(peak); };
    const double quality = fall(left) * fall(right);
    if constexpr (std::is_integral_v<T>)
        return T(std::round(float(quality)));
    else
        return quality;
}

template <typename T>
Percentile<T> computePercentile(Curve<T> descending, u16 percent) {
    using Real = Percentile<T>;
    const std::size_t count = descending.size();
    if (count == 0) return -1;
    const auto sample = [&](std::size_t i) { return Real(descending[i]); };
    if (count == 2)
        return percent > 50 ? sample(0) : Real((double(descending[0]) + descending[1]) * 0.5);

    // Four samples have the ranks 87.5, 62.5, 37.5 and 12.5. The 75th percentile then stops at i =
    // 1 and lies halfway between the first two samples. Beyond the outer ranks the nearest sample
    // is taken as it is.
    const auto rank = [&](std::size_t i) { return (Real(count - i) - Real(0.5)) * 100 / count; };
    std::size_t i = 0;
    while (i < count && rank(i) > percent)
        ++i;
    if (i == count) return sample(count - 1);
    if (i == 0 || rank(i) == percent) return sample(i);
    return sample(i) + (percent - rank(i)) * (sample(i - 1) - sample(i)) / (rank(i - 1) - rank(i));
}

void diff1d(const u8* values, std::span<float> slopes) {
    for (std::size_t i = 0; i < slopes.size(); ++i) {
        // The slopes of 0, 2, 6 are 2, 3 and 4. The bytes are subtracted as int, so a falling
        // curve gives negative slopes.
        const std::size_t from = i == 0 ? 0 : i - 1;
        const std::size_t to = i == 0 ? 1 : std::min(i + 1, slopes.size() - 1);
        slopes[i] = float(values[to] - values[from]) / float(to - from);
    }
}

template <typename T>
u16 PeakPredictGauss(Curve<T> scores, Positions positions) {
    if (scores.size() == 0) return 0;
    const Summit summit(scores, positions);
    if (summit.left == Summit::none && summit.right == Summit::none) return 0;
    struct Point {
        double x, y;
    };
    const auto point = [&](std::size_t i) {
        return Point{double(positions[i]), logarithm(float(scores[i]))};
    };
    const auto [x2, y2] = point(summit.peak);
    // At an end of the scan, the one neighbour stands for both.
    const auto side = [&, centre = x2](std::size_t i, std::size_t other) {
        if (i != Summit::none) return point(i);
        const Point mirrored = point(other);
        // Such a fit is symmetric about the peak, so it can't move the centre away from the
        // highest sample.
        return Point{2 * centre - mirrored.x, mirrored.y};
    };
    const auto [x1, y1] = side(summit.left, summit.right);
    const auto [x3, y3] = side(summit.right, summit.left);

    // The logarithm of a Gaussian is the parabola a x x + b x + c.
    const auto weighted = [&](double w1, double w2, double w3) {
        return w3 * y1 + w2 * y3 + w1 * y2 - w2 * y1 - w3 * y2 - w1 * y3;
    };
    // Logarithms 0, 1, 0 at 10, 20, 30 give a divisor of 2000, a = -0.01 and b = 0.4. The squared
    // sigma is then 50, and the centre 50 * 0.4 = 20.
    const double divisor = (x2 - x1) * (x1 - x3) * (x2 - x3);
    const double a = weighted(x1, x2, x3) / divisor;
    const double b = -weighted(x1 * x1, x2 * x2, x3 * x3) / divisor;
    // Written as a negation so that NaN is turned away too, along with flat and upward curves,
    // which have no peak.
    if (!(a < 0) || !std::isfinite(a)) return 0;
    const float sigma = std::sqrt(float(-1 / (2 * a)));
    return limited_position(saturate<s32>(std::round(float(sigma * sigma * b))));
}

u16 PeakPredict(Curve<u64> scores, Positions positions) {
    if (scores.size() == 0) return 0;
    const Summit summit(scores, positions);
    const int peak = positions[summit.peak];
    // At an end of the scan the peak's own position is the answer, where PeakPredictGauss() would
    // mirror the neighbour.
    if (summit.left == Summit::none || summit.right == Summit::none) return u16(peak);

    using Wide = unsigned __int128; // a score may fill its 64 bits
    const u32 to_left = peak - positions[summit.left], to_right = positions[summit.right] - peak;
    // Each fall is multiplied by the other side's distance, which compares the slopes without a
    // division. The sum below can't be 0: an equal score on the right would itself have been
    // chosen as the peak.
    const Wide left_fall = Wide{scores[summit.peak] - scores[summit.left]} * to_right;
    const Wide right_fall = Wide{scores[summit.peak] - scores[summit.right]} * to_left;
    const int shift = int(quotient(right_fall * (to_left + to_right), left_fall + right_fall));
    // The vertex of the parabola through the three samples, with halves rounded up. Scores 90,
    // 100, 70 at 10, 20, 30 give falls of 100 and 300, a shift of 15, and 20 + (-4 >> 1) = 18.
    return u16(peak + ((int(to_right) + 1 - shift) >> 1));
}

float GetMaxGravityAngle(Curve<_sVector3d> gravity) {
    _sVector3d units[AF_MAX_HILL_POS];
    std::size_t count = 0;
    // The widest angle has the least cosine. Starting from 1 makes the answer 0 for fewer than two
    // usable vectors.
    float cosine = 1;
    for (std::size_t i = 0; i < std::min(gravity.size(), AF_MAX_HILL_POS); ++i) {
        const auto [x, y, z] = gravity[i];
        const float length = std::sqrt(x * x + y * y + z * z);
        if (!(length > 0)) continue;
        const _sVector3d unit = {x / length, y / length, z / length};
        for (const _sVector3d& other : std::span(units, count))
            cosine = std::min(cosine, unit.x * other.x + unit.y * other.y + unit.z * other.z);
        units[count++] = unit;
    }
    // Rounding can take the cosine of two opposite vectors slightly below -1, where acos gives
    // NaN.
    return float(std::acos(double(std::max(cosine, -1.0f))));
}

template u64 focusCurveQualityCheck(Curve<u64>);
template u64 focusCurveQualityCheck(SmoothCurve<u64>);
template double focusCurveQualityCheck(SmoothCurve<double>);
template float computePercentile(Curve<u64>, u16);
template double computePercentile(Curve<double>, u16);
template u16 PeakPredictGauss(Curve<u64>, Positions);
template u16 PeakPredictGauss(Curve<double>, Positions);

} // namespace aaa::focus
