#pragma once
// How the front end's statistics are set up.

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
    FESTAT_AF_TILES = 15,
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

/// A filter for each of a window's sums.
struct sCFEStatPixelFilterSelect {
    std::uint32_t filter[4];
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

struct sCFEStatFPNSSize {
    std::uint16_t rows[2];
    std::uint32_t reserved[2];
};

/// Whether every frame has statistics; then, for four consumers, a phase and a period in frames.
struct sCFEStatsOutConfig {
    std::uint8_t bytes[9];
};
