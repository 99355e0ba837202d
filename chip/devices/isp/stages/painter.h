#pragma once
// Writes a picture that is known point by point, at the cost of few points.

#include "chip/devices/isp/job.h"
#include "chip/devices/isp/stages/arithmetic.h"

#include <functional>

namespace chip::isp {

using Picture = std::function<Pixel(Point)>;

/// Through those of the two channels that are on; either may be `no_channel`. The picture is asked
/// for the middle of each cell, in the pixels of the luma plane, or of a chroma plane by itself.
void paint(const Job& job, Detail detail, std::uint32_t luma, std::uint32_t chroma,
           const Picture& picture);
/// Each cell has a value for each of the four colours.
void paint_raw(const Job& job, Detail detail, std::uint32_t channel,
               const std::function<std::int32_t(Point)>& picture);

/// The picture that these channels read. Without chroma it is grey, without luma black.
Picture picture_in_memory(const Job& job, std::uint32_t luma, std::uint32_t chroma);

} // namespace chip::isp
