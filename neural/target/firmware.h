#pragma once

#include "pellum/link/CEnvironment.h"

namespace neural {

/// On the boot context: meets the host and spawns the task that builds the controller. The caller
/// then lets the environment idle. Natively `_kor_native_start()` comes first.
CEnvironment& start();

} // namespace neural
