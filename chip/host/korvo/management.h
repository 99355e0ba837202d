#pragma once
// The messages of endpoint 0, with which a Korvo firmware and its host manage their link.

#include <cstdint>

namespace chip::management {

enum class Type : std::uint8_t {
    hello = 1,
    hello_reply = 2,
    ping = 3,
    pong = 4,
    endpoint = 5,
    firmware_power = 6,         ///< the host asks for a state
    firmware_power_reached = 7, ///< the firmware is in it
    endpoint_map = 8,           ///< those that the firmware has, those that the host starts
    power_reference = 10,       ///< 0: stay awake, 1: no longer
    host_power = 11,            ///< announced by the host, repeated by the firmware
};

/// What hello and its reply must agree on.
inline constexpr std::uint16_t protocol_version = 10;

inline constexpr std::uint64_t stop_endpoint = 1;
inline constexpr std::uint64_t start_endpoint = 2;

/// Power states as messages carry them. The sleeps have the numbers of the kernel's states.
enum class Power : std::uint32_t {
    off = 0x000,
    sleep_3 = 0x001,
    sleep_4 = 0x003,
    reduced = 0x010,
    on = 0x020,
    sleep_8 = 0x201,
    sleep_7 = 0x203,
};

inline constexpr unsigned type_shift = 52;
inline constexpr std::uint64_t fields = (std::uint64_t{1} << type_shift) - 1;

constexpr std::uint64_t message(Type type, std::uint64_t content) {
    return std::uint64_t{static_cast<std::uint8_t>(type)} << type_shift | (content & fields);
}
constexpr Type type_of(std::uint64_t message) {
    return static_cast<Type>(message >> type_shift & 0xf);
}

} // namespace chip::management
