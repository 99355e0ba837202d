#pragma once
// The test controller's way to power the camera's board on and off.

#include "camera/test_controller/test_commands.h"

class CObject;

namespace camera {

/// Answers the command's value.
std::uint32_t run_board_command(const TestCommand& command, CObject& controller);

} // namespace camera
