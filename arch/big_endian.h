#pragma once

#include <cstdint>
#include <span>

namespace arch {

/// The number in up to four bytes, the most significant first.
constexpr std::uint32_t big_endian(std::span<const std::uint8_t> bytes) {
    std::uint32_t value = 0;
    for (const std::uint8_t byte : bytes)
        value = value << 8 | byte;
    return value;
}

} // namespace arch
