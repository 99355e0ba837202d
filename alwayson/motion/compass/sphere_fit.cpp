/*
 * Fits a sphere to field samples by least squares and then grades the fit. VQ_fit_sphere starts
 * from an algebraic solution, found as an eigenvector, and improves it step by step on the real
 * distances from the surface. VQ_judge_coverage measures how much of the sphere the samples span.
 * VQ_judge_quality must come after it, as it turns coverage, flatness and residual into a
 * confidence. VQ_as_planar rates the same fit by its horizontal coverage and residual instead.
 */
#include "alwayson/motion/compass/sphere_fit.h"

#include "alwayson/motion/core/VQStatWindow.h"
#include "alwayson/motion/core/eigen.h"
#include "alwayson/motion/core/log.h"

#include <utility>

namespace {

struct FieldSphere {
    VQVector centre;
    float radius;

    float squaredError(const VQFieldSamples& samples) const {
        float sum = 0;
        for (const VQVector sample : samples)
            sum += vq::square(length(sample - centre) - radius);
        return sum;
    }
};

/// The sum of v v' over the vectors that `row` makes of the samples.
template <std::size_t N, typename Row>
VQSquareMatrix<float, N> scatter_of(const VQFieldSamples& samples, Row row) {
    // The matrix is symmetric, so the loop sums the lower triangle, and the upper one is copied
    // from it at the end.
    VQSquareMatrix<float, N> sum{};
    for (const VQVector sample : samples) {
        const std::array<float, N> v = row(sample);
#pragma GCC unroll 5
        for (std::size_t i = 0; i < N; ++i)
#pragma GCC unroll 5
            for (std::size_t j = 0; j <= i; ++j)
                sum[i][j] = vq::mad(v[i], v[j], sum[i][j]);
    }
    for (std::size_t i = 0; i < N; ++i)
        for (std::size_t j = 0; j < i; ++j)
            sum[j][i] = sum[i][j];
    return sum;
}

/// All of them lie between two planes, so many microtesla from each other.
float thickness_of(const VQFieldSamples& samples) {
    const VQVector centroid = VQStatistics<VQVector>(samples, 0, samples.size()).mean();
    const auto axes = VQ_eigenpairs(scatter_of<3>(samples, [&](VQVector sample) {
        return std::bit_cast<std::array<float, 3>>(sample - centroid);
    }));
    float lowest = FLT_MAX, highest = -FLT_MAX;
    for (const VQVector sample : samples) {
        // The last eigenpair has the smallest eigenvalue, so its vector is the direction in which
        // the samples spread least. The centroid needn't be subtracted here, since it cancels in
        // the difference.
        const float height = dot(sample, std::bit_cast<VQVector>(axes.back().vector));
        lowest = std::min(lowest, height), highest = std::max(highest, height);
    }
    return highest - lowest;
}

/// The best k0 |u|^2 + k . u + k4 = 0, about the centroid and in units of the samples' spread: in
/// microtesla the sums would differ by more orders than single precision has.
std::optional<FieldSphere> algebraic_sphere(const VQFieldSamples& samples) {
    const VQStatistics<VQVector> all(samples, 0, samples.size());
    const VQVector centroid = all.mean();
    const float spread = std::sqrt(sum_of(all.variance()));
    // Samples that are all equal have no spread to divide by. The negated test also turns away
    // NaN.
    if (!(spread > 0)) return std::nullopt;
    // Each sample gives a row that should be perpendicular to k. The unit vector with the least
    // sum of squared products is the eigenvector of the smallest eigenvalue.
    const auto k = VQ_eigenpairs(scatter_of<5>(samples,
                                               [&](VQVector sample) {
                                                   const VQVector u =
                                                       (sample - centroid) * (1 / spread);
                                                   return std::array{dot(u, u), u.x, u.y, u.z, 1.f};
                                               }))
                       .back()
                       .vector;
    const VQVector linear{k[1], k[2], k[3]};
    // Completing the square gives centre and radius. For k in the ratio 1, -2, 0, 0, -3 the
    // discriminant is 16, the centre u = (1, 0, 0) and the radius 2; with a spread of 30 that is
    // 30 from the centroid and a radius of 60. When k[0] is 0 the surface is a plane. An
    // eigenvector's sign is arbitrary, hence the absolute value in the radius.
    const float discriminant = dot(linear, linear) - 4 * k[0] * k[4];
    if (!(discriminant > 0) || k[0] == 0) return std::nullopt;
    return FieldSphere{mad(linear, -spread / (2 * k[0]), centroid),
                       spread * std::sqrt(discriminant) / (2 * std::fabs(k[0]))};
}

/// One step of Gauss and Newton.
std::optional<FieldSphere> refined(const FieldSphere& sphere, const VQFieldSamples& samples) {
    // The normal equations, with their right side as the last column.
    auto a = scatter_of<5>(samples, [&](VQVector sample) {
        // The first four entries say how the distance from the surface shrinks as the centre and
        // the radius grow; the fifth is that distance now.
        const VQVector way = sample - sphere.centre, unit = normalised(way);
        return std::array{unit.x, unit.y, unit.z, 1.f, length(way) - sphere.radius};
    });
    // Elimination above and below each pivot leaves a diagonal matrix, so every unknown then takes
    // one division. A pivot that isn't positive means that the samples don't determine all four
    // unknowns.
    for (std::size_t pivot = 0; pivot < 4; ++pivot) {
        if (!(a[pivot][pivot] > 0)) {
            VQ_log(a[pivot][pivot] == 0 ? "D[%zu] == 0, semidefinite matrix!"
                                        : "D(%zu) <= 0 non-positive definite matrix!",
                   pivot);
            return std::nullopt;
        }
        for (std::size_t row = 0; row < 4; ++row) {
            if (row == pivot) continue;
            const float factor = a[row][pivot] / a[pivot][pivot];
            for (std::size_t column = pivot; column < 5; ++column)
                a[row][column] -= factor * a[pivot][column];
        }
    }
    const auto step = [&](std::size_t i) { return a[i][4] / a[i][i]; };
    return FieldSphere{sphere.centre + VQVector{step(0), step(1), step(2)},
                       sphere.radius + step(3)};
}

} // namespace

std::optional<VQCalibration> VQ_fit_sphere(const VQFieldSamples& samples) {
    auto sphere = algebraic_sphere(samples);
    if (!sphere) return std::nullopt;
    float error = sphere->squaredError(samples);
    for (int step = 0; step < 100; ++step) {
        const auto next = refined(*sphere, samples);
        // A step that failed counts as no gain, which ends the loop with the last good sphere.
        const float next_error = next ? next->squaredError(samples) : error;
        if (!(next_error < error)) break;
        sphere = next;
        // Stops when the gain is under one percent, keeping the new sphere: from 102 to 101.5 it
        // is 0.5, less than 1.015.
        if (std::exchange(error, next_error) - next_error < 0.01f * next_error) break;
    }
    // The refinement puts no bound on the radius, so a step can take it below zero.
    if (!(sphere->radius > 0)) {
        VQ_log("invalid radius, bailing!");
        return std::nullopt;
    }
    // Maps the sphere onto the unit sphere about the origin. With radius 50 and centre (10, 0, 0)
    // the scale is 0.02 and the shift -0.2 in x, so a sample at (60, 0, 0) becomes (1, 0, 0).
    const float scale = 1 / sphere->radius;
    return VQCalibration{.residual = std::sqrt(error / static_cast<float>(samples.size())),
                         .level = vq::CalibrationLevel::fit,
                         .scale = {scale, scale, scale},
                         .shift = sphere->centre * -scale};
}

void VQ_judge_coverage(VQCalibration& fit, const VQFieldSamples& samples) {
    constexpr float full_turn = 2 * vq::pi, sine_of_20_degrees = 0.342f;
    const auto axes = VQ_eigenpairs(scatter_of<3>(samples, [&](VQVector sample) {
        return std::bit_cast<std::array<float, 3>>(fit.apply(sample));
    }));
    const auto along = [&](std::size_t axis, VQVector u) {
        return dot(u, std::bit_cast<VQVector>(axes[axis].vector));
    };

    float residuals = 0, way = 0, angle = 0;
    float least_angle = FLT_MAX, most_angle = -FLT_MAX, lowest = FLT_MAX, highest = -FLT_MAX;
    std::optional<VQVector> last_direction;
    VQStatistics<float> heights;
    for (const VQVector sample : samples) {
        const VQVector u = fit.apply(sample), level = across(u, fit.gravity);
        const float residual = std::fabs(length(u) - 1), height = along(2, u);
        residuals += residual;
        // A sample far from the surface, or a field within about 20 degrees of the vertical, gives
        // no dependable horizontal direction.
        if (residual <= 0.3f && length(level) > sine_of_20_degrees) {
            const VQVector direction = normalised(level);
            // Adds up chords between successive directions, so turning back and forth counts as
            // well. The first direction is compared with itself and adds 0. Four quarter turns
            // give 4 * 1.414 = 5.66, a coverage of 0.9.
            way += length(direction - last_direction.value_or(direction));
            last_direction = direction;
        }
        const float wrapped = std::atan2(along(1, u), along(0, u));
        // Picks the turn nearest to the previous angle, so that crossing pi doesn't look like a
        // jump: after 3.1, a wrapped -3.1 becomes 3.18.
        angle = wrapped - full_turn * std::round((wrapped - angle) / full_turn);
        least_angle = std::min(least_angle, angle), most_angle = std::max(most_angle, angle);
        lowest = std::min(lowest, height), highest = std::max(highest, height);
        heights.add(height);
    }
    fit.meanResidual = residuals / static_cast<float>(samples.size());
    fit.horizontalCoverage = std::min(way / full_turn, 1.f);
    // On a unit sphere the area of a zone is its angle times its height, here divided by the whole
    // area of 4 pi. Half a turn over a height of 1 gives 0.25.
    fit.solidCoverage = std::min(most_angle - least_angle, full_turn) *
                        std::max(std::min(highest, 1.f) - std::max(lowest, -1.f), 0.f) /
                        (2 * full_turn);
    // A turn about one axis gives a thin ring, which any centre above it fits. Seen from a wrong
    // one it winds about a tilted axis, as if it covered half the sphere.
    if (const float zone = thickness_of(samples) / fit.radius(); zone < 0.1f)
        fit.solidCoverage = std::min(fit.solidCoverage, zone / 2);
    fit.flatness = heights.variance();
}

void VQ_judge_quality(VQCalibration& fit, float expectedStrength) {
    // Without an expected strength the score is the mean of coverage and smoothness, and -1 marks
    // the magnitude error as unknown. Coverage 0.5 and residual 1 give (0.5 + 0.75) / 2 = 0.625.
    if (!(expectedStrength > 0)) {
        fit.magnitudeError = -1;
        fit.confidence = fit.rawScore =
            (fit.solidCoverage + 1 - std::min(fit.residual / 4, 1.f)) / 2;
        return;
    }
    const float evidence =
        0.6325f - 6.7581f * fit.flatness + 4.9363f * fit.solidCoverage - 0.9593f * fit.residual;
    fit.magnitudeError =
        std::min(std::fabs(fit.radius() - expectedStrength) / expectedStrength, 1.f);
    // The logistic function takes any evidence to between 0 and 1; evidence of 0 gives 0.5.
    fit.rawScore = 1 / (1 + std::exp(-evidence));
    // A radius of 62 where 50 was expected is off by 0.24, which cuts the confidence to 0.52 of
    // the raw score. The raw score itself stays uncut.
    fit.confidence = fit.rawScore * (fit.magnitudeError >= 0.2f ? 0.52f : 1);
}

VQCalibration VQ_as_planar(VQCalibration fit) {
    // A residual of 2 and a horizontal coverage of 0.6 give (0.6 + 1 - 0.2) / 2 = 0.7. A residual
    // above 5 gives 0.
    const float roughness = fit.residual / 10;
    fit.level = vq::CalibrationLevel::planar;
    fit.confidence = fit.horizontalCoverage > 0.15f && roughness <= 0.5f
                         ? (fit.horizontalCoverage + 1 - roughness) / 2
                         : 0;
    return fit;
}
