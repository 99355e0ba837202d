// What the pipeline's blocks and the channel's algorithms are told when a configuration is
// selected, and when a stream starts.

#include "camera/bases/CICBase.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/CNoiseModel.h"
#include "camera/common/trace.h"
#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/Cresk/tables.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/filters/AlgoControl/CAlgoControlBayerProc.h"
#include "camera/filters/AlgoControl/CAlgoControlNoiClrProc.h"
#include "camera/filters/Algorithm/3A/CAEVemra.h"
#include "camera/filters/Algorithm/3A/CAFVemra.h"
#include "camera/filters/Algorithm/3A/CToneCurve.h"
#include "camera/filters/DPCPROC/CDPCVemraDorn.h"
#include "camera/filters/FESTAT/CFEStatFiske.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/numerics/curves.h"

#include <algorithm>

using camera::must;

// --- with a configuration ------------------------------------------------------------------------

void CDSControllerCresk::PipelineBlackLevelSet(const Channel& chDescr) {
    const sCICConfigurationGet& config = chDescr.sensorConfig;
    for (const eColorChannel color :
         {COLOR_CHANNEL_GR, COLOR_CHANNEL_GB, COLOR_CHANNEL_R, COLOR_CHANNEL_B})
        must(hBayerProc->BLCConfig(chDescr.id, color, 0x1000, chDescr.blackLevel, 0, 0x1FE00,
                                   config.pixelMaxValue, RawPixelCountGet(config.rawFormat)));
}

int CDSControllerCresk::BlackLevelSet(Channel& chDescr, std::uint16_t level) {
    if (chDescr.configNum == CIMAGESENSOR_CONFIG_INVALID ||
        level >= chDescr.sensorConfig.pixelMaxValue)
        return Refuse(chDescr,
                      "no configuration is selected, or black would be as bright as white");
    if (const int rc = chDescr.hIC->SensorBlackLevelUpdate(chDescr.id, level); rc != 0) return rc;
    chDescr.blackLevel = level;
    PipelineBlackLevelSet(chDescr);
    if (!chDescr.standby && SlotIsFree(chDescr.id)) // or its next start does it
        StatisticsBlackLevelSet(chDescr, *channelInfoCresk[chDescr.id].hFEStat);
    return 0;
}

void CDSControllerCresk::ProcessingPipeInit(std::size_t ch) {
    constexpr std::uint32_t low_light_lux = 5, low_light_sensor = 0x247;
    Channel& chDescr = channelInfo[ch];
    const sDSCChannelInfoCresk& cresk = channelInfoCresk[ch];
    const sCICConfigurationGet& config = chDescr.sensorConfig;

    const std::pair<int, bool> raw_components[] = {
        {0, true}, {5, chDescr.bLSParamsSet}, {19, true}, {9, false}, {8, false}};
    for (const auto& [component, on] : raw_components)
        must(hBayerProc->ComponentEnable(ch, component, on));
    PipelineBlackLevelSet(chDescr);
    must(hBayerProc->RNFEnable(ch, cresk.bRNFEnable));
    must(hBayerProc->RNFBinningModeSet(ch, config.binW, config.binH));
    must(cresk.hDPC->LowLightLuxSet(low_light_lux, chDescr.sensorID == low_light_sensor));
    must(hBayerProc->SBSEnable(ch, chDescr.bSBSEnabled));

    must(hNoiClrProc->ComponentEnable(ch, 12, true));
    must(hNoiClrProc->GammaMemAccess(ch, camera::baseGammaTable1.data(), 0, 0, FESTAT_GAMMA_POINTS,
                                     1));
    must(hNoiClrProc->ComponentEnable(ch, 16, false));
    must(hNoiClrProc->ComponentEnable(ch, 17, false));
    must(hBayerProc->PDAFSensorSet(ch, chDescr.pdafInfo));

    // The modes for high dynamic range and without four-cell pixels fall back on the plain one.
    auto& models = chDescr.sensorModel;
    for (const std::size_t mode : {10, 11})
        if (models[mode].words[0] == 0) models[mode] = models[0];
    // The capture filter counts binned modes as averaging, too, and tells the host so.
    std::uint32_t mode =
        GetSensorConfigMode(chDescr.binningH, chDescr.binningV, SENSOR_BINNING_AVERAGE,
                            config.isHDR, config.isNonQuadra, false);
    // An empty model would pass for a sensor without noise.
    if (std::ranges::max(models[mode].words) == 0) mode = 0;
    for (const std::uint32_t each : {0u, mode})
        CNoiseModel::instance->SensorNoiseModelSet(static_cast<std::uint8_t>(ch), chDescr.sensorID,
                                                   &models[each], each, false);
}

// --- at a start ----------------------------------------------------------------------------------

int CDSControllerCresk::ChannelConfigurationApply(Channel& chDescr) {
    if (chDescr.camProcMode == CISP_CAM_PROCESSING_MODE_ELSEWHERE)
        return hAlgoControl->CameraProcessingConfig(chDescr.id, CISP_CAM_PROCESSING_MODE_ELSEWHERE);
    const auto zoom = ZoomAtStart(chDescr);
    const bool halved = chDescr.sbsShift != 0;
    hAlgoControl->DualRsclEnable(chDescr.id, halved, halved); // which a stop makes it forget
    StatisticsApply(chDescr);
    must(CDSControllerBase::ChannelConfigurationApply(chDescr));
    if (zoom) ZoomStart(chDescr, *zoom);
    FlowConfigurationApply(chDescr);
    AlgorithmsStart(chDescr);
    return 0;
}

int CDSControllerCresk::RawReprocessConfigurationApply(Channel& chDescr) {
    hFlow->StatAlgoControlEnable(chDescr.id, true);
    hFlow->StreamingModeSet(chDescr.id, IMAGEFLOW_STREAMING_OTF, chDescr.dualFlow, true);
    UpdateSetFileParams(chDescr.id);
    StatisticsApply(chDescr);
    chDescr.bProcWindowUpdate = true;
    must(CDSControllerBase::RawReprocessConfigurationApply(chDescr));
    FlowConfigurationApply(chDescr);
    AlgorithmsStart(chDescr);
    return 0;
}

void CDSControllerCresk::StatisticsApply(Channel& chDescr) {
    must(channelInfoCresk[chDescr.id].hFEStat->ModeSet(STREAMING_MODE_OTF, true));
    SecondaryStatPipeConfig(chDescr);
}

/// For a camera that has rested while another had its engine. A filter at work couldn't keep so
/// many settings until its next frame.
void CDSControllerCresk::StatisticsRestore(Channel& chDescr) {
    CFEStatFiske& filter = *hFlow->FEStatGet(chDescr.id);
    must(filter.Stop());
    UpdateSetFileParams(chDescr.id);
    StatisticsApply(chDescr);
    StatWindowsSet(chDescr.id, *channelInfoCresk[chDescr.id].hFEStat);
    chDescr.bStatWindowsSet = true;
    must(filter.Start());
}

void CDSControllerCresk::AlgorithmsStart(Channel& chDescr) {
    TracePoint(KTRACE_EVENT_DSC_3A_ENABLE);
    must(AEEnable(chDescr.id, chDescr.aeEnabled));
    must(AWBEnable(chDescr.id, chDescr.awbEnabled));
    must(chDescr.hAF->Start());
}

void CDSControllerCresk::FlowConfigurationApply(Channel& chDescr) {
    constexpr std::uint32_t slow_exposure_sensor = 0x164, slow_exposure_config = 9;
    constexpr int tone_rate = 60 << 8; // of the tone curve's updates
    const std::size_t ch = chDescr.id;
    const eImageFlowConnectionType type{chDescr.flowType};
    CAEVemra& exposure = *chDescr.hAE;

    must(exposure.PropertyWrite(ch, AE_PROPERTY_EV_MINUS_ENABLE, 0, PELLUM_FOR_EVER));
    const bool slow =
        chDescr.sensorID == slow_exposure_sensor && chDescr.configNum == slow_exposure_config;
    must(exposure.ProcessFreqSet(ch, slow ? 4 : 1, true));
    const int toneFrames = std::max((chDescr.frameRateMax + tone_rate / 2) / tone_rate, 1);
    must(chDescr.hGammaCurve->ProcessFreqSet(static_cast<std::uint16_t>(toneFrames), true));
    must(
        hFlow->MakeFlowConnection(ch, type, chDescr.streamingMode == camera::memory_to_memory,
                                  chDescr.rawReprocessEnable == camera::FrameSource::reprocessing));
    must(chDescr.hIC->StatsUseSlinForBLC(ch, false));

    CFEStat& stat = *channelInfoCresk[ch].hFEStat;
    must(stat.ComponentEnable(FESTAT_SLIN, false, true));
    must(stat.ComponentEnable(FESTAT_BLC, true, true));
    must(exposure.PropertyWrite(ch, AE_PROPERTY_EV_MINUS_RATIO, Tuning(ch).EVMinusGet(type),
                                PELLUM_FOR_EVER));
    must(exposure.PropertyWrite(ch, AE_PROPERTY_EV_MINUS_ENABLE, 1, PELLUM_FOR_EVER));
    if (chDescr.bUseSecondaryStatAF) SecondaryStatPipeSetup(chDescr);
}

/// The partner's statistics then measure nothing but sharpness.
void CDSControllerCresk::SecondaryStatPipeSetup(const Channel& chDescr) {
    CFEStat& stat = *channelInfoCresk[camera::partner_of(chDescr.id)].hFEStat;
    must(stat.ComponentEnable(FESTAT_SLIN, true, true));
    for (const eCFEStatComponent component : {FESTAT_BLC, FESTAT_DPR, FESTAT_LSC, FESTAT_IBLC})
        must(stat.ComponentEnable(component, false, true));
    must(stat.DecimationClipPreserveSet(false));
    must(stat.AFBayerYSumModeSet(0xFFFF, 0, 0));
    must(stat.AFCountValidPixEnableSet(false));
    must(stat.AFSumEnableSet(true));
    must(stat.AFSum2EnableSet(true));
    must(stat.AFCamYOutputFunctionSet(0, 0, 0, 0));
}

int CDSControllerCresk::StaticDPCSetup(Channel& chDescr) {
    const std::size_t ch = chDescr.id;
    const auto load = [&](std::uint32_t config, bool binned, eImageCaptureType type) {
        sCImageSensorStaticDefecTableInfo table = {};
        std::uint32_t count = 0; // before any binning
        must(chDescr.hIC->SensorDefectTableGet(ch, config, &table, &count, nullptr, binned));
        if (type == IMAGE_CAPTURE_VIDEO)
            must(channelInfoCresk[ch].hDPC->StaticDefectsTableSet(table.table, table.count));
        must(hBayerProc->DefectivePixelTableConfig(
            ch, table.table, static_cast<std::uint32_t>(table.size), type, config));
    };
    const bool switches = chDescr.contextSwitchConfigNum != CIMAGESENSOR_CONFIG_INVALID;
    load(switches ? chDescr.contextSwitchConfigNum : chDescr.configNum, false, IMAGE_CAPTURE_STILL);
    load(chDescr.configNum, chDescr.quadraRawRegion, IMAGE_CAPTURE_VIDEO);
    return 0;
}

// --- noise in bands ------------------------------------------------------------------------------

/// The two exposures of video HDR are merged into a picture that needs all bands filtered.
int CDSControllerCresk::VideoHdrBandsStart(Channel& chDescr) {
    const std::size_t ch = chDescr.id;
    if (hFlow->RequestMBNRBuffers(ch, chDescr.fesOutputWidth, chDescr.fesOutputHeight) != 0)
        return -1;
    int rc = 0;
    for (const std::uint32_t use : {0, 1})
        rc |= hAlgoControl->MBNREnable(ch, eCIspNoiseReductionUseCase{use},
                                       CISP_MBNR_MODE_MULTI_SCALE, true);
    chDescr.bandsChosen = true;
    return rc;
}

// --- the temporal filter -------------------------------------------------------------------------

int CDSControllerCresk::TemporalFilterStart(std::size_t ch, std::size_t width, std::size_t height,
                                            bool sharedPool) {
    constexpr std::size_t guard_bits = 2, row_margin = 32;
    sDSCChannelInfoCresk& cresk = channelInfoCresk[ch];
    const std::size_t bits = RawPixelCountGet(channelInfo[ch].sensorConfig.rawFormat) + guard_bits;
    const std::size_t bitsPerChannel = std::max<std::size_t>(bits, 14);
    if (bitsPerChannel > 16 || cresk.tfRefBuffer != nullptr)
        return Refuse(channelInfo[ch], "the temporal filter runs, or can't hold so many bits");
    PELLUM_TRACE(debugLevel_,
                 " ch=%ld, W=%ld, H=%ld, bSharedPoolEnable=%d, bitsPerCh=%ld, histEn=%d",
                 static_cast<long>(ch), static_cast<long>(width), static_cast<long>(height),
                 sharedPool, static_cast<long>(bitsPerChannel), cresk.bTFHistEnable);

    const std::size_t stride = arch::round_up((bitsPerChannel * width + 7) / 8 + row_margin, 64);
    cresk.tfRefBuffer = sharedPool
                            ? hFlow->CTFBufferMallocShared(ch, stride * height, stride, false)
                            : hFlow->CTFBufferMalloc(ch, stride * height, stride);
    if (cresk.tfRefBuffer == nullptr) {
        PELLUM_ERROR(debugLevel_, "TF reference frame memory unavailable!");
        return -1;
    }
    cresk.tfRefStride = static_cast<std::uint32_t>(stride);
    cresk.tfRefSize = {static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height)};
    const int rc = hNoiClrProc->BufConfig(
        ch, cresk.tfRefBuffer, cresk.tfRefStride, nullptr, 0, static_cast<std::uint16_t>(width),
        static_cast<std::uint16_t>(height), 2,
        bits >= 14 ? FE_PIXEL_FORMAT_RAW14 : FE_PIXEL_FORMAT_RAW12);
    return rc | hNoiClrProc->TFConfig(ch, cresk.tfParam0, cresk.tfParam1, cresk.bTFHistEnable);
}

/// A stream with larger frames would deliver no pictures.
bool CDSControllerCresk::TemporalFilterHolds(const Channel& chDescr, sRectSize size) const {
    const sDSCChannelInfoCresk& cresk = channelInfoCresk[chDescr.id];
    const int halves = chDescr.bSBSEnabled;
    return cresk.tfRefBuffer == nullptr || (size.width >> halves <= cresk.tfRefSize.width &&
                                            size.height >> halves <= cresk.tfRefSize.height);
}

int CDSControllerCresk::TemporalFilterStop(std::size_t ch, std::size_t width, std::size_t height) {
    sDSCChannelInfoCresk& cresk = channelInfoCresk[ch];
    if (cresk.tfRefBuffer == nullptr) return 0;
    if (cresk.bTFEnabled) {
        must(hNoiClrProc->TFEnable(ch, false));
        must(hNoiClrProc->BufConfig(ch, nullptr, cresk.tfRefStride, nullptr, 0,
                                    static_cast<std::uint16_t>(width),
                                    static_cast<std::uint16_t>(height), 0, FE_PIXEL_FORMAT_RAW8));
    }
    hFlow->CTFBufferFree(ch);
    cresk.tfRefBuffer = nullptr;
    cresk.tfRefStride = 0;
    return 0;
}
