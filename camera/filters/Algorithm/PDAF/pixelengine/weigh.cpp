/*
 * Gives each tile an 8-bit weight from the mean of the mini map's cells under it, stretched
 * between the map's low and high marks. Tiles are visited row by row, the order in which the
 * output holds them. With the map disabled, the weights stay as they are.
 */
#include "camera/filters/Algorithm/PDAF/pixelengine/steps.h"
#include "pellum/check.h"

#include <algorithm>

namespace PDAF::PixelEngine {
namespace {

/// The map's cells that a tile touches.
struct Span {
    // Positions are in 1/256 of a cell. From 300 with a step of 200 gives first = 1 and end = 755
    // >> 8 = 2, so cell 1 alone. A tile beside the map gets a count of 0.
    Span(std::int32_t from, std::int32_t step, int length)
        : first(std::max(from >> 8, 0)), end(std::min((from + step + 255) >> 8, length)) {}
    int count() const { return std::max(end - first, 0); }
    int first, end;
};

} // namespace

void weigh(Context& context) {
    const auto& map = context.params.miniMap;
    const auto& place = context.geometry.miniMap;
    const auto& tile = context.geometry.tile;
    if (map.enabled == 0) return;
    PELLUM_CHECK_TEXT(ASSERT, "the mini map's cells lie within its bytes",
                      place.height == 0 ||
                          std::size_t{place.stride} * (place.height - 1u) + place.width <=
                              sizeof(map.data));
    // Equal marks would otherwise divide by zero.
    const int range = map.high == map.low ? 1 : map.high - map.low;
    const int scale = (65536 + range / 2) / range;
    for (int ty = 0; ty < tile.countY; ++ty) {
        const Span rows(place.startY + ty * place.stepY, place.stepY, place.height);
        for (int tx = 0; tx < tile.countX; ++tx) {
            const Span columns(place.startX + tx * place.stepX, place.stepX, place.width);
            const int cells = rows.count() * columns.count();
            int sum = 0;
            for (int y = rows.first; cells != 0 && y < rows.end; ++y)
                for (int x = columns.first; x < columns.end; ++x)
                    sum += std::max(map.data[y * place.stride + x], map.low);
            const int mean = cells == 0 ? 0 : sum / cells;
            // Marks of 50 and 150 give a scale of 655, so a mean of 100 becomes 50 * 655 >> 8 =
            // 127.
            context.output.tiles[ty * tile.countX + tx].weight8 =
                static_cast<std::uint8_t>(std::clamp((mean - map.low) * scale >> 8, 0, 255));
        }
    }
}

} // namespace PDAF::PixelEngine
