#pragma once
// Parameter buffers: pages that vertex work fills and pixel work reads. The host gives pages
// through a ring, the firmware lists them in an array, and the GPU takes them from there and puts
// them back.

#include "graphics/wire/field.h"

#include <array>

namespace graphics::wire {

/// As the index of a buffer or of a hardware descriptor. Those below it exist.
inline constexpr std::uint32_t no_buffer = 127;

/// Numbers of 4 KiB pages, each the first of a run. As many count as make up `bytes`.
struct PageRingEntry {
    static constexpr std::uint32_t bytes = 0x20000, page = 0x1000;
    std::array<u32, 8> runs;
};
static_assert(sizeof(PageRingEntry) == 32);

union PageRingState {
    WIRE_SIZE(8);
    WIRE_AT(4, write_position, u32); ///< the host's
};

union ParameterBuffer {
    WIRE_SIZE(136);
    WIRE_AT(0, renders_done, u32); ///< each has given pages back
    WIRE_AT(4, trace_value, u32);
    WIRE_AT(8, index, u32);
    WIRE_AT(12, descriptor, u32); ///< that it is bound to, or no_buffer
    WIRE_AT(16, vertex_work_done, u32);
    WIRE_AT(20, array, u64); ///< in the GPU's address space
    WIRE_AT(28, array_size, u32);
    WIRE_AT(32, page_count, u32);
    WIRE_AT(36, ring_size, u32); ///< in entries
    WIRE_AT(40, read_position, u32);
    WIRE_AT(44, set_up_position, u32);
    WIRE_AT(48, ring, Pointer<PageRingEntry>);
    WIRE_AT(56, ring_state, Pointer<PageRingState>);
    // Where in the array the GPU takes pages and where it puts them back.
    WIRE_AT(68, allocation, u32);
    WIRE_AT(72, release, u32);
    WIRE_AT(76, wrapped, u32);  ///< equal positions mean that every page is in use
    WIRE_AT(80, run_size, u32); ///< in bytes: whole pages, 16 KiB at least
    WIRE_AT(84, pages_in_use, u32);
    WIRE_AT(92, renders_submitted, Pointer<u32>);
    // What has happened when it was full.
    WIRE_AT(100, questions, u32);
    WIRE_AT(104, saves, u32);
    WIRE_AT(108, partial_renders, u32);
    WIRE_AT(112, restores, u32);
};
static_assert(sizeof(ParameterBuffer) == 136);

/// What the GPU knows of a buffer.
struct BufferDescriptor {
    static constexpr std::uint32_t position_mask = 0x3fffff; ///< also of the page count
    static constexpr std::uint32_t wrapped = 1u << 31;       ///< in `release`
    u32 array;                                               ///< bits 4 to 35 of its address
    u32 pages; ///< and from bit 28 on the address's bits 36 to 39
    u32 allocation;
    u32 release;
};
static_assert(sizeof(BufferDescriptor) == 16);

} // namespace graphics::wire
