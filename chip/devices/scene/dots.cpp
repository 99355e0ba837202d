/*
 * Puts one dot of each group at a pseudo-random spot in every square of a grid, and finds the
 * light in a direction from the squares around it. No dot is stored: a hash of group, column and
 * row gives dot() and light() the same spot. The constructor takes in warmth and turn once, so a
 * later change needs a new pattern.
 */
#include "chip/devices/scene/dots.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

namespace chip {

namespace {

// light() looks at two squares each way, which is enough only while a dot reaches less than half a
// square.
static_assert(DotPattern::radius < DotPattern::pitch / 2);

std::uint32_t scramble(std::size_t group, std::int32_t column, std::int32_t row) {
    std::uint32_t hash = static_cast<std::uint32_t>(column) * 0x9E3779B1 ^
                         static_cast<std::uint32_t>(row) * 0x85EBCA77 ^
                         (static_cast<std::uint32_t>(group) + 1) * 0xC2B2AE3D;
    hash = (hash ^ hash >> 15) * 0x2C1B3C6D;
    hash = (hash ^ hash >> 12) * 0x297A2D39;
    return hash ^ hash >> 15;
}

} // namespace

DotPattern::DotPattern(const Dots& dots) {
    constexpr double spread_a_degree = 5e-5; // a stand-in
    const double warmth = dots.celsius ? dots.celsius() - dots.room_celsius : 0;
    spread_ = static_cast<float>(1 + spread_a_degree * warmth);
    const Vector3 axes[] = {dots.turn(x_axis), dots.turn(y_axis), dots.turn(z_axis)};
    for (int i = 0; i < 3; ++i) {
        turned_[i][0] = static_cast<float>(axes[i].x);
        turned_[i][1] = static_cast<float>(axes[i].y);
        turned_[i][2] = static_cast<float>(axes[i].z);
    }
}

DotPattern::Direction DotPattern::dot(std::size_t group, int column, int row) const {
    const std::uint32_t place = scramble(group, column, row);
    const auto along = [&](int square, std::uint32_t share) {
        // The share is a fraction below 1: column 2 with 0x8000 lies at 2.5 squares, or 0.0275
        // before the spread.
        return (static_cast<float>(square) + static_cast<float>(share) / 0x10000) * pitch * spread_;
    };
    return {along(column, place & 0xFFFF), along(row, place >> 16)};
}

float DotPattern::light(std::size_t group, float x, float y) const {
    const auto along = [&](const float(&axis)[3]) { return axis[0] * x + axis[1] * y + axis[2]; };
    // Dividing by the part along the projector's own axis ahead makes a tangent again; spread and
    // pitch then turn it into squares, undoing dot().
    const float per_pitch = 1 / (along(turned_[2]) * spread_ * pitch);
    const float across = along(turned_[0]) * per_pitch, down = along(turned_[1]) * per_pitch;
    x = across;
    y = down;
    // At 3.2 this gives squares 2 and 3. Square 4 begins 0.8 away, beyond a dot's reach of about
    // 0.33.
    const float left = std::floor(x - 0.5f), top = std::floor(y - 0.5f);
    float light = 0;
    for (int i = 0; i < 4; ++i) {
        const float column = left + static_cast<float>(i % 2),
                    row = top + static_cast<float>(i / 2);
        const std::uint32_t place =
            scramble(group, static_cast<std::int32_t>(column), static_cast<std::int32_t>(row));
        const float dx = column + static_cast<float>(place & 0xFFFF) / 0x10000 - x;
        const float dy = row + static_cast<float>(place >> 16) / 0x10000 - y;
        constexpr float per_radius_squared =
            pitch * pitch / (DotPattern::radius * DotPattern::radius);
        // Full at the centre and 0 at the radius; halfway out, 0.75 squared leaves about 0.56.
        const float left_over = 1 - (dx * dx + dy * dy) * per_radius_squared;
        if (left_over > 0) light += left_over * left_over;
    }
    return std::min(light, 1.0f);
}

} // namespace chip
