#pragma once
// The hub's trace. A writer does nothing unless its profiler exists and the host has enabled the
// event. All are safe on any thread and in interrupt handlers.

#include "alwayson/OSPRY/core/request.h"
#include "alwayson/profile_wire.h"

class Profiler;

/// Null when there is none of that number.
Profiler* OSPRY_profile_get(std::uint32_t number);
/// In microseconds.
std::uint64_t OSPRY_profile_timestamp();

// --- events ---

/// A trace point of the motion code: the low byte of `event` is its class, the next one its bit.
/// Only level 7 is traced. A time of 0 is now.
void OSPRY_profile_trace(std::uint32_t level, std::uint32_t event, std::uint64_t time,
                         std::span<const std::uint32_t> values);
/// An event of a serial link, whose trace index is the class.
void OSPRY_profile_event(Profiler* profiler, std::uint32_t eventClass, std::uint32_t bit,
                         std::uint32_t a, std::uint32_t b = 0, std::uint32_t c = 0,
                         std::uint32_t d = 0, std::uint32_t e = 0);
void OSPRY_profile_event_data(Profiler* profiler, std::uint32_t eventClass, std::uint32_t bit,
                              std::uint16_t tag, OSPRYBytes data);
void OSPRY_profile_audio_event(Profiler* profiler, std::uint32_t a, std::uint32_t b,
                               std::uint32_t c, std::uint32_t d, std::uint32_t e);
/// The host is being woken, for the reason with that index.
void OSPRY_profile_wake(std::uint32_t index, std::uint64_t value);

// --- records, whatever is enabled ---

std::uint32_t OSPRY_profile_next_sequence();
/// At most six values.
void OSPRY_profile_write(Profiler* profiler, std::uint32_t id, std::uint32_t sequence,
                         std::uint64_t time, std::span<const std::uint32_t> values);
inline void OSPRY_profile_write6(Profiler* profiler, std::uint32_t id, std::uint32_t sequence,
                                 std::uint64_t time, const std::uint32_t (&values)[6]) {
    OSPRY_profile_write(profiler, id, sequence, time, values);
}
/// In as many records as it takes.
void OSPRY_profile_write_data(Profiler* profiler, std::uint32_t id, std::uint32_t sequence,
                              std::uint64_t time, std::uint16_t tag, OSPRYBytes data);
/// After a write: a queue that has become full enough is sent to the host.
void OSPRY_profile_kick(Profiler* profiler);
