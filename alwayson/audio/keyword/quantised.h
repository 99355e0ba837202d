#pragma once
// The arithmetic of the 8-bit layers, where the network spends its time. Lengths are multiples
// of 16.

#include "alwayson/audio/dsp/lanes.h"

#include <algorithm>
#include <bit>

namespace nde {

/// The low byte of each value times 255, rounded to even, less 128. The padding stands for 0.
inline void quantise(const float* x, std::uint32_t count, std::int8_t* bytes,
                     std::uint32_t length) {
    using Bytes16 = std::uint8_t __attribute__((vector_size(16)));
    // Adding 1.5 × 2^23 rounds to an integer, which then stands in the low bits.
    const auto four = [](const float* from) {
        return std::bit_cast<Bytes16>(dsp::load(from) * 255 + 12582912);
    };
    const auto even = [](Bytes16 a, Bytes16 b) {
        return __builtin_shufflevector(a, b, 0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28,
                                       30);
    };
    const auto sixteen = [&](const float* from) {
        return even(even(four(from), four(from + 4)), even(four(from + 8), four(from + 12))) ^ 128;
    };
    std::uint32_t i = 0;
    for (; i + 16 <= count; i += 16)
        dsp::store(bytes + i, sixteen(x + i));
    if (i == length) return;
    float rest[16] = {};
    std::copy(x + i, x + count, rest);
    dsp::store(bytes + i, sixteen(rest));
}

/// The products of one to four consecutive rows with a vector.
inline dsp::IntLanes row_products(const std::int8_t* weights, std::uint32_t rows,
                                  const std::int8_t* bytes, std::uint32_t length) {
#ifdef __aarch64__
    const std::int8_t* row[4];
    int32x4_t sums[4];
#pragma GCC unroll 4
    for (std::uint32_t r = 0; r < 4; ++r) {
        row[r] = weights + std::min(r, rows - 1) * length;
        sums[r] = vdupq_n_s32(0);
    }
#pragma GCC unroll 2
    for (std::size_t k = 0; k != length; k += 16) {
        const int8x16_t u = vld1q_s8(bytes + k);
#pragma GCC unroll 4
        for (unsigned r = 0; r < 4; ++r) {
            const int8x16_t w = vld1q_s8(row[r] + k);
            sums[r] = vpadalq_s16(sums[r], vmull_s8(vget_low_s8(w), vget_low_s8(u)));
            sums[r] = vpadalq_s16(sums[r], vmull_high_s8(w, u));
        }
    }
    return std::bit_cast<dsp::IntLanes>(
        vpaddq_s32(vpaddq_s32(sums[0], sums[1]), vpaddq_s32(sums[2], sums[3])));
#else
    dsp::IntLanes sums{};
    for (std::uint32_t r = 0; r < rows; ++r) {
        std::int32_t sum = 0;
        for (std::uint32_t k = 0; k < length; ++k)
            sum += weights[r * length + k] * bytes[k];
        sums[r] = sum;
    }
    return sums;
#endif
}

} // namespace nde
