// What a channel's camera is, its configurations, set files and properties.

#include "camera/bases/CICBase.h"
#include "camera/common/services/CClassifierService.h"
#include "camera/controller/commands/forward.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/filters/PDE/CPDEProc.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/wire/properties.h"

namespace camera {

namespace {

using Limits = CDSControllerBase;

void module_describe(const sCICHwInfo& hw, sCIspCmdChInfoGet& it) {
    constexpr std::uint32_t capability_bits = 7;
    it.sensorPresent = hw.valid;
    it.configCount = hw.configCount;
    it.sensorId = hw.sensorId;
    it.mipiFreqCount = hw.mipiFreqCount;
    it.pixFreqCount = hw.pixFreqCount;
    it.focusPresent = hw.focusPresent;
    it.focusId = hw.focusId;
    it.firstPixel = hw.firstPixel;
    it.testPatternCount = hw.testPatternCount;
    it.nvmSize = hw.nvmSize;
    it.capabilities = (it.capabilities & ~capability_bits) | (hw.capabilities & capability_bits);
    it.moduleId = hw.moduleId;
    it.nvmRevision = hw.nvmRevision;
    it.strobePresent = hw.strobePresent;
    it.strobeId = hw.strobeId;
    it.strobeDuration = hw.strobeDuration;
    it.oisPresent = hw.oisPresent;
    it.oisId = hw.oisId;
    it.integratorId = hw.integratorId;
    it.lensId = hw.lensId;
    it.actuatorId = hw.actuatorId;
    it.driverId = hw.driverId;
    it.ircfId = hw.ircfId;
    it.nvStoragePresent = hw.nvStoragePresent;
    it.calValid = hw.calValid;
    it.absCalValid = hw.absCalValid;
    it.dualCalMode = hw.dualCalMode;
    it.colorType = hw.colorType;
    it.sensorRevision = hw.sensorRevision;
    it.ledPresent = hw.ledPresent;
    it.cameraBuild = hw.cameraBuild;
    it.cameraProject = hw.cameraProject;
    it.hasProjector = hw.strobeConfig == 1;
    it.maxAnalogGain = hw.maxAnalogGain;
    it.secondaryRawSize = hw.secondaryRawSize;
    std::ranges::copy(hw.moduleSerial, it.moduleSerial);
    std::ranges::copy(hw.moduleSerialString, it.moduleSerialString);
    std::ranges::copy(hw.strobeSerialString, it.strobeSerialString);
    std::ranges::copy(hw.moduleFlags, it.moduleFlags);
}

int info_get(BaseCall& call, sCIspCmdChInfoGet& it) {
    const CDSControllerBase& controller = call.controller;
    const std::size_t ch = call.channel.id;
    sCICHwInfo hw = {};
    if (const int rc = call.channel.hIC->HwInfoGet(ch, &hw, true); rc != 0) return rc;
    module_describe(hw, it);
    it.minBufferCount = Limits::minBufferCount;
    it.maxBufferCount = Limits::maxBufferCount;
    it.metaData = {cisp_pool_id(ch, CIMAGEFLOW_POOL_ID_META),
                   controller.MetaDataBufferSize(call.channel), Limits::metaDataAlignment,
                   Limits::metaDataStrideDivider};
    it.faces = {cisp_pool_id(ch, CIMAGEFLOW_POOL_ID_FD),
                static_cast<std::uint32_t>(controller.hFlow->FDBufferOutputSize(ch)),
                Limits::fdDataAlignment, Limits::fdDataStrideDivider};
    it.stillMetaDataPool = cisp_pool_id(ch, CIMAGEFLOW_POOL_ID_META_CAPTURE_FULL_RES);
    it.ispCapability = controller.pSysConfigurator->ChannelInfoLimitGet();
    it.depthMetaDataPool = cisp_pool_id(ch, CIMAGEFLOW_POOL_ID_META_DEPTH);
    it.depthMetaDataSize = static_cast<std::uint32_t>(arch::round_up(
        controller.hFlow->GetDepthMetaDataBufferSize(ch), Limits::metaDataAlignment));
    std::ranges::fill(it.versions, 2);
    return 0;
}

// --- configurations ------------------------------------------------------------------------------

void pools_describe(std::size_t ch, sCIspCmdChCameraConfigGet& it) {
    it.renderedPool = cisp_pool_id(ch, CIMAGEFLOW_POOL_ID_RENDERED);
    it.secondRenderedPool = cisp_pool_id(ch, CIMAGEFLOW_POOL_ID_RENDERED_SCL1);
    it.rawPool = cisp_pool_id(ch, CIMAGEFLOW_POOL_ID_RAW);
    it.rawAuxPool = cisp_pool_id(ch, CIMAGEFLOW_POOL_ID_RAW_AUX);
    it.yccPool = cisp_pool_id(ch, CIMAGEFLOW_POOL_ID_YCC);
    it.stillPool = cisp_pool_id(ch, CIMAGEFLOW_POOL_ID_CAPTURE_FULL_RES);
    it.renderedRawPool = cisp_pool_id(ch, CIMAGEFLOW_POOL_ID_RENDERED_RAW);
    it.visionRawPool = cisp_pool_id(ch, CIMAGEFLOW_POOL_ID_VISION_RESIZE_RAW);
    std::ranges::fill(it.outputAlignment, Limits::outputAlignment);
    std::ranges::fill(it.outputStrideDivider, Limits::outputStrideDivider);
    it.rawAlignment = Limits::rawAlignment;
    it.rawStrideDivider = Limits::rawStrideDivider;
}

/// What both queries answer.
int configuration_describe(BaseCall& call, sCIspCmdChCameraConfigGet& it,
                           sCICConfigurationGet& config) {
    const sDSCChannelInfo& chDescr = call.channel;
    pools_describe(chDescr.id, it); // also of a camera without a sensor
    sCICHwInfo hw = {};
    must(chDescr.hIC->HwInfoGet(chDescr.id, &hw, false));
    const int rc = it.configuration < hw.configCount
                       ? chDescr.hIC->ConfigurationGet(chDescr.id, it.configuration, &config,
                                                       CONTEXT_SWITCH_CONFIG_NONE)
                       : -1;
    call.Echo("  Camera current config Get [%u] %s\n", it.configuration, verdict(rc));
    if (rc != 0) return rc;

    it.width = config.width;
    it.height = config.height;
    it.binningH = config.binW;
    it.binningV = config.binH;
    it.maxFrameRate = config.maxFrameRate;
    it.minFrameRate = config.minFrameRate;
    it.lineLength = config.lineLength;
    it.frameLength = config.frameLength;
    it.rawFormat = config.rawFormat;
    it.pixelClock = config.pixelClock;
    it.isHDR = config.isHDR;
    it.isNonQuadra = config.isNonQuadra;
    it.flags = static_cast<std::uint16_t>((it.flags & ~1) | (config.sifrOn & 1));
    it.maxExposure = config.maxExposure;
    it.maxGain =
        static_cast<std::uint16_t>(call.controller.GetAEMaxGain(chDescr, it.configuration));
    it.imageRegion = {static_cast<std::uint32_t>(config.imageRegion.x),
                      static_cast<std::uint32_t>(config.imageRegion.y), config.imageRegion.width,
                      config.imageRegion.height};
    it.sifrBinning = config.sifrBinning;
    it.sifrInSensorSkip = config.sifrInSensorSkip;
    return chDescr.hIC->ISOBaseGet(chDescr.id, it.configuration, &it.isoBase);
}

std::uint32_t microseconds_of(std::uint64_t clocks, std::uint32_t pixelClock, bool rounded) {
    const std::uint64_t time =
        quotient(clocks * 1'000'000 + (rounded ? pixelClock / 2 : 0), pixelClock);
    return static_cast<std::uint32_t>(std::max<std::uint64_t>(time, 1));
}

int current_configuration_get(BaseCall& call, sCIspCmdChCameraConfigCurrentGet& it) {
    sCICConfigurationGet config = {};
    it.configuration = call.channel.configNum;
    const int rc = configuration_describe(call, it, config);
    it.minExposure = microseconds_of(config.lineLength, config.pixelClock, true);
    return rc;
}

int configuration_get(BaseCall& call, sCIspCmdChCameraConfigGet& it) {
    constexpr std::uint32_t binning_bits = 7;
    const std::size_t ch = call.channel.id;
    sCICConfigurationGet config = {};
    it.fullHorizontalScaling =
        call.controller.Tuning(ch).EnableFHS(static_cast<std::uint16_t>(it.configuration));
    if (const int rc = configuration_describe(call, it, config); rc != 0) return rc;
    it.minExposure = microseconds_of(config.minExposure, config.pixelClock, false);
    it.dualStream = config.dualStream;
    it.thumbnailWidth = static_cast<std::uint16_t>(config.thumbnailWidth);
    it.thumbnailHeight = static_cast<std::uint16_t>(config.thumbnailHeight);
    it.frameSizeStep = static_cast<std::uint16_t>(config.frameSizeStep);
    it.pixelMaxValue = config.pixelMaxValue;
    const int rc =
        call.channel.hIC->SensorBinningModeSupportGet(ch, it.configuration, &it.binningModes);
    it.binningModes &= binning_bits;
    return rc;
}

int configuration_select(BaseCall& call, const sCIspCmdChCameraConfigSelect& record) {
    const int rc = call.controller.ChannelReset(call.channel.id, record.configuration);
    if (rc == 0) call.controller.SlaveCameraFrameSkippingControl(call.channel);
    call.Echo("  Camera set to config -> %u %s\n", record.configuration, verdict(rc));
    return rc;
}

// --- settings ------------------------------------------------------------------------------------

int set_file_load(BaseCall& call, const sCIspCmdChSetFileLoad& record) {
    return call.controller.SetFileLoad(call.channel, record.address, record.size);
}

int property_write(BaseCall& call, const sCIspCmdChProperty& record) {
    const int rc = call.controller.PropertyWrite(call.channel.id, record.property, record.value);
    call.Echo("  Property Write [0x%x = 0x%x] %s\n", record.property, record.value, verdict(rc));
    return rc;
}

int property_read(BaseCall& call, sCIspCmdChProperty& record) {
    return call.controller.PropertyRead(call.channel.id, record.property, &record.value);
}

int streaming_mode_set(BaseCall& call, const wire::Value<wire::u16>& mode) {
    return call.controller.StreamingModeForce(call.channel, mode.value);
}

/// Four properties under numbers of their own.
int camera_control(BaseCall& call, const wire::Pair<wire::u32>& it) {
    constexpr std::uint32_t properties[] = {0x50A, 0x1402, 0x53C, property::sifr_mode};
    if (it.first >= std::size(properties)) return 0;
    return call.controller.PropertyWrite(call.channel.id, properties[it.first], it.second);
}

int scene_classes_set(BaseCall& call, const wire::Value<sCIspSceneClasses>& classes) {
    const auto record = load<sCIspCmdSceneClassifierSet>(&classes);
    if (CClassifierService* const service = CClassifierService::instance)
        service->CClassifiersSet(call.channel.id, &record);
    return 0;
}

int far_depth_enable(BaseCall& call, const wire::Value<wire::u8>& on) {
    call.channel.outOfBoundDepthEnabled = on.value != 0;
    call.Echo("Out of bound depth enable: %d\n", on.value);
    CPDEProc* const depth = call.controller.hFlow->BackEnd().hPDEProc;
    return depth != nullptr ? depth->EnableOutOfBoundDepth(call.channel.id, on.value != 0) : 0;
}

constexpr HostHandler<BaseCall> configuration_handlers[] = {
    on<CISP_CMD_CH_CAMERA_CONFIG_CURRENT_GET, current_configuration_get>,
    on<CISP_CMD_CH_CAMERA_CONFIG_GET, configuration_get>,
    on<CISP_CMD_CH_CAMERA_CONFIG_SELECT, configuration_select>,
    on<CISP_CMD_CH_INFO_GET, info_get>,
    on<CISP_CMD_CH_SET_FILE_LOAD, set_file_load>,
    on<CISP_CMD_CH_PROPERTY_WRITE, property_write>,
    on<CISP_CMD_CH_PROPERTY_READ, property_read>,
    on<CISP_CMD_CH_DSC_STREAMING_MODE_SET, streaming_mode_set>,
    on<CISP_CMD_CH_CAMERA_CONTROL, echoed<"  Camera Control  [0x%x = 0x%x] %s\n", camera_control>>,
    on<CISP_CMD_CH_OUT_OF_BOUND_DEPTH_ENABLE, far_depth_enable>,
    on<CISP_CMD_SCENE_CLASSIFIER_SET, scene_classes_set>,
};

} // namespace

HostHandlers<BaseCall> configuration_commands() { return configuration_handlers; }

} // namespace camera
