#pragma once
// How a person moves the device. These are synthetic: sums of waves with the rates and sizes that
// people and vehicles have. A seed stands for one person, or one vehicle, on one day.

#include "chip/surroundings/surroundings.h"

namespace chip {

struct Gait {
    double cadence; ///< steps a second
    double bounce;  ///< the vertical peak at that rate, in g
    std::uint64_t seed;

    static Gait strolling(std::uint64_t seed);
    static Gait walking(std::uint64_t seed);
    static Gait running(std::uint64_t seed);
};

/// So many steps, which climb by `rise` metres. Answers the time at which they end.
double go(Surroundings& world, double start, unsigned steps, const Gait& gait, double rise = 0);

/// Whether the device is fixed to the vehicle, or is on its owner.
enum class Carried { mounted, on_the_body };
void cycle(Surroundings& world, double start, double duration, Carried carried, std::uint64_t seed);
void drive(Surroundings& world, double start, double duration, Carried carried, std::uint64_t seed);

/// In the hand of somebody who sits or stands.
void hold(Surroundings& world, double start, double duration, std::uint64_t seed);
/// Handled without any rhythm.
void fidget(Surroundings& world, double start, double duration, std::uint64_t seed);
/// Turned every way.
void tumble(Surroundings& world, double start, double duration, std::uint64_t seed);
/// No hand is quite still. Without this, an even turn looks like a gyroscope's bias.
void tremble(Surroundings& world, double start, double duration, std::uint64_t seed);

/// Within half a second, from face up to one of the ways in which a device is carried: with one of
/// its axes about vertical.
void stow(Surroundings& world, double start, std::uint64_t seed);

} // namespace chip
