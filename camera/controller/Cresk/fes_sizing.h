#pragma once
// How large the front-end scaler's (FES) crop and output have to be. The host names its crops in
// the output that it has set itself, the reference. Nothing here changes a channel.

#include "camera/controller/channel_info.h"

namespace camera {

/// At the reference's scale: of the whole frame, and a twentieth more.
sRectSize largest_fes_output(const sDSCChannelInfo& chDescr, sRectSize limit);

/// The least that serves the crops which the host has asked for; nothing when there are none.
std::optional<sScaledWindow> optimal_fes(const sDSCChannelInfo& chDescr);

/// Whether the noise reduction takes what the scaler makes of it.
bool is_fes_output(const sDSCChannelInfo& chDescr, sRectSize size);

/// A crop of the reference in the output of `fes`.
sBTRect crop_in_fes(const sDSCChannelInfo& chDescr, const sScaledWindow& fes, const sBTRect& crop);

} // namespace camera
