/*
 * Turns a map of shifts into one defocus per tile. A first pass sorts every measured value into
 * its tile's histogram in the context. The second pass adds up the histograms of the tiles around
 * each tile, drops the outer bins and converts the mean of the rest. It needs the first to be
 * complete, since it also reads tiles further down.
 */
#include "camera/filters/Algorithm/PDAF/pixelengine/steps.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace PDAF::PixelEngine {
namespace {

/// By the size of a value, from the most negative to the most positive.
int bin_of(int value) {
    const auto bits = [](int of) { return std::bit_width(static_cast<unsigned>(of)); };
    // Bins double in width away from zero: 4 to 7 give 3, and -5 to -8 give -4. Zero gives 0 and
    // -1 gives -1, so the signs never share a bin.
    const int size = value >= 0 ? bits(value) : -1 - bits(-value - 1);
    return std::clamp(NBINS / 2 + size, 0, NBINS - 1);
}

} // namespace

// If the map is not enabled, histograms and tiles keep what they held.
void evaluate_shift_map(const std::uint8_t* map, Context& context) {
    constexpr std::uint16_t unmeasured = 0x3FFF;
    const auto& params = context.params.shiftMap;
    const auto& area = context.geometry.shiftMap;
    const int countX = context.geometry.tile.countX, countY = context.geometry.tile.countY;
    if (params.enabled == 0) return;
    std::memset(context.shiftHistograms, 0, sizeof(context.shiftHistograms));
    for (int y = area.y0; y < area.y1; ++y)
        for (int x = area.x0; x < area.x1; ++x) {
            std::uint16_t value;
            // The stride is in bytes and nothing promises alignment, hence the copy.
            std::memcpy(&value, map + y * area.stride + 2 * x, sizeof(value));
            const int tx = (x - area.x0) / area.tileWidth, ty = (y - area.y0) / area.tileHeight;
            // Pixels beyond the last whole tile are dropped as well.
            if (value == unmeasured || tx >= countX || ty >= countY) continue;
            auto& bin =
                context.shiftHistograms[ty * countX + tx].bins[bin_of(value + params.offset)];
            // Sums the raw value. The offset only chose the bin and is added to the mean later.
            bin.sum += value;
            ++bin.count;
        }

    // A window of 3 reaches one tile to each side, and one of 1 stays in its tile. At the borders
    // fewer tiles contribute.
    const int reach = params.window / 2;
    for (int ty = 0; ty < countY; ++ty)
        for (int tx = 0; tx < countX; ++tx) {
            std::uint32_t sums[NBINS] = {}, counts[NBINS] = {}, all = 0;
            for (int y = std::max(ty - reach, 0); y <= std::min(ty + reach, countY - 1); ++y)
                for (int x = std::max(tx - reach, 0); x <= std::min(tx + reach, countX - 1); ++x)
                    for (int k = 0; k < NBINS; ++k) {
                        const auto& bin = context.shiftHistograms[y * countX + x].bins[k];
                        sums[k] += bin.sum;
                        counts[k] += bin.count;
                        all += bin.count;
                    }

            // Without the outermost samples on both sides.
            const float p = (100 - static_cast<float>(params.keepPercent)) / 200, q = 1 - p;
            int lo = 0, hi = NBINS - 1;
            float before = 0;
            std::uint32_t running = 0;
            for (int k = 0; k < NBINS; ++k) {
                running += counts[k];
                const float now =
                    static_cast<float>(running) / static_cast<float>(all == 0 ? 1 : all);
                // Bins are kept or dropped whole. Keeping 80 percent gives p = 0.1 and q = 0.9:
                // with running shares of 0.05, 0.2, 0.8 and 1, only the first bin goes.
                if (k > 0 && before <= p && p < now) lo = k;
                if (k > 0 && before < q && q <= now) hi = k;
                before = now;
            }
            std::uint32_t sum = 0, count = 0;
            for (int k = lo; k <= hi; ++k) {
                sum += sums[k];
                count += counts[k];
            }
            const float mean = count == 0 ? 0 : static_cast<float>(sum) / static_cast<float>(count);
            const float value = count == 0 ? 0
                                           : -static_cast<float>(params.gain) / 32768 *
                                                 (mean + static_cast<float>(params.offset));
            const bool enough = count >= params.minCount;
            TileResult& result = context.output.tiles[ty * countX + tx];
            // Clears both measures of the tile, so nothing of an earlier result remains.
            result = {};
            Measure& tile = result.measures[0];
            tile.count = count;
            tile.confidence = enough ? 16383 : 0;
            tile.defocus =
                context.defocusScale * (context.shiftGain * (value - context.shiftOffset));
            // Too few samples still leave a defocus, but without VALID.
            tile.flags = FROM_CORRELATION | (enough ? VALID : LOW_CONFIDENCE);
        }
}

} // namespace PDAF::PixelEngine
