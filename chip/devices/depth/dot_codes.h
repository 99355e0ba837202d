#pragma once
// The form in which the depth engine compares pictures: 4 bits a pixel, each against its
// surroundings, so that neither a surface's colour nor its distance counts. References of the
// projector's dots are recorded in the same form.

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace chip::depth {

template <typename Sample>
struct Picture {
    int width = 0, height = 0;
    std::vector<Sample> samples = std::vector<Sample>(static_cast<std::size_t>(width) * height);

    Sample* row(int y) { return samples.data() + static_cast<std::size_t>(y) * width; }
    const Sample* row(int y) const { return samples.data() + static_cast<std::size_t>(y) * width; }
};
using Light = Picture<std::uint16_t>; ///< of any unit
using Codes = Picture<std::uint8_t>;  ///< of 4 bits

/// How a picture's pixels lie in another: pixel n is at first + n * step there, where pixel 0 is
/// at 0. What lies beyond the edges looks like them.
struct Sampling {
    double first_x = 0, first_y = 0, step_x = 1, step_y = 1;

    /// Samples a whole picture that gets so many times larger.
    static constexpr Sampling scaled(double by) {
        return {(1 / by - 1) / 2, (1 / by - 1) / 2, 1 / by, 1 / by};
    }
};
Light resampled(const Light& picture, int width, int height, const Sampling& at);

Codes against_surroundings(const Light& picture);

// In memory two pixels share a byte, the left one in its low half, and no row is padded.
std::vector<std::byte> packed(const Codes& codes);
void unpack(std::span<const std::byte> row, std::uint8_t* codes);
void pack(const std::uint8_t* codes, std::span<std::byte> row);

// Or they lie in tiles, one behind the other from left to right and then down, and each packed like
// a picture. Only whole tiles do.
constexpr int tile_size = 16;
constexpr std::size_t tiled_size(int width, int height) {
    constexpr int bytes = tile_size * tile_size / 2;
    return static_cast<std::size_t>(width / tile_size) * (height / tile_size) * bytes;
}
std::vector<std::byte> tiled(const Codes& codes);
Codes from_tiles(std::span<const std::byte> tiles, int width, int height);

} // namespace chip::depth
