/*
 * Builds the device's movement out of single motions and derives from it what the sensors feel.
 * The functions that add motions only append functions of time; pose combines them, and the
 * readings are worked out from it afresh at each call. Once a replay is set, acceleration, rate
 * and field come from that instead, while pressure still follows the pose.
 */
#include "chip/surroundings/surroundings.h"

#include <algorithm>

namespace chip {

namespace {

/// Derivatives are differences over this time to either side. At 400 Hz, half the fastest sensor's
/// rate, they are off by less than 0.1 %.
constexpr double moment = 25e-6;

} // namespace

double ease(double time, double start, double duration) {
    const double s = std::clamp((time - start) / duration, 0.0, 1.0);
    // Halfway, s = 0.5 gives 0.125 * (10 - 6) = 0.5.
    return s * s * s * (10 + s * (6 * s - 15));
}

void Surroundings::turn(double start, double duration, const Vector3& axis, double degrees) {
    add([=](double time) {
        return Pose{.attitude =
                        Rotation::about(axis, degrees * degree * ease(time, start, duration))};
    });
}

void Surroundings::move(double start, double duration, const Vector3& way) {
    add([=](double time) { return Pose{.position = way * ease(time, start, duration)}; });
}

void Surroundings::shake(double start, double duration, const Vector3& peak, double hertz) {
    const double omega = 360 * degree * hertz, swell = 10 / hertz;
    add([=](double time) {
        // Reaches 1 only when the shake lasts at least twenty periods, as fading starts ten before
        // the end.
        const double envelope =
            ease(time, start, swell) - ease(time, start + duration - swell, swell);
        const double wave = envelope == 0 ? 0 : envelope * std::sin(omega * (time - start));
        // Two derivatives of the sine bring a factor of omega squared, which the division takes
        // out again, so the peak is felt in g.
        return Pose{.position = peak * (wave * gravity / (omega * omega))};
    });
}

Pose Surroundings::pose(double time) const {
    Pose all;
    for (const Motion& motion : motions_) {
        const Pose part = motion(time);
        // The order of adding matters: a later turn is about the axes as the earlier ones have
        // left them.
        all = {all.attitude * part.attitude, all.position + part.position};
    }
    return all;
}

Vector3 Surroundings::acceleration(double time) const {
    if (replayed_) return replayed_(time).acceleration;
    const Pose now = pose(time);
    // The second difference: the way of the next moment less that of the last.
    const Vector3 bend = (pose(time + moment).position - now.position) -
                         (now.position - pose(time - moment).position);
    return now.attitude.inverse()(z_axis * -1 - bend * (1 / (moment * moment * gravity)));
}

Vector3 Surroundings::rotation_rate(double time) const {
    if (replayed_) return replayed_(time).rotation_rate;
    const Rotation step = pose(time - moment).attitude.inverse() * pose(time + moment).attitude;
    return step.as_vector() * (1 / (2 * moment * degree));
}

Vector3 Surroundings::magnetic_field(double time) const {
    if (replayed_) return replayed_(time).field + hard_iron;
    return pose(time).attitude.inverse()(world_field.at(time)) + hard_iron;
}

double Surroundings::pressure(double time) const {
    return ground_pressure.at(time) * std::pow(1 - 2.25577e-5 * pose(time).position.z, 5.25588);
}

} // namespace chip
