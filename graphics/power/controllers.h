#pragma once
// What the firmware computes at the end of each power period.

#include "graphics/wire/power_record.h"

#include <cstdint>

namespace graphics {

/// The limit that keeps the foreground's share of the time near its target.
void kqoUpdateUtilisationControl(wire::PowerRecord& power);
/// After so long without work there is nothing to go on with.
void reset_utilisation_control(wire::PowerRecord& power);

/// The GPU was off for so many periods.
void catch_up_power_control(wire::PowerRecord& power, std::uint32_t periods);

/// The power-saving feature: limits the performance by the average power.
void kqoUpdatePowerLimit(wire::PowerRecord& power, std::uint32_t periods);

/// What the last `time` ticks have cost.
void kqoAccountEnergy(wire::PowerRecord& power, std::uint32_t time);
/// Counters that the GPU loses when it goes off.
void carry_energy(wire::PowerRecord& power);

} // namespace graphics
