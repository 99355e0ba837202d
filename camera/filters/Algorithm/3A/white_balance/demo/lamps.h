#pragma once
// A host that looks at a grey card through the wide camera while its lamp changes. It runs the same
// natively and on the machine.

#include "chip/host/camera/camera_system.h"

namespace camera::demo {

/// The camera has been started. Answers what has gone wrong, or null. `briefly` leaves out the
/// histogram scheme, which takes seconds.
const char* change_lamps(chip::CameraSystem& system, bool briefly = false);

} // namespace camera::demo
