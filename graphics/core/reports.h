#pragma once
// What the host gets to read: log lines, events, trace and statistics. Safe everywhere unless a
// line says otherwise.

#include "graphics/core/shared.h"
#include "graphics/wire/trace_code.h"
#include "kernel/status.h"

#include <array>
#include <cstdint>
#include <span>
#include <type_traits>

namespace graphics {

/// Tells the host that a ring has something for it. Never waits: KOR_ST_FULL when the mailbox is.
kor_status tell_host();
inline bool notify_host() { return tell_host() == KOR_ST_OK; }

/// Ends with the host's log of the calling context. A line that finds no room leaves a gap in the
/// serial numbers.
[[gnu::format(printf, 1, 2)]] void kqoLogPrintf(const char* format, ...);

/// The first line, once in the life of the host's memory, however often the firmware starts.
void kqoPrintBanner();

/// Stops the firmware because of something that must not be.
[[noreturn]] void fatal_error(const char* function, const char* reason);

/// Anything that can be reported, as a number.
template <typename T>
std::uint64_t as_word(T value) {
    if constexpr (std::is_pointer_v<T>)
        return reinterpret_cast<std::uintptr_t>(value);
    else
        return static_cast<std::uint64_t>(value);
}
template <typename T>
std::uint64_t as_word(const wire::Field<T>& value) {
    return as_word(T{value});
}

using wire::TraceCode;

inline bool is_traced(TraceCode code) {
    return kqoOptions.trace_categories >> (static_cast<std::uint32_t>(code) >> 8 & 0x1f) & 1;
}

/// Appends a record whatever the host wants to see.
void kqoTraceEvent(TraceCode code, std::uint32_t word, const std::array<std::uint64_t, 4>& values);
/// Appends one if the host wants to see its category.
template <typename... Values>
void trace(TraceCode code, Values... values) {
    if (is_traced(code)) kqoTraceEvent(code, 0, {as_word(values)...});
}

enum class Statistics : std::uint32_t {
    energy = 0,
    power_up = 2,
    power_off = 3,
    utilisation = 4,
    partial_renders = 5,
    failure = 7,
    power_filters = 9,
    performance_state = 11,
    local_power = 12,
};
/// Appends a record with the type's fields: first those of 32 bits, then the one of 64.
void kqoStatsAdd(Statistics type, std::span<const std::uint64_t> fields);
template <typename... Fields>
void kqoStatsAdd(Statistics type, Fields... fields) {
    const std::uint64_t all[] = {as_word(fields)...};
    kqoStatsAdd(type, std::span<const std::uint64_t>(all));
}

/// Waits until the host has room for it. For threads.
void post_event_record(const wire::EventRecord& record);

} // namespace graphics
