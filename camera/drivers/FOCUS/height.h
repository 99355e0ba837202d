#pragma once

#include "arch/saturate.h"
#include "camera/drivers/FOCUS/position/curve.h"

namespace focus {

/// A height as the drivers' interface has it.
inline int z(float micrometres) { return arch::saturate<int>(micrometres * um); }

} // namespace focus
