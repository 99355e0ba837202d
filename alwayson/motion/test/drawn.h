/*
 * Draws a random vector of the given deviation as the motion code's own type.
 */
#pragma once

#include "alwayson/motion/core/geometry.h"
#include "chip/surroundings/noise.h"

inline VQVector drawn(chip::Noise& noise, double deviation) {
    const auto [x, y, z] = noise.vector(deviation);
    return {static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)};
}
