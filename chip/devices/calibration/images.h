#pragma once
// A module's memory as its factory leaves it. Each writer rounds the description to what the image
// holds. With an inventor it makes every value up, but for those that decide the layout.

#include "chip/devices/calibration/module.h"
#include "chip/devices/calibration/sheet.h"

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

} // namespace chip::calibration
