#pragma once
// From the firmware to the host: log lines, events, trace and statistics, each in a ring.

#include "graphics/wire/field.h"
#include "graphics/wire/ring.h"

#include <array>

namespace graphics::wire {

/// Who reports. Each context has a log of its own.
enum class Context : std::uint8_t { interrupt, background, sampler, power, recovery, exception };
inline constexpr std::size_t context_count = 6;

/// What stands in a log's ring; the text is found by the sequence number.
union LogDescriptor {
    static constexpr std::uint32_t log_line = 2;
    WIRE_SIZE(56);
    WIRE_AT(0, kind, u32);
    WIRE_AT(4, extra_payloads, u32);
    WIRE_AT(8, sequence, u32); ///< modulo ring_size
};
static_assert(sizeof(LogDescriptor) == 56);

struct LogPayload {
    static constexpr std::uint32_t log_text = 3;
    u32 kind;
    u32 serial; ///< of all lines of the context: a gap tells of lines that found no room
    u64 time;
    std::array<char, 200> text; ///< ends with a zero
};
static_assert(sizeof(LogPayload) == 216);

struct TraceRecord {
    static constexpr std::uint32_t trace = 5;
    static constexpr unsigned context_shift = 24; ///< above the code
    u32 kind;
    u64 time;
    std::array<u64, 4> values;
    u32 code;
    u32 word;
    u32 unused;
};
static_assert(sizeof(TraceRecord) == 56);

struct StatisticsRecord {
    u32 type;
    std::array<std::byte, 36> fields; ///< by type: core/statistics.cpp
};
static_assert(sizeof(StatisticsRecord) == 40);

enum class Event : std::uint32_t {
    stamps = 1,        ///< work is done
    failure = 4,       ///< the firmware has given up on the GPU
    out_of_memory = 7, ///< of a parameter buffer: the host has to answer
    request = 8,       ///< the host must act on work before that can retire
};

/// The fields after the type depend on it.
union EventRecord {
    WIRE_SIZE(56);
    WIRE_AT(0, type, u32);

    WIRE_AT(4, stamps, std::array<u32, 4>); ///< bit n: stamp n has changed

    // failure
    WIRE_AT(4, token, u64);
    WIRE_AT(12, failed_work, u32);    ///< all ones: none
    WIRE_AT(24, failed_channel, u32); ///< its group
    WIRE_AT(32, processor_state, u32);
    WIRE_AT(36, schedulers, u32);
    WIRE_AT(40, vertex_work, std::array<u64, 2>);

    // out_of_memory
    WIRE_AT(4, context, u32);
    WIRE_AT(8, parameter_buffer, u32);
    WIRE_AT(12, question, u32);
    WIRE_AT(16, slot, u32);

    // request
    WIRE_AT(4, reason, u32); ///< 0: a render with partial renders, 1: compute work was stopped
    WIRE_AT(8, kind, u32);   ///< of the data master
    WIRE_AT(12, tag, u64);   ///< the command's, its halves swapped
};
static_assert(sizeof(EventRecord) == 56);

} // namespace graphics::wire
