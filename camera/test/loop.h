#pragma once
// A control loop in the whole camera, from the scene through statistics, filter and capture back to
// sensor or lens: the same against the firmware in a test's process and against the image. Each
// prints what has gone wrong.

#include "chip/host/camera/camera_system.h"

namespace camera::test {

struct Loop {
    const char* name;
    bool (*closes)(chip::CameraSystem& system); ///< which has booted
};
/// Those of the subject that the program is linked with.
extern const std::span<const Loop> loops;

} // namespace camera::test
