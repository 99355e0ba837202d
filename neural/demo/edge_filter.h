#pragma once
// A network of three layers that finds the edges in a grey picture, and a picture for it.

#include "chip/host/neural/network.h"

#include <span>

namespace neural::demo {

inline constexpr std::uint32_t width = 256, height = 192;

/// |Sobel x| + |Sobel y|, and of that the largest in each two by two pixels.
chip::Network edge_filter();
/// A disc, a frame and a triangle before a slope.
void paint(std::span<std::byte> picture);
/// One pixel of the filter's result, worked out directly.
int edge_at(std::span<const std::byte> picture, int x, int y);

} // namespace neural::demo
