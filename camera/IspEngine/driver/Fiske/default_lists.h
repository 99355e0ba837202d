#pragma once
// What each driver's Reset() loads: the block's reset values, and some of its tables.

#include "camera/IspEngine/registers/map.h"

namespace blocks::defaults {

using List = std::span<const _sRegActionPair>;
extern const List raw_scalers, bayer, demosaic, multi_scale, noise, colour, back_end_scalers;

} // namespace blocks::defaults
