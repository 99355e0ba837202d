#pragma once
// What a host tells a camera about colours: how its kind of module sees white, and which colours
// may be white under some lamp.

#include "chip/host/camera/camera_host.h"

namespace chip {

/// Without it, white is the mean of all that is in view, and a wooden table turns grey. And a
/// module's own tint counts as that of a lamp.
bool choose_whites(CameraHost& camera, std::uint16_t channel);

} // namespace chip
