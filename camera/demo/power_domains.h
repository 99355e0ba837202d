#pragma once

#include "chip/devices/power/power_manager.h"

#include <cstdio>

/// What the firmware has done to the two domains that it switches, as the power manager saw it.
inline void show_power_domains(const chip::IspPowerManager& manager) {
    constexpr struct {
        unsigned number;
        const char* name;
    } domains[] = {{power_manager::back_end, "back end"}, {power_manager::depth, "depth block"}};
    for (const auto& [number, name] : domains)
        std::printf("board:    the %s is %s: switched on %u times, off %u times\n", name,
                    manager.on(number) ? "on" : "off", manager.power_ups(number),
                    manager.power_downs(number));
}
