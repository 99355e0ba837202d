#include "camera/drivers/Algorithm/3A/exposure/Thumbnail.h"

namespace aaa::exposure {

void Motion::computeMotionParameters(const Thumbnail& picture, u16 age) {
    if (!picture) return;
    newer_ = !newer_;
    Picture& current = pictures_[newer_];
    for (int row = 0; row < Thumbnail::rows; ++row)
        for (int column = 0; column < Thumbnail::columns; ++column)
            current[row][column] = picture.at(row, column);

    const Shift shift = age != 0 ? computeLKOF(pictures_[!newer_], current) : Shift{};
    const float frames = float(std::max(age - std::exchange(lastMotionAge, age), 1));
    motionParam0 = saturate<s32>(std::round(shift.x / frames * 256));
    motionParam1 = saturate<s32>(std::round(shift.y / frames * 256));
}

/// Lucas and Kanade's method for one shift of the whole picture, each axis by itself.
///
/// Shifting the previous picture mixes four of its neighbouring samples, so each refinement needs
/// only how the gradients correlate with the nine neighbours. One pass finds those sums.
Shift Motion::computeLKOF(const Picture& previous, const Picture& current) {
    struct Sums {
        s64 energy = 0, withPrevious[3][3] = {};
    } across, down;
    for (int y = 2; y < Thumbnail::rows - 2; ++y)
        for (int x = 2; x < Thumbnail::columns - 2; ++x) {
            // Twelve times the derivatives.
            const auto& c = current;
            const s64 slopeX = c[y][x - 2] - c[y][x + 2] + 8 * (c[y][x + 1] - c[y][x - 1]);
            const s64 slopeY = c[y - 2][x] - c[y + 2][x] + 8 * (c[y + 1][x] - c[y - 1][x]);
            across.energy += slopeX * slopeX;
            down.energy += slopeY * slopeY;
#pragma GCC unroll 9
            for (int i = 0; i < 9; ++i) {
                const s32 difference = previous[y + i / 3 - 1][x + i % 3 - 1] - c[y][x];
                across.withPrevious[i / 3][i % 3] += slopeX * difference;
                down.withPrevious[i / 3][i % 3] += slopeY * difference;
            }
        }

    const auto missing = [](const Sums& sums, Shift shift) {
        const int row = shift.y > 0 ? 0 : 2, column = shift.x > 0 ? 0 : 2;
        const float x = std::abs(shift.x), y = std::abs(shift.y);
        const auto along = [&](const s64* line) {
            return float(line[1]) * (1 - x) + float(line[column]) * x;
        };
        const float error =
            along(sums.withPrevious[1]) * (1 - y) + along(sums.withPrevious[row]) * y;
        return quotient(12 * error, float(sums.energy));
    };
    constexpr int refinements = 5;
    Shift shift;
    for (int step = 0; step <= refinements && std::abs(shift.x) < 1 && std::abs(shift.y) < 1;
         ++step)
        shift = {shift.x + missing(across, shift), shift.y + missing(down, shift)};
    return shift;
}

} // namespace aaa::exposure
