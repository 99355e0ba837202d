#pragma once
// Rings between host and firmware: records of one size, and a control block with two indices. One
// record always stays free.

#include "graphics/wire/field.h"

namespace graphics::wire {

inline constexpr std::uint32_t ring_size = 256;
constexpr std::uint32_t next_index(std::uint32_t index) { return (index + 1) % ring_size; }

union RingControl {
    WIRE_SIZE(32);
    WIRE_AT(0, read, u32);   ///< written by the reader
    WIRE_AT(16, write, u32); ///< written by the writer, after the record
};
static_assert(sizeof(RingControl) == 32);

/// Where a ring is.
template <typename Record>
struct Ring {
    Pointer<RingControl> control;
    Pointer<Record> records;
};

} // namespace graphics::wire
