/*
 * Turns numbers into bit codes and merges them into 32-bit words; reversing a word also swaps its
 * bytes.
 */
#include "encoder/bits/pack_bits.h"

#include <array>
#include <bit>

namespace {

constexpr std::array<std::uint8_t, 256> kReversedBytes = [] {
    std::array<std::uint8_t, 256> table{};
    for (std::uint32_t byte = 0; byte < 256; ++byte)
        for (std::uint32_t bit = 0; bit < 8; ++bit)
            if (byte >> bit & 1) table[byte] |= std::uint8_t(0x80 >> bit);
    return table;
}();

} // namespace

std::uint32_t numtoue(std::uint32_t value, std::uint32_t& code) {
    code = value + 1;
    // The value 4 gives code 5, three bits wide, and length 2 * 3 - 1 = 5 with its leading zeros.
    // 2^32 - 1 wraps to code 0 and length 0.
    return code == 0 ? 0 : 2 * std::uint32_t(std::bit_width(code)) - 1;
}

std::uint32_t bitReverse(std::uint32_t word) {
    return std::uint32_t(kReversedBytes[word & 0xFF]) << 24 |
           std::uint32_t(kReversedBytes[word >> 8 & 0xFF]) << 16 |
           std::uint32_t(kReversedBytes[word >> 16 & 0xFF]) << 8 | kReversedBytes[word >> 24];
}

void insertBitsLsb(std::uint32_t* destination, std::uint32_t position, const std::uint32_t* source,
                   std::uint32_t n) {
    if (n == 0) return;
    std::uint32_t* word = destination + position / 32;
    const std::uint32_t shift = position % 32;
    std::uint64_t bits = *word & ((1u << shift) - 1);
    // n + shift bits are to be stored, 32 with each word.
    for (std::uint64_t left = std::uint64_t(n) + shift;; left -= 32) {
        // With the source used up only the carry is left, and the source isn't read: n = 32 and
        // shift 8 give left = 40, then 8.
        if (left > shift) bits |= std::uint64_t(*source++) << shift;
        *word++ = std::uint32_t(bits);
        bits >>= 32;
        if (left <= 32) return;
    }
}
