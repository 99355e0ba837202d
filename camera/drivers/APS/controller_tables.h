#pragma once
// The matrices and gains of the controllers, as design/focus_controllers.py has made them.

#include "camera/drivers/APS/CApsControllerPositionStabilization.h"

namespace aps {

#include "camera/drivers/APS/controller_tables.inc"

} // namespace aps
