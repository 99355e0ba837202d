/*
 * Works out a second white point for parts of the picture: one matrix for the change, and a weight
 * per block for its amount. The matrix undoes `ccm`, scales red and blue, and applies `ccm` again.
 * The weights come either from the distance to faces, scaled so that the largest is 1, or from the
 * mean of the flash map's bands under a block, where 1024 is full. Both weight functions overwrite
 * the whole array.
 */
#include "camera/drivers/Algorithm/LTM/LTM51/white_points.h"

#include "arch/saturate.h"

#include <cmath>

namespace ltm {

namespace {

/// A face along one direction of the grid, whose blocks lie at 0, 1, 2 and so on.
struct FaceSpan {
    FaceSpan(std::int32_t start, std::uint32_t length, std::int32_t gridStart,
             std::uint32_t gridLength, float last)
        : from(std::max(0.0f, (float(start) - float(gridStart)) / float(gridLength)) * last),
          to(from + std::min(1.0f, float(length) / float(gridLength)) * last),
          centre((from + to) / 2), reach(std::max(centre, last - centre)) {}

    float overlap(float block) const {
        return block >= from && block <= to ? std::min(block + 1, to) - block : 0;
    }

    // The constructor computes these in the order of this declaration, the later ones from the
    // earlier, so the order has to stay. A face 400 wide that starts 400 into a grid of 1600, with
    // `last` at 7, gives 1.75, 3.5, 2.625 and 4.375.
    float from, to, centre, reach;
};

/// The last of the flash map's 16 bands that a block reaches into, or the nearest. The map leaves a
/// twentieth of its area out on each side.
constexpr std::size_t last_band(std::size_t block, std::size_t count, float start = 0,
                                float length = 1) {
    const float end = float(block + 1) / float(count);
    std::size_t edge = 1;
    // The small margin keeps rounding from adding a band whose edge is the block's own end: the
    // fourth of eight blocks ends at 0.5, just where band 7 does, and gets 7.
    while (edge < 16 && end > start + length * (0.05f + 0.05625f * float(edge)) + 1e-6f)
        ++edge;
    return edge - 1;
}
static_assert(last_band(0, 8) == 1 && last_band(3, 8) == 7 && last_band(4, 8) == 10 &&
              last_band(7, 8) == 15);
static_assert(last_band(0, 6) == 2 && last_band(2, 6) == 7 && last_band(4, 6) == 13);

} // namespace

ColourMatrix ccmWithNewWhitePoint(const std::array<float, 9>& ccm, float red, float blue) {
    const auto m = [&](std::size_t row, std::size_t column) {
        return ccm[row % 3 * 3 + column % 3];
    };
    // Indices wrap around at 3, which gives the cofactors their signs. Rows and columns are
    // swapped for the transpose.
    const auto adjugate = [&](std::size_t r, std::size_t c) {
        return m(c + 1, r + 1) * m(c + 2, r + 2) - m(c + 1, r + 2) * m(c + 2, r + 1);
    };
    const float determinant =
        m(0, 0) * adjugate(0, 0) + m(0, 1) * adjugate(1, 0) + m(0, 2) * adjugate(2, 0);
    if (determinant == 0) return {4096, 0, 0, 0, 4096, 0, 0, 0, 4096};
    ColourMatrix out;
    for (std::size_t r = 0; r < 3; ++r)
        for (std::size_t c = 0; c < 3; ++c) {
            const float sum = m(r, 0) * red * adjugate(0, c) + m(r, 1) * adjugate(1, c) +
                              m(r, 2) * blue * adjugate(2, c);
            out[3 * r + c] = arch::saturate<std::int32_t>(4096 * sum / determinant);
        }
    return out;
}

void calculateSpatialCCMWeightMap(std::span<const sCIspFDRect> faces, const sBTRect& grid,
                                  PerBlock<float>& weights) {
    weights = {};
    for (const sCIspFDRect& face : faces) {
        const FaceSpan x(face.x, face.width, grid.x, grid.width, LTM_BLOCKS_X - 1);
        const FaceSpan y(face.y, face.height, grid.y, grid.height, LTM_BLOCKS_Y - 1);
        for (std::size_t block = 0; block < blocks; ++block) {
            const auto column = float(block % LTM_BLOCKS_X), row = float(block / LTM_BLOCKS_X);
            // The divisor is the distance to the farthest corner block, so this falls from 1 at
            // the centre to 0 there and doesn't go below.
            const float nearness =
                1 - (std::abs(row - y.centre) + std::abs(column - x.centre)) / (x.reach + y.reach);
            weights[block] =
                std::max({weights[block], nearness, x.overlap(column) * y.overlap(row)});
        }
    }
    // Without a face the weights stay 0, and nothing is divided.
    if (const float largest = std::ranges::max(weights); largest > 0)
        for (float& weight : weights)
            weight /= largest;
}

void calculateSpatialCCMWeightMapForSlowSyncFlash(const std::array<std::int16_t, 256>& map,
                                                  const sFloatRect& mapArea,
                                                  PerBlock<float>& weights) {
    // Neighbours share the band at their border.
    const auto bands = [](std::size_t block, std::size_t count, float start, float length) {
        // The second value is one past the end. The fourth of eight blocks gets bands 5 to 7,
        // since the third ends in band 5.
        return std::pair(block == 0 ? 0 : last_band(block - 1, count, start, length),
                         last_band(block, count, start, length) + 1);
    };
    for (std::size_t block = 0; block < blocks; ++block) {
        const auto [left, right] =
            bands(block % LTM_BLOCKS_X, LTM_BLOCKS_X, mapArea.x, mapArea.width);
        const auto [top, bottom] =
            bands(block / LTM_BLOCKS_X, LTM_BLOCKS_Y, mapArea.y, mapArea.height);
        int sum = 0;
        for (std::size_t j = top; j < bottom; ++j)
            for (std::size_t i = left; i < right; ++i)
                sum += map[16 * j + i];
        weights[block] = float(sum) / float(1024 * (right - left) * (bottom - top));
    }
}

} // namespace ltm
