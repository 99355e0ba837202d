#pragma once
// A map of the whole frame's defocus, for the host. It is measured piece by piece; the rest keeps
// what was measured before.

#include "camera/filters/Algorithm/PDAF/pixelengine/Update.h"
#include "camera/records/focus/pdaf_result.h"
#include "camera/records/focus_pixels/SensorDescr.h"

namespace PDAF {

struct FocusMap {
    static constexpr int tilesMax = 512;

    struct Entry {
        std::int16_t defocus; ///< 8 fraction bits
        std::uint8_t weight, count;
        std::uint8_t valid, notMeasured;
        std::uint8_t source; ///< the upper bits of the tile's flags
        std::uint8_t flare;
    };
    struct Window {
        std::uint16_t x, y, width, height;
    };

    std::uint8_t valid;
    std::uint32_t frameIndex;
    std::uint16_t focusPosition;
    std::uint16_t sensorWidth, sensorHeight; ///< of what is read out; windows lie in that
    Window crop, tiling;
    std::uint16_t tileWidth, tileHeight;
    std::uint8_t columns, rows;
    std::uint8_t subsetX, subsetY, subsetWidth, subsetHeight; ///< the tiles that are new
    float shiftGain, defocusScale;
    Entry entries[tilesMax]; ///< row by row

    void clear();
    void update(const Sensor& sensor, const Update& update);
};
static_assert(sizeof(FocusMap) == sizeof(CPDAFResult::focusMap) &&
              offsetof(FocusMap, entries) == 48);

} // namespace PDAF
