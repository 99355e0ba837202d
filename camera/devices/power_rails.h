#pragma once
// A camera's supplies by what they feed, and which of the board's GPIOs switch a device's supplies,
// clock and reset.

#include <array>
#include <cstdint>

enum ePowerRail : std::uint32_t {
    POWER_RAIL_SENSOR,
    POWER_RAIL_SENSOR_2,
    POWER_RAIL_FOCUS,
    POWER_RAIL_STROBE, ///< or projector
    POWER_RAIL_FLASH,
    POWER_RAIL_ALL,
};

struct sPowerRailInfo {
    static constexpr std::uint16_t absent = 0xFFFF;

    /// What each does, and in which order they are switched, is the driver's knowledge.
    std::array<std::uint16_t, 10> gpio = {absent, absent, absent, absent, absent,
                                          absent, absent, absent, absent, absent};
};
static_assert(sizeof(sPowerRailInfo) == 20);
