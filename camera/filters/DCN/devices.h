#pragma once

#include "camera/filters/DCN/modules/fd/platforms.h"

/// The device that this firmware runs on. It is in the log from a debug level of 30 on.
SysPlatformId this_device(int level);
