// Finds the part of a region that the lens is focused on. Places in an order say more than a
// defocus does, and both are steadier over some frames.

#include "camera/filters/Algorithm/PDAF/region/Region.h"

#include <cmath>

namespace PDAF {
namespace {

/// A sure tile's defocus counts less: the square root of what is missing to the highest class.
float mildness(std::uint32_t confidence) {
    constexpr struct {
        std::uint32_t below;
        float factor;
    } classes[] = {{500, 2.6457513f}, {1000, 2.4494897f},  {5000, 2.236068f},
                   {10000, 2},        {50000, 1.7320508f}, {100000, 1.4142136f}};
    for (const auto& [below, factor] : classes)
        if (confidence < below) return factor;
    return 1;
}

/// The tiles that a block touches along one axis. It doesn't touch the one that begins at its end:
/// blocks are compared by sums, so that they should have equally many.
struct Span {
    Span(int index, int blockSize, int length, int tileSize, int tileCount) {
        const int from = index * blockSize, to = std::clamp(from + blockSize, 0, length);
        last = std::min(std::max(to - 1, 0) / tileSize, tileCount - 1);
        first = std::min(std::clamp(from, 0, to) / tileSize, last);
    }
    int first, last;
};

} // namespace

Region::MostInFocus Region::findMostInFocus() {
    const int n = tiling();
    std::uint8_t order[tilesMax];
    for (int i = 0; i < n; ++i) {
        Tile& tile = tiles[i];
        const PixelEngine::Measure& it = tile.measures[0];
        order[i] = static_cast<std::uint8_t>(i);
        if ((it.flags & PixelEngine::VALID) == 0) {
            tile.score = -1;
            continue;
        }
        const float score = std::abs(it.defocus) * mildness(it.confidence);
        tile.score = tile.score == -1 ? score : (score + 9 * tile.score) / 10;
    }
    std::sort(order, order + n, [this](int a, int b) {
        const float x = tiles[a].score, y = tiles[b].score;
        return x != -1 && (y == -1 || x < y);
    });
    for (int i = 0; i < n; ++i) {
        Tile& tile = tiles[order[i]];
        const auto place = static_cast<float>(i);
        tile.rank = tile.score == -1 ? -1 : tile.rank == -1 ? place : (29 * tile.rank + place) / 30;
    }

    MostInFocus best;
    if (n == 0) return best;
    const int columns = std::max(tileCount.x / 2, 1), rows = std::max(tileCount.y / 2, 1);
    const Vector2 size = {(sensorRect.size.x + columns / 2) / columns,
                          (sensorRect.size.y + rows / 2) / rows};
    for (int j = 0; j < rows; ++j) {
        const Span y(j, size.y, sensorRect.size.y, tileSize.y, tileCount.y);
        for (int i = 0; i < columns; ++i) {
            const Span x(i, size.x, sensorRect.size.x, tileSize.x, tileCount.x);
            float scoreSum = 0, rankSum = 0;
            for (int row = y.first; row <= y.last; ++row)
                for (int column = x.first; column <= x.last; ++column) {
                    const Tile& tile = tiles[row * tileCount.x + column];
                    const bool known = tile.rank != -1;
                    rankSum += known ? tile.rank : static_cast<float>(n);
                    if (known) scoreSum += tile.score;
                }
            if (best.block >= 0 && rankSum >= best.rankSum) continue;
            best = {j * tileCount.x + i,
                    scoreSum,
                    rankSum,
                    {{x.first, y.first}, {x.last + 1 - x.first, y.last + 1 - y.first}}};
        }
    }
    return best;
}

} // namespace PDAF
