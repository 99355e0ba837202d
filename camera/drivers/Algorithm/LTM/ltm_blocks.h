#pragma once
// The grid of eight blocks by six over which tones are mapped locally.

#include "camera/records/geometry.h"

#include <algorithm>
#include <bit>

inline constexpr std::uint32_t MIN_LTM_WIDTH = 544, LTM_BLOCKS_X = 8, LTM_BLOCKS_Y = 6;

struct sLTMBlockSize {
    sRectSize block, extent;
    sRectSize thumbnailBlock;    ///< pixels that make one of a thumbnail
    std::int32_t phaseX, phaseY; ///< of the frame's edge in the grid, of 65536 a block
    std::uint16_t lutsCountX, lutsCountY;
    std::uint16_t numHorThumbnailBlocks, numVerThumbnailBlocks;
    sBTRect thumbnailRegion; ///< that the blocks cover
    /// A block's histogram reaches a quarter of a block beyond it on every side.
    sBTRect histogramRegion;
    sRectSize histogramBlock;
    std::uint8_t statisticsShift; ///< makes half of such a block's pixels fit 16 bits
};

/// Smaller frames have no local tone mapping.
constexpr bool ltm_takes(std::uint32_t width, std::uint32_t height) {
    return width >= MIN_LTM_WIDTH && height >= 416;
}

/// The grid is centred, with half a block to spare. The frame is at least MIN_LTM_WIDTH by 48.
constexpr sLTMBlockSize GetLTMBlockSize(std::uint32_t width, std::uint32_t height) {
    struct Axis {
        std::uint32_t count, block, extent, overlap;
        std::int32_t start, margin, phase;

        constexpr Axis(std::uint32_t length, std::uint32_t most)
            : count(std::min((length - 16) / 32, most)),
              block(std::min(2 * length / (2 * count + 1) / 8 * 8, 512u)), extent(count * block),
              overlap(block / 2), start(std::int32_t(length - extent + 1) / 2),
              margin(std::int32_t(length - extent - overlap + 1) / 2),
              phase(32768 - std::int32_t(std::int64_t{start} * 65536 / block)) {}
    };
    const Axis x(width, LTM_BLOCKS_X), y(height, LTM_BLOCKS_Y);
    const sRectSize histogram = {x.block + x.overlap, y.block + y.overlap};
    using u16 = std::uint16_t;
    return {{x.block, y.block},
            {x.extent, y.extent},
            {x.block / 4, y.block / 4},
            x.phase,
            y.phase,
            u16(x.count),
            u16(y.count),
            u16(4 * x.count),
            u16(4 * y.count),
            {x.start, y.start, x.extent, y.extent},
            {x.margin, y.margin, x.extent + x.overlap, y.extent + y.overlap},
            histogram,
            std::uint8_t(std::bit_width(histogram.width * histogram.height >> 17))};
}
static_assert(GetLTMBlockSize(4032, 3024).phaseX == 14996);
static_assert(GetLTMBlockSize(4032, 3024).phaseY == 15820);
static_assert(GetLTMBlockSize(4032, 3024).statisticsShift == 2);
static_assert(GetLTMBlockSize(1920, 1080).phaseX == 14044);
static_assert(GetLTMBlockSize(544, 208).phaseY == 16384);
static_assert(GetLTMBlockSize(544, 200).lutsCountY == 5 && GetLTMBlockSize(8064, 6048).phaseX < 0);
