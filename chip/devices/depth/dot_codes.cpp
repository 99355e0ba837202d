/*
 * Turns brightness pictures into 4-bit codes and moves such codes to and from their packed forms
 * in memory. A picture may first be resampled to another size; then each pixel is rated by how far
 * it stands out from the mean of its surroundings, in units of their deviation. Writing and
 * reading tiles go through one shared walk over the picture, so their orders agree. Nothing is
 * kept between calls.
 */
#include "chip/devices/depth/dot_codes.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace chip::depth {

namespace {

/// Four neighbours and their weights, which make a smooth curve through them.
struct Taps {
    std::array<int, 4> at;
    std::array<float, 4> weights;

    // A place exactly on a pixel gets the weights 0, 1, 0, 0 and so keeps that pixel's value;
    // halfway between two they are -0.0625, 0.5625, 0.5625, -0.0625. Indices beyond an edge are
    // clamped, which repeats the outermost pixel.
    Taps(double place, int size) {
        const double first = std::floor(place);
        const auto t = static_cast<float>(place - first);
        for (int i = 0; i < 4; ++i)
            at[i] = std::clamp(static_cast<int>(first) + i - 1, 0, size - 1);
        weights = {((-0.5f * t + 1) * t - 0.5f) * t, (1.5f * t - 2.5f) * t * t + 1,
                   ((-1.5f * t + 2) * t + 0.5f) * t, (0.5f * t - 0.5f) * t * t};
    }
};

constexpr int reach = 10; ///< of a pixel's surroundings, to each side

} // namespace

Light resampled(const Light& picture, int width, int height, const Sampling& at) {
    Light result{width, height};
    std::vector<Taps> columns;
    for (int x = 0; x < width; ++x)
        columns.emplace_back(at.first_x + x * at.step_x, picture.width);
    std::vector<float> line(picture.width);
    for (int y = 0; y < height; ++y) {
        const Taps rows(at.first_y + y * at.step_y, picture.height);
        std::array<const std::uint16_t*, 4> above;
        for (int i = 0; i < 4; ++i)
            above[i] = picture.row(rows.at[i]);
        for (int x = 0; x < picture.width; ++x) {
            float sum = 0;
            for (int i = 0; i < 4; ++i)
                sum += rows.weights[i] * above[i][x];
            line[x] = sum;
        }
        std::uint16_t* const out = result.row(y);
        for (int x = 0; x < width; ++x) {
            // The half makes the cast round to the nearest. The clamp is needed because the outer
            // weights are negative: beside a bright dot the sum can leave the range of 16 bits.
            float sum = 0.5f;
            for (int i = 0; i < 4; ++i)
                sum += columns[x].weights[i] * line[columns[x].at[i]];
            out[x] = static_cast<std::uint16_t>(std::clamp(sum, 0.0f, 65535.0f));
        }
    }
    return result;
}

Codes against_surroundings(const Light& picture) {
    // Weak contrast is noise: what is less than this and such a share of the mean fades.
    constexpr float least = 64, least_share = 0.01f;
    constexpr float middle = 2, steps_a_deviation = 5;
    const int width = picture.width, height = picture.height;
    Codes codes{width, height};
    // The sum of each column over the rows around.
    std::vector<std::uint32_t> sums(width);
    std::vector<std::uint64_t> squares(width);
    // Adds a row to the column sums or takes it out again. Negated unsigned values wrap, which
    // cancels out because a row leaves only after it has entered. Rows outside the picture count
    // in neither direction.
    const auto change = [&](int y, bool enters) {
        if (y < 0 || y >= height) return;
        const std::uint16_t* const row = picture.row(y);
        for (int x = 0; x < width; ++x) {
            const std::uint32_t value = row[x];
            const std::uint64_t square = std::uint64_t{value} * value;
            sums[x] += enters ? value : -value;
            squares[x] += enters ? square : -square;
        }
    };
    for (int y = 0; y < reach; ++y)
        change(y, true);
    for (int y = 0; y < height; ++y) {
        change(y + reach, true);
        change(y - reach - 1, false);
        // At the edges fewer pixels are averaged: 11 by 11 in the corner of a large picture, 21 by
        // 21 inside.
        const int rows = std::min(y + reach, height - 1) - std::max(y - reach, 0) + 1;
        const std::uint16_t* const row = picture.row(y);
        std::uint8_t* const out = codes.row(y);
        std::uint64_t sum = 0, square = 0;
        for (int x = 0; x < std::min(reach, width); ++x)
            sum += sums[x], square += squares[x];
        for (int x = 0; x < width; ++x) {
            if (x + reach < width) sum += sums[x + reach], square += squares[x + reach];
            if (x > reach) sum -= sums[x - reach - 1], square -= squares[x - reach - 1];
            const int columns = std::min(x + reach, width - 1) - std::max(x - reach, 0) + 1;
            const float share = 1 / static_cast<float>(rows * columns);
            const float mean = static_cast<float>(sum) * share;
            const float variance = static_cast<float>(square) * share - mean * mean;
            const float deviation =
                std::max(std::sqrt(std::max(variance, 0.0f)), least + least_share * mean);
            // In an even area with a mean of 1000 the deviation is held at 64 + 10 = 74. A pixel
            // at the mean gets 2, one 74 above it 7, and one 74 below would get -3 and ends at 0.
            const float code = middle + steps_a_deviation * (row[x] - mean) / deviation;
            out[x] = static_cast<std::uint8_t>(std::clamp(code + 0.5f, 0.0f, 15.0f));
        }
    }
    return codes;
}

// Codes 3 and 10 become 0xA3. Nothing is masked, so a code above 15 would spill into its
// neighbour.
void pack(const std::uint8_t* codes, std::span<std::byte> row) {
    for (std::byte& pair : row) {
        pair = static_cast<std::byte>(codes[0] | codes[1] << 4);
        codes += 2;
    }
}

void unpack(std::span<const std::byte> row, std::uint8_t* codes) {
    for (const std::byte pair : row) {
        *codes++ = static_cast<std::uint8_t>(pair) & 15;
        *codes++ = static_cast<std::uint8_t>(pair) >> 4;
    }
}

namespace {

/// Runs the action for each line of each tile, in their order.
void for_each_line(int width, int height, auto&& action) {
    for (int top = 0; top + tile_size <= height; top += tile_size)
        for (int left = 0; left + tile_size <= width; left += tile_size)
            for (int y = top; y < top + tile_size; ++y)
                action(left, y);
}

} // namespace

std::vector<std::byte> tiled(const Codes& codes) {
    std::vector<std::byte> tiles(tiled_size(codes.width, codes.height));
    std::span<std::byte> rest = tiles;
    for_each_line(codes.width, codes.height, [&](int x, int y) {
        pack(codes.row(y) + x, rest.first(tile_size / 2));
        rest = rest.subspan(tile_size / 2);
    });
    return tiles;
}

// The span must hold tiled_size bytes. A picture of 40 by 16 pixels has two tiles of 128 bytes;
// its last 8 columns are in no tile and stay 0.
Codes from_tiles(std::span<const std::byte> tiles, int width, int height) {
    Codes codes{width, height};
    for_each_line(width, height, [&](int x, int y) {
        unpack(tiles.first(tile_size / 2), codes.row(y) + x);
        tiles = tiles.subspan(tile_size / 2);
    });
    return codes;
}

std::vector<std::byte> packed(const Codes& codes) {
    std::vector<std::byte> result(codes.samples.size() / 2);
    pack(codes.samples.data(), result);
    return result;
}

} // namespace chip::depth
