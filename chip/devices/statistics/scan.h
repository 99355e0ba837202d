/*
 * Walks a grid of blocks in cells and stores what the measurements make of them. scan() splits the
 * blocks, clips the cells to the frame and hands each one on with its block's index;
 * scan_colours() adds the colour at its middle. Results leave through deliver(), which fills an
 * output's memory, or through pack(), which appends to the shared misc_ words, so the order of its
 * calls is the layout.
 */
#pragma once
// The templates of Measurement.

#include "chip/devices/statistics/measurement.h"

#include <cmath>
#include <cstring>

namespace chip::statistics {

void Measurement::scan(const Grid& grid, Point cells, auto use) {
    if (detail_ == Detail::none || grid.block.x <= 0 || grid.block.y <= 0) return;
    const Box visible = grid.within & path_.frame();
    // No cell is smaller than a quad.
    const auto finer = [this](std::int32_t count, std::int32_t size) {
        // The factor applies to each direction. For a block 64 wide and a count of 6, coarse gives
        // 6 cells, fine 24, and the finest detail is held at 32, one for each quad.
        const std::int32_t factor = detail_ == Detail::coarse ? 1
                                    : detail_ == Detail::fine ? 4
                                                              : size;
        return std::clamp(count * factor, 1, std::max(size / 2, 1));
    };
    cells = {finer(cells.x, grid.block.x), finer(cells.y, grid.block.y)};
    path_.set_footprint(
        static_cast<float>(std::min(grid.block.x / cells.x, grid.block.y / cells.y)));
    // Multiplies before it divides, so that cells meet without gaps and the last one ends with its
    // block: 64 in 6 cells has its edges at 0, 10, 21, 32, 42, 53 and 64.
    const auto edge = [](std::int32_t first, std::int32_t block, std::int32_t count,
                         std::int32_t n) { return first + n * block / count; };
    // Goes along whole rows of the grid, so the cells of neighbouring blocks alternate. A caller
    // has to keep its sums by the block's index.
    for (std::int32_t row = 0; row < grid.count.y * cells.y; ++row)
        for (std::int32_t column = 0; column < grid.count.x * cells.x; ++column) {
            const Box cell =
                visible & Box{edge(grid.within.left, grid.block.x, cells.x, column),
                              edge(grid.within.top, grid.block.y, cells.y, row),
                              edge(grid.within.left, grid.block.x, cells.x, column + 1),
                              edge(grid.within.top, grid.block.y, cells.y, row + 1)};
            // Cells outside the frame are left out, so a block may get no call at all.
            if (cell.quads() > 0)
                use(static_cast<std::size_t>(row / cells.y * grid.count.x + column / cells.x),
                    cell);
        }
}

void Measurement::scan_colours(const Grid& grid, Point cells, auto use) {
    scan(grid, cells, [&](std::size_t block, Box cell) {
        const Quad quad = path_.corrected(static_cast<float>(cell.left + cell.right) / 2,
                                          static_cast<float>(cell.top + cell.bottom) / 2);
        use(block, ColourPath::rgb_of(quad), cell.quads());
    });
}

template <typename T>
void Measurement::deliver(std::uint32_t output, const std::vector<T>& data, std::uint32_t done) {
    const std::span bytes = std::as_bytes(std::span(data));
    std::ranges::copy(bytes, room(output, bytes.size()).begin());
    done_.dma |= done;
}

template <typename T>
void Measurement::pack(const T& element, std::size_t bytes, std::size_t from) {
    // New words start as zeros, and stay so where more bytes are asked for than the element has.
    // The bytes must be a multiple of 4, as the words are counted rounded down.
    misc_.resize(misc_.size() + bytes / 4);
    std::memcpy(&misc_.end()[-static_cast<std::ptrdiff_t>(bytes / 4)],
                reinterpret_cast<const std::byte*>(&element) + from,
                std::min(bytes, sizeof(T) - from));
}

} // namespace chip::statistics
