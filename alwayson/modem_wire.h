#pragma once
// What crosses the serial line to the modem, and what the host sees of it.

#include <cstddef>
#include <cstdint>

namespace zeph::modem {

/// The payload follows, and then the CRC-16/MODBUS of both, low byte first.
struct FrameHeader {
    static constexpr std::uint8_t urgent = 1 << 0;

    char magic[3] = {'O', 'C', 'P'};
    std::uint8_t type = 0;
    std::uint16_t length = 0; ///< of the whole frame
    std::uint8_t flags = 0;
    std::uint8_t sequence = 0;
};
static_assert(sizeof(FrameHeader) == 8);

inline constexpr std::size_t frame_overhead = sizeof(FrameHeader) + 2;
inline constexpr std::size_t longest_frame = 256, longest_wake_blob = 32;

// Types. Requests lie below 128, their answers 128 above them, and all else from 192 on.
inline constexpr std::uint8_t echo_request = 0, motion_request = 32;
inline constexpr std::uint8_t echo_answer = 128; ///< four zeros, then the request's bytes inverted
inline constexpr std::uint8_t motion_answer = 160;
inline constexpr std::uint8_t motion_data = 196, trace_record = 226, link_control = 227;

/// The first byte of a control packet.
enum Control : std::uint8_t { wake, sleep, none = 4 };

// Commands of the service "baseband".
inline constexpr std::uint16_t send_echo = 0, do_nothing = 29, read_echo = 33;

// Its properties.
inline constexpr std::uint32_t line_settings = 65, line_rate = 66, statistics = 208, disabled = 209,
                               wake_blob = 210, retries = 212, handshake_timeout = 213;

struct LinkCounters {
    std::uint32_t wakes_started, wakes_completed, wake_timeouts, given_up, disables_while_waking,
        wakes_by_modem;
};

/// Times are in microseconds.
struct [[gnu::packed]] Statistics {
    std::uint32_t disables;
    std::uint64_t disabled_at;
    std::uint32_t sent;
    std::uint32_t sent_by_range[3]; ///< requests, answers, others
    std::uint64_t sent_at;
    std::uint32_t received, receive_errors;
    std::uint32_t received_by_range[3];
    std::uint64_t received_at;
    LinkCounters link;
};
static_assert(sizeof(Statistics) == 88 && offsetof(Statistics, link) == 64);

} // namespace zeph::modem
