#pragma once
// Which of the board's GPIOs switch a device's supplies, clock and reset.

#include <array>
#include <cstdint>

struct sPowerRailInfo {
    static constexpr std::uint16_t absent = 0xFFFF;

    /// What each does, and in which order they are switched, is the driver's knowledge.
    std::array<std::uint16_t, 10> gpio = {absent, absent, absent, absent, absent,
                                          absent, absent, absent, absent, absent};
};
static_assert(sizeof(sPowerRailInfo) == 20);
