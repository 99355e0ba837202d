#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace arch {

/// Characters as one number, the last in the lowest byte: names of memory blocks, of records and of
/// reports. Up to four make a word, more make two.
template <std::size_t size>
constexpr auto tag(const char (&text)[size]) {
    static_assert(size > 1 && size <= 9);
    std::conditional_t<(size <= 5), std::uint32_t, std::uint64_t> value = 0;
    for (std::size_t i = 0; i + 1 < size; ++i)
        value = value << 8 | static_cast<std::uint8_t>(text[i]);
    return value;
}

} // namespace arch
