/*
 * Holds the arithmetic on samples that choices between predictions rest on: blending two
 * predictions, measuring how far two blocks are apart, and measuring how busy one is. satd passes
 * each 4 by 4 difference through hadamard, while the others work alone. Apart from Statistics,
 * nothing here keeps state.
 */
#include "chip/devices/encoder/coding/macroblock.h"

#include <algorithm>
#include <cstdlib>

namespace chip::video {

void Statistics::count(bool is_intra, bool is_skipped, std::uint32_t satd) {
    ++(is_intra ? intra : inter);
    (is_intra ? intra_satd : inter_satd) += satd;
    // Skipped macroblocks have already been counted as intra or inter, so the skipped numbers are
    // a part of those and not an addition.
    if (!is_skipped) return;
    ++skipped;
    skipped_satd += satd;
}

Samples mix(const Samples& a, const Reference& of_a, const Samples& b, const Reference& of_b,
            const std::array<int, Samples::planes>& shifts) {
    Samples mixed;
    for (int plane = 0; plane < Samples::planes; ++plane) {
        const int shift = shifts[plane];
        // The 1 rounds the halving. With shift 0, weights of 1 and no offsets, 10 and 13 give (23
        // + 1) >> 1 = 12.
        const int offset = (of_a.offset[plane] + of_b.offset[plane] + 1) * (1 << shift);
        const int count = Samples::side(plane) * Samples::side(plane);
        for (int i = Samples::start(plane); i < Samples::start(plane) + count; ++i)
            mixed.all[i] = clip_sample(
                (a.all[i] * of_a.weight[plane] + b.all[i] * of_b.weight[plane] + offset) >>
                (shift + 1));
    }
    return mixed;
}

// Rows first, then columns, in place and without scaling: sixteen ones become a 16 in front and
// zeros.
void hadamard(std::array<int, 16>& block) {
    const auto pass = [](int* v, int step) {
        const int outer = v[0] + v[3 * step], inner = v[step] + v[2 * step];
        const int outer_gap = v[0] - v[3 * step], inner_gap = v[step] - v[2 * step];
        v[0] = outer + inner;
        v[step] = outer_gap + inner_gap;
        v[2 * step] = outer - inner;
        v[3 * step] = outer_gap - inner_gap;
    };
    for (int i = 0; i < 4; ++i)
        pass(&block[4 * i], 1);
    for (int i = 0; i < 4; ++i)
        pass(&block[i], 4);
}

// The area is covered in steps of 4, so `side` should be a multiple of it. A difference of 1
// throughout one 4 by 4 block sums to 16 and returns 8.
std::uint32_t satd(const Samples& a, const Samples& b, int x, int y, int side) {
    std::uint32_t sum = 0;
    for (int top = y; top < y + side; top += 4)
        for (int left = x; left < x + side; left += 4) {
            const std::uint8_t *from = &a.at(0, left, top), *to = &b.at(0, left, top);
            std::array<int, 16> block;
            for (int i = 0; i < 16; ++i)
                block[i] = from[i / 4 * 16 + i % 4] - to[i / 4 * 16 + i % 4];
            hadamard(block);
            for (const int value : block)
                sum += std::abs(value);
        }
    return sum / 2;
}

std::uint32_t variance(const Samples& samples) {
    std::uint32_t sum = 0, squares = 0;
    for (const std::uint32_t sample : std::span(samples.all).first<256>()) {
        sum += sample;
        squares += sample * sample;
    }
    // Unsigned 32 bits suffice: the sum is at most 256 * 255 = 65280, whose square is just below
    // 2^32. The difference can't go below zero, as the squares add up to at least sum * sum / 256.
    return (squares - sum * sum / 256) / 256;
}

bool any(std::span<const std::int16_t> levels) {
    return std::ranges::any_of(levels, [](std::int16_t level) { return level != 0; });
}

} // namespace chip::video
