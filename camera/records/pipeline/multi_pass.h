#pragma once
// A frame may go through the ISP several times: in passes, each of which may have steps.

#include "camera/records/capture/stills.h"

inline constexpr std::size_t MULTI_PASS_MODE_TOT = 5;

enum eMultiStepMode : std::uint32_t {
    MULTI_STEP_MODE_NONE = 0,
    MULTI_STEP_MODE_MBNR = 1,
    MULTI_STEP_MODE_HUEMAP = 2,  ///< the hue map, then the picture
    MULTI_STEP_MODE_PYRAMID = 3, ///< the hue map if there is to be one, the picture, its pyramid
    MULTI_STEP_MODE_ALTERNATE_FRAME = 4,
    MULTI_STEP_MODE_TILE_GDC = 5,
    MULTI_STEP_MODE_TOT,
};

inline constexpr std::uint32_t MAX_PASSES = 4;
inline constexpr std::uint8_t HUEMAP_GENERATION_STEP = 0, PICTURE_STEP = 1,
                              PYRAMID_GENERATION_STEP = 2;

/// The lines that multi-scale noise reduction keeps between the two halves of an image. Level 0 is
/// the side-by-side high pass at full size; 1 to 4 are also called A to D.
struct sMsMbnrM$ConfigInfo {
    std::uint8_t levelEnable[5];
    std::uint8_t NumMsMBNRLevels;
    std::uint16_t sbsHP$Lines[5], msSbsLP$Lines;
    std::uint32_t sbsHP$LineSize[5], msSbsLP$LineSize;
    std::uint16_t height[5], width[5], msSbsLPHeight;

    bool operator==(const sMsMbnrM$ConfigInfo&) const = default;
};
