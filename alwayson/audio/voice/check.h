#pragma once
// The voice trigger's texts for the checks of alwayson/audio/check.h.

#include "alwayson/audio/check.h"

namespace voice {

inline constexpr AudioCheckFormats check_formats{
    "pointer \"%s\" is null, cannot continue, %s(), line %d, status: 0x%x",
    "condition \"%s\" failed, %s() line %d, status: 0x%x",
    "expression \"%s\" failed, %s(), line %d, status: 0x%x",
    "expression \"%s\" failed, %s(), line %d, status: 0x%x",
    "failed, status: 0x%x, %s(), line %d: ",
};

} // namespace voice
