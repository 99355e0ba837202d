#pragma once
// A record for each data master, with all that the firmware must remember of its work.

#include "graphics/wire/channel.h"

#include <array>

namespace graphics::wire {

/// Work that the GPU has, in the order in which it was taken.
struct QueueEntry {
    u32 order;
    u64 stream;
    std::array<u64, 2> zeros;
    u32 zero;
    Pointer<Channel> channel;
    u32 ring_index;
    u32 zero_2;
    Pointer<StampEntry> stamp_entry;
    u32 zero_3;
    u32 priority_class; ///< of compute work
};
static_assert(sizeof(QueueEntry) == 64);

inline constexpr std::uint32_t queue_count = 16;
inline constexpr std::uint32_t no_queue = 16;

union QueueTable {
    union Entry {
        WIRE_SIZE(88);
        WIRE_AT(0, work, QueueEntry);
        WIRE_AT(64, number, u8);
        WIRE_AT(65, released, u8);
    };
    WIRE_SIZE(1512);
    WIRE_AT(0, scheduler, u32);
    WIRE_AT(4, staging, QueueEntry); ///< for the next start
    WIRE_AT(72, chosen, u32);
    WIRE_AT(76, free_queues, u32);
    WIRE_AT(84, entries, std::array<Entry, queue_count>);
    WIRE_AT(1504, busy_entries, u32); ///< waiting to be released
    WIRE_AT(1508, initialised, u32);
};
static_assert(sizeof(QueueTable) == 1512);

/// What vertex and compute slots report.
struct SlotStatus {
    enum VertexState : std::uint32_t {
        running,
        out_of_memory,
        stopped,
        saved = 4, ///< waits for its partial render
        aborted,   ///< by the host, while it was out of memory
    };
    u32 stop_requested;
    u32 flag_a; ///< vertex: the slot runs work
    u32 flag_b; ///< vertex: the slot's state; compute: the slot runs work
    u32 unused;
    u64 owner;

    void vacate() {
        owner = 0;
        flag_a = 0;
        flag_b = 0;
    }
};
static_assert(sizeof(SlotStatus) == 24);

struct PixelSlotStatus {
    enum State : std::uint32_t { free, started, continued, partial };
    u32 stop_requested;
    u32 waits_for_save;
    std::array<u32, 2> unused;
    u32 deferred;
    u32 state;
    u64 owner;

    void vacate() {
        owner = 0;
        state = free;
    }
};
static_assert(sizeof(PixelSlotStatus) == 32);

/// What the progress check knows of a group of slots.
struct ProgressCheck {
    enum State : std::uint32_t { moving, suspect, stopped };
    u32 state;
    u32 checks;
    u32 cleared;
    u32 unused;
    u64 time; ///< of the last look
};
static_assert(sizeof(ProgressCheck) == 24);

inline constexpr std::uint32_t priority_positions = 32;

/// Which channels have work, the most urgent first (work/priority.h).
union PriorityTable {
    WIRE_SIZE(484);
    WIRE_AT(0, channels, std::array<Pointer<Channel>, priority_positions>);
    WIRE_AT(256, entries, std::array<u32, priority_positions>);
    WIRE_AT(384, places, std::array<u8, priority_positions>);
    WIRE_AT(416, links, std::array<u32, 2>);
    WIRE_AT(424, sequence, u32);
    WIRE_AT(428, available_queues, u32);
    WIRE_AT(432, free_positions, u32);
    WIRE_AT(436, free_entries, u32);
    WIRE_AT(440, ticks, u32);
    WIRE_AT(444, generation, u32);
    WIRE_AT(448, unsorted, u32);
    WIRE_AT(452, in_flight, u32);
    WIRE_AT(456, in_flight_classes, u32); ///< a byte for each class
    WIRE_AT(468, unused_468, u32);
    WIRE_AT(472, high_priority, u32);
    WIRE_AT(476, compute_stop, u32); ///< in progress
    WIRE_AT(480, marker, u32);
};
static_assert(sizeof(PriorityTable) == 484);

union VertexRecord {
    /// Of a slot.
    struct OutOfMemory {
        enum Answer : std::uint32_t { none, asked, resume, render };
        u32 answer;
        u32 unused;
        u64 parameter_buffer;
        u32 handled; ///< the buffer's finished renders at the last look
        u32 unused_2;
    };
    WIRE_SIZE(4608);
    WIRE_AT(32, retired, u32);
    WIRE_AT(36, queues, QueueTable);
    WIRE_AT(3260, slots, std::array<SlotStatus, 2>);
    WIRE_AT(3644, out_of_memory, std::array<OutOfMemory, 8>);
    WIRE_AT(3836, progress, std::array<ProgressCheck, 1>);
    WIRE_AT(4028, priorities, PriorityTable);
};
union PixelRecord {
    struct PartialRender {
        u32 started;
        u32 deferred;
        u64 unused;
        u32 waiting_vertex_work; ///< all ones: none
        u32 unused_2;
    };
    WIRE_SIZE(4608);
    WIRE_AT(32, retired, u32);
    WIRE_AT(36, sequence, u32); ///< counts kicks that left the hardware alone
    WIRE_AT(40, queues, QueueTable);
    WIRE_AT(3264, slots, std::array<PixelSlotStatus, 3>);
    WIRE_AT(3456, partial_renders, std::array<PartialRender, 8>);
    WIRE_AT(3648, progress, std::array<ProgressCheck, 2>);
    WIRE_AT(3748, priorities, PriorityTable);
};
union ComputeRecord {
    WIRE_SIZE(4608);
    WIRE_AT(32, queues, QueueTable);
    WIRE_AT(3256, slots, std::array<SlotStatus, 1>);
    WIRE_AT(3400, watchdog, u32);
    WIRE_AT(3408, retired, u32);
    WIRE_AT(3412, progress, std::array<ProgressCheck, 1>);
    WIRE_AT(3556, toggle, u32);
    WIRE_AT(3560, priorities, PriorityTable);
};

} // namespace graphics::wire
