#pragma once
// A module's memory as its factory leaves it. Each writer rounds the description to what the image
// holds. With an inventor it makes every value up, but for those that decide the layout.

#include "chip/devices/calibration/module.h"
#include "chip/devices/calibration/sheet.h"
#include "chip/devices/sensor/frame.h"

namespace chip::calibration {

using Image = std::vector<std::uint8_t>;

/// A header of offsets, and the blocks that `revisions` names.
Image image_with_header(Module& module, const Revisions& revisions,
                        const Sheet::Inventor& inventor = {});
/// The Y37 module program's fixed layout: identity and optics only.
Image y37_image(Module& module, bool wide, const Sheet::Inventor& inventor = {});
/// The fixed layout of the IMX314's and IMX354's modules: identity, colours and shading.
Image front_image(Module& module);
/// The fixed layout of the IMX405's modules: identity, colours, shading of 17 x 13 points, focus
/// and its sensor.
Image wide_image(Module& module, const Sheet::Inventor& inventor = {});
/// The memory of the VD56's modules: identity, and shading of 9 x 9 points, or of 9 x 11.
Image infrared_image(Module& module);
/// Identity, colours, shading of 15 x 11 points, and the array's defects.
Image imx414_image(Module& module, std::span<const StuckPixel> defects = {});
Image imx514_image(Module& module, std::span<const StuckPixel> defects = {});

} // namespace chip::calibration
