#pragma once
// What the host hands over once, before anything else: a message with the address of a header,
// which tells where everything is.

#include "graphics/wire/field.h"
#include "graphics/wire/ring.h"

namespace graphics::wire {

/// The first message, on the endpoint for messages.
struct InitMessage {
    static constexpr std::uint64_t address_mask = (std::uint64_t{1} << 44) - 1;
    static constexpr std::uint64_t kind = 0x81;
    static constexpr std::uint64_t kind_mask = 0xbf; ///< bit 6 is the sender's own

    std::uint64_t value;

    static constexpr InitMessage make(std::uint64_t address) {
        return {kind << 48 | (address & address_mask)};
    }
    constexpr bool is_valid() const { return (value >> 48 & kind_mask) == kind; }
    constexpr std::uint64_t address() const { return value & address_mask; }
};
static_assert(InitMessage{0x00c1000000004000}.is_valid() && !InitMessage{0x80ull << 48}.is_valid());

/// Host pages and everything that is mapped for the firmware.
inline constexpr std::size_t host_page = 0x4000;

union InitHeader {
    WIRE_SIZE(160);
    WIRE_AT(0, init_sequence, u64); ///< physical; a page of SequenceRecords
    // Firmware addresses of the three roots.
    WIRE_AT(16, init_record, u64);
    WIRE_AT(24, firmware_area, u64);
    WIRE_AT(32, map_requests, u64);
    // How the GPU's page tables are built.
    WIRE_AT(40, page_size, u16);
    WIRE_AT(42, page_shift, u8);
    WIRE_AT(45, level1_shift_a, u8);
    WIRE_AT(46, level1_shift_b, u8);
    WIRE_AT(47, level1_index_shift, u8);
    WIRE_AT(60, level1_address_mask, u64);
    WIRE_AT(76, level2_entry_size, u8);
    WIRE_AT(79, level2_index_shift, u8);
    WIRE_AT(84, level2_valid_mask, u64);
    WIRE_AT(92, level2_address_mask, u64);
    WIRE_AT(100, level2_index_mask, u64);
    WIRE_AT(108, level3_entry_size, u8);
    WIRE_AT(111, level3_index_shift, u8);
    WIRE_AT(124, level3_address_mask, u64);
    WIRE_AT(132, level3_index_mask, u64);
    WIRE_AT(144, descriptors, u64); ///< physical; a page of MemoryDescriptors
    WIRE_AT(152, descriptor_count, u32);
};
static_assert(sizeof(InitHeader) == 160);

/// A range of host memory at a firmware address. Map requests are the same, with one more flag.
struct MemoryDescriptor {
    static constexpr std::uint16_t map = 1 << 0; ///< in requests; clear: unmap
    static constexpr std::uint16_t cacheable = 1 << 1;
    static constexpr unsigned physical_shift = 12;

    u64 address;
    u32 physical; ///< in units of 4 KiB
    u16 page_count;
    u16 flags;
    u32 unused;
};
static_assert(sizeof(MemoryDescriptor) == 20);
inline constexpr std::uint32_t most_descriptors = host_page / sizeof(MemoryDescriptor);

union MapRequestRing {
    WIRE_SIZE(64);
    WIRE_AT(0, control, Pointer<RingControl>);
    WIRE_AT(8, requests, Pointer<MemoryDescriptor>); ///< ring_size of them
    WIRE_AT(16, token, u64);                         ///< names the firmware in a stop message
    // The firmware has reset itself, and goes on when the host has seen it.
    WIRE_AT(32, reset_request, u32);
    WIRE_AT(48, reset_acknowledge, u32);
};

/// A register write of the sequence that the host has for the GPU's power-up.
struct SequenceRecord {
    enum Type : std::uint32_t { end, write32, write64, write64_shifted };
    u64 value;
    u32 offset; ///< in the GPU's register block
    u32 shift;
    u32 type;
    u32 unused;
};
static_assert(sizeof(SequenceRecord) == 24);
inline constexpr std::uint32_t most_sequence_records = host_page / sizeof(SequenceRecord);

} // namespace graphics::wire
