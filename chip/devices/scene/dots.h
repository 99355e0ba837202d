#pragma once
// The dots of a projector beside the cameras. No real pattern is at hand: these lie at random.

#include "chip/surroundings/geometry.h"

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
    /// How far the projector has turned since its factory. The axes are those of the cameras' view:
    /// to the right, down and ahead.
    Rotation turn;
    /// How warm the projector is, which spreads the dots. Null: as warm as a room.
    std::function<double()> celsius;
    static constexpr double room_celsius = 25;
};

/// The dots as a projector shows them now.
class DotPattern {
  public:
    explicit DotPattern(const Dots& dots);
    /// What a group sends in a direction, from 0 to 1. Directions are tangents from straight ahead.
    float light(std::size_t group, float x, float y) const;

    /// Each square of the view has one dot of each group, anywhere in it.
    static constexpr float pitch = 0.011f;
    struct Direction {
        float x, y;
    };
    /// Where a square's dot is, as long as the projector hasn't turned.
    Direction dot(std::size_t group, int column, int row) const;

    static constexpr float radius = 0.0036f;
    static constexpr float mean_light = 0.11f; ///< of many dots

  private:
    float spread_;
    float turned_[3][3]; ///< the projector's axes
};

} // namespace chip
