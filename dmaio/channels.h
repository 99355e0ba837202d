#pragma once
// Which endpoints and shims the channels of each kind of device have, and their names.

#include "dmaio/hardware.h"
#include "dmaio/protocol.h"

namespace dmaio {

/// Devices of one kind with consecutive numbers. Each has two endpoints: to the device, then from
/// it.
struct Channels {
    static constexpr std::uint8_t no_type = 0xff; ///< no host may ask for them

    const char* name;
    std::uint8_t first_number; ///< in the name
    std::uint8_t devices;
    std::uint8_t first_endpoint;
    bool to_device, from_device; ///< the directions that they have
    std::uint8_t device_type;
    std::uint8_t first_shim;

    constexpr std::uint8_t endpoint(std::uint32_t device, Direction direction) const {
        const std::uint32_t from = direction == Direction::from_device ? 1 : 0;
        return static_cast<std::uint8_t>(first_endpoint + 2 * device + from);
    }
    constexpr bool has(Direction direction) const {
        return direction == Direction::to_device ? to_device : from_device;
    }
};

inline constexpr std::array<Channels, 8> channels{{
    {"SPI", 0, 5, 20, true, true, 0, 0},
    {"UART", 0, 9, 60, true, true, 1, 5},
    {"MCA", 0, 10, 40, true, true, 2, 14},
    {"MCA", 10, 2, 120, true, true, 2, 24},
    {"DPA", 0, 2, 100, true, false, 3, 26},
    {"ZEPH_DUNVO", 0, 13, 140, true, true, 5, 28},
    {"ZEPH_PDM", 0, 1, 210, false, true, 7, 48},
    {"PDM", 0, 1, 90, false, true, Channels::no_type, 0},
}};

/// "Unknown" where there is no such channel.
const char* endpoint_name(std::uint32_t endpoint);

} // namespace dmaio
