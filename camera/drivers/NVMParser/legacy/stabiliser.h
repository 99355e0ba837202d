#pragma once
// The stabiliser's record from the legacy layout, where the project says how the sensors are
// mounted.

#include "camera/drivers/NVMParser/blocks/build_info.h"
#include "camera/drivers/NVMParser/legacy/blocks.h"
#include "camera/records/lens/stabiliser_calibration.h"

namespace nvm {

/// Returns a status. A project without a stabiliser of a known design gets the common fields only.
std::uint32_t read_legacy_stabiliser(const LegacyBlocks& blocks, const Module& module,
                                     std::uint32_t actuator, sOisCalData& record);

} // namespace nvm
