#pragma once
// PLACEHOLDER: the certificates, patches and keys of the sensors that boot are the vendors'. Driver
// and model agree on these bytes instead.

#include <array>
#include <cstdint>

namespace imx {

/// What the built-in lists write to a register.
constexpr std::uint8_t stand_in(unsigned address) {
    return static_cast<std::uint8_t>(address * 151 + (address >> 8) * 29 + 7);
}

template <std::size_t size>
constexpr std::array<std::uint8_t, size> stand_in_key(unsigned seed) {
    std::array<std::uint8_t, size> key = {};
    for (std::size_t i = 0; i < size; ++i)
        key[i] = stand_in(static_cast<unsigned>(seed + i));
    return key;
}

} // namespace imx
