#pragma once
// What the image-capture filter answers about a camera.

#include "camera/records/devices/sensor.h"
#include "camera/records/geometry.h"

/// Bits of sCICHwInfo::capabilities.
enum eCICCapability : std::uint32_t {
    CIC_CAP_AUTOFOCUS = 1,
    CIC_CAP_APS = 2,   ///< the lens's position is measured
    CIC_CAP_APS_2 = 4, ///< by the second kind of sensor
};

/// The hardware of a channel. All zeros without a sensor.
struct sCICHwInfo {
    std::uint8_t valid;        ///< there is a sensor
    std::uint16_t configCount; ///< a channel without any takes no set files; also hwInfo16
    std::uint32_t sensorId;
    std::uint32_t mipiFreqCount, pixFreqCount;
    std::uint8_t calValid;
    eFEFirstPixelType firstPixel;
    std::uint16_t calBias[4]; ///< white balance's default biases
    std::uint16_t absCal[4];  ///< red and blue over green, at low and at high colour temperature
    std::uint8_t absCalValid;
    std::uint8_t dualCalMode; ///< 0: none; 1: the high temperature's pair counts; 2: both
    std::uint16_t dualCal[4]; ///< the high temperature's pair first
    std::uint32_t testPatternCount;
    std::uint32_t focusId;
    std::uint32_t capabilities; ///< eCICCapability
    std::uint32_t nvmSize;      ///< of the sensor's memory
    std::uint8_t focusPresent, strobePresent, oisPresent, nvStoragePresent;
    std::uint32_t strobeId;
    std::uint32_t strobeDuration, strobeDutyPercent;
    std::uint32_t oisId;
    std::uint16_t buildYear, buildWeek, buildDay, integratorId;
    std::uint16_t lensId, actuatorId, ircfId, driverId;
    std::uint8_t moduleSerial[8];
    std::uint32_t strobeConfig;     ///< 1: an infrared camera with a projector and a raw resizer
    std::uint32_t colorType;        ///< eSensorType
    std::uint32_t secondaryRawSize; ///< bytes of phase-detection data beside the image
    std::uint32_t projectorStatus[2];
    std::uint32_t moduleId, nvmRevision, process;
    std::uint16_t sensorRevision, cameraBuild;
    std::uint16_t maxAnalogGain;
    std::uint8_t cameraProject, moduleConfig;
    std::uint8_t moduleFlags[3]; ///< the sensor's basic information
    std::uint8_t ledPresent;
    char moduleSerialString[18];
    char strobeSerialString[18]; ///< where it was asked for
    std::uint8_t reserved[44];
};
static_assert(sizeof(sCICHwInfo) == 236 && offsetof(sCICHwInfo, strobeConfig) == 112);
static_assert(offsetof(sCICHwInfo, calValid) == 16 && offsetof(sCICHwInfo, calBias) == 24);
static_assert(offsetof(sCICHwInfo, absCal) == 32 && offsetof(sCICHwInfo, absCalValid) == 40);

/// One configuration of the sensor. Rates and gains have 8 fraction bits.
struct sCICConfigurationGet {
    std::uint16_t lineLength;  ///< pixel clocks
    std::uint32_t frameLength; ///< lines at the highest rate
    std::uint32_t pixelClock;  ///< Hz
    std::uint32_t width, height;
    std::uint8_t binW, binH;
    std::uint32_t rawWidth, rawHeight; ///< of the image's data: without a SIFR exposure's rows
    std::uint16_t gainScale;
    std::uint16_t maxFrameRate, minFrameRate;
    std::uint16_t contextConfig; ///< to switch to; 0xFFFF: none
    sBTRect imageRegion;
    std::uint16_t xOffset, yOffset; ///< in the sensor's whole array
    std::uint16_t blackLevel;
    eFEPixelFormat rawFormat;
    std::uint8_t isHDR, isNonQuadra;
    std::uint8_t sifrOn, sifrBinning, sifrInSensorSkip;
    std::uint8_t dualStream;                        ///< it sends something beside the image
    std::uint32_t frameSizeStep;                    ///< frame lengths are multiples of it
    std::uint32_t sifrRDOffset, sifrRDHeightOffset; ///< lines
    std::uint32_t fineIntegration;
    std::uint32_t minExposure; ///< pixel clocks
    std::uint32_t maxExposure; ///< µs
    std::uint32_t pixelMaxValue;
    std::uint32_t thumbnailDownSampleX, thumbnailDownSampleY;
    std::uint32_t thumbnailWidth, thumbnailHeight;
    std::uint64_t nonImageDataSize;
    std::uint64_t fpcBufferSize, afeBufferSize; ///< for the focus pixels
};

/// The stream as it runs.
struct sCICInfo {
    std::uint32_t frameCount;
    std::uint32_t exposureTime; ///< µs
    std::uint16_t gainAnalog, gainDigi;
    std::uint32_t sensorClock; ///< Hz, of the pixels
};
static_assert(sizeof(sCICInfo) == 16);

struct sCICSensorInfo {
    std::uint8_t present;
    std::uint32_t sensorId;
    std::uint8_t moduleFlags[3]; ///< the sensor's basic information; the first: it can focus
    std::uint32_t colorType;     ///< eSensorType
    std::uint8_t moduleSerial[8];
    std::uint16_t integratorId, lensId, actuatorId, driverId, sensorRevision;
};

struct sCICFocusConfig {
    std::uint16_t minimum, maximum; ///< together the focus-limit word
    std::uint16_t stepSize;
    std::uint16_t position, dacPosition;
};
static_assert(offsetof(sCICFocusConfig, dacPosition) == 8);

struct sCICSensorTemp {
    std::int16_t temperature; ///< degrees Celsius; -1 without a sensor
};

/// The module's memory and its five sections: serial number, colour, shading, defects, display.
struct sCICNVStorageInfo {
    struct {
        std::uint8_t present, valid, bank;
        std::uint32_t size;
    } devices[6];
};
static_assert(sizeof(sCICNVStorageInfo) == 48);

struct sCICProjectorTemp {
    float temperatures[7]; ///< degrees Celsius
};

struct sCICPowerSupplyInfo {
    std::uint32_t input;
    float temperatures[4]; ///< degrees Celsius
    float voltages[4];
    std::uint8_t status;
};
static_assert(sizeof(sCICPowerSupplyInfo) == 40);

struct sProjectorUsage {
    std::uint32_t counters[12];
};

/// A count, a place in a list, or a frequency in Hz.
struct sCICWord {
    std::uint32_t value;
};
struct sCICCurrentMipi : sCICWord {};
struct sCICMipiFreq : sCICWord {};
struct sCICCurrCfgMIPITotal : sCICWord {};
struct sCICCurrentChargePump : sCICWord {};
struct sCICChargePumpFreq : sCICWord {};
struct sCICCurrCfgChargePumpTotal : sCICWord {};
struct sCICCurrentAgileFreqArray : sCICWord {};
struct sCICAgileFreqArrayTotal : sCICWord {};
struct sCICCurrentPix : sCICWord {};
struct sCICPixFreq : sCICWord {};
struct sCICLpdpFreq {
    std::uint64_t value;
};

/// A camera's part in a session of several.
struct [[gnu::packed]] sCICSessionStatus {
    std::uint32_t channel;
    std::uint8_t sync, master, previewMaster, configuration;
    std::uint32_t offset;
    std::int64_t frameCount;
    std::uint64_t frameSkip;
};
struct [[gnu::packed]] sCICWrapperCmdSessionStatusGet {
    static constexpr std::size_t MAX_CHANNELS = 6;

    std::uint64_t head;
    std::uint16_t numCh;
    sCICSessionStatus channels[MAX_CHANNELS];
};
static_assert(sizeof(sCICWrapperCmdSessionStatusGet) == 10 + 6 * 28);
