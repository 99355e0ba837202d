#pragma once
// How one frame's defective pixels are found and replaced.

#include "camera/records/pipeline/defect_settings.h"

namespace dpc {

inline constexpr std::uint16_t usual_low_light = 5; ///< lux

/// For as many static defects as the settings count already. `general`: the frame is a picture of
/// the host's.
void fill_settings(sRawProcDPCCreskSettings& settings, const sRawProcDPCFrame& frame, bool general,
                   std::uint16_t low_light_lux = usual_low_light);

} // namespace dpc
