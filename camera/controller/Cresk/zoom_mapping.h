#pragma once
// From a zoom factor to the chain of crops between the sensor and the outputs. Nothing here changes
// a channel. Every crop lies inside the one before it, whatever is asked for.

#include "camera/controller/base/zoom_limits.h"
#include "camera/controller/channel_info.h"

namespace camera {

struct ZoomGeometry {
    sBTRect sensorReadOutCrop, dmaSrcCrop, fesCrop;
    sRectSize fesOutput;
    std::array<sBTRect, 2> croppedRectScaler;
    sBTRect yccCrop;
    /// What the crops haven't achieved of each output's factor.
    ZoomFactors residual;
};

struct ZoomLimits {
    sMaxZoomFactor factors;
    std::uint16_t readOutX = 0xFFFF, readOutY = 0xFFFF; ///< the most that the sensor can leave out
};

/// A sensor that keeps its read-out for the stream gets it from a mapping with `force1x`, which is
/// then one of no zoom.
ZoomGeometry MapZoomFactor(const sDSCChannelInfo& chDescr, const ZoomLimits& limits,
                           std::uint16_t zoom, bool force1x);
ZoomGeometry MapPerOutputZoomFactor(const sDSCChannelInfo& chDescr, const ZoomLimits& limits,
                                    ZoomFactors zoom, bool force1x);

/// The middle of a picture that shows the rest of a zoom.
sBTRect cropped_by_residual(const sBTRect& picture, std::uint16_t residual);

/// How far a scaler's output is zoomed in by these crops: across, and down.
std::array<std::uint16_t, 2> zoom_of(const sDSCChannelInfo& chDescr, const sBTRect& fesCrop,
                                     const sBTRect& scalerCrop, std::size_t scaler);

} // namespace camera
