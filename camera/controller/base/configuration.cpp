// The choice of a sensor's configuration, and all that follows from it.

#include "arch/round_up.h"
#include "camera/bases/CICBase.h"
#include "camera/common/trace.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/controller/base/layouts.h"
#include "camera/controller/rectangles.h"
#include "camera/controller/windows.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/filters/Algorithm/3A/CAEVemra.h"
#include "camera/filters/Algorithm/PDAF/filter/CPDAF.h"
#include "camera/imageflow/CImageFlowFiske.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/wire/properties.h"
#include "pellum/link/CEnvironment.h"

using camera::must, camera::whole;

namespace {

// Stands in for both the configured and the raw size when no valid sensor is reported, so that the
// crops and output sizes derived from it still have an area.
constexpr sRectSize size_without_sensor = {640, 480};
// About 1/120 s. It is given only when a configuration is selected afresh; a context switch keeps
// the exposure that is running.
constexpr std::uint32_t initial_exposure_us = 8333;

/// The pools whose planes follow from the configuration.
constexpr std::size_t configured_pools[] = {CIMAGEFLOW_POOL_ID_RAW,
                                            CIMAGEFLOW_POOL_ID_RAW_AUX,
                                            CIMAGEFLOW_POOL_ID_FSCL,
                                            CIMAGEFLOW_POOL_ID_RENDERED_RAW,
                                            CIMAGEFLOW_POOL_ID_CAPTURE_PDC_RAW,
                                            CIMAGEFLOW_POOL_ID_CAPTURE_FPC_DATA};

// Puts every crop back to the whole frame. Scaler entries 0 and 1 and the YCC crop count in FES
// columns, while entry 2 and the auxiliary crop count in sensor columns. With a raw frame of
// 4032x3024 and a shift of 1, the former are 2016x3024, since only the width is scaled. sensorRect
// and fesOutputWidthSet must be up to date before the call.
void crops_reset(sDSCChannelInfo& chDescr) {
    const sBTRect scaled = whole(chDescr.fesOutputWidthSet, chDescr.sensorRect.height);
    chDescr.croppedRectScaler = {scaled, scaled, chDescr.sensorRect};
    chDescr.yccCrop = scaled;
    chDescr.auxCrop = chDescr.sensorRect;
    chDescr.besOutSel = 0;
    // Assigning through the base reference clears just the members that the channel inherits from
    // sDSCChannelOutputs; the rest of the channel keeps its values.
    static_cast<sDSCChannelOutputs&>(chDescr) = {};
    chDescr.fes = {};
    chDescr.fesRef = {scaled, {scaled.width, scaled.height}};
    chDescr.yccOutput = chDescr.stillYccOutput = {};
    // A default-constructed session supplies the initial face detection values, so they are
    // written down in one place. Only the three members below are copied; the running session is
    // otherwise left alone.
    const sDSCChannelSession fresh;
    chDescr.fdUserWindow = fresh.fdUserWindow;
    chDescr.fdWindow = chDescr.sensorRect;
    chDescr.fdInputWidth = fresh.fdInputWidth;
    chDescr.fdInputHeight = fresh.fdInputHeight;
}

/// `ratio` has 8 fraction bits.
void crops_scale(sDSCChannelInfo& chDescr, std::uint32_t ratio) {
    // Kept so that ChannelConfigSelect can put back the exact rectangles on the return to context
    // 0. Scaling them back instead would add up the rounding of the shifts.
    chDescr.savedCropRects = chDescr.croppedRectScaler;
    // Offsets may be negative and need a signed product. With a ratio of 128, an x of -16 gives
    // -2048 >> 8 = -8; in unsigned arithmetic the same step would give 16777208.
    const auto signedRatio = static_cast<std::int32_t>(ratio);
    // A ratio of 256 changes nothing and 128 halves each rectangle. Fractions are dropped: a width
    // of 100 at a ratio of 171 is 17100 >> 8 = 66.
    for (sBTRect& crop : chDescr.croppedRectScaler)
        crop = {crop.x * signedRatio >> 8, crop.y * signedRatio >> 8, crop.width * ratio >> 8,
                crop.height * ratio >> 8};
}

// Gives each output the full sensor size. It reads sensorRect, so it has to run after
// ChannelConfigSelect, and before InitProcWindowService, which copies the sizes of the first three
// outputs into the processing windows.
void outputs_reset(sDSCChannelInfo& chDescr) {
    const std::uint32_t width = chDescr.sensorRect.width, height = chDescr.sensorRect.height;
    chDescr.outputConfig.fill(
        {.width = width, .height = height, .bufferHeight = height, .stride = {width, width / 2}});
    // Has to follow the fill, which leaves compress at its default in every entry.
    chDescr.outputConfig[IMAGE_BE_OUTPUT_1].compress = true;
}

} // namespace

// Checks the low four bits only, and stores the whole word, so higher bits pass through
// unexamined. The value for "no override" is compared as a whole word for that reason. A refused
// mode leaves the earlier choice in place, and an accepted one is merely recorded here.
int CDSControllerBase::StreamingModeForce(Channel& chDescr, std::uint32_t mode) {
    const std::uint32_t way = mode & 0xF;
    if (mode != camera::no_override && way != camera::on_the_fly && way != camera::through_memory &&
        way != camera::memory_to_memory)
        return Refuse(chDescr, "no such streaming mode");
    chDescr.forcedStreamingMode = mode;
    return 0;
}

// Answers whether ChannelReset may go ahead, and reports the first obstacle through Refuse. Each
// pool whose planes depend on the configuration has to be idle, because a lent buffer still has
// the layout of the configuration being left.
bool CDSControllerBase::ConfigIsSelectable(const Channel& chDescr, std::uint32_t configNum) const {
    const auto idle = [&](std::size_t pool) { return PoolIsIdle(chDescr, pool); };
    sCICHwInfo hw = {}; // the host may have installed another sensor since the set-up
    must(chDescr.hIC->HwInfoGet(chDescr.id, &hw, false));
    // The conditions are tried in order and the first one that holds is reported. A configCount of
    // 0 is raised to 1, so configuration 0 stays selectable when none is listed; with a count of
    // 5, the highest number accepted is 4.
    const char* const obstacle =
        chDescr.IsBusy()                                          ? "frames are flowing"
        : configNum >= std::max<std::uint32_t>(hw.configCount, 1) ? "no such configuration"
        : !std::ranges::all_of(configured_pools, idle)            ? "raw buffers are lent"
                                                                  : nullptr;
    if (obstacle != nullptr) Refuse(chDescr, obstacle);
    return obstacle == nullptr;
}

// Selects a configuration from scratch and rebuilds what depends on it. The refusal comes first,
// so a channel that is busy or has lent buffers keeps its old configuration whole. The steps after
// it build on one another: the frame size, then the outputs, the zoom, and the windows made from
// them.
int CDSControllerBase::ChannelReset(std::size_t ch, std::uint32_t configNum) {
    Channel& chDescr = channelInfo[ch];
    if (!ConfigIsSelectable(chDescr, configNum)) return -1;
    PELLUM_MESSAGE(debugLevel_, "CH = %zu: CHANNEL RESET config = %d", ch, configNum);
    TracePoint(KTRACE_EVENT_DSC_CHANNEL_RESET);
    // As this isn't a context switch, the crops are reset rather than scaled, and the
    // auto-exposure gets new limits and a new initial exposure.
    must(ChannelConfigSelect(ch, configNum, false, eContextSwitchConfiguration{0}));
    outputs_reset(chDescr);
    Set1xZoomFactor(ch);
    InitProcWindowService(chDescr);
    must(chDescr.hIC->StreamingModeSet(ch, STREAMING_MODE_OTF, true));

    must(FDEnd(chDescr));
    // ChannelConfigSelect sets configNum alone. A context switch that goes through it therefore
    // changes configNum and leaves activeConfigNum at the configuration of the last reset.
    chDescr.activeConfigNum = configNum;
    // The channel's copy and the property are cleared together so that they agree. With the mode
    // at 0, local_preview_rows counts full rows again.
    chDescr.sifrMode = 0;
    chDescr.hIC->PropertyWrite(ch, camera::property::sifr_mode, 0);
    chDescr.bStatWindowsSet = false;
    chDescr.bProcWindowUpdate = true;
    BufferInputConfigure(chDescr);
    TracePoint(KTRACE_EVENT_DSC_CONFIG_SELECT_DONE);
    return 0;
}

// Derives a channel's sizes from a configuration: the sensor's raw size gives sensorRect, that
// gives the FES size, and both give the crops. A context switch takes the same path, but carries
// the crops over instead of resetting them and leaves the auto-exposure's set-up as it is.
int CDSControllerBase::ChannelConfigSelect(std::size_t ch, std::uint32_t configNum,
                                           bool isContextSwitch,
                                           eContextSwitchConfiguration contextSwitchConfiguration) {
    Channel& chDescr = channelInfo[ch];
    PELLUM_MESSAGE(debugLevel_, "CH = %zu: CHANNEL CONFIG = %d", ch, configNum);
    TracePoint(KTRACE_EVENT_DSC_CONFIG_SELECT);
    chDescr.bOutputConfigDirty = true;
    chDescr.ltmWidth = chDescr.ltmHeight = 0;
    chDescr.ltmAppliedMode = LTM_MODE_INVALID;
    // Has to be read before SensorConfigSelect overwrites cfgSize, since it is the divisor of the
    // crop ratio further down.
    const std::uint32_t previousWidth = chDescr.cfgSize.width;

    sCICHwInfo hw = {};
    must(chDescr.hIC->HwInfoGet(ch, &hw, false));
    if (hw.valid) {
        SensorConfigSelect(chDescr, configNum, isContextSwitch, hw);
    } else {
        // Without a sensor there is nothing to ask for a configuration, so the fields that
        // SensorConfigSelect would fill get neutral values. The invalid context number says that
        // there are no contexts to switch to.
        chDescr.sensorConfig = {};
        chDescr.sensorID = 0;
        chDescr.contextSwitchConfigNum = CIMAGESENSOR_CONFIG_INVALID;
        chDescr.cfgSize = {size_without_sensor.width, size_without_sensor.height};
        chDescr.rawWidth = size_without_sensor.width;
        chDescr.rawHeight = size_without_sensor.height;
    }
    chDescr.configNum = configNum;
    // Taken from the raw size and not from cfgSize, because the two differ when the sensor
    // delivers more pixels than the pipeline receives.
    chDescr.croppedRect = chDescr.sensorRect = whole(chDescr.rawWidth, chDescr.rawHeight);

    // A count of bits by which the width alone is shifted: 1 turns 4032 columns into 2016, while
    // fesOutputHeight keeps all rows.
    chDescr.sbsShift = Tuning(ch).EnableFHS(static_cast<std::uint16_t>(configNum));
    chDescr.fesOutputWidth = chDescr.fesOutputWidthSet =
        static_cast<std::uint16_t>(chDescr.rawWidth >> chDescr.sbsShift);
    chDescr.fesOutputHeight = chDescr.rawHeight;
    // The crops have three sources: whole frames after a fresh selection, the present ones scaled
    // when a context other than 0 is entered, and the saved ones on the return to context 0.
    if (!isContextSwitch) {
        crops_reset(chDescr);
        FESLimitReset(chDescr);
    } else if (contextSwitchConfiguration != 0) {
        // The ratio has 8 fraction bits. Going from 3840 to 1920 columns gives (1920 << 8) / 3840
        // = 128, one half. It is applied to rows as well, so it fits contexts that keep the aspect
        // ratio.
        crops_scale(chDescr, camera::quotient(chDescr.cfgSize.width << 8, previousWidth));
    } else {
        chDescr.croppedRectScaler = chDescr.savedCropRects;
    }

    DetermineFlowType(chDescr);
    // A sensor exposes during its read-out, too. None needs more than this between two exposures.
    constexpr std::uint16_t lines_beside_exposure = 24;
    chDescr.hAE->ConfigurationInfoSet(ch, lines_beside_exposure, chDescr.oisSupported, true);
    // False is passed only in infrared mode with bSBSEnabled off; in every other mode the argument
    // is true, whatever that flag says.
    CProcWindowService::instance->SbsStillEnableSet(
        static_cast<std::uint8_t>(ch),
        chDescr.camProcMode != CISP_CAM_PROCESSING_MODE_INFRARED || chDescr.bSBSEnabled);
    return 0;
}

// Makes the sensor take the configuration and copies its description into the channel. The
// description has to be read before anything else, as the sizes, rates, exposure limits and flash
// limits below all come from sensorConfig.
void CDSControllerBase::SensorConfigSelect(Channel& chDescr, std::uint32_t configNum,
                                           bool isContextSwitch, const sCICHwInfo& hw) {
    CICBase& capture = *chDescr.hIC;
    const std::size_t ch = chDescr.id;
    sCICConfigurationGet& config = chDescr.sensorConfig;
    must(capture.ConfigurationSet(ch, configNum, true));
    must(capture.ConfigurationGet(ch, configNum, &config, CONTEXT_SWITCH_CONFIG_NONE));
    chDescr.cfgSize = {static_cast<std::uint16_t>(config.width),
                       static_cast<std::uint16_t>(config.height)};
    RawRegionSet(chDescr, configNum);
    chDescr.binningH = config.binW;
    chDescr.binningV = config.binH;
    chDescr.xOffset = config.xOffset;
    chDescr.yOffset = config.yOffset;
    chDescr.frameRateMax = config.maxFrameRate;
    // exposure_limits stretches the longest frame by the same framesInLongest, so the lowest rate
    // and the longest frame describe the same limit. Changing the factor in one place only would
    // break that.
    chDescr.frameRateMin = config.maxFrameRate / framesInLongest;
    chDescr.blackLevel = config.blackLevel;
    // AEConfigure looks at this number to decide whether there are contexts to set up, so it must
    // be stored before that call.
    chDescr.contextSwitchConfigNum = config.contextConfig;
    chDescr.sifrEnabled = config.sifrOn != 0;
    // Only fetched here. ChannelConfigurationApply hands it to the PDAF filter later, for channels
    // that can focus.
    must(capture.PDAFInfoGet(ch, static_cast<std::int32_t>(configNum), &chDescr.pdafInfo));

    // AEConfigure also gives the auto-exposure the limits of the contexts in advance. A context
    // switch can thus skip this and go on with the exposure it has.
    if (!isContextSwitch) {
        AEConfigure(chDescr, configNum);
        must(capture.InitExposureTimeSet(ch, initial_exposure_us, true));
    }
    // Comes after AEConfigure, which decides contextSwitchEnabled.
    must(capture.HighFPSAFConfig(ch, chDescr.contextSwitchEnabled && chDescr.highFpsAF));
    // Takes the gain limit from aeGainCap, another value that AEConfigure sets.
    MainFlashConfigure(chDescr, hw);
}

void CDSControllerBase::RawRegionSet(Channel& chDescr, std::uint32_t configNum) {
    // The four-cell sensor at its full resolution: the pipeline gets a quarter of the pixels.
    constexpr std::uint32_t quadra_sensor = 0x190, quadra_config = 3, quadra_mode = 2;
    // The caller has just stored the size of the new configuration in cfgSize; this is the region
    // read from the sensor, before any reduction.
    const auto [width, height] = chDescr.cfgSize;
    chDescr.quadraRawRegion = chDescr.sensorID == quadra_sensor && configNum == quadra_config;
    if (chDescr.quadraRawRegion) {
        chDescr.quadraMode = quadra_mode;
        chDescr.hIC->QudraFullResCaptureEnable(chDescr.id, eCICQudraFullCaptureMode{quadra_mode});
    }
    // The flag serves as a shift of 0 or 1. With it, 8064x6048 becomes 4032x3024: both sides are
    // halved, hence a quarter of the pixels. The region stays at full size, and only the output
    // shrinks.
    const int shift = chDescr.quadraRawRegion;
    const sBTRect region = whole(width, height);
    must(chDescr.hIC->CaptureConfig(chDescr.id, width, height, &region,
                                    static_cast<std::uint16_t>(width >> shift),
                                    static_cast<std::uint16_t>(height >> shift), true));
    // The raw size is what the sensor's description states, not the shifted values above.
    // ChannelConfigSelect builds sensorRect and the FES size from it.
    chDescr.rawWidth = static_cast<std::uint16_t>(chDescr.sensorConfig.rawWidth);
    chDescr.rawHeight = static_cast<std::uint16_t>(chDescr.sensorConfig.rawHeight);
}

// Collects the initial crops and sizes in one WindowChange, and applies them together at the end.
// It only copies what the channel holds, so the crops, the FES size and outputConfig must have
// been reset before.
void CDSControllerBase::InitProcWindowService(const Channel& chDescr) {
    constexpr sRectSize face_input = {448, 336};
    using camera::size_of;
    const sBTRect& sensor = chDescr.sensorRect;
    const sBTRect scaled = whole(chDescr.fesOutputWidth, chDescr.fesOutputHeight);

    camera::WindowChange change;
    change.crop(PROC_WINDOW_CROP_SENSOR, chDescr.sensorReadOutCrop)
        .crop(PROC_WINDOW_CROP_BASE, chDescr.dmaSrcCrop)
        .crop(PROC_WINDOW_CROP_FES, chDescr.fesCrop)
        .crop(PROC_WINDOW_CROP_BES0, chDescr.croppedRectScaler[0])
        .crop(PROC_WINDOW_CROP_BES1, chDescr.croppedRectScaler[1])
        .crop(PROC_WINDOW_CROP_AUX0, chDescr.croppedRectScaler[2])
        .crop(PROC_WINDOW_CROP_YCC, chDescr.yccCrop)
        .crop(PROC_WINDOW_CROP_UNSCALED, chDescr.auxCrop)
        .crop(PROC_WINDOW_CROP_AUX1, sensor)
        .crop(PROC_WINDOW_CROP_BES0_INNER, sensor)
        .size(PROC_WINDOW_SIZE_SENSOR, size_of(sensor))
        .size(PROC_WINDOW_SIZE_FES, size_of(scaled))
        .size(PROC_WINDOW_SIZE_BES0, size_of(chDescr.outputConfig[0]))
        .size(PROC_WINDOW_SIZE_BES1, size_of(chDescr.outputConfig[1]))
        .size(PROC_WINDOW_SIZE_AUX0, size_of(chDescr.outputConfig[2]))
        .size(PROC_WINDOW_SIZE_AUX1, size_of(sensor))
        .size(PROC_WINDOW_SIZE_ALGO, face_input);
    // The side branches see the whole frame until they are configured.
    for (const eProcWindowCrop crop :
         {PROC_WINDOW_CROP_ALGO, PROC_WINDOW_CROP_VISION0, PROC_WINDOW_CROP_DEPTH,
          PROC_WINDOW_CROP_VISION1, PROC_WINDOW_CROP_VISION2})
        change.crop(crop, scaled);
    // These sizes equal the crops set just above, so the side branches start without scaling.
    for (const eProcWindowSize size : {PROC_WINDOW_SIZE_VISION0, PROC_WINDOW_SIZE_DEPTH,
                                       PROC_WINDOW_SIZE_VISION1, PROC_WINDOW_SIZE_VISION2})
        change.size(size, size_of(scaled));

    const auto pipe = static_cast<std::uint8_t>(chDescr.id);
    CProcWindowService::instance->FsclEnableSet(pipe, false, false);
    CProcWindowService::instance->AuxSclCascadeEn(pipe, false);
    change.apply(chDescr);
}

// --- at a start ----------------------------------------------------------------------------------

int CDSControllerBase::ChannelConfigurationApply(Channel& chDescr) {
    const std::size_t ch = chDescr.id;
    PELLUM_TRACE(debugLevel_, "ChannelConfigurationApply");
    TracePoint(KTRACE_EVENT_DSC_OUTPUTCONFIG_SET);
    must(OutputConfigSet(chDescr));
    TracePoint(KTRACE_EVENT_DSC_CROP_SET);
    must(CropRegionSet(chDescr));
    must(StaticDPCSetup(chDescr));
    // Channels that can't focus are left out. The information is that of the configuration chosen
    // last, stored by SensorConfigSelect.
    if (hFlow->ChannelGet(ch).focusCapable) must(hPDAF->configure(ch, chDescr.pdafInfo));
    if (chDescr.bStatsShared) PropertyWrite(ch, camera::property::pyramid, 1);
    // When the wide camera leads the statistics, it is named as the master for this channel too;
    // otherwise the channel is its own master.
    CSystemConfigurator::Master3AChannelSet(ch, UseWideAsStats3AMaster() ? WIDE_CAM_CH : ch);
    TracePoint(KTRACE_EVENT_DSC_CONFIG_APPLIED);
    return 0;
}

namespace {

/// The size of the frames that the firmware keeps in memory of its own; empty if it keeps none.
/// They come with the rows that protect their picture.
sRectSize local_raw_size(const sDSCChannelInfo& chDescr) {
    // Starts from the largest frame of any context, so that the buffers still fit after a switch
    // within the stream.
    const sRectSize size =
        chDescr.contextSwitchEnabled ? chDescr.contextSwitchMaxSize : sRectSize{};
    // With several cameras, frames count as going through memory even if the streaming mode is on
    // the fly.
    const bool throughMemory =
        chDescr.streamingMode != camera::on_the_fly || chDescr.multiCamEnabled;
    // The context size, if there is one, still counts here; the configured size is added only for
    // a stream through memory with local buffers enabled. Each side takes its own maximum:
    // 1920x1440 and 1600x1600 need 1920x1600.
    if (!chDescr.localRawBufferEnabled || !throughMemory) return size;
    return {std::max<std::uint32_t>(size.width, chDescr.cfgSize.width),
            std::max<std::uint32_t>(size.height, chDescr.cfgSize.height)};
}

/// Its stills have all rows, and buffers of their own.
bool has_binned_previews(const sDSCChannelInfo& chDescr) {
    return chDescr.sifrEnabled && chDescr.sifrMode == 1;
}

// Binned previews need half the rows, so 3024 become 1512. A channel that replays without the
// interface keeps all of them.
std::uint32_t local_preview_rows(const sDSCChannelInfo& chDescr) {
    const bool halved = has_binned_previews(chDescr) && !camera::replays_without_interface(chDescr);
    return local_raw_size(chDescr).height >> halved;
}

/// Cameras that share them have as many as all of them together.
constexpr std::size_t most_raw_buffers(bool common) {
    return CImageFlow::rawBuffers * (common ? MAX_CH_PER_COMMON_RAW_POOL : 1);
}

} // namespace

/// Rear cameras that run in step share their buffers.
bool CDSControllerBase::SharesLocalRaw(std::size_t ch) const {
    return camera::is_rear(ch) && RunsInStep(ch);
}

/// Too many when there isn't room for all. A fast stream rather does without its spare ones.
std::size_t CDSControllerBase::LocalRawBufferCount(const Channel& chDescr, bool common,
                                                   std::size_t depth) const {
    // The limit applies to the pool, so it grows with the number of cameras that may share it.
    const std::size_t count = LocalStreamingBufferCountGet(chDescr, common, depth),
                      most = most_raw_buffers(common);
    // With a limit of 8 and 2 spare buffers, a need of 9 or 10 is cut to 8. A need of 11 is
    // returned as it is, above the limit, and that is how LocalRawPoolSuffices learns that the
    // pool is too small.
    return count <= most + SpareStreamingBuffers(chDescr) ? std::min(count, most) : count;
}

// True also when the channel keeps no frames in local memory at all. The sharing is judged by the
// present state, as ImageCaptureInit does.
bool CDSControllerBase::LocalRawPoolSuffices(const Channel& chDescr) const {
    const bool hasBuffers = local_raw_size(chDescr).width != 0 || chDescr.sifrEnabled;
    const bool common = SharesLocalRaw(chDescr.id);
    return !hasBuffers ||
           LocalRawBufferCount(chDescr, common, hTimeMachine->DepthGet(chDescr.id)) <=
               most_raw_buffers(common);
}

/// A camera that has fallen into or out of step since its start still has the buffers of then.
int CDSControllerBase::HistoryExtend(const Channel& chDescr, std::size_t depth) {
    const bool common = hFlow->ChannelGet(chDescr.id).bCommonHRBuffer;
    return hFlow->ImageCaptureLocalRawOutExtend(chDescr.id,
                                                LocalRawBufferCount(chDescr, common, depth));
}

// Sets up the local raw buffers for a channel at its start: the previews, then full-height stills
// if the previews are binned, then the thumbnails. The first step to fail ends it, and its code is
// returned.
int CDSControllerBase::ImageCaptureInit(std::size_t ch) {
    const Channel& chDescr = channelInfo[ch];
    const bool common = SharesLocalRaw(ch);
    const auto buffers_of = [&](const Channel& it) {
        return LocalRawBufferCount(it, common, hTimeMachine->DepthGet(it.id));
    };
    const std::size_t count = buffers_of(chDescr);
    // A common pool holds the stills of all channels in step: 3 stills for each of 2 channels make
    // 6.
    const std::size_t stills =
        chDescr.stillBufferCount * (common ? GetNumberOfChannelsInSync(ch) : 1);
    if (common)
        PELLUM_TRACE(debugLevel_, " ch %zu stillBufferCount %zu GetNumberOfChannelsInSync(ch) %d",
                     ch, stills, GetNumberOfChannelsInSync(ch));
    hFlow->EnableCommonHRBuffer(ch, common);

    // The first camera to start gets the buffers that it may share.
    bool compressed = false;
    std::size_t stride = 0, thumbnails = 0;
    std::uint32_t width = 0, height = 0, previewHeight = 0;
    std::uint32_t thumbnailWidth = 0, thumbnailHeight = 0;
    // Takes the largest need of all cameras that may share the pool, side by side. Those without a
    // configuration are passed over, as they have no sizes yet. Without sharing, only the channel
    // itself is counted.
    for (const Channel& it : Channels()) {
        const bool shares =
            common && SharesLocalRaw(it.id) && it.configNum != CIMAGESENSOR_CONFIG_INVALID;
        if (it.id != ch && !shares) continue;
        const sRectSize size = local_raw_size(it);
        // One camera with compression is enough to lay out the shared buffers as compressed.
        compressed |= it.sifDmaCompress;
        stride = std::max(stride, camera::raw_stride(it, size.width));
        width = std::max(width, size.width);
        height = std::max(height, size.height);
        previewHeight = std::max(previewHeight, local_preview_rows(it));
        thumbnailWidth = std::max(thumbnailWidth, it.sensorConfig.thumbnailWidth);
        thumbnailHeight = std::max(thumbnailHeight, it.sensorConfig.thumbnailHeight);
        thumbnails = std::max(thumbnails, buffers_of(it));
    }
    // Rounded only after the loop, because the camera that brings in compression may come after
    // the one with the widest stride.
    if (compressed) stride = arch::round_up(stride, CImageFlow::rawCompAlignment);
    int rc = 0;
    // Asks about this channel's own need and not the maximum, so a camera that keeps no frames
    // doesn't set up the pool for its neighbours.
    if (local_raw_size(chDescr).width != 0) {
        hFlow->LocalRawPoolSelect(ch, common ? RAW_POOL_COMMON : RAW_POOL_OWN);
        rc = hFlow->ImageCaptureLocalRawOutEnable(ch, stride, width, previewHeight, count,
                                                  compressed, false);
        // Binned previews can't supply a still with all rows. The stills get a second set of
        // buffers with the unhalved height, marked by the last argument.
        if (rc == 0 && has_binned_previews(chDescr))
            rc = hFlow->ImageCaptureLocalRawOutEnable(ch, stride, width, height, stills, compressed,
                                                      true);
    }
    if (rc != 0 || !chDescr.sifrEnabled) return rc;
    // The count is the largest among the sharing cameras, like the thumbnail's sides, and has to
    // be known before the buffers are allocated.
    hFlow->ThumbnailBufCountSet(ch, thumbnails);
    rc = hFlow->AllocateBufForSifr(ch, thumbnailWidth, thumbnailHeight);
    return rc != 0 ? rc : chDescr.hIC->InitSifrBufferConfig(ch);
}
