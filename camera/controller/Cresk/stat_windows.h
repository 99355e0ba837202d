#pragma once
// Between the thousandths in which the host names a window and the pixels in which statistics are
// taken.

#include "camera/controller/channel_info.h"

namespace camera {

/// Whether the statistics are to be told of a change of their windows now. Otherwise they are when
/// the stream starts or wakes, of all that is kept.
bool takes_windows(sDSCChannelInfo& chDescr);

/// The part of the sensor's frame that the preview shows.
sBTRect mapped_area(const sDSCChannelInfo& chDescr);
/// The part that it would show without a zoom.
sBTRect unzoomed_area(const sDSCChannelInfo& chDescr);

/// A window of the mapped area, cut off at its edges.
sBTRect StatWindowMap(const sDSCChannelInfo& chDescr, const sCIspRectNormalized& window);
/// The way back.
sCIspRectNormalized StatWindow2User(const sDSCChannelInfo& chDescr, const sBTRect& window);
/// A window of the whole frame.
sBTRect MapNormalizedRawRect2Stat(const sDSCChannelInfo& chDescr,
                                  const sCIspRectNormalized& window);

} // namespace camera
