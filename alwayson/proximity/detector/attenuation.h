#pragma once
// How much signal an object returns for each percent of its reflectance, by its distance.

#include <algorithm>
#include <iterator>

namespace quenti {

struct AttenuationPoint {
    float distance;
    float rows[2];
};
/// Nothing changes below 9 mm.
inline constexpr AttenuationPoint attenuation_table[] = {
    {9, {126.281f, 132.539f}}, {10, {114.033f, 132.539f}}, {15, {57.102f, 65.164f}},
    {20, {33.737f, 35.725f}},  {25, {22.412f, 25.511f}},   {30, {15.971f, 17.742f}},
    {35, {11.396f, 12.997f}},  {40, {9.197f, 9.894f}},     {45, {7.145f, 8.201f}},
    {50, {5.987f, 6.451f}},    {55, {4.921f, 5.46f}},      {60, {4.046f, 4.561f}},
    {65, {3.44f, 3.834f}},     {70, {3.013f, 3.392f}},     {75, {2.534f, 2.956f}},
    {80, {2.221f, 2.549f}},    {85, {1.998f, 2.204f}},     {90, {1.753f, 2.005f}},
    {95, {1.572f, 1.771f}},    {100, {1.356f, 1.602f}},    {110, {1.107f, 1.251f}},
    {120, {0.845f, 1.064f}},   {130, {0.745f, 0.883f}},    {140, {0.588f, 0.734f}},
    {150, {0.473f, 0.615f}},   {160, {0.393f, 0.494f}},    {170, {0.31f, 0.418f}},
    {180, {0.257f, 0.368f}},   {190, {0.253f, 0.301f}},    {200, {0.168f, 0.264f}},
};

/// Linear between the table's points, and level beyond its ends.
constexpr float attenuation(float millimetres, int row = 1) {
    const auto* const after = std::ranges::find_if(
        attenuation_table, [=](const auto& point) { return point.distance > millimetres; });
    if (after == std::begin(attenuation_table)) return after->rows[row];
    const AttenuationPoint& before = after[-1];
    if (after == std::end(attenuation_table)) return before.rows[row];
    return before.rows[row] + (after->rows[row] - before.rows[row]) *
                                  (millimetres - before.distance) /
                                  (after->distance - before.distance);
}

} // namespace quenti
