#pragma once
// Where no face is found, a person's body may stand for one: above all a dark one before a bright
// background.

#include "camera/drivers/Algorithm/3A/common/Services.h"
#include "camera/drivers/Algorithm/3A/exposure/Thumbnail.h"

namespace aaa::exposure {

struct BodyLight {
    s32 luma = 0;
    float weight = 0; ///< as a share of the frame
};

/// From fractions of the detector's input in that frame to fractions of the thumbnail.
sFloatRect MapBodyRectToThunmbnail(const sFloatRect& rect, u32 frame, const sMetaData& meta,
                                   const StatsView& stats, const Services& services);

/// The region's rectangles are fractions of the thumbnail.
BodyLight estimateBodyAve(const Thumbnail& picture, const BodyRegion& region);

} // namespace aaa::exposure
