#pragma once
// The subsystems that are only stand-ins in this build. A stand-in takes every command without
// doing its work, so the controller refuses the host's commands for these instead of answering
// "done".

#include "camera/wire/commands.h"

namespace camera {

inline constexpr wire::Need missing_subsystems[] = {wire::motion_link, wire::neural_client};

constexpr bool is_missing(wire::Need subsystem) {
    return std::ranges::count(missing_subsystems, subsystem) != 0;
}

} // namespace camera
