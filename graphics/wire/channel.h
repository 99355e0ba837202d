#pragma once
// Channels: rings of command records, filled by the host. The firmware keeps its own notes in the
// same record, which the host leaves alone.

#include "graphics/wire/field.h"

#include <array>

namespace graphics::wire {

/// How far a channel's ring has come, for the host.
union RingDescriptor {
    WIRE_SIZE(96);
    WIRE_AT(0, read_position, u32);
    WIRE_AT(16, write_position, u32);
    WIRE_AT(80, size, u32); ///< in slots
};

union Command;
struct StampList;

/// The firmware's notes on a command between its arrival and its stamp. Zero at first.
struct kqoStampEntry {
    enum State : std::uint32_t { added = 0, dispatched = 2, done = 3 };
    static constexpr std::uint64_t command_flags = 0xf; ///< commands lie at multiples of 16
    u32 waits_for;                                      ///< so many other entries
    u32 state;
    u32 links; ///< its row, its dependents and the barriers in front of it (work/stamp_graph.h)
    u32 partial_render; ///< bit 0 while it is started early; the vertex slot above
    u64 command;        ///< with the class in bits 2 and 3 and the data master below
    u64 attached;       ///< a record about its parameter buffer; bit 0 when that is done
    u32 ring_index;
    u32 left_out; ///< the command made no sense and never ran
};
static_assert(sizeof(kqoStampEntry) == 40);
inline constexpr std::uint32_t stamp_entry_count = 128, stamp_row_count = 128;
using StampEntry = kqoStampEntry;

union Channel {
    WIRE_SIZE(168);
    WIRE_AT(0, ring, Pointer<RingDescriptor>);
    WIRE_AT(8, slots, Pointer<Pointer<Command>>);
    WIRE_AT(16, stamp_list, Pointer<StampList>);
    WIRE_AT(24, stamp_entries, Pointer<StampEntry>); ///< 128 of them
    WIRE_AT(32, read_position, u32);
    WIRE_AT(36, write_position, u32);
    WIRE_AT(40, priority_class, u32);  ///< 0 to 3, the most urgent first
    WIRE_AT(48, preempts, u32);        ///< a byte for each class that its work may stop
    WIRE_AT(52, never_preempts, u32);  ///< 1: its pixel work has a slot of its own for that
    WIRE_AT(56, slot_mask_index, u32); ///< 0; 1 lets a channel that never pre-empts use any slot
    WIRE_AT(60, high_priority, u32);
    WIRE_AT(68, group, u32);
    WIRE_AT(72, slot_mask, u32); ///< that its next work may take; all ones at first
    WIRE_AT(84, in_table, u32);
    WIRE_AT(120, ring_busy, u32);
    WIRE_AT(128, host_requests, u32); ///< that the host hasn't answered
    WIRE_AT(132, previous_average, u32);
    WIRE_AT(136, last_average, u32);
    WIRE_AT(140, position, u32);
    WIRE_AT(144, saved_cost, u32);
    WIRE_AT(148, generation, u32);
    WIRE_AT(152, outstanding, u32); ///< submissions
    WIRE_AT(156, flags, u32);
    WIRE_AT(160, accumulated_cost, u32);
};
static_assert(sizeof(Channel) == 168);

} // namespace graphics::wire
