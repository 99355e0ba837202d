#pragma once
// What the lens-shading filter makes for a frame: grids of gains, and how they lie over the sensor.
// Gains have 13 fraction bits. Intervals count cells of two by two pixels.

#include "camera/records/geometry.h"
#include "camera/records/pipeline/config.h"
#include "camera/records/pixel_formats.h"

#include <cstddef>

inline constexpr std::uint32_t LSC_TABLE_SIZE = 36864, LSC_UNIT_GAIN = 8192;
inline constexpr std::uint32_t LSC_FULL_STRENGTH = 256;
/// A grid has fewer nodes than these.
inline constexpr std::uint32_t LENS_SHADING_MAX_GRID_POINTS_X = 72,
                               LENS_SHADING_MAX_GRID_POINTS_Y = 64, LSC_MAX_NODES = 4608;

struct uLensShadingConfiguration {
    eFEFirstPixelType firstPixel;       ///< of the table, which is like a small raw picture
    std::uint16_t intervalX, intervalY; ///< from node to node, less one
    std::uint16_t offsetX, offsetY;     ///< of the sensor's first pixel in the grid
    std::uint16_t spacingX, spacingY;
    std::uint32_t inverseArea; ///< 2^32 over that of a cell
    std::uint16_t gridCountX, gridCountY;
    std::uint64_t tableAddress;
    std::uint32_t tableSize; ///< bytes from one line to the next
};
static_assert(sizeof(uLensShadingConfiguration) == 40);

enum eLSPlane : std::uint32_t { LS_PLANE_GR, LS_PLANE_GB, LS_PLANE_R, LS_PLANE_B, LS_PLANE_TOT };

/// All of a profile but its gains.
struct sLensShadingLayout {
    std::uint8_t normalised;
    std::uint16_t gridOffsetX, gridOffsetY, intervalX, intervalY;
    std::uint16_t columns, rows;
    std::uint16_t windowColumns, windowRows; ///< that the crop needs
    std::uint16_t binnedCropX, binnedCropY;
    std::uint16_t binnedIntervalX, binnedIntervalY; ///< less one
    std::uint64_t reserved[4];
    sRectSize cropSize;
    std::uint32_t cropX, cropY;
    std::uint16_t binningH, binningV;
    /// In the window, with 29 fraction bits: R/G, R/B, G/R, G/B, B/R, B/G.
    std::uint32_t smallestRatios[6];
    std::uint32_t normGain; ///< that has been taken out of the gains

    constexpr std::size_t nodes() const { return std::size_t{columns} * rows; }
};

struct sLensShadingProfile {
    std::uint16_t gains[LS_PLANE_TOT][LSC_MAX_NODES]; ///< row after row, without gaps
    sLensShadingLayout layout;
};
static_assert(sizeof(sLensShadingProfile) == 36976);

/// What is taken out of a profile's gains.
enum eLSCNormalizationType : std::uint32_t {
    LSC_NORM_NONE,
    LSC_NORM_GLOBAL,   ///< the largest of all
    LSC_NORM_NODE_MIN, ///< at each node the smallest of its four
    LSC_NORM_NODE_MAX,
};
enum eLSNormSelect : std::uint32_t {
    LS_NORM_SELECT_AUTO, ///< by the mode, and by whether the gains are split
    LS_NORM_SELECT_NODE_MAX,
    LS_NORM_SELECT_NODE_MIN,
    LS_NORM_SELECT_GLOBAL,
};

inline constexpr eCIspALSMethod CISP_ALS_METHOD_POLYNOMIALS{1}, CISP_ALS_METHOD_PROFILES{2};
inline constexpr eLSMode LS_MODE_NORMALISED{1};

/// The measured profiles that have been chosen, the newest first.
struct sALS2state {
    std::int16_t history[16]; ///< -1: none
    std::int16_t ages[16];    ///< frames since the oldest
    eCIspALSMethod method;
};

/// What a record has been made with: enough to make it again.
struct sLSCState {
    std::uint32_t alsOn, cct;
    std::uint32_t modulationEnable, modulationMode;
    std::uint32_t brightness;
    std::uint32_t strength, luxStrength; ///< of 256
    std::uint32_t modulationSuspend;
    sALS2state als2;
    std::uint8_t split;
    eLSNormSelect normSelect;
};
static_assert(sizeof(sLSCState) == 108);

struct sLensShadingMeta {
    std::byte table[2][LSC_TABLE_SIZE]; ///< as the hardware reads them
    sLensShadingProfile baseProfile;    ///< at full strength
    uLensShadingConfiguration baseConfig;
    sLensShadingProfile profile; ///< adapted to the light
    uLensShadingConfiguration config;
    sLSCState state;
    std::uint32_t settingCounter;
    std::uint8_t binningChanged;
    sBTRect crop;                  ///< that it was made for
    std::uint32_t chromaticity[2]; ///< of the light, from the capture filter; 12 fraction bits
    std::uint16_t normalisation[LSC_MAX_NODES]; ///< what each node of `profile` was divided by
    eLSCNormalizationType normalisationType;

    /// `config` as the statistics need it. They see the sensor's whole lines, also where the
    /// pipeline halves them, and its table with them.
    constexpr uLensShadingConfiguration for_whole_lines() const {
        uLensShadingConfiguration it = config;
        if (profile.layout.columns == baseProfile.layout.columns) return it;
        it.intervalX = static_cast<std::uint16_t>(2 * it.intervalX + 1);
        it.offsetX *= 2;
        it.spacingX *= 2;
        it.inverseArea /= 2;
        return it;
    }
};
static_assert(sizeof(sLensShadingMeta) == 157120 && offsetof(sLensShadingMeta, config) == 147720);
