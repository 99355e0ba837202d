#pragma once
// The kernel's trace: events in a ring that the host reads over an endpoint of its own.

#include "kernel/devices/device.h"
#include "kernel/status.h"

#include <cstdint>

/// As the host reads it.
struct kor_kdebug_event {
    std::uint64_t time; ///< in ticks, written last; 0: not complete, or read already
    std::uint32_t code;
    std::uint32_t thread; ///< the low half of its record's address
    std::uint32_t arguments[4];
};
static_assert(sizeof(kor_kdebug_event) == 32);

/// The host's end of the trace (link/kdebug_endpoint.h).
extern kor_device* const KOR_DEV_KDEBUG;

/// From now on events are kept, up to `entries` of them until the host has read some.
/// KOR_ST_NOT_ACTIVE when the image has no endpoint for them.
kor_status KOR_kdebug_init(std::uint32_t entries, kor_device* device);
/// What the host is to make of the events' times.
void KOR_kdebug_set_time_type(std::uint32_t type);

/// The host doesn't want events of this code.
inline constexpr kor_status KOR_ST_FILTERED = 2;

/// Adds an event with up to four 32-bit arguments. KOR_ST_FILTERED, KOR_ST_FULL, KOR_ST_NOT_PRESENT
/// without a ring, KOR_ST_NOT_ACTIVE while the host has switched recording off. Safe everywhere.
kor_status _kor_kdebug_record(std::uint32_t code, std::uint32_t argument_count, ...);

/// Where events go. One slot always stays free.
struct kor_kdebug_ring {
    static constexpr std::uint32_t filter_size = 8192;

    kor_kdebug_event* events = nullptr;
    /// A bit for each group of 0x10000 codes; clear: dropped.
    const std::uint8_t* filter = nullptr;
    std::uint32_t slots = 0;
    std::uint32_t low_water = 0; ///< the host is asked to read when there is no more room than this
    std::uint32_t read_index = 0;
    std::uint32_t write_index = 0;
    std::uint32_t enabled = 0;
    std::uint32_t time_type = 0;
    kor_device* device = nullptr;

    /// For an image that wants to know what came before the ring: the latest events, round and
    /// round.
    kor_kdebug_event* early_events = nullptr;
    std::uint32_t early_slots = 0;
    std::uint32_t early_count = 0;
};
extern kor_kdebug_ring _kor_kdebug;
