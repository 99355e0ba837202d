#pragma once
// All that the host can load into white balance, with the values that hold until it does.

#include "camera/drivers/Algorithm/3A/white_balance/colour/calibration.h"
#include "camera/drivers/Algorithm/3A/white_balance/colour/chroma_plane.h"
#include "camera/drivers/Algorithm/3A/white_balance/defaults.h"
#include "camera/drivers/Algorithm/3A/white_balance/estimator/histogram.h"
#include "camera/drivers/Algorithm/3A/white_balance/estimator/lux_nodes.h"
#include "camera/drivers/Algorithm/3A/white_balance/placeholders.h"
#include "camera/records/channels.h"

namespace awb {

template <typename T, std::size_t count>
constexpr std::array<T, count> filled(const T& value) {
    std::array<T, count> all;
    all.fill(value);
    return all;
}

template <typename T>
using PerChannel = std::array<T, ISP_CAMERA_CHANNEL_TOT>;

struct Tuning {
    ChromaPlane plane;
    AWBLocusTable histXToCCTLut = x2CCTLutDefault;
    std::size_t numHistXToCCTLut = MAX_HISTOGRAM_X_TO_CCT_LUT_ENTRIES;

    Locus locus() const { return {{histXToCCTLut.data(), numHistXToCCTLut}}; }

    // --- what may be grey, for each level of light ---
    LuxNodes luxNodes = {luxNodesDefault, luxNodesDefault.size()};
    std::array<Mask, MAX_WEIGHT_MASK_LUXNODES> histWeightMask =
        filled<Mask, 6>(filled<u8, bins>(1));
    AWBProjectionPoints projectionPoints = projPosDefault, dayProjectionPoints = dayProjPosDefault;
    std::array<u16, MAX_WEIGHT_MASK_LUXNODES> snowSceneProjPosX = snowSceneProjPosXDefault;
    std::array<sCIspCmdVemraChAWBPostTintParamEntry, MAX_WEIGHT_MASK_LUXNODES> postTintParam = {};

    // --- the histogram ---
    /// The least and the most luma of a tile that counts, as logarithms. If the second is above
    /// 256, both have 8 fraction bits.
    std::array<u16, 2> tileStatsYThreshold = awbTileStatsYTHDefault;
    /// The sensor gain from which pixel filter 2 helps out, and the level of a dark tile.
    std::array<u16, 2> pfMixThreshold = {1023, 0};
    std::array<u16, 13> histTrimFilterV = awbHistTrimFilterVDefault;
    std::array<u16, 3> histTrimFilterH = awbHistTrimFilterHDefault;
    std::array<u16, 32> histTrimScaleProfile = awbHistTrimScaleProfileDefault;

    // --- the estimate ---
    /// Half the width and height of the window around it, in bins.
    std::array<u16, 2> ratioSpace2ndGainThreshold = awbRatioSpace2ndGainTHDefault;
    std::array<u16, 3> mixLightingXLoc = awbMixLightingParam_xlocDefault;
    std::array<s16, 9> mixLightingCCM = awbMixLightingParam_ccmDefault; ///< nothing reads it
    /// By the scene's brightness: how firmly the white point is held when little is grey.
    sTuningCurvePoint lowLightWPBlending = defaultLowLightWPBlendingTable;
    AWBSkinTable skinToWhiteLut = skin2whiteLUTDefault;
    sDualLEDsWhitePointProjectionConfig ledWPProjectionConfig =
        ledWhitePointProjectionConfigClassic;
    static constexpr u32 cctStepOffset = 100;    ///< kelvin; a smaller change isn't followed
    static constexpr float tapToWBStrength = 64; ///< of 255, the share of the way that a frame goes

    // --- the colour matrix ---
    AWBMatrixCoefficients ccm2DCoefficient = ccm2DCoefficientDefault;
    sTuningCurvePoint ccmStrengthTuningTable = defaultCCMStrengthTuningTable;
    u16 ccmLuxClip = ccmLuxClipDefault; ///< the light for which the calibration matrices are made
    /// The sensor gain from which colours fade, an offset to the brightness, and an exponent.
    std::array<u16, 3> ccmDesatThreshold = {1023, 0, 128};
    float maxCCMDesatForSkinPercent = 0; ///< 0 to 1
    eAWBColorspace rgbColorspace = AWB_COLORSPACE_SRGB;

    // --- the modules ---
    /// Biases are kept as the gains that undo them.
    sCSensorCalGain sensorCalBias = neutralSensorCalGain;
    PerChannel<sCSensorCalGain> sensorCalBiasChannel =
        filled<sCSensorCalGain, 4>(neutralSensorCalGain);
    PerChannel<sCIspColorCalRatios> multiSensorColorCalAbs = {}, sensorCalIdeal = {};
    PerChannel<u32> setFileVersion = {}, setFileSubVersion = {};

    // --- switches ---
    bool useTileHistogram = true;
    bool temporalCoherenceEnable = false;
    bool unlockWPEnable = false; ///< a coloured scene may move the white point, too
    bool fdAWBEnable = false;
    bool flickerAWBEnable = false;
    bool spatialCCMEnable = false; ///< faces get gains of their own
    bool enableCCMDesatForSkinColors = false;
    bool snowSceneHint = false;
};

} // namespace awb
