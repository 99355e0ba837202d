/*
 * Keeps the turn from the device's frame to the world's. Gyroscope steps turn it and widen its
 * covariance; after each accelerometer sample the predicted direction of gravity is compared with
 * the measured one, and the difference corrects the tilt alone. How far a sample is believed
 * depends on shaking, strength and turning, and when nearly all are refused, long averages stand
 * in for them. Nothing is propagated or corrected until a full accelerometer window has given a
 * first attitude, for which two directions are solved in closed form.
 */
#include "alwayson/motion/attitude/VQAttitudeFilter.h"

/// The filter reads these through a pointer: a load is cheaper than building a literal.
struct VQAttitudeFilter::NoiseTable {
    /// How far gravity's measurement is taken to be off, in radians, as something else grows.
    struct Line {
        float least, most, slope, offset;

        // Open above, so that dynamicVariance() can see the limit being reached and refuse the
        // sample. With `by_deviation`, 0.05 gives 0.0511, and about 0.1 reaches `most`. The
        // averages use clampedAt(), which doubts more but never refuses.
        float at(float x) const { return std::fmax(least, vq::mad(slope, x, offset)); }
        float clampedAt(float x) const { return std::fmin(at(x), most); }
    };
    Line by_deviation{0.00893f, 0.10373f, 1.0533f, -0.0016f};
    Line by_magnitude{0.07f, 0.12f, 1, 0.06f};
    Line by_rate{0.01049f, 0.13049f, 0.1375f, -0.0135f};
    Line by_average_magnitude{0.098995f, 0.1697f, 1.4142f, 0.08485f};
    Line by_average_rate{0, 5, 1, -2.8303f};
    float most_rate_variance = 0.09f;
    float random_walk = 8e-9f, rate_noise = 0.0005f; ///< of the gyroscope
};
const VQAttitudeFilter::NoiseTable VQAttitudeFilter::usual_noise{};

namespace {

constexpr float sine_of_10_degrees = 0.17365f;
/// Below this share of accepted samples the averages may take over.
constexpr float rarely_accepted = 0.1f;

/// a b' times the weight, added to the matrix.
void add_product(vq::Matrix& matrix, VQVector a, VQVector b, float weight) {
    for (std::size_t row = 0; row < 3; ++row)
        matrix[row] = mad(b, a[row] * weight, matrix[row]);
}

/// Takes the matrix's transpose, and starts from the largest of its four terms.
VQQuaternion quaternion_of(const vq::Matrix& a) {
    // Each of the four candidates below is the quaternion times four times one of its components,
    // which normalising removes. Choosing a component that isn't small avoids cancellation: a half
    // turn about x has the diagonal 1, -1, -1, and the second candidate gives {4, 0, 0, 0}.
    const float xw = a[1].z - a[2].y, yw = a[2].x - a[0].z, zw = a[0].y - a[1].x;
    const float xy = a[0].y + a[1].x, xz = a[0].z + a[2].x, yz = a[1].z + a[2].y;
    const float xx = a[0].x, yy = a[1].y, zz = a[2].z;
    if (xx + yy + zz > 0) return normalised(VQQuaternion{xw, yw, zw, 1 + xx + yy + zz});
    if (xx > yy && xx > zz) return normalised(VQQuaternion{1 + xx - yy - zz, xy, xz, xw});
    if (yy > zz) return normalised(VQQuaternion{xy, 1 - xx + yy - zz, yz, yw});
    return normalised(VQQuaternion{xz, yz, 1 - xx - yy + zz, zw});
}

} // namespace

// --- each sample ------------------------------------------------------------------------------

[[gnu::flatten]] void VQAttitudeFilter::propagate(const VQMotionSource::Step& step) {
    if (!fInitialized) return;
    fQuaternion = normalised(fQuaternion * step.rotation);
    // The rate's part grows with the square of the step: 0.01 s gives about 5e-8 rad^2, and the
    // limit of 4 is reached after some 89 s.
    const float noise =
        step.seconds * vq::mad(step.seconds, fNoiseTable->rate_noise, fNoiseTable->random_walk);
    fCovariance.propagate(step.rotation, std::fmin(noise, 4)); // after a long gap nothing is known
}

[[gnu::flatten]] bool VQAttitudeFilter::updateGravity() {
    if (!fInitialized) [[unlikely]] {
        initializeDown();
        return false;
    }
    const VQVector down = down_of(fQuaternion);
    // Fed for refused samples too, because compareAverages() needs an unbroken average of the
    // estimate to hold against the measured one.
    fGravityLowPass.feed(down);
    const float variance = dynamicVariance();
    // Refusal is -1, and an accepted variance is at least 0.07 squared, so the sign is enough.
    const bool is_accepted = variance > 0;
    const float acceptance = fAcceptLowPass.feed(is_accepted ? 1 : 0);

    if (fSource->isRestartPending()) [[unlikely]] {
        // Without the gyroscope there is nothing better.
        if (!fSource->fAccel.full()) return false;
    } else {
        // The averages are compared in good time, so that their window is full when they are
        // needed.
        const bool has_compared =
            ++fStaticCounter % 4 == 0 && acceptance < 2 * rarely_accepted && compareAverages();
        // A refused sample can still lead to a correction, but only in a call that has just added
        // a comparison. Comparing starts below a share of 0.2 and acting below 0.1; eight
        // comparisons, one for every fourth sample, take 32 samples.
        if (!is_accepted) return has_compared && acceptance < rarely_accepted && updateByAverages();
    }
    // The sample in the window's middle is the one that its statistics vouch for.
    correct(normalised(fSource->fAccel[fSource->fAccel.capacity / 2 - 1]), down, down,
            fSource->isRestartPending() ? 0.1f : variance);
    return true;
}

float VQAttitudeFilter::dynamicVariance() const {
    const VQMotionSource& source = *fSource;
    // While a restart is pending the rates may be missing, and the accelerometer has to do alone.
    if (!source.fAccel.full() || !(source.fRates.full() || source.isRestartPending())) return -1;
    const float shaking = fNoiseTable->by_deviation.at(std::sqrt(source.fAccel.totalVariance()));
    const float pulling = fNoiseTable->by_magnitude.at(std::fabs(length(source.fAccel.mean()) - 1));
    const float turning = fNoiseTable->by_rate.at(source.fRates.mean());
    if (shaking >= fNoiseTable->by_deviation.most || pulling >= fNoiseTable->by_magnitude.most ||
        turning >= fNoiseTable->by_rate.most ||
        source.fRates.variance() >= fNoiseTable->most_rate_variance)
        return -1;
    // The worst of the three counts alone; they aren't added up. A deviation of 0.05, a strength
    // off by 0.03 and a mean rate of 0.5 give 0.051, 0.09 and 0.055, hence 0.0081.
    return vq::square(std::fmax(shaking, std::fmax(pulling, turning)));
}

[[gnu::noinline]] bool VQAttitudeFilter::compareAverages() {
    const VQVector measured = normalised(fSource->average());
    const VQVector estimated = normalised(fGravityLowPass.value());
    if (dot(measured, measured) == 0 || dot(estimated, estimated) == 0) return false;
    const VQVector difference = measured - estimated;
    // Between unit vectors the distance is nearly the angle in radians while it is small. The
    // first entry has no predecessor, so its change is 0.
    fDisagreements.push(
        {length(difference), fDisagreements.empty() ? 0 : length(difference - fLastDifference)});
    fLastDifference = difference;
    return true;
}

[[gnu::noinline]] bool VQAttitudeFilter::updateByAverages() {
    constexpr float degree = vq::radians_per_degree;
    const Disagreement variance = fDisagreements.variance();
    // The size of the disagreement is no obstacle, only its unrest: a steady offset of 20 degrees
    // passes, as that is what needs correcting. Variances are compared with squared angles.
    if (!fSource->fRates.full() || !fDisagreements.full() ||
        fDisagreements.mean().change >= degree || variance.change >= vq::square(0.6f * degree) ||
        variance.distance >= vq::square(2 * degree))
        return false;
    const float pulling =
        fNoiseTable->by_average_magnitude.clampedAt(std::fabs(length(fSource->average()) - 1));
    const float turning = fNoiseTable->by_average_rate.clampedAt(fSource->fRates.mean());
    correct(normalised(fSource->average()), normalised(fGravityLowPass.value()),
            down_of(fQuaternion), vq::square(std::max(pulling, turning)));
    return true;
}

void VQAttitudeFilter::correct(VQVector measured, VQVector predicted, VQVector down,
                               float variance) {
    // The difference is taken at `predicted`, which may be an average, but the heading is
    // protected about the present `down`.
    const VQVector correction =
        fCovariance.directionUpdate(predicted, variance, measured - predicted);
    fQuaternion = nudged(fQuaternion, across(correction, down)); // gravity tells no heading
}

// --- the first attitude -----------------------------------------------------------------------

VQVector VQAttitudeFilter::measuredGravity() const {
    return fSource->isAverageUsable() ? fSource->average() : fSource->fAccel.mean();
}

[[gnu::noinline, gnu::cold]] void VQAttitudeFilter::initializeDown() {
    if (!fSource->fAccel.full()) return;
    const VQVector gravity = normalised(measuredGravity());
    // Both choices are well away from gravity, as solveTwoVectors() demands. Beyond 45 degrees the
    // axis is perpendicular to gravity and to the reference's down, and it is its own reference,
    // so the attitude is the shortest turn between them. Otherwise the device's x axis is at least
    // 45 degrees from gravity.
    const VQVector axis =
        std::fabs(gravity.x) > 0.70710678f ? cross(gravity, vq::reference_down) : VQVector{1, 0, 0};
    const bool succeeded = initializeState(axis, axis, 0.04f);
    VQ_log("initialized down,%u,q.x,%f,q.y,%f,q.z,%f,q.w,%f, withAvgGrav, %d", succeeded,
           fQuaternion.x, fQuaternion.y, fQuaternion.z, fQuaternion.w, fSource->isAverageUsable());
}

bool VQAttitudeFilter::initializeState(VQVector direction, VQVector reference,
                                       float headingVariance) {
    // Once there is an attitude its own tilt is kept, and only the heading is found anew.
    const VQVector gravity = fInitialized ? down_of(fQuaternion) : measuredGravity();
    const float strength = length(gravity), excess = std::fabs(strength - 1);
    // Weights are inverse variances. A strength of 1.2 gives gravity (0.2 / 1.2)^2 = 0.028; near 1
    // the lower limit of 0.0109 holds. Above 2 nothing is solved, and a failure leaves the state
    // untouched.
    const auto solution =
        excess > 1 ? std::nullopt
                   : solveTwoVectors(1 / std::max(headingVariance, 0.04f),
                                     1 / std::max(vq::square(excess / strength), 0.0109f),
                                     direction, gravity, reference);
    if (!solution) {
        VQ_log("initializeState failed");
        return false;
    }
    const auto covariance = VQCovariance::factored(solution->covariance);
    if (!covariance) VQ_log("invalid initial covariance !(P > 0), using default");
    fCovariance = covariance.value_or(default_covariance);
    fQuaternion = solution->attitude;
    if (!fInitialized) fGravityLowPass.settle(down_of(fQuaternion));
    // Starts low enough for comparisons to begin at once, should the samples be refused from the
    // outset.
    fAcceptLowPass.settle(rarely_accepted);
    return fInitialized = true;
}

std::optional<VQAttitudeFilter::Solution>
VQAttitudeFilter::solveTwoVectors(float directionWeight, float gravityWeight, VQVector direction,
                                  VQVector gravity, VQVector reference) {
    if (!(length(direction) > 0 && length(gravity) > 0)) return std::nullopt;
    const VQVector g = normalised(gravity), c = normalised(reference), d = vq::reference_down;
    const VQVector normal = cross(normalised(direction), g);
    // Written as a negation so that a NaN fails too. A direction almost along gravity says nothing
    // of the heading.
    if (!(length(normal) >= sine_of_10_degrees)) {
        VQ_log("n and g are too close %f", length(normal));
        return std::nullopt;
    }
    const VQVector body_normal = normalised(normal), reference_normal = normalised(cross(c, d));
    // The part of the direction that is perpendicular to gravity. With a horizontal reference both
    // observations then yield the same axes, so the weights shape the covariance and not the
    // attitude.
    const VQVector n = normalised(cross(g, body_normal));
    const float total = directionWeight + gravityWeight;

    vq::Matrix attitude{}, profile{};
    const auto observe = [&](VQVector body, VQVector world, float weight) {
        add_product(attitude, body, world, weight / total);
        add_product(attitude, cross(body, body_normal), cross(world, reference_normal),
                    weight / total);
        add_product(profile, body, world, weight);
    };
    add_product(attitude, body_normal, reference_normal, 1);
    observe(n, c, directionWeight);
    observe(g, d, gravityWeight);

    const auto& [p0, p1, p2] = profile;
    const float kappa = (total * total - dot(p0, p0) - dot(p1, p1) - dot(p2, p2)) / 2;
    if (kappa == 0) {
        VQ_log("kappa zero!");
        return std::nullopt;
    }
    Solution solution{quaternion_of(attitude), {}};
    // For perpendicular pairs kappa is the product of the weights. Weights of 25 and 91.7 give a
    // variance of 1 / 25 = 0.04 about gravity, which is the heading's, and 1 / 91.7 = 0.0109 about
    // `n`.
    for (std::size_t i = 0; i < 3; ++i)
        for (std::size_t j = 0; j < 3; ++j)
            solution.covariance[i][j] = ((i == j) + dot(profile[i], profile[j]) / kappa) / total;
    return solution;
}

// --- heading ----------------------------------------------------------------------------------

VQVector VQAttitudeFilter::levelledHeadingAxis(VQQuaternion attitude) {
    // The device's y axis, carried along by the shortest turn from lying flat to the present tilt.
    const VQVector g = down_of(attitude);
    // The side is chosen so that the divisor below stays above 0.29. Held upright, with g = {0,
    // -1, 0}, the axis becomes {0, 0, -1}.
    const float level = std::sqrt(g.x * g.x + g.y * g.y), side = g.z > level ? 1 : -1;
    if (level <= sine_of_10_degrees) return {0, 1, 0};
    const float bend = g.y / (1 + side * g.z);
    return {-g.x * bend, 1 - g.y * bend, -side * g.y};
}

float VQAttitudeFilter::heading(VQQuaternion attitude) {
    const VQVector axis = rotated(attitude, levelledHeadingAxis(attitude));
    const float degrees = std::atan2(-axis.y, axis.x) * vq::degrees_per_radian;
    // A tiny negative angle plus 360 rounds to 360 itself, which has to become 0 to stay below the
    // full circle.
    return degrees >= 0 ? degrees : degrees + 360 < 360 ? degrees + 360 : 0;
}
