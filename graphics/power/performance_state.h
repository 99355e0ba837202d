#pragma once
// The GPU's performance states: 0 is off, 1 the slowest.

#include "graphics/wire/power_record.h"

#include <cstdint>

namespace graphics {

enum class Poll : std::uint8_t { before, after, both };
/// Writes the power manager's register, and waits for an earlier change, for this one, or for both.
void kqoSetPerformanceState(std::uint32_t state, Poll poll, std::uint32_t microseconds);

/// The same for a GPU that stays on, with all that has to be noted.
void kqoChangePerformanceState(std::uint32_t state);

/// As the record says, which the host could have changed.
std::uint32_t performance_state();

/// Charges the time until now to the state, as long as it counts.
void update_weighted_residency(wire::PowerRecord& power, std::uint64_t now);
/// Adds what has passed until `end` to the state's time in this period.
void add_residency(wire::PowerRecord& power, std::uint32_t state, std::uint64_t end);

void report_performance_state(bool flag);

} // namespace graphics
