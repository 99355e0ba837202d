#pragma once
// The records of the commands for a lens's shading.

#include "camera/records/pipeline/shading_grid.h"
#include "camera/wire/command_header.h"

// --- grids ---------------------------------------------------------------------------------------

/// One colour's grid of gains.
struct sLSCChannel {
    std::uint16_t maxGain;
    std::uint16_t gridIntervalX, gridIntervalY;
    std::uint16_t dataOffset; ///< in gains
    std::uint16_t rowPitch;   ///< in bytes
    std::uint16_t gridOffsetX, gridOffsetY;
    std::uint16_t gridCountX, gridCountY;
};

/// The host sends only as many gains as it has.
struct sCIspCmdVemraChLSCConfigure {
    static constexpr std::size_t least = 92;
    sCIspControllerCmdHdrCh header;
    std::uint16_t reserved;
    std::uint16_t lsCalibWidth, lsCalibHeight; ///< of the picture that it was measured on
    sLSCChannel channelGR, channelR, channelB, channelGB;
    std::uint16_t reserved2;
    std::uint16_t gains[4 * LSC_MAX_NODES];
};
static_assert(offsetof(sCIspCmdVemraChLSCConfigure, gains) == 92);
/// For a flash's light: one grid, at the start of the gains.
using sCIspCmdVemraChFlashLSCConfigure = sCIspCmdVemraChLSCConfigure;

struct sCIspCmdChColorFullResLSCTableSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t reserved[2] = {}, rows = 0, cols = 0;
    struct {
        std::uint32_t offset, size;
    } planes[4] = {};
};

// --- adaptation to the light ---------------------------------------------------------------------

/// What red's gains are multiplied by at one of four temperatures.
struct sCIspCmdChAlsPolynomial {
    static constexpr std::size_t least = 13;
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t anchor = 0, reserved[3] = {}, count = 0;
    std::uint32_t cct = 0;
    std::int64_t coefficients[4] = {}; ///< as in sALSPolynomial
};
static_assert(offsetof(sCIspCmdChAlsPolynomial, coefficients) == 24);

inline constexpr std::size_t ALS2_MAX_PROFILES = 63, ALS2_MAX_GRID_X = 65, ALS2_MAX_GRID_Y = 49;

/// A colour's gains against green for every profile: its mean, plus two maps that all share, each
/// with the profile's weight. Gains have 15 fraction bits.
struct sALSDecomp {
    std::uint16_t means[ALS2_MAX_PROFILES];
    std::int16_t offset; ///< of the maps
    std::uint16_t scale;
    std::uint16_t basis[2][ALS2_MAX_GRID_X * ALS2_MAX_GRID_Y];
    std::int16_t coefficients[2][ALS2_MAX_PROFILES];
    std::uint16_t coefficientScale;
};

/// The shading of red and blue under several lamps.
struct sCIspCmdChAls2ProfileSet {
    struct List {
        std::uint16_t count;
        std::uint16_t profiles[ALS2_MAX_PROFILES];
    };

    sCIspControllerCmdHdrCh header;
    std::uint32_t reserved;
    std::uint32_t brightLevel, brightLevelHold; ///< from which `bright` is searched, and stays so
    std::uint16_t dimGain;                      ///< above which `dim` is
    std::uint16_t plainCount;                   ///< otherwise the first so many are
    List bright, dim;
    sALSDecomp colours[2];                                        ///< red, blue
    std::uint16_t gridX[ALS2_MAX_GRID_X], gridY[ALS2_MAX_GRID_Y]; ///< pixels, ascending
    std::uint16_t gridWidth, gridHeight, profileCount;
    std::uint32_t chromaticity[2][ALS2_MAX_PROFILES]; ///< of each lamp; 27 fraction bits
};
static_assert(offsetof(sCIspCmdChAls2ProfileSet, colours) == 284 &&
              offsetof(sCIspCmdChAls2ProfileSet, gridX) == 26532 &&
              offsetof(sCIspCmdChAls2ProfileSet, chromaticity) == 26768);
