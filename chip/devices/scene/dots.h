#pragma once
// The dots of a projector beside the cameras. No real pattern is at hand: these lie at random.

#include <array>
#include <functional>

namespace chip {

class Lamp;

/// Where something stands on the device, in metres: to the right and down, as its cameras see it.
struct Mount {
    float x = 0, y = 0;
};

struct Dots {
    Mount place = {.x = -0.025f};
    /// Two groups of dots, which shine alone or together. Null: dark.
    std::array<const Lamp*, 2> groups = {};
    /// Of the projector. Warmth spreads the dots. Null: it is as warm as a room.
    std::function<double()> celsius;

    static constexpr double room_celsius = 25, spread_a_degree = 5e-5; // stand-ins
    float spread() const {
        const double warmth = celsius ? celsius() - room_celsius : 0;
        return static_cast<float>(1 + spread_a_degree * warmth);
    }
};

/// What a group sends in a direction, from 0 to 1. Directions are tangents from straight ahead.
float dot_light(std::size_t group, float x, float y);
inline constexpr float dot_radius = 0.0036f;
/// Over many dots.
inline constexpr float mean_dot_light = 0.11f;

} // namespace chip
