#include "camera/filters/FESTAT/pipe/dense_grid.h"

namespace festat {

namespace {

constexpr int most_steps = 99;
constexpr std::int64_t smallest_tile = 8;

std::int64_t nearest4(float value) { return static_cast<std::int64_t>((value + 2) * 0.25f) * 4; }
std::int64_t nearest4(std::int64_t value) { return nearest4(static_cast<float>(value)); }

} // namespace

Blocks dense_tiles(Span region, Span valid, std::int64_t most, std::int64_t last) {
    Span it = {nearest4(region.start), nearest4(region.end)};
    const auto widen = [&] {
        it = {std::max(it.start - 1, valid.start), std::min(it.end + 1, valid.end)};
    };
    const auto share = [&](std::int64_t count) {
        return static_cast<float>(it.size()) / static_cast<float>(count);
    };
    for (int step = 0; step < most_steps && it.size() % smallest_tile != 0; ++step)
        widen();

    float tile = smallest_tile;
    if (it.size() / smallest_tile > most) {
        tile = share(most);
        for (std::int64_t step = 0, count = most; step < most_steps && it.size() % count != 0;
             ++step) {
            widen();
            tile = std::max<float>(share(count), smallest_tile);
            if (share(count) < smallest_tile)
                count = std::clamp<std::int64_t>(it.size() / smallest_tile, 1, most);
        }
    }

    const std::int64_t start = nearest4(it.start);
    const Span grid = {start, std::max(start, nearest4(std::min(it.end, last)))};
    while (grid.size() / nearest4(tile) > most)
        tile += 1;
    return {grid, grid.size() / nearest4(tile), nearest4(tile)};
}

std::optional<Cells> cells_of(Span region, std::int64_t tileSize, std::int64_t tiles,
                              std::uint32_t count) {
    constexpr std::int64_t smallest_cell = 3;
    if (tileSize <= 0 || tiles <= 0 || count == 0) return std::nullopt;
    std::int64_t first = std::clamp<std::int64_t>(region.start / tileSize + 1, 1, tiles);
    std::int64_t last = std::clamp(region.end / tileSize, first - 1, tiles);
    for (int step = 1; step <= most_steps + 1; ++step) {
        const std::int64_t covered = last - first + 1;
        if (covered % count == 0 && covered / count >= smallest_cell) break;
        if (step % 2 != 0)
            last = std::min(last + 1, tiles);
        else
            first = std::max<std::int64_t>(first - 1, 1);
    }
    if (last - first + 1 < count) return std::nullopt;
    return Cells{static_cast<std::uint32_t>(first), static_cast<std::uint32_t>(last), count};
}

} // namespace festat
