#pragma once
// How sharp the blur measurement finds up to four objects of a frame, tile by tile.

#include <cstddef>
#include <cstdint>

enum eBlurMObject : std::uint16_t {
    BLURM_DEFAULT, ///< the middle of the frame
    BLURM_FD,      ///< a face
    BLURM_TTF,     ///< where the user has tapped
    BLURM_OTHER,
    BLURM_OBJECTS
};
inline constexpr std::size_t BLURM_TILES = 16, BLURM_LEVELS = 3;

/// One tile of each object.
struct sBlurMTileScores {
    float sharpnessL1[BLURM_OBJECTS], sharpnessL2[BLURM_OBJECTS];
    float blurConf[BLURM_OBJECTS];   ///< the share of edges that are sharp
    float blurExtent[BLURM_OBJECTS]; ///< the share of soft edges that are blurred
};
static_assert(sizeof(sBlurMTileScores) == 64);

/// Where the objects and their tiles lie in one level of the pyramid, in its pixels.
struct sBlurMLevel {
    using PerObject = double[BLURM_OBJECTS];

    PerObject x0, y0, x1, y1, width, height, subWinWidth, subWinHeight;
    PerObject maxTilesX, maxTilesY;
    std::int32_t tileNumX[BLURM_OBJECTS], tileNumY[BLURM_OBJECTS];
    PerObject tileWidth, tileHeight;
    struct {
        double tileStartX[BLURM_TILES], tileStartY[BLURM_TILES];
    } starts[BLURM_OBJECTS];
    std::uint32_t enable[BLURM_OBJECTS]; ///< 1: it has been measured
    float blurTh[BLURM_OBJECTS];
};
static_assert(sizeof(sBlurMLevel) == 1472 && offsetof(sBlurMLevel, maxTilesX) == 256 &&
              offsetof(sBlurMLevel, enable) == 1440);

/// Where a frame has been measured, and how it was taken.
struct sBlurMFrame {
    sBlurMLevel levels[BLURM_LEVELS];
    std::uint8_t useLvl; ///< the level that was measured
    float luxSlope, luxIntercept;
    std::uint16_t channel;
    std::uint32_t frameNumber;
    std::uint16_t lensPosition, lensMoving, lux;
    std::uint16_t isDEFAULT, isFD, isTTF;
};
static_assert(sizeof(sBlurMFrame) == 4448 && offsetof(sBlurMFrame, lensPosition) == 4436);

struct sBlurMOutput {
    sBlurMTileScores tiles[BLURM_TILES];
    sBlurMFrame frame;
};
static_assert(sizeof(sBlurMOutput) == 5472);
