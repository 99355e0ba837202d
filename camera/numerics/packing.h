#pragma once
// How the weights of packed_products.h are laid out, for whoever makes them: tools and tests.

#include <algorithm>
#include <bit>

/// A matrix, row after row, as the product reads it. Returns the end of what is packed.
inline float* pack_rows(const float* weights, int rows, int depth, float* packed) {
    for (int row = 0; row < rows;) {
        const int left = rows - row, panel = std::min(8, 1 << (std::bit_width(unsigned(left)) - 1));
        int k = 0;
        const auto append = [&](int count) {
            for (int i = 0; i < panel; ++i)
                packed = std::copy_n(weights + (row + i) * depth + k, count, packed);
            k += count;
        };
        while (panel == 2 && depth - k >= 16)
            append(16);
        while (k < depth)
            append(1);
        row += panel;
    }
    return packed;
}

/// The weights of one input vector's outputs, as the dot products read them.
inline float* pack_outputs(const float* weights, int outputs, int inputs, float* packed) {
    for (int output = 0; output < outputs;) {
        const int left = outputs - output;
        const int block = left >= 16 ? 16 : left >= 8 ? 8 : left >= 4 ? 4 : left;
        int k = 0;
        const auto append = [&](int first, int last, int count) {
            for (int i = first; i < last; ++i)
                packed = std::copy_n(weights + (output + i) * inputs + k, count, packed);
        };
        while (k < inputs) {
            const int rest = inputs - k, tile = rest >= 4 ? 4 : rest >= 2 ? 2 : 1;
            if (block < 4) {
                append(0, block, tile);
                k += tile;
            } else if (block == 8 && tile == 4) {
                for (const int half : {0, 4}) {
                    for (int i = 0; i < 4; ++i, ++k)
                        append(half, half + 4, 1);
                    k -= 4;
                }
                k += 4;
            } else {
                append(0, block, 1);
                ++k;
            }
        }
        output += block;
    }
    return packed;
}
