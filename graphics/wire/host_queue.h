#pragma once
// From the host to the firmware: messages that announce work, and the four queues with the work.

#include "graphics/wire/field.h"
#include "graphics/wire/ring.h"
#include "graphics/wire/sampling.h"

namespace graphics::wire {

/// Endpoints of the mailbox.
inline constexpr std::uint32_t message_endpoint = 6; ///< the first message, and all notifications
inline constexpr std::uint32_t host_endpoint = 7;    ///< kicks and the like

/// Tells the host that a ring has something for it.
inline constexpr std::uint64_t ring_notification = 0x42ull << 48;

struct HostMessage {
    enum class Type : std::uint8_t { kick = 3, wake = 4, stop = 5 };
    static constexpr std::uint64_t token_mask = (std::uint64_t{1} << 44) - 1;

    std::uint64_t value;

    static constexpr HostMessage make(Type type, std::uint64_t content = 0) {
        return {static_cast<std::uint64_t>(type) << 48 | (content & token_mask)};
    }
    constexpr Type type() const { return static_cast<Type>(value >> 48 & 0x3f); }
    constexpr std::uint32_t queue() const { return value & 3; }          ///< of a kick
    constexpr std::uint64_t token() const { return value & token_mask; } ///< of a stop
};

union Channel;

/// Work for one data master. The queue's number is the kind: 0 vertex, 1 pixel, 2 compute.
union WorkEntry {
    WIRE_SIZE(40);
    WIRE_AT(0, kind, u32);
    WIRE_AT(4, channel, Pointer<Channel>);
    WIRE_AT(12, write_position, u32); ///< of the channel's ring from now on
    WIRE_AT(16, row, u8);             ///< of the channel in the stamp graph
    WIRE_AT(20, invalidate, u32);     ///< the channel's record may be stale in the data cache
};
static_assert(sizeof(WorkEntry) == 40);

enum class Control : std::uint32_t {
    load_context = 3,
    set_sample_buffers = 4,
    configure_sampling = 5,
    start_sampling = 6,
    stop_sampling = 7,
    load_counters = 8,
    load_timeline_blocks = 9,
    load_block_selections = 10,
    answer_out_of_memory = 11,
    finish_request = 12,
    set_power_down = 13,
    post_power_event_12 = 14,
    post_power_event_13 = 15,
    nothing = 17,
    clean_cache = 20,
};

/// An entry of the control queue; what follows the type depends on it.
union ControlEntry {
    WIRE_SIZE(40);
    WIRE_AT(0, type, u32);

    WIRE_AT(4, context, u32); ///< load_context

    // set_sample_buffers
    WIRE_AT(4, sample_ring, u64);
    WIRE_AT(12, sample_ring_size, u32);
    WIRE_AT(20, saved_values, u64);
    WIRE_AT(28, saved_values_size, u32);

    // configure_sampling
    WIRE_AT(4, sampling_interval, u32); ///< in microseconds
    WIRE_AT(8, sampling_mode, Field<SamplingMode>);
    WIRE_AT(9, sampling_flags, u8);
    WIRE_AT(10, sampling_options, u8);

    // load_timeline_blocks: option and context stand in the upper bytes of the address
    WIRE_AT(12, timeline_descriptors, u64);
    WIRE_AT(17, timeline_option, u8);
    WIRE_AT(18, timeline_context, u16);
    WIRE_AT(20, timeline_count, u8);

    // answer_out_of_memory
    WIRE_AT(4, answer, u32); ///< 0: render what is there
    WIRE_AT(12, answer_context, u32);
    WIRE_AT(16, answer_trace, u32);
    WIRE_AT(20, answer_slot, u32);

    // finish_request
    WIRE_AT(4, kick, u32); ///< a queue
    WIRE_AT(12, finished, Pointer<Channel>);
    WIRE_AT(20, finish_trace, u32);

    WIRE_AT(4, power_down, u32); ///< set_power_down: whether an idle GPU may be switched off
};
static_assert(sizeof(ControlEntry) == 40);
inline constexpr std::uint64_t timeline_address_mask = (std::uint64_t{1} << 40) - 1;

} // namespace graphics::wire
