#pragma once
// Inputs for the built-in networks, from the scene's surfaces. They stand for what the camera's
// filters cut out of its frames: sharp, evenly lit, and without the surfaces' textures.

#include "chip/devices/scene/scene.h"
#include "chip/host/neural/builtin/layouts.h"

namespace chip::builtin {

using Bytes = std::vector<std::byte>;

/// The part `view` of the scene, as one object of that input.
Bytes paint(const Surfaces& surfaces, const Area& view, const Tensor& input);
/// Where the surfaces are measured in the input's pixels.
Bytes paint(const Surfaces& surfaces, const Tensor& input);
/// As the attention filter does to its crops: a mean of 85 and a deviation of 34.
Bytes normalise(Bytes crop);

/// A card before a wall, in pixels.
Surfaces card_on_wall(float x, float y, float size, bool eyes_open = true);

} // namespace chip::builtin
