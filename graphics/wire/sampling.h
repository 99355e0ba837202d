#pragma once
// Performance counters that the host wants to see, and the samples that it gets.

#include "graphics/wire/field.h"

#include <array>

namespace graphics::wire {

/// A value of a work sample. What the fields after the first mean depends on its class.
union CounterEntry {
    WIRE_SIZE(32);
    WIRE_AT(0, registers, u64); ///< the class, and registers to control, select and read
    WIRE_AT(8, source, u64);    ///< class 1
    WIRE_AT(8, control_value, u32);
    WIRE_AT(12, control_mask, u32);
    WIRE_AT(16, kind, u32);    ///< class 0
    WIRE_AT(16, select, u32);  ///< class 2 and above
    WIRE_AT(20, prepare, u32); ///< a register that is written first; 0: none
    WIRE_AT(25, parts, u8);    ///< of 16 bits; as many registers are selected
    WIRE_AT(26, position, u8); ///< in the sample
};
static_assert(sizeof(CounterEntry) == 32);
inline constexpr std::uint32_t most_counters = 127; ///< the header of a sample counts seven bits

inline constexpr std::uint32_t timeline_block_count = 18;
inline constexpr std::uint32_t most_selects = 256;

struct TimelineBlock {
    u8 started;
    u8 option;
    u16 context;
    u32 buffer_size;
    u64 buffer;
    std::array<u64, 2> positions; ///< where writing goes on
    std::array<u64, 2> descriptors;
    std::array<u32, most_selects> selects;
    u32 select_count;
    u32 unused;
};
static_assert(sizeof(TimelineBlock) == 1080);

/// What the host tells of a timeline block.
union TimelineDescriptor {
    WIRE_SIZE(64);
    WIRE_AT(8, buffer, u64); ///< 0: the block isn't used
    WIRE_AT(20, buffer_size, u32);
    WIRE_AT(32, first_position, u64);
    WIRE_AT(48, second_position, u64);
};
static_assert(sizeof(TimelineDescriptor) == 64);

enum class SamplingMode : std::uint8_t { none, blocks, overwrite, linear, circular };

namespace sampling_flag {
inline constexpr std::uint8_t interval = 1 << 0;
inline constexpr std::uint8_t write_pointer = 1 << 1;
inline constexpr std::uint8_t at_boundaries = 1 << 1; ///< where work begins and ends
inline constexpr std::uint8_t power_block = 1 << 2;
inline constexpr std::uint8_t deferred = 1 << 0 | 1 << 3; ///< the sampler starts with the work
} // namespace sampling_flag
namespace sampling_option {
inline constexpr std::uint8_t blocks = 1 << 0;
inline constexpr std::uint8_t by_thread = 1 << 2; ///< marks go to the sampler, not to the timeline
} // namespace sampling_option

/// Byte 2112 of the initialisation record.
struct SamplingRecord {
    u64 ring;
    u32 ring_size;
    u8 enabled;
    Field<SamplingMode> mode;
    u8 flags;
    u8 options;
    u32 interval; ///< in ticks
    u32 unused;
    std::array<CounterEntry, 127> counters;
    u32 counter_count;
    u32 entries_used; ///< at each work sample
    u64 saved_values;
    u32 saved_values_size;
    u32 unused_2;
    std::array<TimelineBlock, timeline_block_count> blocks;
};
static_assert(offsetof(SamplingRecord, counters) == 2136 - 2112);
static_assert(offsetof(SamplingRecord, counter_count) == 6200 - 2112);
static_assert(offsetof(SamplingRecord, blocks) == 6224 - 2112);

} // namespace graphics::wire
