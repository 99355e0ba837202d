#pragma once

#include <cstdint>

namespace graphics {

/// Finds out what the GPU's faults are about, for the host to read in the firmware's status.
void capture_faults(std::uint32_t interrupts);

} // namespace graphics
