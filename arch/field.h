#pragma once

#include <cstdint>

namespace arch {

/// Some bits of a word: field(value) puts a value at its place and cuts off what doesn't fit,
/// field.of(word) takes it out.
struct Field {
    unsigned first, bits = 1;

    constexpr std::uint32_t most() const { return ~0u >> (32 - bits); }
    constexpr std::uint32_t mask() const { return most() << first; }
    constexpr std::uint32_t operator()(std::uint32_t value) const {
        return value << first & mask();
    }
    constexpr std::uint32_t of(std::uint32_t word) const { return word >> first & most(); }
    constexpr std::int32_t signed_of(std::uint32_t word) const {
        return static_cast<std::int32_t>(word << (32 - first - bits)) >> (32 - bits);
    }
    constexpr void put(std::uint32_t& word, std::uint32_t value) const {
        word = (word & ~mask()) | (*this)(value);
    }
};

} // namespace arch
