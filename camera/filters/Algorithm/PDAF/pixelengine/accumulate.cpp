#include "camera/filters/Algorithm/PDAF/pixelengine/steps.h"

#include "pellum/check.h"

#include <algorithm>

namespace PDAF::PixelEngine {
namespace {

void add(TileStats& tile, const Cells& cells, int from, int to, int phase, bool turns) {
    std::uint64_t sumMean = 0, sumMean2 = 0;
    for (int i = from; i < to; ++i) {
        const std::uint32_t mean = cells.mean[i];
        sumMean += mean;
        sumMean2 += std::uint64_t{mean} * mean;
        if (cells.kind[i] == Cells::MEASURED) {
            TileStats::Bin& bin = tile.bins[cells.bin[i]];
            bin.n += cells.count[i];
            bin.s1 += cells.s1[i];
            bin.s0 += cells.s0[i];
        } else if (cells.kind[i] == Cells::PLAIN) {
            auto& plain = tile.phase[phase ^ (turns && i % 2 != 0)];
            ++plain.count;
            plain.sumMean += mean;
            plain.sumPhase += cells.phase[i];
        }
    }
    tile.cells += static_cast<std::uint32_t>(to - from);
    tile.sumMean += sumMean;
    tile.sumMean2 += sumMean2;
}

} // namespace

void accumulate(const Rows& rows, const Decoder& decoder, Context& context) {
    const auto& tile = context.geometry.tile;
    std::fill_n(context.tileStats, context.geometry.tiles(), TileStats{});
    const int width = static_cast<int>(tile.cellCountX) * rows.recordsPerCell,
              height = static_cast<int>(tile.cellCountY) * rows.rowsPerCell;
    for (int y = 0; y < std::min(rows.count(), height * tile.countY); ++y) {
        TileStats* at = context.tileStats + y / height * tile.countX;
        const TileStats* const end = at + tile.countX;
        int left = width;
        for (int input = 0; input < 2; ++input) {
            const Row row = rows.row(y, input);
            for (int first = 0; first < row.records && at != end; first += LANES) {
                const int count = std::min(LANES, row.records - first);
                Cells cells;
                decoder.cells(row, first, count, context.afeValueShift, cells);
                for (int i = 0; i < count && at != end;) {
                    const int next = std::min(count, i + left);
                    add(*at, cells, i, next, row.phase, row.turns);
                    left -= next - i;
                    i = next;
                    if (left == 0) {
                        ++at;
                        left = width;
                    }
                }
            }
        }
    }
}

} // namespace PDAF::PixelEngine
