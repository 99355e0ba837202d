#pragma once

#include "camera/filters/Algorithm/PDAF/pixelengine/Context.h"
#include "camera/records/focus_pixels/SensorDescr.h"

namespace PDAF {

/// Finds the cells of `crop` in what up to two raw scalers have collected: from `afeRects`, and
/// their pixel values from `fpcRects`. All are in pixels of the whole sensor.
void GetPixelEngineInputGeometryForCrop(const SensorDescr& sensorDescr, unsigned int mode,
                                        unsigned int verticalMode, const Rect& crop,
                                        const Rect* afeRects, const Rect* fpcRects,
                                        PixelEngine::Geometry::AFE* afeGeom);

} // namespace PDAF
