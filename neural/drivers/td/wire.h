#pragma once
// A task descriptor (TD), the engine's unit of work: a header, then groups of register writes up to
// the TD's size. A group is a command word and its data words, for consecutive registers.

#include "arch/field.h"

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

namespace neural::td {

using arch::Field;

// Hdr0
inline constexpr Field TaskID{0, 16}; ///< its place in its list
inline constexpr Field NetID{16, 8};  ///< only that of a list's first TD counts; never 0
inline constexpr Field Follower{24, 1};
inline constexpr Field Last{25, 1};
// Hdr1
inline constexpr Field NextSize{16, 8}; ///< in words, less one
// Hdr2 and Hdr3
inline constexpr Field Enables{0, 16}; ///< a bit for each eNexoTMEvent
// Hdr4
inline constexpr Field TSR{12, 1};
inline constexpr Field TDE{24, 1}; ///< the header has Hdr7
// Hdr6
inline constexpr Field ENE{16, 8}; ///< a bit for each engine that takes part

// A group's command word.
inline constexpr Field FirstRegister{2, 24}; ///< as an index of words
inline constexpr Field MoreWords{26, 6};     ///< beside the first

inline constexpr std::uint32_t register_words = 0xC0000;
inline constexpr std::uint32_t common_config = 8; ///< the register's index
inline constexpr Field ActiveNE{19, 2};           ///< 1, 2, 4 or 8 engines

constexpr std::uint32_t engine_enables(std::uint32_t active) { return (1u << (1u << active)) - 1; }

inline constexpr std::uint32_t size_min = 28;
inline constexpr std::uint32_t size_max = 4 * (NextSize.most() + 1);

} // namespace neural::td

struct nexo_TD_HEADER_t {
    std::uint32_t Hdr0, Hdr1;
    std::uint32_t Hdr2; ///< enables events
    std::uint32_t Hdr3; ///< enables debug events
    std::uint32_t Hdr4;
    std::uint32_t Hdr5; ///< where the next TD lies, from BAR 0
    std::uint32_t Hdr6, Hdr7;

    constexpr std::uint32_t size() const { return neural::td::TDE.of(Hdr4) ? 32 : 28; }
};

namespace neural::td {

/// Copies the header and calls write(register index, value) for each data word. False when the
/// header or a group doesn't end within the TD, or a group within the registers. Reads each byte
/// once.
template <typename Write>
bool parse(std::span<const std::byte> td, nexo_TD_HEADER_t& header, Write write) {
    const auto word = [&](std::size_t index) {
        std::uint32_t value;
        std::memcpy(&value, &td[4 * index], sizeof(value));
        return value;
    };
    header = {};
    if (td.size() < size_min || td.size() % 4 != 0) return false;
    std::memcpy(&header, td.data(), size_min);
    if (td.size() < header.size()) return false;
    if (TDE.of(header.Hdr4)) header.Hdr7 = word(7);

    const std::size_t end = td.size() / 4;
    for (std::size_t at = header.size() / 4; at < end;) {
        const std::uint32_t command = word(at++);
        const std::uint32_t first = FirstRegister.of(command), count = MoreWords.of(command) + 1;
        if (count > end - at || first + count > register_words) return false;
        for (std::uint32_t i = 0; i < count; ++i)
            write(first + i, word(at++));
    }
    return true;
}

} // namespace neural::td
