#pragma once

#include <cstdint>

namespace graphics {

enum class EstimatorStep : std::uint8_t { power_up = 1, state_change, period };
/// Tells the GPU's power estimator how voltage and temperature are now, at a power-up also all that
/// it has forgotten. Does nothing on a GPU that doesn't count its energy.
void kqoProgramPowerModel(EstimatorStep step);

} // namespace graphics
