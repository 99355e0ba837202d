#pragma once
// The two vision pipes, for frames that a sensor interface passes to them: luma of the scene,
// subsampled and resized. Their noise filter, look-up table and statistics aren't modelled.

#include "chip/devices/front_end/sensor_interface.h"

namespace chip {

/// Writes the outputs of the pipes that the frame is routed to, and reports them done.
void resize_for_vision(Coprocessor& coprocessor, IspConfig& config, const isp::Bank& bank,
                       const Scene& scene, const SensorInterface::Passage& passage);

} // namespace chip
