#pragma once
// Trace lines: a snapshot of a channel, or its focus map, as text that host tools put together
// again.

#include "camera/filters/Algorithm/PDAF/debug/words.h"

namespace PDAF::Trace {

struct Channel {
    static constexpr std::uint16_t currentVersion = 0x106;
    static constexpr std::size_t tilesMax = Scene::regionsMax * Region::tilesMax;

    std::uint8_t channel;
    std::uint16_t version;
    TwoWords<std::uint64_t> frameNumber;
    std::uint8_t measure; ///< which of the tiles' two
    std::int16_t sizeX, sizeY;
    Debug::PackedRect sensor;
    std::uint8_t binningX, binningY;
    std::uint16_t focusPosition;
    Debug::PackedRoi objects[ROIManager::objectsMax];
    Debug::PackedRect afe[2], visible;
    Debug::PackedScene scene;
    std::uint8_t focusPos, focusPosGoal;
    std::int16_t target; ///< 4 fraction bits
    std::uint16_t flags;
    Debug::PackedRegion regions[Scene::regionsMax];
    Debug::PackedTile tiles[tilesMax]; ///< one region's after the other's

    void Set(std::size_t measure, const Sensor& sensor, const ROIManager& rois, const Scene& scene,
             const Output& output);
    /// The tiles that there are.
    std::size_t size() const;
    void Print() const;
};
static_assert(sizeof(Channel) == 4064 && offsetof(Channel, sizeX) == 14 &&
              offsetof(Channel, objects) == 30 && offsetof(Channel, scene) == 176 &&
              offsetof(Channel, flags) == 948 && offsetof(Channel, tiles) == 992);

/// Prints `type` and the data, in lines of 108 characters.
void PrintRecord(std::size_t channel, std::uint64_t index, const char* type, const void* data,
                 std::size_t size);
/// Each format takes one string. Without a last format the first goes on.
void PrintBase64Buffer(const void* data, std::size_t size, const char* format,
                       const char* lastFormat, std::size_t maxLineLength);

} // namespace PDAF::Trace
