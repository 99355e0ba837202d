#pragma once
// What lies between the scene and a camera's pixels. All figures are placeholders.

#include "chip/devices/scene/colour.h"
#include "chip/devices/scene/dots.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numbers>

namespace chip {

/// The model of an actuator tells where its lens is.
class Lens {
  public:
    virtual ~Lens() = default;
    /// One over the distance in metres that is sharp, as a mean over these ticks; 0 is infinity.
    virtual double dioptres(std::uint64_t from, std::uint64_t until) const = 0;
    /// How far it stands off the middle of the array, in focal lengths.
    struct Shift {
        double right = 0, down = 0; ///< as the picture has them
    };
    virtual Shift shift(std::uint64_t) const { return {}; }
};

struct Optics {
    /// The tangent of half the angle that the array's width covers.
    float field = 0.696f;
    /// The aperture's diameter in metres.
    float aperture = 0.0024f;
    /// At 1, a grey of 18 % under 3,021 lux reaches 200 of 1,024 in 10 ms, in green.
    float sensitivity = 1;
    /// How this module differs from the typical one.
    Rgb tint = grey(1);
    /// A corner gets 1 / (1 + vignetting) of the centre's light.
    Rgb vignetting = {1.2f, 1.0f, 0.9f};
    /// That holds at 4,000 K. Red loses so much more for each mired that the light is warmer, since
    /// the infrared filter cuts earlier for slanting rays.
    float red_vignetting_by_mired = 0.0005f;
    /// Per cent at a corner; it grows with the square of the distance from the centre. What belongs
    /// at a radius r lies at r / (1 + distortion / 100).
    float distortion = 0;
    /// Null: everything is sharp.
    const Lens* lens = nullptr;
    /// A surface is seen so much aside, over its distance.
    Mount place = {};
    bool is_monochrome = false; ///< all its pixels see alike
    /// A finger lies on the lens, and lets through a little red light.
    bool covered = false;

    /// What is left of the light, by the square of the distance from the centre; a corner's is 1.
    constexpr Rgb shading(float radius_squared, float kelvin = 4000) const {
        const float warmth = red_vignetting_by_mired * (1e6f / kelvin - 250);
        const Rgb loss = grey(1) + vignetting * Rgb{1 + warmth, 1, 1} * radius_squared;
        return {1 / loss.r, 1 / loss.g, 1 / loss.b};
    }
    /// By how much the lens brings a point nearer that belongs at this radius; a corner's is 1.
    constexpr float distorted(float radius_squared) const {
        return 1 / (1 + distortion / 100 * radius_squared);
    }
    /// And how much further out a point belongs that lies at this one.
    float straightened(float radius_squared) const {
        return 2 / (1 + std::sqrt(std::max(1 - distortion / 25 * radius_squared, 0.0f)));
    }
    /// The angle across a point's blur circle, by the thin-lens equation. It is negative while the
    /// lens is too far out.
    float defocus(float metres, double dioptres) const {
        return aperture * (1 / metres - static_cast<float>(dioptres));
    }
};

/// What a blur circle leaves of a wave's contrast; both are angles. A Gaussian stands for the
/// circle.
inline float contrast_left(float blur, float period) {
    const float width = std::numbers::pi_v<float> * blur / (4 * period);
    return std::exp(-2 * width * width);
}

} // namespace chip
