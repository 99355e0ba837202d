/*
 * Turns two bytes of memory into a float and back with integer arithmetic on the bits, copying
 * them so that the address needn't be aligned.
 */
#pragma once
// IEEE 754 half floats in memory, converted alike on every processor.

#include <bit>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace chip::layer {

inline float read_half(const std::byte* from) {
    std::uint16_t bits;
    std::memcpy(&bits, from, sizeof(bits));
    const std::uint32_t rest = bits & 0x7fffu;
    // Below 0x400 there is no leading one. Otherwise the exponent moves up by 112: 0x3c00 becomes
    // 0x3f800000, which is 1.
    const float size = rest < 0x400     ? static_cast<float>(rest) * 0x1p-24f
                       : rest >= 0x7c00 ? std::bit_cast<float>(0x7f800000 | rest << 13)
                                        : std::bit_cast<float>((rest << 13) + (112 << 23));
    return bits & 0x8000 ? -size : size;
}

/// Rounds to even.
inline void write_half(std::byte* to, float value) {
    const float size = std::fabs(value);
    const auto word = std::bit_cast<std::uint32_t>(size);
    // NaN comes first, as it fails every comparison. 65520 lies halfway between 65504 and 65536
    // and rounds to infinity.
    const std::uint32_t rest = std::isnan(value) ? 0x7e00
                               : size >= 65520   ? 0x7c00
                               : size < 0x1p-14f
                                   ? static_cast<std::uint32_t>(std::nearbyint(size * 0x1p24f))
                                   : (word - (112 << 23) + 0xfff + (word >> 13 & 1)) >> 13;
    const auto bits = static_cast<std::uint16_t>((value < 0 ? 0x8000 : 0) | rest);
    std::memcpy(to, &bits, sizeof(bits));
}

} // namespace chip::layer
