#pragma once
// The dense grid of focus tiles, and how regions of interest are cut into cells of its tiles. Pure
// functions, along one axis, in the engine's pixels.

#include "camera/filters/FESTAT/pipe/Axis.h"

#include <optional>

namespace festat {

/// At most `most` equal tiles over the region, which grows inside `valid` until they fit. The grid
/// ends at `last` or before.
Blocks dense_tiles(Span region, Span valid, std::int64_t most, std::int64_t last);

/// Tiles count from 1, and `last` is one of them.
struct Cells {
    std::uint32_t first, last, count;

    constexpr std::uint32_t tiles() const { return last - first + 1; }
    constexpr std::uint32_t step() const { return tiles() / count; }
    constexpr std::uint32_t start(std::uint32_t cell) const { return first + cell * step(); }
    /// With one step to spare, the last cell takes it.
    constexpr std::uint32_t end(std::uint32_t cell) const {
        const bool takes_more = cell + 1 == count && tiles() / step() == count + 1;
        return start(cell + (takes_more ? 2 : 1)) - 1;
    }
};

/// Widens a region, which counts from the grid's start, until it splits into `count` equal cells of
/// at least three tiles, or can't grow any more. Nothing if that leaves less than a tile for each.
std::optional<Cells> cells_of(Span region, std::int64_t tileSize, std::int64_t tiles,
                              std::uint32_t count);

} // namespace festat
