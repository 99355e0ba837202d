#pragma once
// The main scaler with a grid from its core. Each strip of the output has four corners in the
// input; between them x, y and w are interpolated, and then x and y divided by w. Or a table undoes
// the lens's distortion.

#include "chip/devices/isp/stages/painter.h"

#include <optional>

namespace chip::isp {

/// Nothing unless the job brings a buffer of one of the two.
std::optional<Picture> warped(const Job& job, Picture input);

} // namespace chip::isp
