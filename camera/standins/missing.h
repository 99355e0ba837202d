#pragma once
// The subsystems that are only stand-ins in this build. A stand-in takes every command without
// doing its work, so the controller refuses the host's commands for these instead of answering
// "done".

#include "camera/wire/commands.h"

namespace camera {

/// A bit for each. Tests clear it, to see what reaches the stand-ins.
inline std::uint32_t missing_subsystems = 1 << wire::time_of_flight;

inline bool is_missing(wire::Need subsystem) { return (missing_subsystems >> subsystem & 1) != 0; }

} // namespace camera
