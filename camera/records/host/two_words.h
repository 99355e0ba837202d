#pragma once

#include <bit>
#include <cstdint>

/// A 64-bit value in a record of the host's, where it is only aligned to words.
template <typename T>
struct TwoWords {
    std::uint32_t low, high;

    constexpr TwoWords& operator=(T value) { return *this = std::bit_cast<TwoWords>(value); }
    constexpr operator T() const { return std::bit_cast<T>(*this); }
};
