#pragma once
// What an image sensor says about itself and its modes.

#include "camera/records/pixel_formats.h"

#include <cstddef>
#include <cstdint>

using uBTColorEntry16 = std::uint16_t; ///< a gain; 256 is 1

/// What a write changes. Each kind is latched at a line of its own.
enum eImageSensorUpdateType : std::uint32_t {
    SENSOR_UPDATE_GENERAL,
    SENSOR_UPDATE_EXPOSURE,
    SENSOR_UPDATE_FRAME_LENGTH,
    SENSOR_UPDATE_ANALOG_GAIN,
    SENSOR_UPDATE_EXPOSURE_AND_FRAME_LENGTH,
    SENSOR_UPDATE_DIGITAL_GAIN,
};
enum eImageSensorBinningType : std::uint32_t { SENSOR_BINNING_AVERAGE = 1, SENSOR_BINNING_SUM = 2 };
/// The streams that a sensor can send side by side; 1 and 2 are thumbnails.
enum eImageSensorDataType : std::uint32_t { DATA_IMAGE = 0, DATA_TOT = 4 };
enum eImageSensorEmbeddedDataType : std::uint32_t {};
enum eImageSensorStrobeOutputType : std::uint32_t {};
enum eSensorType : std::uint32_t {};

/// A mode, or configuration: a row of a driver's table.
struct sSensorModeConfig {
    std::uint32_t sensorId;
    std::uint16_t width, height;
    std::uint8_t binW, binH; ///< not 0: two pixels become one
    std::uint16_t gain;
    std::uint16_t maxFps, minFps; ///< 8 fraction bits
    std::uint16_t lineLength;     ///< pixel clocks; no exposure is shorter
    std::uint16_t reserved;
    std::uint32_t frameLength; ///< lines at the highest rate (totalVMin)
    std::uint32_t pixClk;      ///< Hz
    std::uint32_t index;       ///< of its register list
    std::uint16_t blackLevel;
    std::uint16_t settleTime;
    std::uint32_t lanes; ///< less one
    std::uint16_t xOffset, yOffset;
    std::uint32_t clkDivisor; ///< of the flash counter: dividers in bytes 0 and 1, source in byte 3
    eFEPixelFormat rawFormat;
};
using sCImageSensorConfig = sSensorModeConfig;
static_assert(sizeof(sSensorModeConfig) == 52);
static_assert(offsetof(sSensorModeConfig, maxFps) == 12);
static_assert(offsetof(sSensorModeConfig, frameLength) == 20);
static_assert(offsetof(sSensorModeConfig, blackLevel) == 32);
static_assert(offsetof(sSensorModeConfig, xOffset) == 40);

struct sSensorHDRInfo {
    std::uint32_t exposureCount;
    std::uint16_t ratio; ///< 8 fraction bits
    std::uint16_t pedestal;
    std::uint32_t knee, maximum; ///< pixel values
};
static_assert(sizeof(sSensorHDRInfo) == 16);

/// One for each eImageSensorDataType.
struct sSensorStreamInfo {
    bool available;
    std::uint32_t tag;  ///< by which the link's receiver knows it
    std::uint64_t size; ///< bytes
    std::uint32_t width, height;
    const void* records; ///< its parts, where it has several
    std::uint64_t recordCount;
};
static_assert(sizeof(sSensorStreamInfo[DATA_TOT]) == 160);

struct sCImageSensorStaticDefecTableInfo {
    const void* table;
    std::uint64_t size; ///< bytes
    std::uint32_t count;
};

/// A defective pixel, as the ISP's correction takes it.
struct sCIspStaticDPCData {
    std::uint16_t column, row;
    std::uint16_t weights[3];
};
static_assert(sizeof(sCIspStaticDPCData) == 10);

/// What the host knows of a camera's module. The contents of the module's memory follow it.
struct sSensorModuleDeviceData {
    std::uint32_t sensorId; ///< 0: any
    std::uint32_t fake;     ///< not 0: a simulated sensor is wanted
    std::uint32_t reserved[6];
    std::uint32_t nvmSize;

    const std::uint8_t* nvm() const { return reinterpret_cast<const std::uint8_t*>(this + 1); }
};
static_assert(sizeof(sSensorModuleDeviceData) == 36);

/// Ratios to green, shifted left by 3.
struct sSensorColorCal {
    std::uint16_t ARG, ABG;     ///< red and blue under illuminant A
    std::uint16_t D50RG, D50BG; ///< and in daylight
};

struct sDualColorReCalData {
    std::uint32_t Mode; ///< 0: none, 1: daylight only, 2: both
    std::uint16_t D50RG, D50BG, SecondRG, SecondBG;
    float D50AERatio, SecondAERatio;
};
static_assert(sizeof(sDualColorReCalData) == 20);

/// What the factory has written into the module. The host gets it as it stands.
struct sCImageSensorModuleInfo {
    std::uint16_t BuildYear, BuildWeek, BuildDay;
    std::uint16_t IntegratorId;
    std::uint16_t ActuatorIdValid, ActuatorId;
    std::uint16_t LensIdValid, LensId;
    std::uint16_t IRCFIdValid, IRCFId; ///< the infrared filter
    std::uint16_t FocusIdValid, FocusId;
    std::uint16_t LEDIdValid, LEDId;
    sSensorColorCal ColorCal[2]; ///< by mode
    std::uint8_t ColorCalMode;   ///< newer modules know only mode 1
    std::uint16_t VCMInfUp, VCMMacroDown, VCMReserved;
    std::uint16_t DriverId;
    std::uint8_t IntegratorByte;
    std::uint8_t SerialBytes[7];
    std::uint8_t CameraProject;
    std::uint16_t CameraBuild;
    char SerialNumberString[18];
    std::uint16_t ModuleInfoReserved;
    std::uint16_t SensorRevision;
    std::uint32_t Process;
    std::uint32_t ModuleId;
    std::uint32_t NVMRevision;
    std::uint8_t ModuleConfig0;
    std::uint8_t unassigned = 0xFF;
    sDualColorReCalData DualColorReCal;
    std::uint16_t ChartWord;
    std::uint8_t ChartWordValid;
    float VCMResonantFreqInHz;
    std::uint8_t VCMResonantFreqValid;
    std::uint8_t lscVersion;
    std::uint16_t VCMInfUpPeak, VCMMacroDownPeak;
    float VCMSensitivity; ///< µm/mA
    float SFRChartDistanceInf, SFRChartDistanceMacro;
};
static_assert(sizeof(sCImageSensorModuleInfo) == 152);
static_assert(offsetof(sCImageSensorModuleInfo, ColorCal[1]) == 36);
static_assert(offsetof(sCImageSensorModuleInfo, VCMInfUp) == 46);
static_assert(offsetof(sCImageSensorModuleInfo, SerialNumberString) == 66);
static_assert(offsetof(sCImageSensorModuleInfo, Process) == 88);
static_assert(offsetof(sCImageSensorModuleInfo, DualColorReCal) == 104);
static_assert(offsetof(sCImageSensorModuleInfo, lscVersion) == 133);

struct sCImageSensorInfo {
    std::uint32_t busAddress;
    std::uint32_t busClock; ///< Hz
    std::uint32_t count, flags;
    std::uint16_t maxAnalogGain;
    std::uint32_t maxFrameTime; ///< µs
    sCImageSensorModuleInfo moduleInfo;
    std::uint16_t words[2];
    std::uint32_t boot; ///< 1: it may have to be booted
};
static_assert(sizeof(sCImageSensorInfo) == 184);
static_assert(offsetof(sCImageSensorInfo, moduleInfo) == 24);

/// The calibration of a sensor's phase detection, in the host's command.
struct sCIspCmdChSensorFPDCGet {
    std::uint8_t head[12];
    std::uint32_t revision, valid;
    std::uint8_t coefficients[56];
};
static_assert(sizeof(sCIspCmdChSensorFPDCGet) == 76);
