#pragma once
// A limit that lies between two performance states is kept by changing between them, one below the
// slowest state by switching the GPU off for a part of each period.

#include "graphics/wire/power_record.h"

namespace graphics {

std::uint64_t period_ticks(const wire::PowerRecord& power);

/// The lowest of all limits that somebody has set, and what it means for the next period.
void kqoSelectPerformanceLimit(wire::PowerRecord& power);
/// Brings the GPU to where it has to be now.
void kqoDutyCycleStep(wire::PowerRecord& power);

/// Later in a period of dithering: the upper state's turn.
void switch_to_upper_step(wire::PowerRecord& power);
/// To the state that the selected step wants.
void follow_selected_step(wire::PowerRecord& power);

} // namespace graphics
