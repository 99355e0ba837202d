#pragma once
// Fields of the blocks' words. What a generator doesn't name keeps its bits.

#include <cstdint>

namespace PDAF::ISP {

constexpr void set_bits(std::uint32_t& word, int first, int width, std::uint32_t value) {
    const std::uint32_t mask = ((1u << width) - 1) << first;
    word = (word & ~mask) | (value << first & mask);
}

/// Two coordinates: x in the lower half, y in the upper.
constexpr void set_pair(std::uint32_t& word, int width, std::int32_t x, std::int32_t y) {
    set_bits(word, 0, width, static_cast<std::uint32_t>(x));
    set_bits(word, 16, width, static_cast<std::uint32_t>(y));
}

} // namespace PDAF::ISP
