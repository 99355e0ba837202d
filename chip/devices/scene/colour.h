#pragma once
// How the sensors see colour. No measured response is at hand, so this one is a placeholder, made
// to agree with the firmware's default white balance: white lies on its locus, and its colour
// matrix undoes the mixing of the three channels.

namespace chip {

struct Rgb {
    float r = 0, g = 0, b = 0;

    constexpr Rgb operator+(Rgb it) const { return {r + it.r, g + it.g, b + it.b}; }
    constexpr Rgb operator*(Rgb it) const { return {r * it.r, g * it.g, b * it.b}; }
    constexpr Rgb operator*(float factor) const { return {r * factor, g * factor, b * factor}; }
};

constexpr Rgb grey(float level) { return {level, level, level}; }

/// What a sensor makes of white under a lamp of this colour temperature, with green at 1. The
/// inverses of red and blue are the white-balance gains.
Rgb sensor_white(double kelvin);

/// What a sensor makes of a linear sRGB colour once white is balanced. Grey stays as it is.
Rgb sensor_colour(Rgb linear);

/// From 8-bit sRGB.
Rgb linear_colour(unsigned red, unsigned green, unsigned blue);

} // namespace chip
