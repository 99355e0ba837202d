#pragma once
// The lists that the register DMA executes: packets back to back, each of which starts with one of
// two kinds of header. Registers are named by their offset in the ISP's block.

#include <array>
#include <cstdint>

inline constexpr std::uint32_t PIODAM_PACKET_SIZE_MAX_VALUE = 4096; ///< values in a classic packet
inline constexpr std::uint32_t PIODMA_OFFSET_MAX_VALUE = 0x3FFFF;

namespace piodma {

inline constexpr std::uint64_t isp_block = 0x22B800000;
inline constexpr std::uint32_t bank_size = 0x100000; ///< bank 1 lies this far above bank 0

/// How many classic packets so many values take.
constexpr std::uint32_t packets_for(std::uint32_t values) {
    return values / PIODAM_PACKET_SIZE_MAX_VALUE + (values % PIODAM_PACKET_SIZE_MAX_VALUE != 0);
}

/// The most bytes that writing a hardware table takes: for each component a packet that sets the
/// table's access register, then the entries through its data port.
constexpr std::uint32_t table_write_size(std::uint32_t entries, std::uint32_t components) {
    return components * (entries + packets_for(entries) + 2) * 4;
}

} // namespace piodma

/// A classic packet's header. In an update list count() values follow it.
struct PIODMA_PacketHeader_u {
    static constexpr std::uint32_t first_flag = 1; ///< a run of registers, not one data port
    static constexpr std::uint32_t second_flag = 2;
    static constexpr std::uint32_t offset_field = 0x3FFFC;
    static constexpr unsigned count_shift = 18, bank_shift = 30;

    std::uint32_t word = 0;

    static constexpr PIODMA_PacketHeader_u of(std::uint32_t count, std::uint32_t offset,
                                              std::uint32_t bank, bool first, bool second) {
        return {bank << bank_shift | (count - 1) << count_shift | (offset & offset_field) |
                (second ? second_flag : 0) | (first ? first_flag : 0)};
    }
    constexpr std::uint32_t count() const { return (word >> count_shift & 0xFFF) + 1; }
    constexpr std::uint32_t offset() const { return word & offset_field; }
    constexpr std::uint32_t bank() const { return word >> bank_shift & 1; }
};
static_assert(sizeof(PIODMA_PacketHeader_u) == 4);

/// A generic packet is only its header: a copy between memory and registers, in any direction.
struct PIODMA_Generic_PacketHeader_u {
    enum Space : std::uint32_t { bank_0 = 0, bank_1 = 1, memory = 4 };
    struct End {
        Space space;
        std::uint64_t address; ///< 36 bits; in a bank, the offset
    };
    static constexpr std::uint32_t mark = 0b0111;
    static constexpr unsigned destination_space_shift = 21;

    std::array<std::uint32_t, 4> words = {};

    /// Whether a packet that starts with this word is generic.
    static constexpr bool starts_with(std::uint32_t word) { return (word & 0xF) == mark; }

    static constexpr PIODMA_Generic_PacketHeader_u of(bool first, bool second, End source,
                                                      End destination, std::uint32_t bytes) {
        const auto flag = [](bool on, unsigned bit) { return std::uint32_t{on} << bit; };
        const auto low = [](std::uint64_t value) { return static_cast<std::uint32_t>(value); };
        return {{mark | flag(first, 14) | flag(second, 15) | flag(source.space != memory, 16) |
                     flag(destination.space != memory, 17) | source.space << 18 |
                     destination.space << destination_space_shift | low(source.address << 24),
                 (low(source.address >> 8) & 0x0FFFFFFF) | low(destination.address << 28),
                 low(destination.address >> 4), bytes}};
    }
    constexpr void set_destination_space(Space space) {
        words[0] = (words[0] & ~(7u << destination_space_shift)) | space << destination_space_shift;
    }
};
static_assert(sizeof(PIODMA_Generic_PacketHeader_u) == 16);
