#pragma once
// The matrices and gains of the controllers, as design/stabiliser_controllers.py has made them.

#include "camera/drivers/OIS/parameter_sets.h"
#include "camera/numerics/state_space.h"

namespace ois {

#include "camera/drivers/OIS/controller_tables.inc"

} // namespace ois
