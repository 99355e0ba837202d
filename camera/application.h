#pragma once

class CObject;

namespace camera {

/// Builds what serves the host's commands; null without memory. `controller.cpp` has the camera's,
/// `test_controller/` another.
CObject* create_controller();

} // namespace camera
