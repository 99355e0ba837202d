#pragma once
// The focus sensor's record from the legacy layout.

#include "camera/drivers/NVMParser/blocks/build_info.h"
#include "camera/drivers/NVMParser/legacy/blocks.h"
#include "camera/records/lens/focus_calibration.h"

namespace nvm {

/// How long the block of the first, second or third generation is.
std::size_t legacy_aps_length(unsigned generation);

/// All but the peak limits. False when the distortion block's fields had to be left out.
bool read_legacy_aps(const LegacyBlocks& blocks, Bytes image, const Module& module,
                     sApsCalData& record);

} // namespace nvm
