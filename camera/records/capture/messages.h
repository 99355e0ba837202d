#pragma once
// What others tell the image-capture filter, and ask of it.

#include "camera/records/capture/info.h"
#include "camera/records/capture/pins.h"
#include "camera/records/devices/strobe.h"
#include "camera/records/exposure/messages.h"
#include "camera/records/geometry.h"
#include "camera/records/pixel_formats.h"
#include "camera/records/zoom.h"

enum eCICDevice : std::uint32_t {
    CIC_DEVICE_SENSOR = 0,
    CIC_DEVICE_FOCUS = 1,
    CIC_DEVICE_STROBE = 2,
    CIC_DEVICE_TOT = 12 ///< the others are memories of the camera's modules
};
enum eCICErrorSource : std::uint32_t { CIC_ERR_SRC_MIPI = 0, CIC_ERR_SRC_TOT = 8 };

/// Whether frames take turns between the ISP's two banks of registers.
enum eBankOpMode : std::uint32_t { BANK_OP_MODE_SINGLE = 0, BANK_OP_MODE_DUAL = 1 };
enum eCICManualFrameRateMode : std::uint32_t;
enum eCICQudraFullCaptureMode : std::uint32_t;
enum eCICStillCapturePrepareType : std::uint32_t;
enum ePreviewStreamSel : std::uint32_t;
/// Where the frames of a replay come from. The last two kinds have one frame.
enum eReplayInputOption : std::uint32_t {
    REPLAY_INPUT_NUMBERED_FILES, ///< NAME-0.raw and NAME-0.meta, and so on
    REPLAY_INPUT_NAMED_FILES,
    REPLAY_INPUT_BUFFERS,
};

/// The way that a channel's frames take.
enum eStreamingMode : std::uint32_t {
    STREAMING_MODE_STANDBY = 0, ///< none: the sensor runs, and nothing is captured
    STREAMING_MODE_DMA = 1,     ///< into memory
    STREAMING_MODE_OTF = 2,     ///< on the fly, straight into the pipeline
    STREAMING_MODE_DMA_OTF = 4,
    STREAMING_MODE_REPROCESS = 5, ///< from the host's memory, as is the next
    STREAMING_MODE_REPROCESS_2 = 6,
    STREAMING_MODE_SIF_DMA = 7, ///< into memory, and the statistics are taken from there
};

struct sCICFocusSoftLandingConfig {
    std::uint16_t value, selector;
    std::uint32_t words[2];
};
static_assert(sizeof(sCICFocusSoftLandingConfig) == 12);

struct sCICFlashParam {
    std::uint8_t multiCamera;
    std::uint8_t autofocus; ///< first
    std::uint32_t stabiliserBracketingMode;
    std::uint16_t delay;
    std::uint16_t mainFlashLevel; ///< cool and warm LED; 0, 0xFFFF: automatic, 0xFFFE: as it is
    std::uint32_t maxLoad;        ///< of the strobe
    std::uint32_t manual;
    std::uint32_t skipCount;
    std::uint32_t auxFrameType;
};
static_assert(sizeof(sCICFlashParam) == 28);

struct sCICCaptureNowOptions {
    std::uint32_t options; ///< 0
};

/// How a sensor's noise grows with gain and light; 16 fraction bits.
struct sSensorNoiseModel {
    std::uint32_t words[4];
};
static_assert(sizeof(sSensorNoiseModel) == 16);

/// The lens as it was measured, in pixels of the resolution that was used.
struct sCameraCalibrationData {
    double scale;
    std::uint64_t passedOn;
    double principalPointX, principalPointY;
    std::uint16_t resX, resY;
    std::uint16_t configIndex; ///< the sensor's configuration with that resolution
};
static_assert(sizeof(sCameraCalibrationData) == 40);

/// One of a sensor's frequencies, by its place in their list.
struct sCICFrequencySelection {
    std::uint64_t channel;
    std::uint64_t reserved;
    std::uint32_t index;
    std::uint32_t failed;
};
static_assert(offsetof(sCICFrequencySelection, index) == 16);
struct sCICCmdSensorCurrentMipiFreqSet : sCICFrequencySelection {};
struct sCICCmdSensorCurrentChargePumpFreqSet : sCICFrequencySelection {};
struct sCICCmdSensorCurrentAgileFreqArraySet : sCICFrequencySelection {};
struct sCICCmdSensorCurrentPixFreqSet : sCICFrequencySelection {};

struct sCICOisStatus {
    std::uint32_t status;
};

inline constexpr std::uint8_t MAX_CH_PER_SYNCGROUP = 4;

/// Who leads cameras that work together.
struct sCICMasterParams {
    std::uint8_t previewMaster;
    std::uint8_t statisticsMaster;
    std::uint32_t statisticsMode;
};
static_assert(sizeof(sCICMasterParams) == 8);

struct sCIspMultiCamSlaveConfig {
    std::uint8_t channel;
    std::uint32_t reserved;
    std::uint32_t frameSkippingRatio;
    std::uint32_t reserved2;
};
static_assert(sizeof(sCIspMultiCamSlaveConfig) == 16);
static_assert(offsetof(sCIspMultiCamSlaveConfig, frameSkippingRatio) == 8);

/// Whether a frame's white balance is computed anew.
struct sAWBReflowParam {
    std::uint8_t bGenerateReflowAWB, bApplyReflowAWB;
};
static_assert(sizeof(sAWBReflowParam) == 2);
