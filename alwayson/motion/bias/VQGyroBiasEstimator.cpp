/*
 * Estimates the part of the gyroscope's bias that the temperature model leaves over, with a
 * one-dimensional Kalman filter for each axis. learn() puts rates into a window; once that is full
 * and a model is set, axes that look still pull fDynamicBias towards the window's mean less the
 * model's bias. fBiasVariance grows with time and shrinks with each pull, and feedGyro derives the
 * convergence from it. A cold reset invalidates the model, so updateTemperatureBias must be called
 * again before learn can be ready.
 */
#include "alwayson/motion/bias/VQGyroBiasEstimator.h"

#include "alwayson/motion/core/log.h"

#include <utility>

namespace {
/// The most that a window has in which the device is still, (rad/s)^2.
constexpr float still_rate_variance = 2.5e-6f;
} // namespace

VQGyroBiasEstimator::VQGyroBiasEstimator() {
    VQ_log("VQGyroBiasEstimator::VQGyroBiasEstimator: cold start");
    logState("VQGyroBiasEstimator::VQGyroBiasEstimator: "
             "dbias.x,%.2e,.y,%.2e,.z,%.2e,P.x,%.2e,.y,%.2e,.z,%.2e");
}

void VQGyroBiasEstimator::logState(const char* format) const {
    VQ_log(format, fDynamicBias.x, fDynamicBias.y, fDynamicBias.z, fBiasVariance.x, fBiasVariance.y,
           fBiasVariance.z);
}

void VQGyroBiasEstimator::reset(std::uint64_t elapsed) {
    // Emptied after short pauses too, since rates from both sides of a gap say nothing about
    // stillness. A warm start keeps the bias and its variance.
    fWindow.clear();
    fReady = fConverged = fWorstCase = false;
    fLastTimestamp = 0;
    if (elapsed >= cold_pause) {
        VQ_log("VQGyroBiasEstimator::reset: cold start");
        fDynamicBias = {};
        fBiasVariance = initial_variance;
        fTempBiasValid = false;
    } else {
        VQ_log("VQGyroBiasEstimator::reset: warm start [%f < %f]", vq::seconds_in(elapsed),
               vq::seconds_in(cold_pause));
    }
    logState("VQGyroBiasEstimator::reset: dbias.x,%.2e,.y,%.2e,.z,%.2e,P.x,%.2e,.y,%.2e,.z,%.2e");
}

void VQGyroBiasEstimator::biasFitReset() {
    VQ_log("VQGyroBiasEstimator::VQGyroBiasEstimator: biasFitReset");
    // Unlike a cold reset, this keeps the window, the readiness and the model.
    fDynamicBias = {};
    fBiasVariance = initial_variance;
    fConverged = false;
}

void VQGyroBiasEstimator::updateTemperatureBias(const VQTemperatureBias& model) {
    fTempBiasValid = true;
    fModel = model;
    // A new model can change fWorstCase without any new sample. The time passed on is only logged.
    feedGyro(fLastTimestamp);
}

void VQGyroBiasEstimator::feedGyro(std::uint64_t time) {
    // The worst axis decides: 7e-6 is a deviation of about 0.0026 rad/s, or 0.15 degrees a second.
    // Once set, the flag stays until a reset, even if the variance grows past the limit again.
    if (!fConverged && largest_magnitude(fBiasVariance) < 7e-6f) {
        fConverged = true;
        VQ_log("VQGyroBiasEstimator::feedGyro: converged!");
    }
    fWorstCase = fModel.worstCase && !fConverged;
    VQ_log_detail("SENSOR,GyroBiasEstimator,dbias.x,%.2e,.y,%.2e,.z,%.2e,tbias.x,%.2e,.y,%.2e,.z,"
                  "%.2e,P.x,%.2e,.y,%.2e,.z,%.2e,converged,%u,ready,%u,worstcase,%u,timestamp,%lld",
                  fDynamicBias.x, fDynamicBias.y, fDynamicBias.z, fModel.bias.x, fModel.bias.y,
                  fModel.bias.z, fBiasVariance.x, fBiasVariance.y, fBiasVariance.z, fConverged,
                  fReady, fWorstCase, time);
}

bool VQGyroBiasEstimator::learn(VQVector rate, std::uint64_t time) {
    constexpr float noise_a_sample = 5e-9f, sample_period = 0.02f;
    const float samples =
        fLastTimestamp == 0
            ? 1
            : std::round(vq::seconds_in(vq::age(time, fLastTimestamp)) / sample_period);
    // Uncertainty grows with the time passed, in units of 0.02 s: a gap of 0.1 s counts as 5
    // samples and adds 2.5e-8. The first sample after a reset counts as one.
    fBiasVariance = mad(VQVector{1, 1, 1}, samples * noise_a_sample, fBiasVariance);
    fLastTimestamp = time;
    fWindow.push(rate);
    fReady = fTempBiasValid && fWindow.full();
    if (!fReady) return false;

    const VQVector mean = fWindow.mean();
    const float variance = largest_magnitude(fWindow.variance());
    const float change = largest_magnitude(mean - std::exchange(fPreviousMean, mean));
    const bool all_still = variance < still_rate_variance && change < 0.03f;
    if (all_still)
        VQ_log_detail(
            "SENSOR,GyroBiasEstimator-stillOnAll,maxVariance,%20.20f, maxDeltaBias,%20.20f",
            variance, change);
    bool has_learnt = false;
    // The |= does not short-circuit, so each axis gets its update even after another has learnt.
    for (unsigned axis = 0; axis < 3; ++axis)
        has_learnt |= zeroVelocityUpdate(axis, all_still);
    if (has_learnt) feedGyro(time);
    return has_learnt;
}

bool VQGyroBiasEstimator::zeroVelocityUpdate(unsigned axis, bool allStill) {
    const float mean = fWindow.mean()[axis], variance = fWindow.variance()[axis];
    const float unexplained = mean - fModel.bias[axis];
    const bool is_far = std::fabs(unexplained) >= (fAllowRelaxedMean ? 0.49f : 0.06f);
    VQ_log_detail("SENSOR,GyroBiasEstimator,zupt,axis,%d,mean,%20.20f,variance,%20.20f,tbias,"
                  "%20.20f,dbias,%20.20f,meancheck,%d,varcheck,%d,allowRelaxedMean,%d",
                  axis, mean, variance, fModel.bias[axis], fDynamicBias[axis], is_far,
                  variance >= still_rate_variance, fAllowRelaxedMean);
    // When all axes are still, the offset is accepted whatever its size. Otherwise an axis must
    // qualify alone, with half the variance and a small offset, so one axis can learn while the
    // device turns about another.
    if (!allStill && (is_far || variance >= still_rate_variance / 2)) return false;

    const float noise = allStill ? 3.3333333e-5f : 1e-4f;
    // The larger noise makes a single axis learn more cautiously. A bias variance of 1e-4 gives a
    // gain of 0.75 and falls to 2.5e-5 when all is still, against 0.5 and 5e-5 for one axis.
    const float gain = fBiasVariance[axis] / (noise + fBiasVariance[axis]);
    // With a mean of 0.012, a model of 0.010 and a learnt 0.001, the residual is 0.001, and a gain
    // of 0.75 moves the learnt part to 0.00175.
    const float residual = unexplained - fDynamicBias[axis];
    fDynamicBias[axis] += gain * residual;
    fBiasVariance[axis] *= 1 - gain;
    VQ_log_detail("SENSOR,GyroBiasEstimator,axis,%d, variance,%20.20f, gain,%20.20f, residual, "
                  "%20.20f, allStill, %d",
                  axis, variance, gain, residual, allStill);
    return true;
}

float VQGyroBiasEstimator::biasUncertainty() const {
    constexpr float least = 0.00174f, span = 0.01566f; // rad/s: a tenth to one degree a second
    const float deviation = std::sqrt(largest_magnitude(fBiasVariance));
    // Blends from the floor to the model's own uncertainty. A deviation up to 0.00174 gives 0.1
    // degrees a second, one of 0.0174 or more gives the model's figure, and 0.00957 lies halfway.
    const float share = std::clamp((deviation - least) / span, 0.f, 1.f);
    return (share * (fModel.uncertainty - least) + least) * vq::degrees_per_radian;
}
