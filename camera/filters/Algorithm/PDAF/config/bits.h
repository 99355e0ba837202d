/*
 * Reads fields that may straddle bytes, bit by bit; signed_bits builds on unsigned_bits and then
 * applies the sign.
 */
#pragma once
// Values packed without gaps, the most significant bit first.

#include <cstdint>

namespace PDAF {

constexpr std::int16_t unsigned_bits(const std::uint8_t* data, unsigned firstBit, int width) {
    unsigned value = 0;
    for (unsigned bit = firstBit; bit < firstBit + width; ++bit)
        value = 2 * value + (data[bit / 8] >> (7 - bit % 8) & 1);
    return static_cast<std::int16_t>(value);
}

constexpr std::int16_t signed_bits(const std::uint8_t* data, unsigned firstBit, int width) {
    const int value = unsigned_bits(data, firstBit, width);
    // Two's complement: the 4 bits 1101 read as 13, and the top bit makes that 13 - 16 = -3.
    return static_cast<std::int16_t>(value >> (width - 1) != 0 ? value - (1 << width) : value);
}

} // namespace PDAF
