#include "camera/filters/Algorithm/PDAF/pixelengine/correlation.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/vectors.h"

namespace PDAF::PixelEngine {
namespace {

using Samples = const std::uint16_t*;

CorrelationRecord::Sums sum_place(Samples a, Samples b, std::uint32_t count) {
    std::uint64_t sum[5] = {};
    for (std::uint32_t i = 0; i < count; ++i) {
        const std::uint32_t x = a[i], y = b[i];
        if (x == invalid || y == invalid) continue;
        sum[0] += x;
        sum[1] += x * x;
        sum[2] += y;
        sum[3] += x * y;
        sum[4] += y * y;
    }
    return {float(sum[0]), float(sum[1]), float(sum[2]), float(sum[3]), float(sum[4])};
}

std::uint64_t product(Samples a, Samples b, std::uint32_t count) {
#ifdef __aarch64__
    uint32x4_t low = {}, high = {};
    for (std::uint32_t i = 0; i < count; i += 8) {
        const uint16x8_t x = vld1q_u16(a + i), y = vld1q_u16(b + i);
        low = vmlal_u16(low, vget_low_u16(x), vget_low_u16(y));
        high = vmlal_high_u16(high, x, y);
    }
    return vaddlvq_u32(low) + vaddlvq_u32(high);
#else
    using Wide = std::uint32_t __attribute__((vector_size(32)));
    Wide sum = {};
    for (std::uint32_t i = 0; i < count; i += 8)
        sum +=
            __builtin_convertvector(load(a + i), Wide) * __builtin_convertvector(load(b + i), Wide);
    std::uint64_t all = 0;
    for (int lane = 0; lane < 8; ++lane)
        all += sum[lane];
    return all;
#endif
}

bool has_invalid(Samples from, std::uint32_t count) {
    Words found = {};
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
    if (has_invalid(a, count) || has_invalid(b, count + static_cast<std::uint32_t>(shifts)))
        return sum_chunk(a, b, count, shifts, to);
    std::uint64_t sumA = 0, sumB = 0;
    for (std::uint32_t i = 0; i < count; ++i) {
        sumA += a[i];
        sumB += b[i];
    }
    const std::uint64_t squaresA = product(a, a, count);
    std::uint64_t squaresB = product(b, b, count);
    for (int s = 0; s < shifts; ++s) {
        to[s] = {float(sumA), float(squaresA), float(sumB), float(product(a, b + s, count)),
                 float(squaresB)};
        const std::uint64_t lost = b[s], gained = b[count + static_cast<std::uint32_t>(s)];
        sumB += gained - lost;
        squaresB += gained * gained - lost * lost;
    }
}

} // namespace PDAF::PixelEngine
