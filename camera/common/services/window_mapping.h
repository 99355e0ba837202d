#pragma once
// Rectangles between the coordinate systems of a frame's geometry. Pure functions, in single
// precision. A geometry with zero sizes gives saturated or zero results.

#include "camera/records/proc_window.h"

namespace window_mapping {

/// By way of the sensor's frame. Neither domain may be DOMAIN_INVALID.
sBTRect map(const sProcWindowRectDatabase& geometry, eProcWindowDomain from, eProcWindowDomain to,
            const sBTRect& rect, bool stillPath);

/// From sensor pixels to fractions of the sensor's frame.
sFloatRect normalised(const sProcWindowRectDatabase& geometry, const sBTRect& rect);
/// Computes those of `normCrops` that the mask names; VISION1 and VISION2 have none.
void normalise_crops(sProcWindowRectDatabase& geometry, std::uint32_t cropMask);

/// Into a centred view that shows `fraction` of the field; all zero outside of it.
sCIspRectNormalized into_view(float fraction, const sCIspRectNormalized& rect);

} // namespace window_mapping
