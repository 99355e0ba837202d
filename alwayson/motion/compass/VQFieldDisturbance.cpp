#include "alwayson/motion/compass/VQFieldDisturbance.h"

#include <utility>

namespace {

// Changes that disturb: relative ones of the strength, and of the dip and the direction in radians.
constexpr float disturbing_strength = 0.075f, calm_strength = 0.05f;
constexpr float disturbing_angle = 5 * vq::radians_per_degree;
constexpr float building_strength = 0.2f; ///< by so much a building may change the field
/// While the field can't be followed, the place may change and the gyroscope drifts.
constexpr float strength_growth = 1.f / 1800, widest_strength = 0.3f; ///< a second
constexpr float gyroscope_drift = 1 * vq::radians_per_degree;

/// A field has to be the usual one for the first, and any field has to hold for the second.
constexpr std::uint64_t recovery_time = vq::one_second / 2, settling_time = 180 * vq::one_second;
/// So long a field of another strength has to be similar to the usual one. That of a magnet on a
/// device that turns rarely is, and its strength would keep the earth's field out afterwards.
constexpr std::uint64_t steady_time = vq::one_second;
/// So long the device's tilt may be off, and with it the dip, but not the strength.
constexpr std::uint64_t first_time = 10 * vq::one_second;

/// For 100 samples a second. The direction has to keep up with the gyroscope's drift.
constexpr float slow_following = 0.001f, fast_following = 0.01f;

} // namespace

bool VQFieldDisturbance::isUndisturbed(VQVector field, VQVector down, VQQuaternion turned,
                                       std::uint64_t time) {
    const VQVector unit = normalised(field);
    const Field now{length(field), dot(unit, down), rotated(turned, unit)};
    if (!fUsual) fUsual = now, fBegan = time;
    if (!fDisturbedSince && !resembles(now, disturbing_strength, disturbing_angle)) {
        fDisturbedSince = fHeldSince = fLastUnusual = time;
        fHeld = now;
    }
    if (fDisturbedSince && !hasRecovered(now, time)) return false;
    if (!std::exchange(fKnowsDirection, true)) fUsual->direction = now.direction;

    fUsual->strength += slow_following * (now.strength - fUsual->strength);
    fUsual->dip += slow_following * (now.dip - fUsual->dip);
    fUsual->direction = mad(now.direction - fUsual->direction, fast_following, fUsual->direction);
    return true;
}

bool VQFieldDisturbance::resembles(const Field& field, float strengthLimit, float turnLimit) const {
    const float dip_cosine = std::sqrt(std::fabs(1 - fUsual->dip * fUsual->dip));
    return std::fabs(field.strength - fUsual->strength) <= strengthLimit * fUsual->strength &&
           std::fabs(field.dip - fUsual->dip) <=
               disturbing_angle * (dip_cosine + disturbing_angle) &&
           (!fKnowsDirection || length(field.direction - fUsual->direction) <= turnLimit);
}

/// Whether the two can be of one place, however the device has turned.
bool VQFieldDisturbance::isLike(const Field& field, const Field& other) {
    return std::fabs(field.strength - other.strength) <= calm_strength * other.strength &&
           std::fabs(field.dip - other.dip) <= disturbing_angle;
}

bool VQFieldDisturbance::hasRecovered(const Field& field, std::uint64_t time) {
    const float lasted = vq::seconds_in(vq::age(time, *fDisturbedSince));
    if (!resembles(field, std::min(calm_strength + strength_growth * lasted, widest_strength),
                   disturbing_angle + gyroscope_drift * lasted))
        fLastUnusual = time;
    if (!isLike(field, fHeld)) fHeld = field, fHeldSince = time;

    const bool is_as_strong =
        std::fabs(field.strength - fUsual->strength) <= calm_strength * fUsual->strength;
    const bool is_first = is_as_strong && vq::age(*fDisturbedSince, fBegan) < first_time;
    // The usual field may be that of iron beside which the device has started. A calibrated one has
    // length 1.
    const auto is_within = [](float strength, float limit) {
        return std::fabs(strength - 1) <= limit;
    };
    const bool is_truer = is_within(field.strength, disturbing_strength) &&
                          !is_within(fUsual->strength, disturbing_strength);
    const bool is_back = fReplaced && isLike(field, *fReplaced);
    const std::uint64_t similar_for = vq::age(time, fLastUnusual);
    if (vq::age(time, fHeldSince) >=
            (is_first || is_truer || is_back ? recovery_time : settling_time) ||
        similar_for >= steady_time) {
        // The truer one may be a magnet's for once, in a building that bends the field.
        if (is_truer && is_within(fUsual->strength, building_strength)) fReplaced = fUsual;
        fUsual = field; // with its strength, or the next sample would disturb again
    } else if (similar_for >= recovery_time && is_as_strong)
        fUsual->direction = field.direction;
    else
        return false;
    fDisturbedSince.reset();
    return true;
}
