#pragma once
// The pixels that a sensor interface writes to memory, taken from the scene.

#include "chip/devices/isp/pixels.h"
#include "chip/devices/scene/scene.h"
#include "chip/devices/sensor/frame.h"

namespace chip {

/// A part of a sensor's frame, and which of its pixels are taken.
struct Cutout {
    std::uint32_t x = 0, y = 0, width = 0, height = 0;
    std::uint32_t step_x = 1, step_y = 1;
};

/// Rows that the sensor doesn't send aren't written.
void write_picture(isp::PixelWriter& writer, const Scene& scene, const SensorFrame& frame,
                   const Cutout& cutout, Detail detail);

/// In a picture that is written already. Coarse cells have no slope, from which phase detection
/// tells how far a lens is off. So the two next pixels of the same colour get that of the scene,
/// too. The ISP's model leaves them out of its pictures. Only the middle `part` of the frame's
/// width and height gets them.
void write_focus_pixels(isp::PixelWriter& writer, const Scene& scene, const SensorFrame& frame,
                        const Cutout& cutout, float part = 1);

} // namespace chip
