#pragma once
// Where focus pixels lie, and between which points a map of the sensor has its values.
// All coordinates are in pixels of the whole sensor, unless a caller says otherwise.

#include "camera/records/focus_pixels/sensor.h"

#include <cstdint>

namespace PDAF {

/// A lattice of points. Values on it are stored row by row.
struct Grid {
    std::int32_t startX, startY;
    std::int32_t countX, countY;
    std::int32_t spacingX, spacingY;

    constexpr bool operator==(const Grid&) const = default;

    /// Resamples values. Beyond the first and the last point of `src` they stay as they are there.
    static void Interp2D(const Grid& src, const Grid& dst, const std::int16_t* srcValues,
                         std::int16_t* dstValues);
    /// The points in [x0, x1) x [y0, y1), with their places in that window.
    static Grid Crop(const Grid& grid, int x0, int y0, int x1, int y1);
    /// As it lies in a binned frame. The start stays in its place of a 2 x 2 colour cell.
    static Grid Bin(const Grid& grid, int binX, int binY);
    /// Moves the corners inwards to points of the grid. True: nothing is left between them.
    static bool SnapRect(const Grid& grid, int& x0, int& y0, int& x1, int& y1);
};

/// The half of the lens that a focus pixel sees: of the horizontal pair, or of the vertical one.
enum PixelType : std::uint32_t { H0, H1, V0, V1 };
inline constexpr int PIXEL_TYPES = 4;

struct FocusPattern {
    PixelType pixelType;
    Grid grid;
};

/// All focus pixels of a sensor, or of a window of it.
struct FocusLayout {
    static constexpr int capacity = 16;

    std::int32_t count;
    FocusPattern patterns[capacity];

    const FocusPattern* begin() const { return patterns; }
    const FocusPattern* end() const { return patterns + count; }

    /// How many columns and rows they fill without the pixels in between.
    static void GetCombinedCount(const FocusLayout& layout, int& countX, int& countY);
    /// By their first row, then by their first column.
    static void Sort(FocusLayout& layout);
    /// As Grid::Crop(); patterns without a point there are left out.
    static void Crop(const FocusLayout& in, int x0, int y0, int x1, int y1, FocusLayout& out);
};

/// Turns a lens position into the distance that is sharp. A lens hangs in its springs, so it also
/// depends on how the device is held.
struct FocusDistanceModel {
    std::uint32_t count; ///< 0, or 2 to 5
    struct {
        std::int16_t angle; ///< degrees between gravity and the optical axis, ascending
        std::int16_t scale, infinityPosition;
    } points[5];

    std::int16_t PositionToDistance(std::int16_t angle, std::int16_t position) const;
};

} // namespace PDAF
