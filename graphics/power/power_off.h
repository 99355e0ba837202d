#pragma once

#include "graphics/wire/power_record.h"

namespace graphics {

/// Nothing runs on the GPU any more. With `forced` it stays off until there is work; otherwise
/// perhaps only for a phase of its duty cycle.
void kqoPowerOffGPU(wire::PowerRecord& power, bool forced);

} // namespace graphics
