// Small pictures for detection, depth and odometry.

#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/controller/Cresk/tables.h"
#include "camera/controller/Fiske/CDSControllerFiske.h"
#include "camera/controller/commands/forward.h"
#include "camera/controller/rectangles.h"
#include "camera/imageflow/CImageFlowFiske.h"
#include "camera/imageflow/filters.h"

namespace camera {

namespace {

/// The host has the first two of algorithm control's; depth works on the first.
constexpr std::uint32_t host_resolutions = 2, depth_resolution = 0;

// The pair holds the resizer's number first and the switch second, while VisionResEnable() takes
// them the other way round. So {1, 0} turns resizer 1 off, and 2 or more is refused.
int resolution_enable(FiskeCall& call, const wire::Pair<wire::u32>& it) {
    if (it.first >= host_resolutions) return call.Refuse("no such resizer");
    return call.controller.hAlgoControl->VisionResEnable(call.channel.id, it.second != 0, it.first);
}

// Resizer 0 is also the one that depth works on, so a crop set here for number 0 is the same
// setting that depth_crop_set() changes.
int resolution_crop_set(FiskeCall& call, const sCIspCmdChVisionResCropSet& it) {
    if (it.resID >= host_resolutions) return call.Refuse("no such resizer");
    return call.controller.hAlgoControl->VisionResCropSet(call.channel.id, from_host(it.crop),
                                                          it.resID);
}

// Only the resizer's number is checked. Width and height go on to algorithm control as they came.
int resolution_size_set(FiskeCall& call, const sCIspCmdChVisionResSizeSet& it) {
    if (it.resID >= host_resolutions) return call.Refuse("no such resizer");
    return call.controller.hAlgoControl->VisionResSizeSet(call.channel.id, it.width, it.height,
                                                          it.resID);
}

// --- from raw frames -----------------------------------------------------------------------------

int raw_crop_set(FiskeCall& call, const wire::Value<sCIspRect>& it) {
    const sBTRect crop = from_host(it.value);
    // The crop is held against the sensor's whole frame before anything is stored, so a refused
    // one leaves both visionCrop and the filter as they were.
    if (!lies_inside(crop, call.channel.sensorRect))
        return call.Refuse("the crop leaves the frame");
    cresk_of(call).visionCrop = crop;
    return cresk_of(call).hVisionRes->InputCropSet(crop);
}

// The checks all come before the first change. Then the format, the noted size, the pool and the
// filter's size are set in that order, and a format that the filter rejects ends it before the
// pool is touched.
int raw_output_set(FiskeCall& call, const sCIspCmdChVisionRawResizeOutputSet& it) {
    constexpr auto pool = CIMAGEFLOW_POOL_ID_VISION_RESIZE_RAW;
    constexpr std::uint32_t widest_stride = 0xFFFF;
    sDSCChannelInfoCresk& cresk = cresk_of(call);
    const eDMAPixelFormat format{it.format};
    // A row needs one byte a pixel in RAW8 and two in other formats: a width of 640 asks for a
    // stride of at least 640 or 1280. The stride must also fit in 16 bits and be a multiple of
    // outputStrideDivider. The size is tested first, so the product is only worked out for a width
    // that has passed.
    if (!lies_inside(whole(it.width, it.height), call.channel.sensorRect) ||
        it.stride < it.width * (format == DMA_PIXEL_FORMAT_RAW8 ? 1u : 2u) ||
        it.stride > widest_stride || it.stride % CDSControllerBase::outputStrideDivider != 0)
        return call.Refuse("no picture has that size and stride");
    // The pool is about to get another buffer size, which mustn't happen while its buffers are in
    // use elsewhere.
    if (!call.controller.PoolIsIdle(call.channel, pool))
        return call.Refuse("the output's buffers are lent");
    if (cresk.hVisionRes->OutputFormatSet(format) != 0) return -1;
    cresk.visionSize = {it.width, it.height};
    // The buffer size is worked out in size_t, since stride times height might not fit in 32 bits.
    CDSControllerBase::PoolConfigure(*call.channel.dynPool[pool],
                                     std::size_t{it.stride} * it.height, it.stride);
    return cresk.hVisionRes->OutputSizeSet(it.width, it.height);
}

// --- depth and key points ------------------------------------------------------------------------

int depth_enable(FiskeCall& call, const wire::Pair<wire::u8>& it) {
    // Preview and still are switched separately, but either one needs the buffers. They are
    // allocated before anything is turned on, so a failure leaves both parts unchanged. Turning
    // both off allocates nothing. The host gets the time machine's result.
    const bool preview = it.first != 0, still = it.second != 0;
    if ((preview || still) && call.controller.hFlow->AllocatePDEBuffers() != 0) return -1;
    call.controller.hAlgoControl->PDEEnable(call.channel.id, preview, still);
    return call.controller.hTimeMachine->PDEEnable(call.channel.id, preview, still);
}

// Builds the record of the general crop command with resizer 0 filled in, so both commands go
// through the same check and conversion.
int depth_crop_set(FiskeCall& call, const wire::Value<sCIspRect>& crop) {
    return resolution_crop_set(call, {crop.header, depth_resolution, crop.value});
}

// One filter in the back end serves depth for all channels, which is why its calls take the
// channel's number.
CPDEProc& depth_of(const FiskeCall& call) { return *call.controller.hFlow->BackEnd().hPDEProc; }

int depth_calibration_get(FiskeCall& call, sCIspCmdChPDECalDataGet& answer) {
    return depth_of(call).CalDataGet(call.channel.id, &answer);
}

int depth_calibration_set(FiskeCall& call, const sCIspCmdChPDECalDataSet& it) {
    return depth_of(call).CalDataSet(call.channel.id, &it);
}

// The controller prepares the output first. The filter hears of it only if that worked, and a
// failure of the controller is returned unchanged. The stride goes to the controller alone.
int depth_output_set(FiskeCall& call, const sCIspCmdChPDEOutputConfig& it) {
    const int rc = call.controller.PDEOutputConfigure(call.channel, eCPDEProcOutput{it.output},
                                                      it.width, it.height, it.stride);
    return rc != 0 ? rc
                   : depth_of(call).OutputConfig(call.channel.id,
                                                 {it.output, it.width, it.height, it.options});
}

int body_detection_control(FiskeCall& call, const wire::Value<wire::u32>& it) {
    // On this channel the command succeeds without writing the property, so the host sees no
    // error.
    if (call.channel.id == RGB_CAM_CH) return 0;
    return written<&CAlgoControl::PropertyWrite, 0x1401>(call, it);
}

// The answer is echoed even when the read fails, so the numbers in the log mean something only
// together with the verdict.
int key_points_get(FiskeCall& call, wire::Answer<sKeyPointConfig>& answer) {
    const int rc = passed<&CAlgoControl::KeyPointConfigGet>(call, answer);
    const auto [a, b, c, d] = answer.value;
    call.Echo("  Keypoint Config Get %u, %u, %u, %u %s\n", a, b, c, d, verdict(rc));
    return rc;
}

int key_points_enabled(FiskeCall& call, wire::Answer<wire::u8>& answer) {
    // The getter wants a bool, but the answer holds a wire byte, hence the local. It starts as
    // false, so the answer is 0 if the getter fails without writing.
    bool on = false;
    const int rc = call.controller.hAlgoControl->KeyPointEnableGet(call.channel.id, &on);
    answer.value = on;
    call.Echo("  Keypoint Enable Get %u %s\n", on, verdict(rc));
    return rc;
}

// --- odometry ------------------------------------------------------------------------------------

CVioProcFiske& odometer(const FiskeCall& call) {
    return *call.controller.hFlow->BackEnd().hVioProc;
}

int odometry_list_set(FiskeCall& call, const sCIspCmdChVioConfig& it) {
    // The size is the host's own claim. It is held against what was really sent before the filter
    // reads that far into the list.
    if (!call.Sent(it.list, it.size)) return call.Refuse("the list is longer than its command");
    call.Echo("Set VIO action config: type %d, config %p size %d\n", it.type,
              static_cast<const void*>(it.list), it.size);
    return odometer(call).SetConfig(call.channel.id, eCIspVioConfigType{it.type}, it.list, it.size);
}

int odometry_blob_set(FiskeCall& call, const wire::Value<wire::u32>& size) {
    call.Echo("Set VIO blob size: %d\n", size.value);
    return odometer(call).SetBlobSize(call.channel.id, size.value);
}

int odometry_reserve_set(FiskeCall& call, const wire::Pair<wire::u32>& it) {
    call.Echo("Set VIO reserveSize: %d dumpSize: %d\n", it.first, it.second);
    return odometer(call).SetReserveSize(call.channel.id, it.first, it.second);
}

/// Buffers that are lent keep their size; the filter passes over frames that they are too small
/// for.
int odometry_size_get(FiskeCall& call, wire::Answer<wire::u32>& size) {
    constexpr auto pool = CIMAGEFLOW_POOL_ID_VIO;
    // The host gets the size in any case, even if the pool is busy and keeps its old buffers.
    size.value = odometer(call).GetOutputSize(call.channel.id);
    call.Echo("Get VIO output size: %d\n", size.value);
    if (call.controller.PoolIsIdle(call.channel, pool))
        CDSControllerBase::PoolConfigure(*call.channel.dynPool[pool], size.value, size.value);
    return 0;
}

/// Each start and stop may choose another table, so all of them get the period.
int odometry_parameters_set(FiskeCall& call, const sCIspCmdChVioRunTimeParam& it) {
    constexpr std::uint16_t odometry_slot = 22;
    // The filter gets the record as it came, before the decimation is looked at, so the threshold
    // takes effect even when the rate is to stay unchanged.
    odometer(call).SetParameters(call.channel.id, it);
    call.Echo("Set VIO parameters: frameRate %d thresh %d\n", it.frameDecimation,
              it.responseThreshold);
    if (it.frameDecimation == it.unchanged) return 0;
    // A decimation of 0 is raised to 1, while 3 stays 3. The period is written to every table in
    // duty_cycles, or it would be lost when another table is chosen.
    for (int table = 0; table < std::ssize(duty_cycles); ++table)
        must(CPipelineDecimationService::instance->AddOrModifyOneConfig(
            odometry_slot, 1, std::max(it.frameDecimation, 1u), table));
    return 0;
}

// Opens or closes the flow of frames to odometry without touching the filter's own switch. Both
// odometry_enable() and odometry_suspend() use it, so a suspended filter stays enabled and bound.
// The scale is sent again each time, before the output is bound.
void odometry_feed(FiskeCall& call, bool on) {
    CImageFlow& graph = *call.controller.hFlow;
    const std::size_t ch = call.channel.id;
    graph.VideoFlowGet()->SetVIODownScaleFactor(call.channel.vioDownScaleFactor, ch);
    call.controller.hAlgoControl->VIOEnable(ch, on);
    on ? graph.BindVFlowOutputVio(ch) : graph.UnbindVFlowOutputVio(ch);
}

int odometry_enable(FiskeCall& call, const wire::Value<wire::u32>& it) {
    CDSControllerFiske& controller = call.controller;
    CImageFlow& graph = *controller.hFlow;
    const sDSCChannelInfo& chDescr = call.channel;
    const bool on = it.value != 0, chroma = chDescr.auxSclPyrParam0 != 0;
    // The upper bits hold the whole part of the factor. At 1 the pictures come from an ordinary
    // output and no pyramid is needed. Otherwise its buffers are requested before anything is
    // switched, so that a refusal leaves odometry as it was.
    if (on && chDescr.vioDownScaleFactor >> 10 != 1) {
        const sRectSize size = controller.GetMaxFESOutputSize();
        if (graph.RequestAuxsclPYRBuffers(chDescr.id, size.width, size.height, chroma,
                                          chDescr.auxSclPyrParam1, CISP_OUTPUT_FORMAT_YUV420) != 0)
            return call.Refuse("no buffers for the pyramid");
    }
    // The filter is enabled and bound before odometry_feed() lets frames through to it.
    odometer(call).SetEnable(chDescr.id, it.value);
    on ? graph.BindVio(chDescr.id) : graph.UnbindVio(chDescr.id);
    odometry_feed(call, on);
    // The pyramid's settings are sent only when turning on. The level count is the one that
    // odometry_scale_set() stored in the channel, so a scale should be chosen before odometry is
    // enabled.
    if (on)
        controller.hAlgoControl->AuxSclPyrConfig(chDescr.id, chDescr.bAuxSclPyrEn, chroma,
                                                 chDescr.auxSclPyrParam1);
    call.Echo("set enable: %d\n", it.value);
    return 0;
}

int odometry_suspend(FiskeCall& call, const wire::Value<wire::u32>& suspend) {
    // The command's sense is reversed: 0 resumes the feed and any other value holds it.
    odometry_feed(call, suspend.value == 0);
    call.Echo("VIO set suspend: %d\n", suspend.value);
    return 0;
}

/// Which output's pictures odometry has when they aren't made smaller. It needn't be the preview.
ePreviewScaler odometry_source(const sDSCChannelInfo& chDescr) {
    // The second output wins if it is on. The YCC output is used only when it is on and both
    // others are off. In all other cases it is output 0, even if nothing is on.
    const auto [first, second, ycc] = chDescr.outputsOn;
    return ePreviewScaler{second ? 1u : ycc && !first ? chDescr.ycc : 0u};
}

/// The size of a pyramid follows its crop, which comes with the frames.
void crops_announce(const FiskeCall& call) {
    const sDSCChannelInfo& chDescr = call.channel;
    // Only needed before the stream starts; after that the crops come with the frames.
    if (chDescr.started) return;
    for (const eBackEndOutput output : {IMAGE_BE_OUTPUT_0, IMAGE_BE_OUTPUT_1})
        must(call.controller.hBESProc->ScalerCropSet(chDescr.id, chDescr.croppedRectScaler[output],
                                                     output));
    must(call.controller.hAlgoControl->ClrProcCropSet(chDescr.id, chDescr.yccCrop,
                                                      ALGOCTRL_FLOW_VIDEO));
}

/// All pyramids are made alike. The host may ask before there is one.
std::size_t pyramid_stride(const FiskeCall& call, std::size_t level) {
    // The stride is worked out from the largest front end size instead of being read from a
    // buffer, so it can be given before any is allocated. Level 0 is the first halving.
    const sRectSize size = call.controller.GetMaxFESOutputSize();
    return imageflow::pyramid_planes(size.width, size.height, MAX_AUXSCL_PYR_LEVELS,
                                     CISP_OUTPUT_FORMAT_YUV420)
        ->luma.stride[level];
}

int odometry_input_get(FiskeCall& call, wire::Answer<sCIspVioInputConfig>& answer) {
    const sDSCChannelInfo& chDescr = call.channel;
    // The crops must be known before algorithm control is asked, since the size it reports depends
    // on them.
    crops_announce(call);
    const auto& graph = static_cast<const CImageFlowFiske&>(*call.controller.hFlow);
    sPyrVioOutputConfigInfo info = {};
    const int rc = call.controller.hAlgoControl->PYRVIOOutputConfig(chDescr.id, &info,
                                                                    chDescr.vioDownScaleFactor);
    // The number of halvings is the position of the factor's single bit. 4096 >> 10 is 4, which
    // gives 2 halvings and so pyramid level 1. 1024 >> 10 is 1, which gives none, and the stride
    // is that of the output picked by odometry_source().
    const int halvings = std::countr_zero(std::uint32_t{chDescr.vioDownScaleFactor} >> 10);
    const std::size_t stride =
        rc != 0         ? 0
        : halvings == 0 ? graph.PreviewOutputStrideGet(chDescr.id, odometry_source(chDescr))
                        : pyramid_stride(call, static_cast<std::size_t>(halvings - 1));
    // The answer is filled in on failure too. info starts zeroed and the stride is then 0, so no
    // stray values reach the host.
    answer.value = {info.format, info.width, static_cast<std::uint32_t>(stride), info.height};
    call.Echo("VIO input format %d [%d, %d], stride[%d] %zu rc= %d\n", info.format, info.width,
              info.height, std::max(halvings - 1, 0), stride, rc);
    return rc;
}

int odometry_scale_set(FiskeCall& call, const sCIspCmdChVioDownScaleFactorSet& it) {
    constexpr std::uint8_t most_levels = 4;
    sDSCChannelInfo& chDescr = call.channel;
    // The factor is fixed point with 10 bits of fraction, so 1024 stands for 1. Its whole part
    // must be a power of two up to 16: 4096 gives 4 and passes, 3072 gives 3 and is refused. Zero
    // fails as well, as it has no bit set.
    const std::uint32_t factor = it.factor >> 10;
    if (!std::has_single_bit(factor) || factor > 1 << most_levels) {
        PELLUM_ERROR(call.controller.DbgLevelGet(), "unsupported downscale factor=%#x,%d!",
                     it.factor, factor);
        return -1;
    }
    chDescr.vioDownScaleFactor = it.factor;
    // An auxiliary pyramid that is already on keeps its level count. Otherwise a factor of 4 needs
    // 2 levels, while bEnableFD asks for all 4 whatever the factor.
    if (!chDescr.bAuxSclPyrEn)
        chDescr.auxSclPyrParam1 =
            it.bEnableFD != 0 ? most_levels : static_cast<std::uint8_t>(std::countr_zero(factor));
    call.Echo("VIO down scaling factor=%#x,%d bEnableFD=%d\n", it.factor, factor, it.bEnableFD);
    return call.controller.hFlow->VideoFlowGet()->SetVIODownScaleFactor(it.factor, chDescr.id);
}

// Entries with passed or written need no function of their own here. The depth size command has
// depth_resolution bound into it, so the host can't pick another resizer that way.
constexpr HostHandler<FiskeCall> vision_handlers[] = {
    on<CISP_CMD_CH_VISION_RES_ENABLE, resolution_enable>,
    on<CISP_CMD_CH_VISION_RES_CROP_SET, resolution_crop_set>,
    on<CISP_CMD_CH_VISION_RES_SIZE_SET, resolution_size_set>,
    on<CISP_CMD_CH_VISION_RAWRESIZE_ENABLE, passed<&CICBase::VisionRawResizeEnable>>,
    on<CISP_CMD_CH_VISION_RAWRESIZE_CROP_SET, raw_crop_set>,
    on<CISP_CMD_CH_VISION_RAWRESIZE_OUTPUT_SET, raw_output_set>,

    on<CISP_CMD_CH_PDE_OUTPUT_ENABLE, depth_enable>,
    on<CISP_CMD_CH_PDE_CROP_SET, depth_crop_set>,
    on<CISP_CMD_CH_PDE_OUTPUT_SIZE_SET, passed<&CAlgoControl::VisionResSizeSet, depth_resolution>>,
    on<CISP_CMD_CH_PDE_CALDATA_GET, depth_calibration_get>,
    on<CISP_CMD_CH_PDE_CALDATA_SET, depth_calibration_set>,
    on<CISP_CMD_CH_PDE_OUTPUT_CONFIG, depth_output_set>,
    on<CISP_CMD_CH_PDE_IR_SELECT,
       echoed<"  IR Select  [Type %u] %s\n", written<&CICBase::PropertyWrite, 0xE00>>>,
    on<CISP_CMD_CH_BODY_DETECITON_CONTROL, body_detection_control>,
    on<CISP_CMD_CH_KEYPOINT_CONFIG_SET, passed<&CAlgoControl::KeyPointConfigSet>>,
    on<CISP_CMD_CH_KEYPOINT_ENABLE_SET, passed<&CAlgoControl::KeyPointEnableSet>>,
    on<CISP_CMD_CH_KEYPOINT_CONFIG_GET, key_points_get>,
    on<CISP_CMD_CH_KEYPOINT_ENABLE_GET, key_points_enabled>,

    on<CISP_CMD_CH_VIO_SET_CONFIG, odometry_list_set>,
    on<CISP_CMD_CH_VIO_SET_BLOB_SIZE, odometry_blob_set>,
    on<CISP_CMD_CH_VIO_SET_META_RESERVE, odometry_reserve_set>,
    on<CISP_CMD_CH_VIO_GET_OUTPUT_SIZE, odometry_size_get>,
    on<CISP_CMD_CH_VIO_SET_RUN_TIME_PARAM, odometry_parameters_set>,
    on<CISP_CMD_CH_VIO_SET_ENABLE, odometry_enable>,
    on<CISP_CMD_CH_VIO_SET_SUSPEND_RESUME, odometry_suspend>,
    on<CISP_CMD_CH_VIO_INPUT_CONFIG_GET, odometry_input_get>,
    on<CISP_CMD_CH_VIO_DOWN_SCALE_FACTOR_SET, odometry_scale_set>,
};

} // namespace

HostHandlers<FiskeCall> vision_commands() { return vision_handlers; }

} // namespace camera
