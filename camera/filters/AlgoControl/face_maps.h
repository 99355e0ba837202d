#pragma once
// The sizes of the face detector's maps. Commands set them, and so may a frame's metadata.

#include "camera/filters/AlgoControl/descriptor.h"

namespace algo {

/// `crop` counts whole pixels, also where the source has only every other column. False, and
/// nothing changes, when it leaves the source.
bool FaceSourceSet(Drivers& drv, sSize16 source, sBTRect crop, bool halved);
/// For the crop that has been set. Level 1 is up to twice as large.
void FaceMapSizeSet(Drivers& drv, FaceParams& fd, sSize16 size);

constexpr u16 doubled(u16 length) { return static_cast<u16>(2 * length); }

} // namespace algo
