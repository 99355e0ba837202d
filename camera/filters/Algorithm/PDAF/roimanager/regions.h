#pragma once
// What a region is about, and how much its parts matter.

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace PDAF {

/// The upper half is the class, the lower half of an object's its category.
enum class RoiType : std::uint8_t {
    NOTSET = 0,
    DEFAULT = 15,
    TAP = 31,
    HUMAN_FACE = 32,
    HUMAN = 33,
    PET = 34,
    SALIENCY = 35,
};

enum RoiClass : std::uint8_t { DEFAULT_CLASS, USER_CLASS, OBJECT_CLASS, ROI_CLASSES };
constexpr int class_of(RoiType type) { return static_cast<int>(type) >> 4; }
constexpr int category_of(RoiType type) { return static_cast<int>(type) & 15; }

/// The weights of a part of the sensor, row by row.
struct MiniMap {
    std::uint64_t header[2];
    std::uint32_t columns;
    std::int32_t rows;
    std::uint64_t stride;
    std::int32_t x, y, width, height; ///< what it covers
    std::uint8_t low, high;           ///< these count as 0 and as everything
    std::uint8_t data[6144];

    void clear(bool all) {
        header[0] = header[1] = stride = columns = 0;
        rows = x = y = width = height = 0;
        low = high = 0;
        if (all) std::fill(std::begin(data), std::end(data), std::uint8_t{0});
    }
};

} // namespace PDAF
