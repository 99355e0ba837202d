#include "encoder/bits/pack_bits.h"

#include <array>
#include <bit>

namespace {

constexpr std::array<uint8_t, 256> kReversedBytes = [] {
    std::array<uint8_t, 256> table{};
    for (uint32_t byte = 0; byte < 256; ++byte)
        for (uint32_t bit = 0; bit < 8; ++bit)
            if (byte >> bit & 1) table[byte] |= uint8_t(0x80 >> bit);
    return table;
}();

} // namespace

uint32_t numtoue(uint32_t value, uint32_t& code) {
    code = value + 1;
    return code == 0 ? 0 : 2 * uint32_t(std::bit_width(code)) - 1;
}

uint32_t bitReverse(uint32_t word) {
    return uint32_t(kReversedBytes[word & 0xFF]) << 24 |
           uint32_t(kReversedBytes[word >> 8 & 0xFF]) << 16 |
           uint32_t(kReversedBytes[word >> 16 & 0xFF]) << 8 | kReversedBytes[word >> 24];
}

void insertBitsLsb(uint32_t* destination, uint32_t position, const uint32_t* source, uint32_t n) {
    if (n == 0) return;
    uint32_t* word = destination + position / 32;
    const uint32_t shift = position % 32;
    uint64_t bits = *word & ((1u << shift) - 1);
    // n + shift bits are to be stored, 32 with each word.
    for (uint64_t left = uint64_t(n) + shift;; left -= 32) {
        if (left > shift) bits |= uint64_t(*source++) << shift;
        *word++ = uint32_t(bits);
        bits >>= 32;
        if (left <= 32) return;
    }
}
