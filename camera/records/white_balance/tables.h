#pragma once
// The tables that the host loads into white balance. Positions on the chroma plane are in bins with
// 8 fraction bits.

#include "camera/records/white_balance/messages.h"

#include <array>
#include <cstddef>
#include <cstdint>

enum eAWBScheme : std::uint32_t {
    AWB_SCHEME_PIXEL_FILTER = 0, ///< not on this chip
    AWB_SCHEME_2D_HISTOGRAM = 1,
    AWB_SCHEME_GRAYWORLD = 2,
    AWB_SCHEME_TAP_TO_WB = 3,
    AWB_SCHEME_MANUAL_WB = 4,
};

enum eAWBColorspace : std::uint32_t {
    AWB_COLORSPACE_SRGB = 0,
    AWB_COLORSPACE_P3_D65 = 1,
    AWB_COLORSPACE_REC2020 = 2,
    AWB_COLORSPACE_TOTAL = 3,
};

enum eAWBFlickerDetectionStatus : std::uint32_t {
    FLICKER_STATUS_UNKNOWN = 0,
    FLICKER_STATUS_FLICKERING = 1,
    FLICKER_STATUS_STEADY = 2,
    FLICKER_STATUS_DAYLIGHT = 3,
    FLICKER_DETECITON_STATUS_TOTAL = 4,
};

enum eAWBProperty : std::uint32_t {
    AWB_PROPERTY_FREEZE_AFTER_START = 0x0400,
    AWB_PROPERTY_FLICKER_ASSIST = 0x0401,
    AWB_PROPERTY_SPATIAL_CCM = 0x0402,
    AWB_PROPERTY_SNOW_SCENE = 0x0403,
};

inline constexpr std::size_t MAX_WEIGHT_MASK_LUXNODES = 6;
inline constexpr std::size_t MAX_PROJECTION_POINTS = 30; ///< five for each lux node
inline constexpr std::size_t MAX_HISTOGRAM_X_TO_CCT_LUT_ENTRIES = 8;
inline constexpr std::size_t MAX_TUNING_TABLE_ENTRIES = 8;
inline constexpr std::size_t CISP_AWB_SKIN_TO_WHITE_ENTRIES = 106;
inline constexpr std::size_t CISP_AWB_MAX_SLAVE_CAMERA_ENTRIES = 4;

struct sCIspCmdVemraChAWBHistogramWeightEntry {
    std::uint16_t lux;
    std::array<std::uint8_t, 1024> weight; ///< by bin; 0: grey never looks like this
};
static_assert(sizeof(sCIspCmdVemraChAWBHistogramWeightEntry) == 1026);

struct sCIspCmdVemraChAWBProjectionPointEntry {
    std::int16_t x, y;
};
using AWBProjectionPoints =
    std::array<sCIspCmdVemraChAWBProjectionPointEntry, MAX_PROJECTION_POINTS>;

/// Temperatures ascend through the table, and x descends.
struct sCIspCmdVemraChAWBHistogramXToCCTLutEntry {
    std::uint16_t x, y, cct;
};
using AWBLocusTable =
    std::array<sCIspCmdVemraChAWBHistogramXToCCTLutEntry, MAX_HISTOGRAM_X_TO_CCT_LUT_ENTRIES>;

/// The white point moves left by up to (a - b x) / 256 bins.
struct sCIspCmdVemraChAWBPostTintParamEntry {
    std::int16_t a, b;
    std::uint8_t reserved[4];
};
static_assert(sizeof(sCIspCmdVemraChAWBPostTintParamEntry) == 8);

/// White and skin under one light.
struct sCIspCmdVemraChAWBSkinToWhiteLUTEntry {
    std::uint16_t whiteX, whiteY, skinX, skinY;
};
using AWBSkinTable =
    std::array<sCIspCmdVemraChAWBSkinToWhiteLUTEntry, CISP_AWB_SKIN_TO_WHITE_ENTRIES>;
static_assert(sizeof(AWBSkinTable) == 848);

/// The colour matrix as a polynomial. Its sets are the factors of 1, x / 16, y / 16, their squares
/// and the strength; each is a matrix that is stored column after column.
using AWBMatrixCoefficients = std::array<std::array<std::int16_t, 9>, 6>;

struct sCIspCmdVemraChAWBFlashProjectionConfigSetEntry {
    // These have 16 fraction bits.
    std::int32_t rgbToXYZ[9], xyzToRGB[9];
    std::int32_t ccmModel[6][5];
    std::int32_t ellipsePoly[6][6]; ///< by power, the highest first; then by polynomial
    struct {
        std::int16_t count, a[6], b[6]; ///< x and y of its nodes; 14 fraction bits
    } curves[4];
    std::uint8_t useLuxRange, blendCCM;
};
static_assert(offsetof(sCIspCmdVemraChAWBFlashProjectionConfigSetEntry, curves) == 336 &&
              offsetof(sCIspCmdVemraChAWBFlashProjectionConfigSetEntry, useLuxRange) == 440);

/// A slave camera's gains from its master's R and B. All values have 16 fraction bits.
struct sCIspCmdVemraChAWBSlaveCameraColorMatchingModelSetEntry {
    std::int32_t red[3], blue[3]; ///< the factors of 1, R and B
    std::uint32_t numSlaveCamera;
    struct {
        std::uint32_t setFile;
        std::uint32_t redCorrection, blueCorrection;
    } cameras[CISP_AWB_MAX_SLAVE_CAMERA_ENTRIES];
};
static_assert(sizeof(sCIspCmdVemraChAWBSlaveCameraColorMatchingModelSetEntry) == 76);

/// How a camera sees colour, for the one whose slave it is.
struct sSlaveCameraColorConfig {
    std::int16_t ccm[9], csc[9]; ///< as in sFEStatCSCConfig
    std::int16_t histOffsetX, histOffsetY;
    std::uint32_t histScaleX, histScaleY;
    std::uint16_t ccmLuxClip;
    AWBMatrixCoefficients ccm2DCoefficient;
    AWBLocusTable histXToCCTLut;
    AWBProjectionPoints projectionPoints;
    std::uint16_t reserved;
};
static_assert(sizeof(sSlaveCameraColorConfig) == 328 &&
              offsetof(sSlaveCameraColorConfig, histXToCCTLut) == 158);
using sCIspCmdVemraChAWBSlaveCameraColorConfigSetEntry = sSlaveCameraColorConfig;

/// The gains that make up for a module's own colour, at 2,800 and 5,000 K.
using sCSensorCalGain = sCIspColorCalRatios;
inline constexpr sCSensorCalGain neutralSensorCalGain = {0x4000, 0x4000, 0x4000, 0x4000};

/// What the white-balance filter knows of a camera that may become a slave.
struct SensorConfigAWBParams {
    sCIspColorCalRatios ideal;                       ///< of its kind of module
    sCIspColorCalRatios absolute;                    ///< of this very module; 0: unknown
    sCIspColorCalRatios bias = neutralSensorCalGain; ///< the second over the first
    sCSensorCalGain calGain = neutralSensorCalGain;  ///< the master's core works these out
    std::uint32_t setFileMainVersion = 0, setFileSubVersion = 0;
    sSlaveCameraColorConfig colorConfig = {};
};

/// Row after row, with 12 fraction bits.
using AWBMatrix = std::array<std::int32_t, 9>;

/// From the sensor's colours to XYZ, under a warm and a cool light.
struct sAWBCalibrationMatrices {
    std::uint32_t cct[2];
    AWBMatrix rawToXYZ[2];
};

/// What the scene classifier has found.
struct sSceneDebugParam {
    std::uint32_t sceneClass = 0;
    float confidence = 0;
    float secondConfidence = 0, lowerThreshold = 0, upperThreshold = 0;
};
