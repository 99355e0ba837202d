#pragma once
// The weights with which a defective pixel is made up from its neighbours.

#include "camera/records/pipeline/defect_settings.h"

#include <array>

namespace dpc {

/// The 24 neighbours within 5 x 5, row by row.
using Kernel = std::array<std::int16_t, 24>;
/// One for each colour, with 7 fraction bits. The darker the scene, the more they are plain means
/// of the pixel's own colour; other colours count by the white balance.
std::array<Kernel, 4> kernels_for(const sRawProcDPCFrame& stats, std::uint16_t low_light_lux);

/// The first generation has eight taps for each colour, with 12 fraction bits.
using OldKernels = std::array<std::int16_t, 32>;
struct OldKernelPair {
    OldKernels soft = {1024, 0,    1024, 1024, -341, 0,    -341, -341, 1707, 0,    1707,
                       0,    -683, 0,    -683, 683,  1707, 0,    1707, 0,    -683, 0,
                       -683, 683,  1024, 0,    1024, 1024, -341, 0,    -341, -341};
    OldKernels sharp = {1365, -341, 1365, 1024, -341, -341, -341, -341, 1365, 683,  1365,
                        0,    -683, 683,  -683, 341,  1365, 683,  1365, 0,    -683, 683,
                        -683, 341,  1365, -341, 1365, 1024, -341, -341, -341, -341};
    std::uint16_t gain_cap; ///< from here on they are all soft
};
/// The second pair is for frames with digital gain.
OldKernels old_kernels_for(const sRawProcDPCFrame& stats, const OldKernelPair (&pairs)[2]);

} // namespace dpc
