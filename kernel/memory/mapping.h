#pragma once
// Attribute flags of mappings, and what they are in a descriptor.

#include "kernel/memory/translation_tables.h"

#include <array>
#include <cstdint>
#include <optional>

/// One value of each group makes the flags of a mapping.
namespace kor_map {
// Rights: bit 0 read, 1 write, 2 execute; 3 to 5 the same for the level below the kernel's.
inline constexpr std::uint32_t no_access = 0;
inline constexpr std::uint32_t read = 0x01;
inline constexpr std::uint32_t read_write = 0x03;
inline constexpr std::uint32_t execute = 0x05;
inline constexpr std::uint32_t read_all = 0x09;
inline constexpr std::uint32_t read_write_all = 0x1b;
inline constexpr std::uint32_t execute_all = 0x2d;
inline constexpr std::uint32_t rights = 0x3f;
inline constexpr std::uint32_t can_execute = 0x24; ///< at either level
// Shareability, for write-back memory only.
inline constexpr std::uint32_t not_shared = 0x40;
inline constexpr std::uint32_t outer_shared = 0x80;
inline constexpr std::uint32_t inner_shared = 0xc0;
inline constexpr std::uint32_t shareability = 0xc0;
// Memory type.
inline constexpr std::uint32_t write_back = 0x100;
inline constexpr std::uint32_t device = 0x200;
inline constexpr std::uint32_t outer_write_back = 0x400;
inline constexpr std::uint32_t device_2 = 0x800;
inline constexpr std::uint32_t inner_write_back = 0x2000;
inline constexpr std::uint32_t write_back_2 = 0x4000;
inline constexpr std::uint32_t type = 0xff00;
// Found by a look-up: how many address bits the descriptor covers.
inline constexpr unsigned shift_position = 16;
inline constexpr std::uint32_t software = 0x0f000000; ///< free bits
} // namespace kor_map

namespace kor_descriptor {

/// The memory attribute register: what the indices below stand for. Outer attributes come first.
inline constexpr std::uint64_t memory_attributes = 0x0000ff004ff400ff;
inline constexpr std::array<std::uint32_t, 6> types{
    kor_map::write_back,       kor_map::device,   kor_map::outer_write_back,
    kor_map::inner_write_back, kor_map::device_2, kor_map::write_back_2};
inline constexpr std::array<std::uint32_t, 6> rights{kor_map::read,           kor_map::read_write,
                                                     kor_map::execute,        kor_map::read_all,
                                                     kor_map::read_write_all, kor_map::execute_all};

inline constexpr std::uint64_t valid = 1;
inline constexpr unsigned index_shift = 2;
inline constexpr unsigned shareability_shift = 8;
inline constexpr unsigned software_shift = 55;
inline constexpr unsigned flags_software_shift = 24;
inline constexpr std::uint64_t rights_mask = 3ull << 6 | 3ull << 53;

constexpr std::uint64_t rights_bits(std::uint32_t flags) {
    const bool write = flags & 1 << 1, execute = flags & 1 << 2;
    const bool below = flags & 1 << 3, execute_below = flags & 1 << 5;
    return std::uint64_t{below} << 6 | std::uint64_t{!write} << 7 | std::uint64_t{!execute} << 53 |
           std::uint64_t{!execute_below} << 54;
}

/// Nothing for flags that don't go together.
constexpr std::optional<kor_mapping> from_flags(std::uint32_t flags) {
    const std::uint32_t wanted_rights = flags & kor_map::rights,
                        wanted_type = flags & kor_map::type;
    std::uint64_t index = 0;
    while (index < types.size() && types[index] != wanted_type)
        ++index;
    bool possible = wanted_rights == kor_map::no_access;
    for (const std::uint32_t known : rights)
        possible |= known == wanted_rights;
    if (!possible || (wanted_type != 0 && index == types.size())) return std::nullopt;

    const std::uint64_t free_bits = std::uint64_t{flags & kor_map::software}
                                    << (software_shift - flags_software_shift);
    if (wanted_rights == kor_map::no_access || wanted_type == 0)
        return kor_mapping{free_bits, false};

    std::uint64_t shared = 0;
    if (wanted_type == kor_map::write_back) {
        shared = flags & kor_map::shareability;
        if (shared == 0 && !(flags & kor_map::can_execute)) shared = kor_map::outer_shared;
        if (shared == kor_map::not_shared) shared = 0;
    }
    return kor_mapping{free_bits | rights_bits(flags) | index << index_shift |
                           shared >> 6 << shareability_shift,
                       true};
}

inline constexpr unsigned address_bits = 48;

/// Where `address`, which the descriptor covers, leads.
constexpr std::uint64_t address(std::uint64_t descriptor, unsigned shift, std::uintptr_t address) {
    constexpr std::uint64_t field = (std::uint64_t{1} << address_bits) - (1 << 12);
    return (descriptor & field) | (address & ((std::uint64_t{1} << shift) - 1));
}

constexpr std::uint32_t to_flags(std::uint64_t descriptor) {
    std::uint32_t flags =
        static_cast<std::uint32_t>(descriptor >> (software_shift - flags_software_shift)) &
        kor_map::software;
    if (!(descriptor & valid)) return flags;
    for (const std::uint32_t known : rights)
        if (rights_bits(known) == (descriptor & rights_mask)) flags |= known;
    const std::uint32_t type = types[descriptor >> index_shift & 7];
    if (type == kor_map::write_back) {
        const auto shared = static_cast<std::uint32_t>(descriptor >> shareability_shift & 3) << 6;
        flags |= shared ? shared : kor_map::not_shared;
    }
    return flags | type;
}

} // namespace kor_descriptor
