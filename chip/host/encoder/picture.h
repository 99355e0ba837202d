#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace chip {

/// A 4:2:0 picture of even size: luma, Cb and Cr, one behind the other.
struct VideoPicture {
    VideoPicture() = default;
    VideoPicture(unsigned its_width, unsigned its_height)
        : width(its_width), height(its_height), samples(width * height * 3 / 2) {}

    unsigned width_of(unsigned plane) const { return plane == 0 ? width : width / 2; }
    unsigned height_of(unsigned plane) const { return plane == 0 ? height : height / 2; }
    std::span<const std::uint8_t> line(unsigned plane, unsigned y) const {
        return {&samples[start_of(plane, y)], width_of(plane)};
    }
    std::span<std::uint8_t> line(unsigned plane, unsigned y) {
        return {&samples[start_of(plane, y)], width_of(plane)};
    }
    bool operator==(const VideoPicture&) const = default;

    unsigned width = 0, height = 0;
    std::vector<std::uint8_t> samples;

  private:
    std::size_t start_of(unsigned plane, unsigned y) const {
        return (plane == 0 ? 0 : width * height / 4 * (3 + plane)) + y * width_of(plane);
    }
};

/// A picture of a steady clip: a still, textured sky over a landscape that drifts by, and the
/// picture's number. Clips differ in colour and texture.
VideoPicture numbered_picture(unsigned width, unsigned height, unsigned number, unsigned clip = 0);

/// The root of the mean squared difference of two pictures of one size.
double rms_error(const VideoPicture& a, const VideoPicture& b);

} // namespace chip
