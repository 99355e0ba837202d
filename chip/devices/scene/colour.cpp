#include "chip/devices/scene/colour.h"

#include <array>
#include <cmath>

namespace chip {

namespace {

/// The white points in the bins of the colour histogram, with 8 fraction bits.
constexpr struct {
    double x, y, kelvin;
} white_locus[] = {{5809, 4795, 2500}, {5386, 4795, 2762}, {4808, 4803, 3192}, {4255, 4808, 3721},
                   {3768, 4808, 4327}, {3364, 4803, 4997}, {3028, 4800, 5724}, {2757, 4797, 6500}};

// The histogram's default plane: the logarithms of red and blue over luma, 32 units an octave,
// rotated, scaled and moved.
constexpr double plane_cosine = 2213 / 4096.0, plane_sine = 3446 / 4096.0, units_an_octave = 32;
constexpr double plane_scale_x = 0.25, plane_scale_y = 1, plane_border = 16;
constexpr double plane_offset_x = 28592 / 256.0, plane_offset_y = 16989 / 256.0;
constexpr double luma_red = 989, luma_green = 2994, luma_blue = 113;

using Matrix = std::array<std::array<double, 3>, 3>;

/// From the sensor's balanced colours to linear sRGB, at 4,000 K.
constexpr Matrix correction = {{{6590, -2547, 52}, {-1093, 6293, -1104}, {58, -2328, 6366}}};

/// The inverse of the correction, scaled so that each row sums to 1.
constexpr auto channel_mixing = [] {
    std::array<Rgb, 3> rows;
    const auto cofactor = [](std::size_t row, std::size_t column) {
        const auto at = [&](std::size_t down, std::size_t across) {
            return correction[(row + down) % 3][(column + across) % 3];
        };
        return at(1, 1) * at(2, 2) - at(1, 2) * at(2, 1);
    };
    for (std::size_t row = 0; row < 3; ++row) {
        const double sum = cofactor(0, row) + cofactor(1, row) + cofactor(2, row);
        const auto share = [&](std::size_t of) {
            return static_cast<float>(cofactor(of, row) / sum);
        };
        rows[row] = {share(0), share(1), share(2)};
    }
    return rows;
}();

} // namespace

/// Linear in mired between the locus's points, and beyond its ends.
Rgb sensor_white(double kelvin) {
    const auto* cooler = &white_locus[1];
    while (cooler->kelvin < kelvin && cooler + 1 != std::end(white_locus))
        ++cooler;
    const auto* const warmer = cooler - 1;
    const double part =
        (1 / kelvin - 1 / warmer->kelvin) / (1 / cooler->kelvin - 1 / warmer->kelvin);
    const double x = std::lerp(warmer->x, cooler->x, part) / 256;
    const double y = std::lerp(warmer->y, cooler->y, part) / 256;

    const double p = (x + plane_border) / plane_scale_x - plane_offset_x;
    const double q = (y + plane_border) / plane_scale_y - plane_offset_y;
    const double red = std::exp2((p * plane_cosine + q * plane_sine) / units_an_octave);
    const double blue = std::exp2((q * plane_cosine - p * plane_sine) / units_an_octave);
    const double green =
        (luma_red + luma_green + luma_blue - red * luma_red - blue * luma_blue) / luma_green;
    return {static_cast<float>(red / green), 1, static_cast<float>(blue / green)};
}

Rgb sensor_colour(Rgb linear) {
    const auto channel = [linear](std::size_t row) {
        const Rgb parts = channel_mixing[row] * linear;
        return parts.r + parts.g + parts.b;
    };
    return {channel(0), channel(1), channel(2)};
}

Rgb linear_colour(unsigned red, unsigned green, unsigned blue) {
    const auto decode = [](unsigned code) {
        const double value = code / 255.0;
        return static_cast<float>(value <= 0.04045 ? value / 12.92
                                                   : std::pow((value + 0.055) / 1.055, 2.4));
    };
    return {decode(red), decode(green), decode(blue)};
}

} // namespace chip
