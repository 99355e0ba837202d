#pragma once
// Where in a channel's frames faces are looked for, and how large the detector's input is.

#include "camera/controller/channel_info.h"

namespace camera {

/// From the host's window, which is in thousandths of the preview's crop, to `fdWindow`.
void UpdateFDCrop(sDSCChannelInfo& chDescr);
/// The way back.
sCIspRectNormalized fd_window_for_host(const sDSCChannelInfo& chDescr);

/// The crop that the detector gets, and the size that it is scaled to.
sScaledWindow ComputeFDParam(const sDSCChannelInfo& chDescr);

} // namespace camera
