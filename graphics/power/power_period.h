#pragma once
// Power periods: a clock that starts with the first power-up. At the end of each period the
// firmware accounts what has happened and decides how fast the GPU may be in the next one.

#include "graphics/wire/power_record.h"

namespace graphics {

/// The GPU has just come up. Periods that ended while it was off are accounted now.
void go_on_with_periods(wire::PowerRecord& power);
/// A period has ended while the GPU was on.
void end_period(wire::PowerRecord& power);

} // namespace graphics
