#pragma once

#include "pellum/memory/stored_data.h"

#include <bit>
#include <cstring>
#include <span>

namespace camera::test {

/// Fills a section's last bytes as its factory does: the CRC, then the Hamming code over both.
template <typename Crc, typename Code>
void protect(std::span<std::uint8_t> section) {
    const std::size_t covered = section.size() - sizeof(Code), contents = covered - sizeof(Crc);
    const auto crc = static_cast<Crc>(CRC32(section.data(), contents));
    std::memcpy(&section[contents], &crc, sizeof crc);

    constexpr unsigned parity_bit = 1u << (8 * sizeof(Code) - 1);
    unsigned positions = 0, ones = 0;
    for (unsigned bit = 0, position = 3; bit < 8 * covered; ++bit, ++position) {
        position += std::has_single_bit(position);
        if (section[bit / 8] >> bit % 8 & 1) positions ^= position, ++ones;
    }
    positions %= parity_bit;
    const auto code =
        static_cast<Code>(positions | (ones + std::popcount(positions)) % 2 * parity_bit);
    std::memcpy(&section[covered], &code, sizeof code);
}

} // namespace camera::test
