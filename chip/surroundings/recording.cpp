/*
 * Makes a table of what sensors felt, either from a file's text or by sampling modelled movement a
 * hundred times a second, and gives the values at times between its rows. The lookup is a binary
 * search, so the rows must be in order of time; parse keeps the order of the file.
 */
#include "chip/surroundings/recording.h"

#include "chip/surroundings/activities.h"
#include "chip/surroundings/noise.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

namespace chip {

Recording Recording::parse(std::span<const std::byte> file) {
    // The extra zero ends the text, which strchr and strtod need.
    std::vector<char> text(file.size() + 1);
    std::ranges::transform(file, text.begin(), std::to_integer<char>);
    Recording recording;
    // Moving past a newline before reading skips the header, and ends the loop after the last row.
    for (char* rest = text.data(); (rest = std::strchr(rest, '\n')) && *++rest != 0;) {
        const auto next = [&rest] {
            const double value = std::strtod(rest, &rest);
            if (*rest == ',') ++rest;
            return value;
        };
        // Braces evaluate their parts from left to right, which keeps x, y and z in the file's
        // order.
        const auto vector = [&next] { return Vector3{next(), next(), next()}; };
        recording.rows.push_back({next(), {vector(), vector() * -1, vector()}});
    }
    return recording;
}

Recording Recording::modelled() {
    Surroundings world;
    // The three turns about each axis add up to zero, as in 60 - 120 + 60, so each axis begins
    // from rest at the same attitude.
    const struct {
        double from;
        const Vector3& axis;
        double degrees;
    } tilts[] = {{13, x_axis, 60},   {19.5, x_axis, -120}, {24.5, x_axis, 60},
                 {29.5, y_axis, 60}, {34.5, y_axis, -120}, {39.5, y_axis, 60},
                 {44.5, z_axis, 90}, {49.5, z_axis, -180}, {54.5, z_axis, 90}};
    for (const auto& [from, axis, degrees] : tilts)
        world.turn(from, 2, axis, degrees);
    hold(world, 13, 47, 25); // a hand as steady as the recorded one
    constexpr double spin = 65, spun = 9, turns = 1080;
    world.turn(spin, spun, z_axis, turns);
    world.add([](double time) {
        const double angle = turns * degree * ease(time, spin, spun);
        return Pose{.position = Vector3{std::cos(angle), std::sin(angle), 0} * 0.5};
    });
    world.world_field.follow(101, [](double time) {
        return Vector3{20, 30 * std::sin((time - 101) * 0.4), -40};
    });
    world.world_field.set(116, {20, 0, -40});

    Noise noise(1);
    Recording recording;
    for (double time = 0; time < 135; time += 0.01)
        recording.rows.push_back(
            {time,
             {world.rotation_rate(time) + noise.vector(0.1),
              world.acceleration(time) + noise.vector(0.003), world.magnetic_field(time)}});
    return recording;
}

Felt Recording::at(double time) const {
    // The first row later than `time`. The row before it is not later, so the divisor below is
    // above zero even where rows share a time. Between rows at 1.00 and 1.01, the time 1.004 gives
    // a share of 0.4.
    const auto after = std::ranges::upper_bound(rows, time, {}, &Row::time);
    if (after == rows.begin()) return after->felt;
    const Row& before = after[-1];
    if (after == rows.end()) return before.felt;
    const double share = (time - before.time) / (after->time - before.time);
    const auto between = [&](Vector3 Felt::*part) {
        return before.felt.*part + (after->felt.*part - before.felt.*part) * share;
    };
    return {between(&Felt::rotation_rate), between(&Felt::acceleration), between(&Felt::field)};
}

} // namespace chip
