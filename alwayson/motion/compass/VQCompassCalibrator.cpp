/*
 * Gathers filtered compass samples that lie apart from each other, fits a sphere to them and posts
 * each plausible fit to a state machine, whose guards and actions publish it, offer it to the
 * selector or ignore it. The accelerometer tells when the device is still and where gravity
 * points, which decides whether a fit is planar. Guards and actions take no arguments: they read
 * fFit, fNow, fPlanar and fIsMild, so these have to be set before an event is posted. Saturation
 * and forgetting lead back to the state none.
 */
#include "alwayson/motion/compass/VQCompassCalibrator.h"

#include <utility>

using Calibrator = VQCompassCalibrator;

// A device in a vehicle's holder only turns about the vertical, which gives planar fits.
const Calibrator::Machine::Transition Calibrator::table[] = {
    {none, fitted, first, Machine::always, &Calibrator::publishFirst},
    {none, seeded, first, Machine::always, &Calibrator::publishFirst},
    {first, fitted, selected, &Calibrator::recentEstimateFits, &Calibrator::beginSelecting},
    {first, fitted, selected, &Calibrator::isConfident, &Calibrator::beginSelecting},
    {first, fitted, planar, &Calibrator::hasLostFit, &Calibrator::publishPlanar},
    {first, fitted, first, &Calibrator::reachesGoal, &Calibrator::publishFirst},
    {selected, vehicle_changed, first, &Calibrator::entersVehicle, &Calibrator::relax},
    {selected, fitted, selected, Machine::always, &Calibrator::select},
    {selected, repeat, selected, Machine::always, &Calibrator::publishSelected},
    {planar, fitted, selected, &Calibrator::isConfident, &Calibrator::beginSelecting},
    {planar, fitted, selected, &Calibrator::recentEstimateFits, &Calibrator::beginSelecting},
    {planar, fitted, selected, &Calibrator::fitHolds, &Calibrator::beginSelecting},
    {planar, fitted, selected, &Calibrator::isLongStale, &Calibrator::beginSelecting},
    {planar, fitted, selected, &Calibrator::isWeakAndStale, &Calibrator::beginSelecting},
    {planar, fitted, planar, &Calibrator::directionAgrees, &Calibrator::publishPlanar},
    {planar, fitted, planar, &Calibrator::isTightAndConfident, &Calibrator::publishPlanar},
    {first, saturated, none, Machine::always, &Calibrator::resetAndNotify},
    {selected, saturated, none, Machine::always, &Calibrator::resetAndNotify},
    {planar, saturated, none, Machine::always, &Calibrator::resetAndNotify},
    {none, saturated, none, Machine::always, &Calibrator::reset},
    {none, forgotten, none, Machine::always, &Calibrator::reset},
    {planar, forgotten, none, Machine::always, &Calibrator::resetAndNotify},
    {first, forgotten, none, Machine::always, &Calibrator::resetAndNotify},
    {selected, forgotten, none, Machine::always, &Calibrator::resetAndNotify},
};

namespace {
/// Samples and offsets have to stay so many microtesla below the compass's limit.
constexpr float saturation_margin = 60;
/// A calibration no longer fits when the latest samples' lengths are off by this much.
constexpr float lost_residual = 0.2f;
} // namespace

Calibrator::VQCompassCalibrator(float limit, Callback publishResult, void* context)
    : fLimit(limit), fCallback(publishResult), fContext(context) {}

// --- inputs -----------------------------------------------------------------------------------

void Calibrator::addAccel(const VQSample& sample) {
    const auto gravity = fGravityFilter.feed(sample.value);
    if (!gravity) return;
    // An old direction is dropped even if no new one can be had yet. Without a reference no fit
    // counts as planar.
    if (fGravityReference && vq::age(sample.time, fGravityReference->time) > 80 * vq::one_second)
        fGravityReference.reset();
    fGravities.push(*gravity);
    if (!fGravities.full()) return;
    const bool is_gravity = std::fabs(length(fGravities.mean()) - 1) < 0.06f;
    const float variance = largest_magnitude(fGravities.variance());
    // Stillness allows a standard deviation of 0.001 on the worst axis, the reference below 0.015,
    // so a device held calmly in the hand still renews the reference.
    fStill = is_gravity && variance < 1e-6f && length(*gravity) < 1.1f;
    if (is_gravity && variance < 0.000225f)
        fGravityReference = {normalised(fGravities.mean()), sample.time};
}

void Calibrator::contextChanged(const VQActivityRecord& activity) {
    fSteady = activity.steady;
    // The new value is stored before the event, because entersVehicle reads it. Leaving a vehicle
    // posts the event too, but that guard refuses it.
    if (std::exchange(fInVehicle, activity.inVehicle) != activity.inVehicle)
        fMachine.postEvent(*this, vehicle_changed);
}

void Calibrator::seed(const VQCalibration& calibration) {
    // publishFirst publishes fFit, so the seed has to be there first.
    fFit = calibration;
    fMachine.postEvent(*this, seeded);
}

void Calibrator::forget(std::uint64_t now) {
    fNow = now;
    // This makes reset discard the selector's estimate instead of only doubting it.
    fIsMild = false;
    fMachine.postEvent(*this, forgotten);
}

bool Calibrator::isSaturated(const VQSample& sample) {
    const auto [x, y, z] = sample.value;
    fSaturatedAxes.push(static_cast<std::uint8_t>(
        (std::fabs(x) >= fLimit) + (std::fabs(y) >= fLimit) + (std::fabs(z) >= fLimit)));
    std::size_t total = 0;
    for (const std::uint8_t axes : fSaturatedAxes)
        total += axes;
    // The sum covers three samples, so it is mild up to 3: one axis in each is mild, two axes in
    // two of them are not. Until three samples have come nothing is reported.
    if (!fSaturatedAxes.full() || total == 0) return false;
    // A field this strong may have magnetised the device.
    fIsMild = total <= fSaturatedAxes.size();
    fMachine.postEvent(*this, saturated);
    return true;
}

void Calibrator::addField(const VQSample& sample) {
    constexpr float least_distance = 4; // microtesla; a sample beside another adds only noise
    fNow = sample.time;
    // Saturation is checked first, so that it is noticed during the hold-off too and starts that
    // anew.
    if (isSaturated(sample) || sample.time < fHoldOffUntil) return;
    // The filter is fed even while the device is still, so that it is up to date when the device
    // moves again.
    const VQVector field = fFieldFilter.feed(sample.value);
    const float strength = length(field);
    if (fStill || strength == 0 || strength > fLimit - saturation_margin) return;
    // From the newest, which is the most likely to be near.
    for (std::size_t back = 0; back < fSamples.size(); ++back)
        if (const VQVector way = field - fSamples.newest(back);
            dot(way, way) <= vq::square(least_distance))
            return;
    // Both are pushed and cleared together, because isPlanar pairs them by index.
    fSamples.push(field);
    fDirections.push(normalised(fGravityFilter.value()));
    if (fSamples.size() >= fDemands.samples) fit();
}

bool Calibrator::isPlanar() const {
    if (!fGravityReference) return false;
    VQStatistics<float> tilts, heights;
    for (std::size_t i = 0; i < fSamples.size(); ++i) {
        tilts.add(dot(fGravityReference->value, fDirections[i]));
        heights.add(dot(fGravityReference->value, fSamples[i]));
    }
    // Turning about the vertical leaves the field's vertical part nearly constant, here within a
    // standard deviation of about 7 microtesla. A mean cosine of 0.92 allows a tilt of about 23
    // degrees.
    return heights.variance() < 50 && tilts.mean() > 0.92f && tilts.variance() < 0.001f;
}

void Calibrator::fit() {
    const auto sphere = VQ_fit_sphere(fSamples);
    if (!sphere) return;
    // Written as a negation so that a residual that is not a number fails as well. Samples that
    // don't lie on one sphere are all given up, and gathering starts again.
    if (!(sphere->residual < fDemands.residual)) {
        fSamples.clear();
        return fDirections.clear();
    }
    fFit = *sphere;
    fPlanar = isPlanar();
    // Noted before the next check, so even a planar fit that is turned down there holds back
    // isStale.
    if (fPlanar) fLastPlanarFit = fNow;
    if (fFit.radius() < 8 || fFit.radius() > 90 ||
        largest_magnitude(fFit.offset()) > fLimit - saturation_margin)
        return;
    if (fGravityReference) fFit.gravity = fGravityReference->value;
    VQ_judge_coverage(fFit, fSamples);
    VQ_judge_quality(fFit, fMagnitude);
    fMachine.postEvent(*this, fitted);
}

// --- guards -----------------------------------------------------------------------------------

float Calibrator::latestResidual(const VQCalibration& calibration) const {
    VQStatistics<float> residuals;
    for (std::size_t back = 0; back < std::min<std::size_t>(fSamples.size(), 40); ++back)
        residuals.add(std::fabs(length(calibration.apply(fSamples.newest(back))) - 1));
    return residuals.mean();
}

bool Calibrator::recentEstimateFits() const {
    // The selector's estimate outlives a mild saturation, and this lets it return once new samples
    // agree with it.
    return !isMounted() && fSelector.hasEstimate() &&
           vq::age(fNow, fSelector.current().time) <= 3600 * vq::one_second &&
           latestResidual(fSelector.current().fit) < lost_residual;
}

bool Calibrator::isConfident() const {
    if (isMounted() || fPlanar) return false;
    // From 0.95 on a fit passes at once. Below that it has to beat 0.52 and the published one, and
    // suit the latest samples.
    return fFit.confidence >= 0.95f || (fFit.confidence > std::max(fPublished.confidence, 0.52f) &&
                                        latestResidual(fFit) < lost_residual);
}

bool Calibrator::hasLostFit() const {
    return isMounted() && fPlanar && latestResidual(fPublished) >= lost_residual;
}

// The goal is the confidence last published, so a fit must be at least as good. The cap keeps a
// goal of 0.98 from shutting out a fit of 0.96.
bool Calibrator::reachesGoal() const { return fFit.confidence >= std::min(fGoal, 0.95f); }

bool Calibrator::fitHolds() const {
    return !isMounted() && !fPlanar && latestResidual(fFit) < lost_residual;
}

bool Calibrator::isStale(std::uint64_t seconds) const {
    // A recent planar fit means that the device may still be turning about one axis only, so the
    // published calibration is left alone.
    return !fPlanar && vq::age(fNow, fPublishedAt) > seconds * vq::one_second &&
           vq::age(fNow, fLastPlanarFit) > 30 * vq::one_second;
}

bool Calibrator::directionAgrees() const {
    constexpr float cosine_of_20_degrees = 0.9396926f;
    // A planar fit has a gravity reference, so its own gravity is set; a published one without
    // gravity has nothing to contradict.
    return fPlanar && (length(fPublished.gravity) == 0 ||
                       dot(fPublished.gravity, fFit.gravity) > cosine_of_20_degrees);
}

bool Calibrator::isTightAndConfident() const {
    if (!fGravityReference) return false;
    VQStatistics<float> angles;
    for (const VQVector direction : fDirections)
        angles.add(angle_between(direction, fGravityReference->value) * vq::degrees_per_radian);
    // The directions may spread by a standard deviation of 5 degrees. The confidence is that of
    // the planar form, since this is what would be published.
    return angles.variance() <= 25 && VQ_as_planar(fFit).confidence >= std::min(fGoal, 0.825f);
}

// --- actions ----------------------------------------------------------------------------------

void Calibrator::publish(const VQCalibration& calibration) {
    fPublished = calibration;
    fPublishedAt = fNow;
    fGoal = calibration.confidence;
    fCallback(fContext, {.calibration = calibration, .madeInVehicle = fInVehicle});
}

void Calibrator::publishFirst() {
    fFit.level = vq::CalibrationLevel::first;
    publish(fFit);
}

void Calibrator::beginSelecting() {
    // From here on fits need twice the samples and half the residual.
    fDemands = {.residual = 2, .samples = 32};
    if (latestResidual(fSelector.current().fit) >= lost_residual)
        fSelector = {}; // it has been magnetised
    // Even if the offer changes nothing, the estimate kept from before is published, unless its
    // confidence is negligible.
    if (fSelector.offer({fFit, fNow}) || fSelector.current().fit.confidence >= 0.05f)
        publishSelected();
}

void Calibrator::select() {
    if (fSelector.offer({fFit, fNow})) publishSelected();
}

void Calibrator::relax() {
    // Back to 16 samples and a residual of 4. With a goal of 0 the next fit need not match the
    // last one.
    fDemands = {};
    fGoal = 0;
}

void Calibrator::reset() {
    if (fIsMild)
        fSelector.doubt();
    else
        fSelector = {};
    relax();
    fSamples.clear();
    fDirections.clear();
    fFieldFilter.restart();
    fPublished = {};
    // Counted from fNow, which addField and forget have set. The accelerometer's state is kept, as
    // the compass's trouble doesn't touch it.
    fHoldOffUntil = fNow + 5 * vq::one_second;
}

void Calibrator::resetAndNotify() {
    // The state is cleared before the host hears of it. From the state none the table uses plain
    // reset, as there is no calibration to withdraw.
    reset();
    fCallback(fContext, {.wasReset = true});
}
