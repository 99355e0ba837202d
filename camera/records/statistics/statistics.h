#pragma once
// The statistics of one frame: a header that software writes, and behind it the areas that the
// hardware fills. Readers find every area through the header.
//
//   header | tiles | misc | window slots | thumbnails | local histograms | dense focus tiles
//
// The misc area holds, as far as they are switched on: row sums, column sums, the colour histogram,
// the histograms, and the windows' results as the hardware packs them.

#include <cstddef>
#include <cstdint>

inline constexpr std::size_t FE_NUM_AWBAE_WINDOWS = 8;
inline constexpr std::size_t FE_NUM_AF_WINDOWS = 16;
inline constexpr std::size_t FE_NUM_PIXEL_FILTERS = 4; ///< of one tile or window
inline constexpr std::size_t FE_NUM_AF_ROIS = 4;
inline constexpr std::size_t FE_AF_TILE_COLUMNS_MAX = 64, FE_AF_TILE_ROWS_MAX = 128;
inline constexpr std::size_t FE_COLOR_HISTOGRAM_SIDE = 64, FE_HISTOGRAM_BINS = 256;
inline constexpr std::size_t FE_LOCAL_HISTOGRAM_BINS = 64;
inline constexpr std::size_t HITH_MAX_THUMBNAIL_COUNT = 6;
inline constexpr std::uint16_t FE_STATS_NO_WINDOW = 0xffff;

/// Sums of 8-bit values over the 2 x 2 quads that each of four pixel filters lets through, and how
/// many those were. Which component stands in the place of green depends on the filter's colour
/// space.
struct _TILE_Stat_Elem {
    std::uint32_t red[FE_NUM_PIXEL_FILTERS], green[FE_NUM_PIXEL_FILTERS],
        blue[FE_NUM_PIXEL_FILTERS], count[FE_NUM_PIXEL_FILTERS];
};
static_assert(sizeof(_TILE_Stat_Elem) == 64);

/// A window of exposure and white balance.
struct _AEAWB_Stat_Elem : _TILE_Stat_Elem {
    std::uint32_t extension[2][FE_NUM_PIXEL_FILTERS]; ///< only with `wideWindows`
};
static_assert(sizeof(_AEAWB_Stat_Elem) == 96);

/// A 64-bit sum; the elements that hold it are only aligned to words.
struct sStatSum {
    std::uint32_t low, high;

    static constexpr sStatSum of(std::uint64_t value) {
        return {std::uint32_t(value), std::uint32_t(value >> 32)};
    }
    constexpr operator std::uint64_t() const { return std::uint64_t{high} << 32 | low; }
};

/// What the focus filters put out, summed over a window or a tile.
struct sAFFilterSums {
    sStatSum raw_7x1_hfir[4]; ///< by eAFStatChannel
    sStatSum bayerY_3x3[2], camY_3x3[2];
    sStatSum bayerY_hiir, bayerY_viir;
    sStatSum bayerY_15x3_bpf[2];
};
static_assert(sizeof(sAFFilterSums) == 96);

enum eAFStatChannel : std::size_t {
    AF_STAT_GR,
    AF_STAT_R,
    AF_STAT_B,
    AF_STAT_GB,
    AF_STAT_BAYER_Y,
    AF_STAT_CAM_Y,
    AF_STAT_CHANNELS
};

/// A focus window. The last three members come only with the header's `afExtensions`.
struct _AF_Stat_Elem_Esko {
    sAFFilterSums filters;
    struct {
        std::uint32_t count, unused;
    } edges[4]; ///< responses above the threshold: two of Bayer luma, two of camera luma
    sStatSum sum[AF_STAT_CHANNELS];
    sStatSum sumOfSquares[AF_STAT_CHANNELS];
    /// Quads that didn't clip: the four colours, camera luma, then Bayer luma as the 3 x 3 filters
    /// and as the band-pass filters see it.
    std::uint32_t validCount[7];
};
static_assert(sizeof(_AF_Stat_Elem_Esko) == 252 && offsetof(_AF_Stat_Elem_Esko, sum) == 128 &&
              offsetof(_AF_Stat_Elem_Esko, validCount) == 224);

/// The low words of the same.
struct _AF_Stat_Elem_8Bit_Esko {
    std::uint32_t filters[12], edges[4];
    std::uint32_t sum[AF_STAT_CHANNELS], sumOfSquares[AF_STAT_CHANNELS], validCount[7];
};
static_assert(sizeof(_AF_Stat_Elem_8Bit_Esko) == 140);

/// A focus tile. In integral mode it sums all tiles above and to the left of it, and itself.
struct _AF_Tile_Stat_Elem {
    /// The same sums as a window's, in another order.
    struct {
        sStatSum raw_7x1_hfir[4];
        sStatSum bayerY_3x3[2], camY_3x3[2];
        sStatSum bayerY_15x3_bpf[2];
        sStatSum bayerY_hiir, bayerY_viir;
    } filters;
    std::uint32_t edges[4], validCount[7], unused[2];
};
static_assert(sizeof(_AF_Tile_Stat_Elem) == 148);

/// As a word, it has the height in its low half.
struct alignas(4) sStatSize {
    std::uint16_t height, width;

    constexpr std::uint32_t word() const { return std::uint32_t{width} << 16 | height; }
    constexpr std::uint32_t area() const { return std::uint32_t{width} * height; }
    constexpr explicit operator bool() const { return word() != 0; }
    constexpr bool operator==(const sStatSize&) const = default;
};

/// In bytes, from the start of the record.
struct sStatArea {
    std::uint32_t offset, size;
    std::uint32_t reserved[2];

    constexpr std::uint32_t end() const { return offset + size; }
};

struct sAFDenseGrid {
    std::int32_t startX, startY, endX, endY, tileWidth, tileHeight, columns, rows;
};

/// Regions of interest, each cut into cells of whole dense tiles. Columns and rows count from 1.
struct sAFRoiMap {
    using PerRoi = std::uint32_t[FE_NUM_AF_ROIS];
    /// By region, then by cell, row after row.
    struct Pairs {
        std::uint32_t x[FE_NUM_AF_ROIS][FE_AF_TILE_COLUMNS_MAX];
        std::uint32_t y[FE_NUM_AF_ROIS][FE_AF_TILE_ROWS_MAX];
    };
    enum Corner : std::size_t { topLeft, topRight, bottomLeft, bottomRight };

    PerRoi cellsX, cellsY, firstColumn, firstRow, lastColumn, lastRow;
    PerRoi columns, rows, columnsCopy, rowsCopy, cellCount;
    Pairs corner[4]; ///< column and row of a cell's tile in each Corner
    Pairs cellSize;  ///< pixels
};

/// Sizes and positions are in the statistics' own pixels: behind scaling and decimation.
struct _FE_3A_Stats_Fiske {
    using u8 = std::uint8_t;
    using u16 = std::uint16_t;
    using u32 = std::uint32_t;

    u32 statBufferSizeTotal;
    /// Exposure and white balance share the same eight windows. One that is off has no size.
    sStatSize aeWindowSize[FE_NUM_AWBAE_WINDOWS], awbWindowSize[FE_NUM_AWBAE_WINDOWS];
    sStatSize afWindowSize[FE_NUM_AF_WINDOWS];
    u8 aeWindowEnable[FE_NUM_AWBAE_WINDOWS], awbWindowEnable[FE_NUM_AWBAE_WINDOWS];
    u8 afWindowEnable[FE_NUM_AF_WINDOWS];
    u8 anyAEWindow, anyAFWindow, anyAWBWindow, reserved167;
    u16 lrsEnable, lrsHeight; ///< luma row sums: a word for four lines, so as many bytes as lines
    u16 colorHistEnable, histEnable;
    u32 reserved176;
    u16 hist1Enable;
    u8 decimationX, decimationY; ///< log2
    u32 reserved184;
    u16 tileRegionWidth, tileRegionHeight, numTilesX, numTilesY, tileStartX, tileStartY;
    u16 inputWidth, inputHeight;
    sStatSize thumbnailSize; ///< of the region that the thumbnails show
    u16 thumbnailStartX, thumbnailStartY;
    u16 thumbnailEnable[HITH_MAX_THUMBNAIL_COUNT];
    u16 thumbnailDownsampleX, thumbnailDownsampleY;
    u32 thumbnailTotal; ///< how many are enabled
    sStatSize localHistSize;
    u16 localHistEnable, localHistBins, localHistBlockWidth, localHistBlockHeight;
    sStatSize fpnsSize;
    u16 fpnsEnable;
    u16 faceAFWindow; ///< or FE_STATS_NO_WINDOW
    sStatSize faceAFSize;
    u16 floatingAFWindow, reserved258; ///< or FE_STATS_NO_WINDOW
    sStatSize floatingAFSize;
    u16 wideWindows;     ///< a bit for each window of exposure that delivers its extension
    u16 afExtensions[3]; ///< a bit for each focus window with sums, squares, valid counts
    u16 faceAFStartX, faceAFStartY;
    u16 faceAFWindowStartX, faceAFWindowStartY; ///< as the window was programmed
    sStatSize faceAFWindowSize;
    u8 reserved284[236];
    u16 afTileStartX, afTileStartY, afTileWidth, afTileHeight; ///< of the whole grid
    u16 afTileColumns, afTileRows;                             ///< none: no focus tiles
    u32 reserved532, afTileOutSelect;
    u32 afRoiEnable[FE_NUM_AF_ROIS];
    sAFDenseGrid denseGrid;
    sAFRoiMap afRoi;
    u32 scaleX, scaleY; ///< from the sensor's pixels, before decimation; 16.16
    std::int32_t afWindowStartX[FE_NUM_AF_WINDOWS], afWindowStartY[FE_NUM_AF_WINDOWS];
    u32 reserved16260[3];
    sStatArea misc, tiles, thumbnail, localHist, fpns;
    u32 afTileOffset, afTileSize;
    u32 packedEnd; ///< of what the hardware writes into the misc area, from that area's start
    /// The coefficient sets in use: horizontal, 3 x 3, two band-pass, two recursive filters.
    u8 afFilterSet[6];
    u16 lcsEnable, lcsWidth; ///< luma column sums, like the row sums
    u16 reserved16374, hist0BEnable, reserved16378;
    u32 reserved16380[3];

    static constexpr u32 firstAreaOffset = 16448;
    static constexpr u32 colorHistBytes = 16384, histBytes = 3072, hist1Bytes = 4096;
    static constexpr u32 packedWindowBytes = 4864;
    static constexpr u32 denseTileBytes =
        FE_AF_TILE_COLUMNS_MAX * FE_AF_TILE_ROWS_MAX * sizeof(_AF_Tile_Stat_Elem);

    // Where the sections of the misc area start, from the start of the record.
    constexpr u32 RowSumOffset() const { return misc.offset; }
    constexpr u32 ColumnSumOffset() const { return RowSumOffset() + (lrsEnable ? lrsHeight : 0); }
    /// 64 rows of 64 words.
    constexpr u32 ColorHistOffset() const { return ColumnSumOffset() + (lcsEnable ? lcsWidth : 0); }
    /// 256 words for each of three components.
    constexpr u32 HistOffset() const {
        return ColorHistOffset() + (colorHistEnable ? colorHistBytes : 0);
    }
    constexpr u32 Hist0BOffset() const { return HistOffset() + (histEnable ? histBytes : 0); }
    constexpr u32 Hist1Offset() const { return Hist0BOffset() + (hist0BEnable ? histBytes : 0); }
    constexpr u32 PackedWindowOffset() const {
        return Hist1Offset() + (hist1Enable ? hist1Bytes : 0);
    }
    /// Eight _AEAWB_Stat_Elem.
    constexpr u32 AEAWBWindowOffset() const { return PackedWindowOffset() + packedWindowBytes; }
    /// Sixteen _AF_Stat_Elem_Esko.
    constexpr u32 AFWindowOffset() const {
        return AEAWBWindowOffset() + FE_NUM_AWBAE_WINDOWS * sizeof(_AEAWB_Stat_Elem);
    }

    /// What lies at an offset of the buffer that this header starts. The offset is not checked.
    template <typename T>
    const T* At(u32 offset) const {
        return reinterpret_cast<const T*>(reinterpret_cast<const std::byte*>(this) + offset);
    }
    template <typename T>
    T* At(u32 offset) {
        return reinterpret_cast<T*>(reinterpret_cast<std::byte*>(this) + offset);
    }
};

#define LIES_AT(field, position) static_assert(offsetof(_FE_3A_Stats_Fiske, field) == position)
LIES_AT(afWindowSize, 68);
LIES_AT(anyAEWindow, 164);
LIES_AT(lrsEnable, 168);
LIES_AT(decimationX, 182);
LIES_AT(numTilesX, 192);
LIES_AT(thumbnailSize, 204);
LIES_AT(thumbnailTotal, 228);
LIES_AT(fpnsSize, 244);
LIES_AT(faceAFWindow, 250);
LIES_AT(floatingAFWindow, 256);
LIES_AT(wideWindows, 264);
LIES_AT(faceAFWindowSize, 280);
LIES_AT(afTileStartX, 520);
LIES_AT(afRoiEnable, 540);
LIES_AT(denseGrid, 556);
LIES_AT(afRoi.cellCount, 748);
LIES_AT(afRoi.corner, 764);
LIES_AT(afRoi.cellSize, 13052);
LIES_AT(scaleX, 16124);
LIES_AT(afWindowStartY, 16196);
LIES_AT(misc, 16272);
LIES_AT(fpns, 16336);
LIES_AT(afTileOffset, 16352);
LIES_AT(afFilterSet, 16364);
LIES_AT(lcsEnable, 16370);
LIES_AT(hist0BEnable, 16376);
#undef LIES_AT
static_assert(sizeof(_FE_3A_Stats_Fiske) == 16392);
