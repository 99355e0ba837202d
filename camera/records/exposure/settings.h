#pragma once
// What the auto-exposure filter hands to its core. Gains and ratios have 8 fraction bits.

#include "camera/records/exposure/messages.h"

enum MeteringMode : std::uint32_t {
    METERING_MODE_MATRIX,
    METERING_MODE_SCENE_DYNAMIC,
    METERING_MODE_WINDOWS,
    METERING_MODE_FACES,
};

enum eAEProperty : std::uint32_t {
    AE_PROPERTY_SHUTTER_GAIN_SCALE = 0x0100,
    AE_PROPERTY_SHUTTER_LIMIT = 0x0101, ///< µs
    AE_PROPERTY_MODE = 0x0102,
    AE_PROPERTY_SPARE = 0x0103, ///< is only kept
    AE_PROPERTY_EV_MINUS_ENABLE = 0x0104,
    AE_PROPERTY_EV_MINUS_RATIO = 0x0105,
    AE_PROPERTY_FLASH_LUX_THRESHOLD = 0x0106,
    AE_PROPERTY_TABLE_TYPE = 0x0108,
    AE_PROPERTY_FLASH_TIMING = 0x010B,
    AE_PROPERTY_SLOW_SYNC = 0x010C,
    AE_PROPERTY_IR_FORCE_TYPE_5 = 0x010D,
    AE_PROPERTY_EXPOSURE_SCALE = 0x010F,
    AE_PROPERTY_TARGET = 0x0110,
    AE_PROPERTY_IR_MIN_EXPOSURE = 0x0112, ///< µs
    AE_PROPERTY_HDR_RATIO = 0x0113,
    AE_PROPERTY_FIXED_LUX = 0x0114,
    AE_PROPERTY_PREVIEW_TABLE_MODE = 0x0115,
};

/// The weights of the regions of a scene, and when one around the centre counts as bright or dark.
struct sCAESceneDynamicMeteringParams {
    std::uint32_t centerWeight = 96, brightWeight = 48, normalWeight = 64, darkWeight = 96;
    std::uint32_t centerLoss = 12; ///< for each dark region
    std::uint32_t ringLoss = 8;    ///< from the centre to the ring around it
    std::uint32_t brightDivisor = 2, darkDivisor = 2;
    std::uint32_t reserved[2] = {};
};
static_assert(sizeof(sCAESceneDynamicMeteringParams) == 40);

/// The tuning of face metering. Weights, shapes and percentiles are of 1,024.
struct sCAEFDExposureParameters {
    std::int16_t sceneTarget = 184; ///< follows the light, as `faceTarget` does
    /// How the target follows the histogram's shape, below and above 1,024.
    std::int16_t contrastSlopeLow = 614, contrastSlopeHigh = 716;
    std::int16_t shapeMin = 512, shapeMax = 2048;
    std::int16_t trimLow = 20, trimHigh = 51; ///< of the tiles' weight, darkest and brightest
    std::int16_t faceTarget = 225;
    std::int16_t maxFaceWeight = 768;
    std::int16_t pctLow = 10, pctMid = 665, pctHigh = 972;
};
static_assert(sizeof(sCAEFDExposureParameters) == 24);

enum eAEPhotometerDataStatus : std::uint32_t {
    AE_PHOTOMETER_INVALID = 0,
    AE_PHOTOMETER_FLICKER = 1,
    AE_PHOTOMETER_STEADY = 3,
    AE_PHOTOMETER_NO_DATA = 4,
};
inline constexpr std::size_t CAE_PHOTOMETER_FLICKER_FREQ_MAX_COUNT = 2;

enum HDRexposureAdjustmentMode : std::uint32_t { HDR_ADJUST_AE_BIAS, HDR_ADJUST_EXPOSURE_RATIO };

/// What the tone-curve filter finds that highlights need.
struct sAEHDRExposureOutputMeta {
    std::uint8_t changed, hold;
    HDRexposureAdjustmentMode mode;
    std::uint16_t value;
    std::uint16_t iirCoef, smoothedScore, scoreThreshold;
};

struct CAEManualExposureGainSet {
    std::uint32_t integrationTime; ///< µs
    std::uint16_t analogGain, sensorDigitalGain, digitalGain;
    std::uint32_t frameRate; ///< 8 fraction bits; 0: as the exposure needs
    std::uint32_t tag;       ///< comes back as manualExposureParam
};

/// What the core needs to know of a camera's configuration beside its own limits.
struct SensorConfigParams {
    std::uint16_t maxFrameRate = 0, minFrameRate = 0; ///< 8 fraction bits
    std::uint16_t lineLength = 0;
    std::uint32_t minFrameLength = 0; ///< lines
    std::uint32_t pixelClock = 0;
    float lineTime = 0;    ///< µs
    float sensitivity = 1; ///< the exposure that it needs, relative to the other cameras
};

struct sAEIRMiscParam {
    enum Type : std::uint32_t { FLOW_VALUES, EXTRA_VALUE, FORCE_TYPE_6 };
    std::uint32_t miscType, miscValue0, miscValue1;
};
