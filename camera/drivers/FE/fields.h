#pragma once
// How fields lie in the front end's registers, for drivers and models.

#include "arch/field.h"

#include <cstdint>

namespace fe {

using arch::Field;

/// A register with x or a width in its low half, and y or a height in its high half.
struct Pair {
    std::uintptr_t offset;
    std::uint32_t half; ///< the bits of each that exist

    constexpr std::uint32_t mask() const { return half << 16 | half; }
    constexpr std::uint32_t x(std::uint32_t word) const { return word & half; }
    constexpr std::uint32_t y(std::uint32_t word) const { return word >> 16 & half; }
    constexpr std::uint32_t operator()(std::uint32_t x, std::uint32_t y) const {
        return (y & half) << 16 | (x & half);
    }
};

inline constexpr std::uint32_t position_bits = 0x1FFF, size_bits = 0x3FFF;

/// Each pipe's registers exist twice. The third bank is the depth engine's.
inline constexpr std::uintptr_t banks[] = {0x22B800000, 0x22B900000, 0x22BA00000};

} // namespace fe
