#pragma once
// How the front end's statistics are set up.

#include "camera/records/geometry.h"
#include "camera/records/pixel_formats.h"

#include <cstddef>
#include <cstdint>

enum eCFEStatComponent : std::uint32_t {
    FESTAT_DPR,  ///< replaces defective pixels
    FESTAT_BLC,  ///< takes the black level off
    FESTAT_IBLC, ///< puts it back
    FESTAT_COLOR_HISTOGRAM,
    FESTAT_ROW_COLUMN_SUMS,
    FESTAT_HISTOGRAM_0,
    FESTAT_HISTOGRAM_1,
    FESTAT_TILES,
    FESTAT_LSC,
    FESTAT_THUMBNAIL,
    FESTAT_LOCAL_HISTOGRAM,
    FESTAT_FPNS, ///< fixed-pattern noise
    FESTAT_SLIN, ///< linearises the sensor
    FESTAT_DECIMATION,
    FESTAT_HISTOGRAM_0B,
    FESTAT_AF_TILES,
    FESTAT_COMPONENT_TOTAL
};

enum eFEStatsColor : std::uint32_t {
    FESTATS_COLOR_RAW_RGB,
    FESTATS_COLOR_LINEAR_RGB, ///< behind the matrix
    FESTATS_COLOR_GAMMA_RGB,
    FESTATS_COLOR_YC1C2,
    FESTATS_COLOR_camYC1C2,
};
/// The first four as in eColorChannel.
enum eFEStatsChannel : std::uint32_t { FESTATS_CHANNEL_ALL = 4 };
enum eFEAF2DFitlerColorSpace : std::uint32_t { FEAF_SPACE_CAMERA_Y, FEAF_SPACE_BAYER_Y };
enum eAFTileOutSelMode : std::uint32_t { AF_TILE_OUT_ALL };

/// What a thumbnail or a local histogram shows.
enum eFEStatsThumbnailInputSel : std::uint32_t {
    FESTATS_THUMBNAIL_INPUT_AVERAGE, ///< luma by the tone mapping's weights
    FESTATS_THUMBNAIL_INPUT_MAXIMUM, ///< of the three colours
    FESTATS_THUMBNAIL_INPUT_MIXED,   ///< half of each
    FESTATS_THUMBNAIL_INPUT_MINIMUM,
    FESTATS_THUMBNAIL_INPUT_RED,
    FESTATS_THUMBNAIL_INPUT_GREEN,
    FESTATS_THUMBNAIL_INPUT_BLUE,
    FESTATS_THUMBNAIL_INPUT_TOTAL
};
/// What it keeps of each block.
enum eFEStatsThumbnailGenSel : std::uint32_t {
    FESTATS_THUMBNAIL_GEN_MIDDLE,
    FESTATS_THUMBNAIL_GEN_MEAN,
    FESTATS_THUMBNAIL_GEN_MINIMUM,
    FESTATS_THUMBNAIL_GEN_MAXIMUM,
    FESTATS_THUMBNAIL_GEN_TOTAL
};

inline constexpr std::uint16_t FESTAT_GAMMA_POINTS = 257;

/// The colour space in which white balance gets its statistics. Matrices have 12 fraction bits.
struct sFEStatCSCConfig {
    std::int16_t ccm[9], csc[9];
    std::int16_t offset[3];
    std::uint16_t minimum[3], maximum[3];
    std::uint16_t chromaScale[2];
    std::uint16_t flags;
};
static_assert(sizeof(sFEStatCSCConfig) == 60);

/// The one for exposure and focus.
struct sFEStatCSC2Config {
    std::int16_t csc[9];
    std::int16_t offset[3];
    std::uint16_t minimum[3], maximum[3];
    std::uint16_t chromaScale[2];
    std::uint16_t flags;
};
static_assert(sizeof(sFEStatCSC2Config) == 42);

struct alignas(4) sFEStatColorHistConfig {
    std::uint16_t words[30];
};

/// Which pixels count in a window's sums.
struct sCFEStatPixelFilterConfig {
    std::uint32_t index, color, condition;
    std::uint16_t window[4]; ///< the least and the most of each chroma
    std::int32_t line[4];
    std::uint16_t lumaMinimum, lumaMaximum;
    std::uint32_t enable;
};
static_assert(sizeof(sCFEStatPixelFilterConfig) == 44);

/// A filter for each of a window's sums, the last sum's first.
struct sCFEStatPixelFilterSelect {
    std::uint8_t filter[4];
};

struct sCFEStatAFWindowsSet {
    sBTRect window[16];
    std::uint8_t enable[16];
};

/// A grid of gains against the lens's shading; its measures are in the sensor's pixels.
struct sCLSCConfig {
    eFEFirstPixelType firstPixel;
    std::uint16_t intervalX, intervalY, offsetX, offsetY, spacingX, spacingY;
    void* base;
    std::uint32_t stride, reserved[3];
};
static_assert(sizeof(sCLSCConfig) == 40);

/// By component.
struct sCFEStatHist0Config {
    std::uint32_t scale[3];
    std::uint16_t offset[3];
    eFEStatsColor color;
};

/// By colour.
struct sCFEStatHist1Config {
    std::uint32_t scale[4];
    std::uint16_t offset[4];
};

inline constexpr std::uint16_t MAX_THUMBNAIL_COUNT = 6;
struct sThumbnailConfig {
    std::uint16_t index, enable;
    std::uint32_t generation, input;
};

struct sLocalhistConfig {
    std::uint32_t input;
    std::uint16_t blockWidth, blockHeight;
};

struct sCFEStatFPNSConfig {
    std::uint32_t words[15];
};

struct sCFEStatFPNSSize {
    std::uint16_t rows[2];
    std::uint32_t reserved[2];
};

/// Whether every frame has statistics; then, for four consumers, a phase and a period in frames.
struct sCFEStatsOutConfig {
    std::uint8_t bytes[9];
};
