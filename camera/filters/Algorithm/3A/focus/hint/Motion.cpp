/*
 * Keeps a short record of gravity readings and draws from it how much the camera moves and which
 * way it is held. Each reading passes through `Take`, which stores its squared distance from the
 * one before; `Recent` and `Sustained` later read those distances, so their results compare with a
 * squared threshold.
 */
#include "camera/filters/Algorithm/3A/focus/hint/Motion.h"

#include <numbers>

namespace af {

namespace {

float length_squared(const _sVector3d& it) { return it.x * it.x + it.y * it.y + it.z * it.z; }

u8 orientation_of(const _sVector3d& gravity, bool rear) {
    constexpr float steep = 0.80999994f; // the square of the sine from which a camera lies flat
    // A ratio, so the reading's length cancels out; `Orient` has already kept out lengths near
    // zero.
    if (gravity.z * gravity.z / length_squared(gravity) > steep)
        return gravity.z <= 0 ? Motion::looking_down : Motion::looking_up;
    const double angle = std::atan2(double{gravity.y}, double{rear ? -gravity.x : gravity.x});
    const double quarters = angle * 2 / std::numbers::pi;
    // Just below a full turn, 3.7 rounds to 4, which the remainder brings back to 0.
    return aaa::saturate<u8>(std::round(quarters < 0 ? quarters + 4 : quarters)) % 4;
}

} // namespace

void Motion::Take(const _sVector3d& reading, bool rear, float threshold, bool scanning) {
    gravity = reading;
    const float change = ring[index] =
        length_squared({previous.x - gravity.x, previous.y - gravity.y, previous.z - gravity.z});
    Orient(rear);
    // Twice the threshold, squared. A larger change leaves `stability` as it was.
    if (const float calm = 4 * threshold * threshold; change < calm)
        stability = change * 0.1f / calm + 0.9f;
    if (scanning) Log();
    previous = gravity;
    index = (index + 1) % ring.size();
}

/// Only readings within 15 % of 1 g tell; the majority of the last eight decides.
void Motion::Orient(bool rear) {
    if (const float it = length_squared(gravity); !(it > 0.7225f && it < 1.3225f)) return;
    orientationIndex = (orientationIndex + 1) % orientations.size();
    orientations[orientationIndex] = orientation_of(gravity, rear);
    // Takes more than half, five of eight; without such a majority the old orientation stays.
    for (u8 candidate = 0; candidate <= looking_up; ++candidate)
        if (std::ranges::count(orientations, candidate) > std::ssize(orientations) / 2)
            orientation = candidate;
}

void Motion::Log() {
    if (logCount == 0) log = {};
    // Once full, the log keeps its first readings and drops later ones.
    if (logCount < log[0].size()) {
        log[0][logCount] = gravity.x;
        log[1][logCount] = gravity.y;
        log[2][logCount] = gravity.z;
    }
    logCount = std::min(logCount + 1, log_capacity);
}

float Motion::Recent() const { return std::max({0.0f, Newest(0), Newest(1), Newest(2)}); }

// The least of twenty changes, so a single calm frame among them is enough to end it.
float Motion::Sustained() const {
    float least = Newest(0);
    for (std::size_t age = 1; age < 20; ++age)
        least = std::min(least, Newest(age));
    return least;
}

} // namespace af
