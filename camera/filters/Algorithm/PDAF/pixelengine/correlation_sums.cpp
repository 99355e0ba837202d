/*
 * Adds up, for each of several neighbouring places of b, the sums of both rows, of their squares
 * and of their products. sum_chunk goes sample by sample and leaves out pairs with an invalid
 * half. sum_chunk_vector takes eight samples at a time, but hands the whole chunk to sum_chunk
 * once it finds an invalid one. Neither keeps state between calls.
 */
#include "camera/filters/Algorithm/PDAF/pixelengine/correlation.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/vectors.h"

#include <array>

namespace PDAF::PixelEngine {
namespace {

using Samples = const std::uint16_t*;

CorrelationRecord::Sums sum_place(Samples a, Samples b, std::uint32_t count) {
    std::uint64_t sum[5] = {};
    for (std::uint32_t i = 0; i < count; ++i) {
        const std::uint32_t x = a[i], y = b[i];
        // What passes has 12 bits, so a product stays below 2^24 and fits the 32 bits it is
        // computed in.
        if (x == invalid || y == invalid) continue;
        sum[0] += x;
        sum[1] += x * x;
        sum[2] += y;
        sum[3] += x * y;
        sum[4] += y * y;
    }
    return {float(sum[0]), float(sum[1]), float(sum[2]), float(sum[3]), float(sum[4])};
}

/// With so many places of `b` that follow each other.
template <int places>
std::array<std::uint64_t, places> products(Samples a, Samples b, std::uint32_t count) {
    // In both branches a 32-bit lane takes one product per 8 samples. 256 * 4095 * 4095 =
    // 4292870400 still fits below 2^32, so count may go up to 2048.
    std::array<std::uint64_t, places> all = {};
#ifdef __aarch64__
    uint32x4_t low[places] = {}, high[places] = {};
    for (std::uint32_t i = 0; i < count; i += 8) {
        const uint16x8_t x = vld1q_u16(a + i);
#pragma GCC unroll 4
        for (int k = 0; k < places; ++k) {
            const uint16x8_t y = vld1q_u16(b + i + k);
            low[k] = vmlal_u16(low[k], vget_low_u16(x), vget_low_u16(y));
            high[k] = vmlal_high_u16(high[k], x, y);
        }
    }
#pragma GCC unroll 4
    for (int k = 0; k < places; ++k)
        all[k] = vaddlvq_u32(low[k]) + vaddlvq_u32(high[k]);
#else
    using Wide = std::uint32_t __attribute__((vector_size(32)));
    for (int k = 0; k < places; ++k) {
        Wide sum = {};
        for (std::uint32_t i = 0; i < count; i += 8)
            sum += __builtin_convertvector(load(a + i), Wide) *
                   __builtin_convertvector(load(b + i + k), Wide);
        for (int lane = 0; lane < 8; ++lane)
            all[k] += sum[lane];
    }
#endif
    return all;
}

bool has_invalid(Samples from, std::uint32_t count) {
    Words found = {};
    // Whole vectors are loaded: a count of 68 reads 72 samples, and the row must be readable that
    // far.
    for (std::uint32_t i = 0; i < count; i += 8)
        found |= Words(load(from + i) == std::uint16_t{invalid});
    return total(found & 1) != 0;
}

} // namespace

void sum_chunk(Samples a, Samples b, std::uint32_t count, int shifts, CorrelationRecord::Sums* to) {
    for (int s = 0; s < shifts; ++s)
        to[s] = sum_place(a, b + s, count);
}

/// Only the products depend on the place: the other sums lose one sample and gain another.
void sum_chunk_vector(Samples a, Samples b, std::uint32_t count, int shifts,
                      CorrelationRecord::Sums* to) {
    // The sliding sums below have no way to skip a sample. b is tested further than a because the
    // later places reach there.
    if (has_invalid(a, count) || has_invalid(b, count + static_cast<std::uint32_t>(shifts)))
        return sum_chunk(a, b, count, shifts, to);
    Moments ofA, ofB;
    for (std::uint32_t i = 0; i < count; i += 8) {
        ofA.add(load(a + i));
        ofB.add(load(b + i));
    }
    const auto sumA = static_cast<float>(ofA.sum()), squaresA = static_cast<float>(ofA.squares());
    std::uint64_t sumB = ofB.sum(), squaresB = ofB.squares();
    constexpr int places = 4;
    for (int s = 0; s < shifts; s += places) {
        const auto product = products<places>(a, b + s, count);
        for (int k = s; k < s + places; ++k) {
            to[k] = {sumA, squaresA, float(sumB), float(product[k - s]), float(squaresB)};
            // Unsigned differences may wrap, and the addition wraps them back: 100 with 10 lost
            // and 7 gained gives 97.
            const std::uint64_t lost = b[k], gained = b[count + static_cast<std::uint32_t>(k)];
            sumB += gained - lost;
            squaresB += gained * gained - lost * lost;
        }
    }
}

} // namespace PDAF::PixelEngine
