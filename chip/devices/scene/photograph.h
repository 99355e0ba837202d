#pragma once
// A picture for a surface to show.

#include "chip/devices/scene/colour.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace chip {

class Photograph {
  public:
    /// `srgb` has three bytes a pixel, row after row.
    Photograph(std::uint32_t width, std::uint32_t height, std::span<const std::byte> srgb);
    /// From a binary PPM file of 8-bit samples. Null if it is anything else.
    static std::shared_ptr<const Photograph> read(std::span<const std::byte> ppm);

    /// The picture at one size. Its colours are the sensor's, with white balanced.
    struct Level {
        std::uint32_t width, height;
        std::vector<Rgb> pixels;

        /// From 0 to 1 both ways. Linear between the pixels' centres.
        Rgb at(float x, float y) const;
    };
    /// The one whose pixels are the largest that still show details of this share of the width.
    const Level& level(float detail) const;

  private:
    std::vector<Level> levels_; ///< each has half the size of the one before
};

} // namespace chip
