#pragma once
// The chips that measure where their lens is.

#include "camera/drivers/FOCUS/position/chip.h"

namespace focus {

extern const PositionChip ad5842_position, ad5843_position, ad5844_position;
extern const PositionChip rohm64293_position, rohm64305_position;

} // namespace focus
