/*
 * Estimates a lens's sideways shift from the direction of gravity as a weighted sum of a few
 * trigonometric terms. A posture is first turned into these terms, then weighed with a table
 * chosen by the lens's place. One function takes the difference to the posture of calibration, the
 * other mixes the lens's own sum with one shared by both lenses.
 */
#include "camera/drivers/Distortion/posture.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

constexpr std::size_t features = 7;
/// Across and down.
struct Weights {
    float x[features], y[features];
};

// Indexed by LensPlace, src first. These are weighed from the second feature on, so the first
// weight belongs to sin T and the last one is not used.
constexpr Weights usual[] = {
    {{1.03408599f, 0, 0, 0, 4.86480093f, 0, 0}, {0, 0, 0, 2.51026297f, 0.240302995f, 0, 0}},
    {{0, 0.444200009f, 0, -0.450700015f, 3.22099996f, 0, 0},
     {-0.548300028f, 0, 0, 3.727f, -0.395200014f, 0, 0}},
};
constexpr Weights of_sensor_c4[] = {
    {{-2.38989997f, 0, 0.429699987f, -0.292499989f, 1.89059997f, 0.906300008f, 0},
     {-5.50351f, -3.34399009f, 0.616169989f, -0.367379993f, 4.74255991f, 0.849210024f, 0}},
    {{2.59675002f, -0.824999988f, 0.338230014f, 0, -4.23789978f, 5.48039007f, 0},
     {-8.91112041f, -3.63706994f, 0.770669997f, 0, 9.48073006f, -5.13129997f, 0}},
};
constexpr Weights shared_c4 = {{0, 0.130940005f, 0, 0, -0.755935013f, -0.210134998f, 0},
                               {0, 0.606670022f, 0, 0, 0.313284993f, 0, -0.141368002f}};

/// 1, then by the gravity's tilt T to the axis and its direction P across it.
struct Posture {
    explicit Posture(const _sVector3d& g) {
        // Only the direction matters, as the vector's length cancels out. The tilt lies between
        // -90 and 90 degrees, and a zero vector gives 0 for both angles.
        const float tilt = std::atan2(g.z, std::hypot(g.x, g.y)), across = std::atan2(g.y, g.x);
        const float all[] = {1,
                             std::sin(tilt),
                             std::cos(tilt),
                             tilt,
                             std::cos(across) * std::cos(tilt),
                             std::sin(across) * std::cos(tilt),
                             std::sin(across)};
        std::ranges::copy(all, values);
    }
    /// From the first feature that counts.
    Offset weigh(const Weights& by, std::size_t first) const {
        const auto sum = [&](const float(&weights)[features]) {
            // The weights start at their own beginning whatever `first` is: with 1, weights[0]
            // meets values[1]. Changing `first` therefore means shifting the table.
            return std::inner_product(values + first, values + features, weights, 0.0f);
        };
        return {sum(by.x), sum(by.y)};
    }
    float values[features];
};

} // namespace

Offset posture_sag(LensPlace lens, const _sVector3d& gravity, bool calibratedAlongAxis) {
    const Weights& by = usual[static_cast<std::size_t>(lens)];
    const _sVector3d reference = calibratedAlongAxis ? _sVector3d{0, 0, 1} : _sVector3d{-1, 0, 0};
    // A constant term would cancel in the difference, so it is left out. For src, with gravity at
    // {0, 0, 1} and not calibrated along the axis, the result is about (-1.03, -2.51).
    const Offset now = Posture(gravity).weigh(by, 1), then = Posture(reference).weigh(by, 1);
    return {then.x - now.x, then.y - now.y};
}

Offset posture_sag_c4(LensPlace lens, const _sVector3d& gravity) {
    const Posture posture(gravity);
    // Here the constant counts, since no reference posture is subtracted.
    const Offset a = posture.weigh(of_sensor_c4[static_cast<std::size_t>(lens)], 0),
                 b = posture.weigh(shared_c4, 0);
    const auto combine = [lens](float own, float shared) {
        const float common = shared * 2.24f * 2.5047438f;
        // Dividing by a negative number turns the difference round, so for both lenses the shared
        // part counts positively and the lens's own negatively.
        return lens == LensPlace::src ? common - own : (own - common / 1.22f * 0.969697f) / -1.6f;
    };
    return {combine(a.x, b.x), combine(a.y, b.y)};
}
