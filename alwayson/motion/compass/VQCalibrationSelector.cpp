/*
 * Keeps a short history of fits and picks the current estimate by how many others agree with it,
 * then by confidence. An offered fit is first judged alone, then remembered, then grouped with its
 * neighbours; only adopt changes the current estimate and its support. Groups point into the
 * history, so they hold only until it changes.
 */
#include "alwayson/motion/compass/VQCalibrationSelector.h"

namespace {

/// Microtesla between the centres of fits that agree.
constexpr float agreeing_distance = 4.2f;
constexpr std::uint64_t estimate_life = 7200 * vq::one_second;
/// So many fits make an estimate a supported one.
constexpr int supporting_count = 3;

float centre_distance(const VQCalibration& a, const VQCalibration& b) {
    return length(a.offset() - b.offset());
}

} // namespace

bool VQCalibrationSelector::offer(const Estimate& estimate) {
    const float quality = estimate.fit.confidence, error = estimate.fit.magnitudeError;
    // A negative error can't be judged, so confidence alone has to reach 0.8. A weak fit never
    // enters the history, and it is adopted with a support of 0, so that any group can replace it.
    if (error >= 0 ? quality < 0.52f || error > 0.2f : quality < 0.8f)
        return quality > std::max(fCurrent.fit.confidence, 0.05f) && fSupport <= 1 &&
               adopt({&estimate, 0});
    if (!remember(estimate)) return false;

    const Group newest = groupOf(fHistory.size() - 1);
    if (fHistory.size() < supporting_count)
        return fSupport <= supporting_count && isBetterSupported(newest) && adopt(newest);

    Group best = newest;
    const bool is_newest_good = fHistory.newest().fit.confidence > 0.8f;
    for (std::size_t i = fHistory.size() - 1; i-- > 0;) {
        if (best.count >= supporting_count && is_newest_good) break;
        const Group other = groupOf(i);
        // A group whose best fit is clearly less confident needs two more members instead of one:
        // against 3 fits at 0.9, one at 0.8 has to have 5. On a tie the newer group stays.
        const bool is_worse = other.best->fit.confidence < 0.95f * best.best->fit.confidence;
        if (other.count - is_worse > best.count) best = other;
    }
    if (best.count < supporting_count) return isBetterSupported(newest) && adopt(newest);
    return outweighsCurrent(best) && adopt(best);
}

bool VQCalibrationSelector::remember(const Estimate& estimate) {
    // Once a minute a fit is kept whatever its confidence. In between it must earn a place, or
    // replace the newest by being more confident.
    if (fHistory.empty() || estimate.time >= fNextGroupTime) {
        fNextGroupTime = estimate.time + 60 * vq::one_second;
        fHistory.push(estimate);
        return true;
    }
    // The better a fit, the sooner it counts as a witness of its own.
    const float quality = estimate.fit.confidence, error = estimate.fit.magnitudeError;
    const std::uint64_t age = vq::age(estimate.time, fHistory.newest().time);
    const bool is_good = error >= 0 && quality > 0.8f;
    // At a confidence of 0.85, an error of 0.15 has to wait 5 seconds and one of 0.1 only 1.
    const bool is_excellent = quality >= 0.95f || (is_good && error <= 0.102f);
    if ((is_good && age >= 5 * vq::one_second) || (is_excellent && age >= vq::one_second))
        fHistory.push(estimate);
    else if (quality > fHistory.newest().fit.confidence)
        fHistory.newest() = estimate;
    else
        return false;
    return true;
}

VQCalibrationSelector::Group VQCalibrationSelector::groupOf(std::size_t index) const {
    Group group{&fHistory[index], 1};
    for (const Estimate& other : fHistory) {
        // The reference moves to each better fit as it is found, so the count can depend on the
        // order of the history.
        const VQCalibration& reference = group.best->fit;
        if (&other == &fHistory[index] ||
            centre_distance(other.fit, reference) >= agreeing_distance ||
            std::fabs(other.fit.radius() - reference.radius()) >= 0.2f * reference.radius())
            continue;
        ++group.count;
        if (other.fit.confidence > reference.confidence) group.best = &other;
    }
    return group;
}

bool VQCalibrationSelector::isBetterSupported(const Group& group) const {
    return group.count > fSupport ||
           (group.count == fSupport && group.best->fit.confidence >= fCurrent.fit.confidence);
}

bool VQCalibrationSelector::outweighsCurrent(const Group& group) const {
    const float distance = centre_distance(group.best->fit, fCurrent.fit);
    const float gain = group.best->fit.confidence - fCurrent.fit.confidence;
    const std::uint64_t later_by = vq::age(group.best->time, fCurrent.time);
    // The further apart the centres, the less is asked. Nearby, equal support needs a gain; at a
    // middle distance 0.85 may replace 0.9; beyond that, or after two hours, being later is
    // enough.
    if (distance < agreeing_distance)
        return (gain > -0.04f && group.count > fSupport) || (gain > 0 && group.count == fSupport);
    if (distance < 3 * agreeing_distance && later_by <= estimate_life)
        return later_by > 0 && (group.count > fSupport || gain > -0.1f);
    return later_by > 0;
}

bool VQCalibrationSelector::adopt(const Group& group) {
    fCurrent = *group.best;
    fSupport = group.count;
    fCurrent.fit.supported = fSupport >= supporting_count;
    fCurrent.fit.level = vq::CalibrationLevel::selected;
    // Always true, so that callers can chain it behind their conditions.
    return true;
}

void VQCalibrationSelector::doubt() {
    fHistory.clear();
    // With a support of 1 at most, a single fit of equal confidence can take over.
    fSupport = std::min(fSupport, 1);
    fCurrent.fit.supported = false;
}
