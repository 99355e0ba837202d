// A channel's pools and pipes, and what it learns of its camera, from its set-up to its tear-down.

#include "camera/bases/CICBase.h"
#include "camera/common/SysUtil.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/controller/base/back_end_input.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/records/metadata.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/CPipe.h"
#include "pellum/lending/CBufferPoolDynamic.h"
#include "pellum/make.h"

using camera::must;

namespace {

/// The ways into the image flow for what the host sends.
constexpr struct InputPipe {
    CPipe* sDSCChannelInfo::*pipe;
    const char* suffix;
    int depth;
    eCImageFlowInput input;
} input_pipes[] = {
    {&sDSCChannelInfo::hRaw2ImagePipe, "PipeReprocess", 16, CIMAGEFLOW_INPUT_REPROCESS},
    {&sDSCChannelInfo::hGeneralProcessPipe, "GeneralProcessPipe", 8,
     CIMAGEFLOW_INPUT_GENERAL_PROCESS},
    {&sDSCChannelInfo::hUserAgentGPGPPipe, "UserAgentGPGP", 8, CIMAGEFLOW_INPUT_USER_AGENT_GP},
};

/// Pools whose planes come with a configuration. A buffer of a synced one is shown to the host
/// once.
constexpr struct {
    std::size_t pool;
    const char* suffix;
    bool synced;
} image_pools[] = {
    {CIMAGEFLOW_POOL_ID_RAW, "SensorRaw", true},
    {CIMAGEFLOW_POOL_ID_RAW_AUX, "RawProc", false},
    {CIMAGEFLOW_POOL_ID_FSCL, "RawProc", false},
    {CIMAGEFLOW_POOL_ID_RENDERED, "Preview", true},
    {CIMAGEFLOW_POOL_ID_RENDERED_SCL1, "PreviewScl1", true},
    {CIMAGEFLOW_POOL_ID_YCC, "YCCProcDMA", true},
    {CIMAGEFLOW_POOL_ID_CAPTURE_FULL_RES, "CaptureOutput", true},
    {CIMAGEFLOW_POOL_ID_CAPTURE_FULL_RES_YCC, "CaptureOutputYCC", true},
    {CIMAGEFLOW_POOL_ID_RENDERED_RAW, "RenderedRaw", false},
    {CIMAGEFLOW_POOL_ID_VISION_RESIZE_RAW, "VisionResizeRaw", false},
    {CIMAGEFLOW_POOL_ID_SPD, "splitPD", false},
};

/// A module whose gains are not both between 0.8 and 1.2 counts as not calibrated.
std::array<std::uint16_t, 2> inverse_color_gains(std::uint16_t red, std::uint16_t blue) {
    constexpr std::uint32_t one_squared = camera::unit_ratio * camera::unit_ratio;
    const auto plausible = [](std::uint16_t gain) { return gain >= 13107 && gain <= 19661; };
    if (!plausible(red) || !plausible(blue)) return {camera::unit_ratio, camera::unit_ratio};
    return {static_cast<std::uint16_t>(one_squared / red),
            static_cast<std::uint16_t>(one_squared / blue)};
}

} // namespace

int CDSControllerBase::SensorInfoUpdate(std::size_t ch) { return hFlow->GetSensorInfo(ch); }
bool CDSControllerBase::MemoryStock(isp::Stock& stock, bool setup, std::size_t channels) const {
    return hFlow->MemoryStock(stock, setup, channels);
}
int CDSControllerBase::HardwareSetup(std::size_t ch) { return hFlow->SetupHardware(ch); }
bool CDSControllerBase::SensorAvailable(std::size_t ch) const {
    return hFlow->ChannelGet(ch).sensorPresent;
}

int CDSControllerBase::NotificationPipeInstall(std::size_t ch, CPipe* pipe) {
    PELLUM_CHECK(PRE, ch < chTot);
    return hFlow->BindNotificationChannel(ch, pipe);
}

int CDSControllerBase::NotificationAckProcess(std::size_t ch, std::uint32_t notification) {
    if (notification != NOTIFICATION_FOCUS_DRIVER_INIT_FAILED) return 0;
    return channelInfo[ch].hIC->DeviceReset(ch, CIC_DEVICE_FOCUS);
}

void CDSControllerBase::ChannelSetupBase(Channel& chDescr) {
    PELLUM_CHECK(PRE, hPoolMan != 0);
    static_cast<sDSCChannelSession&>(chDescr) = {};
    static_cast<sDSCChannelSent&>(chDescr) = {};
    CameraFactsGet(chDescr);
    PoolsCreate(chDescr);
    PipesCreate(chDescr);

    constexpr std::size_t records = 2;
    char name[nameSize];
    chDescr.pMetaDataPool = pellum::create<CBufferPoolStatic>(
        "chDescr->pMetaDataPool != 0",
        NameAppend(name, "ControllerMetaBP", static_cast<int>(chDescr.id)), this, records,
        sizeof(sMetaData), metaDataAlignment);

    camera::back_end_input_set(chDescr.id);
    chDescr.fovDeltaX = camera::board_traits().field_of_view[camera::is_rear(chDescr.id) ? 0 : 1];
    chDescr.fovDeltaY = 2 * camera::zoom_1x;
}

void CDSControllerBase::CameraFactsGet(Channel& chDescr) {
    constexpr std::uint32_t no_bayer_phase = 3;
    sCICHwInfo hw = {};
    must(chDescr.hIC->HwInfoGet(chDescr.id, &hw, false));
    chDescr.hwInfo16 = hw.configCount;
    chDescr.camProcMode = hw.colorType;
    chDescr.sensorID = hw.sensorId;
    chDescr.bayerFirstPixel = hw.valid ? BayerFirstPixelConvert(hw.firstPixel) : no_bayer_phase;
    chDescr.inverseColorGain = inverse_color_gains(hw.calBias[0], hw.calBias[1]);
    const bool monochrome = hw.colorType == 1 || hw.colorType == 3;
    if (monochrome) chDescr.awbEnabled = false;

    chDescr.afAvailable = (hw.capabilities & CIC_CAP_AUTOFOCUS) != 0;
    chDescr.apsSupported = (hw.capabilities & CIC_CAP_APS) != 0;
    chDescr.apsFlag2 = (hw.capabilities & CIC_CAP_APS_2) != 0;
    chDescr.oisSupported = hw.oisPresent != 0;
    if (!chDescr.afAvailable) return;
    std::uint16_t lowest = 0, highest = 0, bits = 0;
    chDescr.hIC->NativeFocusLimitsGet(chDescr.id, &lowest, &highest, &bits, true);
    if (chDescr.nativeFocusMax == 0) {
        chDescr.nativeFocusMin = lowest;
        chDescr.nativeFocusMax = highest;
    } else if (lowest != chDescr.nativeFocusMin || highest != chDescr.nativeFocusMax) {
        // The host's, of the session before.
        must(chDescr.hIC->NativeFocusLimitsSet(chDescr.id, chDescr.nativeFocusMin,
                                               chDescr.nativeFocusMax, true));
    }
}

void CDSControllerBase::PoolCreate(Channel& chDescr, std::size_t pool, const char* suffix,
                                   bool synced, std::size_t size) {
    char name[nameSize];
    const bool depth = pool >= CIMAGEFLOW_POOL_ID_PDE_0 && pool <= CIMAGEFLOW_POOL_ID_PDE_5;
    CBufferPoolDynamic* const it = pellum::create<CBufferPoolDynamic>(
        "chDescr->dynPool[i] != 0",
        NameAppend(name, suffix, static_cast<int>(depth ? pool : chDescr.id)), this, hPoolMan,
        sharedCached, cisp_pool_id(chDescr.id, pool), maxBufferCount, false, synced, false);
    // What the host lends before the planes are known has an address to go back with, too.
    PoolConfigure(*it, size, 0);
    chDescr.dynPool[pool] = it;
}

void CDSControllerBase::PoolsCreate(Channel& chDescr) {
    const std::size_t metaData = MetaDataBufferSize(chDescr);
    PoolCreate(chDescr, CIMAGEFLOW_POOL_ID_META, "BPMeta", false, metaData);
    PoolCreate(chDescr, CIMAGEFLOW_POOL_ID_META_CAPTURE_FULL_RES, "FullResMeta", true, metaData);
    PoolCreate(chDescr, CIMAGEFLOW_POOL_ID_FD, "BPFaceDet", false,
               hFlow->FDBufferOutputSize(chDescr.id));
    PoolCreate(chDescr, CIMAGEFLOW_POOL_ID_META_DEPTH, "DepthMeta", false,
               arch::round_up(hFlow->GetDepthMetaDataBufferSize(chDescr.id), metaDataAlignment));
    for (const auto& row : image_pools)
        PoolCreate(chDescr, row.pool, row.suffix, row.synced);
    for (std::uint32_t pool = 0; pool < CISP_POOL_TOT; ++pool)
        must(hFlow->BindDynamicBufferPool(chDescr.id, CImageFlowDynamicPooID{pool},
                                          chDescr.dynPool[pool]));
}

void CDSControllerBase::PipesCreate(Channel& chDescr) {
    must(hFlow->Bind(chDescr.id));
    for (const InputPipe& row : input_pipes) {
        char name[nameSize];
        CPipe* const pipe = pellum::create<CPipe>(
            "pipe != 0", NameAppend(name, row.suffix, static_cast<int>(chDescr.id)), this,
            row.depth);
        chDescr.*row.pipe = pipe;
        must(hFlow->BindInput(chDescr.id, row.input, pipe));
    }
}

void CDSControllerBase::ChannelTearDownBase(Channel& chDescr) {
    BufferRecycleStop(chDescr);
    for (const InputPipe& row : input_pipes)
        hFlow->BindInput(chDescr.id, row.input, nullptr);
    hFlow->Unbind(chDescr.id);
    for (const InputPipe& row : input_pipes)
        delete std::exchange(chDescr.*row.pipe, nullptr);

    for (std::uint32_t pool = 0; pool < CISP_POOL_TOT; ++pool) {
        must(hFlow->BindDynamicBufferPool(chDescr.id, CImageFlowDynamicPooID{pool}, nullptr));
    }
    BufferReturn(chDescr);
    for (CBufferPoolDynamic*& pool : chDescr.dynPool)
        delete std::exchange(pool, nullptr);
    delete std::exchange(chDescr.pMetaDataPool, nullptr);

    // The next set-up has new filters and pools, which know nothing of this session.
    static_cast<sDSCChannelDefaults&>(chDescr) = {};
    chDescr.hAE = nullptr;
    chDescr.hAF = nullptr;
    chDescr.hAWB = nullptr;
    chDescr.hLSC = nullptr;
    chDescr.hLTM = nullptr;
    chDescr.hGammaCurve = nullptr;
}
