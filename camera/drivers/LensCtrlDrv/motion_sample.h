#pragma once
// A record of the device's motion as the host gets it, and back again when the host replays one.

#include "camera/records/host/sections.h"
#include "camera/records/motion.h"

namespace lens {

/// Whether a record can be true. One that isn't would stay in the loops' filters.
bool is_sound(const sMotionDataMeta& record);

sMotionSample host_sample(const sMotionDataMeta& record);
sMotionDataMeta motion_record(const sMotionSample& sample);

} // namespace lens
