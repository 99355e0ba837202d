#pragma once
// How a kind of sensor wants its frames treated: what CSensorTuningParam hands to the filters.

#include <cstddef>
#include <cstdint>

enum eLuxScale : std::uint32_t { LUX_SCALE_LINEAR = 0, LUX_SCALE_LOG2 = 1 };

/// By how much the black level is off, over the frame's gain.
struct sBLCTuningCurvePoint {
    std::uint16_t count;
    std::uint16_t indices[3]; ///< ascending
    std::int16_t weights[3];
};
static_assert(sizeof(sBLCTuningCurvePoint) == 14);

/// How the sensor interface bins a configuration, and which way its frames take.
struct sIspConfigurationParam {
    std::uint32_t horizontalShift, verticalShift;
    std::uint32_t streamingMode;
};

// How much of the lens shading is corrected: less in the dark, where it would raise the noise.
struct sLSCModulationTable {
    std::uint32_t count;         ///< 2 or 3
    std::uint32_t rate;          ///< of 256, at which a change is followed
    std::uint32_t brightness[3]; ///< descending
    std::uint32_t strength[3];   ///< of 256
};
struct sLSCLuxModulationTable {
    std::uint32_t count;
    float lux[3]; ///< ascending
    float strength[3];
};

/// One of the tone curve's parameters, over the light.
struct sToneCurveLuxAdapationTable {
    std::uint16_t count;
    std::uint16_t lux[8]; ///< ascending
    std::int16_t value[8];
};
static_assert(sizeof(sToneCurveLuxAdapationTable) == 34);

struct sToneCurveLuxAdapationTableBias {
    std::uint32_t type; ///< 0: none; 1 adds to the lux, 2 scales it; 3 and 4 likewise the value
    std::uint16_t value;
};
static_assert(sizeof(sToneCurveLuxAdapationTableBias) == 8);
inline constexpr std::size_t TONE_CURVE_PARAM_TOT = 5;

/// A knob of the pipeline, over the light.
struct sLATable {
    std::uint8_t count;
    std::uint16_t lux[8]; ///< ascending
    std::uint8_t knob[8];
};
static_assert(sizeof(sLATable) == 26);
struct sLATableBias {
    enum Type : std::uint32_t { NONE, ADD_TO_LUX, SCALE_LUX, ADD_TO_KNOB, SCALE_KNOB } type;
    std::int16_t value; ///< a scale has 8 fraction bits
};
static_assert(sizeof(sLATableBias) == 8);
inline constexpr std::size_t LA_TABLE_ID_TOT = 5;

struct sTuningCurvePoint {
    std::uint32_t count;
    std::uint32_t x[8], y[8];
};

struct sAWBTuningParams {
    std::uint16_t desatOffset, desatExponent; ///< of the colour matrix
    std::uint16_t gainThreshold;              ///< from which it fades, and dark tiles are filtered
    std::uint16_t darkTileLevel;
    bool fdAWBEnable, spatialCCMEnable, flickerAWBEnable, unlockWPEnable;
    sTuningCurvePoint lowLightWPBlending, ccmStrength;
    bool skinFlag;
    std::uint16_t skinValue;
};

/// The raw noise filter.
struct sRNFSettings {
    std::uint32_t sigma; ///< of its kernel; 16 fraction bits
};

/// The raw vertical filter.
struct sRVFConfig {
    bool rvfEnable;
    std::uint16_t coeffA[4], coeffB[4];
};

/// The demosaic of highlight recovery, and what is added to its kernels against purple fringes.
struct sHRDConfig {
    bool pfEnable, kernelEnable;
    std::uint16_t curveA[7], curveB[7];
};
struct sBCFPurpleFringeCoeff {
    std::int8_t taps[4][25]; ///< by colour
};

/// The raw scaler.
struct sFSCLSettings {
    std::uint8_t chromaSuppression[4][4];
    std::uint16_t highFrequency[129];
};
static_assert(offsetof(sFSCLSettings, highFrequency) == 16);

/// The temporal filter.
struct sCTFTuningParams {
    float bandMaximum[5]; ///< of its motion table
    float more[13];
};

/// A lens's shading over the radius, the constant first.
struct sLSCPolynomialCoeff {
    double coefficient[7];
};

/// By speed, in lens codes. The last is the limit of all.
struct sFocusPeakTrackingSpeedTable {
    struct {
        std::uint32_t probeStep, climbStep;
    } speed[11];
};

/// The filters that measure sharpness.
struct sAFStatsConfig {
    template <std::size_t words>
    struct Set {
        std::uint32_t lowestGain = 0, highestGain = 0xFFFFFFFF; ///< for which it is meant
        std::uint32_t coefficients[words - 2] = {};
    };
    std::uint32_t sumModes, thresholdModes, enables, boundaryMode, bandPass;
    std::int16_t bayer2Y[3]; ///< red, green, blue; 14 fraction bits
    std::uint32_t horizontalClip, cameraYClip, bayerYClip;
    std::uint32_t cameraYFunctions, bayerYFunctions;
    std::uint32_t lookup[257];
    std::uint32_t reserved[2];
    Set<10> horizontal;
    Set<18> twoDimensional;
    Set<14> bandPassA[8], bandPassB[8];
    Set<11> horizontalIIR[8], verticalIIR[8];
};
static_assert(offsetof(sAFStatsConfig, bayer2Y) == 20);
static_assert(offsetof(sAFStatsConfig, horizontal) == 271 * 4);
static_assert(sizeof(sAFStatsConfig) == 699 * 4);

/// The noise filter of the colour stage. Factors have 9 fraction bits.
struct sCLRProcNFConfig {
    std::uint8_t mode;
    std::uint32_t factor[4];
    std::uint8_t enable;
    std::uint16_t gain;
    std::uint32_t limit;
    std::uint8_t step;
    std::uint8_t bypass;
};
static_assert(offsetof(sCLRProcNFConfig, gain) == 22 && offsetof(sCLRProcNFConfig, bypass) == 29);
inline constexpr std::size_t NF_LUT_SIZE = 65;

struct sCLRProcNFConfigEsko {
    std::uint32_t factor[6];
    std::uint16_t gain;
};
static_assert(offsetof(sCLRProcNFConfigEsko, gain) == 24);

/// For a block of an earlier chip. Nothing here reads it, and so nothing has given it a form.
struct sLegacyTuning {
    std::uint32_t words[16];
};

/// Knobs of the noise filters and the sharpening that a sensor may fix.
struct sIspNrSharpeningTuning {
    struct Knob {
        std::uint8_t value = 128;
        std::uint8_t overrides = 0; ///< 0: the value isn't used
    };
    Knob knobs[17];
};
static_assert(sizeof(sIspNrSharpeningTuning) == 34);

/// The filter that estimates a slave camera's focus as slope x the master's + offset.
struct MasterSlaveAFEstimatorConfigParams {
    std::uint32_t configWord0 = 1;
    std::uint32_t modeControl = 1; ///< 1: only the offset is refined; 0: offset and slope in turn
    float masterNoise = 2.25e-6f, slaveNoise = 2.5e-5f;
    float slopeProcessNoise = 1.5e-6f, offsetProcessNoise = 1e-7f; ///< per second
    float slopeToOffsetModeThreshold = 0.012f, offsetToSlopeModeThreshold = 2e-5f;
    float minSlopeVariance = 1e-4f, minOffsetVariance = 2.25e-6f;
    float maxSlopeVariance = 0.02f, maxOffsetVariance = 0.01f;
    float masterMin = 3.95f, masterMax = 4.04f;
    float slaveMin = 6.55f, slaveMax = 6.75f;
    float defaultSlope = 2.72f, defaultOffset = -4.2f;
    float masterOrigin = 0, slaveOrigin = 0;
    float outlierGate = 9;
    std::uint32_t refitWindowLength = 3; ///< 3 to 5 outliers
    float refitVarianceThreshold = 1e-4f, refitVarianceFactor = 2;
    float refitVarianceCap = 0.01f; ///< a placeholder
};
static_assert(sizeof(MasterSlaveAFEstimatorConfigParams) == 100);
static_assert(offsetof(MasterSlaveAFEstimatorConfigParams, defaultSlope) == 64);
