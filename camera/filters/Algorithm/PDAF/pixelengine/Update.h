#pragma once
// One piece of work for the pixel engine: some tiles of a region in a frame.

#include "camera/filters/Algorithm/PDAF/FrameInfo.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/Context.h"
#include "camera/filters/Algorithm/PDAF/roimanager/regions.h"

namespace PDAF {

struct Update {
    std::int32_t id;       ///< the region's; -1: for a focus map
    Rect subsetSensorRect; ///< what is measured, in pixels of the whole sensor
    Rect subsetTileRect;   ///< the same in tiles of the region
    Rect sensorRect;       ///< the region
    Vector2 tileSize, tileCount;
    FrameInfo frameInfo;

    std::uint16_t noiseTable[65]; ///< at each signal level
    std::uint16_t reserved1;
    float biasScale; ///< the defocus that no phase shift reads as
    std::uint8_t reserved2[64];
    PixelEngine::Context context;
    std::uint8_t reserved3[116];
};
static_assert(offsetof(Update, frameInfo) == 68 && offsetof(Update, noiseTable) == 312 &&
              offsetof(Update, context) == 512 && sizeof(Update) == 520704);

/// Completes an update whose head and frame are filled in, and the rest is zero.
void UpdateSetup(const Sensor& sensor, unsigned int mode, RoiType roiType, bool correlation,
                 unsigned char mergeMode, const MiniMap& miniMap, Update& update);

} // namespace PDAF
