/*
 * Adds a heading to the tilt that the base class keeps. Compass samples and courses each need a
 * first solution, which sets the attitude outright, before later ones correct it through the
 * shared covariance. These corrections turn the device about the vertical only, so a disturbed
 * field or a wrong course can't tilt it. A first course also counts as having found north, and the
 * reported accuracy depends on which of the two sources has been used.
 */
#include "alwayson/motion/attitude/VQCourseFilter.h"

#include <utility>

namespace {
/// What a heading from a perfectly calibrated compass still has: 3.5 degrees, in rad^2.
constexpr float least_heading_variance = 0.0037184698f;
constexpr float tolerated_magnitude_error = 0.2f; ///< of the field's strength; as tuned
} // namespace

// --- the compass ------------------------------------------------------------------------------

bool VQCourseFilter::compassUsable() {
    using Level = vq::CalibrationLevel;
    const VQCalibration& calibration = fCompass->calibration;
    // A change of level is noticed once and costs that sample. When the level rises with good
    // confidence, north is forgotten, so that a later usable sample solves the heading anew
    // instead of slowly pulling it over.
    if (const Level before = std::exchange(fLastCalibrationLevel, calibration.level);
        before != calibration.level) {
        if (calibration.confidence >= 0.8f && calibration.level > before) fNorthInitialized = false;
        return false;
    }
    switch (calibration.level) {
    case Level::planar: // good only for the tilt at which it was made
        return calibration.confidence > 0.825f &&
               dot(calibration.gravity, down_of(fQuaternion)) > 0.94f;
    case Level::first:
        return calibration.confidence > 0.2704f;
    case Level::selected:
        return calibration.supported || calibration.confidence > 0.52f;
    default:
        return false;
    }
}

float VQCourseFilter::calibrationVariance() const {
    const float confidence = fCompass->calibration.confidence;
    // Up to a confidence of 0.26 the deviation is 45 degrees; at 1 it is pi / 4 * exp(-1.85),
    // about 7 degrees.
    if (std::exchange(fKnownConfidence, confidence) != confidence)
        fCalibrationVariance =
            vq::square(vq::pi / 4) * std::exp(-5 * std::max(confidence - 0.26f, 0.f));
    return fCalibrationVariance;
}

float VQCourseFilter::headingVariance(float magnitudeError) const {
    // An error of 0.5 leaves an excess of 0.3 and adds asin(0.3) = 0.305 rad. This matters only to
    // initializeNorth(), as updateHeading() refuses such samples.
    const float excess = magnitudeError - tolerated_magnitude_error;
    const float angle = excess > 0 ? std::asin(std::min(excess, 1.f)) : 0;
    return angle * angle + calibrationVariance() + least_heading_variance;
}

void VQCourseFilter::initializeNorth() {
    if (!fCompass->samples.full() || !fSource->fAccel.full() || !fCompass->isReliable) return;
    const VQVector field = fCompass->calibration.apply(fCompass->samples.mean());
    fNorthInitialized =
        initializeState(field, {1, 0, 0}, headingVariance(std::fabs(length(field) - 1)));
    VQ_log("initialize north,%u,q.x,%f,q.y,%f,q.z,%f,q.w,%f", fNorthInitialized, fQuaternion.x,
           fQuaternion.y, fQuaternion.z, fQuaternion.w);
}

bool VQCourseFilter::updateHeading() {
    const bool is_usable = compassUsable();
    // Finding north counts as no correction. If it fails, the tilt at least is set up from
    // gravity, and the next usable sample tries again.
    if (!is_usable || !fNorthInitialized) {
        if (is_usable) initializeNorth();
        if (!fInitialized) initializeDown();
        return false;
    }
    const VQCalibration& calibration = fCompass->calibration;
    const VQVector level =
        across(normalised(calibration.apply(fCompass->samples.newest())), down_of(fQuaternion));
    const float strength = length(level), error = std::fabs(fCompass->magnitudeError);
    constexpr float least_microtesla = 4; // near a pole the level part is mostly noise
    // The scale brings microtesla to the calibrated unit: at 0.02 the level part must reach 0.08.
    // The test against 0 protects the division below when the scale is 0. The verdict is kept for
    // getCourseAccuracy().
    fHeadingAccepted = strength >= least_microtesla * largest_magnitude(calibration.scale) &&
                       strength > 0 && error <= tolerated_magnitude_error && fCompass->isReliable;
    if (!fHeadingAccepted) return false;
    const VQVector north = north_of(fQuaternion);
    applyHeadingCorrection(
        fCovariance.directionUpdate(north, headingVariance(error), level * (1 / strength) - north));
    return true;
}

void VQCourseFilter::applyHeadingCorrection(VQVector correction) {
    // Heading and tilt errors are correlated in the covariance, so the correction may have a
    // tilting part, which is dropped here.
    const VQVector down = down_of(fQuaternion);
    fQuaternion = turned(fQuaternion, down * dot(correction, down));
}

// --- the course -------------------------------------------------------------------------------

bool VQCourseFilter::updateCourse(float course, float accuracy) {
    if (!fInitialized) initializeDown();
    if (!fInitialized) return false;
    // The world's x points north and its y west, so a course due east is {0, -1, 0}.
    const VQVector observed{std::cos(course), -std::sin(course), 0};
    const VQVector axis = levelledHeadingAxis(fQuaternion), down = down_of(fQuaternion);
    // A variance of 0 would leave the heading as it is, and sure of itself.
    float variance = std::max(vq::square(std::sin(accuracy)), 1e-6f);
    // The first course replaces the heading whatever the compass has said, and keeps the tilt.
    if (!fCourseInitialized) {
        fCourseInitialized = initializeState(axis, observed, variance);
        fNorthInitialized |= fCourseInitialized;
        VQ_log("initialize course,%u,q.x,%f,q.y,%f,q.z,%f,q.w,%f", fCourseInitialized,
               fQuaternion.x, fQuaternion.y, fQuaternion.z, fQuaternion.w);
        return false;
    }
    // In a bend the course is out of date.
    const float turning = std::fabs(dot(fSource->rotationRate(), down));
    // Up to a rate of about 0.089 nothing changes; 0.2 multiplies the variance by 57, and from
    // 0.873 on it is 400 times as large.
    variance *= std::clamp((turning - 0.0873f) / 0.7857f * 400, 1.f, 400.f);

    const VQVector predicted = rotated(fQuaternion, axis);
    // One large jump is allowed until leaveCourse(). It takes the solved attitude but leaves the
    // covariance alone, so the penalty records the doubt. If there is no solution, the ordinary
    // correction follows.
    if (const float angle = angle_between(predicted, observed);
        fMayJump && angle > 40 * vq::radians_per_degree) {
        if (const auto solution = solveTwoVectors(1, 1, axis, down, observed)) {
            fQuaternion = solution->attitude;
            fMayJump = false;
            fHeadingPenalty = std::min(angle, vq::pi / 4);
            VQ_log("CourseCorrection, large correction, deltaH, %.3f",
                   angle * vq::degrees_per_radian);
            return true;
        }
    }
    // The rows of -R [axis x].
    const VQVector north = north_of(fQuaternion);
    // North, west and up as the device sees them, each crossed with the axis; the last is turned
    // round because `down` is at hand.
    const vq::Matrix rows{cross(axis, north), cross(axis, cross(north, down)), cross(down, axis)};
    applyHeadingCorrection(fCovariance.factoredUpdate(rows, variance, observed - predicted));
    return true;
}

VQCourseFilter::Heading VQCourseFilter::getCourseAccuracy() {
    if (!fInitialized) return {};
    Heading result{heading(reportedQuaternion())};
    if (!fNorthInitialized) return result;
    // Each call after an accepted compass sample takes off about 0.1 degrees, so a full penalty of
    // 45 degrees needs some 460 calls.
    if (fHeadingAccepted) fHeadingPenalty = std::max(fHeadingPenalty - 0.0017f, 0.f);
    // With a course, twice the deviation about the vertical is enough. The compass adds its
    // calibration's doubt and the 3.5 degrees that always remain.
    const float spread =
        fCourseInitialized ? 2 * headingDeviation()
                           : 2 * std::sqrt(fCovariance.trace()) + std::sqrt(calibrationVariance()) +
                                 std::sqrt(least_heading_variance) + fHeadingPenalty;
    result.accuracy = std::min(spread, vq::pi) * vq::degrees_per_radian;
    return result;
}
