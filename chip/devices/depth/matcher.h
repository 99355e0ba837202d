#pragma once
// Finds what one picture shows in another. A window of 16 by 16 pixels stands for each cell; cells
// lie two pixels apart.

#include "chip/devices/depth/dot_codes.h"
#include "chip/devices/depth/settings.h"

namespace chip::depth {

struct Match {
    float dx = 0, dy = 0;   ///< from the place in the primary picture, in pixels
    std::uint8_t score = 0; ///< how alike the windows are; 0: nothing was found
};

/// The cells that have a whole window.
struct CellRange {
    int left, top, right, bottom;
};

/// One match for each square of `step` cells.
struct Matches {
    int step, columns, rows;
    std::vector<Match> all;
    const Match& at(int cell_x, int cell_y) const {
        return all[static_cast<std::size_t>(cell_y / step) * columns + cell_x / step];
    }
};

constexpr int cell_pitch = 2, window_size = 16;
/// Where a cell's window lies in the primary picture.
constexpr Place window_middle_of(double cell_x, double cell_y) {
    constexpr double half = window_size / 2;
    return {cell_pitch * cell_x + half, cell_pitch * cell_y + half};
}

/// Looks everywhere for every eighth cell, and for the others near their neighbours' matches.
Matches find_matches(const Codes& primary, const Codes& secondary, const Prediction& prediction,
                     const CellRange& range, int step);

} // namespace chip::depth
