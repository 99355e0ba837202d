#pragma once
// What the controller knows of one camera. Frame rates and gains have 8 fraction bits, zoom factors
// 10, colour ratios 14.

#include "camera/imageflow/pool_ids.h"
#include "camera/records/capture/messages.h"
#include "camera/records/channels.h"
#include "camera/records/exposure/plans.h"
#include "camera/records/focus/messages.h"
#include "camera/records/focus_pixels/sensor.h"
#include "camera/records/pipeline/outputs.h"
#include "camera/wire/exposure_commands.h"
#include "camera/wire/output_commands.h"
#include "camera/wire/pools.h"
#include "camera/wire/sensor_commands.h"

#include <algorithm>
#include <array>
#include <optional>

class CAEVemra;
class CAFVemra;
class CAWBVemra;
class CBufferPoolDynamic;
class CBufferPoolStatic;
class CICBase;
class CLSC;
class CLTM;
class CPipe;
class CToneCurve;

inline constexpr std::uint32_t CIMAGESENSOR_CONFIG_INVALID = 0xFFFF;
inline constexpr std::uint16_t LTM_MODE_INVALID = 0xFF;
inline constexpr std::size_t CISP_CAMERA_CONFIG_MODE_TOTAL = 13;

namespace camera {

inline constexpr std::uint16_t zoom_1x = 0x400;
/// How far the two scalers' outputs and the YCC output are zoomed.
using ZoomFactors = std::array<std::uint16_t, 3>;
inline constexpr std::uint16_t unit_ratio = 0x4000;
/// In the fields with which the host overrides a choice of the controller's.
inline constexpr std::uint32_t no_override = 0xFFFFFFFF;
inline constexpr std::uint8_t no_byte_override = 0xFF;

/// Where a channel's frames come from.
enum class FrameSource : std::uint32_t { sensor = 0, reprocessing = 1, replay = 2 };

/// How frames reach the statistics and the pipeline.
enum StreamingMode : std::uint32_t {
    on_the_fly = 0,
    through_memory = 1,   ///< the statistics are still taken on the fly
    memory_to_memory = 3, ///< they, too, come from memory
};

} // namespace camera

struct sOutputConfig {
    std::uint32_t width = 0, height = 0;
    std::uint32_t paddingRows = 0, bufferHeight = 0;
    bool compress = false;
    std::uint32_t format = CISP_OUTPUT_FORMAT_YUV420;
    std::uint32_t colorRangeMode = CISP_COLOR_RANGE_FULL_601;
    std::uint32_t stride[3] = {};
};

/// How much of a zoom the sensor's read-out and the DMA may do.
struct sCropOption {
    bool enable = false, dmaCropEnable = false;
    std::uint16_t alignX = 0, alignY = 0, dmaAlignX = 0, dmaAlignY = 0;
    bool requested = false; ///< by the host
    bool keepReadOutCrop = false;
};

/// What a reset of the controller restores, and the end of a session.
struct sDSCChannelDefaults {
    std::uint32_t activeConfigNum = CIMAGESENSOR_CONFIG_INVALID; ///< of the last channel reset
    std::uint32_t configNum = CIMAGESENSOR_CONFIG_INVALID;
    bool bResumed = false; ///< its hardware is up, so that it can be asked for its calibration
    bool started = false;
    bool multiCamEnabled = false;
    std::uint32_t statsPipeMode = camera::no_override; ///< a streaming mode, for several cameras
    camera::FrameSource rawReprocessEnable = camera::FrameSource::sensor;

    // How the sensor interface writes frames.
    eFEPixelFormat rawFormat = FE_PIXEL_FORMAT_RAW14;
    eFEPixelPackType rawPackType = FE_PIXEL_UNPACKED;
    bool sifDmaCompress = false, sifCompanding = false;

    std::uint32_t aeGainCap = 4096, aeGainCapContext = 4096;
    std::uint16_t ltmMode = LTM_MODE_INVALID;
    std::uint64_t timeMachineDepth = 0; ///< as the host has asked for it
    std::uint32_t previewStream = 1;
    bool bPerOutputZoom = false; ///< the outputs may be zoomed apart

    enum FDState : std::uint32_t { FD_OFF, FD_ENABLED, FD_STARTED } fdState = FD_OFF;
    std::uint32_t fdEnableRequested = 1; ///< eFDOption
    bool kestoForceEnable = true;        ///< the network finds faces, though the hardware could
    std::uint32_t fdMaxFaces = 10, fdNumFaces = 10;
};

/// What the host has set for one stream. A stop ends it.
struct sDSCChannelStream {
    std::uint32_t quadraMode = 0; ///< how a four-cell sensor's full resolution is taken
    std::optional<sOutputConfig> stillYccOutput; ///< once the host has configured it
};

/// What a channel's set-up restores.
struct sDSCChannelSession : sDSCChannelStream {
    bool standby = false;
    bool bStandbyRequested = false;                      ///< the stop under way is one into standby
    eStreamingMode captureMode = STREAMING_MODE_STANDBY; ///< with which the stream was started
    bool bForceM2M = false;
    bool localRawBufferEnabled = true;
    std::uint32_t sifrMode = 0;
    bool bStatsShared = false; ///< by the two exposures of video HDR
    /// A time code: till then a flash finds the room as the still's preparation has measured it.
    std::uint64_t capturePreparedUntil = 0;
    bool outOfBoundDepthEnabled = false;

    // As the slave of another camera.
    bool frameSkipAuto = true;
    std::uint32_t frameSkipHostRatio = 0, minFrameSkipRatio = 1;
    std::uint16_t maxNumActiveSlaveCams = 0, maxNumActiveTimeMachine = 0; ///< in its group

    bool aeEnabled = true, aeSuspended = false, highFpsAF = false;
    bool ExposureIsAutomatic() const { return aeEnabled && !aeSuspended; }
    bool awbEnabled = true;
    bool ltmEnabled = true, ltmRgbToneCurveEnabled = false;
    bool toneCurveEnabled = false, toneCurveSuspended = false;
    bool bLSParamsSet = false; ///< the host has given the lens's shading

    bool colorCalIdealValid = false;
    sCIspColorCalRatios colorCalIdealParams = {camera::unit_ratio, camera::unit_ratio,
                                               camera::unit_ratio, camera::unit_ratio};
    bool absColorCalOverrideEnable = false;
    sCIspColorCalRatios absColorCalOverride;

    PDAF::Sensor pdafInfo = {};

    // For the next bracket.
    std::uint32_t bracketingMode = camera::no_override, oisBracketingMode = 1;
    std::uint32_t bracketState = 0; ///< a count of brackets in four bits, and the history's flags
    sAEBracketingParams::Focus bracketFocusDelta = {};

    // A zoom that waits for the start.
    camera::ZoomFactors zoomFactor = {camera::zoom_1x, camera::zoom_1x, camera::zoom_1x};
    std::array<std::uint16_t, 2> zoomAxisFactor = {camera::zoom_1x, camera::zoom_1x};
    bool bZoomSync = false;   ///< it has a factor for each output
    bool bZoomWaits = false;  ///< even if it is one of no zoom
    bool zoomPending = false; ///< the front-end scaler shrinks by itself to what the outputs show

    std::uint32_t fdInputWidth = 448, fdInputHeight = 336;
    sCIspRectNormalized fdUserWindow = {0, 0, 1000, 1000};
    sBTRect fdWindow = {};
    std::uint32_t fdWindowMapMode = 1; ///< it lies in the second scaler's output; 0: in its input
    std::uint16_t fdMap1Width = 448, fdMap1Height = 336;

    bool bufferRecycleActive = false;
    std::uint8_t stillBufferCount = 0;

    // What algorithm control and the focus filter have been told, too.
    bool bAuxSclPyrEn = true;
    std::uint8_t auxSclPyrParam0 = 1, auxSclPyrParam1 = 4; ///< with chroma; levels
    bool zoomMarginEnabled = false;
    bool besOutputHeightCheck = false;
    sAFFocusNow focusNow = {.time = 5000, .speed = 0}; ///< the host's last
};

struct sDSCChannelOutputs {
    std::array<bool, 3> outputsOn = {}; ///< the two scalers' and YCC
    bool stillOn = false;               ///< the scaler's
};

/// What its filters have been told and keep only as long as their stream: whatever ends that clears
/// all of this, too.
struct sDSCChannelSent : sDSCChannelOutputs {
    bool bStatWindowsSet = false;
    bool bStatAreasWait = false; ///< changed at rest, for the end of that
    bool bandsChosen = false;    ///< noise reduction has been set by the host, or for video HDR
    std::uint16_t ltmWidth = 0, ltmHeight = 0, ltmAppliedMode = LTM_MODE_INVALID;
};

/// A frame's way from the sensor to the outputs.
struct sDSCFrameGeometry {
    std::uint16_t rawWidth = 0, rawHeight = 0;
    std::uint16_t binningH = 0, binningV = 0; ///< shifts
    std::uint16_t xOffset = 0, yOffset = 0;   ///< in the sensor's whole array
    sBTRect sensorRect = {}, croppedRect = {};
    sBTRect fesCrop = {};
    std::uint16_t fesOutputWidth = 0, fesOutputHeight = 0;
    std::array<sBTRect, IMAGE_BE_OUTPUT_TOT> croppedRectScaler = {};
    sBTRect yccCrop = {}, auxCrop = {};
    std::uint8_t besOutSel = 0; ///< which output is the preview: a scaler's, or 2 for YCC
    std::uint8_t sbsShift = 0;  ///< 1: lines are halved before the front-end scaler
};

struct sDSCChannelInfo : sDSCChannelDefaults,
                         sDSCChannelSession,
                         sDSCChannelSent,
                         sDSCFrameGeometry {
    std::size_t id = 0;

    // --- its filters, pools and pipes; all but the capture filter only while it is set up ---
    CICBase* hIC = nullptr;
    CAEVemra* hAE = nullptr;
    CAFVemra* hAF = nullptr;
    CAWBVemra* hAWB = nullptr; ///< an infrared camera has none
    CLSC* hLSC = nullptr;
    CLTM* hLTM = nullptr;
    CToneCurve* hGammaCurve = nullptr;
    std::array<CBufferPoolDynamic*, CISP_POOL_TOT> dynPool = {}; ///< some places stay empty
    CBufferPoolStatic* pMetaDataPool = nullptr;
    CPipe *hRaw2ImagePipe = nullptr, *hGeneralProcessPipe = nullptr, *hUserAgentGPGPPipe = nullptr;

    bool IsSetUp() const { return pMetaDataPool != nullptr; }
    /// Frames flow, or can again at any moment: sizes and formats must stay as they are.
    bool IsBusy() const {
        return started || standby || rawReprocessEnable == camera::FrameSource::reprocessing;
    }

    // --- its camera ---
    std::uint32_t sensorID = 0;
    std::uint16_t hwInfo16 = 0; ///< how many configurations the sensor has
    std::uint32_t camProcMode = 0;
    std::uint32_t bayerFirstPixel = 0;
    std::array<std::uint16_t, 2> inverseColorGain = {};
    bool afAvailable = false, apsSupported = false, apsFlag2 = false, oisSupported = false;
    std::uint16_t nativeFocusMin = 0, nativeFocusMax = 0;
    std::uint16_t fovDeltaX = 0, fovDeltaY = 0; ///< the field of view against its partner's
    std::array<sSensorNoiseModel, CISP_CAMERA_CONFIG_MODE_TOTAL> sensorModel = {};
    std::array<sCIspISOParams, CISP_CAMERA_CONFIG_MODE_TOTAL> isoParams = {};
    std::array<std::uint32_t, ISP_CAMERA_CHANNEL_TOT> mainSetfileVersion = {};
    std::array<std::uint32_t, ISP_CAMERA_CHANNEL_TOT> subSetfileVersion = {};

    // --- the selected configuration ---
    sCICConfigurationGet sensorConfig = {};
    sSize16 cfgSize = {};
    std::uint16_t frameRateMax = 0, frameRateMin = 0;
    /// What follows from a frame rate counts on one that the sensor can have.
    std::uint16_t AttainableRate(std::uint16_t rate) const {
        return std::min(std::max(rate, sensorConfig.minFrameRate), sensorConfig.maxFrameRate);
    }
    /// With which a slave of this camera delivers about ten frames a second.
    std::uint32_t SlaveSkipRatio() const { return (frameRateMax + (10u << 8) - 1) / (10u << 8); }
    std::uint32_t minFrameLength = 0, maxFrameLength = 0; ///< lines, for the exposure
    std::uint16_t blackLevel = 0;
    bool sifrEnabled = false; ///< a second, short exposure comes with each frame
    bool quadraRawRegion = false;
    bool contextSwitchEnabled = false;
    std::uint32_t contextSwitchConfigNum = CIMAGESENSOR_CONFIG_INVALID;
    sRectSize contextSwitchMaxSize = {};

    // --- as the host has set it last, whichever session that was ---
    std::uint32_t forcedStreamingMode = camera::no_override;
    std::uint32_t statDecimation = camera::no_override;
    std::uint8_t sbsEnable = camera::no_byte_override;
    std::uint8_t sifDmaCompressOverride = camera::no_byte_override;
    bool bufferRecycleMode = true; ///< only empty buffers; otherwise all
    static constexpr std::uint16_t usualVioScale = 2 * camera::zoom_1x;
    std::uint16_t vioDownScaleFactor = usualVioScale; ///< from the preview to odometry

    sCropOption cropOption;
    std::uint32_t besZoomMode = 0; ///< not 0: outputs shrink by what the scalers can't zoom

    std::array<sCIspRectNormalized, 8> windowAE = {};
    std::array<sCIspRectNormalized, CAF_WINDOWS> windowAF = {};
    std::array<bool, CAF_WINDOWS> windowAFFlags = {}; ///< it has a weight
    struct ExposureTable {
        std::uint8_t format = 0; ///< 1: the entries count; the others name a built-in table
        std::uint16_t count = 0;
        std::array<sCAEExpGainEntry, EXP_GAIN_LUT_MAX_COUNT> entries = {};
        bool HasOwnShading() const { return format == 3; }
    } aeCustomTable;

    // --- its way through the pipeline ---
    std::uint32_t flowType = 0; ///< the image flow's connection type
    std::uint32_t streamingMode = camera::through_memory;
    std::uint8_t statDecimationH = 0, statDecimationV = 0;
    bool bUseSecondaryStatAF = false; ///< the partner's statistics serve its focus
    bool dualFlow = false;
    bool statsLentToPartner = false;
    bool bSBSEnabled = false; ///< side by side: two halves of a line at once

    // --- geometry, beside what a frame has ---
    /// The stream's, while a frame of the host's has another.
    std::optional<sDSCFrameGeometry> streamGeometry;
    sBTRect sensorReadOutCrop = {}, dmaSrcCrop = {};
    std::uint16_t fesOutputWidthSet = 0;
    std::uint16_t fesMaxOutputWidth = 0, fesMaxOutputHeight = 0;
    std::array<sBTRect, IMAGE_BE_OUTPUT_TOT> savedCropRects = {};
    std::array<sOutputConfig, IMAGE_BE_OUTPUT_TOT> outputConfig;
    sBTRect zoom1xFesCrop = {};
    std::array<sBTRect, 2> zoom1xBesCrop = {};
    /// Which outputs the front-end scaler's crop follows.
    struct Follows {
        bool bFESZoomOut0 = false, bFESZoomOut1 = false, bFESZoomYcc = false;
        bool bUnionOut2Crop = false, bUnionAuxCrop = false;
        bool bFESCropFirst = false; ///< the host has set its size, and it zooms before the outputs
        std::array<std::optional<sBTRect>, 3> cropReq; ///< the host's, in the reference's output
        /// Likewise, until the next zoom; without a reference from the whole frame.
        std::array<std::optional<sBTRect>, 2> ownCrop;
    } fes;
    static constexpr std::uint8_t ycc = 2;  ///< its place behind the two scalers
    sScaledWindow fesRef = {};              ///< as the host has set it
    std::optional<sOutputConfig> yccOutput; ///< likewise; a stop only switches it off

    struct LastZoom {
        camera::ZoomFactors factors = {camera::zoom_1x, camera::zoom_1x, camera::zoom_1x};
        std::array<std::uint16_t, 2> axisFactors = {camera::zoom_1x, camera::zoom_1x};
        bool perOutput = false;
    } lastZoom;
    std::uint32_t zoomSequence = 0; ///< counts those that have been applied
    bool bZoomRepeats = false;      ///< the next start applies it again, for changed outputs
    bool bOutputConfigDirty = false, bProcWindowUpdate = false;

    /// The way that the host or a session of several cameras wants; no_override: any.
    std::uint32_t WantedStreamingMode() const {
        const std::uint32_t wanted =
            forcedStreamingMode != camera::no_override ? forcedStreamingMode : statsPipeMode;
        return wanted != camera::no_override ? wanted & 0xF : wanted;
    }
    /// Halved lines enter the ISP in two parts, of which it takes no statistics.
    std::uint32_t PossibleStreamingMode(std::uint32_t wanted) const {
        return sbsShift != 0 && wanted == camera::memory_to_memory ? camera::through_memory
                                                                   : wanted;
    }
    /// What the front-end scaler can crop from.
    sBTRect FrontEndFrame() const {
        return {0, 0, sensorRect.width >> sbsShift, sensorRect.height};
    }
    bool FrontEndEnlarges() const {
        return zoom1xFesCrop.width < fesOutputWidth || zoom1xFesCrop.height < fesOutputHeight;
    }
    /// Both of the colour block's outputs have one format.
    bool YccIsCompressed() const {
        return (yccOutput && yccOutput->compress) || (stillYccOutput && stillYccOutput->compress);
    }
    /// In what the front end gives out. The colour block's crop is kept as the host has set it,
    /// from which each zoom starts.
    sBTRect PreviewCrop() const {
        if (besOutSel < 2) return croppedRectScaler[besOutSel];
        if (fes.bFESCropFirst || rawReprocessEnable == camera::FrameSource::reprocessing)
            return yccCrop;
        return {yccCrop.x - ((sensorReadOutCrop.x + dmaSrcCrop.x) >> sbsShift),
                yccCrop.y - (sensorReadOutCrop.y + dmaSrcCrop.y), yccCrop.width, yccCrop.height};
    }
};

namespace camera {

constexpr sBTRect whole(std::uint32_t width, std::uint32_t height) { return {0, 0, width, height}; }

constexpr bool lies_inside(const sBTRect& rect, const sBTRect& frame) {
    return rect.width != 0 && rect.height != 0 && rect.x >= frame.x && rect.y >= frame.y &&
           std::int64_t{rect.x} + rect.width <= std::int64_t{frame.x} + frame.width &&
           std::int64_t{rect.y} + rect.height <= std::int64_t{frame.y} + frame.height;
}

constexpr sBTRect from_host(const sCIspRect& it) {
    return {static_cast<std::int32_t>(it.x), static_cast<std::int32_t>(it.y), it.width, it.height};
}
constexpr sCIspRect for_host(const sBTRect& it) {
    return {static_cast<std::uint32_t>(it.x), static_cast<std::uint32_t>(it.y), it.width,
            it.height};
}

constexpr std::uint16_t zoom_product(std::uint64_t first, std::uint64_t second) {
    return static_cast<std::uint16_t>(
        std::min<std::uint64_t>((first * second + zoom_1x / 2) >> 10, 0xFFFF));
}

/// The channel whose statistics a channel may borrow.
constexpr std::size_t partner_of(std::size_t ch) {
    return ch == WIDE_CAM_CH ? TELE_CAM_CH : WIDE_CAM_CH;
}

/// Which of the two stream slots, and of the two statistics pipes, a channel uses.
constexpr std::size_t slot_of(std::size_t ch) {
    return ch == WIDE_CAM_CH || ch == IR_CAM_CH ? 0 : 1;
}

} // namespace camera
