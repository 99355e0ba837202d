#pragma once
// The whole loop, from the scene through statistics, filter and capture to the lens: the same
// against the firmware in a test's process and against the image. Each prints what has gone wrong.

#include "chip/host/camera/camera_system.h"

namespace camera::test {

struct FocusLoop {
    const char* name;
    bool (*closes)(chip::CameraSystem& system); ///< which has booted
};
extern const std::span<const FocusLoop> focus_loops;

} // namespace camera::test
