#pragma once
// What a host tells a camera about colours: which of them may be white under some lamp.

#include "chip/host/camera/camera_host.h"

namespace chip {

/// Without it, white is the mean of all that is in view, and a wooden table turns grey.
bool choose_whites(CameraHost& camera, std::uint16_t channel);

} // namespace chip
