#pragma once
// Pictures for people to look at.

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

namespace chip {

using Rgb8 = std::array<std::uint8_t, 3>;

/// The bytes of a PNG file. It isn't compressed.
std::vector<std::byte> png_of(std::uint32_t width, std::uint32_t height,
                              const std::function<Rgb8(std::uint32_t x, std::uint32_t y)>& pixel);

} // namespace chip
