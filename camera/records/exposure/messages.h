#pragma once
// What others tell the auto-exposure filter. Gains have 8 fraction bits. An EIT is the exposure
// that counts: integration time times gain.

#include <cstddef>
#include <cstdint>

/// Which programme of exposures and gains a table is for.
enum eCAETableType : std::int32_t { CAE_TABLE_TOT = 15, CAE_TABLE_NONE = 255 };
inline constexpr std::uint16_t EXP_GAIN_LUT_MAX_COUNT = 16; ///< entries of a table

/// A point of a programme: reach this time at the gain of the point before, then raise the gain.
struct sCAEExpGainEntry {
    std::uint64_t integrationTime; ///< ns
    std::uint32_t gain;
};
static_assert(sizeof(sCAEExpGainEntry) == 16);

/// The sensor's configurations between which a stream may switch.
enum eContextSwitchConfiguration : std::int32_t {
    CONTEXT_SWITCH_CONFIG_NONE = -1,
    CONTEXT_SWITCH_CONFIG_NORMAL,
    CONTEXT_SWITCH_CONFIG_LOW_LIGHT, ///< binned
    CONTEXT_SWITCH_CONFIG_HIGH_FPS_BINNED,
    CONTEXT_SWITCH_CONFIG_HIGH_FPS,
    CONTEXT_SWITCH_CONFIG_FULL_RESOLUTION,
    CONTEXT_SWITCH_CONFIG_TOT,
};
inline constexpr std::int16_t INVALID_CONTEXT_SWITCH_INDEX = -1;

enum eContextSwitchMode : std::uint32_t {
    CONTEXT_SWITCH_MODE_OFF,
    CONTEXT_SWITCH_MODE_AUTO,
    CONTEXT_SWITCH_MODE_NORMAL, ///< whatever the light
    CONTEXT_SWITCH_MODE_LOW_LIGHT,
};
enum eAEManualMode : std::uint32_t { AE_MANUAL_MODE_OFF, AE_MANUAL_MODE_INTEGRATION_TIME };
/// The infrared camera has further modes.
enum eAEMode : std::uint32_t {
    AE_MODE_NORMAL,
    AE_MODE_EV_LOCK, ///< stays near the exposure at which the mode was set
};

/// The limits that a sensor's configuration sets to exposure.
struct sEITParams {
    std::int16_t nSensorConfig;
    std::uint32_t uVirtFrmWidth;  ///< pixel periods of a line
    std::uint32_t uVirtFrmHeight; ///< lines of a frame
    std::uint32_t uMaxVirtFrmHeight;
    std::uint32_t uMinEIT;
    std::uint32_t uVirtFrmOffsetX, uVirtFrmOffsetY;
    std::uint32_t uMaxAGC;     ///< at the nominal frame rate
    std::uint32_t uMaxHighAGC; ///< at any
    std::uint32_t uPixelClock; ///< Hz
    std::uint16_t uGainFactor;
    // As the sensor's configuration has them.
    std::uint16_t maxFrameRate, minFrameRate;
    std::uint8_t sifrSupported, sifrBinning;
    std::uint32_t frameSizeStep;
    std::uint32_t sifrRDOffset, sifrRDHeightOffset;
    std::uint32_t fineIntegration;
    std::uint32_t reserved[3] = {};
};
static_assert(sizeof(sEITParams) == 76 && offsetof(sEITParams, uGainFactor) == 40);

/// The settings under which a channel's exposure is controlled.
struct sAEControlParam {
    std::uint32_t brightnessConvSpeed, stableRangeGoOut, outlierClipCnt;
    std::uint32_t maxIntegrationMs;
    std::uint32_t virtFrmWidth, virtFrmHeight, maxVirtFrmHeight;
    std::uint32_t maxAGC, maxHighAGC;
    std::uint32_t flickerFreq, meteringMode;
    std::uint32_t luxCalibScale, luxCalibShift;
};

struct sFlickerDetectionTuningParams {
    std::uint32_t words[3];
};

/// How many frames the pre-flashes may last, and limits while a flash is prepared.
struct sAEMainFlashParams {
    std::uint8_t uMinRunCntPreflash1, uMaxRunCntPreflash1;
    std::uint8_t uMinRunCntPreflash2, uMaxRunCntPreflash2;
    std::uint32_t uTargetBrightnessMainFlash;
    std::uint32_t uMinVirtFrmHeightMainFlash;
    std::uint32_t uMaxVirtFrmHeightMainFlash; ///< 0: none
    std::uint32_t uMinExpAdjMainFlash;
    std::uint32_t uMaxShutterMainFlash; ///< pixel periods; 0: none
    std::uint32_t uMaxAGainMainFlash;
    std::uint32_t uMaxDGainMainFlash;
};
static_assert(sizeof(sAEMainFlashParams) == 32);

struct sAEFlashManualExposure {
    std::uint32_t enable;
    std::uint32_t skipCount;
    std::uint32_t integrationTime; ///< µs
    std::uint16_t analogGain, digitalGain;
};
static_assert(sizeof(sAEFlashManualExposure) == 16);

/// From brightness to lux.
struct sLuxCalcParams {
    std::uint32_t scale, shift;
};
static_assert(sizeof(sLuxCalcParams) == 8);

inline constexpr std::size_t AE_BRACKETING_CAPTURE_MAX = 12; ///< frames
