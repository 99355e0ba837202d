#pragma once
// The trace of the serial links. Each link is a class of its own, named by its trace index.

#include "alwayson/OSPRY/profile.h"

namespace serial_trace {

/// What the host enables. The bits of `bytes` and `statistics` are placeholders.
enum Bit : std::uint32_t {
    link = 1,
    bytes = 2,
    switches = 3,
    statistics = 4,
    service = 5,
    ring = 8
};

// The events of devices and transports.
inline constexpr std::uint32_t bytes_read = 9, bytes_written = 10, counts = 50, ring_filled = 51;
inline constexpr std::uint32_t receive_switched = 60, transmit_switched = 61, power_switched = 62,
                               draining = 63;

inline void event(std::uint32_t index, Bit bit, std::uint32_t what, std::uint32_t a = 0,
                  std::uint32_t b = 0, std::uint32_t c = 0, std::uint32_t d = 0) {
    OSPRY_profile_event(OSPRY_profile_get(zeph::profile::serial), index, bit, what, a, b, c, d);
}

inline void data(std::uint32_t index, Bit bit, std::uint16_t what, OSPRYBytes content) {
    OSPRY_profile_event_data(OSPRY_profile_get(zeph::profile::serial), index, bit, what, content);
}

} // namespace serial_trace
