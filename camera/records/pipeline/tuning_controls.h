#pragma once
// What the host sets by hand in the pipeline, besides plain knobs.

#include "camera/records/geometry.h"

#include <array>

enum eControlType : std::uint32_t {
    CONTROL_TYPE_WB,
    CONTROL_TYPE_CCM,
    CONTROL_TYPE_GTC,
    CONTROL_TYPE_LTM,
    CONTROL_TYPE_LTM_GTC,
    CONTROL_TYPE_FLASH_WB,
    CONTROL_TYPE_TOT,
};
enum eControlMode : std::uint32_t {
    CONTROL_MODE_AUTO,
    CONTROL_MODE_HOLD, ///< the last values stay
    CONTROL_MODE_MANUAL,
};

/// A grid of tone curves comes as so many lines, of at most so many bytes.
inline constexpr std::size_t MANUAL_LTM_LINES = 9, MANUAL_LTM_MAX_STRIDE = 3925;
inline constexpr std::size_t LA_TABLE_ID_CNF = 4;
inline constexpr std::uint16_t RNF_MAX_RADIUS_SCALE = 5;

/// Two curves for the temporal filter; 16 fraction bits.
struct sCTFMotionParams {
    std::uint32_t gainNodes[5], gainValues[5];
    std::uint32_t strengthNodes[3], strengthValues[3];
};

/// An output whose distortion is to be corrected.
struct sAlgoCtrlGDCGeometry {
    sRectSize raw;
    std::uint16_t binningH, binningV;
    sBTRect besInFOV, besInCropRect;
    sRectSize besOut;
};
static_assert(sizeof(sAlgoCtrlGDCGeometry) == 52);

/// The level of the pyramid that odometry works on.
struct sPyrVioOutputConfigInfo {
    std::uint32_t width, height, format;
};

using sKeyPointConfig = std::array<std::uint16_t, 4>;
